// Who holds the lock of a file that flock(2) takes, as far as the system shows it: the processes of
// other containers, and on some file systems all, stay hidden.
#pragma once

#include <string>
#include <vector>

#include "platform/accounts.h"
#include "platform/file_status.h"

namespace platform {

struct LockHolder {
  int process;
  bool isExclusive;
  // The process is gone, but a child that it has made keeps the lock.
  bool isDead;
  bool isStopped = false;
  // The user who has started it, and the one whose rights it has, who differ while su asks for a
  // password. Empty if they can't be told.
  std::vector<Account> accounts = {};
};
std::vector<LockHolder> lockHolders(int descriptor);
// Whether anybody has a record lock for writing on a file, which may be open for its path alone.
bool isRecordLocked(int descriptor);

// As in "process 4711 (python3) of ann".
std::string describe(const LockHolder& holder);

}  // namespace platform
