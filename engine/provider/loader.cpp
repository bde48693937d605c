/*
 * Starts the providers of an environment, finds them by name and ends them. The constructor loads
 * the module's library and collects its entries, hands the module's system table hooks to the
 * built-in store, and then starts the store and the module. A provider gets into `running_` only
 * after its entries were checked and its init succeeded, and lookup and shutdown work on that list
 * alone. The library has to stay loaded until the last exit call, since the entries, and perhaps
 * the store's hooks, point into it.
 */
#include "engine/provider/loader.h"

#include "engine/base/trace.h"
#include "engine/provider/default_tables.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr char kModuleProvider[] = "DAMIP";

// The first mandatory entry that the provider lacks, or null.
const char* missingEntry(const DamIpInterface& provider) {
// The name of the entry is also made into text, so that the failure can tell which export is
// missing.
#define ENTRY(entry) \
  if (!provider.entry) return "LFIP_" #entry;
  ENTRY(init) ENTRY(exit) ENTRY(getInfo) ENTRY(disconnect);
  ENTRY(startTransaction) ENTRY(endTransaction) ENTRY(execute);
#undef ENTRY
  // One of the two connect entries is enough. If both are missing, the narrow one is named.
  return provider.connect || provider.connectW ? nullptr : "LFIP_connect";
}

// The hook must hold its default before the call, as it is left alone when the library doesn't
// export the name.
template <class Entry>
void bindHook(const platform::Library& library, const char* name, Entry*& hook) {
  if (Entry* own = library.find<Entry>(name)) {
    hook = own;
  } else {
    TRACE(TM_INFORMATION,
          "IP did not implement Optional Interface %s. Default implementation will be used.", name);
  }
}

}  // namespace

ProviderTable::ProviderTable(XmTree& tree, const DamIpInterface& builtIn,
                             const std::string& modulePath) {
  TRACE(TM_CALL, "dam_init_ip() has been called");
  // The engine's own functions are put in first. They remain for each hook that the module lacks,
  // and for all of them when no module is loaded.
  DamIpInterface module{.name = kModuleProvider,
                        .execute_system_table_lf_types = executeDefaultTypes,
                        .map_system_table_lf_types = mapDefaultTypes,
                        .execute_system_table_lf_info = executeDefaultInfo,
                        .get_system_table_lf_info = getDefaultInfo};
  // Without a path nothing is tried, and moduleFailure_ stays empty.
  const bool loaded = !modulePath.empty() && ipRegisterInterface(modulePath, module);

  // The store answers LF_TYPES and LF_INFO as the module does.
  DamIpInterface store = builtIn;
#define ENTRY(entry) store.entry = module.entry;
  SYSTEM_TABLE_HOOKS(ENTRY)
#undef ENTRY
  running_.reserve(2);
  // The store goes first, so a lookup meets it before the module, and it is also the first to
  // exit.
  start(tree, std::move(store));
  if (loaded) start(tree, std::move(module));
}

ProviderTable::~ProviderTable() {
  TRACE(TM_CALL, "dam_exit_ip() has been called");
  for (const DamIpInterface& provider : running_) {
    const int status = provider.exit(provider.henv);
    if (status == DAM_SUCCESS) {
      TRACE(TM_INFORMATION, "%s driver exited successfully.", provider.name);
    } else if (status == DAM_FAILURE) {
      TRACE(TM_FATAL, "Error exiting the %s driver.", provider.name);
    }
  }
  if (library_) {
    // The library is let go only after the loop, as the module's exit function lies in it.
    library_ = {};
    TRACE(TM_INFORMATION, "dam_exit_ip() FreeLibrary returned. status=%d", 1);
  }
}

// False means only that the library could not be loaded. Missing mandatory entries come to light
// later, in `start`.
bool ProviderTable::ipRegisterInterface(const std::string& path, DamIpInterface& provider) {
  TRACE(TM_CALL | TM_INFORMATION, "%s() has been called", __func__);
  library_ = platform::Library::loadFrom(platform::ownLibraryFolder(), path);
  if (!library_) {
    moduleFailure_ = library_.reason();
    TRACE(TM_INFORMATION, "IP Library:<%s> could not be loaded. IP could not be initialized.",
          path);
    return false;
  }
  TRACE(TM_INFORMATION, "IP Library:<%s> loaded successfully.", path);
// An export that isn't found leaves null here, unlike the hooks below, which keep their defaults.
#define ENTRY(entry) provider.entry = library_.find<decltype(LFIP_##entry)>("LFIP_" #entry);
  PROVIDER_ENTRIES(ENTRY)
#undef ENTRY
#define ENTRY(entry) bindHook(library_, "LFIP_" #entry, provider.entry);
  SYSTEM_TABLE_HOOKS(ENTRY)
#undef ENTRY
  if (auto* ensureInit = library_.find<decltype(DllEnsureInit)>("DllEnsureInit")) {
    // This runs before `start` calls the module's init.
    TRACE(TM_INFORMATION, "Calling DllEnsureInit in DAM IP Library.");
    ensureInit();
  }
  return true;
}

// Works on its own copy: init writes `henv` into it, and the copy then moves to `running_`, where
// the destructor finds the handle for exit.
void ProviderTable::start(XmTree& tree, DamIpInterface provider) {
  // Checked before init, so that a provider in `running_` has all mandatory entries and they can
  // be called without a test.
  if (const char* missing = missingEntry(provider)) {
    moduleFailure_ = formatted("The module does not export %s.", missing);
    TRACE(TM_FATAL, "Invalid configuration for %s driver. Driver is being ignored", provider.name);
  } else if (provider.init(driverTraceIndex(), &tree, &provider.henv) != DAM_SUCCESS) {
    moduleFailure_ = "LFIP_init failed.";
    TRACE(TM_FATAL, "Error initializing the %s driver.", provider.name);
  } else {
    // What a provider supports is only asked once it is connected.
    TRACE(TM_INFORMATION,
          "%s driver present and initialized. Table FunctionSupport=0. Column OperatorSupport = 0",
          provider.name);
    running_.push_back(std::move(provider));
  }
}

// The pointer leads into `running_`, which doesn't change after the constructor, so it is good for
// as long as this table lives.
const DamIpInterface* ProviderTable::getProviderFunction(std::string_view name) const {
  TRACE(TM_CALL, "dam_get_ip_function(%s) has been called", name);
  for (const DamIpInterface& provider : running_) {
    if (platform::equalsIgnoreCase(provider.name, name)) return &provider;
  }
  TRACE(TM_INFORMATION, "IP for Database Type:%s not found", name);
  return nullptr;
}

}  // namespace engine
