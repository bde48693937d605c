// Checking variable names and making valid ones.
#include "casebook/variable_names.h"

#include <algorithm>
#include <cstring>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/name_list.h"
#include "backend/casebook/dictionary/name_rules.h"
#include "hostlayer/conversions.h"
#include "hostlayer/strings.h"
#include "platform/text.h"

namespace casebook {
namespace {

// Checks names against the naming rules and builds names that pass them. The two Validate
// functions give a code for the first rule broken, and validNameFrom repairs a text step by step
// according to that code until none is left or it gives up. GenerateDORVName starts from such a
// name and tries letter endings until the caller's callback no longer reports it as taken.
// UpperCaseName makes the folded form that look-ups compare.
constexpr std::string_view kReservedWords[] = {"ALL", "AND", "BY",  "EQ", "GE", "GT",  "LE",
                                               "LT",  "NE",  "NOT", "OR", "TO", "WITH"};
constexpr std::size_t kLongestReservedWord = 4;
constexpr std::size_t kLongestNumericName = 7;

// The bytes of the text's first character if a name may have it, else 0.
std::size_t nameCharacterAt(std::string_view text) {
  constexpr std::size_t kLongestCharacter = 4;
  const char first = text.front();
  // The truth value doubles as the length: 1 for a permitted ASCII character, 0 for a refused one.
  if (static_cast<unsigned char>(first) < 0x80)
    return isLetter(first) || isDigit(first) || std::string_view("@#$_.").find(first) != text.npos;
  // The bound keeps the length function from reading behind the view, which needn't end with a
  // NUL. A negative result becomes 0, so callers see it as a refused character.
  const int bound = static_cast<int>(std::min(text.size(), kLongestCharacter));
  return std::max(DORVMBmblen_A(text.data(), bound), 0);
}

bool isReserved(std::string_view name) {
  return name.size() <= kLongestReservedWord &&
         std::ranges::any_of(kReservedWords, [&](auto word) { return sameName(name, word); });
}

// Blanks and control characters behind the last occurrence don't count, so "AB_  " still ends with
// an underscore.
bool endsWith(const char* name, char character) {
  const char* last = DORVMBstrrchr_A(name, character);
  return last && static_cast<unsigned char>(last[1]) <= ' ';
}

// At a whole character.
void cutTo(std::string& text, std::size_t bytes) {
  if (text.size() <= bytes) return;
  DORVMBStringTruncate_A(text.data(), static_cast<int>(bytes));
  // The truncation works on the buffer alone, so the string must then take over the new length.
  text.resize(std::strlen(text.c_str()));
}

std::string nameCharactersOf(std::string_view text) {
  std::string name;
  // The last character may begin below the limit and end beyond it, which is why the result is cut
  // afterwards.
  while (!text.empty() && name.size() < kMaxNameBytes) {
    const std::size_t length = nameCharacterAt(text);
    name += text.substr(0, length);
    // A refused byte has length 0 and adds nothing, but it must be skipped or the loop would never
    // end.
    text.remove_prefix(std::max<std::size_t>(length, 1));
  }
  cutTo(name, kMaxNameBytes);
  return name;
}

}  // namespace

bool hasOnlyNameCharacters(std::string_view name) {
  while (!name.empty()) {
    const std::size_t length = nameCharacterAt(name);
    if (length == 0) return false;
    name.remove_prefix(length);
  }
  return true;
}

// For example, "1A_" is a bad start and becomes "@1A_", then loses its underscore and is returned
// as "@1A". With "@" in front none of the start cases can come up again, and the other repairs
// shorten the name, so the loop ends.
std::string validNameFrom(const char* text, int number) {
  std::string name = nameCharactersOf(text);
  for (;;) {
    switch (ValidateDORVNameCheckLastChar(name.c_str())) {
      case kNameValid: return name;
      case kNameBeginsWithHash:
      case kNameBeginsWithDollar:
      case kNameReserved:
      case kNameBadStart:
        name.insert(0, "@");
        cutTo(name, kMaxNameBytes);
        break;
      case kNameEndsWithPeriod:
      case kNameEndsWithUnderscore: name.pop_back(); break;
      // Reached when no permitted character was left in the text, since an empty name has a bad
      // length.
      default: return "V" + std::to_string(number);
    }
  }
}

std::string nameWithEnding(const std::string& name, int n) {
  constexpr int kLetters = 26;
  std::string ending;
  // Counts as spreadsheet columns do: 0 gives "_A", 25 "_Z", 26 "_AA" and 27 "_AB". The letters
  // come out last first, hence the reversal.
  for (; n >= 0; n = n / kLetters - 1) ending += static_cast<char>('A' + n % kLetters);
  ending += '_';
  std::ranges::reverse(ending);
  std::string stem = name;
  // The stem gives up bytes, not the ending. Otherwise different numbers could give the same name.
  cutTo(stem, kMaxNameBytes - ending.size());
  return stem + ending;
}

UpperCaseName::UpperCaseName(std::string_view name) {
  name = withoutTrailingBlanks(name);
  // Most names are ASCII, and this is most of a look-up's time.
  for (length_ = 0; length_ < name.size() && length_ < kCapacity; ++length_) {
    // Stops at a NUL and at any byte outside ASCII, which is negative as a signed char.
    if (static_cast<signed char>(name[length_]) <= 0) break;
    bytes_[length_] = static_cast<char>(platform::asciiUpper(name[length_]));
  }
  if (length_ == name.size()) return;
  name = upToNul(name);
  int status = 0;
  // Converts from the start again, over what the loop has written, because a character of several
  // bytes can't be folded byte by byte.
  length_ = DORVMBMvUpper_A(bytes_, kCapacity, name.data(), static_cast<int>(name.size()), &status);
  if (status != kConversionInvalid) return;
  // In another encoding "größe" is no text in this one. It mustn't pass for "gr".
  length_ = std::min<std::size_t>(name.size(), kCapacity);
  std::transform(name.data(), name.data() + length_, bytes_, platform::asciiUpper<char>);
}

}  // namespace casebook

using namespace casebook;

// The order decides which code a name with several faults gets. Trailing blanks are ignored, so a
// text of blanks alone has a bad length.
int ValidateDORVName(const char* text) {
  const std::string_view name = withoutTrailingBlanks(text);
  if (name.empty() || name.size() > kMaxNameBytes) return kNameBadLength;
  if (!hasOnlyNameCharacters(name)) return kNameBadCharacter;
  const char first = name.front();
  if (first == '.' || first == '_' || isDigit(first)) return kNameBadStart;
  if (isReserved(name)) return kNameReserved;
  if (first == '#') return kNameBeginsWithHash;
  return first == '$' ? kNameBeginsWithDollar : kNameValid;
}

// The ending is judged after everything else has passed, so "$A." is reported for its dollar sign.
int ValidateDORVNameCheckLastChar(const char* name) {
  if (const int check = ValidateDORVName(name); check != kNameValid) return check;
  if (endsWith(name, '.')) return kNameEndsWithPeriod;
  return endsWith(name, '_') ? kNameEndsWithUnderscore : kNameValid;
}

// Turns "007" into "@007". If it returns 0, `out` is untouched; otherwise it needs room for nine
// bytes: the sign, seven digits and the NUL.
int FormNumericDORVName(char* out, const char* text) {
  const std::string_view digits = withoutTrailingBlanks(text);
  if (digits.empty() || digits.size() > kLongestNumericName ||
      !std::ranges::all_of(digits, isDigit))
    return 0;
  std::strcpy(out, std::string("@").append(digits).c_str());
  return 1;
}

// `name` is both input and output and needs room for kMaxNameBytes and a NUL. Endings go on the
// first valid name, not on the last attempt, so the tries are "X_A", "X_B" and not "X_A_B".
int GenerateDORVName(char* name, int number, DORVNameTaken taken, DORV_DataSource* source,
                     void* context) {
  const std::string valid = validNameFrom(name, number);
  std::strcpy(name, valid.c_str());
  for (int n = 0; taken && taken(source, context, name); ++n)
    std::strcpy(name, nameWithEnding(valid, n).c_str());
  return 0;
}
