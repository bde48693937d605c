// What a service says about its database at the logon: the answers of SQLGetInfo, and the few items
// that tell the driver what it may ask for. Its data types are learnt only when they are needed.
#pragma once

#include "odbc/client/keywords.h"

namespace odbc::client {

// Doesn't change once it is loaded, so any thread may read it.
class ServerInformation {
 public:
  [[nodiscard]] bool fetchServerInfo(Session& session);
  bool isLoaded() const { return !items_.empty(); }

  // These take an item of the table, once it is loaded.
  int32_t number(int32_t id) const { return serverInfoItem(id).integer; }
  const std::string& text(int32_t id) const { return serverInfoItem(id).bytes; }

  // The information types that `answer` knows, for the framework's tables.
  static std::span<const InfoRow> informationTypes();
  InfoValue answer(SQLUSMALLINT type) const;

  bool keysetCursors() const { return number(kRSRVC_PID_KEYSETSIZE) > 0; }
  bool catalogsSupported() const { return number(kRSRVC_PID_MAX_CATALOG_NAME_LEN) != 0; }
  bool describesParameters() const { return number(kRSRVC_PID_DESCRIBE_PARAMETER) != 0; }

 private:
  const CCProvideItem& serverInfoItem(int32_t id) const;

  std::vector<CCProvideItem> items_;  // in the order of the table
};

// Tell the service which fields its descriptions of columns and of parameters are to have.
[[nodiscard]] bool defineColumnDescribe(Session& session);
[[nodiscard]] bool defineParamDescribe(Session& session);

}  // namespace odbc::client
