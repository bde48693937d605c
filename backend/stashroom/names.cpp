// The kept texts are never destroyed, so that they also serve code that runs while the process
// ends.
#include "backend/stashroom/names.h"

#include <dlfcn.h>
#include <link.h>

#include <map>
#include <mutex>
#include <set>

#include "hostlayer/conversions.h"
#include "platform/library.h"
#include "platform/paths.h"

namespace stashroom {
namespace {

// Converts paths between UTF-8 and the active encoding, resolves and splits them, and keeps texts
// and names for good. The kept ones sit in one shared object behind one mutex. Callers may hold
// the returned references without a lock, because neither container moves its elements on
// insertion and nothing here erases them.
struct Kept {
  std::mutex mutex;
  std::set<std::string, std::less<>> texts;
  std::map<std::string, ExtNameStr> names;
};

Kept& kept() {
  static Kept& instance = *new Kept;
  return instance;
}

}  // namespace

std::optional<std::string> fromGeneric(std::string_view text) {
  std::string result;
  if (DORVMBGenericToU8(nullptr, result, std::string(text)) != 0) return std::nullopt;
  return result;
}

std::optional<std::string> toGeneric(std::string_view text) {
  std::string result;
  if (DORVMBU8ToGeneric(nullptr, result, std::string(text)) != 0) return std::nullopt;
  return result;
}

const std::string& keptText(std::string_view text) {
  const std::lock_guard lock(kept().mutex);
  const auto found = kept().texts.find(text);
  return found != kept().texts.end() ? *found : *kept().texts.emplace(text).first;
}

const ExtNameStr& keptName(const std::string& path) {
  const std::lock_guard lock(kept().mutex);
  const auto [entry, isNew] = kept().names.try_emplace(path);
  // Only a new entry is filled in, so a name that other threads already hold never changes.
  if (isNew) entry->second.SetU8(path);
  return entry->second;
}

const std::string& keptGenericText(const std::string& path) {
  std::string text;
  DORVMBU8ToGeneric(nullptr, text, path);
  return keptText(text);
}

bool copyIfFits(std::string_view text, char* buffer, long size) {
  // The terminator needs a byte too: with `size` 4, "abc" fits and "abcd" does not.
  if (!buffer || static_cast<long>(text.size()) >= size) return false;
  buffer[text.copy(buffer, text.size())] = '\0';
  return true;
}

std::optional<std::string> fullPath(std::string_view path) {
  const std::string whole = platform::isAbsolutePath(path)
                                ? std::string(path)
                                : platform::joinPath(platform::currentFolder(), path);
  if (!platform::isAbsolutePath(whole)) return std::nullopt;

  std::string result;
  for (const std::string& part : piecesOf(whole, "/")) {
    if (part == "..") {
      // Going up from the root stays there: "/a/../../b" passes through "/a", "" and "" again, and
      // ends as "/b".
      if (!result.empty()) result.resize(result.rfind('/'));
    } else if (part != ".") {
      result += '/' + part;
    }
  }
  if (result.empty() || path.ends_with('/')) result += '/';
  return result;
}

std::vector<std::string> piecesOf(std::string_view text, std::string_view separators) {
  std::vector<std::string> pieces;
  for (size_t start = 0; (start = text.find_first_not_of(separators, start)) != text.npos;) {
    const size_t end = text.find_first_of(separators, start);
    // For the last piece `end` is npos; substr cuts the length to what is left, and the next
    // search from npos ends the loop.
    pieces.emplace_back(text.substr(start, end - start));
    start = end;
  }
  return pieces;
}

std::string modulePath(void* module) {
  link_map* map = nullptr;
  if (module && dlinfo(module, RTLD_DI_LINKMAP, &map) != 0) return {};
  // The loader gives the main program an empty name, so that case and a null handle both end at
  // the program's own path.
  return map && *map->l_name ? map->l_name : platform::programPath();
}

}  // namespace stashroom
