// The file holds one line: the machine's name, what tells it from others of that name, the time of
// the last step, by which a machine at work shows, and the file that this step writes.
#include "engine/storage/machine_claim.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <exception>
#include <random>
#include <sstream>
#include <thread>
#include <utility>

#include "engine/base/errors.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using platform::BootClock, std::chrono::system_clock;

constexpr auto kQuiet = 10s;      // by our own clock
constexpr auto kLongQuiet = 60s;  // by the server's
// What a slow connection may take to read the file and write it.
constexpr auto kSurelyOurs = kQuiet - 1s;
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
                     std::to_string(system_clock::now().time_since_epoch().count()) + ' ' + file_;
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

// What a machine may still send that hasn't ended its change finds neither the file nor its
// successor. Where the system refuses the copy, the file stays as it is. A large one takes long to
// copy, and is ours meanwhile, like any that we write.
void MachineClaim::disarm(const std::string& note) {
  constexpr uint64_t kPiece = 1 << 20;
  std::istringstream words(note);
  std::string word, name;
  words >> word >> word >> word >> std::ws;
  std::getline(words, name);
  name = platform::trim(name, " ");
  const auto place = platform::tryFindBeneath(folder_, name);
  if (name.empty() || !place) return;
  const std::string path = place->path(), home(platform::folderOf(path));
  platform::lookUpAnew(path, true);
  try {
    for (const std::string& other : platform::listFolder(home))
      if (other.starts_with(platform::kDraftName)) unlink(platform::joinPath(home, other).c_str());
    // To be written, as no link may lead to a file that we alone could change.
    const platform::File file = platform::tryOpenBeneath(folder_, name, O_RDWR);
    if (!file) return;
    platform::Successor copy(file.descriptor(), path);
    for (uint64_t at = 0, end; at < file.size(); at = end) {
      if (!confirm(name)) return;
      end = std::min(at + kPiece, file.size());
      platform::copyBytes(file.descriptor(), copy.file().descriptor(), at, end);
      copy.file().sync();  // what waits to be sent could take longer than others leave us
    }
    copy.prepare();
    if (confirm(name)) copy.takeOver(nullptr, true);
  } catch (const std::system_error& error) {
    TRACE(TM_ERROR, "%s could not be copied: %s", path, error.what());
  }
}

bool MachineClaim::tryTake() {
  const auto now = BootClock::now();
  if (now < nextLook_) return rival_.empty();
  nextLook_ = now + kBetweenReads;
  const std::string note = read();
  if (!isFree(note)) return false;
  write();
  if (!isOurs(note)) {
    std::this_thread::sleep_for(kTimeForAStep);
    if (!isOurs(read())) return false;
  }
  disarm(note);  // one of ours, too, that a lost connection may still carry
  rival_.clear();
  return true;
}

bool MachineClaim::tryEnd() {
  if (!tryTake() || !isOurs(read())) return false;
  open(path_).resize(0);
  return true;
}

bool MachineClaim::mayBeLost() const { return BootClock::now() > confirmed_ + kSurelyOurs; }

void MachineClaim::rest() {
  const bool hasFailed = std::uncaught_exceptions() > 0;
  if (hasFailed || std::exchange(file_, {}).empty() || mayBeLost()) return;
  try {
    write();
  } catch (const std::system_error&) {  // whoever takes over copies a file in vain
  }
}

bool MachineClaim::confirm(const std::string& file) {
  const auto now = BootClock::now();
  const bool isRecent = now < nextLook_;
  if (isRecent && file == file_) return true;
  if (!isRecent) nextLook_ = now + kBetweenReads;
  const std::string note = isRecent ? "" : read();
  if (isRecent || isOurs(note)) {
    file_ = file;
    confirmed_ = now;
    write();
    return !mayBeLost();
  }
  const std::string other =
      note.empty() ? "Another machine" : "The machine <" + note.substr(0, note.find(' ')) + ">";
  failWithText(Message::General,
               formatted("%s has begun to change the folder <%s>, and its file system can't keep "
                         "machines apart.",
                         other, folder_));
}

}  // namespace engine
