// The file holds one line: the machine's name, what tells it from others of that name, and the time
// of the last step, by which a machine at work shows.
#include "engine/storage/machine_claim.h"

#include <fcntl.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "engine/base/errors.h"
#include "engine/base/strings.h"
#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/text.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using platform::BootClock, std::chrono::system_clock;

constexpr auto kQuiet = 10s;      // by our own clock
constexpr auto kLongQuiet = 60s;  // by the server's
// For a machine that has just found the folder to be its own, and what it needn't ask again for.
constexpr std::chrono::milliseconds kTimeForAStep = 1s, kBetweenReads = 100ms;

// A page, as some disks and file systems transfer nothing smaller past what the system remembers.
constexpr size_t kNoteBytes = 4096;

// Past all that the system remembers, where it lets us.
platform::File open(const std::string& path) {
  constexpr int kFlags = O_RDWR | O_NOFOLLOW | O_NONBLOCK;
  platform::File file = platform::File::tryOpen(path, kFlags | O_DIRECT);
  return file ? std::move(file) : platform::File::open(path, kFlags);
}

struct alignas(4096) Block {
  char bytes[kNoteBytes];
};

// Containers on one machine are one, since the folder's lock reaches them all. But it doesn't reach
// beyond a mount.
std::string identityOf(const platform::File& folder) {
  const std::string start =
      platform::tryReadFile("/proc/sys/kernel/random/boot_id").value_or("unknown");
  return " " + std::string(platform::trim(start, "\n")) + "-" +
         std::to_string(platform::FileStatus::of(folder.descriptor()).st_dev) + " ";
}

}  // namespace

MachineClaim::MachineClaim(std::string path, const platform::File& folder)
    : path_(std::move(path)), folder_(folder.path()), identity_(identityOf(folder)) {}

bool MachineClaim::isOurs(const std::string& note) const {
  return note.find(identity_) == note.find(' ') && !note.empty();
}

std::string MachineClaim::read() const {
  platform::lookUpAnew(path_);
  Block block;
  const size_t size = open(path_).readAt(0, block.bytes, sizeof block.bytes);
  return {block.bytes, size};
}

// Machines may disagree about the time by minutes, so a new file tells what it is there.
bool MachineClaim::hasLongBeenQuiet() const {
  const std::string path = path_ + '-' + std::to_string(std::random_device()());
  const platform::File file = platform::File::tryOpen(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
  if (!file) return false;
  const auto now = platform::FileStatus::of(path);
  unlink(path.c_str());
  return now && std::chrono::seconds(now.st_mtim.tv_sec -
                                     platform::FileStatus::of(path_).st_mtim.tv_sec) > kLongQuiet;
}

void MachineClaim::write() const {
  std::string note = platform::hostName() + identity_ +
                     std::to_string(system_clock::now().time_since_epoch().count());
  note.resize(kNoteBytes - 1, ' ');
  note += '\n';
  Block block;
  note.copy(block.bytes, sizeof block.bytes);
  platform::File file = open(path_);
  file.writeAt(0, block.bytes, sizeof block.bytes);
  file.close();
}

bool MachineClaim::isFree(const std::string& note) {
  const auto now = BootClock::now();
  bool isQuiet = note.empty() || isOurs(note);
  if (note != seen_ || seenSince_ == BootClock::time_point()) {
    seen_ = note;
    seenSince_ = now;
    isQuiet = isQuiet || hasLongBeenQuiet();
  }
  rival_ = note.substr(0, note.find(' '));
  return isQuiet || now - seenSince_ > kQuiet;
}

bool MachineClaim::tryTake() {
  const auto now = BootClock::now();
  if (now < nextLook_) return rival_.empty();
  nextLook_ = now + kBetweenReads;
  const std::string note = read();
  if (!isOurs(note)) {
    if (!isFree(note)) return false;
    write();
    std::this_thread::sleep_for(kTimeForAStep);
    if (!isOurs(read())) return false;
  }
  write();
  rival_.clear();
  return true;
}

bool MachineClaim::tryEnd() {
  const auto now = BootClock::now();
  if (now < nextLook_) return false;
  nextLook_ = now + kBetweenReads;
  if (!isFree(read())) return false;
  open(path_).resize(0);
  std::this_thread::sleep_for(kTimeForAStep);
  return read().empty();
}

void MachineClaim::confirm() {
  const auto now = BootClock::now();
  if (now < nextLook_) return;
  nextLook_ = now + kBetweenReads;
  const std::string note = read();
  if (isOurs(note)) return write();
  const std::string other =
      note.empty() ? "Another machine" : "The machine <" + note.substr(0, note.find(' ')) + ">";
  failWithText(Message::General,
               formatted("%s has begun to change the folder <%s>, and its file system can't keep "
                         "machines apart.",
                         other, folder_));
}

}  // namespace engine
