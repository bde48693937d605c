// The data source's filters, and the small differences between the engine's catalog results and
// those of ODBC and JDBC.
#include "svclayer/service/bridge/catalog_rows.h"

#include <algorithm>

#include "platform/wildcard.h"
#include "svclayer/config/section.h"

namespace svclayer {
namespace {

constexpr int16_t kInfoUserName = 47;

// NULL passes: a list of catalogs or of table types has no schema to judge.
template <typename Pattern>
bool passes(const std::vector<FilterEntry>& filter, const Value& value, Pattern patternOf) {
  if (filter.empty() || value.isNull()) return true;
  const std::u16string text = value.wideText();
  return std::ranges::any_of(filter, [&](const FilterEntry& entry) {
    return platform::matchesWildcards(text, patternOf(entry), {.escape = '\\'});
  });
}

// `filter` is the name under which the trace shows a refusal.
bool hasWantedSchema(const BREMLOGON& logon, const CatalogRow& row, const char* filter) {
  const bool isWanted = passes(logon.schemaFilter, row[kSchema], [&](const FilterEntry& entry) {
    if (!entry.isCurrentSchema) return entry.pattern;
    const auto user = infoText(*logon.database, kInfoUserName);
    if (!user) BREMERROR_Raise(message::kStepFailed, "the engine doesn't name the current user");
    return *user;
  });
  if (!isWanted) SERVICE_TRACE(logon.trace, kTraceDebug, "%s exit (no rowmatches)", filter);
  return isWanted;
}

}  // namespace

std::optional<int16_t> CatalogContext::number(size_t position) const {
  if (!parameter(position) || parameter(position)->isNull()) return std::nullopt;
  std::string scratch;
  const auto number = parseInteger(parameter(position)->narrowText(scratch));
  if (!number) BREMERROR_Raise(message::kUnsuitableValue, "parameter " + std::to_string(position));
  return *number;
}

bool BRLF_TablesFilterRow(const CatalogContext& context, CatalogRow& row) {
  TraceScope scope(context.logon.trace);
  return hasWantedSchema(context.logon, row, __func__) &&
         passes(context.logon.tableTypeFilter, row[tables::kType],
                [](const FilterEntry& entry) { return entry.pattern; });
}

// Some databases number the procedures of one name; the first goes by the name alone.
bool shapeProcedure(const CatalogContext& context, CatalogRow& row) {
  TraceScope scope(context.logon.trace, "BRLF_ProceduresFilterRow");
  if (const std::u16string name = row[kName].wideText(); name.ends_with(u";1"))
    row[kName] = Value::ofText(name.substr(0, name.size() - 2));
  return hasWantedSchema(context.logon, row, "BRLF_ProceduresFilterRow");
}

bool shapeJdbcSchema(const CatalogContext&, CatalogRow& row) {
  row = {row[kSchema], row[kCatalog]};
  return true;
}

bool shapeJdbcTableType(const CatalogContext&, CatalogRow& row) {
  row = {row[tables::kType]};
  return true;
}

bool shapeJdbcIndex(const CatalogContext&, CatalogRow& row) {
  for (size_t place : {statistics::kNonUnique, statistics::kPosition})
    if (row[place].isNull()) row[place].setInteger(0);
  return true;
}

}  // namespace svclayer
