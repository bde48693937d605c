// How the model, the events and the management of services fail. Inside the library a failure is
// thrown; every exported function turns it into a record on the caller's stack and returns 1.
#pragma once

#include <stdexcept>
#include <string>
#include <system_error>

#include "svclayer/protocol/protocol.h"
#include "svclayer/runtime/errors.h"

// The module of the model and the events in error records, and its messages. The parameter of a
// message is one text that names the object.
constexpr int kBREMDM_MODULE = svclayer::kCommonLibraryModule;
enum BREMDM_Message : int {
  kBREMDM_ERR_NO_SHARED_MONITOR = 1,
  kBREMDM_ERR_UNEXPECTED = 2,
  kBREMDM_ERR_NO_MEMORY = 3,
  kBREMDM_ERR_INVALID_ARGUMENT = 4,
  kBREMDM_ERR_NODE_NOT_FOUND = 10,
  kBREMDM_ERR_ENTITY_NOT_FOUND = 20,
  kBREMDM_ERR_VALUE_NOT_FOUND = 21,
  kBREMDM_ERR_UNKNOWN_ATTRIBUTE = 24,
  kBREMDM_ERR_CANNOT_WRITE = 26,
  kBREMDM_ERR_CANNOT_READ = 27,
  kBREMDM_ERR_SYNTAX = 28,
  kBREMDM_ERR_DUPLICATE_ENTITY = 29,
  kBREMDM_ERR_MISSING_KEY = 30,
  kBREMDM_ERR_VERSION = 32,
  kBREMDM_ERR_FILE_CHANGED = 33,
  kBREMDM_ERR_QUEUE = 40,
  kBREMDM_ERR_QUEUE_TIMEOUT = 41,
  kBREMDM_ERR_SHARED_MONITOR = 45,
  kBREMDM_ERR_NO_AGENT = 46,
  kBREMDM_ERR_UNKNOWN_VARIABLE = 60,
  kBREMDM_ERR_SYNTAX_AT = 65,
  kBREMDM_ERR_UNKNOWN_ACTION = 68,
  kBREMDM_ERR_BAD_PARAMETER = 69,
  kBREMDM_ERR_NO_TRACE = 83,
  kBREMDM_ERR_TRACE_CORRUPT = 85,
  kBREMDM_ERR_EXPORT_OPEN = 86,
  kBREMDM_ERR_EXPORT_CLOSE = 87,
};

// The result code that stands for a message of any module.
SVCLAYER_API int32_t BRADM_ResultCodeOf(uint32_t module, uint32_t message);

namespace svclayer {

// Its text names the object: for a fault in a file, the file and the line.
struct AdminError : std::runtime_error {
  AdminError(BREMDM_Message number, const std::string& text)
      : runtime_error(text), module(kBREMDM_MODULE), number(number) {}
  AdminError(protocol::AdminResult code, const std::string& text)
      : runtime_error(text), module(kServerAdministratorModule), number(int(code)) {}

  int module;
  int number;
};

// Runs the body of an exported function: 0, or 1 after recording what it threw. A failure of the
// system becomes `ofSystem`.
template <typename Body>
int reportingAdminErrors(ERRLIB_ErrorStack* errors, Body body,
                         BREMDM_Message ofSystem = kBREMDM_ERR_UNEXPECTED,
                         const char* function = __builtin_FUNCTION()) {
  try {
    body();
    return 0;
  } catch (const AdminError& error) {
    return pushError(errors, error.module, error.number, {.params = error.what()}, function);
  } catch (const std::system_error& error) {
    return pushError(errors, kBREMDM_MODULE, ofSystem, {.params = error.what()}, function);
  } catch (const std::bad_alloc&) {
    return pushError(errors, kBREMDM_MODULE, kBREMDM_ERR_NO_MEMORY, {}, function);
  }
}

inline void requireArguments(bool given) {
  if (!given) throw AdminError(kBREMDM_ERR_INVALID_ARGUMENT, "");
}

}  // namespace svclayer
