// Starting the driver: where its files lie, which language its messages have, and their catalogue.
#include "odbc/framework/driver.h"

#include <mutex>
#include <utility>

#include "odbc/base/messages.h"
#include "platform/ini_file.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "svclayer/runtime/messages.h"

namespace odbc {
namespace {

constexpr char kMessageTable[] = "odbcfwk";
constexpr size_t kMessageUnits = 512;

MSGWICU_Handle* catalogue = nullptr;

std::optional<std::u16string> lookUpInCatalogue(MessageId id) {
  char16_t text[kMessageUnits];
  if (MSGWICU_LookupMsg(catalogue, id, MSGWICU_GetICULocale(), text, sizeof text, nullptr) < 0) {
    return std::nullopt;
  }
  return text;
}

// What one load of the library holds.
class LoadedDriver {
 public:
  // A process may end while its threads still use connections; nothing is released then.
  ~LoadedDriver() {
    if (driver_ && driver_->environments == 0) stop();
    static_cast<void>(driver_.release());
  }

  Driver* get() {
    const std::lock_guard held(mutex_);
    if (!driver_ && !start()) stop();
    return driver_.get();
  }

 private:
  bool start() {
    // unixODBC's installer library caches the settings that it reads, and would leak that memory
    // each time it is unloaded with us.
    if (const auto installer = platform::Library::load("libodbcinst.so.2")) installer.pin();
    DriverPaths paths = DriverPaths::of(platform::ownLibraryPath());
    // A driver without messages of its own takes the system's.
    if (!platform::isFile(paths.messageLibrary)) paths.messageLibrary = svclayer::kMessageLibrary;
    const std::string locale = messageLocale(paths.settingsFile);
    if (!locale.empty()) MSGWICU_SetICULocale(locale.c_str(), nullptr);
    if (!catalogue) catalogue = MSGWICU_Create(nullptr);
    if (!catalogue) return false;
    if (MSGWICU_Init(catalogue, paths.messageLibrary.c_str(), kMessageTable, nullptr)) return false;
    kvSetMessageCatalog(lookUpInCatalogue);
    driver_ = startDriver(paths);
    return driver_ != nullptr;
  }

  void stop() {
    driver_.reset();
    kvSetMessageCatalog(nullptr);
    if (catalogue) MSGWICU_Destroy(std::exchange(catalogue, nullptr));
  }

  std::mutex mutex_;
  std::unique_ptr<Driver> driver_;
};

}  // namespace

// Beside "lib/libodbcdriver.so" lie its messages, libodbcdriverm.so, and its settings,
// libodbcdriver.ini.
DriverPaths DriverPaths::of(const std::string& library) {
  const std::string folder(platform::folderOf(library));
  std::string_view name = platform::fileNameOf(library);
  name = name.substr(0, name.rfind(".so"));
  // A debugging build, named with a final "d", shares the files of the ordinary one.
  if (name.ends_with('d')) name.remove_suffix(1);
  const std::string stem = platform::joinPath(folder, name);
  return {library, folder.empty() ? "/" : folder, stem + "m.so", stem + ".ini"};
}

std::string messageLocale(const std::string& settingsFile) {
  constexpr size_t kLongestPart = 32;
  const auto settings = platform::IniFile::read(settingsFile);
  std::string locale;
  for (const char* key : {"Language", "Country", "Variant"}) {
    const std::string part = settings ? settings->value("i18n_messages", key) : "";
    if (part.empty() && locale.empty()) break;
    if (!part.empty()) locale += (locale.empty() ? "" : "_") + part.substr(0, kLongestPart);
  }
  return locale;
}

Driver* loadDriver() {
  static LoadedDriver loaded;
  return loaded.get();
}

}  // namespace odbc
