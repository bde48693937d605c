// Decoding narrow arguments.
#include "odbc/framework/text_arguments.h"

#include "odbc/framework/conversion/transcoding.h"
#include "platform/text.h"

namespace odbc {
namespace {

// Any negative length reads up to the terminator, so the callers have to sort out invalid ones.
std::string_view viewOf(const void* text, SQLLEN length) {
  const auto* bytes = static_cast<const char*>(text);
  return length < 0 ? std::string_view(bytes) : std::string_view(bytes, length);
}

}  // namespace

std::u16string& TextArguments::decode(std::string_view text) {
  text = text.substr(0, text.find('\0'));
  // Only UTF-8 can spell the replacement character itself.
  auto wide = baseEncodingToWide(codePage_, text, nullptr);
  // Stays set once a text was bad, so one question after the last argument covers them all.
  malformed_ |= !wide || (codePage_ == kCodePageUtf8
                              ? !platform::isValidUtf8(text)
                              : wide->find(platform::kReplacementCharacter) != wide->npos);
  // A list never moves its elements, so pointers into earlier texts hold while later ones are
  // decoded. They end with this object.
  return decoded_.emplace_front(std::move(wide).value_or(u""));
}

BaseInStringW TextArguments::operator()(Text<SQLCHAR> input) {
  // Passed on undecoded, so that the result still tells null from empty and reports an invalid
  // length.
  if (!input.text || (input.length < 0 && input.length != SQL_NTS))
    return {input.text, input.length};
  return std::u16string_view(decode(viewOf(input.text, input.length)));
}

SQLPOINTER TextArguments::operator()(TextSetting<SQLCHAR> setting) {
  if (!setting.isText || !setting.value) return setting.value;
  return decode(viewOf(setting.value, setting.length)).data();
}

}  // namespace odbc
