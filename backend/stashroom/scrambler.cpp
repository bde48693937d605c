// A byte becomes two characters, its high half first. The upper three bits of a character are
// random; the lower four are the half, XORed with these three. "A" (0x41) with the random bits 3
// and 6 gives 0x37 and 0x67, "7g".
#include "stashroom/scrambler.h"

#include <cstring>
#include <random>
#include <string_view>

#include "platform/text.h"

namespace {

constexpr int kHalfBits = 4;
constexpr int kHalfMask = 0x0F;
constexpr char kExcludedFromValues[] = ";.'\"";

int halfIn(char character) { return (character ^ (character >> kHalfBits)) & kHalfMask; }

// One of the characters that carry this half, at random; 0 when all of them are excluded.
char drawCharacter(int half, std::string_view excluded) {
  thread_local std::minstd_rand source(std::random_device{}());
  std::string allowed;
  for (char character = '!'; character <= '~'; ++character)
    if (halfIn(character) == half && excluded.find(character) == excluded.npos)
      allowed += character;
  return allowed.empty() ? '\0' : allowed[source() % allowed.size()];
}

void overwrite(volatile char* text, size_t size, char filler) {
  for (size_t i = 0; i < size; ++i) text[i] = filler;
}

}  // namespace

void StringMerge_DORV(const char* clear, char* scrambled, const char* excluded) {
  char* next = scrambled;
  for (const unsigned char byte : platform::viewOf(clear)) {
    for (const int half : {byte >> kHalfBits, byte & kHalfMask}) {
      if ((*next++ = drawCharacter(half, platform::viewOf(excluded)))) continue;
      *scrambled = '\0';
      return;
    }
  }
  *next = '\0';
}

void DORV_ShortString(const char* scrambled, char* clear) {
  const std::string_view text = platform::viewOf(scrambled);
  if (text.size() % 2 == 0) {
    for (size_t i = 0; i < text.size(); i += 2)
      *clear++ = static_cast<char>(halfIn(text[i]) << kHalfBits | halfIn(text[i + 1]));
  }
  *clear = '\0';
}

void OdbcEncryptPassword(std::string& connection, bool encrypt, bool tryShortKey) {
  constexpr std::string_view kShortKey = "PWD=";
  const bool hasShortKey = tryShortKey && connection.find(kShortKey) != connection.npos;
  const std::string_view key = hasShortKey ? kShortKey : "Password=";
  const size_t keyStart = connection.find(key);
  if (keyStart == connection.npos) return;
  const size_t start = keyStart + key.size();
  const size_t end = std::min(connection.find(';', start), connection.size());

  // No string grows while it holds the password, since that would leave a copy behind.
  std::string oldValue = connection.substr(start, end - start);
  std::string newValue(2 * oldValue.size() + 1, '\0');
  if (encrypt)
    StringMerge_DORV(oldValue.c_str(), newValue.data(), kExcludedFromValues);
  else
    DORV_ShortString(oldValue.c_str(), newValue.data());
  std::string rebuilt;
  rebuilt.reserve(connection.size() + newValue.size());
  rebuilt.append(connection, 0, start).append(newValue.c_str()).append(connection, end);

  WipeClean(connection);
  connection = rebuilt;
  for (std::string* copy : {&oldValue, &newValue, &rebuilt}) WipeClean(*copy);
}

void WipeClean(std::string& text) { overwrite(text.data(), text.size(), 'z'); }
void WipeClean(char* text) { overwrite(text, platform::viewOf(text).size(), 'q'); }
