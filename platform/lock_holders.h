// Who holds the lock of a file that flock(2) takes, as far as the system shows it: the processes of
// other containers, and on some file systems all, stay hidden.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/accounts.h"

namespace platform {

struct LockHolder {
  int process;
  bool isExclusive;
  // The process is gone, but a child that it has made keeps the lock.
  bool isDead;
  std::optional<Account> account;  // if it can be told
};
std::vector<LockHolder> lockHolders(int descriptor);

// As in "process 4711 (python3) of ann".
std::string describe(const LockHolder& holder);

}  // namespace platform
