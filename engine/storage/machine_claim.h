// Which machine may change a folder where no record lock reaches from one to the other: some mounts
// keep such locks to themselves, as sshfs does, and NFS with "nolock".
//
// The file of the change mark then says who has changed the folder last. That machine goes on
// without waiting. Another may only take over once it has been quiet for a while, so people can
// move from machine to machine, but two at a time are refused.
//
// A machine that sleeps or loses the server in the middle of a change may send the rest of it much
// later. So it notes before each step which file that writes, and whoever changes the folder next
// gives this file's name to a copy first, be it the same machine with a new connection.
#pragma once

#include <string>

#include "platform/boot_clock.h"
#include "platform/file.h"

namespace engine {

class MachineClaim {
 public:
  // `path` is that of the file, which lies in `folder`, an open one. An empty file is nobody's yet.
  MachineClaim(std::string path, const platform::File& folder);

  // False while another machine is at work.
  bool tryTake();
  // For a machine whose locks reach the others: removes the claim of one whose locks don't. False
  // while that is at work.
  bool tryEnd();
  // To be asked before each step of the change, with the file that it writes, as seen from the
  // folder. Fails if another has taken over, as after a pause. False if one may have done so since.
  bool confirm(const std::string& file);
  // Whether another may have taken over since then.
  bool mayBeLost() const;
  // After the last step, unless that fails.
  void rest();
  // The name of the other machine; empty if there is none.
  const std::string& rival() const { return rival_; }

 private:
  bool isOurs(const std::string& note) const;
  bool isFree(const std::string& note);
  bool hasLongBeenQuiet() const;
  std::string read() const;
  void write() const;
  void disarm(const std::string& note);

  const std::string path_, folder_, identity_;
  std::string rival_, seen_;
  std::string file_;  // that is being written
  platform::BootClock::time_point seenSince_, nextLook_, confirmed_;
};

}  // namespace engine
