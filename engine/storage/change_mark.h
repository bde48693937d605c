// A record lock that a change takes besides its folder's lock, where that one isn't enough:
//
// - on a file system of a network, where it doesn't reach the other machines. Where a record lock
//   doesn't either, only one machine may change the folder (machine_claim.h).
// - where users can't see each other's accounts (lock_holders.h), and so couldn't tell who changes
//   the folder from a stranger who only locks it. That may be so for some of them alone, so once
//   they have made the file, all take its lock. So it is for a program that a stranger has started,
//   but which may write there as it has the rights of its file's owner or group (setuid, setgid).
//
// It lies on a file in the folder that only those can open who may write there.
#pragma once

#include <optional>

#include "engine/storage/machine_claim.h"
#include "platform/boot_clock.h"
#include "platform/file.h"
#include "platform/unshared_descriptor.h"

namespace engine {

// Makes a file that those who may write in the folder can open, and nobody else, and takes the
// flock of it before it can be seen. A closed one if the name is taken or the folder not ours.
platform::File makeWritersFile(const platform::File& folder, const char* name);

class ChangeMark {
 public:
  // `folder` is open, and outlives it.
  ChangeMark(const platform::File& folder, bool isOnNetwork)
      : folder_(folder), isOnNetwork_(isOnNetwork) {}
  ~ChangeMark() { leave(); }

  // False only if another has it. Fails where others may have it and we can't, for want of rights.
  // On a detour, whoever has the folder's lock may be about to take this one.
  bool tryTake(bool isOnDetour = false);
  void leave();
  // Fails if another machine has it after all, or may have had it.
  void confirm();
  // The machine that keeps us waiting, as far as that is known.
  std::string rival() const { return claim_ ? claim_->rival() : ""; }
  // Whether anybody on this machine has it.
  bool isTaken() const;
  // Or would have it if there were its file.
  bool mayBeTaken() const;

 private:
  std::string path() const;
  platform::File open(bool& isNew) const;

  const platform::File& folder_;
  const bool isOnNetwork_;
  platform::File file_;  // locked
  std::optional<platform::UnsharedDescriptor> unshared_;
  platform::BootClock::time_point confirmed_;
  platform::BootClock::duration asleep_{};  // until it was taken
  std::optional<MachineClaim> claim_;       // where the record lock isn't enough
};

}  // namespace engine
