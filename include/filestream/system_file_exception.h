// A data file that cannot be opened, written or understood. The code that notices doesn't know the
// name under which the user asked for the file, so it throws this, and the public operation that
// catches it turns it into an `ErrorText` with `Raise`.
#pragma once

#include <exception>

#include "hostlayer/file_name.h"

#pragma GCC visibility push(default)

// The catalogue of all messages about files.
inline constexpr char kCasebookCatalogue[] = "casebook.err";
// Its message for a file that cannot be read, which takes the name and the system's text.
inline constexpr long kCannotReadFile = 100307;

class SystemFileException : public std::exception {
 public:
  static constexpr int kCannotOpen = 1201;
  static constexpr int kBadFormat = 1204;
  static constexpr int kEndsEarly = 1205;

  // Both texts must be literals. With `withSystemText` the message also tells of errno as it is
  // now, which `kCannotOpen` always does.
  SystemFileException(int number, const char* condition, const char* unit, int line,
                      bool withSystemText = false);

  // Throws the message with the file's name, which is in the active encoding.
  [[noreturn]] void Raise(const char* fileName) const;
  [[noreturn]] void Raise(const ExtNameStr& fileName) const;

  int Number() const { return number_; }
  const char* Condition() const { return condition_; }
  const char* Unit() const { return unit_; }
  int Line() const { return line_; }
  bool WithSystemText() const { return withSystemText_; }
  const char* what() const noexcept override;  // the condition

 private:
  int number_;
  const char* condition_;
  const char* unit_;
  int line_;
  bool withSystemText_;
  int systemError_;
};

#pragma GCC visibility pop
