// The three tables are sorted by their keys, names without regard to ASCII case. They have no
// pointers, which the loader would have to adjust in each process.
#include "svclayer/runtime/character_sets.h"

#include <algorithm>

#include "platform/text.h"

using namespace svclayer;

namespace {

constexpr size_t kNameRoom = 48;

struct CharacterSet {
  uint32_t mibEnum;
  char name[kNameRoom];
  uint32_t minBytes = IANACS_UNKNOWN, maxBytes = IANACS_UNKNOWN;
};
struct Name {
  char text[kNameRoom];
  uint32_t mibEnum = IANACS_UNKNOWN;
};

constexpr CharacterSet kCharacterSets[] = {
#include "svclayer/runtime/character_sets.inc"
};
constexpr Name kAliases[] = {
#include "svclayer/runtime/character_set_aliases.inc"
};
constexpr Name kCodePages[] = {
#include "svclayer/runtime/character_set_code_pages.inc"
};
static_assert(std::size(kCharacterSets) == 294 && std::size(kCodePages) == 132);

uint32_t findName(std::span<const Name> table, std::string_view wanted, uint32_t* mibEnum) {
  const auto row = std::ranges::partition_point(table, [wanted](const Name& name) {
    return platform::compareIgnoreCase(name.text, wanted) < 0;
  });
  const bool isFound = row != table.end() && platform::equalsIgnoreCase(row->text, wanted);
  *mibEnum = isFound ? row->mibEnum : IANACS_UNKNOWN;
  return isFound ? kOk : kFailed;
}

}  // namespace

uint32_t IANACS_GetInfo(uint32_t mibEnum, IANACS_Info* info) {
  const CharacterSet* row =
      std::ranges::lower_bound(kCharacterSets, mibEnum, {}, &CharacterSet::mibEnum);
  const bool isFound = row != std::end(kCharacterSets) && row->mibEnum == mibEnum;
  if (!isFound) {
    *info = {nullptr, mibEnum, IANACS_UNKNOWN, IANACS_UNKNOWN, IANACS_UNKNOWN};
    return kFailed;
  }
  *info = {row->name, mibEnum, row->minBytes, row->maxBytes,
           row->minBytes == row->maxBytes ? row->minBytes : 0};
  return kOk;
}

uint32_t IANACS_GetMibEnum(const char* name, uint32_t* mibEnum) {
  return findName(kAliases, platform::viewOf(name), mibEnum);
}

uint32_t IANACSOS_GetMibEnum(const char* codePage, uint32_t* mibEnum) {
  return findName(kCodePages, platform::viewOf(codePage), mibEnum);
}

uint32_t BREMNLS_GetOsCodePageIanaName(char* buffer, uint32_t size, ERRLIB_ErrorStack*) {
  constexpr std::string_view kName = "UTF-8";
  return platform::copyTerminated(kName, buffer, size) == kName.size() ? kOk : kFailed;
}

uint32_t BREMNLS_GetOsCodePageName(char* buffer, uint32_t size, ERRLIB_ErrorStack*) {
  constexpr std::string_view kNumber = "65001";
  return platform::copyTerminated(kNumber, buffer, size) == kNumber.size() ? kOk : kFailed;
}

uint32_t BREMNLS_GetOemCharsetName(char* buffer, uint32_t size, ERRLIB_ErrorStack* stack) {
  return BREMNLS_GetOsCodePageIanaName(buffer, size, stack);
}

char ECC_GetVariantChar(int16_t index) {
  constexpr std::string_view kVariants = "!#$@[\\]{|}~";
  return index >= 0 && index < std::ssize(kVariants) ? kVariants[index] : '\0';
}
