// A folder on a file server, where the system remembers for a while which file a name leads to.
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdarg>
#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <thread>
#include <utility>

#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/lock_holders.h"
#include "platform/successor.h"
#include "tests/engine/store/store_fixture.h"

namespace {

// What this machine remembers: a folder with links to the files that the names led to. Empty if all
// is on a disk.
std::string memory;
// The openat below gives out a remembered file only while its name isn't in here. Renaming onto a
// name by renameat2 adds it, except on SMB. A test that wants old files to be found again clears
// the set first.
std::set<std::string> lookedUp;             // names that the server has been asked for since
// An entry answers stat in place of the system, until openat opens the name or statx asks for it
// with AT_STATX_FORCE_SYNC. On FUSE only the opening removes it.
std::map<std::string, struct stat> states;  // of files, by name, until the server is asked

// Counts only while `memory` isn't empty, since statfs and fstatfs then report it. Tests that
// change it set it back to NFS, which the others rely on.
long kindOfServer = NFS_SUPER_MAGIC;

// In seconds. Tests with threads read files, too.
time_t ahead = 0;
// `asleep` is added to CLOCK_BOOTTIME alone, so the machine seems to have slept. Each pread of
// more than 4096 bytes adds `timeOfLongRead` to it, which makes a slow connection without any
// waiting.
std::atomic<time_t> asleep = 0, timeOfLongRead = 0;
// Within a statement.
std::function<void()> beforeWrite, afterWrite, beforeSync, beforeRename, beforeCut;
// By these fsync fails, and ftruncate fails once and takes the file out. Reading and writing fail
// on NFS only: elsewhere the bytes still arrive though no sync confirms them. Descriptor numbers
// are used again, so tests clear what is left.
std::set<int> lostFiles;  // open ones of a lost connection; each until it is to be cut
// Without `hasLinks` linkat fails with EPERM, with `isFull` pwrite fails with ENOSPC, and without
// `canRename` rename fails with EIO before any hook or counter is looked at.
bool hasLinks = true, isFull = false, canRename = true;
bool isFullOnceClosed = false;                             // says so only when a file is closed
std::function<void(std::string, std::string)> lostRename;  // takes one whose reply never comes
// Whether the server would have the last line of records that don't count yet. It gets what was
// written when a descriptor is closed, and before that in any order.
std::atomic<bool> isLastLineSent = true;
// Counts a pwrite that directly follows one of an "#open" line, if no descriptor was closed
// between the two.
std::atomic<int> writesWithoutLastLine = 0;
// While `deletionsLeft` is above zero, each fstat of the t.csv that was opened last fails with
// ESTALE and takes one off. With 3, three calls fail and the fourth succeeds.
std::atomic<int> openedLast = -1, deletionsLeft = 0;  // of t.csv, as soon as it is open
bool isMistaken = false;                              // takes every name for a file's
// Open files, as they were a moment ago; each until asked for its size. Other tests have threads.
std::array<std::atomic<bool>, 1 << 16> takenForEmpty;

std::function<void()> beforeOpen;          // of t.csv
// Filled when something is renamed onto a name that exists on SMB. Tests expect it to stay empty,
// which shows that nobody tried.
std::string deletedOnceClosed;             // a file of SMB's
// As long as this descriptor is open, openat gives out no remembered file on SMB, whatever flags
// the later call has.
std::atomic<int> openedByOtherFlags = -1;  // there

// Only the last part of a path counts, so files of the same name in different folders are one and
// the same to the sets and maps above.
std::string nameIn(const char* path) { return std::filesystem::path(path).filename(); }

bool isSmb() { return !memory.empty() && kindOfServer == SMB2_SUPER_MAGIC; }

void forgetState(const char* path) {
  if (!states.empty()) states.erase(nameIn(path));
}

// NFS neither reads nor writes by a descriptor whose lock is lost.
bool isRefusedByServer(int file) {
  return kindOfServer == NFS_SUPER_MAGIC && lostFiles.contains(file);
}

// Passes on the result and errno of the system call. With `memory` empty the folder shows as what
// it is, so one test can act as a client and as a program on the server in turn.
int showAsServer(int result, struct statfs* facts) {
  if (!memory.empty()) facts->f_type = kindOfServer;
  return result;
}

}  // namespace

// These replace the system's for this program and all its libraries.
extern "C" {
// Default visibility lets the libraries' calls end here too. The work is left to syscall, because
// the C library's function of this name would be this one again.
[[gnu::visibility("default")]] int statfs(const char* path, struct statfs* facts) {
  return showAsServer(syscall(SYS_statfs, path, facts), facts);
}
[[gnu::visibility("default")]] int fstatfs(int file, struct statfs* facts) {
  return showAsServer(syscall(SYS_fstatfs, file, facts), facts);
}
[[gnu::visibility("default")]] int rename(const char* old, const char* path) {
  if (!canRename) return errno = EIO, -1;
  // Lets as many renamings through as the counter says, then fails one. With 1 the first succeeds
  // and the second gets ENOSPC. After that the counter is below zero and fails no more.
  if (store::renamingsLeft-- == 0) return errno = ENOSPC, -1;
  // The hook is taken out before it runs. So a renaming within it doesn't call it again, and it
  // can put in another for the next renaming.
  if (const auto work = std::exchange(beforeRename, nullptr)) work();
  // Looked at after the hook, which may have made or removed the target. SMB doesn't put a file
  // over another here, so callers must first move the old one away.
  if (isSmb() && access(path, F_OK) == 0) {
    deletedOnceClosed = path;
    return errno = EACCES, -1;
  }
  // The caller gets EIO in either case. Whether the file has really been renamed is up to the
  // function, which may do it at once, later or not at all.
  if (const auto loss = std::exchange(lostRename, nullptr)) {
    loss(old, path);
    return errno = EIO, -1;
  }
  return syscall(SYS_rename, old, path);
}
[[gnu::visibility("default")]] int unlink(const char* path) {
  // One that is open keeps its name.
  return isSmb() && nameIn(path).ends_with(".before") ? 0 : syscall(SYS_unlink, path);
}
[[gnu::visibility("default")]] int renameat2(int from, const char* old, int to, const char* path,
                                             unsigned flags) {
  // From now on this machine opens the file that the name really leads to. On SMB the renaming
  // teaches it nothing.
  if (!isSmb()) lookedUp.insert(nameIn(path));
  return syscall(SYS_renameat2, from, old, to, path, flags);
}
[[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) {
  const int result = syscall(SYS_clock_gettime, clock, time);
  // Each offset goes to its own clock. CLOCK_MONOTONIC gets neither, so a sleep shows only to
  // those who ask for CLOCK_BOOTTIME.
  if (clock == CLOCK_BOOTTIME) time->tv_sec += asleep;
  if (clock == CLOCK_REALTIME) time->tv_sec += ahead;
  return result;
}
[[gnu::visibility("default")]] int ftruncate(int file, off_t length) {
  // erase returns 1 for a lost file and takes it out with that, so a second cut by the same number
  // really reaches the file.
  if (lostFiles.erase(file)) return errno = EIO, -1;
  if (const auto work = std::exchange(beforeCut, nullptr)) work();
  return syscall(SYS_ftruncate, file, length);
}
[[gnu::visibility("default")]] int fsync(int file) {
  // A lost file fails without using up the counter. With `syncsLeft` at 0 the very next fsync of
  // another file fails.
  if (lostFiles.contains(file) || store::syncsLeft-- == 0) return errno = EIO, -1;
  if (const auto work = std::exchange(beforeSync, nullptr)) work();
  // Syncs run this hook as well as writes do, so tests that count its calls count both.
  if (afterWrite) afterWrite();
  return syscall(SYS_fsync, file);
}
[[gnu::visibility("default")]] ssize_t pwrite(int file, const void* bytes, size_t size, off_t at) {
  if (!isLastLineSent) ++writesWithoutLastLine;
  // Remembers whether this write was the "#open" line. The next one is counted above unless close
  // has set this to true in between.
  isLastLineSent = !std::string_view(static_cast<const char*>(bytes), size).starts_with("#open");
  // Checked before `beforeWrite` runs. A hook that sets `isFull` therefore still lets its own
  // write through, and the one after that fails.
  if (isFull) return errno = ENOSPC, -1;
  // As on a disk with sectors of that size.
  if (fcntl(file, F_GETFL) & O_DIRECT && size % 4096 != 0) return errno = EINVAL, -1;
  if (*static_cast<const char*>(bytes) == '#')  // records that don't count yet
    if (const auto work = std::exchange(beforeWrite, nullptr)) work();
  // Asked after the hook, so that a connection which is lost in the hook already refuses this
  // write.
  if (isRefusedByServer(file)) return errno = EIO, -1;
  const ssize_t result = syscall(SYS_pwrite64, file, bytes, size, at);
  if (afterWrite) afterWrite();
  return result;
}
[[gnu::visibility("default")]] int close(int file) {
  // The flags have to be read first, since the descriptor is gone after the close. Files that were
  // open only for reading report no such failure.
  const bool refuses = isFullOnceClosed && (fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY;
  // Closing any descriptor counts as sending the line, not only that of the file which has it.
  isLastLineSent = true;
  if (syscall(SYS_close, file) != 0) return -1;
  // The descriptor is closed by now although -1 comes back, so a caller mustn't close it again.
  if (refuses) errno = EDQUOT;
  return refuses ? -1 : 0;
}
[[gnu::visibility("default")]] int stat(const char* path, struct stat* status) {
  // Known answers come first and look like fresh ones. That is how a test makes this machine
  // believe in a file that has since been replaced.
  const auto known = states.empty() ? states.end() : states.find(nameIn(path));
  if (known != states.end()) return *status = known->second, 0;
  const int result = fstatat(AT_FDCWD, path, status, 0);
  // Every file seems to lie on device 0 while the folder counts as a server's.
  if (!memory.empty()) status->st_dev = 0;  // no disk
  return result;
}
[[gnu::visibility("default")]] int statx(int folder, const char* path, int flags, unsigned facts,
                                         struct statx* status) {
  // Asking by the descriptor with this flag is what brings the true size. Until then read and
  // pread find such a file empty.
  if (flags & AT_STATX_FORCE_SYNC && folder >= 0) takenForEmpty.at(folder) = false;
  // What serves a FUSE mount answers by what it remembers itself, until the file is opened.
  if (flags & AT_STATX_FORCE_SYNC && kindOfServer != FUSE_SUPER_MAGIC) forgetState(path);
  // On SMB even a forced question by name is answered with the remembered file, if there is one.
  // An empty path asks about the descriptor itself and is passed on.
  if (const std::string open = memory + "/" + nameIn(path);
      isSmb() && *path && !access(open.c_str(), F_OK))
    return syscall(SYS_statx, AT_FDCWD, open.c_str(), flags, facts, status);
  return syscall(SYS_statx, folder, path, flags, facts, status);
}
[[gnu::visibility("default")]] int fstat(int file, struct stat* status) {
  // The last condition does the counting. It is reached only for the right file and while some
  // failures are left, so the counter stops at zero.
  if (file >= 0 && file == openedLast && deletionsLeft > 0 && deletionsLeft--)
    return errno = ESTALE, -1;
  return syscall(SYS_fstat, file, status);
}
[[gnu::visibility("default")]] ssize_t read(int file, void* bytes, size_t size) {
  // Zero is what read returns at the end of a file, so the caller sees an empty file and no error.
  return file >= 0 && takenForEmpty.at(file) ? 0 : syscall(SYS_read, file, bytes, size);
}
[[gnu::visibility("default")]] ssize_t pread(int file, void* bytes, size_t size, off_t at) {
  if (isRefusedByServer(file)) return errno = EIO, -1;
  // The time passes before the bytes are there, as it would while they are on their way.
  if (size > 4096) asleep += timeOfLongRead;
  return file >= 0 && takenForEmpty.at(file) ? 0 : syscall(SYS_pread64, file, bytes, size, at);
}
[[gnu::visibility("default")]] int linkat(int from, const char* old, int to, const char* path,
                                          int flags) {
  if (!hasLinks) return errno = EPERM, -1;
  // EEXIST comes whether or not the name is taken, as from a system that holds on to an old
  // answer.
  if (isMistaken) return errno = EEXIST, -1;
  return syscall(SYS_linkat, from, old, to, path, flags);
}
[[gnu::visibility("default")]] int link(const char* old, const char* path) {
  // Goes through the linkat above, so that `hasLinks` and `isMistaken` hold for both ways of
  // making a link.
  return linkat(AT_FDCWD, old, AT_FDCWD, path, 0);
}
[[gnu::visibility("default")]] int openat(int folder, const char* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  const mode_t mode = va_arg(rest, mode_t);
  va_end(rest);
  // Runs before the system is asked, so what the hook puts in place of the file is what gets
  // opened. It is taken out first, because the hook itself may open t.csv.
  if (beforeOpen && nameIn(path) == "t.csv") std::exchange(beforeOpen, nullptr)();
  const std::string remembered = memory + "/" + nameIn(path);
  // The old file comes only if this machine hasn't asked for the name since and `memory` has a
  // link of that name. Folders are opened as they are. On SMB, O_NOCTTY or a descriptor still open
  // from such a call leads to the real file.
  const bool isOld = !(flags & O_DIRECTORY) && !memory.empty() &&
                     !lookedUp.contains(nameIn(path)) && access(remembered.c_str(), F_OK) == 0 &&
                     !(isSmb() && (flags & O_NOCTTY || fcntl(openedByOtherFlags, F_GETFD) >= 0));
  const int file = syscall(SYS_openat, folder, isOld ? remembered.c_str() : path, flags, mode);
  if (isSmb() && flags & O_NOCTTY) openedByOtherFlags = file;
  forgetState(path);
  if (nameIn(path) == "t.csv") openedLast = file;
  // These two files seem empty right after they are opened, though they may have content. Writing
  // the flag at each opening also clears what an earlier file with this number left behind.
  if (file >= 0)
    takenForEmpty.at(file) =
        !memory.empty() && (nameIn(path) == ".change" || nameIn(path) == "view.dat");
  return file;
}
}

namespace store {
namespace {

// Takes the locks of both kinds off every descriptor of the process, the test's own included.
// Numbers that have been closed since the listing just make the calls fail, which does no harm.
void loseLocks() {
  for (const std::string& name : platform::listFolder("/proc/self/fd")) {
    const int file = std::stoi(name);
    struct flock none {};
    // Start and length are zero, which means the whole file to its end. OFD locks also demand that
    // l_pid is zero, so the struct has to be cleared.
    none.l_type = F_UNLCK;
    fcntl(file, F_OFD_SETLK, &none);
    flock(file, LOCK_UN);
  }
}

// Within a statement. The server then refuses what comes by the files that are open now.
void stopWhileAnotherRuns(const Store& db, std::initializer_list<const char*> statements) {
  // Listed before the other engine starts, so that its files are not among the lost ones.
  const auto files = platform::listFolder("/proc/self/fd");
  // Without this the other engine would wait for locks that the interrupted statement holds, while
  // that statement waits for the thread.
  loseLocks();
  std::thread([&] {
    support::Engine engine;
    support::Connection another(engine, {.folder = db.folder.path()});
    for (const char* sql : statements) another.execute(sql);
  }).join();
  // Done after the other has finished, because the lost files would otherwise hinder it too: it
  // runs in this process. Those closed meanwhile are left out.
  for (const std::string& name : files)
    if (const int file = std::stoi(name); fcntl(file, F_GETFD) >= 0) lostFiles.insert(file);
}

// If ours wrote to the file it remembers, the change would go to one that no name in the folder
// leads to. It has to find what the other has left: after a = 2, adding 1 gives 3 and not 2. A
// DELETE that hits nothing mustn't bring the old row back either.
TEST(StoreOfSeveralMachines, AFileThatAnotherHasReplacedIsNotChangedInItsPlace) {
  const struct {
    const char *ofAnother, *ofOurs, *query;
    std::vector<std::string> rows;
  } cases[] = {
      {"UPDATE t SET a = 2", "INSERT INTO t VALUES (3)", "SELECT a FROM t", {"2", "3"}},
      {"UPDATE t SET a = 2", "UPDATE t SET a = a + 1", "SELECT a FROM t", {"3"}},
      {"DELETE FROM t", "DELETE FROM t WHERE a = 5", "SELECT a FROM t", {}},
      {"DROP TABLE u",
       "CREATE TABLE v (a INTEGER)",
       "SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_TYPE = 'TABLE'",
       {"t", "v"}},
  };
  for (const auto& [ofAnother, ofOurs, query, rows] : cases) {
    SCOPED_TRACE(ofOurs);
    Store ours;
    ours.execute("CREATE TABLE t (a INTEGER)");
    ours.execute("CREATE TABLE u (a INTEGER)");
    ours.execute("INSERT INTO t VALUES (1)");

    // Links and not copies: each stays with the old file when another is put under its name in the
    // folder.
    const platform::TemporaryFolder links;
    for (const auto& file : std::filesystem::directory_iterator(ours.folder.path()))
      if (file.is_regular_file())
        std::filesystem::create_hard_link(file, links.pathOf(file.path().filename().native()));
    support::Engine engine;
    support::Connection(engine, {.folder = ours.folder.path()}).execute(ofAnother);

    // Set only now, since the other engine is in the same process and would have been given the
    // old files as well.
    memory = links.path();
    lookedUp.clear();
    ours.execute(ofOurs);
    // The result is read without the remembered files, so it is what the folder really has.
    memory.clear();
    EXPECT_EQ(ours.rows(query), rows);
  }
}

// The row is 3, 2, 1 in the order c, b, a. By the old definition a would be 3, and c wouldn't
// exist. Both kinds of server are tried, because on FUSE a forced question by name doesn't refresh
// what is known.
TEST(StoreOfSeveralMachines, ATableThatAnotherHasMadeAnewHasItsNewColumnsAtOnce) {
  for (const long kind : {long{NFS_SUPER_MAGIC}, long{FUSE_SUPER_MAGIC}}) {
    for (const auto& [query, row] :
         {std::pair("SELECT a, b FROM t", "1|2"), std::pair("SELECT c FROM t", "3")}) {
      SCOPED_TRACE(query);
      Store ours;
      ours.execute("CREATE TABLE t (a INTEGER, b INTEGER)");
      // There is no such folder. As `memory` isn't empty the files count as a server's, yet openat
      // finds no old one to give out.
      memory = "/nothing";
      kindOfServer = kind;
      ahead = 1000;  // else nothing is remembered of a file that has just changed
      EXPECT_THAT(ours.rows("SELECT a, b FROM t"), IsEmpty());
      std::map<std::string, struct stat> before;
      for (const std::string& name : platform::listFolder(ours.folder.path()))
        before[name] = platform::FileStatus::of(ours.folder.pathOf(name));
      memory.clear();
      {
        support::Engine engine;
        support::Connection another(engine, {.folder = ours.folder.path()});
        another.execute("DROP TABLE t");
        another.execute("CREATE TABLE t (c INTEGER, b INTEGER, a INTEGER)");
        another.execute("INSERT INTO t VALUES (3, 2, 1)");
      }
      memory = "/nothing";
      // Put in after the other has finished, so that only our engine is deceived about the files.
      states = before;
      EXPECT_THAT(ours.rows(query), ElementsAre(row));
      states.clear();
      memory.clear();
      kindOfServer = NFS_SUPER_MAGIC;
      ahead = 0;
    }
  }
}

TEST(StoreOfSeveralMachines, AFileThatIsReplacedWhileItIsBeingOpenedIsOpenedAnew) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  memory = "/nothing";
  db.execute("INSERT INTO t VALUES (1)");
  // Three attempts in a row meet a file that has been deleted on the server. The zero below shows
  // that the reader went through all of them before it got its row.
  deletionsLeft = 3;
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1"));
  EXPECT_EQ(deletionsLeft, 0);
  memory.clear();
}

// A reader's lock doesn't keep other machines out.
TEST(StoreOfSeveralMachines, ATableThatIsMadeAnewJustBeforeItIsOpenedIsReadByItsNewColumns) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER, b INTEGER)");
  memory = "/nothing";
  // Comes between reading the definition and opening the file. By the old order of columns the row
  // 2, 1 would be read as "2|1".
  beforeOpen = [&] {
    loseLocks();
    // The other engine works as if on the server itself. Afterwards the interrupted reader is a
    // client again.
    memory.clear();
    std::thread([&] {
      support::Engine engine;
      support::Connection another(engine, {.folder = db.folder.path()});
      another.execute("DROP TABLE t");
      another.execute("CREATE TABLE t (b INTEGER, a INTEGER)");
      another.execute("INSERT INTO t VALUES (2, 1)");
    }).join();
    memory = "/nothing";
  };
  EXPECT_THAT(db.rows("SELECT a, b FROM t"), ElementsAre("1|2"));
  memory.clear();
}

TEST(StoreOfSeveralMachines, AnOpenFileIsNotLostBySmbWhenItIsReplaced) {
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("survey.sav", "old");
  const platform::File old = platform::File::open(path, O_RDWR);
  memory = "/nothing";
  kindOfServer = SMB2_SUPER_MAGIC;
  platform::Successor successor(old.descriptor(), path);
  successor.file().write("new");
  successor.prepare();
  // The first renaming goes through and the second fails, so the takeover stops halfway. The old
  // content must then be back under its name, even though each link is said to exist already.
  renamingsLeft = 1;
  isMistaken = true;
  EXPECT_THROW(successor.takeOver(), std::system_error);
  isMistaken = false;
  EXPECT_EQ(platform::tryReadFile(path), "old");
  // The system still knows it by the name that another machine has taken away.
  const std::string spare = platform::spareNameOf(path);
  std::filesystem::create_hard_link(path, spare);
  EXPECT_NO_THROW(successor.takeOver());
  // By the system call, because the unlink above leaves names that end in .before in place on SMB.
  syscall(SYS_unlink, spare.c_str());
  EXPECT_EQ(platform::tryReadFile(path), "new");
  EXPECT_NO_THROW(platform::replaceFile(path, "newer"));
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  // No step renamed onto a name that was taken, which would have cost the open file on such a
  // server.
  EXPECT_EQ(deletedOnceClosed, "");
  EXPECT_EQ(platform::tryReadFile(path), "newer");
}

TEST(StoreOfSeveralMachines, ATableThatAnotherHasReplacedIsFoundOnSmbThoughTheOldOneIsOpen) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  const platform::TemporaryFolder open;
  // This is what openat gives out for t.csv unless the caller gets round what the system
  // remembers. The query has to return the 1 of the real table.
  open.write("t.csv", "0\n");
  memory = open.path();
  lookedUp.clear();
  kindOfServer = SMB2_SUPER_MAGIC;
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1"));
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
}

TEST(StoreOfSeveralMachines, WhoLooksForAFileThatIsBeingReplacedDoesNotPutTheOldOneBack) {
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("survey.sav", "old");
  memory = "/nothing";
  kindOfServer = SMB2_SUPER_MAGIC;
  std::thread reader;
  beforeRename = [&] {  // to the spare name
    // Set from within the first hook, so it runs at the second renaming, when the old file has
    // left its name and the new one hasn't got it yet.
    beforeRename = [&] {
      reader = std::thread([&] { platform::lookUpAnew(path); });
      // Gives the reader up to 50 milliseconds to do the wrong thing. If it put the old file back,
      // the renaming would meet a taken name and fail.
      for (int looks = 0; looks < 50 && !platform::pathExists(path); ++looks) usleep(1000);
    };
  };
  EXPECT_NO_THROW(platform::replaceFile(path, "new"));
  reader.join();
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  EXPECT_EQ(deletedOnceClosed, "");
  EXPECT_EQ(platform::tryReadFile(path), "new");
}

// A kill at the wrong moment leaves it without its own name.
TEST(StoreOfSeveralMachines, AFileThatWasBeingReplacedIsFoundAgain) {
  const auto isFound = [](const char* name, const char* place) {
    Store db;
    db.execute("CREATE TABLE t (a INTEGER)");
    db.execute("INSERT INTO t VALUES (1)");
    const std::string path = db.folder.pathOf(name);
    // Together with the draft below, this is the state between the two renamings: the table exists
    // under its spare name only.
    std::filesystem::rename(path, platform::spareNameOf(path));
    db.folder.write(platform::kDraftName, "");
    memory = place;
    lookedUp.clear();
    support::Engine engine;
    EXPECT_THAT(support::Connection(engine, {.folder = db.folder.path()}).rows("SELECT * FROM t"),
                ElementsAre("1"))
        << name << place;
    memory.clear();
  };
  for (const char* name : {"t.csv", "lf_tables.csv"}) {
    isFound(name, "/nothing");
    isFound(name, "");  // by the server's own programs
  }

  // Nor does the next writer lose it who fails.
  const platform::TemporaryFolder folder;
  const std::string path = folder.pathOf("settings");
  platform::writeFile(platform::spareNameOf(path), "old");
  memory = "/nothing";
  // The writer can't put its new file in place. That the old content is found under its own name
  // afterwards shows that it was brought back before, and not by rename.
  canRename = false;
  EXPECT_THROW(platform::replaceFile(path, "new"), std::system_error);
  canRename = true;
  memory.clear();
  EXPECT_EQ(platform::tryReadFile(path), "old");

  // Without links a mere reader could put the old file over one that has just got the name.
  std::filesystem::rename(path, platform::spareNameOf(path));
  folder.write(platform::kDraftName, "");
  hasLinks = false;
  // The plain call has to leave the name empty here. With the second argument set to true the old
  // file is brought back even without links.
  platform::lookUpAnew(path);
  EXPECT_FALSE(platform::pathExists(path));
  platform::lookUpAnew(path, true);
  EXPECT_EQ(platform::tryReadFile(path), "old");
  hasLinks = true;
}

// Two machines and the server's own programs take turns, all played by one process. Each may go on
// after itself, but another must wait until .change hasn't been touched for a while. Four inserts
// get through, hence the four rows.
TEST(StoreOfSeveralMachines, WithoutLocksBetweenThemOnlyOneMayChangeTheTables) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  support::Statement insert(db, "INSERT INTO t VALUES (1)");
  // Limits the wait for the lock, so that a refused insert ends soon with an error.
  insert.check(db.engine().api().LFDS_set_stmt_info(insert.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                    nullptr, 0, 3));
  const platform::TemporaryFolder one, two;
  one.write("boot_id", "one");
  two.write("boot_id", "two");
  lookedUp.clear();
  // Whoever opens a file called boot_id now gets the one in this folder. Changing the folder makes
  // the same process look like another machine.
  memory = one.path();
  ahead = 1000;  // of the server's clock
  kindOfServer = FUSE_SUPER_MAGIC;
  const auto isRefused = HasSubstr("while the machine " + platform::hostName() + " held the lock");
  insert.execute();
  insert.execute();
  memory = two.path();
  EXPECT_THAT([&] { insert.execute(); }, testing::ThrowsMessage<support::EngineError>(isRefused));
  // After a rest, as when people move to another machine.
  const auto rest = [&] {
    // Makes .change 100 seconds older, instead of having the test wait that long.
    const timespec times[] = {{time(nullptr) - 100, 0}, {time(nullptr) - 100, 0}};
    utimensat(AT_FDCWD, db.folder.pathOf(".change").c_str(), times, 0);
  };
  rest();
  insert.execute();
  memory = one.path();
  EXPECT_THAT([&] { insert.execute(); }, testing::ThrowsMessage<support::EngineError>(isRefused));
  // The server's own programs, for whom the folder is on a disk.
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  ahead = 0;
  EXPECT_THAT([&] { insert.execute(); }, testing::ThrowsMessage<support::EngineError>(isRefused));
  rest();
  insert.execute();
  EXPECT_EQ(db.rows("SELECT a FROM t").size(), 4);
  // Which may still be at work, by locks that nobody else can see.
  memory = one.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  EXPECT_THAT([&] { insert.execute(); }, testing::ThrowsMessage<support::EngineError>(isRefused));
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
}

// SMB shuts to them what the server's own programs lock. Those of an earlier version lock it all.
TEST(StoreOfSeveralMachines, ClientsCanReadWhoChangesTheTablesWhileTheServerDoes) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  struct flock ofClient {
  }, ofEarlierVersion{};
  // Both ask for a write lock. The first covers the bytes 0 to 4095, the second has length zero
  // and so reaches to the end of the file.
  ofClient.l_type = ofEarlierVersion.l_type = F_WRLCK;
  ofClient.l_len = 4096;
  afterWrite = [&] {
    // Opened anew, since OFD locks belong to the open file. Through a descriptor of its own even
    // this process meets the engine's lock as a stranger would.
    const auto note = platform::File::open(db.folder.pathOf(".change"), O_RDWR);
    for (struct flock* lock : {&ofClient, &ofEarlierVersion})
      EXPECT_EQ(fcntl(note.descriptor(), F_OFD_GETLK, lock), 0);
  };
  db.execute("INSERT INTO t VALUES (1)");
  afterWrite = nullptr;
  // F_OFD_GETLK sets F_UNLCK if the lock could be had, and else describes the one in its way. So
  // the first 4096 bytes are free, while a lock of the whole file would meet the server's.
  EXPECT_EQ(ofClient.l_type, F_UNLCK);
  EXPECT_EQ(ofEarlierVersion.l_type, F_WRLCK);
}

// Such a lock may reach nobody there, and keeps even its owner from reading the file anew.
TEST(StoreOfSeveralMachines, OverSmbAChangeNeedsNoRecordLockToKeepTheServerOut) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  const platform::TemporaryFolder client;
  client.write("boot_id", "client");
  lookedUp.clear();
  memory = client.path();
  kindOfServer = SMB2_SUPER_MAGIC;
  // Starts as true, so that the test fails if the hook is never reached.
  bool isLocked = true;
  beforeWrite = [&] {
    isLocked = platform::isRecordLocked(
        platform::File::open(db.folder.pathOf(".change"), O_RDONLY).descriptor());
  };
  db.execute("INSERT INTO t VALUES (1)");
  EXPECT_FALSE(isLocked);
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  // The statement comes from the server's side now. It is still kept out, though there was no
  // record lock in the client's change.
  support::Statement insert(db, "INSERT INTO t VALUES (2)");
  insert.check(db.engine().api().LFDS_set_stmt_info(insert.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                    nullptr, 0, 1));
  EXPECT_THAT([&] { insert.execute(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("held the lock")));
}

// The system remembers how long a file was, also after that is opened.
TEST(StoreOfSeveralMachines, AFileThatAnotherHasMadeLongerIsReadToItsEnd) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("CREATE VIEW v AS SELECT a FROM t");
  const platform::TemporaryFolder client;
  memory = client.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  EXPECT_THAT(db.rows("SELECT a FROM v"), IsEmpty());
  // Written past the engine, as if by a machine called laptop. openat makes the file look empty at
  // first, so the name can get into the message only if the true size was asked for.
  db.folder.write(".change", "laptop 1 1 \n");
  support::Statement insert(db, "INSERT INTO t VALUES (1)");
  insert.check(db.engine().api().LFDS_set_stmt_info(insert.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                    nullptr, 0, 1));
  EXPECT_THAT([&] { insert.execute(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("machine laptop held")));
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
}

// What it was just sending arrives when the server's own programs have long changed the table.
TEST(StoreOfSeveralMachines, WithoutLocksBetweenThemAMachineThatWakesUpUndoesNothing) {
  const platform::TemporaryFolder client;
  client.write("boot_id", "client");
  // An insert is stopped before it writes records that don't count yet, an update before a
  // renaming. These are the last moments at which the old machine could still do damage.
  for (const auto& [sql, moment] : {std::pair("INSERT INTO t VALUES (9)", &beforeWrite),
                                    std::pair("UPDATE t SET a = 9", &beforeRename)}) {
    SCOPED_TRACE(sql);
    Store db;
    db.execute("CREATE TABLE t (a INTEGER)");
    db.execute("INSERT INTO t VALUES (1)");
    memory = client.path();
    kindOfServer = FUSE_SUPER_MAGIC;
    *moment = [&] {
      loseLocks();
      // The order matters: the locks go, the time passes and .change looks abandoned. Only then
      // can the program on the server insert its row without waiting.
      asleep += 1000;
      memory.clear();
      const timespec then{time(nullptr) - 1000, 0}, times[] = {then, then};
      utimensat(AT_FDCWD, db.folder.pathOf(".change").c_str(), times, 0);
      std::thread([&] {
        support::Engine engine;
        support::Connection(engine, {.folder = db.folder.path()})
            .execute("INSERT INTO t VALUES (2)");
      }).join();
      // Back to the client's view, in which the interrupted statement goes on.
      memory = client.path();
    };
    EXPECT_THAT(db.refusal(sql), HasSubstr("Error writing"));
    memory.clear();
    kindOfServer = NFS_SUPER_MAGIC;
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "2"));
  }
}

// Over a slow connection.
TEST(StoreOfSeveralMachines, WithoutLocksBetweenThemALongChangeIsNotTakenForAnAbandonedOne) {
  Store db;
  db.execute("CREATE TABLE t (a VARCHAR(200))");
  std::string rows;
  while (rows.size() < 2 << 20) rows += "!\"" + std::string(200, 'x') + "\"\n";
  db.folder.write("t.csv", rows);
  const platform::TemporaryFolder client;
  memory = client.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  db.execute("CREATE TABLE few (a INTEGER)");
  db.execute("INSERT INTO few VALUES (0)");
  // The long reading is done in a subquery, in the source of an insert and in the changed table
  // itself. Each has to give signs of life meanwhile.
  for (const char* change : {"UPDATE few SET a = (SELECT COUNT(*) FROM t)",
                             "INSERT INTO few SELECT COUNT(*) FROM t", "UPDATE t SET a = 'y'"}) {
    SCOPED_TRACE(change);
    // Every long read takes one second from here. The table has over 2 MB, so a change lasts more
    // than 10 seconds by this clock.
    timeOfLongRead = 1;
    const time_t start = asleep;
    time_t last = start, longest = 0;
    // Keeps the longest time between two writes or syncs. `last` is replaced by the present time
    // in the same step.
    afterWrite = [&] { longest = std::max(longest, asleep - std::exchange(last, asleep)); };
    db.execute(change);
    afterWrite = nullptr;
    timeOfLongRead = 0;
    EXPECT_GT(asleep.load(), start + 10);
    EXPECT_LT(longest, 10);  // seconds that others wait
  }
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
}

// Such as sshfs makes a new one of, while the old one is still delivered.
TEST(StoreOfSeveralMachines, WhatALostConnectionStillCarriesChangesNoTable) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  const platform::TemporaryFolder client;
  memory = client.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  db.execute("INSERT INTO t VALUES (1)");
  // Opened before the failed insert and kept, this stands for the old connection. `end` is where
  // the next record would start if it were added to the same file.
  const auto old = platform::File::open(db.folder.pathOf("t.csv"), O_WRONLY);
  const uint64_t end = old.size();
  // The line with # still gets there, and the next write finds the disk full.
  beforeWrite = [] { isFull = true; };
  EXPECT_NE(db.refusal("INSERT INTO t VALUES (2)"), "");
  isFull = false;
  db.execute("INSERT INTO t VALUES (3)");
  // Arrives after the third insert. Had that put its row at the same place of the same file,
  // `!"3"` would now read `#"2"`, a record that doesn't count, and the 3 would be lost.
  EXPECT_EQ(pwrite(old.descriptor(), "#\"2\"", 4, end), 4);
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "3"));
}

// The server may have renamed it without our hearing of it, or may do so later.
TEST(StoreOfSeveralMachines, NoTableIsLostWithTheConnectionThatWasReplacingIt) {
  const platform::TemporaryFolder client;
  const auto fail = [&](Store& db, auto loss) {
    db.execute("CREATE TABLE t (a INTEGER)");
    db.execute("INSERT INTO t VALUES (1)");
    memory = client.path();
    kindOfServer = FUSE_SUPER_MAGIC;
    // Set after the table has been made and filled, so that it hits the UPDATE.
    lostRename = loss;
    EXPECT_THAT(db.refusal("UPDATE t SET a = 9"), HasSubstr("Error writing"));
    memory.clear();
    kindOfServer = NFS_SUPER_MAGIC;
    isMistaken = false;
    const timespec then{time(nullptr) - 1000, 0}, times[] = {then, then};
    // Lets the programs on the server take over at once, instead of waiting for the machine that
    // failed.
    utimensat(AT_FDCWD, db.folder.pathOf(".change").c_str(), times, 0);
  };
  const auto reallyRename = [](const std::string& old, const std::string& path) {
    EXPECT_EQ(syscall(SYS_rename, old.c_str(), path.c_str()), 0);
  };
  {
    Store db;
    fail(db, [&](const std::string& old, const std::string& path) {
      reallyRename(old, path);
      // From here each link is reported as existing already, so the failed machine can't put the
      // name back that way.
      isMistaken = true;
    });
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1"));
    db.execute("UPDATE t SET a = a + 1");
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("2"));
  }
  Store db;
  std::function<void()> rest;
  // Here nothing is renamed at first. `rest` keeps the request, with its own copy of the path
  // because it runs after this function has returned.
  fail(db, [&](const std::string&, const std::string&) {
    const std::string table = db.folder.pathOf("t.csv");
    rest = [=] { reallyRename(table, platform::spareNameOf(table)); };
  });
  db.execute("INSERT INTO t VALUES (2)");
  // The late request takes the table away from its name in the middle of the next UPDATE. That
  // must still find both rows and leave t.csv in its place: 1 and 2 become 2 and 3.
  beforeSync = rest;
  db.execute("UPDATE t SET a = a + 1");
  EXPECT_TRUE(db.has("t.csv"));
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("2", "3"));
}

// The rows of its definition had got there, but not the answer.
TEST(StoreOfSeveralMachines, ATableThatWasNotMadeCanBeMadeAgain) {
  const platform::TemporaryFolder client;
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  memory = client.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  db.execute("INSERT INTO t VALUES (1)");
  for (const time_t pause : {0, 20}) {
    // The first record with # passes and puts in the second hook. At the next one the connection
    // is lost: on FUSE the bytes still arrive, but the sync after them fails.
    beforeWrite = [=] {
      beforeWrite = [=] {
        asleep += pause;
        for (const std::string& name : platform::listFolder("/proc/self/fd"))
          if (const int file = std::stoi(name); fcntl(file, F_GETFD) >= 0) lostFiles.insert(file);
      };
    };
    const std::string refusal = db.refusal("CREATE TABLE u (a INTEGER)");
    // Without a pause the failed statement can still take its rows back for certain. After 20
    // seconds others may have gone on, so the message has to leave it open.
    EXPECT_NE(refusal, "");
    // Another machine may have gone on with it.
    EXPECT_EQ(refusal.find("may be stored") != refusal.npos, pause > 0) << refusal;
    lostFiles.clear();
  }
  db.execute("CREATE TABLE u (a INTEGER)");
  EXPECT_THAT(db.rows("SELECT a FROM u"), IsEmpty());
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
}

// The clock of a virtual machine doesn't tell that it was stopped.
TEST(StoreOfSeveralMachines, AMachineThatWasStoppedInAnInsertTakesNoRowsOfOthersBack) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("CREATE TABLE many (a INTEGER)");
  std::string rows;
  for (int i = 0; i < 10'000; ++i) rows += "!\"1\"\n";
  platform::writeFile(db.folder.pathOf("many.csv"), rows);
  db.execute("INSERT INTO t VALUES (1)");
  memory = "/nothing";
  // Runs just before our first record with #. The other adds its 2, and then this very write is
  // refused, as NFS does once the lock is lost.
  beforeWrite = [&] { stopWhileAnotherRuns(db, {"INSERT INTO t VALUES (2)"}); };
  EXPECT_NE(db.refusal("INSERT INTO t SELECT a FROM many"), "");
  lostFiles.clear();
  memory.clear();
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "2"));
}

TEST(StoreOfSeveralMachines, AMachineThatWasStoppedDeletesNoFileOfATableThatAnotherHasMade) {
  for (const bool drops : {true, false}) {
    SCOPED_TRACE(drops ? "DROP" : "CREATE");
    Store db;
    db.execute(drops ? "CREATE TABLE t (a INTEGER)" : "CREATE TABLE u (a INTEGER)");
    memory = "/nothing";
    const auto stop = [&] {
      stopWhileAnotherRuns(db, {"CREATE TABLE t (a INTEGER)", "INSERT INTO t VALUES (2)"});
    };
    // Once the table is no longer listed, or has its file.
    beforeSync = drops ? std::function<void()>([&] { beforeSync = stop; }) : stop;
    // The DROP has done its work by then and succeeds. The CREATE has to be refused, as the table
    // is now the other's.
    EXPECT_EQ(db.refusal(drops ? "DROP TABLE t" : "CREATE TABLE t (a INTEGER)") == "", drops);
    // Shows that the statement came as far as the sync at which it was to be stopped.
    EXPECT_FALSE(beforeSync);
    lostFiles.clear();
    memory.clear();
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("2"));
  }
}

// All writes succeed and only the closing fails, so it isn't enough to check the writes.
// Afterwards the file must be the same to the byte, with nothing left of the failed insert.
TEST(StoreOfSeveralMachines, AWriteThatTheServerRefusesLateChangesNothing) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  for (const char* sql : {"INSERT INTO t VALUES (2)", "INSERT INTO t SELECT a FROM t"}) {
    isFullOnceClosed = true;
    memory = "/nothing";
    const std::string refusal = db.refusal(sql);
    memory.clear();
    isFullOnceClosed = false;
    EXPECT_THAT(refusal, HasSubstr("The disk is full")) << sql;
    EXPECT_EQ(db.read("t.csv"), "!\"1\"\n");
  }
  db.execute("INSERT INTO t VALUES (2)");
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "2"));
}

// Else some of its rows would stay when the machine is switched off.
TEST(StoreOfSeveralMachines, AServerHasTheLastLineOfALongInsertBeforeItsRows) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  std::string rows;
  for (int i = 0; i < 10'000; ++i) rows += "!\"1\"\n";
  db.folder.write("t.csv", rows);
  // Earlier writes may have been counted, since pwrite counts on disks as well.
  writesWithoutLastLine = 0;
  memory = "/nothing";
  // Copies 10,000 rows of 5 bytes, which are written after the "#open" line. The engine has to
  // close a descriptor in between, or the counter goes up.
  db.execute("INSERT INTO t SELECT a FROM t");
  memory.clear();
  EXPECT_EQ(writesWithoutLastLine, 0);
}

// A kill could come between.
TEST(StoreOfSeveralMachines, ATableThatWasNotMadeLosesItsFileLast) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  bool hadFile = false;
  // The next sync fails, and with it the CREATE. What follows is the way back.
  syncsLeft = 0;
  // Looks at the moment of the first cut. If the file went before the definition was cut away, a
  // kill in between would leave a listed table without a file.
  beforeCut = [&] { hadFile = db.has("u.csv"); };
  EXPECT_NE(db.refusal("CREATE TABLE u (a INTEGER)"), "");
  syncsLeft = INT_MAX;
  EXPECT_TRUE(hadFile);
  EXPECT_FALSE(db.has("u.csv"));
}

TEST(StoreOfSeveralMachines, WhatIsDroppedIsReportedSoThoughTheConnectionIsLostThen) {
  const platform::TemporaryFolder client;
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("CREATE VIEW v AS SELECT a FROM t");
  memory = client.path();
  kindOfServer = FUSE_SUPER_MAGIC;
  for (const char* sql : {"DROP VIEW v", "DROP TABLE t"}) {
    // Takes .change away while the statement is at its renaming. What was dropped can't be undone
    // then, so an error would mislead the caller.
    beforeRename = [&] { unlink(db.folder.pathOf(".change").c_str()); };
    EXPECT_EQ(db.refusal(sql), "") << sql;
  }
  memory.clear();
  kindOfServer = NFS_SUPER_MAGIC;
  EXPECT_THAT(db.rows("SELECT TABLE_NAME FROM LF_TABLES WHERE TABLE_OWNER = 'LFUSER'"), IsEmpty());
}

// A large one takes longer than machines wait for a quiet one.
TEST(StoreOfSeveralMachines, WithoutLocksBetweenThemNobodyAddsToAFileThatIsCopiedForATakeover) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  // The change of a machine that never came back, with the table it was working on. Being 1000
  // seconds old, it may be taken over.
  db.folder.write(".change", "gone 1 1 t.csv\n");
  const timespec then{time(nullptr) - 1000, 0}, times[] = {then, then};
  utimensat(AT_FDCWD, db.folder.pathOf(".change").c_str(), times, 0);
  const platform::TemporaryFolder client;
  client.write("boot_id", "client");
  std::string refusal;
  // The copy is finished but not yet in place. A row that a client added to the old file now would
  // be gone after the renaming, so it has to be kept out.
  beforeRename = [&] {
    // The client would have no knowledge of these locks, so it may be stopped by .change alone.
    loseLocks();
    memory = client.path();
    kindOfServer = FUSE_SUPER_MAGIC;
    std::thread([&] {
      support::Engine engine;
      support::Connection connection(engine, {.folder = db.folder.path()});
      support::Statement insert(connection, "INSERT INTO t VALUES (2)");
      insert.check(engine.api().LFDS_set_stmt_info(insert.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT,
                                                   nullptr, 0, 1));
      try {
        insert.execute();
      } catch (const support::EngineError& error) {
        // Kept for the test's own thread, which reads it after the join. An exception that left
        // the thread would end the program.
        refusal = error.what();
      }
    }).join();
    memory.clear();
    kindOfServer = NFS_SUPER_MAGIC;
  };
  db.execute("INSERT INTO t VALUES (3)");
  EXPECT_THAT(refusal, HasSubstr("held the lock"));
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "3"));
}

// They are many, and their last line says "done" when the copy has passed it.
TEST(StoreOfSeveralMachines, RecordsThatComeInWhileTheirFileIsCopiedAreThereOrNot) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  const std::string first = "!\"1\"\n";
  std::string late;
  while (late.size() < 1 << 20) late += "!\"2\"\n";
  char last[100];
  // Says that the records lie from byte 5 to the end of `late`. The numbers are filled up to 20
  // digits, enough for the largest of 64 bits, so the length of the line doesn't depend on them.
  std::snprintf(last, sizeof last, "#open from %020zu to %020zu\n", first.size(),
                first.size() + late.size());
  // The place of the late rows is full of zeros, as if their line had reached the server before
  // them.
  db.folder.write("t.csv", first + std::string(late.size(), '\0') + last);
  db.folder.write(".change", "gone 1 1 t.csv\n");
  const timespec then{time(nullptr) - 1000, 0}, times[] = {then, then};
  utimensat(AT_FDCWD, db.folder.pathOf(".change").c_str(), times, 0);
  // Opened before the insert, so it stays with the old file if that is replaced. It is shared
  // because std::function needs something it can copy.
  beforeSync = [&, sleeper = std::make_shared<platform::File>(
                       platform::File::open(db.folder.pathOf("t.csv"), O_WRONLY))] {
    // Has 5 characters like "#open", and lands right on them because it follows the last late row.
    // With this one write all those rows would count.
    late += "#done";
    EXPECT_EQ(pwrite(sleeper->descriptor(), late.data(), late.size(), first.size()), late.size());
  };
  db.execute("INSERT INTO t VALUES (3)");
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "3"));
}

// The server has given the lock to another machine meanwhile, which has added a row.
TEST(StoreOfSeveralMachines, AMachineThatHasSleptChangesNothing) {
  const struct {
    const char* sql;
    int writes;  // before it sleeps
    bool fillsDisk;
    const char* refusal;
  } cases[] = {{"UPDATE t SET a = '3'", 1, false, "Try again"},
               {"DELETE FROM t", 1, false, "Try again"},
               {"INSERT INTO t SELECT a FROM many", 2, false, "Try again"},
               {"INSERT INTO t SELECT a FROM many", 1, true, "disk is full"}};
  for (const auto& [sql, writes, fillsDisk, refusal] : cases) {
    SCOPED_TRACE(sql);
    Store db;
    db.execute("CREATE TABLE t (a VARCHAR(200))");
    db.execute("CREATE TABLE many (a VARCHAR(200))");
    db.execute("INSERT INTO t VALUES ('1')");
    std::string rows;
    for (int row = 0; row < 1000; ++row) rows += "!\"" + std::string(200, 'x') + "\"\n";
    platform::writeFile(db.folder.pathOf("many.csv"), rows);
    memory = "/nothing";
    afterWrite = [&, left = writes, fillsDisk = fillsDisk]() mutable {
      // Only the call that brings the counter to zero goes on. Later ones, also those from within
      // the hook, find it below zero and return.
      if (--left != 0) return;
      asleep += 1000;
      // With the disk full as well, the failed write is reported and not the lost lock.
      isFull = fillsDisk;
      // Overwrites the table in its place, as the other machine would have left it: the old row
      // and a new one.
      platform::writeFile(db.folder.pathOf("t.csv"), "!\"1\"\n!\"2\"\n");
    };
    EXPECT_THAT(db.refusal(sql), HasSubstr(refusal));
    afterWrite = nullptr;
    isFull = false;
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "2"));
    // Shows that the refused statement has left neither a lock nor a half-written record that
    // would hinder the next one.
    db.execute("INSERT INTO t VALUES ('3')");
    EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1", "2", "3"));
    memory.clear();
  }
}

// As when the server can't be reached just then, and comes back before the machine hears of it.
TEST(StoreOfSeveralMachines, AMachineThatLosesItsLockInTheLastStepChangesNothing) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  memory = "/nothing";
  for (const char* ofAnother : {"INSERT INTO t VALUES (2)", "UPDATE t SET a = a + 1"}) {
    // No clock tells of this loss, so the engine must notice it by other means. The other's
    // changes add up: 1 becomes 1 and 2, then 2 and 3, and the 9 never appears.
    beforeRename = [&] {
      loseLocks();
      std::thread([&] {
        support::Engine engine;
        support::Connection(engine, {.folder = db.folder.path()}).execute(ofAnother);
      }).join();
    };
    EXPECT_THAT(db.refusal("UPDATE t SET a = 9"), HasSubstr("Error writing"));
  }
  memory.clear();
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("2", "3"));
}

TEST(StoreOfSeveralMachines, NobodyChangesTablesWithoutALock) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  memory = "/nothing";
  // The lock has to work without links too, which some servers don't offer.
  hasLinks = false;
  db.execute("INSERT INTO t VALUES (1)");
  hasLinks = true;
  EXPECT_TRUE(db.has(".change"));
  // Only root can take on another user, and root itself isn't held up by file permissions.
  if (geteuid() == 0) {
    // Everyone may write the tables and only the owner .change, so the lock is the only thing that
    // this user can't get.
    for (const std::string& name : platform::listFolder(db.folder.path()))
      chmod(db.folder.pathOf(name).c_str(), name == ".change" ? 0600 : 0666);
    chmod(db.folder.path().c_str(), 0755);
    ASSERT_EQ(seteuid(4711), 0);
    const std::string refusal = db.refusal("INSERT INTO t VALUES (2)");
    // Root's rights come back before the message is checked, since the rest of the tests and the
    // cleaning up need them.
    ASSERT_EQ(seteuid(0), 0);
    EXPECT_THAT(refusal, testing::AllOf(HasSubstr(".change"), HasSubstr("Permission denied")));
  }
  memory.clear();
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("1"));
}

}  // namespace
// Somebody on this machine can come between as well.
TEST(StoreStrangers, NobodyDropsAFileOfHisOwnByALinkThatIsLaidMeanwhile) {
  const platform::TemporaryFolder home;
  const std::string budget = home.write("budget.csv", "!\"1\"\n");
  Store db;
  db.execute("CREATE TABLE HR.budget (a INTEGER)");
  const std::string place = db.folder.pathOf("hr");
  // The link can be laid only where nothing else has the name.
  std::filesystem::remove_all(place);
  // From now on the path of the table's file leads to the stranger's budget.csv. A DROP that
  // simply followed the path would delete that one.
  beforeRename = [&] { std::filesystem::create_symlink(home.path(), place); };
  db.execute("DROP TABLE HR.budget");
  EXPECT_TRUE(std::filesystem::is_symlink(place));
  EXPECT_TRUE(platform::pathExists(budget));
}

}  // namespace store
