// The extension records of what accompanies a dictionary: its sets of variables, its date
// variables, its sort index and the data editor's settings.
#include <charconv>

#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/variable_sets.h"

namespace casebook {
namespace {

// ---- Subtypes 5, 7 and 19: sets, a line each (variable_sets.h)

using SetsKind = DORV_DataSource::ExtensionType;

// The plain and the enhanced response sets are two records of one family. Only the variable sets
// have a family of their own.
constexpr VarSetsType familyOf(SetsKind kind) {
  return kind == DORV_DataSource::kVariableSetsExtension ? kVariableSets : kMultipleResponseSets;
}

// Builds a new set and copies each property by hand. A property that is added to VariableSet must
// be copied here too, or it is missing from the records whose sets go through this function.
VariableSet withLowerCaseMembers(const VariableSet& set) {
  VariableSet lowered(set.GetName(), set.GetType());
  lowered.SetLabel(set.GetLabel());
  lowered.SetValue(set.GetValue());
  lowered.UseVariableCategoryLabels(set.qUseVariableCategoryLabels());
  lowered.LabelSetByVariable(set.qLabelSetByVariable());
  for (const std::string& name : set.GetVariableNames(VariableSet::kLowerCase))
    lowered.AddVariableName(name);
  return lowered;
}

template <SetsKind kind>
void buildSets(Building& record) {
  std::vector<VariableSet> sets = VariableSets(record.source, familyOf(kind));
  // The enhanced record takes the sets with their members' names as they stand. The other two
  // kinds get the names in lower case.
  if (kind != DORV_DataSource::kEnhancedDichotomyExtension)
    std::ranges::transform(sets, sets.begin(), withLowerCaseMembers);
  MakeExtension(sets, record.contents, kind);
}

// The enhanced sets join the others of their family, whose record has come before. That family is
// not converted anew, so a further record costs no more than it says.
void addResponseSets(const std::vector<VariableSet>& sets, DORV_DataSource& source) {
  for (const VariableSet& set : sets) {
    VariableSetImpl stored;
    ConvertToImpl(set, source, stored);
    // A set that converts to a plain variable set, or to one of size 0, is dropped without an
    // error.
    if (stored.Type() != VariableSetImpl::kVariableSet && stored.Size() > 0)
      WholeDictionary::responseSets(source).push_back(std::move(stored));
  }
}

template <SetsKind kind>
void parseSets(const Parsing& record) {
  std::vector<VariableSet> sets;
  // A view need not end in a zero, so the length goes along. The units are single bytes here,
  // which makes their count the size of the text.
  ParseExtension(record.text().data(), static_cast<unsigned>(record.units), kind, sets);
  if (kind == DORV_DataSource::kEnhancedDichotomyExtension)
    addResponseSets(sets, record.source);
  else
    SaveVariableSets(sets, record.source, familyOf(kind));
}

// The kind is a template argument, so both functions keep the plain signature that a handler holds
// and still know which subtype they serve.
template <SetsKind kind>
constexpr SystemFileExtensionHandler kSetsHandler{1, buildSets<kind>, parseSets<kind>, true};

// ---- Subtype 6: six numbers, then three for each date variable and for the string DATE_

void buildTrends(Building& record) {
  DORV_TrendsInfo& trends = record.source.GetTrendsInfo();
  trends.Validate();
  const int count = trends.GetNDateVars();
  bool hasPeriod = false;
  int period = 0, firstStart = 0, secondStart = 0;
  trends.GetPeriod(hasPeriod, period);
  trends.GetStart(firstStart, secondStart);
  // With neither a period nor a date variable, the contents stay empty.
  if (!hasPeriod && count < 1) return;

  const auto put = [&](std::initializer_list<int> numbers) {
    for (const int number : numbers) putNumber(record.contents, number);
  };
  // The second start goes before the first, against the order in GetStart. parseTrends reads them
  // in this order, so the two functions must change together.
  put({hasPeriod, period, count, secondStart, firstStart, count > 0});
  // The upper bound is inclusive because of the string's entry. Two date variables give the
  // entries 0, 1 and 2, so a full record has 6 + 3 * 3 = 15 numbers. Without date variables it
  // ends after the first six.
  for (int entry = 0; count > 0 && entry <= count; ++entry) {
    int index = 0, type = 0, value = 0;
    trends.GetDateVar(entry, index, type, value);
    if (type != DORV_TrendsInfo::e_NONE) {
      put({record.source.ObsIndex(index) + 1, type, value});
    } else if (entry == count) {
      // Three zeros keep the place of a string that isn't there. The reader finds a cell below 1
      // and passes over the entry.
      put({0, 0, 0});
    }
  }
}

void parseTrends(const Parsing& record) {
  Cursor& in = record.in;
  expect(record.units >= 6, "nElements >= 3*nDateVars+6");
  const bool hasPeriod = in.number() != 0;
  const int period = in.number(), count = in.number();
  const int secondStart = in.number(), firstStart = in.number();
  in.number();  // whether there are date variables
  // Twelve units give (12 - 6) / 3 = 2 entries. A remainder of one or two numbers is ignored.
  const std::int64_t entries = static_cast<std::int64_t>(record.units - 6) / 3;
  expect(count >= 0 && count < DORV_TrendsInfo::eMaxDateVars, "nDateVars < eMaxDateVars");
  expect(entries == count || entries == count + 1, "there is an entry for each date variable");

  DORV_TrendsInfo& trends = record.source.GetTrendsInfo();
  trends.SetNDateVars(count);
  for (int entry = 0; entry < entries; ++entry) {
    const int cell = in.number(), type = in.number(), value = in.number();
    if (cell < 1) continue;
    // The file counts cells from 1, the dictionary from 0.
    const unsigned variable = variableFromCell(record.source, cell - 1);
    expect(variable < record.source.ColumnCount(), "iVar < nVars");
    const bool suitsLast = type == DORV_TrendsInfo::e_DATKEY || type == DORV_TrendsInfo::e_NONE;
    // An entry behind the counted ones belongs to the string and needs a type that suits it. With
    // a count of 0, one entry still passes the check of their number, but it is refused here if it
    // names a cell.
    expect(entry < count || (count > 0 && suitsLast), "the last entry is the string's");
    trends.SetDateVar(entry, static_cast<int>(variable), type, value);
  }
  trends.SetPeriod(hasPeriod, period);
  trends.SetStart(firstStart, secondStart);
}

// ---- Subtype 23: "0:1:8!" for each key, then the index's pairs, each as <1D> key text <1F> row

constexpr char kKeyEnd = '!', kPairStart = '\x1D', kRowStart = '\x1F';

void buildSortIndex(Building& record) {
  const SortIndexInfo& index = *record.source.GetSortIndexInfo();
  for (const FileSort::SortKey& key : index.GetIndexKeys()) {
    // A cell of -1 is written as 4294967295. parseSortIndex reads that into 64 bits and casts it
    // to 32, which gives -1 again.
    record.contents += std::to_string(static_cast<std::uint32_t>(key.cell)) + ':' +
                       std::to_string(key.order) + ':' +
                       std::to_string(static_cast<std::uint32_t>(key.width)) + kKeyEnd;
  }
  // Without keys, the pairs are left out as well.
  if (record.contents.empty()) return;
  for (const SortIndexInfo::SortIndexKeyRowPair& pair : index.GetIndex())
    record.contents +=
        kPairStart + pair.GetKeyValue() + kRowStart + std::to_string(pair.GetRowIndex());
}

// Takes the text up to `separator`, and that too.
std::string_view takePiece(std::string_view& text, char separator) {
  const std::string_view piece = text.substr(0, text.find(separator));
  // Without a separator the piece is the whole text, and one byte more would lie outside it, hence
  // the minimum. From "1:8" the first call takes "1" and leaves "8"; the next takes "8" and leaves
  // nothing.
  text.remove_prefix(std::min(piece.size() + 1, text.size()));
  return piece;
}

// 0 for a text that begins with no number.
std::int64_t leadingNumber(std::string_view text) {
  std::int64_t number = 0;
  // from_chars accepts neither blanks nor a plus sign in front. Where it fails, as on a number too
  // big for 64 bits, it leaves the 0 untouched.
  text.remove_prefix(std::min(text.find_first_not_of(" +"), text.size()));
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

void parseSortIndex(const Parsing& record) {
  std::string_view text = record.text();
  if (text.size() < 2) return;
  std::vector<FileSort::SortKey> keys;
  // Keys are looked for only before the first pair. What follows the last '!' there is dropped.
  for (std::string_view rest = takePiece(text, kPairStart); rest.find(kKeyEnd) != rest.npos;) {
    std::string_view fields = takePiece(rest, kKeyEnd);
    const auto field = [&] {
      return static_cast<std::int32_t>(leadingNumber(takePiece(fields, ':')));
    };
    // Braces guarantee evaluation from left to right, which the arguments of an ordinary call do
    // not. So "0:1:8" gives 0, 1 and 8 in that order, and a field that is missing gives 0.
    keys.push_back({field(), field(), field()});
  }
  std::vector<SortIndexInfo::SortIndexKeyRowPair> pairs;
  while (!text.empty()) {
    const std::string_view pair = takePiece(text, kPairStart);
    const std::size_t split = pair.find(kRowStart);
    // Without a row separator, the whole piece becomes the key's text and is also read as the
    // row's number.
    pairs.emplace_back(std::string(pair.substr(0, split)),
                       leadingNumber(split == pair.npos ? pair : pair.substr(split + 1)));
  }
  SortIndexInfo index;
  index.SetIndexKeys(keys);
  index.SetIndex(pairs);
  record.source.SetSortIndexInfo(index);
}

// ---- Subtype 24

void buildFormatting(Building& record) {
  record.contents = record.source.GetDEFormattingInfo().GetInfo();
}

void parseFormatting(const Parsing& record) {
  // Contents of a single byte leave the settings as they are.
  if (record.units > 1) record.source.GetDEFormattingInfo().SetInfo(std::string(record.text()));
}

}  // namespace

const SystemFileExtensionHandler SFExtensionVariableSets =
    kSetsHandler<DORV_DataSource::kVariableSetsExtension>;
const SystemFileExtensionHandler SFExtensionOrigMrSets =
    kSetsHandler<DORV_DataSource::kMultipleResponseExtension>;
const SystemFileExtensionHandler SFExtensionEnhancedMRSets =
    kSetsHandler<DORV_DataSource::kEnhancedDichotomyExtension>;
const SystemFileExtensionHandler SFExtensionTrendsInfo{4, buildTrends, parseTrends, true};
const SystemFileExtensionHandler SFExtensionSortCasesKey{1, buildSortIndex, parseSortIndex};
const SystemFileExtensionHandler SFExtensionDEFormatting{1, buildFormatting, parseFormatting};

}  // namespace casebook
