// A new file that takes an old one's place in one step, so that a kill or a power cut finds the old
// or the new one whole. Until then it has no name, and so leaves nothing behind. Only for that
// step, or throughout where the file system knows no nameless files, is it ".saving" and the old
// file's inode number; the next successor of that file removes such a one.
//
// It gets the old file's owner, group, permissions, extended attributes and access control list, as
// far as this process may give them. Where it may not, nobody gets a right that he had not. Where
// the old file has to stay, with all that belongs to it, `overwrite` is the way.
#pragma once

#include <set>
#include <string>

#include "platform/file.h"
#include "platform/trusted_file.h"

namespace platform {

// With which the name of a file begins that has yet to take another's place.
inline constexpr char kDraftName[] = ".saving";

// Removes what a killed process has left of a file's successor. One that is still at work can't put
// it in place any more. For whoever has the lock that keeps others from replacing the file.
void removeDraftOf(const std::string& path);

// Where a file that is being replaced has a second name for that time: NFS renames an open one away
// before the new one gets its name, and deletes it once it is closed. No user gives a file such a
// name.
std::string spareNameOf(const std::string& path);
// Makes that its name, unless there is a file of this name. It mustn't keep both: it would pass for
// one that somebody has linked. Without any draft in the folder, the new file has had the name, and
// was deleted since: the old one must not come back for it.
// Without links that takes a caller who `isAlone` in replacing it. Others first give a living
// writer a second to end. False if there is no file of that name after it.
bool giveBackName(const std::string& path, bool isAlone);

class Successor {
 public:
  // Of the file at `path`, or behind it if that is a link; there may be none yet. Others may be
  // replacing it too, and the last one wins. With `like`, the rights are those of that file. A
  // stranger's link that could mislead is an error (trusted_file.h).
  explicit Successor(const std::string& path, const std::string& like = {});
  // Of an open file, which must outlive this object. A lock of the caller's keeps others from
  // replacing it. It is followed when it is renamed. With `folder` this one lies there, private,
  // and can only overwrite the old one. With -1 there is none yet, and no link is followed that
  // others may have laid at `path` by now.
  Successor(int old, const std::string& path, const std::string& folder = {});
  Successor(const Successor&) = delete;
  ~Successor();

  // Starts empty, and open for reading and writing.
  File& file() { return file_; }
  const File& file() const { return file_; }
  // By which this process can open it once more.
  std::string path() const;
  // Whether only the inode will show that the file has been replaced: nothing of all that is
  // missing, and no hard link stays with the old content.
  bool isFaithful() const { return isFaithful_; }
  // Whether it keeps out others who may read the old file. A sandbox doesn't know the accounts that
  // an access control list names, and so can't name them again.
  bool losesReaders() const;

  // Syncs it, after which taking over needs no room on the disk.
  void prepare();
  // Prepares it unless that is done. Fails with ESTALE if an open file has lost its name. Returns
  // when not even a power cut can undo it; or else adds to `unsynced` the folder that the caller
  // still has to sync, who may be replacing several files there.
  //
  // An open file that a network's file system replaces is renamed away by the system, and deleted
  // once it is closed. If that reaches the server late, it is another machine's new one. So where
  // all readers know the spare name, as `isFoundAside` says, the old file is first given that.
  void takeOver(std::set<std::string>* unsynced = nullptr, bool isFoundAside = false);
  // Instead, copies the content over that of an open file. A failure before that, such as a full
  // disk, changes nothing. From then on a kill or a failure leaves the old file without its first
  // bytes, so that nobody takes it for whole, and this one as ".saved" and the old one's inode
  // number.
  void overwrite();

 private:
  Successor(Place place, const std::string& like);
  void create();
  std::string target() const;
  void requireOldAt(const std::string& path) const;
  std::string draftName(const char* start) const;
  std::string vacantName() const;

  File opened_, model_;          // O_PATH, of a file that is known by its path
  int old_;                      // a descriptor; -1 if there is no old file
  int like_;                     // whose rights it gets; -1 for those of any new file
  const std::string firstPath_;  // of the old file: absolute, and without links
  const std::string folder_;     // where it lies if that isn't the old file's folder
  const bool hasRivals_;
  File home_;  // O_PATH, where this one lies
  File file_;
  std::string name_;  // empty while it has none
  bool isFaithful_ = false;
  bool isPrepared_ = false;
};

}  // namespace platform
