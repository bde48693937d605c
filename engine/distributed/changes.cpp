#include "engine/distributed/changes.h"

#include "engine/distributed/database_call.h"
#include "engine/distributed/sql_writer.h"
#include "engine/distributed/translation.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// Whether the database stores the value as the engine would convert it.
bool canAssign(Target& target, const SqlUpdateSet& assignment) {
  SqlValExp& value = *assignment.value;
  if (target.isFixed(value)) return true;
  const XoType from = value.resultType.code, to = assignment.column->type.code;
  const bool keepsValue = from == to || (isText(from) && isText(to)) ||
                          (isInteger(from) && isNumber(to)) || (isNumber(from) && isFloating(to)) ||
                          (isDecimal(from) && isDecimal(to));
  return keepsValue && !isTranslated(assignment.column) && target.isWritten(value);
}

void requireWritable(Target& target, const SqlStmtNode& node) {
  const char* obstacle =
      !target.canWrite(node.where) ? "its WHERE clause"
      : node.setRow.find([&](SqlUpdateSet* each) { return !canAssign(target, *each); })
          ? "one of its new values"
          : nullptr;
  if (!obstacle) return;
  addErrorWithState(
      "HYC00",
      formatted("The %s cannot be sent to database %ls: it cannot compute %s "
                "as the engine would.",
                node.type == DAM_UPDATE ? "UPDATE" : "DELETE", target.database().name, obstacle));
  throw Failure{};
}

}  // namespace

int64_t changeRemoteRows(SqlStmtNode& node, std::span<const std::span<Value>> rows) {
  Target target(node, 0);
  Arena memory;
  SqlWriter writer(target, memory);
  if (node.type != DAM_INSERT) requireWritable(target, node);
  DatabaseText written =
      node.type == DAM_INSERT ? writer.insert(node) : writer.updateOrDelete(node);

  std::vector<std::vector<Value>> parameters;
  if (node.type != DAM_INSERT) parameters.push_back(std::move(written.parameters));
  for (const std::span<Value> row : rows) {
    std::vector<Value>& values = parameters.emplace_back();
    for (const SqlColNode* column : node.insertColumns) {
      const Value value = flatten(row[values.size()], memory);
      values.push_back(isTranslated(column) ? target.connection().translate(Direction::kToDatabase,
                                                                            *column, value, memory)
                                            : value);
    }
  }
  if (parameters.empty()) return 0;
  announceText(target.database(), written.text);
  const int64_t affected =
      target.database().provider->change(target.statement(), written.text, parameters);
  Transaction& transaction = target.statement().connection.transaction;
  transaction.hasWrittenThrough |= affected > 0 && !transaction.autocommit;
  return affected;
}

}  // namespace engine
