// The small classes and functions that the library keeps for its callers.
#include "casebook/support.h"

#include <atomic>

#include "hostlayer/contract.h"

namespace {

// Holds the process-wide error monitor, supplies texts for null assertion arguments, and reads
// lines that end in LF, CR or CR LF.
std::atomic<ErrorMonitor*> processMonitor = nullptr;

}  // namespace

ThreadSafeRefCntObject::~ThreadSafeRefCntObject() = default;

DORV_AssertFailed::DORV_AssertFailed(const char* condition, const char* sourceFile, unsigned line)
    : condition_(condition ? condition : "Null condition in DORV_AssertFailed"),
      sourceFile_(sourceFile ? sourceFile : "Null source file in DORV_AssertFailed"),
      line_(line) {}

ErrorMonitor* DorvErrorContext::GetErrorMonitor() { return processMonitor; }

void DorvErrorContext::SetErrorMonitor(ErrorMonitor* monitor) { processMonitor = monitor; }

char* ReadLine(char* buffer, int size, std::FILE* file) {
  REQUIRE(size >= 1);
  int length = 0;
  int character = 0;
  while (length < size - 1 && character != '\n') {
    character = std::getc(file);
    if (character == EOF) break;
    if (character == '\r') {
      // A CR takes a following LF with it; another character goes back, so "a\rb" reads as "a\n"
      // and then "b".
      if (const int next = std::getc(file); next != '\n') std::ungetc(next, file);
      character = '\n';
    }
    if (character != '\0') buffer[length++] = static_cast<char>(character);
  }
  buffer[length] = '\0';
  // Null means that the input ended before anything was stored; a last line without a line end is
  // still returned.
  return character == EOF && length == 0 ? nullptr : buffer;
}
