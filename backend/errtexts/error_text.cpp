// A message is never handed to printf: it comes from a file, and its stand-ins hold paths.
#include "errtexts/error_text.h"

#include <cerrno>
#include <cstdio>
#include <memory>

#include "backend/errtexts/undefined_error.h"
#include "errtexts/text_file.h"
#include "hostlayer/contract.h"
#include "hostlayer/strings.h"
#include "platform/file.h"
#include "platform/text.h"
#include "stashroom/path_finder.h"

using platform::viewOf;

namespace {

constexpr size_t kLongestText = 1023;

std::string cutToLimit(std::string text) {
  if (text.size() <= kLongestText) return text;
  // The cut is made in the buffer and leaves size() as it was, so the result is built anew up to
  // the terminating null.
  DORVMBStringTruncate_A(text.data(), kLongestText);
  return text.c_str();
}

// For arguments "a" and "b" it prints "Throwing error 7: a, b": the first exchange yields the
// colon and later ones the comma.
void printConsoleLine(long number, MessageArguments arguments) {
  std::string line = "Throwing error " + std::to_string(number);
  const char* separator = ": ";
  for (const std::string_view argument : arguments)
    line.append(std::exchange(separator, ", ")).append(argument);
  line += '\n';
  std::fwrite(line.data(), 1, line.size(), stdout);
  std::fflush(stdout);
}

// Without arguments the message is thrown as it stands, and nothing is printed.
[[noreturn]] void raise(const char* catalogue, long number, int error, MessageArguments arguments) {
  const bool isSimple = arguments.size() == 0;
  const DorvServerErrorText message(catalogue, number);
  std::string text = isSimple ? message.GetText() : message.Format(arguments);
  if (!isSimple && DorvQuietScopes(0) == 0) printConsoleLine(number, arguments);
  // Looking up and printing the message may have changed errno, so the caller's value is put back
  // just before the throw.
  errno = error;
  throw ErrorText(std::move(text), ErrorText::kError, static_cast<int>(number));
}

std::string systemText(int error) {
  return errtexts::inActiveEncoding(platform::systemErrorText(error));
}

}  // namespace

// Copies the message, putting the next argument for each %s and a single % for %%. A %s without an
// argument vanishes, other conversions stay as they are, and inserted text is not searched again.
// With "a" alone, "%s: 5%% of %s" becomes "a: 5% of ".
std::string FormatMessageText(std::string_view message, MessageArguments arguments) {
  std::string text;
  const std::string_view* next = arguments.begin();
  for (size_t at = 0; at < message.size(); ++at) {
    const std::string_view conversion = message.substr(at, 2);
    if (conversion != "%s")
      text += message[at];
    else if (next != arguments.end())
      text += *next++;
    if (conversion == "%s" || conversion == "%%") ++at;
  }
  return cutToLimit(std::move(text));
}

DorvServerErrorText::DorvServerErrorText(const char* catalogue, long number) {
  try {
    // GetMessageText also sets found_, on which Format depends. The array it returns is owned
    // here.
    const std::unique_ptr<char[]> text(
        DorvServerTextFile::FindFile(catalogue)->GetMessageText(number, found_));
    text_ = text.get();
  } catch (const std::string&) {
    // The English folder is missing. That must not hide the error which is being reported.
    const std::string& libraries = PathFactory::getPathInstance()->GetExePathEx().GetU8();
    text_ = errtexts::cannotOpenText(number, (libraries + "lang/en/").append(viewOf(catalogue)),
                                     ENOENT);
  }
}

DorvServerErrorText::~DorvServerErrorText() = default;

// A text that was not found in the catalogue is no template, so a % in it is left alone.
std::string DorvServerErrorText::Format(MessageArguments arguments) const {
  return found_ ? FormatMessageText(text_, arguments) : cutToLimit(text_);
}

void ThrowError::Simple(const char* catalogue, long number) { raise(catalogue, number, errno, {}); }

void ThrowError::String1(const char* catalogue, long number, const char* text) {
  raise(catalogue, number, errno, {viewOf(text)});
}

void ThrowError::String2(const char* catalogue, long number, const char* first,
                         const char* second) {
  raise(catalogue, number, errno, {viewOf(first), viewOf(second)});
}

void ThrowError::System(const char* catalogue, long number) {
  // Saved before systemText runs, which might change errno.
  const int error = errno;
  raise(catalogue, number, error, {systemText(error)});
}

void ThrowError::StringSys(const char* catalogue, long number, const char* text) {
  const int error = errno;
  raise(catalogue, number, error, {viewOf(text), systemText(error)});
}

// While at least one QuietErrors exists, raise prints no console line but still throws. A count
// lets scopes nest.
QuietErrors::QuietErrors() { DorvQuietScopes(+1); }
QuietErrors::~QuietErrors() { DorvQuietScopes(-1); }
