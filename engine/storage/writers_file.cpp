#include "engine/storage/writers_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <random>
#include <tuple>

#include "platform/access_list.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/paths.h"

namespace engine {

void giveToWriters(const platform::File& file, const platform::File& folder) {
  const auto like = platform::FileStatus::of(folder.descriptor());
  // One of root's would shut out the folder's owner.
  std::ignore = fchown(file.descriptor(), like.st_uid, -1);
  // Whoever could only read it could still lock it. Where there is an access control list, the
  // group's bits are the limit for all whom it names, and say nothing of the group.
  constexpr uid_t kAnybody = -1;
  const auto mayWrite = [place = platform::lastingPathOf(folder)](gid_t group) {
    return platform::hasRight({kAnybody, group, {}}, place, W_OK);
  };
  // A service with users of its own can't name most groups, but may have got the file right. In a
  // folder for everybody, any group will do.
  if (platform::FileStatus::of(file.descriptor()).st_gid != like.st_gid &&
      fchown(file.descriptor(), -1, like.st_gid) != 0 && !mayWrite(kAnybody))
    return;
  mode_t mode = S_IRUSR | S_IWUSR;
  if (platform::keepReadersOut(file.descriptor()) || mayWrite(like.st_gid))
    mode |= S_IRGRP | S_IWGRP;
  if (mayWrite(kAnybody)) mode |= S_IROTH | S_IWOTH;
  fchmod(file.descriptor(), mode);
}

platform::File makeWritersFile(const platform::File& folder, const char* name) {
  const std::string place = platform::lastingPathOf(folder);
  const std::string path = platform::joinPath(place, name);
  std::string draft;
  platform::File made = platform::File::tryOpen(place, O_RDWR | O_TMPFILE, 0600);
  // Without /proc it could never get a name.
  if (made && !platform::pathExists(platform::pathOfDescriptor(made.descriptor()))) made = {};
  if (!made) {  // not every file system can make a file without a name
    draft = path + '-' + std::to_string(std::random_device()());
    made = platform::File::tryOpen(draft, O_RDWR | O_CREAT | O_EXCL, 0600);
  }
  if (!made) return {};
  const bool isLocked = platform::changeFileLock(made.descriptor(), LOCK_EX | LOCK_NB);
  giveToWriters(made, folder);
  const std::string from = draft.empty() ? platform::pathOfDescriptor(made.descriptor()) : draft;
  // Somebody may have put a link in the draft's place.
  const int flags = draft.empty() ? AT_SYMLINK_FOLLOW : 0;
  const bool isNamed =
      isLocked && linkat(AT_FDCWD, from.c_str(), AT_FDCWD, path.c_str(), flags) == 0;
  if (!draft.empty()) unlink(draft.c_str());
  return isNamed ? std::move(made) : platform::File();
}

}  // namespace engine
