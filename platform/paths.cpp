// Text operations on paths are done here; the questions go to the file system.
#include "platform/paths.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <filesystem>

#include "platform/text.h"

namespace platform {

namespace fs = std::filesystem;

std::string withTrailingSlash(std::string_view folder) {
  std::string result(folder);
  // The test for empty comes first because `back()` needs a character. The root "/" already ends
  // in a slash and stays as it is.
  if (!result.empty() && result.back() != '/') result += '/';
  return result;
}

std::string joinPath(std::string_view folder, std::string_view name) {
  return isAbsolutePath(name) ? std::string(name) : withTrailingSlash(folder).append(name);
}

std::string_view folderOf(std::string_view path) {
  const size_t slash = path.rfind('/');
  // The slash of "/a" is at 0, and cutting there would leave nothing, as for a bare name. Keeping
  // at least one character gives "/".
  return slash == path.npos ? std::string_view() : path.substr(0, std::max<size_t>(slash, 1));
}

// Without a slash, `rfind` gives `npos`, and adding 1 wraps to 0, so a bare name comes back whole.
std::string_view fileNameOf(std::string_view path) { return path.substr(path.rfind('/') + 1); }

std::string_view stemOf(std::string_view path) {
  const std::string_view name = fileNameOf(path);
  const size_t dot = name.rfind('.');
  // A dot in front belongs to the name: ".profile" is all stem and has no extension. Without a
  // dot, `npos` takes the whole name, too.
  return dot == 0 ? name : name.substr(0, dot);
}

std::string_view extensionOf(std::string_view path) {
  return fileNameOf(path).substr(stemOf(path).size());
}

std::string canonicalPath(const std::string& path) {
  // This takes less time, above all in a process that hasn't used std::filesystem yet. But all of
  // the path must exist.
  char real[PATH_MAX];
  if (realpath(path.c_str(), real)) return real;
  std::error_code error;
  // Resolves the part that exists and tidies the rest as text, so a file that is yet to be created
  // can be named.
  const fs::path canonical = fs::weakly_canonical(fs::absolute(path, error), error);
  return error ? path : canonical.string();
}

std::string currentFolder() {
  std::error_code error;
  return fs::current_path(error).string();
}

std::string temporaryFolder() {
  const std::string folder = environmentValue("TMPDIR");
  return folder.empty() ? "/tmp" : folder;
}

std::string environmentValue(const char* name) { return std::string(viewOf(std::getenv(name))); }

bool pathExists(const std::string& path) {
  std::error_code error;
  // Links are followed, so one that leads nowhere counts as missing. An error gives false.
  return fs::exists(path, error);
}

bool isFolder(const std::string& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

bool isFile(const std::string& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

std::vector<std::string> listFolder(const std::string& folder) {
  std::vector<std::string> names;
  // The iterator leaves out "." and ".." and promises no order, hence the sorting.
  for (const auto& entry : fs::directory_iterator(folder)) names.push_back(entry.path().filename());
  std::sort(names.begin(), names.end());
  return names;
}

void createFolders(const std::string& path) { fs::create_directories(path); }
void renameFile(const std::string& from, const std::string& to) { fs::rename(from, to); }
// This also removes an empty folder, and of a link the link itself.
bool removeFile(const std::string& path) { return fs::remove(path); }

}  // namespace platform
