// Goes through SQL, so that the look is the same on the store and on a provider's tables:
//
//   SELECT COUNT(*), SUM(CASE WHEN kind = 1 THEN 1 ELSE 0 END), COUNT(id), COUNT(DISTINCT id)
//   FROM (SELECT TOP 1000 kind, id FROM area) AS area
#include "engine/validate/table_sample.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <set>

#include "engine/base/errors.h"
#include "engine/catalog/table_file.h"
#include "engine/tree/copy.h"
#include "engine/tree/rebuild.h"
#include "engine/tree/walk.h"
#include "platform/file_status.h"
#include "platform/text.h"
#include "sqlengine_provider.h"

namespace engine {
namespace {

constexpr int kSampledRows = 1000, kRowsOfStart = kSampledRows / 4;

std::u16string textOfSample(XmTree& tree, const SqlTableNode& table,
                            const std::vector<const SqlColNode*>& columns, SqlLogicExp* condition,
                            int rows) {
  std::set<std::u16string> names;
  std::u16string list = u"SELECT COUNT(*)";
  if (SqlLogicExp* const tried = copyTree(tree, condition)) {
    for (SqlColNode* column : nodesOf<SqlColNode>(tried)) {
      column->qualifier = nullptr;
      names.insert(quotedName(column->name));
    }
    list += u", SUM(CASE WHEN " + rebuildLogicExpression(tried) + u" THEN 1 ELSE 0 END)";
  } else {
    list += u", COUNT(*)";
  }
  for (const SqlColNode* column : columns) {
    const std::u16string name = quotedName(column->name);
    names.insert(name);
    list.append(u", COUNT(").append(name).append(u"), COUNT(DISTINCT ").append(name).append(u")");
  }
  std::u16string needed;
  for (const std::u16string& name : names) needed.append(needed.empty() ? u"" : u", ").append(name);
  if (needed.empty()) needed = u"1";
  auto& source = *tree.make<SqlTableNode>();
  source.qualifier = table.qualifier;
  source.owner = table.owner;
  source.name = table.name;
  SqlTableList sources;
  sources.append(tree, &source);
  return list + u" FROM (SELECT TOP " + platform::toUtf16(std::to_string(rows)) + u" " + needed +
         u" FROM " + rebuildTableList(sources) + u") AS LfSample";
}

// The one row of `text`, whose values are numbers. Empty if it fails.
std::vector<double> numbersOf(DamConn& connection, const std::u16string& text, size_t count) {
  DAM_HDRVSTMT statement = nullptr;
  if (sqldrv_alloc_stmt(&connection, &statement) != LFDS_SUCCESS) return {};
  std::vector<double> numbers;
  int rows;
  if (sqldrv_prepare_stmt(statement, text.c_str()) == LFDS_SUCCESS &&
      sqldrv_declare_cursor("LfSample", statement) == LFDS_SUCCESS &&
      sqldrv_open_cursor(statement, &rows) == LFDS_SUCCESS &&
      sqldrv_fetch_row(statement) == LFDS_SUCCESS) {
    for (size_t i = 0; i < count; ++i) {
      int type, indicator, length;
      const void* data = nullptr;
      sqldrv_get_colval(statement, static_cast<int>(i), 0, &type, &indicator, &data, &length,
                        nullptr);
      numbers.push_back(!data                ? 0
                        : type == SQL_DOUBLE ? *static_cast<const double*>(data)
                        : type == SQL_BIGINT
                            ? static_cast<double>(*static_cast<const int64_t*>(data))
                            : *static_cast<const int32_t*>(data));
    }
  }
  sqldrv_free_stmt(statement);
  return numbers;
}

// The samples that any thread has taken. After a fork, the mutex may be locked by a thread that
// this process lacks, so nobody waits for it.
class SampleMemory {
 public:
  std::optional<TableSample> find(const std::u16string& key) {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock || !samples_.contains(key)) return std::nullopt;
    return samples_[key];
  }
  void keep(const std::u16string& key, const TableSample& sample) {
    constexpr size_t kMost = 1000;
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock) return;
    if (samples_.size() >= kMost) samples_.clear();
    samples_[key] = sample;
  }

 private:
  std::mutex mutex_;
  std::map<std::u16string, TableSample> samples_;
};

std::string fileOf(const DamConn& connection, const SqlTableNode& table) {
  return csv_build_data_file_name(connection.schemaPath, table.owner, table.name, table.path);
}

// As the provider says; 0 if it doesn't.
int rowsByProvider(const SqlTableNode& table) {
  for (const SqlIndex* index : table.indexes)
    if (index->front()->type == DAM_INDEX_TABLE_STAT) return index->front()->cardinality;
  return 0;
}

// By the length of the file and that of its first records.
double rowsOf(const DamConn& connection, const SqlTableNode& table) {
  if (!connection.usesBuiltInStore()) return rowsByProvider(table);
  const auto file = platform::File::tryOpen(fileOf(connection, table));
  if (!file) return 0;
  std::string start(16 << 10, '\0');
  start.resize(file.readAt(0, start.data(), start.size()));
  return static_cast<double>(file.size()) * std::ranges::count(start, '\n') /
         std::max<size_t>(start.size(), 1);
}

struct Looks {
  double count, values;  // how many, and how many different values they have shown
};

// What so many looks show of values that are all equally frequent and well mixed.
double shownOf(double values, double looks) { return values * -std::expm1(-looks / values); }

// The number of values in all rows, by the looks at the first ones and at the start of those.
double extrapolated(const Looks& start, const Looks& all, double rows) {
  double low = all.values, high = std::max(rows, all.values);
  while (high - low > 1 + low / 100) {
    const double middle = (low + high) / 2;
    (shownOf(middle, all.count) < all.values ? low : high) = middle;
  }
  const double mixed = std::max(high, 1.0);
  // Where equal values stand together, as the items of an order do, new ones come as fast at the
  // end of the looks as at their start, and so on until the last row. Few values may just be rare
  // ones.
  constexpr int kManyValues = 50;
  const double perLook = all.values / std::max(all.count, 1.0), even = perLook * start.count;
  const bool areTogether =
      all.values >= kManyValues && start.values < even + (shownOf(mixed, start.count) - even) / 8;
  return areTogether ? std::max(mixed, perLook * rows) : mixed;
}

std::optional<TableSample> takeSample(DamConn& connection, const SqlTableNode& table,
                                      const std::u16string& text, const std::u16string& textOfStart,
                                      size_t columns) {
  const size_t count = 2 + 2 * columns;
  const std::vector<double> numbers = numbersOf(connection, text, count);
  if (numbers.empty()) return std::nullopt;
  const double looks = numbers[0];
  TableSample sample;
  sample.isWhole = looks < kSampledRows;
  sample.rows = sample.isWhole ? looks : std::max(looks, rowsOf(connection, table));
  sample.share = std::max(numbers[1], sample.isWhole ? 0 : .5) / std::max(looks, 1.0);
  const std::vector<double> start =
      sample.isWhole || !columns ? numbers : numbersOf(connection, textOfStart, count);
  if (start.empty()) return std::nullopt;
  for (size_t i = 2; i < count; i += 2)
    sample.distinct.push_back(
        sample.isWhole
            ? std::max(numbers[i + 1], 1.0)
            : extrapolated({start[i], start[i + 1]}, {numbers[i], numbers[i + 1]}, sample.rows));
  return sample;
}

}  // namespace

std::optional<TableSample> sampleTable(DamStmt& statement, XmTree& tree, const SqlTableNode& table,
                                       const std::vector<const SqlColNode*>& columns,
                                       SqlLogicExp* condition) {
  static SampleMemory memory;
  DamConn& connection = statement.connection;
  std::optional<TableSample> sample;
  succeedsQuietly([&] {
    const std::u16string text = textOfSample(tree, table, columns, condition, kSampledRows);
    // It is good for as long as the table keeps its size.
    const int64_t size = connection.usesBuiltInStore()
                             ? platform::FileStatus::of(fileOf(connection, table)).st_size
                             : rowsByProvider(table);
    const std::u16string key =
        text + platform::toUtf16(connection.schemaPath + std::to_string(size));
    if ((sample = memory.find(key))) return;
    sample = takeSample(connection, table, text,
                        textOfSample(tree, table, columns, nullptr, kRowsOfStart), columns.size());
    if (sample) memory.keep(key, *sample);
  });
  return sample;
}

}  // namespace engine
