// Typed names, local and in a repository. What is settled once is tested in a process of its own.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "backend/stashroom/testing/repository_service.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "stashroom/stashroom.h"
#include "tests/support/own_process.h"

namespace {

using support::inOwnProcess;

// Checks the expansion and validation of names and the repository entries through their C
// interface. The helpers hand typed text over with its length and give back strings, so that a
// case fits on one line. This buffer is shared by all of them: a test may read the path after a
// helper has returned, and the next call overwrites it. It holds 260 characters and the NUL. The
// repository tests run the same set of expectations without the service's library and with it
// loaded but not connected.
char path[261];

std::string expand(const std::string& typed) {
  const int result = ExpandFileSpecification(typed.data(), path, typed.size());
  // Ties the two signs of failure together: the result is 0 exactly when a path was written.
  EXPECT_EQ(result, *path ? 0 : 1);
  return path;
}

// The flags that are set: Exists, Usable, Read-only, Not accessible, In use.
std::string fileFlags(const std::string& typed, bool forWriting = false) {
  int flags[5];
  EXPECT_EQ(ValidateFileSpecificationEx(typed.data(), typed.size(), forWriting, path, &flags[0],
                                        &flags[1], &flags[2], &flags[3], &flags[4]),
            0);
  std::string letters;
  // The flag serves as the repeat count, so 1 adds the letter and 0 adds nothing.
  for (int i = 0; i < 5; ++i) letters.append(flags[i], "EURNI"[i]);
  return letters;
}

// Folder, Not writable.
std::string folderFlags(const std::string& typed, bool stripLast = false) {
  int isFolder, notWritable;
  ValidateDirSpecification(typed.data(), typed.size(), path, stripLast, &isFolder, &notWritable);
  // Here too the flags are counts: both set give "FN", none gives an empty string.
  return std::string(isFolder, 'F').append(notWritable, 'N');
}

TEST(FileSpecifications, AreExpandedByTheirText) {
  inOwnProcess([] {
    setenv("DATA", "/srv/data", 1);
    ASSERT_EQ(SafeChdir("/usr"), 0);
    // Exactly 260 characters with the slash. One more is refused below, though a longer text that
    // shrinks to "/short" on expansion is accepted.
    const std::string longest = '/' + std::string(259, 'n');
    const std::pair<std::string, std::string> cases[] = {
        {std::string("  a b.sav \0 ", 12), "/usr/a b.sav"},
        {"   ", ""},
        {"%DATA%/x/../y//./", "/srv/data/y/"},
        {"/5%-%NO_SUCH%%DATA%%", "/5%-%NO_SUCH%/srv/data%"},
        {"../../..", "/"},
        {"c:\\x", "/usr/c:\\x"},
        {"dorvcr:/a/../b", "dorvcr:/a/../b"},
        {longest, longest},
        {longest + 'n', ""},
        {longest + "n/../short", "/short"},
        {std::string("/a\0b", 4), ""},
    };
    for (const auto& [typed, full] : cases) EXPECT_EQ(expand(typed), full) << typed;
    // A length of 6 leaves out the "!". "/srv/data" has 9 characters, so 9 leaves no room for the
    // NUL and 10 is just enough.
    EXPECT_EQ(ExpandEnvVars("%DATA%!", 6, path, 9), 1);
    EXPECT_EQ(ExpandEnvVars("%DATA%!", 6, path, 10), 0);
    EXPECT_STREQ(path, "/srv/data");
  });
}

TEST(FileSpecifications, RelativeOnesLieInTheDefaultFolder) {
  const platform::TemporaryFolder home;
  inOwnProcess([&] {
    ASSERT_EQ(SafeChdir("/usr"), 0);
    SetDefaultDirectory(0);
    // Moving away shows that the default was recorded as /usr by the call before and does not
    // follow the process.
    ASSERT_EQ(SafeChdir("/"), 0);
    // One character too many. The refusal must leave /usr in force, as the next line checks.
    EXPECT_EQ(SetDirectoryPath(std::string(261, 'x').c_str(), 261), 0);
    EXPECT_EQ(expand("a"), "/usr/a");
    // Only the first 4 characters count, which makes the folder /srv.
    EXPECT_EQ(SetDirectoryPath("/srv/more", 4), 1);
    EXPECT_EQ(expand("a"), "/srv/a");

    setenv("HOME", home.path().c_str(), 1);
    unsetenv("XDG_CONFIG_HOME");
    SetDefaultDirectory(1);
    // There is no settings file yet, so the home folder itself is the answer.
    EXPECT_EQ(expand("a"), home.pathOf("a"));
    home.write(".config/user-dirs.dirs", "# mine\nXDG_DOCUMENTS_DIR=\"$HOME/My Papers\"\n");
    // The file was written after the default was chosen and still counts, since the documents
    // folder is looked up at each expansion.
    EXPECT_EQ(expand("a"), home.pathOf("My Papers/a"));
    EXPECT_EQ(expand("/a"), "/a");
  });
}

TEST(FileSpecifications, ValidationTellsAndChangesNothing) {
  const platform::TemporaryFolder scratch;
  // Opened to everybody, as the child works in it after giving up root, whose permissions would
  // hide the effects tested here.
  chmod(scratch.path().c_str(), 0777);
  inOwnProcess([&] {
    const uid_t user = geteuid();
    support::giveUpRoot();
    // This file and the link below occupy the first two names that the probe for a writable folder
    // tries. The probe has to go on to a third, without writing to the file or making "planted"
    // through the link.
    const std::string probe = scratch.write("tmpaBcDdOrV0000", "somebody's");
    std::filesystem::create_symlink(scratch.pathOf("planted"), scratch.pathOf("tmpAbCdDoRv0001"));
    chmod(scratch.write("fixed", "").c_str(), 0444);
    chmod(scratch.write("secret", "").c_str(), 0200);
    mkfifo(scratch.pathOf("pipe").c_str(), 0600);
    mkdir(scratch.pathOf("closed").c_str(), 0555);
    const auto before = platform::listFolder(scratch.path());

    EXPECT_EQ(folderFlags(scratch.path()), "F");
    // The last name is stripped, so the question is about "closed", which exists but has no write
    // permission.
    EXPECT_EQ(folderFlags(scratch.pathOf("closed/new"), true), "FN");
    // A plain file is no folder, and is therefore reported as not writable either.
    EXPECT_EQ(folderFlags(probe), "N");
    EXPECT_EQ(folderFlags("/new", true), "FN");
    EXPECT_STREQ(path, "/");
    const std::pair<const char*, const char*> cases[] = {
        {"new", "U"},      {"closed/new", ""}, {"closed", ""},         {"fixed", "EUR"},
        {"secret", "EUN"}, {"pipe", "EU"},     {"tmpAbCdDoRv0001", ""}};
    for (const auto& [name, flags] : cases)
      EXPECT_EQ(fileFlags(scratch.pathOf(name)), flags) << name;

    platform::File held = platform::File::open(probe);
    // A shared lock lets other readers in, so only the check for writing adds the N; the exclusive
    // lock further down adds it for reading too.
    held.lock(platform::File::Lock::kShared);
    EXPECT_EQ(fileFlags(probe), "EUI");
    EXPECT_EQ(fileFlags(probe, true), "EUNI");
    held.lock(platform::File::Lock::kExclusive);
    EXPECT_EQ(fileFlags(probe), "EUNI");
    // The listing was taken before the checks, so a probe file left behind would show here.
    EXPECT_EQ(platform::listFolder(scratch.path()), before);
    EXPECT_EQ(platform::readFile(probe), "somebody's");
    ASSERT_EQ(seteuid(user), 0);
  });
}

// The length of the blank-padded names below, passed by address as these entries expect. Elsewhere
// it merely serves as a value that is not zero.
const int64_t kFive = 5;

void expectNoConnection() {
  // Starts at 7 so that the 0 expected later proves that the entries wrote it.
  int64_t status = 7;
  EXPECT_EQ(GetConnectedVLTInterface(), nullptr);
  EXPECT_EQ(CanonicalizeVltURI("DORVCR:/a", path, 100, path + 100, 100), 0);
  EXPECT_EQ(RemoveFromVltCache("a") + TestAndStoreToVlt("a", 3, 0), 0);
  EXPECT_EQ(VLTGETLASTERRORSTRINGCODE(), 0);
  EXPECT_EQ(VLTLOCKVLTFILE("a    ", &kFive, &status) + VLTUNLOCKVLTFILE("a    ", &kFive, &status),
            0);
  EXPECT_EQ(status, 0);
  VLTREMOVEFROMVLTCACHE("a    ", &kFive);
  // Without a connection the name comes back as typed.
  EXPECT_EQ(expand("DORVCR:/"), "DORVCR:/");
  EXPECT_EQ(folderFlags("DORVCR:/a"), "");
}

TEST(Repository, WithoutItsLibraryEveryEntrySaysSo) {
  inOwnProcess([] {
    expectNoConnection();
    int64_t flag = 7;
    EXPECT_EQ(GetFileFromURI("DORVCR:/a", path, 261), 2);
    EXPECT_EQ(LookupVltErrorFormat(3, path, 261), 0);
    EXPECT_EQ(VLTDEFERCONNECTIONSET(&kFive) + VLTDEFERCONNECTIONGET(&flag), 0);
    EXPECT_EQ(flag, 0);
    EXPECT_EQ(fileFlags("DORVCR:/a"), "");
    // By now the search has failed once. Loading the library afterwards must not change the
    // answer, which is settled for the life of the process.
    ASSERT_TRUE(dlopen(TEST_REPOSITORY, RTLD_NOW));
    EXPECT_EQ(GetVLTInterface(), nullptr) << "it has been looked for twice";
  });
}

TEST(Repository, PassesQuestionsOnToItsService) {
  inOwnProcess([] {
    void* library = dlopen(TEST_REPOSITORY, RTLD_NOW);  // the loader then knows it by its name
    auto* service = static_cast<RepositoryState*>(dlsym(library, "repositoryState"));
    ASSERT_TRUE(service && GetVLTInterface());
    // The library is there but its service is not connected, and these entries must answer as if
    // it were missing.
    expectNoConnection();
    int64_t flag = 0;
    EXPECT_EQ(VLTDEFERCONNECTIONSET(&kFive) + VLTDEFERCONNECTIONGET(&flag), 2);
    // True comes back as -1 through this interface, although 5 was passed in.
    EXPECT_EQ(flag, -1);
    EXPECT_EQ(GetFileFromURI("DORVCR:/a", path, 11), 1);
    EXPECT_EQ(GetFileFromURI("DORVCR:/throw", path, 261), 2);
    EXPECT_EQ(LookupVltErrorFormat(3, path, 10), 1);
    EXPECT_EQ(LookupVltErrorFormat(3, path, 7), 3);
    EXPECT_EQ(std::string(path, 7), std::string("abcd\0\0\0", 7));
    // Nothing up to here has left an entry in the service's log.
    EXPECT_EQ(service->calls, "");

    service->connected = true;
    // The name comes back in two parts. The second, "/abc", needs 5 characters with its NUL and
    // gets 4, so the call fails although the first part is there.
    EXPECT_EQ(CanonicalizeVltURI("dorvcr:/abc", path, 100, path + 100, 4), 0);
    EXPECT_STREQ(path, "DORVCR:");
    EXPECT_EQ(expand("dorvcr:/"), "");
    SetDirectoryPath("dorvcr:/home", 12);
    // The relative name lands in the repository through the default folder, and the service then
    // settles the spelling of the prefix.
    EXPECT_EQ(expand("a"), "DORVCR:/home/a");
    EXPECT_EQ(folderFlags("bad/a", true), "FN");
    // The fetch fails, so the function returns before the service is asked to prepare anything.
    EXPECT_EQ(fileFlags("bad", true), "");
    // An object that is missing but may be written is usable without existing. This is the one
    // check that leaves "prepare" in the log, since the next one only reads.
    EXPECT_EQ(fileFlags("new", true), "U");
    EXPECT_EQ(fileFlags("old"), "EU");
    EXPECT_STREQ(path, "/cache/copy");
    EXPECT_EQ(TestAndStoreToVlt("a", 3, 4), 34);
    EXPECT_EQ(VLTGETLASTERRORSTRINGCODE(), 7412);
    // The length of 5 cuts off the "x". Blanks at the end are dropped but the one in front belongs
    // to the name, which gives "lock  a" with two spaces in the log.
    EXPECT_EQ(VLTLOCKVLTFILE(" a   x", &kFive, &flag), 1);
    EXPECT_EQ(flag, 0);
    EXPECT_EQ(VLTUNLOCKVLTFILE("bad  ", &kFive, &flag), 0);
    EXPECT_EQ(flag, -1);
    EXPECT_EQ(RemoveFromVltCache("b") + RemoveFromVltCache(nullptr), 1);
    VLTREMOVEFROMVLTCACHE("     ", &kFive);
    // One string checks the names and the order of the calls together. The null and the all-blank
    // name have left just one empty "drop" between them.
    EXPECT_EQ(service->calls, "prepare /cache/copy;lock  a;unlock bad;drop b;drop ;");
  });
}

}  // namespace
