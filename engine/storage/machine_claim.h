// Which machine may change a folder where no record lock reaches from one to the other: some mounts
// keep such locks to themselves, as sshfs does, and NFS with "nolock".
//
// The file of the change mark then has a note of who has changed the folder last. That machine goes
// on without waiting. Another may only take over once it has been quiet for a while, so people can
// move from machine to machine, but two at a time are refused.
//
// A machine that sleeps or loses the server in the middle of a change may send the rest of it much
// later. So the note also names the file that is being written, until the change has ended well.
// Whoever finds one there replaces it by a copy first (replace_by_copy.h), be it the same machine
// with a new connection.
//
// Machines whose locks reach each other, such as the server itself and NFS clients, count as one
// here. They leave a note, too, once there is one: the others can't see their locks.
#pragma once

#include <string>

#include "platform/boot_clock.h"
#include "platform/file.h"

namespace engine {

class MachineClaim {
 public:
  static constexpr size_t kNoteBytes = 4096;

  // `path` is that of the note's file, which lies in `folder`, an open one. An empty file is
  // nobody's yet. `hasLock` is for whoever has the lock by which such machines take turns.
  MachineClaim(std::string path, const platform::File& folder, bool hasLock);

  // False while another machine is at work.
  bool tryTake();
  // After that: the file, as seen from the folder, that somebody hasn't ended writing; or empty.
  const std::string& unfinished() const { return unfinished_; }
  // To be asked before each step of the change, with the file that it writes. Fails if another
  // machine has taken over, as after a pause. False if one may have done so since.
  bool confirm(const std::string& file);
  // The last one so named.
  const std::string& file() const { return file_; }
  // Whether that was a while ago, and others may soon take us for gone.
  bool isTimeToShow() const;
  // Whether another may have taken over since then.
  bool mayBeLost() const;
  // After the last step, unless that fails.
  void rest();

  // The machine that is at work; empty if there is no other.
  const std::string& rival() const { return others_.machine; }

 private:
  struct Note {
    std::string machine, identity, time, file;
    bool operator==(const Note&) const = default;
  };

  platform::File open() const;
  Note read(const platform::File& opened) const;
  void write(platform::File opened, const std::string& file) const;
  bool isOurs(const Note& note) const { return note.identity == identity_; }
  // Whether the note is of another machine that is at work. Remembers it for the next time.
  bool isAtWork(const Note& note);
  bool hasLongBeenQuiet() const;

  const std::string path_, folder_, identity_;
  const bool isOnNetwork_;
  Note others_;  // of another machine, as seen last
  std::string unfinished_;
  std::string file_;                           // that is being written
  platform::BootClock::time_point seenSince_;  // `others_` has been the same
  platform::BootClock::time_point nextLook_;   // until then the last one will do
  platform::BootClock::time_point confirmed_;  // the latest time that we found it ours
};

}  // namespace engine
