#pragma once

#include <sys/types.h>

#include <span>
#include <string>

namespace datafiles {

// Reads how a file begins, which may be anybody's: read(2)'s result.
//
// By POSIX, a process that closes any descriptor of a file loses all fcntl(2) locks that it has on
// it. SQLite isn't told, and would go on to write over what others write. So while the application
// has locked the file, a descriptor stays open.
ssize_t readStart(const std::string& path, std::span<char> start);

}  // namespace datafiles
