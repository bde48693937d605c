// Why a request failed. The administration client answers with a result code, which is a message of
// the server administrator's module; the records behind that code name the file, line or object.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "odbc/client/middleware/administration.h"
#include "svclayer/runtime/owned.h"

namespace admin {

using odbc::middleware::BRADMCLT_Result;
using Connection = odbc::middleware::Handle;

struct ErrorRecord {
  uint32_t module;
  int32_t number;
  std::string text = {};       // when it is empty, the catalogue has it
  std::string parameter = {};  // for the catalogue's text
  std::string function = {};
  uint32_t line = 0;
};
using ErrorRecords = std::vector<ErrorRecord>;

// Empties the stack, oldest record first.
ErrorRecords takeErrors(ERRLIB_ErrorStack* stack);
// The diagnostics of the connection's last request.
ErrorRecords errorsOfConnection(Connection connection);

// The result code for the newest record of the stack.
BRADMCLT_Result BRADMCLT_MapError(ERRLIB_ErrorStack* stack);
// The same, for work done in this process: the stack goes to the client's log and into `reasons`.
BRADMCLT_Result noteLocalFailure(ERRLIB_ErrorStack* stack, ErrorRecords& reasons);

// The texts of a message library. Any thread may read them.
class Catalogue {
 public:
  // Pushes its reasons when it fails, and then has no texts.
  bool load(const std::string& library, ERRLIB_ErrorStack* errors);
  explicit operator bool() const { return handle_ != nullptr; }

  // Each "%s" or "%d" takes the next insert, whole. Empty when there is no such message.
  std::string text(uint32_t module, int32_t number,
                   std::span<const std::string> inserts = {}) const;
  // Never empty. A parameter for which the text has no place is put behind it, as a manager does.
  std::string textOf(const ErrorRecord& record) const;

 private:
  svclayer::Owned<MSGWICU_Handle> handle_;
};

// `pattern` with the inserts in the places of its "%s" and "%d".
std::string withInserts(std::string_view pattern, std::span<const std::string> inserts);

}  // namespace admin
