// Takes a logon's settings from its data source, and its credentials from the request.
#include "svclayer/service/logon.h"

#include <unistd.h>

#include <algorithm>

#include "platform/text.h"
#include "svclayer/service/bridge/database_logon.h"
#include "svclayer/service/connection.h"

namespace svclayer {
namespace {

// Blank entries are dropped and the order is kept: "SALES, ,current schema" gives two entries,
// SALES and one marked as the current schema, since that name is compared without regard to case.
std::vector<FilterEntry> parseFilter(std::string_view list) {
  std::vector<FilterEntry> entries;
  while (!list.empty()) {
    const size_t comma = list.find(',');
    const std::string_view entry = platform::trim(list.substr(0, comma));
    // After the last entry there is no comma, and npos + 1 would wrap to 0, remove nothing and
    // loop forever.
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

using Property = std::pair<std::string_view, std::string_view>;

// Of a text such as "a=1;b=2".
std::vector<Property> propertiesOf(std::string_view list) {
  // The pairs are views into `list`, so its text must outlive them. "a=1;b;=3" gives a with "1"
  // and b with an empty value; the item without a name is skipped.
  std::vector<Property> properties;
  while (!list.empty()) {
    const std::string_view item = list.substr(0, list.find(';'));
    const std::string_view name = item.substr(0, item.find('='));
    // The value starts after the first equals sign, so "a=x=y" gives "x=y". The minimum keeps the
    // start within an item that has no equals sign.
    if (!name.empty())
      properties.emplace_back(name, item.substr(std::min(name.size() + 1, item.size())));
    list.remove_prefix(std::min(item.size() + 1, list.size()));
  }
  return properties;
}

// A data source that names custom properties gets just those, each with the client's value or its
// own. One that names none leaves them to the client.
std::string customPropertiesOf(const Settings& dataSource, std::string_view ofClient) {
  // Kept in a variable because the properties parsed from it are views into this string.
  const std::string allowed = dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES);
  const std::vector<Property> given = propertiesOf(ofClient);
  std::string merged;
  for (const Property& property : propertiesOf(allowed)) {
    // With "a=1;b=2" in the data source and "B=5;c=9" from the client, the result is "a=1;b=5": b
    // takes the client's value under the data source's spelling, and c is dropped. If the client
    // repeats a name, its first value counts.
    const auto same = std::ranges::find_if(given, [&](const Property& own) {
      return platform::equalsIgnoreCase(own.first, property.first);
    });
    merged.append(merged.empty() ? "" : ";").append(property.first).append("=");
    merged.append((same == given.end() ? property : *same).second);
  }
  return merged.empty() ? std::string(ofClient) : merged;
}

LogonArguments argumentsOf(const Settings& dataSource, LogonMethod method,
                           const AttributeList& request) {
  // Keeps an attribute that is missing from the request apart from one that is present but empty.
  const auto text = [&](uint32_t id) -> std::optional<std::string> {
    if (!request.find(id)) return std::nullopt;
    return request.text(id);
  };
  const bool ownNames = method == LogonMethod::DatabaseWithDbUid;
  LogonArguments arguments{
      .catalog = request.text(kBREM_ATTRIB_BREMDATASOURCE_CURRENTCATALOG),
      .customProperties = customPropertiesOf(
          dataSource, request.text(kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES))};
  // An anonymous logon leaves user and password unset, even if the request carries them.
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
  // The entry stays in the filter; the client just gets a warning. Schema patterns are not checked
  // for wildcards.
  for (const FilterEntry& entry : tableTypeFilter)
    if (entry.pattern.find_first_of(u"%_") != entry.pattern.npos)
      diagnostics.warn(message::kWildcardInTableType, platform::toUtf8(entry.pattern));

  SessionEvents& events = connection.events;
  events.raise(kBREV_DATASOURCE_SET, [&](AttributeList& attributes) {
    attributes.add(kBREM_EVATTRIB_DATASOURCENAME, connection.dataSourceName);
  });
  events.raise(kBREV_SESSION_IDENTIFICATION, [&](AttributeList& attributes) {
    // A client over the network doesn't tell its process.
    attributes.add(kBREM_EVATTRIB_CLIENTAPPLNAME, connection.applicationName)
        .add(kBREM_EVATTRIB_CLIENTAPPLID, connection.peer ? "" : std::to_string(getpid()))
        .add(kBREM_EVATTRIB_SESSIONTOKEN, sessionToken());
  });

  const LogonArguments arguments = argumentsOf(dataSource, method, request);
  try {
    // The bridge receives this object while `database` is still null, but the mode, filters and
    // other settings above are already in place.
    database = BREMDB_Logon(*this, arguments);
  } catch (const Diagnostic& refusal) {
    // Diagnostic puts the SQLSTATE in brackets at the front of its text, which the prefix test
    // below relies on.
    const std::string reason = platform::toUtf8(refusal.text);
    // Only a refused name or password (SQLSTATE 28000) counts towards the limit on attempts.
    connection.authentication.noteFailure(arguments.user.value_or(connection.authentication.user()),
                                          reason, reason.starts_with("[28000]"));
    // Leaving the constructor this way means the destructor doesn't run, so a refused logon raises
    // neither the started nor the stopped event.
    throw;
  }
  events.raise(kBREV_DBMS_SESSION_STARTED, [&](AttributeList& attributes) {
    attributes.add(kBREM_EVATTRIB_DBMSSESSION, std::to_string(connection.number))
        .add(kBREM_EVATTRIB_DBMSUSER, platform::toUtf8(database->user));
  });
}

std::string BREMLOGON::sessionToken() const {
  // Process 4321 and session 17 give "4321-17". The process number keeps sessions with equal
  // numbers in different processes apart.
  return std::to_string(getpid()) + '-' + std::to_string(connection.number);
}

BREMLOGON::~BREMLOGON() {
  // The event below is raised whether or not there is still a database session to log off, so it
  // pairs with the started event of the constructor.
  if (database) applyLogoffBehaviour(*this);
  connection.events.raise(kBREV_DBMS_SESSION_STOPPED);
}

// Values go to one of three places: the read-only mode to its own field, the client value to
// `items`, and the rest to the bridge.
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
  // Looked up with find, so that asking for an unknown item doesn't add an empty one that would
  // then hide the bridge's answer.
  const auto own = items.find(id);
  return own != items.end() ? own->second : BREMDB_GetLogonInfo(*this, id);
}

}  // namespace svclayer
