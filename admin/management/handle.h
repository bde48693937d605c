// The management library stands between a tool's commands and the administration client. Each
// operation checks what it is asked against the configuration, and then makes its changes in one
// exchange, with a save behind them while auto-save is on. So a refused or failed operation changes
// nothing. This file has what all operations share: the library's state, the handle, and failures.
//
// An operation that fails throws Failure. Unless its header says otherwise it needs an active
// configuration. A handle belongs to one thread at a time, and handles share nothing that changes.
#pragma once

#include <exception>

#include "admin/client/attribute_information.h"

namespace admin {

// The oldest record, the cause, comes first.
struct Failure : std::exception {
  explicit Failure(ErrorRecords records) : records(std::move(records)) {}
  // The same failure with what it led to.
  Failure causing(const Failure& effect) const;
  const char* what() const noexcept override { return "an administration request failed"; }

  ErrorRecords records;
};

inline constexpr uint32_t kManagementModule = 73;
// Its messages; admin/messages has their texts and inserts.
enum class MAM_Error : int32_t {
  kNoMemory = 1,
  kInternal,
  kCannotOpen,
  kCannotLoad,
  kUnknownAttributeId,
  kNotANumber,
  kOutOfRange = 8,
  kNotAllowed,
  kNotABoolean = 11,
  kTooLong,
  kTypeNotSettable,
  kNoService = 15,
  kNoTemplate,
  kSecondAgent,
  kDeletingActiveService,
  kActivityUnknown,
  kForeignAttribute = 20,
  kHasValue,
  kKeyAttribute,
  kHasNoValue,
  kValueRequired,
  kMainframeConfiguration,
  kNotMonitored = 27,
  kDataSourceState,
  kDataSourceOfAgent,
  kNoEntityToChange = 31,
  kNoEntityToRead,
  kEntityExists,
  kUsedByService,
  kSubsystemRequired,
  kNoTraceLocation,
  kNoTraceConnection,
  kCannotOpenTrace,
  kNoSuchIndex = 40,
  kNoSession = 42,
  kNotActive,
  kBadNumber,
  kNoCredentials,
  kUnknownAttributeName,
  kNoAgent,
  kCannotReadSettings,
  kNotInitialised,
  kServiceExists = 50,
  kBadServiceName,
  kRunning,
  kNotRunning,
  kNoMonitorProfile,
  kMonitorProfileExists,
  kNoTraceProfile,
  kTraceProfileExists,
  kUndefinedAttribute,
  kUnusedDefinition,
  kAttributeListedTwice = 60,
  kDeletingDefault,
  kNoDataSourceToCopy,
  kNoSessionsNode,
  kDidNotStart,
  kUsedByDataSource,
  kCannotUseSettings,
  kServiceNamedAsWord,
  kNotAnswering,
  kPasswordNeedsTls,
};

enum class MAM_Mode { kNone = 1, kOffline, kLocal, kRemote, kSecureRemote };

// Overwrites a text that held a secret, and empties it.
void wipe(std::string& secret);

struct MAM_Credentials {
  std::string user;
  std::string password;

  ~MAM_Credentials() { wipe(password); }
};

// An administration handle that owns its connection, if it has one.
struct MAM_Link {
  MAM_Link() = default;
  MAM_Link(const MAM_Link&) = delete;
  ~MAM_Link();

  Connection connection = 0;
  BRADMCLT_Admin admin;
};

// All that lives from an activation to its close.
struct MAM_Activation {
  MAM_Mode mode;
  std::shared_ptr<MAM_Link> link;
  BRADMCLT_AttrInfoMap definitions;
  Entities entityTypes;
  bool hasKosGlobal = false;
  // Since the last save.
  bool isModified = false;
  std::vector<ServiceNames> deletedServices;

  // At a manager.
  std::string host;
  bool isSecure = false;
  std::string endpointService;  // the one that answers
  bool endpointIsAgent = false;
  MAM_Credentials credentials;
  // Of the running services that have a profile. Those that the agent watches share its link.
  std::map<std::string, std::shared_ptr<MAM_Link>> serviceLinks;
  std::map<std::string, Failure> linkFailures;  // why a service that should have a link has none
};

struct MAM_Handle {
  Catalogue messages;
  bool autoSave = true;
  std::unique_ptr<MAM_Activation> activation;

  MAM_Activation& active() const;
  BRADMCLT_Admin& admin() const { return active().link->admin; }
  Failure failure(MAM_Error error, std::initializer_list<std::string> inserts = {}) const;
  // Throws unless the result is Success: first the client's reasons, then the result's own message.
  void check(BRADMCLT_Result result, const BRADMCLT_Admin& source) const;
};

// ---- The library. These need no active configuration. ----

struct MAM_Library {
  std::string settingsFile;  // the tool's INI file
  std::string folder;        // the middleware client's
  std::string messageLibrary;
};
// Starts and ends the middleware client. No handle may be active at the end.
void MAM_Initialize(const MAM_Library& library);
void MAM_Terminate();
bool MAM_IsInitialised();
const MAM_Library& initialisedLibrary();

// Destroying a handle closes it.
MAM_Handle MAM_Handle_Create();
// Switching it on saves what was changed while it was off. If that fails, it stays off.
void MAM_SetAutoSave(MAM_Handle& handle, bool on);
MAM_Mode MAM_GetMode(const MAM_Handle& handle);
bool MAM_HasKosGlobal(const MAM_Handle& handle);

// ---- The active configuration ----

// Drops unsaved changes, ends the connections and wipes the password.
void MAM_Close(MAM_Handle& handle);
void MAM_Save(MAM_Handle& handle);

// What a failed request of the client reports: `reasons`, and the message of its result.
Failure MAM_ForwardAdminErrors(BRADMCLT_Result result, ErrorRecords reasons);

// Runs a builder of the client at once.
template <typename Builder, typename... Arguments>
void ask(const MAM_Handle& handle, BRADMCLT_Admin& admin, Builder builder,
         Arguments&&... arguments) {
  handle.check(builder(admin, nullptr, std::forward<Arguments>(arguments)...), admin);
}

// The requests of one exchange with the configuration.
class Exchange {
 public:
  explicit Exchange(const MAM_Handle& handle) : handle_(handle), admin_(handle.admin()) {}

  template <typename Builder, typename... Arguments>
  Exchange& add(Builder builder, Arguments&&... arguments) {
    handle_.check(builder(admin_, &list_, std::forward<Arguments>(arguments)...), admin_);
    return *this;
  }
  void run() { handle_.check(BRADMCLT_Admin_Execute(admin_, list_), admin_); }
  // Runs changes: with auto-save on, they are saved or not made.
  void commit() {
    (handle_.autoSave ? add(BRADMCLT_Admin_Save) : *this).run();
    handle_.active().isModified = !handle_.autoSave;
  }

 private:
  const MAM_Handle& handle_;
  BRADMCLT_Admin& admin_;
  BRADMCLT_AdminList list_;
};

}  // namespace admin
