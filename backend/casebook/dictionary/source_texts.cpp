// The encoding of a data set's texts. All texts of a source are in one, whichever is active.
// Whoever stores a text in a case does so through storeText, which takes one in the source's
// encoding.
//
// A dictionary takes its texts as they come, and they are checked when it is saved. What a file had
// in another encoding than it names (strangeTexts) stays as it is, and so do its variables where
// they are copied to.
#include <algorithm>
#include <memory>
#include <set>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/data_source_record.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"
#include "platform/text.h"

using namespace casebook;

namespace {

// A long text may have been cut within its last character. A short one in a code page may end like
// that, as "Café" does.
bool mayBeUtf8(std::string_view text) {
  constexpr std::size_t kShortestField = 60;  // to which programs cut labels
  const std::string_view whole = text.substr(0, platform::completeLength(text));
  const bool mayBeCut =
      text.size() >= kShortestField || platform::asciiLength(whole) < whole.size();
  return platform::isValidUtf8(mayBeCut ? whole : text);
}

// The bytes of a text don't tell its encoding for certain. But hardly any text in a code page is
// valid UTF-8, and of those that are, few would lose nothing and become shorter in that code page.
// Some words do: "莉子", a name, is the same bytes in Shift-JIS as "从q". So where a character is
// no single byte, one doesn't decide, unless the code page reads something that is no letter. Where
// it is one, a longer text counts if that happens more than once, as it doesn't in "ﾌｼﾞｲ ﾕｷ" and
// "ЛІМІТІ".
bool isPlainlyUtf8(const std::string& text, const std::string& codePage) {
  constexpr int kMany = 6;
  if (!platform::isValidUtf8(text)) return false;
  const auto isPart = [](char byte) { return (byte & 0x80) != 0; };
  const auto begins = [](char byte) { return (byte & 0xC0) == 0xC0; };
  const auto isOdd = [](char16_t unit) { return unit >= 0x80 && !platform::isLetter(unit); };
  const std::unique_ptr<void, decltype(&DORVMBConverterDelete_A)> converter(
      DORVMBConverterNew_A(codePage.c_str()), DORVMBConverterDelete_A);
  std::string converted;
  std::u16string misread;
  if (DORVMBCodePageToU16(converter.get(), misread, text) != 0) return true;
  const auto characters = std::ranges::count_if(text, begins);
  const auto oddities = std::ranges::count_if(misread, isOdd);
  const bool becomesShorter = DORVMBU8ToCodePage(converter.get(), converted, text) == 0 &&
                              converted.size() + characters <= text.size();
  if (misread.size() != text.size()) return becomesShorter && (characters > 1 || oddities > 0);
  return becomesShorter || (oddities > 1 && std::ranges::count_if(text, isPart) >= kMany);
}

bool isUtf8(const std::string& encoding) { return DORVMBqSameCodePage(encoding, "UTF-8"); }

bool isPlainlyNotIn(const std::string& encoding, std::string_view text) {
  if (platform::asciiLength(text) == text.size()) return false;
  return isUtf8(encoding) ? !mayBeUtf8(text) : isPlainlyUtf8(std::string(text), encoding);
}

// Raises error 1209 if it plainly isn't.
void requireIn(const std::string& encoding, std::string_view text) {
  constexpr std::size_t kShownBytes = 80;
  if (!isPlainlyNotIn(encoding, text)) return;
  const std::string_view shown = platform::cutText(withoutTrailingBlanks(text), kShownBytes);
  refuse(kNotAllowedNow, kTextInOtherEncoding, {std::string(shown), encoding});
}

// A value that fills its field may have been cut within a character.
std::string textOfField(std::string_view field) {
  const std::string_view text = withoutTrailingBlanks(field);
  const bool isFull = text.size() == field.size();
  return std::string(text.substr(0, isFull ? platform::completeLength(text) : text.size()));
}

// Calls `visit` with each name, label, value, attribute and document's line of a dictionary.
// Variables may share a large table of labels, which is walked once.
template <typename Visit>
void forEachText(const DORV_DataSource& source, Visit visit) {
  if (source.GetLabel()) visit(source.GetLabel());
  constexpr std::size_t kLineBytes = 80;
  const std::string documents =
      DORV_DataSource::Extension(source, DORV_DataSource::kDocumentsExtension).Elements();
  // A character that two lines share counts as the second's.
  const auto wholeUpTo = [&](std::size_t end) { return platform::cutText(documents, end).size(); };
  for (std::size_t end = 0; end < documents.size(); end += kLineBytes) {
    const std::size_t start = wholeUpTo(end);
    visit(documents.substr(start, wholeUpTo(end + kLineBytes) - start));
  }
  for (const auto& sets : {source.GetMRSets(), source.GetVariableSets()}) {
    for (const VariableSetImpl& set : sets) {
      visit(set.Name());
      visit(set.Label());
      visit(set.Value());
    }
  }
  const auto visitAttributes = [&](const DatasourceAttributes& attributes) {
    for (std::size_t k = 0; k < attributes.Size(); ++k) {
      visit(attributes.Name(k));
      std::ranges::for_each(attributes.Values(k), visit);
    }
  };
  visitAttributes(source.GetAttributes());
  std::set<DORV_VLImplPointer> walked;
  for (const DORV_Variable& variable : WholeDictionary::variables(source)) {
    visit(variable.GetName());
    if (variable.GetLabel()) visit(variable.GetLabel());
    visitAttributes(variable.GetAttributes());
    OBS missing[3];
    const int rule = variable.GetMissingValues(missing[0], missing[1], missing[2]);
    for (int value = 0; variable.GetType() > 0 && value < rule; ++value)
      visit(textOfField({bytesOf(&missing[value]), sizeof(OBS)}));
    if (!walked.insert(variable.GetValueLabels()).second) continue;
    DORV_ValueLabelMap labels(variable.GetValueLabels());
    std::string value;
    const char* label = nullptr;
    for (labels.Reset(); labels.GetNextPair(value, label);) {
      visit(textOfField(value));
      visit(label);
    }
  }
}

}  // namespace

void TextsSeen::add(std::string_view text) {
  const std::string_view whole = text.substr(0, platform::completeLength(text));
  hasOther |= !platform::isValidUtf8(whole);
  hasUtf8 |= platform::asciiLength(whole) < whole.size();
}

void TextsSeen::add(const DORV_DataSource& source) {
  forEachText(source, [this](const std::string& text) { add(text); });
}

void TextsSeen::add(const DORV_DataSource& source, const OBS* cells) {
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index) {
    const int width = source.GetVariable(index).GetType();
    if (width > 0) add(textOfField({bytesOf(cells + source.ObsIndex(index)), std::size_t(width)}));
  }
}

std::string casebook::activeEncodingName() {
  return qUTF8mode() ? "UTF-8" : DORVMBDefaultCodePage();
}

std::string WholeDictionary::encodingInUse(const DORV_DataSource& source) {
  return source.pData->encoding.empty() ? activeEncodingName() : source.pData->encoding;
}

void WholeDictionary::setEncoding(DORV_DataSource& source, const std::string& name, bool isChosen) {
  source.pData->encoding = name;
  source.pData->isEncodingChosen = isChosen;
  if (isChosen) return;
  bool isMisnamed = false;
  forEachText(source, [&](const std::string& text) {
    if (!isPlainlyNotIn(name, text)) return;
    isMisnamed = true;
    source.pData->strangeTexts.insert(text);
  });
  for (const DORV_Variable& each : variables(source)) each.Impl()->my_.isMisnamed = isMisnamed;
}

bool WholeDictionary::isForeign(const DORV_DataSource& source) {
  const std::string& encoding = source.pData->encoding;
  if (encoding.empty()) return false;
  const std::string active = activeEncodingName();
  return encoding != active && !DORVMBqSameCodePage(encoding, active);
}

void WholeDictionary::storeText(const DORV_DataSource& source, OBS* cells, int width,
                                std::string_view text) {
  text = upToNul(text);
  const auto store = [&] { casebook::storeText(cells, CellBytes(width), text.substr(0, width)); };
  if (platform::asciiLength(text) == text.size() || !isForeign(source)) return store();
  const std::string encoding = encodingInUse(source);
  requireIn(encoding, text);
  const ThreadEncoding own(encoding);  // in which it is cut
  store();
}

void WholeDictionary::checkTexts(const DORV_DataSource& source, const DORV_DataSource& other,
                                 const CasePlaces& cases, const OBS* cells) {
  const std::string encoding = encodingInUse(source), others = encodingInUse(other);
  if (encoding == others || isUtf8(encoding) == isUtf8(others)) return;
  for (const CasePlace& each : cases.places)
    if (each.type > 0)
      requireIn(encoding,
                {bytesOf(cells + each.end - CellCount(each.type)), std::size_t(each.type)});
}

void WholeDictionary::checkTexts(const DORV_DataSource& source, const OBS* cells) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  if (data.caseEncoding.empty() || data.isEncodingChosen) return;
  const std::string encoding = encodingInUse(source);
  if (data.caseEncoding == encoding || DORVMBqSameCodePage(data.caseEncoding, encoding)) return;
  for (int index = 0; index < data.fDictionary.size(); ++index) {
    const std::size_t width = std::max(data.fDictionary[index].GetType(), 0);
    if (platform::asciiLength({bytesOf(cells + data.fDictionary.firstCell(index)), width}) < width)
      refuse(kNotAllowedNow, kCasesInOtherEncoding, {data.caseEncoding, encoding});
  }
}

void WholeDictionary::checkTexts(const DORV_DataSource& source) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  const auto isMisnamed = [](const DORV_Variable& each) { return each.Impl()->my_.isMisnamed; };
  if (!data.isEncodingChosen && !isForeign(source) &&
      std::ranges::any_of(variables(source), isMisnamed))
    return;
  const std::string encoding = encodingInUse(source);
  forEachText(source, [&](const std::string& text) {
    if (!data.strangeTexts.contains(text)) requireIn(encoding, text);
  });
}
