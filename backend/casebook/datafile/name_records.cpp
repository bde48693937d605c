// The two extension records that undo the limits of a variable record: its 8-byte name and its
// width of 255. With \t for a tab and \0 for a zero byte:
//
//     subtype 13     AGE=age\tINCOMEHO=income_household
//     subtype 14     NOTES=1000\0\t
#include <charconv>
#include <optional>
#include <span>

#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/datafile/short_names.h"
#include "backend/casebook/dictionary/whole_dictionary.h"

namespace casebook {
namespace {

using NameMap = std::unordered_map<std::string_view, std::string_view>;

// Of two pairs with one short name, that whose full name sorts first counts.
NameMap fullNamesOf(std::span<const NamePair> pairs) {
  NameMap names(pairs.size());
  for (const NamePair& pair : pairs) {
    std::string_view& name = names.try_emplace(pair.shortName, pair.fullName).first->second;
    name = std::min<std::string_view>(name, pair.fullName);
  }
  return names;
}

void RenameVariablesByPairs(const NameMap& names, DORV_DataSource& source) {
  forEachVariable(source, [&](DORV_Variable& variable) {
    if (const auto pair = names.find(variable.GetName()); pair != names.end())
      variable.SetName(std::string(pair->second).c_str());
  });
}

// ---- Subtype 13

void buildLongNames(Building& record) {
  NameMap shortNames(record.header.names.size());
  for (const NamePair& pair : record.header.names) {
    if (!record.contents.empty()) record.contents += '\t';
    record.contents += pair.shortName + '=' + pair.fullName;
    shortNames.emplace(pair.fullName, pair.shortName);
  }
  RenameVariablesByPairs(shortNames, record.source);
}

void parseLongNames(const Parsing& record) {
  // A name beyond 64 bytes is replaced in the end. Until then other records may use it, but one far
  // beyond would be copied for every variable and every set that has it.
  constexpr std::size_t kLongestKeptName = 256;
  allowDictionaryPass(record.header);
  std::vector<NamePair>& pairs = record.header.names;
  const std::size_t earlier = pairs.size();
  for (std::string_view text = record.text(); !text.empty();) {
    const std::string_view entry = text.substr(0, text.find('\t'));
    text.remove_prefix(std::min(entry.size() + 1, text.size()));
    const std::size_t equals = entry.find('=');
    expect(equals != entry.npos && equals == entry.rfind('='), "an entry has one \"=\"");
    const std::string_view fullName = entry.substr(equals + 1, kLongestKeptName);
    pairs.push_back({std::string(entry.substr(0, equals)), std::string(fullName)});
  }
  RenameVariablesByPairs(fullNamesOf(std::span(pairs).subspan(earlier)), record.source);
}

// ---- Subtype 14

constexpr std::string_view kEntryEnd("\0\t", 2);

void makeString(DORV_Variable& variable, int width) {
  variable.SetType(width);
  variable.SetFormat(FMT_A, width, 0);
}

// Names are handed out from the last variable to the first, as in the files that exist.
void SplitVeryLongStrings(DORV_DataSource& source, const std::vector<NamePair>& pairs) {
  SegmentNames names(pairs);
  std::vector<DORV_Variable> variables;
  for (int index = static_cast<int>(source.ColumnCount()); index-- > 0;) {
    const DORV_Variable& whole = std::as_const(source).GetVariable(index);
    if (whole.GetType() <= kSegmentWidth) {
      variables.push_back(whole);
      continue;
    }
    std::vector<DORV_Variable> segments;
    for (const int width : segmentWidths(whole.GetType())) {
      DORV_Variable& segment = segments.emplace_back(whole);
      makeString(segment, width);
      if (segments.size() == 1) continue;
      segment.SetName(names.next(whole).c_str());
      segment.NewID();
    }
    variables.insert(variables.end(), segments.rbegin(), segments.rend());
  }
  std::ranges::reverse(variables);
  WholeDictionary::replaceVariables(source, variables);
}

void buildLongStrings(Building& record) {
  std::vector<LongString> strings;
  for (int index = 0; index < static_cast<int>(record.source.ColumnCount()); ++index) {
    const int width = record.source.GetVariable(index).GetType();
    if (width <= kSegmentWidth) continue;
    strings.push_back({index, width});
    record.contents += record.header.names[index].shortName + '=' + std::to_string(width);
    record.contents += kEntryEnd;
  }
  record.header.cases.longStrings.Build(record.source, strings);
  if (!strings.empty()) SplitVeryLongStrings(record.source, record.header.names);
}

// Whether the variables from `first` on can be the segments of a string this wide. They are named
// after the string, or after its short name, as `shortName`.
bool CheckSegments(const DORV_DataSource& source, int first, int width,
                   std::string_view shortName) {
  if (width <= kSegmentWidth || width > MAX_STRING_TYPE) return false;
  const std::string_view root = LeadingNameBytes(source.GetVariable(first));
  const std::string_view shortRoot = LeadingNameBytes(shortName);
  unsigned index = first;
  return std::ranges::all_of(segmentWidths(width), [&](int wanted) {
    if (index == source.ColumnCount()) return false;
    const DORV_Variable& segment = source.GetVariable(index++);
    const int found = segment.GetType();
    if (wanted < kSegmentWidth) return found >= wanted && CellCount(found) == CellCount(wanted);
    const std::string_view name = segment.GetUpperCaseName();
    return found == wanted && (name.starts_with(root) || name.starts_with(shortRoot));
  });
}

// The entries whose segments are there, by their first; nothing for a malformed record.
std::optional<std::vector<LongString>> ParseVeryLongStrings(const Parsing& record) {
  constexpr std::size_t kLongestName = 15, kMostDigits = 5;
  const NameMap fullNames = fullNamesOf(record.header.names);
  std::vector<LongString> strings;
  int firstFree = 0;
  for (std::string_view text = record.text(); !text.empty();) {
    const std::size_t equals = text.find('=');
    if (equals > kLongestName) return {};
    const std::string shortName(text.substr(0, equals));
    const auto pair = fullNames.find(shortName);  // not every program lists the short ones
    const std::string fullName(pair == fullNames.end() ? shortName : pair->second);
    const int index = record.source.FindVarIndex(fullName.c_str(), firstFree);
    text.remove_prefix(equals + 1);

    const std::size_t digits = text.find_first_of(kEntryEnd);
    if (index < 0 || digits > kMostDigits || !std::all_of(&text[0], &text[digits], isDigit))
      return {};
    int width = 0;
    std::from_chars(&text[0], &text[digits], width);
    text.remove_prefix(digits);
    const std::size_t ending = std::min(text.find_first_not_of(kEntryEnd), text.size());
    if (ending > kEntryEnd.size()) return {};
    text.remove_prefix(ending);

    if (!CheckSegments(record.source, index, width, shortName)) continue;
    if (index < firstFree) return {};
    strings.push_back({index, width});
    firstFree = index + static_cast<int>(segmentWidths(width).size());
  }
  return strings;
}

// The date variables are known by their positions, which joining changes.
void followDateVariables(DORV_DataSource& source, const std::vector<int>& newPositions) {
  DORV_TrendsInfo& trends = source.GetTrendsInfo();
  const int count = trends.GetNDateVars();
  for (int entry = 0; count > 0 && entry <= count; ++entry) {
    int index = 0, type = 0, value = 0;
    trends.GetDateVar(entry, index, type, value);
    if (index >= 0) trends.SetDateVar(entry, newPositions[index], type, value);
  }
}

// A record that makes no sense is dropped, and so is a second one: the segments then stay apart.
void parseLongStrings(const Parsing& record) {
  if (record.header.found[kLongStringsSubtype]) return;
  std::vector<LongString> strings =
      ParseVeryLongStrings(record).value_or(std::vector<LongString>());
  if (strings.empty()) return;

  std::vector<DORV_Variable> variables;
  std::vector<int> newPositions;
  auto string = strings.begin();
  while (newPositions.size() < record.source.ColumnCount()) {
    const int index = static_cast<int>(newPositions.size());
    const int position = static_cast<int>(variables.size());
    DORV_Variable& variable = variables.emplace_back(record.source.GetVariable(index));
    std::size_t segments = 1;
    if (string != strings.end() && string->variable == index) {
      if (const DORV_VLImplPointer& labels = variable.GetValueLabels(); labels.IsValid())
        allowLabelPadding(record.header, labels->Size(), kSegmentWidth, string->width);
      makeString(variable, string->width);
      segments = segmentWidths(string->width).size();
      string++->variable = position;
    }
    newPositions.insert(newPositions.end(), segments, position);
  }
  WholeDictionary::replaceVariables(record.source, variables);
  followDateVariables(record.source, newPositions);
  record.header.cases.longStrings.Build(record.source, strings);
}

}  // namespace

const SystemFileExtensionHandler SFExtensionExtNames{1, buildLongNames, parseLongNames};
const SystemFileExtensionHandler SFExtensionExtStrings{1, buildLongStrings, parseLongStrings, true};

}  // namespace casebook
