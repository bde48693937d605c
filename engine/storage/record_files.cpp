/*
 * Opens files of records and turns system errors into the failures that a statement reports.
 * RecordFile::open works under a folder lock and tries again while another machine replaces the
 * file. The three functions that fail look at special causes first, such as a full disk, then
 * choose the message by whether the file is a system table.
 */
#include "engine/storage/record_files.h"

#include <cerrno>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "platform/successor.h"
#include "platform/trusted_file.h"

namespace engine {

// Returns on other codes, so that the caller goes on to its own message. A used-up quota and a
// file beyond the size limit count as a full disk.
void failIfDiskIsFull(int code) {
  if (code != ENOSPC && code != EDQUOT && code != EFBIG) return;
  addErrorWithState(sqlStateOf(Message::General),
                    formatted("Error writing record to the data file. The disk is full (%s).",
                              platform::systemErrorText(code)));
  throw DiskIsFull{};
}

void failIfProtected(int code, const std::string& path) {
  if (code == EPERM)
    failWithText(
        Message::General,
        formatted("The file <%s> may not be replaced. If its folder has the sticky bit, only "
                  "the file's owner and the folder's can do that.",
                  path));
}

void failIfReadersLoseIt(const platform::Successor& successor) {
  if (successor.losesReaders())
    failWithText(
        Message::General,
        formatted("The file <%s> can't be changed in a sandbox that doesn't know the users "
                  "whom its access control list names: they could no longer read it.",
                  successor.file().path()));
}

void syncing(const std::function<void()>& work) {
  try {
    work();
  } catch (const std::system_error& error) {
    failWithText(
        Message::General,
        formatted("The change is made, but may not outlast a power cut: %s", error.what()));
  }
}

platform::File RecordFile::open(const FolderLock& lock, int flags) const {
  constexpr int kMostTries = 10;
  // The name is opened relative to the folder, so it must begin with the folder's path.
  const auto tryOpen = [&](std::string_view each) {
    return platform::tryOpenBeneath(folder, each.substr(folder.size()), flags);
  };
  platform::File opened;
  // Another machine may replace it between two steps of opening it.
  bool isMissing = false;
  // ESTALE is tried again up to the limit, but ENOENT only once: the first sets isMissing and goes
  // round again, the second finds it set and ends the loop.
  for (int tries = 0; tries < kMostTries; ++tries) {
    const platform::File known = lock.lookUpAnew(path, isMissing);
    opened = tryOpen(path);
    if (opened || (errno != ESTALE && (errno != ENOENT || std::exchange(isMissing, true)))) break;
  }
  // While another machine replaces it, it may have only its second name, which that will need.
  if (!opened && errno == ENOENT) opened = tryOpen(platform::spareNameOf(path));
  // The replacement may have ended between the two tries, so that the spare name is gone and the
  // file has its own again.
  if (!opened && errno == ENOENT) opened = tryOpen(path);
  if (!opened) failToOpen();
  return opened;
}

void RecordFile::failToOpen() const {
  // Taken before anything else runs, since tracing could change errno. Callers must come here with
  // it still set; zero leaves the reason out of the message.
  const int cause = errno;
  TRACE(TM_ERROR, "%s: %s", path, platform::systemErrorText(cause));
  failIfDiskIsFull(cause);
  if (systemTable) engine::failToOpen(path, cause);
  const std::string reason = cause ? ": " + platform::systemErrorText(cause) : "";
  failWithText(Message::General, formatted("File:<%s> could not be opened%s\n", path, reason));
}

void RecordFile::failToRead(int code) const {
  if (code == ESTALE)
    failWithText(Message::General,
                 formatted("Another machine has replaced the file <%s> while it was being read. "
                           "Try again.",
                           path));
  // The code is 0 when the content is at fault and no system call has failed.
  if (systemTable) fail(Message::DamagedFile, systemTable, code);
  failWithText(Message::General, "csv_read_data_record_single() Error reading record.\n");
}

void RecordFile::failToWrite(int code) const {
  TRACE(TM_ERROR, "%s: %s", path, platform::systemErrorText(code));
  // Comes before the other causes, since its DiskIsFull is what RecordEditor::finish() can recover
  // from, for system tables too.
  failIfDiskIsFull(code);
  failIfProtected(code, path);
  // So a file server answers when it has given our lock away, or the file has been replaced.
  if (code == ESTALE || code == EBADF)
    failWithText(Message::General,
                 formatted("Error writing the file <%s>: another machine has replaced it, or this "
                           "one has lost touch with the file server. Try again.",
                           path));
  if (systemTable) {
    TRACE(TM_ERROR, "ip_schema_write_data_record() Error writing record to the data file");
    fail(Message::CannotAppendRecord, code);
  }
  failWithText(Message::General,
               formatted("csv_write_data_record() Error writing record to the data file: %s\n",
                         platform::systemErrorText(code)));
}

}  // namespace engine
