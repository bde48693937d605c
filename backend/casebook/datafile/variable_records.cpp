// The extension records that complete what a variable record says of its variable.
#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/dictionary/packed_format.h"

namespace casebook {
namespace {

constexpr int kCellWidth = sizeof(OBS);
// An entry of subtype 21 or 22 has more bytes than this.
constexpr std::size_t kTooShortForEntry = 13;

// ---- Subtype 11: measurement level, display width and alignment of each variable record

void buildDisplay(Building& record) {
  forEachVariable(record.source, [&](const DORV_Variable& variable) {
    putNumber(record.contents, variable.GetMeasurementLevel());
    putNumber(record.contents, variable.GetDisplayWidth());
    putNumber(record.contents, variable.GetAlignment());
  });
}

void parseDisplay(const Parsing& record) {
  expect(record.units == std::size_t{3} * record.source.ColumnCount(),
         "rec.NUnits()== src.ColumnCount()*3");
  forEachVariable(record.source, [&](DORV_Variable& variable) {
    variable.SetMeasurementLevel(DORV_Variable::MeasurementLevel{record.in.number() & 0xFF});
    if (const int width = record.in.number(); width > 0)
      variable.SetDisplayWidth(static_cast<short>(width));
    variable.SetAlignment(DORV_Variable::Alignment{record.in.number() & 0xFF});
  });
}

// ---- Subtype 21: value labels of strings wider than a cell. An entry is the name, the width, the
// number of labels, and each value and label; every text follows its length.

void buildWideLabels(Building& record) {
  forEachVariable(record.source, [&](DORV_Variable& variable) {
    DORV_ValueLabelMap labels(variable.GetValueLabels());
    const int width = variable.GetType();
    if (labels.Size() == 0 || std::max(labels.Type(), width) <= kCellWidth) return;
    // Labels from before a change of the width would be dropped by every reader.
    if (labels.Type() != width) labels.Type(width);
    if (width <= kCellWidth) return variable.SetValueLabels(labels);

    putCountedText(record.contents, variable.GetName());
    putNumber(record.contents, width);
    putNumber(record.contents, static_cast<std::int32_t>(labels.Size()));
    std::string value;
    const char* label = nullptr;
    for (labels.Reset(); labels.GetNextPair(value, label);) {
      putCountedText(record.contents, value);
      putCountedText(record.contents, label);
    }
    variable.SetValueLabels({});
  });
}

void parseWideLabels(const Parsing& record) {
  for (Cursor& in = record.in; !in.atEnd();) {
    expect(in.ahead(0).size() > kTooShortForEntry, "r+13 < endr");
    DORV_Variable* variable = record.find(in.countedText());
    const std::uint32_t width = in.number<std::uint32_t>();
    if (variable && static_cast<std::uint32_t>(variable->GetType()) != width) variable = nullptr;
    DORV_ValueLabelMap labels(variable ? variable->GetType() : 0);
    for (std::size_t count = in.count(); count > 0; --count) {
      const std::string value(in.countedText());
      expect(value.size() <= width, "valLen <= varType");
      const std::string label(in.countedText());
      if (!variable) continue;
      allowLabelPadding(record.header, 1, static_cast<int>(value.size()), variable->GetType());
      labels.AddPair(value, label);
    }
    if (variable) variable->SetValueLabels(labels);
  }
}

// ---- Subtype 22: their missing values. An entry is the name, a byte with the number of values,
// the length that each has, and the values.

void buildWideMissing(Building& record) {
  forEachVariable(record.source, [&](DORV_Variable& variable) {
    OBS values[3];
    const int count = std::abs(variable.GetMissingValues(values[0], values[1], values[2]));
    if (count == 0 || variable.GetType() <= kCellWidth) return;
    putCountedText(record.contents, variable.GetName());
    record.contents += static_cast<char>(count);
    putNumber(record.contents, kCellWidth);
    record.contents.append(bytesOf(values), count * sizeof(OBS));
    variable.SetMissingValues(DORV_VariableImpl::kNoValues, nullptr);
  });
}

void parseWideMissing(const Parsing& record) {
  for (Cursor& in = record.in; !in.atEnd();) {
    expect(in.ahead(0).size() > kTooShortForEntry, "r+13 < endr");
    DORV_Variable* variable = record.find(in.countedText());
    const int count = in.number<std::int8_t>();
    const std::size_t length = in.count();
    expect(count >= 1 && count <= 3, "there are one to three missing values");
    std::string values[3];
    const char* given[3] = {};
    for (int i = 0; i < count; ++i) given[i] = values[i].assign(in.take(length)).c_str();
    if (variable && variable->GetType() != 0 && length <= sizeof(OBS))
      variable->SetMissingValues(given[0], given[1], given[2]);
  }
}

// ---- Subtype 25: formats whose type is too high for a variable record. An entry is the name and
// both formats.

void buildHighFormats(Building& record) {
  constexpr int kHighestPlainType = 53;
  forEachVariable(record.source, [&](const DORV_Variable& variable) {
    int types[2], widths[2], decimals[2];
    variable.GetFormatEx(types[0], widths[0], decimals[0]);
    variable.GetWriteFormatEx(types[1], widths[1], decimals[1]);
    if (std::max(types[0], types[1]) <= kHighestPlainType) return;
    putCountedText(record.contents, variable.GetName());
    for (const int i : {0, 1})
      putNumber<std::uint32_t>(record.contents, packFormat(types[i], widths[i], decimals[i]));
  });
}

void parseHighFormats(const Parsing& record) {
  for (Cursor in(record.text(), record.header.cases.reversed); !in.atEnd();) {
    DORV_Variable* variable = record.find(in.countedText());
    const DORV_Format print = unpackFormat(in.number<std::uint32_t>());
    const DORV_Format write = unpackFormat(in.number<std::uint32_t>());
    if (!variable) continue;
    variable->SetFormat(print);
    variable->SetWriteFormat(write);
  }
}

}  // namespace

const SystemFileExtensionHandler SFExtensionLWA{4, buildDisplay, parseDisplay};
const SystemFileExtensionHandler SFExtensionVLExtStrings{1, buildWideLabels, parseWideLabels, true};
const SystemFileExtensionHandler SFExtensionMVExtStrings{1, buildWideMissing, parseWideMissing,
                                                         true};
const SystemFileExtensionHandler SFExtensionFormat{1, buildHighFormats, parseHighFormats, true};

}  // namespace casebook
