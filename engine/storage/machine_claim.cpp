// The note is one line: the machine's name, what tells it from others of that name, the time of the
// last step, by which a machine at work shows, and the file that is being written:
//
//   laptop 5a3c0c7e-0d7c-4d5e-9d8e-6b8f5f3f2a11-58 1766912345678901234 hr/visits.csv
//
// A machine at work writes it anew before its steps. Another waits until the note has stayed the
// same for `kQuiet`, or is old already. Then it writes its own, and looks once more after a while:
// of several that do so at the same time, the last one to write has the folder.
#include "engine/storage/machine_claim.h"

#include <fcntl.h>
#include <unistd.h>

#include <exception>
#include <random>
#include <sstream>
#include <thread>
#include <utility>

#include "engine/base/errors.h"
#include "engine/base/strings.h"
#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using platform::BootClock, std::chrono::system_clock;

// After so long without a new note, another machine may take over.
constexpr auto kQuiet = 10s;      // by our own clock
constexpr auto kLongQuiet = 60s;  // by the server's, for a note that we see for the first time
// So long after a look at our own note, nobody has taken over. A slow connection may take the rest
// to read the file and write it.
constexpr auto kSurelyOurs = kQuiet - 1s;
// From reading the note to writing it. A slower one may come when another machine, which had read
// the same note, has long found the folder to be its own.
constexpr auto kTimeForAStep = 1s;
constexpr std::chrono::milliseconds kBetweenReads = 100ms;

// A page, as some disks and file systems transfer nothing smaller past what the system remembers.
struct alignas(4096) Block {
  char bytes[MachineClaim::kNoteBytes];
};

// Containers on one machine are one, since the folder's lock reaches them all. But it doesn't reach
// beyond a mount.
std::string identityOf(const platform::File& folder) {
  const std::string start =
      platform::tryReadFile("/proc/sys/kernel/random/boot_id").value_or("unknown");
  return std::string(platform::trim(start, "\n")) + "-" +
         std::to_string(platform::FileStatus::of(folder.descriptor()).st_dev);
}

}  // namespace

MachineClaim::MachineClaim(std::string path, const platform::File& folder, bool hasLock)
    : path_(std::move(path)),
      folder_(folder.path()),
      identity_(hasLock ? "locked" : identityOf(folder)),
      isOnNetwork_(platform::isOnNetwork(folder.descriptor())) {}

// Past all that the system remembers of a server's file, where it lets us.
platform::File MachineClaim::open() const {
  constexpr int kFlags = O_RDWR | O_NOFOLLOW | O_NONBLOCK;
  platform::lookUpAnew(path_);
  platform::File file = platform::File::tryOpen(path_, kFlags | (isOnNetwork_ ? O_DIRECT : 0));
  if (!file) file = platform::File::open(path_, kFlags);
  // An error names the folder as its user does.
  return {file.release(), platform::joinPath(folder_, platform::fileNameOf(path_))};
}

MachineClaim::Note MachineClaim::read(const platform::File& file) const {
  file.size();  // asked anew, or the system could take it for empty, as it was a moment ago
  Block block;
  const size_t size = file.readAt(0, block.bytes, sizeof block.bytes);
  std::istringstream line(std::string(block.bytes, size));
  Note note;
  for (std::string* word : {&note.machine, &note.identity, &note.time})
    std::getline(line, *word, ' ');
  std::getline(line, note.file);
  note.file = platform::trim(note.file, " ");
  return note;
}

void MachineClaim::write(platform::File opened, const std::string& file) const {
  const auto time = system_clock::now().time_since_epoch().count();
  std::string line =
      platform::hostName() + ' ' + identity_ + ' ' + std::to_string(time) + ' ' + file;
  line.resize(kNoteBytes - 1, ' ');
  line += '\n';
  Block block;
  line.copy(block.bytes, sizeof block.bytes);
  opened.writeAt(0, block.bytes, sizeof block.bytes);
  opened.close();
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

bool MachineClaim::isAtWork(const Note& note) {
  if (note.identity.empty() || isOurs(note)) return false;
  if (note == others_) return BootClock::now() <= seenSince_ + kQuiet;
  others_ = note;
  seenSince_ = BootClock::now();
  return !hasLongBeenQuiet();
}

bool MachineClaim::tryTake() {
  if (BootClock::now() < nextLook_) return false;
  platform::File opened = open();
  confirmed_ = BootClock::now();
  nextLook_ = confirmed_ + kBetweenReads;
  const Note note = read(opened);
  if (isAtWork(note)) return false;
  unfinished_ = note.file;
  // Until now somebody may have gone by his lock alone, and be in the middle of a long step.
  const bool isFirst = note.identity.empty() && hasLongBeenQuiet();
  write(std::move(opened), unfinished_);  // until somebody has copied it
  const bool wasSlow = BootClock::now() > confirmed_ + kTimeForAStep;
  if (wasSlow || !isOurs(note)) {
    // Then all who read the old note have written theirs, or noticed ours before their next step.
    std::this_thread::sleep_for(wasSlow || isFirst ? kSurelyOurs : kTimeForAStep);
    confirmed_ = BootClock::now();
    if (!isOurs(read(open()))) return false;
  }
  others_ = {};
  return true;
}

bool MachineClaim::confirm(const std::string& file) {
  const auto now = BootClock::now();
  if (now < nextLook_ && file == file_) return true;
  platform::File opened = open();
  const auto start = BootClock::now();
  nextLook_ = start + kBetweenReads;
  const Note note = read(opened);
  if (!isOurs(note))
    failWithText(
        Message::General,
        formatted("%s has begun to change the folder <%s>, and its file system can't "
                  "keep machines apart.",
                  note.machine.empty() ? "Another machine" : "The machine <" + note.machine + ">",
                  folder_));
  write(std::move(opened), file);
  file_ = file;
  // Nobody takes it over sooner.
  const bool wasOurs = !mayBeLost();
  confirmed_ = start;
  // Else another may have written its note since `start`. It looks once more after that time, and
  // finds ours.
  return wasOurs || BootClock::now() < start + kTimeForAStep;
}

bool MachineClaim::isTimeToShow() const { return BootClock::now() > confirmed_ + kTimeForAStep; }

bool MachineClaim::mayBeLost() const { return BootClock::now() > confirmed_ + kSurelyOurs; }

void MachineClaim::rest() {
  const bool hasFailed = std::uncaught_exceptions() > 0;
  if (hasFailed || std::exchange(file_, {}).empty() || mayBeLost()) return;
  try {
    write(open(), {});
  } catch (const std::system_error&) {  // whoever comes next copies a file in vain
  }
}

}  // namespace engine
