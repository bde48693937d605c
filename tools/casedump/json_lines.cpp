// Each value becomes its JSON text, and lists and objects are joined from those.
#include "tools/casedump/json_lines.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <memory>
#include <vector>

#include "hostlayer/hostlayer.h"
#include "platform/text.h"

namespace {

using Texts = std::vector<std::string>;

std::string joined(char open, const Texts& items, char close) {
  std::string json(1, open);
  // A size above 1 means that an item already follows the bracket, so a comma is due: 1 and 2 give
  // [1,2], and no items give []. This relies on items being JSON texts, which are never empty.
  for (const std::string& item : items) json.append(json.size() > 1 ? "," : "").append(item);
  return json + close;
}

std::string list(const Texts& items) { return joined('[', items, ']'); }

std::string text(std::string_view value) {
  std::string json = "\"";
  for (const char byte : platform::toUtf8(platform::toUtf16(value))) {
    // Only the backslash is added here. The quote or backslash itself passes the next test and is
    // appended there.
    if (byte == '"' || byte == '\\') json += '\\';
    // Without the cast, the bytes of letters beyond ASCII would be negative where char is signed,
    // and would be escaped as control characters.
    if (static_cast<unsigned char>(byte) >= ' ') {
      json += byte;
    } else if (const std::size_t at = std::string_view("\b\f\n\r\t").find(byte); at != json.npos) {
      // The two strings run in parallel: a tab is found at 4, and "bfnrt"[4] is the t of \t.
      json += {'\\', "bfnrt"[at]};
    } else {
      char escape[8];
      std::snprintf(escape, sizeof escape, "\\u%04x", byte);
      json += escape;
    }
  }
  return json + '"';
}

// Keys are plain text and are quoted here, but the values must be finished JSON already. The
// members keep the order in which they are given.
std::string object(const std::vector<std::pair<std::string, std::string>>& members) {
  Texts items;
  for (const auto& [key, json] : members) items.push_back(text(key) + ':' + json);
  return joined('{', items, '}');
}

std::string textOrNull(const char* value) { return value ? text(value) : "null"; }
std::string unpadded(std::string_view value) {
  // Only spaces at the end go. In a value of nothing but spaces the search gives npos, and npos +
  // 1 wraps around to 0, which leaves an empty text.
  return text(value.substr(0, value.find_last_not_of(' ') + 1));
}
std::string truth(bool value) { return value ? "true" : "false"; }

std::string number(double value) {
  // The system-missing value is an ordinary double for the tests below and would be printed as a
  // number, so it is caught first. JSON has no NaN or infinity, so these become strings.
  if (value == kSystemMissing) return "null";
  if (std::isnan(value)) return text("nan");
  if (std::isinf(value)) return text(value > 0 ? "inf" : "-inf");
  constexpr double kLastExactWhole = 0x1p53;
  // Whole numbers up to 2 to the 53rd are written out in full. The shortest form would turn 100000
  // into 1e+05. Fractions and larger numbers take that shortest form, which reads back as the same
  // double.
  const bool isWhole = std::abs(value) <= kLastExactWhole && value == std::trunc(value);
  // At most 17 characters are needed for a whole number in this range with its sign, and 24 for
  // the shortest form, so to_chars cannot run out of room.
  char digits[32];
  return {digits, isWhole
                      ? std::to_chars(digits, std::end(digits), value, std::chars_format::fixed).ptr
                      : std::to_chars(digits, std::end(digits), value).ptr};
}

// Width 0 means a number. Otherwise the text lies across consecutive cells, and a width beyond one
// cell reads on into the next, so the caller must pass a width that its cells really hold.
std::string value(const OBS* cells, int width) {
  if (width == 0) return number(cells->NUMBER);
  return unpadded({reinterpret_cast<const char*>(cells), static_cast<std::size_t>(width)});
}

std::string format(DORV_Format format) {
  return list({std::to_string(format.GetType()), std::to_string(format.GetWidth()),
               std::to_string(format.GetDecimals())});
}

std::string attributes(const DatasourceAttributes& set) {
  std::vector<std::pair<std::string, std::string>> members;
  for (std::size_t index = 0; index < set.Size(); ++index) {
    Texts values = set.Values(index);
    for (std::string& each : values) each = text(each);
    members.emplace_back(set.Name(index), list(values));
  }
  return object(members);
}

std::string documents(const DORV_DataSource& source) {
  constexpr std::size_t kLineBytes = 80;
  const std::string block =
      DORV_DataSource::Extension(source, DORV_DataSource::kDocumentsExtension).Elements();
  Texts lines;
  // The block has no line ends, only lines of 80 bytes: 160 bytes give two lines, and a rest of
  // fewer than 80 is left out.
  for (std::size_t at = 0; at + kLineBytes <= block.size(); at += kLineBytes)
    lines.push_back(unpadded(std::string_view(block).substr(at, kLineBytes)));
  return list(lines);
}

std::string valueLabels(const DORV_Variable& variable) {
  // The width used for the values is the variable's own, but never more than the table's cells
  // hold, so that value() does not read past them.
  DORV_ValueLabelMap labels(variable.GetValueLabels());
  if (labels.Size() == 0) return list({});
  Texts pairs;
  const OBS* cells = nullptr;
  const char* label = nullptr;
  // A table may be shared with a variable of another width in as many cells.
  const int width =
      labels.Type() == 0 ? 0 : std::min<int>(variable.GetType(), CellBytes(labels.Type()));
  for (labels.Reset(); labels.GetNextPair(cells, label);)
    pairs.push_back(list({value(cells, width), text(label)}));
  return list(pairs);
}

}  // namespace

// What concerns the storage comes from `file`, since a view is not what lies on the disk. Labels,
// names, documents and attributes come from `shown`, whose texts are in UTF-8.
std::string fileLine(const DORV_DataSource& shown, const SystemFileDataSource& file) {
  const int weight = shown.GetWeightVarIndex();
  return object({
             {"product", text(file.EyeCatcher())},
             {"label", textOrNull(shown.GetLabel())},
             {"encoding", text(file.CharacterEncoding())},
             {"compression", std::to_string(file.GetCompressionLevel())},
             {"reversed", truth(file.bReversedByteOrder())},
             {"encrypted", truth(file.IsEncrypted())},
             {"cases", std::to_string(shown.RowCount())},
             {"weight", textOrNull(weight < 0 ? nullptr : shown.GetVariable(weight).GetName())},
             {"documents", documents(shown)},
             {"attributes", attributes(shown.GetAttributes())},
         }) +
         '\n';
}

std::string variableLine(const DORV_Variable& variable) {
  OBS cells[3];
  // The size of the rule, without its sign, is the number of cells that were filled: a rule of -2
  // lists two values. The rule is printed beside them, because the list alone would not show the
  // sign.
  const int rule = variable.GetMissingValues(cells[0], cells[1], cells[2]);
  Texts missing;
  // A missing value of a text variable takes one cell whatever the variable's width, so its size
  // is that of a cell, and the padding is trimmed.
  for (int index = 0; index < std::abs(rule); ++index)
    missing.push_back(value(&cells[index], variable.GetType() == 0 ? 0 : sizeof(OBS)));
  return object({
             {"name", text(variable.GetName())},
             {"width", std::to_string(variable.GetType())},
             {"label", textOrNull(variable.GetLabel())},
             {"print", format(variable.GetFormat())},
             {"write", format(variable.GetWriteFormat())},
             {"level", std::to_string(variable.GetMeasurementLevel())},
             {"columns", std::to_string(variable.GetDisplayWidth())},
             {"alignment", std::to_string(variable.GetAlignment())},
             {"role", std::to_string(variable.GetRole())},
             {"rule", std::to_string(rule)},
             {"missing", list(missing)},
             {"labels", valueLabels(variable)},
             {"attributes", attributes(variable.GetAttributes())},
         }) +
         '\n';
}

// The values have no names. Their positions are those of the variables in the source, the order in
// which dump prints the variable lines.
std::string caseLine(const DORV_Case& row) {
  const DORV_DataSource& source = row.GetDataSource();
  Texts values;
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index)
    values.push_back(value(row.GetObsPointer(index), source.GetVariable(index).GetType()));
  return list(values) + '\n';
}
