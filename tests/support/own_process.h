// For tests of what a process does once: at its first call, or when it ends.
#pragma once

#include <grp.h>
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sched.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <system_error>

#include "platform/access_list.h"
#include "platform/file.h"

namespace support {

// Runs `body` in a child that then exits as a program does. Its expectations count for the test.
// The caller must not have started threads.
inline void inOwnProcess(const std::function<void()>& body) {
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    [&]() noexcept { body(); }();
    std::exit(testing::Test::HasFailure());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0) << "the child process has failed";
}

// From now on this process knows no other account than its own, as a service under systemd's
// PrivateUsers. False where there are no user namespaces.
inline bool forgetOtherAccounts() try {
  const std::string user = std::to_string(geteuid()), group = std::to_string(getegid());
  if (unshare(CLONE_NEWUSER) != 0) return false;
  platform::writeFile("/proc/self/setgroups", "deny");
  platform::writeFile("/proc/self/uid_map", user + ' ' + user + " 1");
  platform::writeFile("/proc/self/gid_map", group + ' ' + group + " 1");
  return true;
} catch (const std::system_error&) {
  return false;
}

// Has a file's access control list name an account, which may read it. False where there are none.
inline bool nameReader(const std::string& path) {
  constexpr uint32_t kNoId = ACL_UNDEFINED_ID, kReader = 4711;
  const struct {
    uint32_t version = POSIX_ACL_XATTR_VERSION;
    posix_acl_xattr_entry entries[5] = {{ACL_USER_OBJ, ACL_READ | ACL_WRITE, kNoId},
                                        {ACL_USER, ACL_READ, kReader},
                                        {ACL_GROUP_OBJ, 0, kNoId},
                                        {ACL_MASK, ACL_READ, kNoId},
                                        {ACL_OTHER, 0, kNoId}};
  } list;
  return setxattr(path.c_str(), platform::kAccessListAttribute, &list, sizeof list, 0) == 0;
}

// A test that runs as root goes on as a user whom permissions bind.
inline void giveUpRoot() {
  constexpr uid_t kNobody = 65534;
  if (geteuid() != 0) return;
  ASSERT_EQ(seteuid(kNobody), 0);
}

// Makes this process one of an ordinary account without any name or group, for good. Needs root.
inline void becomeStranger() {
  constexpr uid_t kStranger = 4711;
  ASSERT_TRUE(setgroups(0, nullptr) == 0 && setresgid(kStranger, kStranger, kStranger) == 0 &&
              setresuid(kStranger, kStranger, kStranger) == 0);
}

// Copies one of our programs, with the libraries, and returns its path. Other accounts can run it
// if they can enter `folder`: the build may lie in a home that is closed to them.
inline std::string copyForStrangers(const std::string& program, const std::string& folder) {
  const std::string bin = folder + "/bin";
  std::filesystem::create_directories(bin);
  std::filesystem::copy(LIBRARY_FOLDER, folder + "/lib");
  std::filesystem::copy(PROGRAM_FOLDER "/" + program, bin);
  return bin + '/' + program;
}

}  // namespace support
