// The table of handlers, and the two walks that use it.
#include "backend/casebook/datafile/extension_records.h"

#include <algorithm>
#include <ranges>

#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/reading_monitor.h"

namespace casebook {
namespace {

// Turns what a dictionary holds beyond its variable records into extension records, and such
// records back into a dictionary. One table ties subtypes to handlers. Building walks it backwards
// after collecting the blocks that have no handler, and dispatching looks up a single subtype in
// it. The handlers share the source and the header, through which one can see what another has
// left.
struct Row {
  int subtype;
  const SystemFileExtensionHandler* handler;
};

// A row's place decides when its builder runs, so a new handler that changes the copy has to fit
// in with its neighbours.
constexpr Row kHandlers[] = {
    {kReleaseSubtype, &SFExtensionSourceParametersInt},
    {4, &SFExtensionSourceParametersDouble},
    {DORV_DataSource::kVariableSetsExtension, &SFExtensionVariableSets},
    {6, &SFExtensionTrendsInfo},
    {DORV_DataSource::kMultipleResponseExtension, &SFExtensionOrigMrSets},
    {11, &SFExtensionLWA},
    {kLongNamesSubtype, &SFExtensionExtNames},
    {kLongStringsSubtype, &SFExtensionExtStrings},
    {kCaseCountSubtype, &SFExtensionNCases},
    {17, &SFExtensionDatasetAttributes},
    {18, &SFExtensionVariableAttributes},
    {DORV_DataSource::kEnhancedDichotomyExtension, &SFExtensionEnhancedMRSets},
    {kEncodingSubtype, &SFExtensionEncoding},
    {21, &SFExtensionVLExtStrings},
    {22, &SFExtensionMVExtStrings},
    {23, &SFExtensionSortCasesKey},
    {24, &SFExtensionDEFormatting},
    {25, &SFExtensionFormat},
};

// The backward walk relies on this order. Equal neighbours would pass the check, and handlerOf
// would then find the first of them.
static_assert(std::ranges::is_sorted(kHandlers, {}, &Row::subtype));

const SystemFileExtensionHandler* handlerOf(int subtype) {
  const Row* row = std::ranges::find(kHandlers, subtype, &Row::subtype);
  return row == std::end(kHandlers) ? nullptr : row->handler;
}

}  // namespace

std::map<int, SystemFileExtensionRecord> BuildExtensionRecords(DORV_DataSource& source,
                                                               SystemFileHeader& header) {
  std::map<int, SystemFileExtensionRecord> records;
  for (const int subtype : WholeDictionary::extensionTypes(source)) {
    // Documents have a record type of their own, and a subtype with a handler is built anew below,
    // so neither is copied as a block.
    if (subtype == DORV_DataSource::kDocumentsExtension || handlerOf(subtype)) continue;
    const DORV_DataSource::Extension block(source, subtype);
    records[subtype] = {block.ElementSize(), block.Elements()};
  }
  for (const auto [subtype, handler] : std::views::reverse(kHandlers)) {
    Building record{{handler->unitSize, {}}, source, header};
    // Runs even if nothing comes of it, as a builder may also change the source. It starts with
    // the handler's unit size.
    handler->Build(record);
    if (!record.contents.empty()) records[subtype] = std::move(record);
  }
  return records;
}

void DispatchExtensionRecord(int subtype, const Parsing& record) {
  ReadingMonitor::Ask();  // each may take a while
  if (const SystemFileExtensionHandler* handler = handlerOf(subtype)) {
    // Checked before parsing, so a handler that takes one size can count on it.
    expect(handler->takesAnyUnitSize || record.unitSize == handler->unitSize,
           "the record has its subtype's unit size");
    handler->Parse(record);
  } else {
    record.source.SetExtension(subtype, record.unitSize, static_cast<long>(record.units),
                               record.in.ahead(0).data());
  }
  // Marked after the parser has returned, so a handler can't find its own subtype here. Higher
  // subtypes have no place in the set.
  if (subtype < static_cast<int>(record.header.found.size())) record.header.found.set(subtype);
}

DORV_Variable* Parsing::find(std::string_view name) const {
  // A view need not end in a null character, so it is copied into a string that does.
  const int index = source.FindVarIndex(std::string(name).c_str());
  return index < 0 ? nullptr : &source.GetVariable(index);
}

// A binary search, which needs cell indexes that rise with the variables. With variables at cells
// 0, 3 and 4, cell 1 gives index 1, cell 3 also gives 1, and cell 5 gives 3, the column count.
int variableFromCell(const DORV_DataSource& source, std::int64_t cell) {
  const auto variables = std::views::iota(0, static_cast<int>(source.ColumnCount()));
  return static_cast<int>(
      std::ranges::partition_point(variables, [&](int at) { return source.ObsIndex(at) < cell; }) -
      variables.begin());
}

}  // namespace casebook
