// The direct road through a data file: fields are found where they lie in the read buffer, and
// converted straight into the executor's cells.
#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/csv/data_table.h"
#include "engine/exec/table_scan.h"

namespace engine {
namespace {

// Whether records are traced is settled when the scan opens, so that it costs a record nothing.
template <bool kTracesRecords>
class StoreScan final : public TableScan {
 public:
  StoreScan(const DataTable& table, std::span<const ScanColumn> early,
            std::span<const ScanColumn> late)
      : reader_(table.open()), values_(table), early_(table, early), late_(table, late) {
    values_.readFrom(reader_);
    traceColumnInfo(early_.all);
    traceColumnInfo(late_.all);
  }

  bool next(Value* cells) override {
    std::string_view line;
    if (!reader_.next(line)) {
      TRACE(TM_INFORMATION, "csv_read_data_record_single() Reached end of data file.");
      return false;
    }
    if constexpr (kTracesRecords) traceRecord(line);
    values_.start(line);
    fill(early_, cells);
    return true;
  }

  void complete(Value* cells) override { fill(late_, cells); }
  void rewind() override { reader_.rewind(); }
  double shareRead() const override { return reader_.shareRead(); }

 private:
  struct Columns {
    Columns(const DataTable& table, std::span<const ScanColumn> columns) {
      for (const auto [column, slot] : columns)
        fieldCount =
            std::max<size_t>(fieldCount, all.emplace_back(table.describe(*column, slot)).field + 1);
    }

    std::vector<CsvColumnInfo> all;
    size_t fieldCount = 0;  // up to the last of them
  };

  [[gnu::always_inline]] void fill(const Columns& columns, Value* cells) {
    if constexpr (kTracesRecords) traceValues(columns.all);
    values_.fields().findAhead(columns.fieldCount);
    for (const CsvColumnInfo& column : columns.all) {
      const RawField& field = values_.fieldOf(column);
      // The closing quote has done its work, and makes room for a terminator.
      const_cast<char*>(field.start)[field.size] = 0;
      cells[column.slot] = values_.valueOf(column, field);
    }
  }

  RecordReader reader_;
  RecordValues values_;
  const Columns early_, late_;
};

}  // namespace

std::unique_ptr<TableScan> openStoreScan(SqlStmtNode& node, std::span<const ScanColumn> early,
                                         std::span<const ScanColumn> late) {
  const DataTable table(node);
  if (tracing(kRecordTraceLevels)) return std::make_unique<StoreScan<true>>(table, early, late);
  return std::make_unique<StoreScan<false>>(table, early, late);
}

}  // namespace engine
