/*
 * Carries out INSERT, UPDATE and DELETE on a table of another database by sending it SQL texts
 * with parameters. An attempt first gathers its texts: the statement's own whole text, or an
 * UPDATE or DELETE that has passed the check for what the database can compute alike, or INSERTs
 * that take the rows in batches. It then compares the column types with the remote catalog and
 * hands all texts to the provider in one call. Parameter values may lie in the attempt's arena,
 * which therefore has to outlive that call. A collation failure may start an UPDATE or DELETE
 * again from the beginning.
 */
#include "engine/distributed/changes.h"

#include "engine/catalog/schema_database.h"
#include "engine/distributed/database_call.h"
#include "engine/distributed/sql_writer.h"
#include "engine/distributed/translation.h"
#include "engine/eval/functions/function_table.h"
#include "engine/provider/loose_columns.h"
#include "engine/types/conversion.h"
#include "engine/validate/validate.h"

namespace engine {
namespace {

// Whether the database converts the value as the engine would, and each that CASE may choose.
bool isStoredAlike(const SqlColNode& column, const SqlValExp& value) {
  // A literal is judged by the type of the value it holds, other expressions by their result type.
  const XoType from = value.isLiteral() ? value.value->value.type : value.resultType.code;
  const XoType to = column.type.code;
  // The number rules run one way: an integer may go to a DECIMAL column and a DECIMAL to a DOUBLE
  // one, but a DOUBLE doesn't pass for an INTEGER column, where the conversion would have to drop
  // digits.
  const bool isAlike = isLoose(column) || from == to || (isText(from) && isText(to)) ||
                       (isInteger(from) && isNumber(to)) || (isNumber(from) && isFloating(to)) ||
                       (isDecimal(from) && isDecimal(to));
  // A null among the choices needs no conversion, so its type doesn't count.
  return isAlike && std::ranges::all_of(resultsOfChoice(value), [&](const SqlValExp* result) {
           return result->holds(SqlValType::kNull) || isStoredAlike(column, *result);
         });
}

// A fixed value, or an assignment that keeps the column, passes whatever the types are. Anything
// else is computed by the database, which must then convert alike and be able to take the
// expression, and the column must not be one whose values are translated on their way there.
bool canAssign(Target& target, const SqlUpdateSet& assignment) {
  SqlValExp& value = *assignment.value;
  return target.isFixed(value) || keepsColumn(assignment) ||
         (isStoredAlike(*assignment.column, value) && !isTranslated(assignment.column) &&
          target.isWritten(value));
}

const SqlUpdateSet* findRefused(Target& target, const SqlStmtNode& node) {
  return node.setRow.find([&](SqlUpdateSet* each) { return !canAssign(target, *each); });
}

// Returns if the database can find the rows and compute the new values. Otherwise it fails with
// advice on rewriting the statement; the cases below go from general to special, and a later one
// replaces the hint of an earlier one.
void requireWritable(Target& target, SqlStmtNode& node) {
  const bool findsRows = target.canWrite(node.where);
  const SqlUpdateSet* const refused = findRefused(target, node);
  // Past this line, findsRows implies that refused isn't null. The code below relies on that when
  // it dereferences refused.
  if (findsRows && !refused) return;
  const char* const oneByOne =
      " Change one row at a time, by its key: SET ... = (SELECT ... WHERE id = 7) WHERE id = 7. "
      "A table without a key must get one first.";
  std::string hint =
      findsRows ? oneByOne
                : " Name the rows by their key: WHERE id IN (SELECT id ...). A table without a key "
                  "must get one first.";
  // Either side may be the number: the computed value or the column that receives it.
  const bool wantsNumber = findsRows && (isNumber(refused->value->resultType.code) ||
                                         isNumber(refused->column->type.code));
  for (const SqlColNode* column :
       nodesOf<SqlColNode>(wantsNumber ? refused->value : nullptr, Reach::kOwnStatement))
    if (isLoose(*column) && isText(column->type.code))
      hint = formatted(
          " Column <%ls> holds texts, not only numbers. Change one row at a time, by its key: "
          "SET %ls = (SELECT CAST(%ls AS %s) + 1 FROM ... WHERE id = 7) WHERE id = 7.",
          column->name, refused->column->name, column->name,
          isInteger(refused->value->resultType.code) ? "INTEGER" : "DOUBLE");
  SqlStmtNode* const query = findsRows ? refused->value->query() : nullptr;
  // A single table from elsewhere is enough to make the subquery one that this database can't run.
  const bool isOwn = query && std::ranges::all_of(
                                  query->tables, [&](auto* table) { return target.holds(*table); });
  if (query && !isOwn)
    hint = " Copy the other database's rows into a table of this one first, by INSERT ... SELECT.";
  // SQLite takes the first of several rows.
  if (isOwn && !target.dialect().refusesSecondRow) {
    // Advice to select MAX(...) is no use if the subquery already has a set function or gives a
    // text from a loose column. Those cases get the general hint.
    const SqlColNode* const given = query->selectList.front()->column();
    const bool isLooseText = given && isLoose(*given) && isText(given->type.code);
    hint = isLooseText || hasSetFunction(&query->selectList)
               ? oneByOne
               : " Its subquery must give one row for sure: let it select MAX(...).";
  }
  // Added to the chosen hint, not put in its place.
  if (target.dialect().beginHeld[0].empty())
    hint +=
        " Others may change the rows in between: add what must still hold, as AND who = 'free'.";
  failWithState(
      "HYC00",
      formatted(
          "The %s cannot be sent to database %ls: it cannot compute %s as the engine would.%s",
          node.type == DAM_UPDATE ? "UPDATE" : "DELETE", target.database().name,
          findsRows ? "one of its new values" : "its WHERE clause", hint));
}

// The catalog is asked only now and then, and values have been made of the types that it gave.
void requireKnownTypes(Target& target, const SqlStmtNode& node) {
  std::vector<const SqlColNode*> changed(node.insertColumns.begin(), node.insertColumns.end());
  for (const SqlUpdateSet* assignment : node.setRow) changed.push_back(assignment->column);
  const auto isStoredWhole = [](const SqlColNode* column) {
    return isText(column->type.code) || isBinary(column->type.code) || isLoose(*column);
  };
  // Columns that are stored whole need no check of type or scale. When values go by position they
  // stay in the list all the same, because the order of all columns has to be checked.
  if (!node.insertsInOrder) std::erase_if(changed, isStoredWhole);
  if (changed.empty()) return;
  const SqlTableNode& table = *node.tables.front();
  const std::vector<CatalogColumn> types =
      target.database().provider->typesOfColumns(target.statement(), table.location->name);
  // Without an answer from the catalog there is nothing to compare, and the statement goes ahead.
  if (types.empty()) return;
  // The catalog position of the column before. With a catalog of (a, b) and values for (b, a), b
  // sets it to 1, and a is then found at 0, which gives the change away.
  auto last = types.begin();
  for (const SqlColNode* column : changed) {
    const SqlTypeInfo& known = column->type;
    const auto now =
        std::ranges::find(types, std::u16string_view(column->name), &CatalogColumn::name);
    // A table may have been made anew with its columns in another order. The values would then go
    // where the user doesn't mean them to.
    if (node.insertsInOrder && now < last) {
      // The stored definition is dropped before the failure, so that it isn't used again for the
      // next statement.
      target.connection().coordinator().forget_definition(*table.location);
      failForChangedDefinition(table.location->name);
    }
    // A missing column leaves the verdict to the comparison of the whole definition, and the
    // remaining columns aren't looked at.
    if (now == types.end())
      return target.connection().requireSameDefinition(target.statement(), table);
    last = now;
    // Scale counts for decimals and timestamps alone. A DECIMAL known with 2 places that now has 4
    // calls for the full comparison.
    const bool hasPlaces = isDecimal(known.code) || known.code == SQL_TIMESTAMP;
    if (!isStoredWhole(column) &&
        (mayCut(known.code, now->type) || (hasPlaces && now->scale != known.scale)))
      return target.connection().requireSameDefinition(target.statement(), table);
  }
}

using Change = DamDbIpInterface::Change;
using InsertedRows = std::span<const std::span<Value>>;

// How many rows a text inserts. Our own store has no transactions, so there only what is one text
// is whole or nothing.
size_t rowsOfText(Target& target, const SqlStmtNode& node, size_t rows) {
  // For other databases a text inserts one row and is sent with many sets of parameters.
  if (!target.dialect().isOurs || rows < 2) return 1;
  Arena memory;
  const size_t longest = maxTranslatedQueryLength(target.statement().connection);
  // Writing the INSERT for two rows measures its fixed part, and each further row adds the same
  // length. If that text has 50 characters and 100 are allowed, two columns take 8 a row, so 2 +
  // 50 / 8 = 8 rows fit.
  const size_t sizeOfTwo = SqlWriter(target, memory).insert(node, 2).text.size();
  const size_t sizeOfRow = 3 * node.insertColumns.size() + 2;  // "(?, ?), "
  // The comparison must come first, since the unsigned subtraction would wrap around. The result
  // is at least 1, which the loop in change() needs to come to an end.
  return longest < sizeOfTwo ? 1 : std::min(rows, 2 + (longest - sizeOfTwo) / sizeOfRow);
}

// The values go row by row, and within a row in the order of the insert columns, to match the
// markers of "(?, ?), (?, ?)".
std::vector<Value> valuesOf(Target& target, const SqlStmtNode& node, InsertedRows rows,
                            Arena& memory) {
  std::vector<Value> values;
  for (const std::span<Value> row : rows) {
    for (int i = 0; i < node.insertColumns.size(); ++i) {
      const SqlColNode& column = *node.insertColumns[i];
      const Value value = flatten(row[i], memory);
      values.push_back(isTranslated(&column) ? target.connection().translate(Direction::kToDatabase,
                                                                             column, value, memory)
                                             : value);
    }
  }
  return values;
}

// Places each value by its marker's number, not by where the marker is met in the tree. A marker
// that isn't met stays null.
std::vector<Value> markerValues(SqlStmtNode& node, Arena& memory) {
  // Planning may have left out a condition that never matters.
  std::vector<Value> values(node.paramCount, Value::null(SQL_VARCHAR));
  for (const SqlValNode* marker : nodesOf<SqlValNode>(&node))
    if (marker->type == SqlValType::kParam)
      values.at(marker->param.number) = flatten(marker->value, memory);
  return values;
}

// Gathers and checks everything before the provider is called, so a refusal up to then leaves the
// database untouched.
int64_t change(Target& target, SqlStmtNode& node, InsertedRows rows) {
  Arena memory;
  std::vector<Change> changes;
  // A statement with a whole text is sent as it stands, without the check for what the database
  // computes alike.
  if (const std::u16string& whole = target.statement().wholeText; !whole.empty()) {
    changes.push_back({whole, {markerValues(node, memory)}});
  } else if (node.type != DAM_INSERT) {
    requireWritable(target, node);
    DatabaseText written = SqlWriter(target, memory).updateOrDelete(node);
    changes.push_back({std::move(written.text), {std::move(written.parameters)}});
  }
  // One turn makes one text and uses it for as many full batches as there are. With 25 rows and
  // room for 10, the first text gets two sets of parameters, and a second text is written for the
  // 5 that remain.
  while (!rows.empty()) {
    const size_t count = rowsOfText(target, node, rows.size());
    changes.push_back({SqlWriter(target, memory).insert(node, count).text, {}});
    Change& change = changes.back();
    for (; rows.size() >= count; rows = rows.subspan(count))
      change.parameters.push_back(valuesOf(target, node, rows.first(count), memory));
  }
  // An INSERT without rows ends here, before the catalog is asked.
  if (changes.empty()) return 0;
  requireKnownTypes(target, node);
  for (const Change& change : changes) announceText(target.database(), change.text);
  const int64_t affected = target.database().provider->change(target.statement(), changes);
  Transaction& transaction = target.statement().connection.transaction;
  // Set once and not cleared here, so a later change that affects no rows doesn't undo it.
  transaction.hasWrittenThrough |= affected > 0 && !transaction.autocommit;
  return affected;
}

}  // namespace

// Each attempt starts with the full set of rows and writes its texts anew, because the target
// expects fewer characters after a collation failure. An INSERT isn't repeated.
int64_t changeRemoteRows(SqlStmtNode& node, InsertedRows rows) {
  Target target(node, 0);
  int64_t affected = 0;
  const auto tryChange = [&] { affected = change(target, node, rows); };
  const auto mayRepeat = [&] { return node.type != DAM_INSERT && target.expectFewerCharacters(); };
  while (!succeedsQuietly<CollationFailure>(tryChange, mayRepeat)) continue;
  return affected;
}

}  // namespace engine
