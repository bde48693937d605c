// The record lock that a change takes besides its folder's lock. It shows who changes the folder
// from a stranger who only locks it, which his account can't tell for sure: he may have his rights
// from a program's group, or be hidden from us, as from services under systemd's ProtectProc.
//
// On a network's file system it also keeps the other machines out, whom the folder's lock doesn't
// reach. Where a record lock doesn't either, only one machine may change the folder, and those that
// could lock each other out, such as the server itself, let it (machine_claim.h).
//
// It lies on a file in the folder that only those can open who may write there.
#pragma once

#include <optional>

#include "engine/storage/machine_claim.h"
#include "platform/boot_clock.h"
#include "platform/file.h"
#include "platform/unshared_descriptor.h"

namespace engine {

class ChangeMark {
 public:
  // `folder` is open, and outlives it.
  ChangeMark(const platform::File& folder, bool isOnNetwork)
      : folder_(folder), isOnNetwork_(isOnNetwork) {}
  ~ChangeMark() { leave(); }

  // False only if another has it. Fails where others may have it and we can't, for want of rights.
  bool tryTake();
  void leave();
  // Before `file` of the folder is written. Fails if another machine has it after all, or may have
  // had it.
  void confirm(const std::string& file);
  // Whether another machine may have replaced the file since.
  bool mayBeLost() const { return claim_ && claim_->mayBeLost(); }
  // Whether others take us for gone if nothing is confirmed for a while.
  bool mustShowWork() const { return claim_.has_value(); }
  void showWork() {
    if (claim_ && claim_->isTimeToShow()) confirm(claim_->file());
  }
  // The machine that keeps us waiting, as far as that is known.
  std::string rival() const { return claim_ ? claim_->rival() : ""; }
  // Whether anybody on this machine has it, or may have it where that can't be seen.
  bool isTaken() const;

 private:
  std::string path() const;
  platform::File open() const;
  // Not where that would shut the claim's file to ourselves.
  bool takesRecordLock() const;
  // Since it was taken.
  bool hasBeenClaimed();
  bool tryClaim();
  bool hasKeptLock() const;

  const platform::File& folder_;
  const bool isOnNetwork_;
  platform::File file_;  // locked
  bool locksOthersOut_ = false;
  std::optional<platform::UnsharedDescriptor> unshared_;
  platform::BootClock::time_point nextLook_;  // for a claim
  platform::BootClock::duration asleep_{};    // until it was taken
  std::optional<MachineClaim> claim_;         // where the record lock isn't enough for all
};

}  // namespace engine
