/*
 * Derives the path of a table's data file and makes, marks and removes that file. A TableFile
 * looks for its place when constructed; if the folder is missing, `create` makes it and looks
 * again. Whatever then has the name is set aside if it has rows, else removed, and `undoCreate`
 * can bring it back. The second name from `markAsDropped` is a link to the same file, by which
 * `hasRows` later knows a leftover.
 */
#include "engine/catalog/table_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <tuple>

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/catalog/system_catalog.h"
#include "engine/storage/record_files.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/text.h"

namespace engine {

// Only the owner becomes a folder, so only it can't be a dot name. A table named ".." gives the
// plain file name "...csv".
bool staysInFolder(std::u16string_view owner, std::u16string_view table) {
  return owner != u"." && owner != u".." && owner.find('/') == owner.npos &&
         table.find('/') == table.npos;
}

// LFUSER.EMP is "emp.csv", and SALES.EMP "sales/emp.csv", unless the table has a path of its own.
std::string csv_build_data_file_name(const std::string& folder, std::u16string_view owner,
                                     std::u16string_view table, std::u16string_view tablePath) {
  constexpr char16_t kDefaultOwner[] = u"LFUSER";
  if (!tablePath.empty()) return folder + platform::toUtf8(tablePath) + ".csv";
  if (!staysInFolder(owner, table)) {
    failWithText(Message::General,
                 formatted("The name of table <%ls> of user <%ls> cannot be used as a file name.",
                           table, owner));
  }
  std::u16string name;
  if (!owner.empty() && !platform::equalsIgnoreCase(owner, kDefaultOwner) &&
      !platform::equalsIgnoreCase(owner, kSystemOwner)) {
    name.append(owner) += '/';
  }
  return folder + platform::toUtf8(platform::toLower(name.append(table))) + ".csv";
}

TableFile::TableFile(const FolderLock& lock, const std::string& folder, const std::string& path)
    : lock_(lock), folder_(folder), name_(path) {
  find();
}

void TableFile::confirmLock() const {
  lock_.confirmChange(std::string_view(name_).substr(folder_.size()));
}

bool TableFile::isBlocked() const {
  const auto file = platform::FileStatus::ofEntry(path_);
  return file && !file.isRegular();
}

void TableFile::create() {
  const std::string folder(platform::folderOf(place_ ? path_ : name_));
  // An existing folder is the usual case: mkdir fails with EEXIST and isFolder then accepts it.
  // The cause is saved first because that check may change errno.
  if (mkdir(folder.c_str(), ACCESSPERMS) == 0) {
    platform::syncFolder(std::string(platform::folderOf(folder)));
  } else if (const int cause = errno; !platform::isFolder(folder)) {
    TRACE(TM_ERROR,
          "lfip_schema_checkAndCreate_SchemaFolder(): Unexpected error while creating folder <%s>",
          folder);
    errno = cause;
    if (cause != EEXIST) RecordFile{name_}.failToOpen();
  }
  find();
  if (!place_) RecordFile{name_}.failToOpen();
  hasRows() ? setAside() : remove();
  // O_EXCL makes this fail if the name is still taken, for example after `remove` could not delete
  // the file.
  isMade_ = static_cast<bool>(platform::File::tryOpen(path_, O_WRONLY | O_CREAT | O_EXCL));
  if (isMade_ && lock_.isOnNetwork()) platform::syncFolder(std::string(platform::folderOf(path_)));
  if (isMade_) return;
  TRACE(TM_ERROR, "csv_table_ddl():TABLE data file could not be created.");
  RecordFile{name_}.failToOpen();
}

// The old file returns even if `create` failed after setting it aside.
void TableFile::undoCreate() const {
  if (isMade_) remove();
  if (aside_.empty()) return;
  confirmLock();
  rename(aside_.c_str(), path_.c_str());
}

void TableFile::markAsDropped() const {
  // An old mark must go first, since link doesn't replace an existing name.
  unmark();
  std::ignore = link(path_.c_str(), mark_.c_str());  // not every file system has links
}

void TableFile::unmark() const { unlink(mark_.c_str()); }

void TableFile::remove() const {
  if (!place_) return;
  unlink(platform::spareNameOf(path_).c_str());
  platform::removeDraftOf(path_);
  confirmLock();
  // The mark goes last. If the process stops before that, the file is still known as dropped.
  if (unlink(path_.c_str()) == 0 || errno == ENOENT) return unmark();
  TRACE(TM_ERROR, "Error deleting file<%s>. Errno=%d()", path_, errno);
}

bool TableFile::hasRows() const {
  const auto file = platform::FileStatus::ofEntry(path_);
  return file.st_size > 0 && !file.isSameFile(platform::FileStatus::ofEntry(mark_));
}

void TableFile::setAside() {
  std::string name;
  // Takes the first free number, so with emp.csv.left1 present the file becomes emp.csv.left2.
  // Renaming onto a taken name would replace that file.
  for (int number = 1; name.empty() || platform::FileStatus::ofEntry(name); ++number)
    name = path_ + ".left" + std::to_string(number);
  confirmLock();
  platform::renameFile(path_, name);
  aside_ = name;
}

void TableFile::find() {
  place_ = platform::tryFindBeneath(folder_, std::string_view(name_).substr(folder_.size()));
  // Only a missing folder or file is tolerated; any other cause fails.
  if (!place_ && errno != ENOENT) RecordFile{name_}.failToOpen();
  if (!place_) return;
  path_ = place_->path();
  mark_ = path_ + ".tmp";
  platform::lookUpAnew(path_);
  platform::lookUpAnew(mark_);
}

}  // namespace engine
