// The signal mask and ignored signals would survive the program's start, so both are reset.
#include "platform/spawn.h"

#include <csignal>

namespace platform {

void SpawnedFiles::use(int descriptor, int as) {
  error_ |= posix_spawn_file_actions_adddup2(&actions_, descriptor, as);
}

void SpawnedFiles::open(int as, const char* path, int flags) {
  error_ |= posix_spawn_file_actions_addopen(&actions_, as, path, flags, 0);
}

void SpawnedFiles::closeFrom(int first) {
  error_ |= posix_spawn_file_actions_addclosefrom_np(&actions_, first);
}

pid_t spawn(const std::string& path, char* const* arguments, char* const* environment,
            const SpawnedFiles& files) {
  if (files.error_) return 0;
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t signals;
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&attributes, &signals);
  sigfillset(&signals);
  posix_spawnattr_setsigdefault(&attributes, &signals);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  pid_t process = 0;
  const int error =
      posix_spawn(&process, path.c_str(), &files.actions_, &attributes, arguments, environment);
  posix_spawnattr_destroy(&attributes);
  return error ? 0 : process;
}

}  // namespace platform
