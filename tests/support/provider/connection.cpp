/*
 * Keeps the state of one connection and lets a small script language set it: the modes, the
 * answers about support and names, extra procedures, and failures to stage. `runScript` cuts a
 * script into commands, clauses and words, and `runCommand` applies each command at once, so later
 * calls see its effect. `note` is the point where events reach the log and the triggers, and a
 * trigger can end the call there by throwing a Refusal. Tables belong to the shared database and
 * are changed under its mutex; what was served is counted here and written when the connection
 * ends.
 */
#include "tests/support/provider/connection.h"

#include <algorithm>
#include <fstream>
#include <span>
#include <sstream>
#include <thread>

namespace provider {
namespace {

using Words = std::vector<std::string>;

struct Constant {
  std::string_view name;
  int value;
};

// A script joins these with "+", as in `mode index+fetch`. "scan" adds no bit, so alone it leaves
// `modes` at 0, and `supports` then denies the operators. `served` searches by value, so each mode
// needs a value of its own.
constexpr Constant kModes[] = {{"scan", 0},
                               {"search", kSearchList},
                               {"index", kIndex},
                               {"lists", kRestrictionLists},
                               {"intersect", kIntersectSets},
                               {"union", kUnionSets},
                               {"fetch", kFetchBlocks},
                               {"blockjoin", kBlockJoin},
                               {"tablerowset", kTableRowSet},
                               {"joinrowsets", kJoinRowSets},
                               {"steps", kOwnSteps},
                               {"passthrough", kPassThrough},
                               {"blind", kBlind}};

// clang-format off
#define TABLE(name) {#name, IP_TABLE_SUPPORT_##name}
// The script's word is the end of the constant's name, so a misspelt entry here doesn't compile.
#define OTHER(name) {#name, IP_SUPPORT_##name}
constexpr Constant kQuestions[] = {
    TABLE(SELECT), TABLE(INSERT), TABLE(UPDATE), TABLE(DELETE), TABLE(SELECT_FOR_UPDATE),
    TABLE(START_QUERY), TABLE(END_QUERY), TABLE(UNION_CONDLIST), TABLE(CREATE_TABLE),
    TABLE(ALTER_TABLE), TABLE(DROP_TABLE), TABLE(CREATE_INDEX), TABLE(DROP_INDEX), TABLE(PROCEDURE),
    TABLE(CREATE_VIEW), TABLE(DROP_VIEW), TABLE(QUERY_VIEW), TABLE(CREATE_USER), TABLE(DROP_USER),
    TABLE(CREATE_ROLE), TABLE(DROP_ROLE), TABLE(GRANT), TABLE(REVOKE), TABLE(PRIVILEGES),
    OTHER(OP_EQUAL), OTHER(OP_NOT), OTHER(OP_GREATER), OTHER(OP_SMALLER), OTHER(OP_BETWEEN),
    OTHER(OP_LIKE), OTHER(OP_NULL), OTHER(DYNAMIC_SCHEMA), OTHER(PASSTHROUGH_QUERY),
    OTHER(NATIVE_COMMAND), OTHER(BLOCK_JOIN), OTHER(XA), OTHER(QUERY_MODE_SELECTION),
    OTHER(VALIDATE_SCHEMA_OBJECTS), OTHER(UNICODE_INFO)};
#define INFO(name) {#name, IP_INFO_##name}
constexpr Constant kItems[] = {
    INFO(QUALIFIER_NAME), INFO(OWNER_NAME), INFO(QUALIFIER_TERM), INFO(OWNER_TERM),
    INFO(FILTER_VIEWS_WITH_QUALIFIER_NAME), INFO(MULTI_COLUMN_INDEX_FILTER),
    INFO(SUPPORT_SCHEMA_SEARCH_PATTERN), INFO(SUPPORT_VALUE_FOR_RESULT_ALIAS),
    INFO(VALIDATE_TABLE_WITH_OWNER), INFO(VALIDATE_TABLE_WITH_QUALIFIER), INFO(CONVERT_NUMERIC_VAL),
    INFO(TABLE_ROWSET_REPORT_MEMSIZE_LIMIT), INFO(COND_LIST_NORMALIZATION_LIMIT),
    INFO(IN_COND_LIST_NORMALIZATION_LIMIT), INFO(TXN_ISOLATION), INFO(ERROR_COUNT_LIMIT),
    INFO(USE_PKEY_FOR_INDEX_OPTIMIZATION), INFO(USE_ROWID_FOR_INDEX_OPTIMIZATION),
    INFO(ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND), INFO(USE_CURRENT_QUALIFIER_FOR_SYSTEM_SCHEMA),
    INFO(JOIN_ORDER_UNORDERED_PERCENT_LIMIT), INFO(ALLOW_SCHEMA_UPDATE), INFO(VALIDATE_SCALAR_FUNC),
    INFO(VALIDATE_QUERY_SEMANTICS)};
#define OPTION(name) {#name, DAM_CONN_OPTION_##name}
constexpr Constant kOptions[] = {
    OPTION(BLANKS_IN_STRINGS), OPTION(INDEX_OPTIMIZATION), OPTION(CASE_IN_STRINGS),
    OPTION(NEGATIVE_ZERO_RESULT), OPTION(POST_PROCESSING), OPTION(CASE_IN_LIKE),
    OPTION(JOINORDER_USING_SEARCHCONDITION), OPTION(JOINORDER_USING_FKEY),
    OPTION(JOINORDER_VERIFY_INDEX_ON_JOIN_CONDITION), OPTION(NUMERIC_RESULT),
    OPTION(JOINORDER_USING_STARJOIN)};
// clang-format on

constexpr int kScriptedError = 4711;

// An unknown name ends the command, as `refuse` doesn't return.
int valueOf(std::span<const Constant> constants, std::string_view name) {
  for (const Constant& constant : constants) {
    if (sameName(constant.name, name)) return constant.value;
  }
  refuse("HY000", "The script has an unknown name: " + std::string(name));
}

// Separators in a row count as one and those at the ends are skipped, so no part is ever empty:
// "a;;b;" gives "a" and "b". Callers rely on this when they take the first word or a name's first
// character.
Words split(std::string_view text, std::string_view separators) {
  Words parts;
  for (size_t start; (start = text.find_first_not_of(separators)) != text.npos;) {
    text.remove_prefix(start);
    text.remove_prefix(parts.emplace_back(text.substr(0, text.find_first_of(separators))).size());
  }
  return parts;
}

// Words come back with single spaces, however many blanks or tabs stood between them. With `first`
// past the end the result is empty.
std::string joined(const Words& words, size_t first) {
  std::string text;
  for (size_t i = first; i < words.size(); ++i) text += (i > first ? " " : "") + words[i];
  return text;
}

// A missing word makes `at` throw std::out_of_range, which `runScript` reports with the text of
// the command.
Procedure readProcedure(Name name, std::span<const Words> clauses) {
  Procedure procedure{std::move(name)};
  for (const Words& words : clauses) {
    const std::string& word = words.front();
    if (word == "in" || word == "out") {
      // In `in A INTEGER = 5` the text kept with the column is "5": the fourth word is skipped
      // without a look at it.
      procedure.parameters.push_back({columnOf(words.at(1), words.at(2)),
                                      word == "in" ? Procedure::kInput : Procedure::kOutput,
                                      joined(words, 4)});
    } else if (word == "return") {
      // The return value goes to the front, wherever its clause stands among the others.
      procedure.parameters.insert(
          procedure.parameters.begin(),
          {columnOf("RETURN_VALUE", words.at(1)), Procedure::kReturnValue, joined(words, 3)});
    } else if (word == "rows") {
      procedure.results.push_back(words.at(1));
    } else if (word == "insert") {
      procedure.insertsInto = words.at(1);
    } else if (word == "omit") {
      procedure.omitted = words.at(1);
    } else {
      refuse("HY000", "A procedure can't " + word);
    }
  }
  return procedure;
}

// `at row, after 2, error 40001` lets two matching events pass and fails the third. Without
// `always` a trigger fires once.
Trigger readTrigger(std::string event, std::span<const Words> clauses) {
  Trigger trigger{std::move(event)};
  for (const Words& words : clauses) {
    const std::string& word = words.front();
    if (word == "after")
      trigger.eventsToPass = std::stoll(words.at(1));
    else if (word == "always")
      trigger.always = true;
    else if (word == "error")
      trigger.errorState = words.size() > 1 ? words[1] : "HY000";
    else if (word == "spoil")
      trigger.wrongLength = true;
    else if (word == "status")
      trigger.status = std::stoi(words.at(1));
    else if (word == "sleep")
      trigger.sleepMilliseconds = std::stoi(words.at(1));
    else
      refuse("HY000", "A trigger can't " + word);
  }
  return trigger;
}

}  // namespace

Connection::Connection(DAM_HDBC handle, std::shared_ptr<Database> database)
    : handle(handle), database(std::move(database)) {
  // `procedures` must still be empty here, because the next line takes its first entry to be
  // SCRIPT.
  runScript("procedure SCRIPT, in TEXT VARCHAR");
  Column& text = procedures.front().parameters.front().column;
  // A script is passed as this one parameter, so the column gets room for 4096 instead of its
  // default length.
  text.length = text.precision = 4096;
}

Connection::~Connection() {
  if (log_) std::fclose(log_);
  if (tallyFile_.empty()) return;
  // Appends, so that connections which share a tally file add to it in turn.
  std::ofstream file(tallyFile_, std::ios::app);
  for (const auto& [mode, count] : tally_) file << mode << ' ' << count << '\n';
  // Cursors and queries that were never ended get a line of their own; without them there is none.
  if (const size_t left = cursors.size() + startedQueries.size())
    file << "unended " << left << '\n';
}

// Since ";", line breaks, commas and blanks all separate, no path or value can contain a comma or
// semicolon. When a command fails, those before it stay in force.
void Connection::runScript(std::string_view script) {
  for (const std::string& command : split(script, ";\n")) {
    std::vector<Words> clauses;
    for (const std::string& clause : split(command, ",")) {
      if (Words words = split(clause, " \t"); !words.empty()) clauses.push_back(std::move(words));
    }
    try {
      if (!clauses.empty()) runCommand(clauses);
    } catch (const std::logic_error&) {
      refuse("HY000", "The script lacks a word or a number in: " + command);
    }
  }
}

void Connection::runCommand(const std::vector<Words>& clauses) {
  const Words& words = clauses.front();
  const std::string& word = words.front();
  const std::span<const Words> rest = std::span(clauses).subspan(1);
  if (word == "mode") {
    // The new modes replace the old ones instead of adding to them.
    modes = 0;
    for (const std::string& mode : split(words.at(1), "+")) modes |= valueOf(kModes, mode);
  } else if (word == "support") {
    // A leading "-" means no: `support -XA OP_LIKE` denies the first and grants the second. These
    // answers go before the ones that follow from the modes.
    for (const std::string& name : std::span(words).subspan(1))
      support[valueOf(kQuestions, name.substr(name[0] == '-'))] = name[0] != '-';
  } else if (word == "info") {
    information[valueOf(kItems, words.at(1))] = words.at(2);
  } else if (word == "option") {
    check(dam_setOption(DAM_CONN_OPTION, handle, valueOf(kOptions, words.at(1)),
                        std::stoi(words.at(2))));
    // Keeps a copy of the engine's setting, the other way round: 0 makes `postProcesses` true.
    if (words[1] == "POST_PROCESSING") postProcesses = words[2] == "0";
  } else if (word == "series") {
    const TableRef series = makeSeries(completed({.name = words.at(1)}), std::stoll(words.at(2)));
    // The series is made before the lock is taken. A table of the same name is removed under the
    // same lock, so other connections never see both or neither.
    const std::lock_guard lock(database->mutex);
    std::erase(database->tables, database->find(series->name));
    database->tables.push_back(series);
  } else if (word == "procedure") {
    procedures.push_back(readProcedure(completed({.name = words.at(1)}), rest));
  } else if (word == "at") {
    triggers.push_back(readTrigger(joined(words, 1), rest));
  } else if (word == "calm") {
    triggers.clear();
  } else if (word == "log") {
    if (log_) std::fclose(log_);
    // A failed open leaves `log_` null, so the destructor doesn't close the old log again.
    if (!(log_ = std::fopen(joined(words, 1).c_str(), "a"))) refuse("HY000", "No log can be kept");
  } else if (word == "tally") {
    tallyFile_ = joined(words, 1);
  } else if (word == "include") {
    std::stringstream text;
    // Inserting a stream buffer that yields no characters counts as a failure, so an empty file is
    // refused like a missing one.
    if (!(text << std::ifstream(joined(words, 1)).rdbuf())) refuse("HY000", "No script to include");
    runScript(text.str());
  } else {
    refuse("HY000", "The script has an unknown command: " + word);
  }
}

bool Connection::supports(int question) const {
  if (const auto set = support.find(question); set != support.end()) return set->second;
  // Relies on the operators' constants being consecutive, from OP_EQUAL to OP_NULL.
  if (question >= IP_SUPPORT_OP_EQUAL && question <= IP_SUPPORT_OP_NULL) return modes != 0;
  switch (question) {
    case IP_TABLE_SUPPORT_UNION_CONDLIST: return has(kUnionSets);
    case IP_SUPPORT_BLOCK_JOIN: return has(kBlockJoin | kTableRowSet);
    case IP_SUPPORT_QUERY_MODE_SELECTION: return has(kPassThrough);
    case IP_TABLE_SUPPORT_CREATE_VIEW:
    case IP_TABLE_SUPPORT_DROP_VIEW:
    case IP_TABLE_SUPPORT_QUERY_VIEW:
    case IP_TABLE_SUPPORT_PRIVILEGES:
    case IP_SUPPORT_PASSTHROUGH_QUERY:
    case IP_SUPPORT_NATIVE_COMMAND:
    case IP_SUPPORT_XA:
    case IP_SUPPORT_VALIDATE_SCHEMA_OBJECTS: return false;
    // A question that isn't listed is answered with yes.
    default: return true;
  }
}

bool Connection::comparesPlainly(DAM_HCOL column) const {
  // The zeros count as plain if the engine leaves a variable untouched.
  int ignoresCase = 0, ignoresBlanks = 0;
  dam_getColOption(handle, column, DAM_COL_OPTION_CASE_IN_STRINGS, &ignoresCase);
  dam_getColOption(handle, column, DAM_COL_OPTION_BLANKS_IN_STRINGS, &ignoresBlanks);
  return !ignoresCase && !ignoresBlanks;
}

// Fills only the parts that are empty, from the script's `info` if it has set them. A later `info`
// doesn't alter names that are already completed.
Name Connection::completed(Name name) const {
  const auto fill = [&](std::string& part, int item, const char* otherwise) {
    if (part.empty()) part = information.contains(item) ? information.at(item) : otherwise;
  };
  fill(name.qualifier, IP_INFO_QUALIFIER_NAME, "SCHEMA");
  fill(name.owner, IP_INFO_OWNER_NAME, "LFUSER");
  return name;
}

// Returns false only when a `spoil` trigger fires without an error or a status; the caller is then
// to report a wrong length.
bool Connection::note(std::string_view event, std::string_view subject) {
  if (!log_ && triggers.empty()) return true;
  std::string line(event);
  if (!subject.empty()) line.append(" ").append(subject);
  // Rows are kept out of the log, but triggers still see them.
  if (log_ && event != "row") {
    std::fprintf(log_, "%s\n", line.c_str());
    // Flushed at once, so the line survives a crash of the process.
    std::fflush(log_);
  }
  // The added spaces make whole words match: "row" fits "row t" but not "rows t". Only a matching
  // trigger counts down, and the search stops at the first that fires, so those behind it don't
  // count this event.
  const auto found = std::ranges::find_if(triggers, [&](Trigger& trigger) {
    return sameName((line + ' ').substr(0, trigger.event.size() + 1), trigger.event + ' ') &&
           trigger.eventsToPass-- <= 0;
  });
  if (found == triggers.end()) return true;
  // A copy, because erasing the trigger invalidates `found`.
  const Trigger trigger = *found;
  if (!trigger.always) triggers.erase(found);

  std::this_thread::sleep_for(std::chrono::milliseconds(trigger.sleepMilliseconds));
  if (!trigger.errorState.empty()) {
    dam_addErrorEx(nullptr, nullptr, trigger.errorState.c_str(), kScriptedError,
                   ("Scripted failure at " + line).c_str());
  }
  // The error is recorded above, so the Refusal carries no text that would record a second one. A
  // status without an error throws too, even if it is 0.
  if (!trigger.errorState.empty() || trigger.status)
    throw Refusal{.status = trigger.status.value_or(DAM_FAILURE)};
  return !trigger.wrongLength;
}

void Connection::served(Mode mode, std::string_view table) {
  const std::string_view name = std::ranges::find(kModes, mode, &Constant::value)->name;
  if (!tallyFile_.empty()) ++tally_[name];
  // Without a log there is no "by" event, so a trigger on one fires only while a log is kept.
  if (log_) note("by " + std::string(name), table);
}

// Without a row this deletes the numbered one. `checkKeys` has to come before `put`, both to keep
// a refused row out of the table and because the row is moved away there. The row that `put`
// returns is added to `changes`.
void Connection::change(const TableRef& table, int64_t number, std::optional<Row> row) {
  if (table->computedRows) refuse("42000", "A series can't be changed");
  const std::lock_guard lock(database->mutex);
  if (row) table->checkKeys(number, *row);
  const RowRef before = table->put(number, row ? std::make_shared<Row>(std::move(*row)) : nullptr);
  changes.push_back({table, number, before});
}

// Hands over ownership, so the cursor no longer counts as unended. An unknown statement gives
// null.
std::unique_ptr<Cursor> Connection::takeCursor(DAM_HSTMT hstmt) {
  const auto entry = cursors.extract(hstmt);
  return entry ? std::move(entry.mapped()) : nullptr;
}

}  // namespace provider
