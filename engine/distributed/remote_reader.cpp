#include "engine/distributed/remote_reader.h"

#include <array>
#include <deque>

#include "engine/base/trace.h"
#include "engine/distributed/database_call.h"
#include "engine/distributed/list_in_parts.h"
#include "engine/distributed/sql_writer.h"
#include "engine/distributed/translation.h"
#include "engine/eval/comparison.h"
#include "engine/tree/chains.h"

namespace engine {
namespace {

// For so few, the database may as well compute a key of its own for each row.
constexpr size_t kFewRows = 10;

// The equalities that the engine tests for a correlated subquery whose text is the same for each
// row of the enclosing query; none for any other.
std::vector<JoinKeys::Equality> keysOfSameRows(const TableGroup& group) {
  const SqlResultTable& layout = *group.last->resultTable;
  std::vector<JoinKeys::Equality> keys;
  if (!group.query.isCorrelated() || group.firstSlot > 0 || group.members.size() > 1 ||
      rowsReadBy(group.pushdownExp, layout) & kOuterRow) {
    return keys;
  }
  for (const SqlLogicExp* conjunct : conjunctsOf(group.restOfMatch)) {
    if (const auto equality = equalityOf(conjunct->cond, layout)) keys.push_back(*equality);
  }
  return keys;
}

class GroupReader final : public RemoteReader, private RowSink {
 public:
  GroupReader(SqlStmtNode& query, int first, RowStream* outer)
      : group_(query, first),
        statement_(*query.hstmt),
        evaluator_(*statement_.evaluator),
        layout_(*group_.last->resultTable),
        outer_(outer),
        keys_(evaluator_, layout_, group_.keys),
        block_(keys_.encoder(), 0, group_.firstSlot),
        joined_(layout_),
        list_(group_, evaluator_),
        keptKeys_(evaluator_, layout_, keysOfSameRows(group_), conjunctsOf(group_.restOfMatch)),
        call_(*group_.last, *this) {
    if (!outer_ && !query.isCorrelated()) {
      list_.findSubquery();
      if (!list_.isFound() && group_.target.isLengthy(group_.pushdownExp) &&
          (write(makeBlock(0)), isTooLong()))
        list_.findList();
    }
    // Whether the text can say what follows the join must be known before it runs.
    if (group_.takenOver && (write(makeBlock(0)), isTooLong() || selectsRefusedValues_))
      group_.takeOverNothing();
    for (const TableGroup::Output& output : group_.outputs) {
      const auto& [slot, exp, column] = output;
      const SqlTypeInfo& type = exp ? exp->resultType : column->type;
      const SqlColNode* source = output.source();
      const bool average = exp && group_.target.isAverageToCut(*exp);
      // A database's sum may outgrow a BIGINT, and its driver would then give the largest one.
      // SQLite's doesn't, and there a sum of integers may have a fraction, which is an error.
      const bool mayOutgrow = type.code == SQL_BIGINT && !source;
      const XoType fetchedAs = group_.target.dialect().storesAnything ? type.code
                               : average                              ? SQL_DOUBLE
                               : mayOutgrow                           ? SQL_NUMERIC
                                                                      : type.code;
      const bool isAsStored = output.isAsStored();
      const bool isStored =
          source || (exp && exp->column() && exp->setFunctions & (kSetMin | kSetMax));
      call_.columns.push_back({slot, type.code, isAsStored ? XoType{SQL_VARCHAR} : fetchedAs,
                               type.precision, isTranslated(source) ? source : nullptr, isAsStored,
                               isStored, isStored ? kNotSet : type.shownPlaces()});
    }
  }

  int tableCount() const override { return std::ssize(group_.members); }
  uint32_t takenOver() const override { return group_.takenOver; }
  void close() override { result_.reset(); }

  void open() override {
    close();
    asked_ = false;
    waiting_.clear();
    list_.restart();
    if (!kept_ && !keptKeys_.empty() && rowsGiven_ >= rowsBeforeKeeping_) keepRows();
    // Where the key fails, the test of each row tells whether that is an error.
    areFound_ =
        kept_ && succeedsQuietly([&] { nextKept_ = kept_->find(keptKeys_.outerKey(*joined_)); });
  }

  bool produce(BatchSink& sink) override {
    sink_ = &sink;
    if (areFound_) return giveKeptRows();
    do {
      checkQueryAbort(statement_);
      // Each turn fetches one portion of a result. When a block's result has ended, the outer rows
      // that found no match are known.
      if (!result_ && !ask()) return false;
      if (result_ && fetch()) continue;
      if (!outer_ && !list_.isFound()) {
        ++rowsGiven_;  // or an empty answer would never be kept
        return false;
      }
      if (group_.keepsUnmatched) addUnmatched();
    } while (!sink.full());
    return true;
  }

 private:
  // ---- Asking

  // Sends the next text, unless no row could match its block. False when there is no further one.
  bool ask() {
    if (!outer_ && (list_.isFound() ? !list_.startPart() : std::exchange(asked_, true)))
      return false;
    if (outer_ && !gatherOuterRows()) return false;
    // A block whose text is too long is halved, and the other rows wait for the next. But keys that
    // no index finds are left out then. If even a single row's text is too long, the engine tests
    // some conditions itself.
    const bool areFew = waiting_.size() <= kFewRows && group_.sentKeys.empty();
    size_t rows = areFew && group_.pushdownForRow ? 1 : waiting_.size();
    const auto mayRepeat = [&] {
      return list_.stopSending() || group_.target.expectFewerCharacters();
    };
    while (true) {
      const OuterBlock block = makeBlock(rows);
      // Without a key in any row, as when all are NULL, the database isn't asked.
      const bool canMatch = std::ranges::none_of(block.keys, &std::vector<Value>::empty);
      if (canMatch) {
        write(block);
        if (isTooLong() && rows > 1) {
          if (group_.sentKeys.empty() || areSought())
            rows /= 2;
          else
            group_.sentKeys.clear();
          continue;
        }
        if (isTooLong() && list_.stopSending()) continue;
        // The engine can't test finished rows.
        while (isTooLong() && !group_.pushes(kStepSetFunctions) &&
               (group_.pushdownForRow || group_.pushdownExp)) {
          if (!std::exchange(group_.pushdownForRow, nullptr)) group_.sendFewerConditions();
          write(block);
        }
      }
      // What is written next may be too long for as many rows.
      if (canMatch && !succeedsQuietly<CollationFailure>([&] { execute(); }, mayRepeat)) continue;
      waiting_.erase(waiting_.begin(), waiting_.begin() + rows);
      return true;
    }
  }

  bool isTooLong() const {
    return call_.text.size() > maxTranslatedQueryLength(statement_.connection);
  }

  // Whether the database may find a key by an index. Otherwise every block reads the whole table.
  bool areSought() const {
    return std::ranges::any_of(group_.sentKeys, [&](const auto& key) {
      return !group_.target.isFoundInAnyCase(*key.cond);
    });
  }

  // For rows without which a table would be read again and again. They never go to the disk, so a
  // small memory size is none for them.
  size_t memory() const {
    return std::max(statement_.connection.cacheOptions.memoryBytes, DiskCacheOptions().memoryBytes);
  }

  // So such a block has all rows for which there is memory, also for their copies in `block_`.
  bool gatherOuterRows() {
    if (!waiting_.empty()) return true;
    outerMemory_.release();
    const DamConn& connection = statement_.connection;
    const size_t rows = group_.readsOuterRow ? 1 : connection.properties.joinBlockSize;
    const size_t bytes = group_.readsOuterRow || areSought() ? 0 : memory() / 2;
    while (waiting_.size() < rows || outerMemory_.reservedBytes() < bytes) {
      const SqlRow* row = outer_->next();
      if (!row) break;
      Value* cells = waiting_.emplace_back(outerMemory_.allocateArray<Value>(group_.firstSlot));
      for (int slot = 0; slot < group_.firstSlot; ++slot)
        cells[slot] = copyValue(row->read(slot), outerMemory_);
    }
    return !waiting_.empty();
  }

  // Fills the hash table with the first `rows` waiting rows, and gathers their keys.
  OuterBlock makeBlock(size_t rows) {
    OuterBlock block{.row = rows == 1 ? &*joined_ : nullptr};
    block.keys.resize(group_.sentKeys.size());
    if (!outer_) {
      for (std::vector<Value>& keys : block.keys)
        keys.assign(list_.part().begin(), list_.part().end());
      return block;
    }
    TRACE(TM_DETAIL, "dam_execute_inner_stmt_in_block_mode() Using JoinBlockSize=%d.", rows);
    block_.clear();
    for (size_t i = 0; i < rows; ++i) {
      std::copy_n(waiting_[i], group_.firstSlot, joined_->cells());
      const JoinKeys::Key key = keys_.outerKey(*joined_);
      block_.add(key, *joined_);
      const Arena::Scope scope(evaluator_.scratch());
      for (size_t k = 0; key && k < block.keys.size(); ++k) {
        const SqlValExp& outer = *group_.sentKeys[k].outer;
        const int slot = plainSlotOf(outer, layout_);
        block.keys[k].push_back(slot == RowLayout::kNoSlot
                                    ? copyValue(evaluator_.evaluate(outer, &*joined_), outerMemory_)
                                    : waiting_[i][slot]);
      }
    }
    return block;
  }

  // A value that can't be computed, as of CAST(a.code AS INTEGER), is no error if the conditions
  // beside it rule all rows out. So it isn't sent, and only a row that comes nevertheless needs it.
  void write(const OuterBlock& block) {
    group_.isIncomplete = false;
    SqlLogicExp* const whole = group_.pushdownExp;
    const Operands conjuncts = conjunctsOf(whole);
    if (conjuncts.size() + group_.keys.size() < 2) return writeAll(block);
    const size_t errors = currentErrors().size();
    try {
      writeAll(block);
    } catch (const Failure&) {
      XmTree memory;
      SqlLogicExp* known = nullptr;
      for (SqlLogicExp* conjunct : conjuncts) {
        group_.pushdownExp = conjunct;
        if (succeedsQuietly([&] { writeAll(block); })) known = both(memory, known, conjunct);
      }
      group_.pushdownExp = known;
      group_.isIncomplete = true;
      const bool isWritten = succeedsQuietly([&] { writeAll(block); });
      group_.pushdownExp = whole;
      if (!isWritten) throw;
      currentErrors().resize(errors);
    }
  }

  void writeAll(const OuterBlock& block) {
    parameterMemory_.reset();
    const Arena::Scope scope(evaluator_.scratch());
    DatabaseText written =
        SqlWriter(group_.target, parameterMemory_).formatDatabaseQuery(group_, block);
    call_.text = std::move(written.text);
    call_.parameters = std::move(written.parameters);
    selectsRefusedValues_ =
        (written.selectsMarkers && !group_.target.dialect().selectsMarkers) ||
        (written.selectsRareTexts && !group_.target.database().provider->takesAllTexts());
  }

  void execute() {
    TRACE(TM_CALL, "damdqp_call_db_ip_exec() called.");
    requireWithinLimit(statement_.connection, call_.text);
    DamDqpDatabase& database = group_.target.database();
    announceText(database, call_.text, group_.takenOver);
    const SqlTableNode& table = *group_.members.front().table;
    TRACE(
        TM_INFORMATION,
        "damdqp_call_db_ip_exec() Calling DB IP execute function for Table:%s(%s) with StmtType=%d",
        table.name, table.alias, DAM_SELECT);
    result_ = database.provider->execute(call_);
    requireKnownTypes();
  }

  // The catalog is asked only now and then.
  void requireKnownTypes() {
    if (group_.target.dialect().storesAnything) return;
    const std::vector<CatalogColumn> described = result_->describe();
    for (size_t i = 0; i < std::min(described.size(), group_.outputs.size()); ++i) {
      const SqlColNode* column = group_.outputs[i].source();
      if (!column && !addsUp(*group_.outputs[i].expression) &&
          mayCut(call_.columns[i].type, described[i].type))
        call_.requireSameDefinitions();
      // MONEY is selected as a NUMERIC.
      if (!column || !column->table->location || group_.target.isMoney(*column)) continue;
      const XoType known = call_.columns[i].fetchedAs, now = described[i].type;
      const bool losesPlaces =
          known == SQL_TIMESTAMP && now == known && described[i].scale > column->type.scale;
      if (losesPlaces || mayCut(known, now))
        group_.target.connection().requireSameDefinition(statement_, *column->table);
    }
  }

  // Databases have types of their own for these. DatabaseCall::setValue looks at a sum.
  static bool addsUp(SqlValExp& exp) {
    return std::ranges::any_of(
        nodesOf<SqlValExp>(&exp, Reach::kOwnStatement),
        [](const SqlValExp* part) { return part->setFunctions & (kSetSum | kSetAvg); });
  }

  // Whether more rows follow. A result that has failed is gone.
  bool fetch() {
    std::unique_ptr<DatabaseResult> result = std::move(result_);
    call_.rowsAdded = 0;
    const bool more = result->fetch(call_);
    TRACE(TM_INFORMATION,
          "damdqp_call_db_ip_exec() DB IP execute function finished processing. Return status=%d. "
          "ResultRows=%d",
          more ? DAM_RESULT_PENDING : DAM_SUCCESS, call_.rowsAdded);
    if (more) result_ = std::move(result);
    return more;
  }

  // ---- A correlated subquery

  // Of EXISTS (SELECT * FROM b WHERE ABS(b.x) = a.x) the database gives the same rows for each of
  // a's. So they are kept, if memory allows it, and found by their keys. A match is often among the
  // first rows, and then a large table need never be read whole. So unless its driver reads all
  // anyway, no more are read for that than have been given before.
  void keepRows() {
    kept_.emplace(keptKeys_.encoder(), 0, layout_.columnSlotCount);
    isKeeping_ = true;
    const bool areKept = succeedsQuietly([&] {
      ask();
      isRead_ = result_ && result_->isRead();
      while (fetch()) continue;
    });
    isKeeping_ = asked_ = false;
    if (areKept) return;
    kept_.reset();
    rowsBeforeKeeping_ = 2 * rowsGiven_;
  }

  void keep(const SqlRow& row) {
    if ((!isRead_ && kept_->size() >= rowsGiven_) || kept_->bytes() > memory()) throw Failure{};
    kept_->add(keptKeys_.innerKey(row), row);
  }

  bool giveKeptRows() {
    while (const JoinTable::Entry* entry = nextKept_) {
      statement_.checkAbort();
      nextKept_ = entry->next;
      kept_->load(*entry, *joined_);
      if (isMatch(*joined_)) deliver(*joined_);
      if (sink_->full()) return true;
    }
    return false;
  }

  // ---- Joining

  // Takes the call's row.
  void add(const SqlRow&) override {
    SqlRow& row = call_.row();
    if (isKeeping_) return keep(row);
    ++rowsGiven_;
    // If the database has computed the select list, the row is finished.
    if (group_.pushes(kStepSetFunctions)) {
      if (group_.isIncomplete) writeAll(makeBlock(0));  // which fails
      return sink_->add(row);
    }
    if (!outer_) {
      if ((!list_.isFound() || list_.isOfPart(row)) && isMatch(row)) deliver(row);
      return;
    }
    for (JoinTable::Entry* entry = block_.find(keys_.innerKey(row)); entry; entry = entry->next) {
      statement_.checkAbort();
      block_.load(*entry, row);
      if (!areOneTime(row) || !isMatch(row)) continue;
      entry->matched = true;
      deliver(row);
    }
  }

  // The database has found the row by all places of a TIME, and the hash table by whole seconds.
  bool areOneTime(const SqlRow& row) {
    return std::ranges::all_of(group_.sentKeys, [&](const JoinKeys::Equality& key) {
      if (key.cond->compareType != SQL_TIME) return true;
      const Arena::Scope scope(evaluator_.scratch());
      const auto fractionOf = [&](const SqlValExp& exp) {
        Value value = evaluator_.evaluate(exp, &row);
        const bool isTime = makeComparable(value, SQL_TIME, evaluator_.scratch());
        return isTime ? value.dateTime->fraction : 0;
      };
      return fractionOf(*key.inner) == fractionOf(*key.outer);
    });
  }

  bool isMatch(const SqlRow& row) {
    if (!group_.isIncomplete) return evaluator_.holds(group_.restOfMatch, &row);
    const auto fails = [&](SqlLogicExp* part) { return !evaluator_.holds(part, &row); };
    const std::array parts{group_.restOfMatch, group_.pushdownExp};
    return !anyDecides(evaluator_.errors(), parts, fails);
  }

  void addUnmatched() {
    fillWithNulls(*joined_);
    for (size_t list = 0; list < block_.listCount(); ++list) {
      for (const JoinTable::Entry* entry = block_.listAt(list); entry; entry = entry->next) {
        if (entry->matched) continue;
        block_.load(*entry, *joined_);
        deliver(*joined_);
      }
    }
  }

  void deliver(SqlRow& row) {
    if (!evaluator_.holds(group_.afterJoin, &row)) return;
    const Arena::Scope scope(evaluator_.scratch());
    for (const auto [slot, exp] : layout_.calculated) {
      if (!(exp->setFunctions & kSetCountAll)) row.cells()[slot] = evaluator_.evaluate(*exp, &row);
    }
    sink_->add(row);
  }

  TableGroup group_;
  DamStmt& statement_;
  Evaluator& evaluator_;
  const SqlResultTable& layout_;
  BatchSink* sink_ = nullptr;
  bool asked_ = false;

  RowStream* const outer_;
  std::deque<Value*> waiting_;  // the cells of outer rows that have been in no block yet
  Arena outerMemory_;
  JoinKeys keys_;
  JoinTable block_;
  ScratchRow joined_;
  ListInParts list_;

  JoinKeys keptKeys_;
  std::optional<JoinTable> kept_;
  const JoinTable::Entry* nextKept_ = nullptr;
  bool isKeeping_ = false, isRead_ = false, areFound_ = false;
  size_t rowsGiven_ = 0, rowsBeforeKeeping_ = 1;

  Arena parameterMemory_;
  bool selectsRefusedValues_ = false;
  DatabaseCall call_;
  std::unique_ptr<DatabaseResult> result_;
};

}  // namespace

std::unique_ptr<RemoteReader> makeRemoteReader(SqlStmtNode& query, int first, RowStream* outer) {
  return std::make_unique<GroupReader>(query, first, outer);
}

}  // namespace engine
