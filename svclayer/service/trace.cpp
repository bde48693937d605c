// Writes trace lines. A trace that cannot be written never fails the work that it reports on: its
// lines go to the system log instead.
#include "svclayer/service/trace.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <utility>

#include "platform/accounts.h"
#include "platform/digits.h"
#include "platform/paths.h"
#include "platform/system_log.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace svclayer {
namespace {

// Turns trace calls into lines and finds a place for them. write() formats and escapes a message
// and dump() spells bytes in hexadecimal; both hand over to writeLine(), which passes a session's
// line to the service's trace, appends it to the file there or falls back to the system log. The
// open file and the time of its last check are shared by threads and used only under the mutex.
// writeOnceADay() needs no trace object: it works among processes, through a file lock and what
// the file already holds.
constexpr size_t kMaxLineLength = 8192;
constexpr size_t kMaxNameLength = 64;
constexpr size_t kBytesPerLine = 16;
// The length of what %F gives in lineHead(), as in "2031-05-06". writeOnceADay() searches for that
// part.
constexpr size_t kDateLength = 10;
constexpr unsigned kOwnerOnly = 0600;  // a trace holds statements and data

// The time and the thread.
std::string lineHead() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm local;
  char head[64];
  const size_t length = strftime(head, sizeof head, "%F %T", localtime_r(&now.tv_sec, &local));
  // Milliseconds are cut, not rounded: 12'999'999 ns gives ".012", and the field can't reach 1000.
  snprintf(head + length, sizeof head - length, ".%03ld [%d] ", now.tv_nsec / 1'000'000, gettid());
  return head;
}

int priorityOf(TraceLevel level) {
  switch (level) {
    case kTraceFatal:
    case kTraceError: return LOG_ERR;
    case kTraceWarning: return LOG_WARNING;
    case kTraceInfo: return LOG_INFO;
    default: return LOG_DEBUG;
  }
}

// A name with what doesn't belong in that of a file blanked out.
std::string fileNamePart(std::string_view name) {
  std::string part(name.substr(0, kMaxNameLength));
  // Bytes beyond ASCII are blanked whether char is signed or not, so a two-byte UTF-8 character
  // becomes two spaces. "a/b.c" gives "a b c".
  for (char& each : part)
    if (each < ' ' || each > '~' || std::string_view("/\\*.").find(each) != std::string_view::npos)
      each = ' ';
  return part;
}

std::string logIn(std::string_view folder, const std::string& name) {
  return folder.empty() ? "" : platform::joinPath(folder, name + ".log");
}

}  // namespace

void BREMTRACE::write(TraceLevel level, const char* format, ...) {
  char line[kMaxLineLength];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  // Escaping comes after formatting, so it covers what the arguments bring in. The message was cut
  // to 8191 bytes before that.
  const std::string text = platform::escapeControls(line);
  writeLine(level, text);
  if (level == kTraceDebug && onDebugLine_) onDebugLine_(text);
}

void BREMTRACE::dump(std::string_view bytes) {
  // The mask is tested for each line, so a long dump stops soon after packets are switched off. 20
  // bytes make lines of 16 and 4.
  for (size_t start = 0; wants(kTracePackets) && start < bytes.size(); start += kBytesPerLine) {
    std::string line;
    for (unsigned char byte : bytes.substr(start, kBytesPerLine)) {
      line += {' ', platform::hexDigit(byte >> 4), platform::hexDigit(byte)};
    }
    writeLine(kTracePackets, line);
  }
}

void BREMTRACE::writeLine(TraceLevel level, const std::string& line) {
  if (service_) return service_->writeLine(level, line);
  if (!path_.empty()) {
    std::lock_guard lock(mutex_);
    const auto open = [&] {
      return platform::tryOpenTrusted(path_, O_WRONLY | O_CREAT | O_APPEND, kOwnerOnly);
    };
    bool isBegun = file_.isOpen();
    // Somebody may have moved or deleted it, as logs are in time. While this thread can't make it
    // anew, as one that acts for a user, a moved one is still better than none.
    if (const time_t now = time(nullptr); isBegun && std::exchange(checkedAt_, now) != now) {
      const auto opened = platform::FileStatus::of(file_->descriptor());
      if (!platform::FileStatus::ofEntry(path_).isSameFile(opened)) {
        platform::File next = open();
        // A deleted file has no links left, so writing on would lose the lines; a moved one still
        // has its link. Once isBegun is false, the banner is written again.
        isBegun = !next && opened.st_nlink > 0;
        if (!isBegun) file_ = platform::KeptFile(std::move(next));
      }
    }
    try {
      if (!file_.isOpen()) file_ = platform::KeptFile(open());
      // Thrown only to share the handler below with failed writes. That one drops the file, so the
      // next line tries to open it afresh.
      if (!file_.isOpen()) throw std::system_error(errno, std::generic_category(), path_);
      if (!isBegun) file_->write(banner_);
      return file_->write(lineHead() + line + '\n');
    } catch (const std::system_error&) {
      file_ = {};
    }
  }
  if (level <= kTraceDebug) platform::writeSystemLog(priorityOf(level), line);
}

std::string BREMTRACE_BuildFileName(std::string_view folder, std::string_view name, uint32_t number,
                                    std::string_view suffix) {
  char numbers[32];
  // Without a number, the first format leaves the last argument unused, which printf allows:
  // process 4711 gives "_4711", and with number 12 "_4711_0000012".
  snprintf(numbers, sizeof numbers, number ? "_%d_%07u" : "_%d", getpid(), number);
  std::string file = fileNamePart(name) + numbers;
  if (!suffix.empty()) file.append("-").append(suffix);
  return logIn(folder, file);
}

void writeOnceADay(std::string_view folder, std::string_view name, const std::string& line) {
  constexpr std::chrono::milliseconds kForOthers(100);
  const std::string text = platform::escapeControls(line), head = lineHead();
  const std::string account = fileNamePart(platform::accountName(geteuid()));
  for (const std::string& place : {std::string(folder), platform::temporaryFolder()}) try {
      platform::File log =
          platform::tryOpenTrusted(logIn(place, fileNamePart(name) + '_' + account),
                                   O_RDWR | O_CREAT | O_APPEND, kOwnerOnly);
      if (!log) continue;
      // The result is not looked at: without the lock the line may at worst appear twice.
      log.tryLock(platform::File::Lock::kExclusive, kForOthers);
      const std::string known = log.readRest();
      // Lines are appended in order of time, so whatever follows the first mention of today's date
      // counts as today's.
      const size_t today = known.find(head.substr(0, kDateLength));
      if (today != known.npos && known.find(text, today) != known.npos) return;
      log.write(head + text + '\n');
      // After a write to the temporary folder the loop ends instead, and the system log gets the
      // line. Later calls that day find it there and return above.
      if (place == folder) return;
    } catch (const std::system_error&) {
      continue;  // a full disk
    }
  platform::writeSystemLog(LOG_ERR, text);
}

}  // namespace svclayer
