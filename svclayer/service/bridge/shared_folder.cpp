/*
 * Opens the folder of a data source's tables, decides whether a configuration that others can
 * write or choose may lead there, and holds the folder under one descriptor number. The
 * constructor and follow() both go through openSharedFolder, so a replacement folder meets the
 * same checks as the first. The number must stay the same throughout, since path() is built from
 * it and the engine's texts repeat that path, which withItsName turns back into the folder's name.
 */
#include "svclayer/service/bridge/shared_folder.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "platform/access_list.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/service/messages.h"

namespace svclayer {
namespace {

platform::File openSharedFolder(const Settings& dataSource, const std::string& folder) {
  const BREMDM_Handle& model = dataSource.model();
  platform::File opened = platform::File::tryOpen(folder, O_PATH | O_DIRECTORY);
  if (!opened) failForFolder(dataSource, folder);
  const std::string place = platform::pathOfDescriptor(opened.descriptor());
  // Without /proc the access test below would fail for want of a path, and a folder that this user
  // can write might pass for one that he can't.
  if (!platform::pathExists(place))
    BREMERROR_Raise(
        message::kFaultyConfiguration,
        model.path + ": for a file that others can write or choose, /proc must be there");
  // An owner without the write bit could still give it to himself, so he counts as able to change
  // tables.
  const bool mayChange = faccessat(AT_FDCWD, place.c_str(), W_OK, AT_EACCESS) == 0 ||
                         platform::FileStatus::of(opened.descriptor()).st_uid == geteuid();
  if (!mayChange) return opened;
  std::string risk = "others than you and root can write this file or choose it",
              remedy = "name it in a file of your own, in a folder that only you can write";
  if (model.isOnlyChosen) {
    // Who has only chosen the file leads nobody away from it.
    const std::string home = platform::withTrailingSlash(model.folder);
    // The trailing slash keeps a home of /srv/data from also admitting /srv/database.
    if (platform::canonicalPath(place).starts_with(home)) return opened;
  } else {
    // A single writer without the right is enough to refuse the folder.
    const auto writer = std::ranges::find_if_not(
        model.writers, [&](const auto& each) { return platform::hasRight(each, place, W_OK); });
    if (writer == model.writers.end()) return opened;
    // He may have left the team.
    if (writer->user == platform::FileStatus::of(model.path).st_uid) {
      risk = "its owner " + platform::accountName(writer->user) + " can write this file";
      remedy = "give the file another owner, or name the folder in a file of your own";
    }
  }
  BREMERROR_Raise(message::kFaultyConfiguration, model.path + ": " + risk + ", but not " + folder +
                                                     ". To change tables there, " + remedy);
}

}  // namespace

void failForFolder(const Settings& dataSource, const std::string& folder) {
  BREMERROR_Raise(message::kNoSchemaFolder, '"' + folder + "\" of the data source " +
                                                dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_NAME));
}

SharedFolder::SharedFolder(const Settings& dataSource, const std::string& folder)
    : folder_(openSharedFolder(dataSource, folder)) {}

std::string SharedFolder::path() const { return platform::pathOfDescriptor(folder_->descriptor()); }

void SharedFolder::follow(const Settings& dataSource) {
  if (!*folder_) return;
  const std::string path = folder_->path();
  const int number = folder_->descriptor();  // by which the engine knows it
  if (platform::FileStatus::of(path).isSameFile(platform::FileStatus::of(number))) return;
  // A program that becomes a daemon has closed it, and may have given the number away.
  const bool isOpen = folder_.isOpen();
  // isOpen is read before this, because a freed number may go to this very open, and then nothing
  // is left to move.
  platform::File next = openSharedFolder(dataSource, path);
  if (next.descriptor() != number) {
    // dup3 puts the new folder on the number in one step. F_DUPFD_CLOEXEC takes the lowest free
    // number from there up: if 7 now belongs to another file, it yields 8 or more, and the check
    // below raises.
    const int found = isOpen ? dup3(next.descriptor(), number, O_CLOEXEC)
                             : fcntl(next.descriptor(), F_DUPFD_CLOEXEC, number);
    next = platform::File(found, path);
  }
  if (next.descriptor() != number) BREMERROR_Raise(message::kFolderClosed, path);
  folder_ = platform::KeptFile(std::move(next));
}

std::u16string SharedFolder::withItsName(std::u16string text) const {
  if (!*folder_) return text;
  const std::u16string shown = platform::toUtf16(folder_->path()), used = platform::toUtf16(path());
  for (size_t at = 0; (at = text.find(used, at)) != text.npos;) {
    const size_t end = at + used.size();
    // With 7 as the number, "/proc/self/fd/71" contains the path but means another descriptor.
    const bool isAnother = end < text.size() && text[end] >= u'0' && text[end] <= u'9';
    if (!isAnother) text.replace(at, used.size(), shown);
    at += isAnother ? used.size() : shown.size();
  }
  return text;
}

}  // namespace svclayer
