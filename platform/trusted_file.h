// Opening files in a folder that others may write. There a name can lead to a FIFO that never
// answers, to a file that somebody has prepared, or by a link to one of our own that would be
// emptied. These functions wait for nobody but, for a moment, the holder of a lease (file.h). What
// they refuse leaves EPERM.
#pragma once

#include <sys/types.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/file.h"
#include "platform/file_status.h"

namespace platform {

// Whether an account is this process's own, root or one of `others`.
bool isTrusted(uid_t account, std::span<const uid_t> others = {});
// Whether nobody but trusted accounts can have written an open file.
bool isWrittenByTrusted(const File& file);
// The absolute path without links, up to one that a stranger has laid.
std::string trustedPath(const std::string& path);

// As File::tryOpen, but gives only a regular file of a trusted account's, to which no link leads.
File tryOpenTrusted(const std::string& path, int flags = O_RDONLY, unsigned permissions = 0666,
                    std::span<const uid_t> others = {});

// Any regular file. A symbolic link in its place is followed if it belongs to a trusted account or
// to the owner of its folder.
File tryOpenShared(const std::string& path, int flags = O_RDONLY, unsigned permissions = 0666);

// As tryOpenShared, for reading what is believed if trusted accounts have written it. `isMisled`
// says whether a stranger can have chosen the file. By a link he can choose any; in a folder that
// he may write he can give its name to what this process's account has written there for him.
// Root's files are believed in any but his own.
File tryOpenChosen(const std::string& path, bool& isMisled);

// Where a file lies. The folder is only open if the name doesn't lead there by itself, and can't be
// exchanged for another then.
struct Place {
  int at() const { return folder ? folder.descriptor() : AT_FDCWD; }
  // For calls that take no descriptor.
  std::string path() const;

  File folder;
  std::string name;
  std::optional<uid_t> guide = {};  // the stranger by whose link it was reached
};

// Where to write what the user has named: behind the links at the end of the path. There may be no
// file yet. A stranger could lay a link to any file of the user's, so his are followed only to what
// he could change, replace or make himself. Any other is refused.
std::optional<Place> tryFindToWrite(const std::string& path);
// As openDescriptor, at that place.
int openToWrite(const std::string& path, int flags, unsigned permissions = 0666);

// These take a path that strangers may have written. It starts at `folder`, even if it is absolute,
// and may not leave it, neither by ".." nor by links, unless a trusted account or the folder's
// owner has laid them. By a link of that owner nothing can be changed that he could not change
// himself.
//
// As tryOpenShared:
File tryOpenBeneath(const std::string& folder, std::string_view path, int flags = O_RDONLY,
                    unsigned permissions = 0666);
// What it is once it has been opened for reading, or all zeros.
FileStatus statusBeneath(const std::string& folder, std::string_view path);
// For making, renaming and removing files.
std::optional<Place> tryFindBeneath(const std::string& folder, std::string_view path);

}  // namespace platform
