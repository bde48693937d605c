// Which result code a message of the model stands for.
#include "svclayer/config/admin_error.h"

// Translates a message by its module. Any pair without a rule of its own becomes Failed, so a new
// message of the model needs a row here to be told apart.
int32_t BRADM_ResultCodeOf(uint32_t module, uint32_t message) {
  using namespace svclayer;
  using enum protocol::AdminResult;
  // The bare numbers are messages of the catalogue that our own code never raises.
  static constexpr struct {
    uint32_t first;
    protocol::AdminResult code;
    // A row without a third value stands for one message: {22, EntityNotFound} matches 22 alone,
    // while {42, QueueFailed, 50} matches the nine from 42 to 50.
    uint32_t last = first;
  } kOfModel[] = {
      {kBREMDM_ERR_UNEXPECTED, Unexpected},
      {kBREMDM_ERR_NO_MEMORY, NoMemory},
      {kBREMDM_ERR_INVALID_ARGUMENT, InvalidArgument},
      {kBREMDM_ERR_ENTITY_NOT_FOUND, EntityNotFound},
      {kBREMDM_ERR_VALUE_NOT_FOUND, AttributeNotFound},
      {22, EntityNotFound},
      {23, FileOperationFailed},
      {kBREMDM_ERR_UNKNOWN_ATTRIBUTE, InvalidAttribute},
      {25, EntityNotFound},
      {kBREMDM_ERR_CANNOT_WRITE, FileOperationFailed},
      {kBREMDM_ERR_CANNOT_READ, CannotReadFile},
      {kBREMDM_ERR_SYNTAX, FileSyntax},
      {kBREMDM_ERR_DUPLICATE_ENTITY, DuplicateEntity},
      {kBREMDM_ERR_MISSING_KEY, MissingKey},
      {31, FileOperationFailed},
      {kBREMDM_ERR_VERSION, WrongVersion},
      {kBREMDM_ERR_FILE_CHANGED, FileChanged},
      {kBREMDM_ERR_QUEUE, QueueFailed},
      {kBREMDM_ERR_QUEUE_TIMEOUT, QueueTimedOut},
      {42, QueueFailed, 50},  // with kBREMDM_ERR_SHARED_MONITOR and kBREMDM_ERR_NO_AGENT
      {kBREMDM_ERR_TRACE_CORRUPT, TraceCorrupt},
  };
  // These messages are passed through unchanged, as result codes already.
  if (module == kServerAdministratorModule) return message;
  if (module == kMemoryModule && message == kOutOfMemoryMessage) return int32_t(NoMemory);
  // The first row that matches wins, so an exception within a range must stand above it.
  for (const auto& row : kOfModel)
    if (module == kBREMDM_MODULE && message >= row.first && message <= row.last)
      return int32_t(row.code);
  return int32_t(Failed);
}
