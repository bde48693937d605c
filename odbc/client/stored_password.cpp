// Undoes the permutation, the filler and the mask, in that order. With a key word that begins with
// "T" (0x54), "@01#$mxca" is the password "x":
//
//   mxca  the first, third, fifth... letter of the front half changes places with its mirror image
//   axcm  "a" says that there is no filler, "x" means nothing, and "cm" is the byte 0x2C
//   x     0x2C ^ 0x54 is 0x78
#include "odbc/client/stored_password.h"

#include "odbc/client/wire_values.h"

namespace odbc::client {
namespace {

constexpr std::string_view kMarker = "@01#$";
constexpr size_t kLongestStoredValue = 1536;
constexpr size_t kKeyLength = 7;
constexpr size_t kHeaderLength = 2;

}  // namespace

std::string unscramblePassword(std::string_view text, std::string_view keyWord) {
  if (!text.starts_with(kMarker)) return std::string(text);
  std::string body(text.substr(kMarker.size()));
  if (body.empty()) return {};
  for (size_t i = 0; i < (body.size() - 1) / 2; i += 2)
    std::swap(body[i], body[body.size() - 1 - i]);
  const size_t filler = std::max(body[0] - 'a', 0);
  if (filler > body.size()) return {};
  body.resize(body.size() - filler);

  std::vector<uint8_t> key(keyWord.begin(), keyWord.end());
  std::string password;
  for (size_t at = kHeaderLength; at + 1 < body.size(); at += 2) {
    const size_t j = password.size() % key.size();
    const int masked = (body[at] - 'a') * 16 + (body[at + 1] - 'a');
    password += static_cast<char>(masked ^ (j * key[0]) ^ key[j]);
    // The key changes as it is used, so that the mask doesn't repeat with the key word.
    key[j] += key[(j + 1) % key.size()];
    if (key[j] == 0) key[j] = 1;
  }
  return password.c_str();  // up to the first zero byte
}

std::optional<std::string> decodeStoredPassword(std::u16string_view stored) {
  const auto refuse = [](std::u16string_view why) {
    basePostErrorText(SqlState::kHY000, 0, why);
    return std::nullopt;
  };
  if (stored.size() > kLongestStoredValue) return refuse(u"Password too long");
  const std::string text = platform::toUtf8(stored);
  const std::string_view keyWord = CQGetSetting("StoredPassword", "KeyWord");
  if (text.starts_with(kMarker) && keyWord.size() != kKeyLength)
    return refuse(
        u"A stored password needs a KeyWord of seven letters in the section [StoredPassword] of "
        u"the driver's settings.");
  return platform::toUtf8(utf8ToUtf16(unscramblePassword(text, keyWord)));
}

}  // namespace odbc::client
