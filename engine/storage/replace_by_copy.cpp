#include "engine/storage/replace_by_copy.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "engine/base/trace.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// Drafts are named after inode numbers, by which each machine may know other files.
void removeDrafts(const std::string& folder) {
  for (const std::string& name : platform::listFolder(folder))
    if (name.starts_with(platform::kDraftName)) unlink(platform::joinPath(folder, name).c_str());
}

}  // namespace

bool replaceByCopy(const std::string& folder, const std::string& name,
                   const std::function<bool()>& mayGoOn) {
  constexpr uint64_t kPiece = 256 << 10;
  const auto place = platform::tryFindBeneath(folder, name);
  if (!place) return true;
  const std::string path = place->path();
  platform::lookUpAnew(path, true);
  try {
    removeDrafts(std::string(platform::folderOf(path)));
    // To be written, as no link may lead to a file that we alone could change.
    platform::File file = platform::tryOpenBeneath(folder, name, O_RDWR);
    // Nobody may have ended replacing it.
    if (!file) file = platform::tryOpenBeneath(folder, platform::spareNameOf(name), O_RDWR);
    if (!file) return true;
    platform::Successor copy(file.descriptor(), path);
    // From its end, where the last line says whether the records before it are all there. They may
    // still be coming in.
    for (uint64_t end = file.size(), start; end > 0; end = start) {
      if (!mayGoOn()) return false;
      start = end - std::min(end, kPiece);
      platform::copyBytes(file.descriptor(), copy.file().descriptor(), start, end);
      copy.file().sync();  // else all would be sent at the end, and nobody be asked meanwhile
    }
    copy.prepare();
    if (!mayGoOn()) return false;
    copy.takeOver(nullptr, true);
  } catch (const std::system_error& error) {
    TRACE(TM_ERROR, "%s could not be copied: %s", path, error.what());
  }
  return true;
}

}  // namespace engine
