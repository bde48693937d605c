// A logon: one session of a connection with the database behind a data source.
#pragma once

#include <map>
#include <memory>

#include "svclayer/config/settings.h"
#include "svclayer/service/diagnostics.h"
#include "svclayer/service/trace.h"
#include "svclayer/service/value.h"

namespace svclayer {

class BREMCONN;
struct BREMDBLOGON;

// The numbers are those of the data source's choices.
enum class LogonMethod { DatabaseWithUid = 1, DatabaseWithDbUid, OsIntegrated, Anonymous };
enum class ReadOnlyMode { No, Select, SelectAndBatches, Dbms };
enum class LogoffBehaviour { NotSet, Commit, Rollback };

// One entry of a data source's schema or table-type filter.
struct FilterEntry {
  std::u16string pattern;
  // Stands for the name of the current user.
  bool isCurrentSchema;
};

// One thing that the client wants to know of each column or parameter.
struct DescribeField {
  protocol::DescribeId id;
  protocol::ValueType type;
};

struct BREMLOGON {
  // Logs on with the attributes of the client's request. Throws what goes wrong.
  BREMLOGON(BREMCONN& connection, const Settings& dataSource, const AttributeList& request);
  // Unless BREMDB_Logoff was called, logs off as the data source wants it for a lost client. The
  // logon's statements must be gone.
  ~BREMLOGON();

  // The items of Provide. One that nobody knows is null.
  void setItem(int32_t id, const Value& value);
  Value item(int32_t id);
  // Names the session alike to the monitor and to the provider. It proves nothing.
  std::string sessionToken() const;

  BREMCONN& connection;
  BREMTRACE& trace;
  BREMDIAG& diagnostics;
  const Settings dataSource;
  const LogonMethod method;
  ReadOnlyMode readOnly;
  const bool timestampsAsStrings;
  const std::vector<FilterEntry> schemaFilter;
  const std::vector<FilterEntry> tableTypeFilter;

  std::vector<DescribeField> columnDescribeFields;
  std::vector<DescribeField> parameterDescribeFields;
  // What the client has set and the bridge doesn't answer.
  std::map<int32_t, Value> items;

  std::unique_ptr<BREMDBLOGON> database;
};

}  // namespace svclayer
