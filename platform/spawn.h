// Starting a program with a clean slate: none of this process's signal settings reach it.
#pragma once

#include <spawn.h>

#include <string>

namespace platform {

// What the program is to do with its descriptors, as posix_spawn(3) knows it. A failed addition is
// reported when the program is started.
class SpawnedFiles {
 public:
  SpawnedFiles() { posix_spawn_file_actions_init(&actions_); }
  SpawnedFiles(const SpawnedFiles&) = delete;
  ~SpawnedFiles() { posix_spawn_file_actions_destroy(&actions_); }

  void use(int descriptor, int as);
  void open(int as, const char* path, int flags);
  void closeFrom(int first);

 private:
  friend pid_t spawn(const std::string&, char* const*, char* const*, const SpawnedFiles&);

  posix_spawn_file_actions_t actions_;
  int error_ = 0;
};

// The process's id, or 0. Both lists end with a null pointer, and the first argument is the
// program.
pid_t spawn(const std::string& path, char* const* arguments, char* const* environment,
            const SpawnedFiles& files);

}  // namespace platform
