// Decoding narrow arguments.
#include "odbc/framework/text_arguments.h"

#include "odbc/framework/conversion/transcoding.h"
#include "platform/text.h"

namespace odbc {

std::u16string& TextArguments::decode(std::string_view text) {
  text = text.substr(0, text.find('\0'));
  // Only UTF-8 can spell the replacement character itself.
  auto wide = baseEncodingToWide(codePage_, text, nullptr);
  malformed_ |= !wide || (codePage_ == kCodePageUtf8
                              ? !platform::isValidUtf8(text)
                              : wide->find(platform::kReplacementCharacter) != wide->npos);
  return decoded_.emplace_front(std::move(wide).value_or(u""));
}

BaseInStringW TextArguments::operator()(Text<SQLCHAR> input) {
  if (!input.text || (input.length < 0 && input.length != SQL_NTS))
    return {input.text, input.length};
  const auto* text = reinterpret_cast<const char*>(input.text);
  const std::u16string& wide = decode(
      input.length == SQL_NTS ? std::string_view(text) : std::string_view(text, input.length));
  return std::u16string_view(wide);
}

SQLPOINTER TextArguments::operator()(TextSetting<SQLCHAR> setting) {
  if (!setting.isText || !setting.value) return setting.value;
  return decode(static_cast<const char*>(setting.value)).data();
}

}  // namespace odbc
