// An edit spells its value as a text and reads that text as the loader does, so nothing can be
// stored that would not load.
#include "svclayer/config/section.h"

#include <algorithm>
#include <charconv>

#include "platform/text.h"
#include "svclayer/config/admin_error.h"

namespace svclayer {
namespace {

using platform::equalsIgnoreCase;

constexpr char kBlanks[] = " \t\r\n";
constexpr const char* kBooleanWords[][2] = {{"0", "1"}, {"false", "true"}, {"no", "yes"}};

// Other choices fall back on their default, but the default of these would let more clients in.
constexpr uint32_t kStrictChoices[] = {kBREM_ATTRIB_BREMDATASOURCE_READONLY,
                                       kBREM_ATTRIB_BREMDATASOURCE_LOGONMETHOD};

[[noreturn]] void refuse(std::string_view key, const std::string& what) {
  throw AdminError(kBREMDM_ERR_SYNTAX, std::string(key) + " must " + what);
}

std::optional<bool> parseBoolean(std::string_view text) {
  for (const auto& words : kBooleanWords)
    for (bool value : {false, true})
      if (equalsIgnoreCase(text, words[value])) return value;
  return std::nullopt;
}

std::string choicesOf(const AttributeDefinition& attribute) {
  std::string texts;
  for (const Choice& choice : attribute.choices)
    texts.append(texts.empty() ? "" : ", ").append(choice.text);
  return texts;
}

// Appends the value that `text` spells.
void readValue(const AttributeDefinition& attribute, std::string_view key, std::string_view text,
               AttributeList& list) {
  if (attribute.kind == AttributeDefinition::kInteger) {
    const auto number = parseInteger(text);
    if (!number) refuse(key, "be an integer");
    list.add(attribute.id, *number);
  } else if (attribute.kind == AttributeDefinition::kBoolean) {
    const auto flag = parseBoolean(text);
    if (!flag) refuse(key, "be 1 or 0");
    list.addBoolean(attribute.id, *flag);
  } else {
    if (std::ranges::count(kStrictChoices, attribute.id) > 0 && !attribute.choice(text))
      refuse(key, "be one of " + choicesOf(attribute));
    if (attribute.id == kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS && text.empty())
      refuse(key, "name a mechanism");
    // The value would end there.
    if (text.find('\0') != text.npos) refuse(key, "not hold a zero byte");
    list.add(attribute.id, std::string(text));
  }
}

// In the words and the letter case of `old`.
std::string spellBoolean(bool value, std::string_view old) {
  for (const auto& words : kBooleanWords) {
    if (!equalsIgnoreCase(old, words[0]) && !equalsIgnoreCase(old, words[1])) continue;
    std::string word = words[value];
    if (old == platform::toUpper(old)) return platform::toUpper(word);
    if (old[0] == platform::asciiUpper(old[0])) word[0] = platform::asciiUpper(word[0]);
    return word;
  }
  return kBooleanWords[0][value];
}

// In hexadecimal, and with as many digits, if `old` is.
std::string spellInteger(int32_t value, std::string_view old) {
  if (value < 0 || !platform::startsWithIgnoreCase(old, "0x")) return std::to_string(value);
  char digits[32];
  snprintf(digits, sizeof digits, old.find_first_of("abcdef") == old.npos ? "%0*X" : "%0*x",
           std::min(int(old.size()) - 2, 8), value);
  return std::string(old.substr(0, 2)) + digits;
}

std::string spell(const AttributeDefinition& attribute, const BREM_Attr* value,
                  std::string_view old = {}) {
  if (value->type == kBREM_TYPE_STRING) {
    const std::string_view text = BREM_Attr_GetString(value);
    if (text.find_first_of("\r\n") != text.npos) refuse(attribute.name, "not hold a line break");
    return std::string(platform::trim(text));
  }
  if (attribute.type() == kBREM_TYPE_STRING) refuse(attribute.name, "be a text");
  if (value->type != kBREM_TYPE_INTEGER && value->type != kBREM_TYPE_BOOLEAN)
    refuse(attribute.name, "be an integer");
  return attribute.kind == AttributeDefinition::kBoolean
             ? spellBoolean(BREM_Attr_GetInteger(value), old)
             : spellInteger(BREM_Attr_GetInteger(value), old);
}

}  // namespace

const AttributeDefinition& Section::held(const AttributeDefinition* attribute,
                                         std::string_view key) const {
  if (!attribute || !definition_->holds(*attribute))
    throw AdminError(kBREMDM_ERR_UNKNOWN_ATTRIBUTE, std::string("a ") + definition_->name +
                                                        " has no attribute " + std::string(key));
  return *attribute;
}

std::vector<Section::Line>::iterator Section::lineOf(uint32_t id, int32_t index) {
  const AttributeDefinition& attribute = held(findAttributeDefinition(id), std::to_string(id));
  int32_t seen = 0;
  for (auto line = lines_.begin(); line != lines_.end(); ++line)
    if (line->id == id && seen++ == index) return line;
  throw AdminError(kBREMDM_ERR_VALUE_NOT_FOUND,
                   "value " + std::to_string(index) + " of " + attribute.name);
}

void Section::addOtherLine(std::string line) { lines_.push_back({std::move(line)}); }

void Section::addValueLine(std::string line, std::string_view key, std::string_view value) {
  const bool isNumber = !key.empty() && key.find_first_not_of("0123456789") == key.npos;
  const AttributeDefinition& attribute =
      held(isNumber ? findAttributeDefinition(parseInteger(key).value_or(0))
                    : findAttributeDefinition(key),
           key);
  readValue(attribute, key, value, entity_.attributes);
  lines_.push_back({std::move(line), attribute.id});
}

void Section::add(const BREM_Attr* value, std::string_view lineEnd) {
  const AttributeDefinition& attribute =
      held(findAttributeDefinition(value->id), std::to_string(value->id));
  const std::string text = spell(attribute, value);
  readValue(attribute, attribute.name, text, entity_.attributes);
  // After the last value: the comments below that are about the next section.
  const auto last = std::find_if(lines_.rbegin(), lines_.rend(),
                                 [](const Line& line) { return line.id.has_value(); });
  lines_.insert(last == lines_.rend() ? lines_.end() : last.base(),
                {attribute.name + ('=' + text).append(lineEnd), attribute.id});
}

// Only the value's own characters change, and in the old spelling: setting "Flag = Yes" to false
// gives "Flag = No", and "Mask=0x00FF" to 16 gives "Mask=0x0010".
void Section::replace(const BREM_Attr* value, int32_t index) {
  std::string& line = lineOf(value->id, index)->text;
  const size_t start = line.find_first_not_of(" \t", line.find('=') + 1);
  const size_t length = platform::trim(std::string_view(line).substr(start), kBlanks).size();
  const AttributeDefinition& attribute = *findAttributeDefinition(value->id);
  const std::string text = spell(attribute, value, std::string_view(line).substr(start, length));
  AttributeList read;
  readValue(attribute, attribute.name, text, read);

  const BREM_Attr* old = BRADM_Entity_FindAttr(&entity_, value->id, index);
  if (BREM_Attr_Compare(old, *read.begin()) == 0) return;
  if (!BREM_AttrList_Replace(entity_.attributes.address(), old, *read.begin()))
    throw std::bad_alloc();
  line.replace(start, length, text);
}

void Section::remove(uint32_t id, int32_t index) {
  lines_.erase(lineOf(id, index));
  BREM_AttrList_Delete(entity_.attributes.address(), BRADM_Entity_FindAttr(&entity_, id, index));
}

// The header is the first line that isn't blank.
Section Section::remains() const {
  Section rest;
  bool isPastHeader = false;
  for (const Line& line : lines_) {
    if (isPastHeader && !line.id) rest.lines_.push_back(line);
    isPastHeader = isPastHeader || !platform::trim(line.text, kBlanks).empty();
  }
  return rest;
}

std::string Section::key() const {
  std::string text;
  for (uint32_t id : definition_->keys) {
    const BREM_Attr* value = entity_.attributes.find(id);
    const AttributeDefinition& attribute = *findAttributeDefinition(id);
    const std::string part = !value ? ""
                             : value->type == kBREM_TYPE_STRING
                                 ? BREM_Attr_GetString(value)
                                 : std::to_string(BREM_Attr_GetInteger(value));
    if (part.empty())
      throw AdminError(kBREMDM_ERR_MISSING_KEY, std::string("needs a ") + attribute.name);
    // No value holds a line break.
    text.append(text.empty() ? "" : "\n").append(part);
  }
  return text;
}

void Section::appendTextTo(std::string& text) const {
  for (const Line& line : lines_) text += line.text;
}

std::optional<int32_t> parseInteger(std::string_view text) {
  const bool hexadecimal = platform::startsWithIgnoreCase(text, "0x");
  if (hexadecimal) text.remove_prefix(2);
  int32_t number = 0;
  const auto [end, error] =
      std::from_chars(text.begin(), text.end(), number, hexadecimal ? 16 : 10);
  if (error != std::errc() || end != text.end()) return std::nullopt;
  return number;
}

}  // namespace svclayer
