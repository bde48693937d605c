// Opening files in a folder that others may write. There a name can lead to a FIFO that never
// answers, to a file that somebody has prepared, or by a link to one of our own that would be
// emptied. These functions wait for nobody but, for a moment, the holder of a lease (file.h). What
// they refuse leaves EPERM.
#pragma once

#include <sys/types.h>

#include <span>
#include <string>

#include "platform/file.h"

namespace platform {

class FileStatus;

// Whether an account is this process's own, root or one of `others`.
bool isTrusted(uid_t account, std::span<const uid_t> others = {});
// Whether nobody but trusted accounts can have written a file.
bool isWrittenByTrusted(const FileStatus& file);

// As File::tryOpen, but gives only a regular file of a trusted account's, to which no link leads.
File tryOpenTrusted(const std::string& path, int flags = O_RDONLY, unsigned permissions = 0666,
                    std::span<const uid_t> others = {});

// Any regular file. A symbolic link in its place is followed if it belongs to a trusted account or
// to the owner of its folder.
File tryOpenShared(const std::string& path, int flags = O_RDONLY, unsigned permissions = 0666);

}  // namespace platform
