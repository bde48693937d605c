// The direct road through a data file: fields are found where they lie in the read buffer, and
// converted straight into the executor's cells.
#include <cmath>

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/csv/data_table.h"
#include "engine/exec/table_scan.h"

namespace engine {
namespace {

// The numbers of a column of a file that has been taken in. They aren't complete if a record is
// damaged, so that each scan meets it and says so.
const NumberColumn& numbersOf(const DataTable& table, const CsvColumnInfo& column,
                              const std::shared_ptr<const OpenRecords>& records) {
  if (const NumberColumn* known = records->numbers.find(column.field, column.type)) return *known;
  NumberColumn numbers{.field = column.field, .type = column.type};
  RecordReader reader(records);
  RecordValues values(table.fieldCount());
  numbers.isComplete =
      (isInteger(column.type) || isFloating(column.type)) && succeedsQuietly([&] {
        std::string_view line;
        for (uint64_t at = 0; reader.nextLine(line); at = reader.position()) {
          if (line[0] == kDeletedRecord) continue;
          values.start(line);
          const Value value = values.valueOf(column, values.fieldOf(column));
          const double number = value.isNull()           ? NAN
                                : isInteger(column.type) ? value.integer
                                                         : value.floating();
          if (!values.fields().isComplete() || (std::isnan(number) && !value.isNull()))
            throw Failure{};
          numbers.numbers.push_back(number);
          numbers.positions.push_back(at);
        }
      });
  return records->numbers.add(std::move(numbers));
}

// Whether records are traced is settled when the scan opens, so that it costs a record nothing.
template <bool kTracesRecords>
class StoreScan final : public TableScan {
 public:
  StoreScan(const DataTable& table, std::span<const ScanColumn> early,
            std::span<const ScanColumn> late, std::optional<WantedNumber> wanted)
      : reader_(table.open()),
        values_(table.fieldCount()),
        early_(table, early),
        late_(table, late) {
    values_.readFrom(reader_);
    traceColumnInfo(early_.all);
    traceColumnInfo(late_.all);
    if (kTracesRecords || !wanted || reader_.opened()) return;
    const auto column = std::ranges::find(early_.all, wanted->slot, &CsvColumnInfo::slot);
    if (column == early_.all.end()) return;
    const NumberColumn& numbers = numbersOf(table, *column, reader_.records());
    if (numbers.isComplete) numbers_ = &numbers, wanted_ = wanted->number;
  }

  bool next(Value* cells) override {
    std::string_view line;
    if (numbers_) goToWanted();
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
  void rewind() override {
    reader_.rewind();
    nextNumber_ = 0;
  }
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

  void goToWanted() {
    const std::vector<double>& numbers = numbers_->numbers;
    while (nextNumber_ < numbers.size() && numbers[nextNumber_] != wanted_) ++nextNumber_;
    reader_.goTo(nextNumber_ < numbers.size() ? numbers_->positions[nextNumber_++]
                                              : reader_.records()->length);
  }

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
  const NumberColumn* numbers_ = nullptr;  // if most records can be passed over
  double wanted_ = 0;
  size_t nextNumber_ = 0;
};

}  // namespace

std::unique_ptr<TableScan> openStoreScan(SqlStmtNode& node, std::span<const ScanColumn> early,
                                         std::span<const ScanColumn> late,
                                         std::optional<WantedNumber> wanted) {
  const DataTable table(node);
  if (tracing(kRecordTraceLevels))
    return std::make_unique<StoreScan<true>>(table, early, late, wanted);
  return std::make_unique<StoreScan<false>>(table, early, late, wanted);
}

}  // namespace engine
