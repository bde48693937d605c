// Takes a logon's settings from its data source, and its credentials from the request.
#include "svclayer/service/logon.h"

#include "platform/text.h"
#include "svclayer/service/bridge/database_logon.h"
#include "svclayer/service/connection.h"

namespace svclayer {
namespace {

std::vector<FilterEntry> parseFilter(std::string_view list) {
  std::vector<FilterEntry> entries;
  while (!list.empty()) {
    const size_t comma = list.find(',');
    const std::string_view entry = platform::trim(list.substr(0, comma));
    list.remove_prefix(comma == list.npos ? list.size() : comma + 1);
    if (!entry.empty())
      entries.push_back(
          {platform::toUtf16(entry), platform::equalsIgnoreCase(entry, "CURRENT SCHEMA")});
  }
  return entries;
}

ReadOnlyMode readOnlyModeOf(const Settings& dataSource) {
  return ReadOnlyMode(dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_READONLY));
}

LogonArguments argumentsOf(LogonMethod method, const AttributeList& request) {
  const auto text = [&](uint32_t id) -> std::optional<std::string> {
    if (!request.find(id)) return std::nullopt;
    return request.text(id);
  };
  const bool ownNames = method == LogonMethod::DatabaseWithDbUid;
  LogonArguments arguments{
      .catalog = request.text(kBREM_ATTRIB_BREMDATASOURCE_CURRENTCATALOG),
      .customProperties = request.text(kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES)};
  if (method != LogonMethod::Anonymous) {
    arguments.user = text(ownNames ? kBRSEC_ATTRIB_DBUID : kBRSEC_ATTRIB_UID);
    arguments.password = text(ownNames ? kBRSEC_ATTRIB_DBPWD : kBRSEC_ATTRIB_PWD);
  }
  return arguments;
}

}  // namespace

BREMLOGON::BREMLOGON(BREMCONN& connection, const Settings& dataSource, const AttributeList& request)
    : connection(connection),
      trace(connection.trace),
      diagnostics(connection.diagnostics),
      dataSource(dataSource),
      method(LogonMethod(dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_LOGONMETHOD))),
      readOnly(readOnlyModeOf(dataSource)),
      timestampsAsStrings(dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_TSASSTRING)),
      schemaFilter(parseFilter(dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_SCHEMAFILTER))),
      tableTypeFilter(parseFilter(dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_TABLETYPEFILTER))) {
  for (const FilterEntry& entry : tableTypeFilter)
    if (entry.pattern.find_first_of(u"%_") != entry.pattern.npos)
      diagnostics.warn(message::kWildcardInTableType, platform::toUtf8(entry.pattern));
  database = BREMDB_Logon(*this, argumentsOf(method, request));
}

BREMLOGON::~BREMLOGON() {
  if (database) applyLogoffBehaviour(*this);
}

void BREMLOGON::setItem(int32_t id, const Value& value) {
  // A client may bind itself to reading, but cannot lift what the data source forbids.
  if (id == protocol::kRSRVC_PID_READ_ONLY)
    readOnly = value.integer ? ReadOnlyMode::Select : readOnlyModeOf(dataSource);
  else if (id == protocol::kRSRVC_PID_CLIENT_VALUE)
    items[id] = value;
  else
    BREMDB_SetLogonInfo(*this, id, value);
}

Value BREMLOGON::item(int32_t id) {
  const auto own = items.find(id);
  return own != items.end() ? own->second : BREMDB_GetLogonInfo(*this, id);
}

}  // namespace svclayer
