// The driver's connection keywords, and the attributes of a service's data source that stand in for
// those which neither the connection string nor the data source gives.
#pragma once

#include "odbc/client/session.h"
#include "odbc/framework/connection/connection.h"

namespace odbc::client {

// The moments at which output parameters are returned.
enum OutputMoment : uint32_t { kAtExecution = 1, kAtEndOfResult = 2, kAfterAllResults = 4 };

// Who logs on where. The logon id and the password are the framework's.
struct LogonKeywords : SessionOptions {
  OptionalText hostLogonId, hostPassword, newPassword;
  OptionalText dbLogonId, dbPassword, databaseName, customProperties;
};

struct DriverSwitches {
  bool enableDescribeParam = false;
  bool fixCharTrim = false;
  bool fetchNextOnly = false;
  bool blockFetchForUpdate = true;
  bool badParamDescribe54 = false;
  bool accessCreateParams = false;
  bool padBlanksInBytes = false;
  bool disableStaticCursor = false;
  int64_t staticCursorLongColBytes = 4096;
  int64_t getOutputParams = kAtExecution | kAtEndOfResult | kAfterAllResults;
  int64_t transliterationWorkaround = 0;
  int64_t limitParameterBindSize = 0;
  int64_t limitCursorColumnSize = 0;
};

// What the service says about the data source before the database logon.
struct ServerDataSource {
  static std::optional<ServerDataSource> load(Session& session);

  KvValueParserW keywords = KvValueParserW::forConnectString();
  std::u16string customProperties;
  int32_t queryTimeout = 0;
  uint32_t logonKinds = 0;  // LogonKinds
};

// Reads keywords from wherever the framework finds them.
class KeywordReader {
 public:
  KeywordReader(BaseConnection& connection, KvValueParserW* dictionary)
      : connection_(connection), dictionary_(dictionary) {}

  // Once a lookup has failed, with a diagnostic, `failed` is true and nothing more is found.
  OptionalText find(std::u16string_view longName, std::u16string_view shortName);
  bool failed() const { return failed_; }

  void readServer(LogonKeywords& keywords);
  void readDatabase(LogonKeywords& keywords);
  void readSwitches(DriverSwitches& switches);
  // The server's list of "name=value;...", with the values that the client gives instead.
  std::u16string mergeCustomProperties(std::u16string_view ofServer);

 private:
  int64_t number(std::u16string_view longName, std::u16string_view shortName, int64_t fallback,
                 bool isSigned);

  BaseConnection& connection_;
  KvValueParserW* dictionary_;
  bool failed_ = false;
};

}  // namespace odbc::client
