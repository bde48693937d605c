#include "engine/storage/change_mark.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "engine/base/errors.h"
#include "engine/base/strings.h"
#include "engine/storage/replace_by_copy.h"
#include "engine/storage/writers_file.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/lock_holders.h"
#include "platform/paths.h"

namespace engine {
namespace {

using namespace std::chrono_literals;

constexpr char kMarkFile[] = ".change";

// No server gives a lock away sooner, whose owner it doesn't hear of.
constexpr auto kShortestLease = 5s;

// The first to claim a folder waits for a second before he writes. But a virtual machine may be
// stopped in between, and not know it.
constexpr auto kBetweenReadings = 1ms;

// SMB's clients can neither read nor write what is locked on the server, and need the claim's note.
struct flock behindNote(short kind) {
  struct flock request {};
  request.l_type = kind;
  request.l_start = MachineClaim::kNoteBytes;
  return request;
}

bool changeRecordLock(const platform::File& file, short kind) {
  struct flock request = behindNote(kind);
  return fcntl(file.descriptor(), F_OFD_SETLK, &request) == 0;
}

// As by a program that may not write the file, where others have changed its rights.
bool isLockedByReader(const platform::File& file) {
  struct flock inTheWay = behindNote(F_WRLCK);
  return fcntl(file.descriptor(), F_OFD_GETLK, &inTheWay) == 0 && inTheWay.l_type == F_RDLCK;
}

}  // namespace

std::string ChangeMark::path() const {
  return platform::joinPath(platform::lastingPathOf(folder_), kMarkFile);
}

// A closed one leaves errno.
platform::File ChangeMark::open() const {
  const auto tryOpen = [&](int more = 0) {
    const int flags = O_RDWR | O_NOFOLLOW | O_NONBLOCK | more;
    return platform::File(platform::openDescriptor(kMarkFile, flags, 0600, folder_.descriptor()),
                          kMarkFile);
  };
  platform::File file = tryOpen();
  if (file || errno != ENOENT) return file;
  makeWritersFile(folder_, kMarkFile);  // or another does so
  file = tryOpen();
  if (file || errno != ENOENT) return file;
  file = tryOpen(O_CREAT | O_EXCL);  // not every file system has links
  if (file) giveToWriters(file, folder_);
  return file || errno != EEXIST ? std::move(file) : tryOpen();
}

bool ChangeMark::tryTake() {
  if (file_) return true;
  asleep_ = platform::BootClock::asleep();
  const bool takesLock = takesRecordLock();
  platform::File file = open();
  bool isLocked = file && takesLock && changeRecordLock(file, F_WRLCK);
  // Made by one of a group that isn't ours, or restored with other rights. We have the folder's
  // lock, or the detour, so only a machine that we serve the folder to can need that file now.
  if (!isOnNetwork_ && !isLocked &&
      (file ? isLockedByReader(file) : errno == EACCES && !isTaken()) &&
      unlink(path().c_str()) == 0)
    file = open();
  if (!file) {
    if (!isOnNetwork_) return !isTaken();
    const std::string cause = platform::systemErrorText(errno);
    failWithText(
        Message::General,
        formatted("The folder <%s> can't be changed. On a file server this takes the right "
                  "to write the file <%s> there: %s",
                  folder_.path(), kMarkFile, cause));
  }
  if (takesLock && !isLocked) isLocked = changeRecordLock(file, F_WRLCK);
  if (takesLock && !isLocked && (errno == EAGAIN || errno == EACCES)) return false;
  bool isClaimed = false;
  if (isLocked) {
    isClaimed = unshared_.emplace(file.descriptor()).status().st_size > 0;
    file_ = std::move(file);
  }
  nextLook_ = platform::BootClock::now() + kBetweenReadings;
  locksOthersOut_ = !isOnNetwork_ || (file_ && platform::isLockedOnServer(file_.descriptor()));
  if (locksOthersOut_ && !isClaimed) return true;
  if (!claim_) claim_.emplace(path(), folder_, locksOthersOut_);
  if (tryClaim()) return true;
  leave();
  return false;
}

bool ChangeMark::tryClaim() {
  if (!claim_->tryTake()) return false;
  const std::string file = claim_->unfinished();
  return file.empty() || replaceByCopy(folder_.path(), file, [&] { return claim_->confirm(file); });
}

bool ChangeMark::hasBeenClaimed() {
  const auto now = platform::BootClock::now();
  if (!file_ || now < nextLook_) return false;
  nextLook_ = now + kBetweenReadings;
  return platform::FileStatus::of(file_.descriptor()).st_size > 0;
}

void ChangeMark::confirm(const std::string& file) {
  if (!claim_ && hasBeenClaimed()) claim_.emplace(path(), folder_, locksOthersOut_);
  if ((claim_ && !claim_->confirm(file)) || !hasKeptLock())
    failWithText(Message::General,
                 formatted("This machine has slept, or lost touch with the file server, while it "
                           "changed the folder <%s>. Try again.",
                           folder_.path()));
}

// The server is asked each time: no clock of a virtual machine tells that it was stopped.
bool ChangeMark::hasKeptLock() const {
  return !isOnNetwork_ || !locksOthersOut_ ||
         (platform::BootClock::asleep() <= asleep_ + kShortestLease &&
          platform::hasKeptLock(file_, behindNote(F_WRLCK)));
}

void ChangeMark::leave() {
  if (claim_) claim_->rest();
  if (!file_) return;
  changeRecordLock(file_, F_UNLCK);  // closing is not enough, as for the folder's lock
  unshared_.reset();
  file_ = {};
}

bool ChangeMark::takesRecordLock() const {
  return !isOnNetwork_ || !platform::shutsLockedFiles(folder_.descriptor());
}

bool ChangeMark::isTaken() const {
  if (!takesRecordLock()) return true;
  const auto file = platform::File::tryOpen(path(), O_PATH | O_NOFOLLOW);
  return file && platform::isRecordLocked(file.descriptor());
}

}  // namespace engine
