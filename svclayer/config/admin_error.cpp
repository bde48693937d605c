// Which result code a message of the model stands for.
#include "svclayer/config/admin_error.h"

int32_t BRADM_ResultCodeOf(uint32_t module, uint32_t message) {
  using namespace svclayer;
  using enum protocol::AdminResult;
  static constexpr struct {
    uint32_t first, last;
    protocol::AdminResult code;
  } kOfModel[] = {{2, 2, Unexpected},
                  {3, 3, NoMemory},
                  {4, 4, InvalidArgument},
                  {20, 20, EntityNotFound},
                  {21, 21, AttributeNotFound},
                  {22, 22, EntityNotFound},
                  {23, 23, FileOperationFailed},
                  {24, 24, InvalidAttribute},
                  {25, 25, EntityNotFound},
                  {26, 26, FileOperationFailed},
                  {27, 27, CannotReadFile},
                  {28, 28, FileSyntax},
                  {29, 29, DuplicateEntity},
                  {30, 30, MissingKey},
                  {31, 31, FileOperationFailed},
                  {32, 32, WrongVersion},
                  {33, 33, FileChanged},
                  {40, 40, QueueFailed},
                  {41, 41, QueueTimedOut},
                  {42, 50, QueueFailed},
                  {85, 85, TraceCorrupt}};
  if (module == kServerAdministratorModule) return message;
  if (module == kMemoryModule && message == kOutOfMemoryMessage) return int32_t(NoMemory);
  for (const auto& row : kOfModel)
    if (module == kBREMDM_MODULE && message >= row.first && message <= row.last)
      return int32_t(row.code);
  return int32_t(Failed);
}
