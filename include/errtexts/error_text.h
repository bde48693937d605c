// Errors in words. A failure of the back end is a message number of a catalogue, such as 1201 of
// "casebook.err". `DorvServerErrorText` fetches the message, `ThrowError` fills in its arguments
// and throws it as an `ErrorText`. All texts are in the active encoding; any thread may call.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#pragma GCC visibility push(default)

// What the back end throws, and what it reports to an `ErrorMonitor`.
class ErrorText {
 public:
  static constexpr int kWarning = 0;
  static constexpr int kError = 1;

  ErrorText() = default;
  ErrorText(std::string text, int severity, int number)
      : _text(std::move(text)), _severity(severity), _number(number) {}

  std::string _text;
  int _severity = kWarning;
  int _number = 0;
};

using MessageArguments = std::initializer_list<std::string_view>;

// Replaces each "%s" by the next argument, or by nothing when none is left, and "%%" by "%". All
// else is plain text. The result has at most 1023 bytes and ends with a whole character.
std::string FormatMessageText(std::string_view message, MessageArguments arguments);

// One message of a catalogue in the current language. A message that cannot be had is replaced by
// a text that begins with "Undefined error" and says why.
class DorvServerErrorText {
 public:
  DorvServerErrorText(const char* catalogue, long number);
  DorvServerErrorText(const DorvServerErrorText&) = default;
  DorvServerErrorText& operator=(const DorvServerErrorText&) = default;
  virtual ~DorvServerErrorText();

  bool IsFound() const { return found_; }
  // Valid until this object ends or is assigned to.
  const char* GetText() const { return text_.c_str(); }
  operator const char*() const { return GetText(); }
  // The message with its arguments filled in. An "Undefined error" text takes none.
  std::string Format(MessageArguments arguments) const;

 private:
  std::string text_;
  bool found_ = false;
};

// Each operation throws an `ErrorText` of severity 1 and leaves errno as it found it. All but
// `Simple` first write "Throwing error NUMBER: ARGUMENTS" on standard output.
class ThrowError {
 public:
  [[noreturn]] static void Simple(const char* catalogue, long number);
  [[noreturn]] static void String1(const char* catalogue, long number, const char* text);
  [[noreturn]] static void String2(const char* catalogue, long number, const char* first,
                                   const char* second);
  // These two add the system's text for errno as the last argument.
  [[noreturn]] static void System(const char* catalogue, long number);
  [[noreturn]] static void StringSys(const char* catalogue, long number, const char* text);
};

// While one exists, neither `ThrowError` nor a contract check that goes on writes anything on this
// thread. They may nest.
class QuietErrors {
 public:
  QuietErrors();
  QuietErrors(const QuietErrors&) = delete;
  QuietErrors& operator=(const QuietErrors&) = delete;
  ~QuietErrors();
};

#pragma GCC visibility pop
