// Making short names. Those that need no change come first, so that none loses its name to another.
#include "backend/casebook/datafile/short_names.h"

#include <charconv>

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/dictionary/name_rules.h"
#include "errtexts/error_text.h"

namespace casebook {
namespace {

[[noreturn]] void refuse(const char* name) {
  ThrowError::String1(kCasebookCatalogue, kNameNotStorable, name);
}

// Trailing dots and underscores go as well: INCOME__2020 is cut to INCOME__ and becomes INCOME. A
// name of nothing else ends up empty, and offer passes over it.
std::string cutName(std::string_view name) {
  name = CutToCharacters(name, kShortNameBytes);
  return std::string(name.substr(0, name.find_last_not_of("._") + 1));
}

// The base with the nth of the endings _A to _Z, _AA and so on; empty when that leaves no room.
std::string MakeUniqueShortName(const std::string& base, int n) {
  std::string ending;
  // Counts in letters without a zero: 0 gives A, 25 gives Z, and 26 is raised to 27, which yields
  // A twice, hence AA.
  for (++n; n > 0; n = (n - 1) / 26) ending.insert(0, 1, static_cast<char>('A' + (n - 1) % 26));
  const std::size_t room = kShortNameBytes - ending.size();
  return room <= 2 ? "" : base.substr(0, room - 1) + '_' + ending;
}

}  // namespace

std::vector<NamePair> BuildShortNames(const DORV_DataSource& source) {
  const int count = static_cast<int>(source.ColumnCount());
  std::vector<NamePair> pairs(count);
  // The views in used point into pairs, which has its full size from the start and gets each short
  // name once. Growing it or changing a name later would leave them dangling.
  std::unordered_set<std::string_view> upperCaseNames(count), used(count);
  const auto offer = [&](int index, std::string name) {
    if (name.empty() || used.contains(name)) return;
    used.insert(pairs[index].shortName = std::move(name));
  };

  for (int index = 0; index < count; ++index) {
    const DORV_Variable& variable = source.GetVariable(index);
    const std::string_view upperCase = variable.GetUpperCaseName();
    // Compared in upper case, so Age and AGE count as repeated.
    if (!upperCaseNames.insert(upperCase).second)
      ThrowError::String1(kCasebookCatalogue, kNameRepeated, variable.GetUpperCaseName());
    pairs[index].fullName = variable.GetName();
    // A reader would give it another name. One that has none loses nothing by that.
    if (*variable.GetName() && !isUsableName(variable.GetName())) refuse(variable.GetName());
    if (upperCase.size() <= kShortNameBytes) offer(index, std::string(upperCase));
  }
  for (int index = 0; index < count; ++index) {
    if (pairs[index].shortName.empty())
      offer(index, cutName(source.GetVariable(index).GetUpperCaseName()));
  }
  // Whatever is still unnamed had its cut name taken or emptied. Each candidate in use moves n on:
  // V12_A, then V12_B.
  for (int index = 0; index < count; ++index) {
    for (int n = 0; pairs[index].shortName.empty(); ++n) {
      std::string name = MakeUniqueShortName('V' + std::to_string(index + 1), n);
      if (name.empty()) refuse(pairs[index].fullName.c_str());
      offer(index, std::move(name));
    }
  }
  return pairs;
}

std::string_view LeadingNameBytes(std::string_view name) { return CutToCharacters(name, 5); }
std::string_view LeadingNameBytes(const DORV_Variable& variable) {
  return LeadingNameBytes(std::string_view(variable.GetUpperCaseName()));
}

SegmentNames::SegmentNames(const std::vector<NamePair>& inUse) {
  for (const NamePair& pair : inUse) used_.insert(pair.shortName);
}

std::string SegmentNames::next(const DORV_Variable& variable) {
  const std::string root(LeadingNameBytes(variable));
  // The reference keeps the count for this root between calls. Returning skips the increment, so
  // the next call tries the same number again, finds it used and goes on.
  for (int& number = nextNumber_[root];; ++number) {
    char digits[kShortNameBytes];
    // In base 36, 35 gives z and 36 gives 10. A root of five bytes leaves room for three digits,
    // so 46656, written 1000, is refused.
    char* const end = std::to_chars(digits, std::end(digits), number, 36).ptr;
    std::string name = root;
    for (const char* digit = digits; digit != end; ++digit)
      name += static_cast<char>(isDigit(*digit) ? *digit : *digit - 'a' + 'A');
    if (name.size() > kShortNameBytes) refuse(variable.GetName());
    if (used_.insert(name).second) return name;
  }
}

}  // namespace casebook
