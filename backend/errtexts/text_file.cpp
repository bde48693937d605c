// Which file answers for a catalogue: that of the current language, or where this is missing or
// lacks the message, that of the default language. Readers are cached by name.
#include "errtexts/text_file.h"

#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "backend/errtexts/catalogue.h"
#include "backend/errtexts/undefined_error.h"
#include "hostlayer/conversions.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/text.h"
#include "stashroom/path_finder.h"

using errtexts::Catalogue;

struct DorvServerTextFile::State {
  // Returns the errno of a failed open. A damaged file opens, but gives no catalogue.
  int load(const std::string& path) {
    constexpr off_t kLargestFile = INT32_MAX;
    platform::File file = platform::File::tryOpen(path, O_RDONLY | O_NONBLOCK);
    if (!file) return errno;
    const auto status = platform::FileStatus::of(file.descriptor());
    if (!status.isRegular() || status.st_size > kLargestFile) return 0;
    try {
      catalogue = Catalogue::from(file.readRest());
    } catch (const std::system_error& failure) {
      return failure.code().value();
    }
    return 0;
  }

  void open(const std::string& name, const std::string& current, const std::string& fallback) {
    shownPath = current + name;
    if (!companion || load(current + name) != 0) openError = load(fallback + name);
    if (companion) companion->state_->open(name, current, fallback);
  }

  std::string text(long number, bool& found) const {
    found = false;
    if (!catalogue) return errtexts::cannotOpenText(number, shownPath, openError);
    if (companion && !catalogue->lists(number)) return companion->state_->text(number, found);
    const std::string message = catalogue->text(number);
    found = !message.empty();
    return found ? errtexts::inActiveEncoding(message) : errtexts::notFoundText(number, shownPath);
  }

  std::optional<Catalogue> catalogue;
  std::string shownPath;  // in the current language's folder, whichever file has been read
  int openError = 0;
  std::unique_ptr<DorvServerTextFile> companion;
};

DorvServerTextFile::DorvServerTextFile(bool isCompanion) : state_(std::make_unique<State>()) {
  if (!isCompanion) state_->companion = std::make_unique<DorvServerTextFile>(true);
}

DorvServerTextFile::~DorvServerTextFile() = default;

DorvServerTextFile* DorvServerTextFile::FindFile(const char* catalogue) {
  // Never destroyed, since errors are also raised while the process ends.
  struct Cache {
    std::mutex mutex;
    std::string defaultFolder;                             // as it was at the first look-up
    std::map<std::string, DorvServerTextFile*> byName;     // the readers in use
    std::vector<std::unique_ptr<DorvServerTextFile>> all;  // another thread may hold an old one
  };
  static Cache& cache = *new Cache;

  // The finder has a lock that callers may hold, so it is asked before ours is taken.
  PathFinder& finder = *PathFactory::getPathInstance();
  const std::string& current = finder.GetStringTablePathEx().GetU8();
  const std::string& fallback = finder.GetDefaultStringTablePathEx().GetU8();
  std::string name;
  DORVMBGenericToU8(nullptr, name, std::string(platform::viewOf(catalogue)));

  const std::lock_guard lock(cache.mutex);
  if (cache.defaultFolder.empty()) cache.defaultFolder = fallback;
  DorvServerTextFile*& reader = cache.byName[name];
  if (!reader || reader->state_->shownPath != current + name) {
    auto fresh = std::make_unique<DorvServerTextFile>(false);
    fresh->state_->open(name, current, cache.defaultFolder);
    reader = cache.all.emplace_back(std::move(fresh)).get();
  }
  return reader;
}

char* DorvServerTextFile::GetMessageText(long number, bool& found) const {
  const std::string text = state_->text(number, found);
  return std::strcpy(new char[text.size() + 1], text.c_str());
}
