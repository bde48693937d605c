// What users are told about the order of a join. They tune their queries by these trace lines, so
// every step of a strategy has one. The texts stand here, the decisions in join_strategies.cpp.
#pragma once

#include "engine/base/trace.h"
#include "engine/tree/nodes.h"

namespace engine {

// The frame has 71 stars above and below. The text goes in as an argument and not as the format,
// so a percent sign in it is printed as it stands.
inline void dumpBanner(std::string_view text) {
  if (!verbose(kVerboseStatements)) return;
  const std::string line(71, '*');
  dump("%s\n*********** %s *************\n%s\n", line, text, line);
}

// What a rule says about two tables.
enum class JoinVerdict { kNone, kFirstBefore, kSecondBefore, kEither };

// Tables go by their numbers, and tell their present order themselves.
class JoinOrderTrace {
 public:
  // Keeps a reference and no copy, so the list must outlive this object. The lines show a table's
  // processOrder as it is at the time of the call: store a new order first, then trace it. The
  // exception is moves().
  explicit JoinOrderTrace(const SqlTableList& tables) : tables_(tables) {}

  // ---- Steps that strategies share

  void entering(const char* function) const { TRACE(kEntry, "%s() called.", function); }
  void emptyLine() const { TRACE(TM_INFORMATION, "\n"); }
  // The role runs straight into the word "table", so it must end with a space of its own or be
  // empty.
  void placed(const char* role, int table) const {
    TRACE(TM_INFORMATION, "*** Setting order of %stable:%ls. OrderNum:%d", role, name(table),
          order(table));
  }
  // The note follows the number directly and has to bring its own space.
  void set(int table, const char* note = "") const {
    TRACE(TM_INFORMATION, "Setting the process order of table:%ls to %d%s", name(table),
          order(table), note);
  }
  void checkingNeighbours(int table) const {
    TRACE(TM_INFORMATION, "Checking order of tables relative to table:%ls. ProcessOrder=%d",
          name(table), order(table));
  }
  void maxOrder(int number) const { TRACE(TM_INFORMATION, "MaxOrder being used is %d", number); }
  void orderOf(int table) const {
    TRACE(TM_INFORMATION,
          order(table) != kNotSet ? "* Join order of table:%ls is %d."
                                  : "* Join order of table:%ls could not be decided.",
          name(table), order(table));
  }
  void decidedBy(const char* strategy) const {
    TRACE(TM_INFORMATION, "********* Join order decided using %s", strategy);
    // dumpBanner makes the same test, but only after its argument has been formatted; testing here
    // spares that.
    if (verbose(kVerboseStatements)) dumpBanner(formatted("Join order decided using %s", strategy));
  }
  // Nothing follows the strategy's text, so it may run on into a sentence of its own, as in
  // noForeignKeys().
  void undecidedBy(const char* strategy) const {
    TRACE(TM_INFORMATION, "*** Join order could not be decided using %s", strategy);
  }
  // Only tells of the reset; the caller has to do it. A full stop follows the strategy's text
  // here, so that text needs none at its end.
  void undecidedAndReset(const char* strategy) const {
    TRACE(TM_INFORMATION, "*** Join order could not be decided using %s. Ordering will be reset.",
          strategy);
  }

  // ---- Rules for pairs

  void checkingJoin(int outer, int inner) const {
    TRACE(kEntry, "Checking FKEY condition for OuterTable:%ls and InnerTable:%ls", name(outer),
          name(inner));
  }
  void joined(int outer, int inner) const {
    TRACE(TM_INFORMATION, "Found join condition between table:%ls and table:%ls", name(outer),
          name(inner));
  }
  // The column comes as a name, since only tables go by number here. The inserted word has its own
  // space: "Index available" or "Index not available".
  void indexOnJoin(int table, WideText column, bool available) const {
    TRACE(TM_INFORMATION, "Index %savailable on join condition of table:%ls and col:%ls",
          available ? "" : "not ", name(table), column);
  }
  void hasSearchCondition(int table) const {
    TRACE(TM_INFORMATION, "Search condition is available for table:%ls", name(table));
  }

  // The second table is the one left out of the check. This question is traced as TM_CALL, its two
  // answers below as TM_INFORMATION.
  void checkingOuterTables(int table, int except) const {
    TRACE(TM_CALL,
          "Checking join conditions between TableName:%ls and other tables already ordered except "
          "Table:%ls",
          name(table), name(except));
  }
  void joinedToOuter(int table, int outer) const {
    TRACE(TM_INFORMATION,
          "dam_check_join_cond_with_outer_tables() Found Join condition between Tables:%ls and %ls",
          name(table), name(outer));
  }
  void joinedToNoOuter(int table) const {
    TRACE(TM_INFORMATION,
          "dam_check_join_cond_with_outer_tables() Did not find any Join condition for Table:%ls",
          name(table));
  }

  void checkingIndexes(int a, int b) const {
    TRACE(TM_CALL, "Checking indexed join conditions between TableName:%ls and TableName:%ls",
          name(a), name(b));
  }
  void joinFound(int a, int b) const {
    TRACE(TM_INFORMATION, "Found Join condition between Tables:%ls and %ls", name(a), name(b));
  }
  void neitherHasIndex(int a, int b) const {
    TRACE(TM_CALL, "Index was not found for Join condition between Tables:%ls and %ls", name(a),
          name(b));
  }
  void lacksIndex(int table) const {
    TRACE(TM_DETAIL, "Table:%ls does not have index on join condition.", name(table));
  }
  void bothHaveIndex(int a, int b) const {
    TRACE(TM_DETAIL,
          "dam_get_order_with_join_cond() Index found on join column of both Table:%ls and "
          "Table:%ls",
          name(a), name(b));
  }
  void byIndexes(JoinVerdict verdict, int a, int b) const {
    // The verdict is the subscript, so the lines must stay in the order of JoinVerdict's values,
    // and a new value needs a line here and in byKeys(). Each line takes the function and then two
    // names.
    constexpr const char* kLines[] = {
        "%s()Order of tables is not being changed. Table:%ls and Table:%ls",
        "%s() Table:%ls will be processed before Table:%ls",
        "%s() Table:%ls will be processed before Table:%ls",
        "%s() Table:%ls and Table:%ls can be processed in any order"};
    // Both lines for a decided order say "before", so the names change places instead:
    // kSecondBefore for orders and customer gives customer before orders.
    const bool swapped = verdict == JoinVerdict::kSecondBefore;
    TRACE(TM_INFORMATION, kLines[static_cast<int>(verdict)], "dam_get_order_with_join_cond",
          name(swapped ? b : a), name(swapped ? a : b));
  }

  void checkingKeys(int primary, int foreign) const {
    TRACE(TM_CALL, "Checking FKEY information for PKTableName:%ls and FKTableName:%ls",
          name(primary), name(foreign));
  }
  // The second table refers to the first, not the other way round. Both are plain numbers, so the
  // compiler won't notice if they are swapped.
  void refersTo(int primary, int foreign) const {
    TRACE(TM_DETAIL, "Found FKEY for PKTableName:%ls and FKTableName:%ls", name(primary),
          name(foreign));
  }
  void byKeys(JoinVerdict verdict, int a, int b) const {
    // Here the first table stays in front and the wording changes: kSecondBefore for orders and
    // customer gives orders after customer. The empty line only keeps the others at their places,
    // as kNone is not traced.
    constexpr const char* kLines[] = {"", "%s() Table:%ls should be processed before Table:%ls",
                                      "%s() Table:%ls should be processed after Table:%ls",
                                      "%s() Table:%ls and Table:%ls can be processed in any order"};
    if (verdict == JoinVerdict::kNone) return;
    TRACE(TM_INFORMATION, kLines[static_cast<int>(verdict)], "dam_get_order_with_fkey_info",
          name(a), name(b));
  }

  // ---- Star join

  void countingKeysOf(int table) const {
    TRACE(TM_INFORMATION, "Searching for relationships of FKEY table:%ls", name(table));
  }
  // The referred table comes as a name and not as a number, so it can also be one outside the
  // list.
  void keyFound(WideText primary, int foreign) const {
    TRACE(TM_INFORMATION, "Found FKEY for PKTableName:%ls and FKTableName:%ls", primary,
          name(foreign));
  }
  void keysCounted(int table, int count) const {
    TRACE(TM_INFORMATION, "*** FKEY table:%ls has %d relations", name(table), count);
  }
  void isDimension(int table) const { TRACE(TM_INFORMATION, "PKEY table:%ls", name(table)); }
  // Three lines in a fixed order, with the function's entry in the middle. A caller that used
  // entering() for it too would trace the entry twice.
  void isStar(int fact) const {
    TRACE(TM_INFORMATION, "****** Join query is a Star Join");
    entering("dam_order_tables_with_starjoin_info");
    TRACE(TM_INFORMATION, "*** Table:%ls is selected as Fact table.", name(fact));
  }
  void factHasCondition(int fact) const {
    TRACE(TM_INFORMATION, "Fact table:%ls has condition.", name(fact));
  }
  void placing(const char* tables) const {
    TRACE(TM_INFORMATION, "****** Setting order of %s", tables);
  }
  void checkingStarNeighbours(int table) const {
    TRACE(TM_INFORMATION, "* Checking order of tables relative to table:%ls. ProcessOrder=%d",
          name(table), order(table));
  }
  void tooManyUnordered(int count, double limit) const {
    TRACE(TM_INFORMATION, "*** Unordered TableCount of %d exceeds allowed limit of %f", count,
          limit);
  }

  // ---- The other strategies

  void startsFrom(int table) const {
    TRACE(TM_INFORMATION, "*** Setting order of BestSearchTable:%ls is set to %d.", name(table),
          order(table));
  }
  // The level is a process order and not a table's number. The leading line break sets each level
  // apart.
  void checkingLevel(int level) const {
    TRACE(TM_INFORMATION, "\nChecking order of tables relative to tables with ProcessOrder=%d",
          level);
  }

  void attempt(const char* strategy, int number) const {
    TRACE(TM_INFORMATION, "*** %s() %d attempt at ordering.", strategy, number);
  }
  void stays(int table) const {
    TRACE(TM_INFORMATION, "No change to process order of table:%ls. Existing order:%d", name(table),
          order(table));
  }
  // To be called before the new order is stored: the old one decides whether the line says
  // "Setting" or "Re-Setting", and the new one comes as the argument.
  void moves(int table, int number) const {
    TRACE(TM_INFORMATION, "%sSetting the process order of table:%ls to %d",
          order(table) != kNotSet ? "Re-" : "", name(table), number);
  }
  void maxOrderChanged(int number) const {
    TRACE(TM_INFORMATION, "MaxOrder being changed to %d", number);
  }
  void unrelated(int pivot) const {
    TRACE(TM_INFORMATION,
          "Re-Setting the process order of table:%ls to NOT_SET. No relationships were found.",
          name(pivot));
  }
  void foreignKey(WideText primary, WideText foreign) const {
    TRACE(TM_PROVIDER_RESULT, "Found PKEY_TABLE:%s FKEY_TABLE:%s", primary, foreign);
  }
  void noForeignKeys() const { undecidedBy("FKEY conditions. There are no FKEY entries."); }
  void foreignKeysConflict() const {
    undecidedAndReset("FKEY conditions. There appears to be conflicting FKEY information");
  }
  // Unlike moves(), this shows the order that is already stored in the table.
  void movedBehindOthers(int table) const {
    TRACE(TM_INFORMATION, "* Join order of table:%ls is updated to %d.", name(table), order(table));
  }

  // The answer is for the pair, so "found" doesn't tell which of the two has the index.
  void joinColumnIndexed(int table, int other, bool found) const {
    TRACE(TM_DETAIL, "Index %sfound on join column of table:%ls or table:%ls", found ? "" : "not ",
          name(table), name(other));
  }
  void first(int table) const {
    TRACE(TM_INFORMATION, "Setting the process order of First table:%ls to %d", name(table),
          order(table));
  }
  void undecidedSet(int table) const {
    TRACE(TM_INFORMATION, "Setting process order for undecided table:%ls to %d", name(table),
          order(table));
  }

  // ---- Search conditions, before a strategy is chosen

  static void comparing(const SqlTableNode& a, const SqlTableNode& b) {
    // This and compared() are static and take the nodes, so they work without a JoinOrderTrace:
    // orderByStrategies() compares the searches before it makes the strategies.
    TRACE(TM_CALL, "Comparing search information for TableName:%ls and TableName:%ls", a.name,
          b.name);
  }
  // The first must be the winner, whichever way round the two were compared.
  static void compared(const SqlTableNode& first, const SqlTableNode& second) {
    TRACE(TM_DETAIL, "dam_cmp_search_info() Table:%ls will be processed before Table:%ls",
          first.name, second.name);
  }

 private:
  static constexpr unsigned kEntry = TM_INFORMATION | TM_CALL;

  // The number is the subscript, so the list must still be in the order of the numbers. Once
  // arrange() has sorted it by processOrder, a number may lead to another table.
  WideText name(int table) const { return tables_[table]->name; }
  int order(int table) const { return tables_[table]->processOrder; }

  const SqlTableList& tables_;
};

}  // namespace engine
