// Turning the rows and assignments of a statement into records.
#include "engine/csv/row_changes.h"

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/catalog/column_defaults.h"
#include "engine/csv/schema_guard.h"
#include "engine/validate/validate.h"

namespace engine {
namespace {

// For each field, the value of a statement that goes there.
class Targets {
 public:
  static constexpr int kNone = -1;
  // Where `info` has no column, the field has neither a value nor a default, and an INSERT writes
  // it empty.
  struct Target {
    CsvColumnInfo info{};
    int value = kNone;
    Value byDefault;
  };

  Targets(const SqlStmtNode& node, const DataTable& table)
      : columns_(node.tables.front()->columns), table_(table), byField_(table.fieldCount()) {}

  // Values are numbered in the order of the calls, which must be that of the input row or of
  // outputSlots. For INSERT (C, A) into the fields A, B, C, field 2 gets value 0, field 0 gets
  // value 1, and field 1 stays at kNone.
  void add(const SqlColNode& reference) {
    const CsvColumnInfo info = table_.describe(*columns_[reference.columnNumber]);
    byField_[info.field] = {info, count_++};
  }

  // What an INSERT leaves out has its column's DEFAULT.
  void addDefaults(const DamConn& connection, XmTree& tree) {
    for (const SqlColNode* column : columns_) {
      const XoType type = column->type.code;
      if (column->isPseudo() || !hasDefault(column->userData, type)) continue;
      const CsvColumnInfo info = table_.describe(*column);
      if (Target& target = byField_[info.field]; target.value == kNone)
        target = {
            info, kNone,
            valueForColumn(connection, tree, *column, defaultOf(column->userData, type, tree))};
    }
  }

  std::span<const Target> all() const { return byField_; }
  // With five fields and only the second one set, this gives the first two. updateRows() copies
  // the rest of the line in one piece.
  std::span<const Target> upToLast() const {
    std::span<const Target> targets = byField_;
    while (!targets.empty() && targets.back().value == kNone)
      targets = targets.first(targets.size() - 1);
    return targets;
  }

 private:
  const SqlColList& columns_;
  const DataTable& table_;
  std::vector<Target> byField_;
  int count_ = 0;
};

// Relies on a quote on either side of the field: abc has size 3, and the view covers the 5
// characters of "abc".
std::string_view withQuotes(const RawField& field) { return {field.start - 1, field.size + 2u}; }

bool changesSchema(const SqlStmtNode& node) { return node.tables.front()->flags & kTableSystem; }

// Whether the file can simply be emptied. Not if the text has the word WHERE anywhere, even in a
// comment: such a statement leaves its rows as deleted lines.
bool deletesAll(const SqlStmtNode& node) {
  // A system table is not emptied at once, since checkSchemaChange() has to see each line that
  // goes.
  return !node.where && !changesSchema(node) && !lfwcsistr(node.hstmt->text.c_str(), u"WHERE");
}

}  // namespace

int64_t insertRows(SqlStmtNode& node, const DataTable& table, FileChanges& changes) {
  Targets targets(node, table);
  for (const SqlColNode* column : node.insertColumns) targets.add(*column);
  // Holds the default values that the targets refer to, so it must outlive the loop over the rows.
  XmTree defaults;
  targets.addDefaults(node.hstmt->connection, defaults);
  RecordAppender& file = table.appenderIn(changes);
  RecordBuilder record;
  Arena scratch;
  int64_t count = 0;
  const auto addRow = [&](std::span<const Value> row) {
    node.hstmt->checkAbort();
    record.clear();
    for (const auto& [info, value, byDefault] : targets.all())
      info.column ? addValue(record, *info.column, value == Targets::kNone ? byDefault : row[value],
                             scratch)
                  : record.add("");
    // An empty old line stands for an insertion, as an empty new one stands for a removal in
    // deleteRows().
    if (changesSchema(node)) checkSchemaChange(node, {}, record.line());
    TRACE(TM_CALL, "csv_write_data_record() called. ");
    file.add(record.line());
    ++count;
  };
  do {
    for (const std::span<Value> row : node.run->inputRows()) addRow(row);
  } while (node.run->nextInputRows());
  return count;
}

int64_t updateRows(SqlStmtNode& node, const DataTable& table, RowSource& rows,
                   FileChanges& changes) {
  Targets targets(node, table);
  for (const SqlUpdateSet* assignment : node.setRow) targets.add(*assignment->column);
  // Must not be empty: the last field set is looked up below by size() - 1. An UPDATE sets at
  // least one column.
  const auto changed = targets.upToLast();
  RecordEditor& file = changes.edit(table.file(changes.lock()));
  rows.values().readFrom(file.reader());
  RecordBuilder record;
  Arena scratch;
  XmTree checked;
  int64_t count = 0;
  for (std::string_view line; file.next(line);) {
    const OwnedRow row = rows.wantedRow(line);
    if (!row) continue;
    // Must come before the output slots are read below, where the new values are taken from.
    node.run->completeCalculatedRow(*row);

    RecordFields& old = rows.values().fields();
    const RawField* last = old.find(changed.size() - 1);
    if (!last) rows.values().failMissing(changed.back().info, nullptr);
    record.clear();
    // Only the fields that are set are written anew. The others, and all that follows the last one
    // set, are copied as they stand.
    for (size_t field = 0; field < changed.size(); ++field) {
      const auto& [info, value, _] = changed[field];
      if (value == Targets::kNone) {
        record.addRaw(withQuotes(*old.find(field)));
      } else {
        const Value& given = row->read(node.resultTable->outputSlots[value]);
        addValue(record, *info.column,
                 valueForColumn(node.hstmt->connection, checked, *info.column, given), scratch);
      }
    }
    // The offset at which the last set field ends. In "1","ab","x" with the second field set it is
    // 8, the comma, and the copy starts at 9, as addRaw() puts in a separator of its own. If it
    // equals the line's length, nothing follows.
    const size_t restAt = withQuotes(*last).end() - line.begin();
    if (restAt < line.size()) record.addRaw(line.substr(restAt + 1));
    if (changesSchema(node)) checkSchemaChange(node, line, record.line());
    TRACE(TM_CALL, "csv_write_data_record() called. ");
    file.replace(record.line());
    // Values made for the columns may lie in this tree until the record holds their text, so it is
    // emptied only now.
    checked.reset();
    ++count;
  }
  return count;
}

int64_t deleteRows(SqlStmtNode& node, const DataTable& table, RowSource& rows,
                   FileChanges& changes) {
  RecordEditor& file = changes.edit(table.file(changes.lock()));
  rows.values().readFrom(file.reader());
  const bool all = deletesAll(node);
  int64_t count = 0;
  for (std::string_view line; file.next(line);) {
    // Lines are only counted here, with no row built, and removeAll() empties the file after the
    // loop. wantedRow() is not called, so the abort check is made directly.
    if (all) {
      node.hstmt->checkAbort();
      ++count;
    } else if (rows.wantedRow(line)) {
      if (changesSchema(node)) checkSchemaChange(node, line, {});
      file.remove();
      ++count;
    }
  }
  if (all) {
    TRACE(TM_INFORMATION, "csv_delete_all():Query is DELETE ALL");
    file.removeAll();
  }
  return count;
}

}  // namespace engine
