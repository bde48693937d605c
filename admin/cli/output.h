// Where the tool's text goes: standard output or a file, standard error or a file, and at a
// terminal the pager. Output is gathered, and written before anything else can be seen to happen:
// before a diagnostic, a question, a child program and the end of a command.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>

namespace admin {

// Thrown by whatever prints first during a command.
struct PagerFailure {
  std::string program;
};

class Output {
 public:
  enum Stream { kOutput = 1, kErrors = 2 };

  // Takes over the process's signal for a broken pipe, so that such a write only fails.
  Output();
  Output(const Output&) = delete;
  ~Output() { endPaging(); }

  // Sends the stream, also that of child programs, into a file; both may go into the same one.
  // False when it cannot be opened.
  bool redirect(Stream stream, const std::string& path);
  bool isRedirected() const { return redirected_[kOutput] || redirected_[kErrors]; }
  bool isTerminal() const;
  // In characters; 80 unless the output is a terminal.
  size_t width() const;

  // A level indents by two blanks. Only line feeds and tabs reach the terminal as they are; a text
  // of others' that might hold such goes through platform::escapeControls first.
  void print(std::string_view text, int level = 0);
  void line(std::string_view text = {}, int level = 0);
  void diagnose(std::string_view text, int level = 0);
  void flush();

  // The pager is `program` split at its blanks. It starts with the first output, so a command that
  // prints nothing works without it, and may be left before the output ends.
  void beginPaging(std::string program) { pagerProgram_ = std::move(program); }
  // Waits for the pager.
  void endPaging();

  // The errno of the first write to the output that failed, or 0.
  int writeError() const { return writeError_; }

 private:
  void startPager();

  std::string pending_;
  bool redirected_[kErrors + 1] = {};
  int writeError_ = 0;
  std::optional<std::string> pagerProgram_;
  pid_t pager_ = 0;
  int toPager_ = -1;
};

}  // namespace admin
