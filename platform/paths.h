// Paths as texts, and questions about what they name. A path is UTF-8 with "/" between its parts;
// it is never cut and its case is never changed.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

constexpr bool isAbsolutePath(std::string_view path) { return path.starts_with('/'); }

// The folder with exactly one "/" at its end. An empty folder stays empty.
std::string withTrailingSlash(std::string_view folder);
// `name` inside `folder`. An absolute name, or an empty folder, gives the name alone.
std::string joinPath(std::string_view folder, std::string_view name);

// Of "/a/b.tar.gz": "/a", "b.tar.gz", "b.tar" and ".gz". The folder of a bare name is empty.
std::string_view folderOf(std::string_view path);
std::string_view fileNameOf(std::string_view path);
std::string_view stemOf(std::string_view path);
std::string_view extensionOf(std::string_view path);

// The absolute path without ".", ".." and links, as far as it exists.
std::string canonicalPath(const std::string& path);
std::string currentFolder();
// TMPDIR, else "/tmp".
std::string temporaryFolder();
// The value of an environment variable; empty when it is not set.
std::string environmentValue(const char* name);

bool pathExists(const std::string& path);
bool isFolder(const std::string& path);
bool isFile(const std::string& path);

// These throw std::system_error.
std::vector<std::string> listFolder(const std::string& folder);  // names only, sorted
void createFolders(const std::string& path);                     // with missing parents
void renameFile(const std::string& from, const std::string& to);
bool removeFile(const std::string& path);  // false when there was none

}  // namespace platform
