// The test provider's entry points. They also hold the engine to the order of its calls.
#include <functional>

#include "tests/support/provider/width.h"

using namespace provider;

namespace {

// Connections with one schema path share their tables for as long as the engine runs.
struct Environment {
  std::mutex mutex;
  std::map<std::string, std::shared_ptr<Database>> databases;
};

Connection& connectionOf(IP_HDBC handle) { return *static_cast<Connection*>(handle); }

template <class Work>
int guard(DAM_HDBC hdbc, DAM_HSTMT hstmt, Work work) {
  try {
    if constexpr (std::is_void_v<decltype(work())>) {
      return work(), DAM_SUCCESS;
    } else {
      return work();
    }
  } catch (const Refusal& refusal) {
    if (!refusal.text.empty()) addError(hdbc, hstmt, refusal);
    return refusal.status;
  } catch (const std::exception& error) {
    addError(hdbc, hstmt, {"HY000", error.what()});
    return DAM_FAILURE;
  }
}

template <class Work>
int enter(IP_HDBC handle, DAM_HSTMT hstmt, Work work) {
  Connection& connection = connectionOf(handle);
  return guard(connection.handle, hstmt, [&] { return work(connection); });
}

// The wide items of information are the narrow ones in another form.
int narrowItem(int item) {
  constexpr int kNarrow[] = {IP_INFO_QUALIFIER_NAME, IP_INFO_OWNER_NAME, IP_INFO_QUALIFIER_TERM,
                             IP_INFO_OWNER_TERM};
  const size_t place = item - IP_INFO_QUALIFIER_NAMEW;
  return place < std::size(kNarrow) ? kNarrow[place] : item;
}

bool isText(int item) {
  return item == IP_INFO_QUALIFIER_NAME || item == IP_INFO_OWNER_NAME ||
         item == IP_INFO_QUALIFIER_TERM || item == IP_INFO_OWNER_TERM;
}

int execute(Connection& connection, DAM_HSTMT hstmt, int type, int64_t& rows) {
  switch (type) {
    case DAM_SET_QUERY_MODE:
      return dam_setOption(DAM_STMT_OPTION, hstmt, DAM_STMT_OPTION_PASSTHROUGH_QUERY,
                           canRunWholeQuery(connection, hstmt));
    case DAM_START_QUERY:
      connection.note("start", tableNameOf(hstmt).name);
      if (!connection.supports(IP_TABLE_SUPPORT_END_QUERY)) return DAM_SUCCESS;
      if (!connection.startedQueries.insert(hstmt).second) refuse("HY010", "Started twice");
      return DAM_SUCCESS;
    case DAM_END_QUERY:
      if (!connection.startedQueries.erase(hstmt) &&
          connection.supports(IP_TABLE_SUPPORT_START_QUERY))
        refuse("HY010", "Ended, but not started");
      if (connection.takeCursor(hstmt)) refuse("HY010", "Ended, but not closed");
      connection.note("end", tableNameOf(hstmt).name);
      return DAM_SUCCESS;
    case DAM_CLOSE:
      if (!connection.takeCursor(hstmt)) refuse("HY010", "Nothing to close");
      connection.note("close", tableNameOf(hstmt).name);
      return DAM_SUCCESS;
  }
  if (ask<int16_t>(nullptr, hstmt, DAM_INFO_PASSTHROUGH_MODE)) {
    rows = runWholeStatement(connection, hstmt, type);
  } else if (type == DAM_INSERT || type == DAM_UPDATE || type == DAM_DELETE) {
    rows = changeTable(connection, hstmt, type);
  } else {
    return readTable(connection, hstmt, type);
  }
  return DAM_SUCCESS;
}

}  // namespace

int LFIP_init(int, XM_TREE, IP_HENV* henv) {
  *henv = new Environment;
  return DAM_SUCCESS;
}

int LFIP_exit(IP_HENV henv) {
  delete static_cast<Environment*>(henv);
  return DAM_SUCCESS;
}

int W(LFIP_connect)(DAM_HDBC hdbc, IP_HENV henv, XM_TREE, const Unit*, const Unit* user,
                    const Unit* password, const Unit*, const Unit* properties,
                    const Unit* customProperties, IP_HDBC* ipHdbc) {
  return guard(hdbc, nullptr, [&] {
    char path[4096];
    check(dam_getInfo(hdbc, nullptr, DAM_INFO_SCHEMA_PATH, path, sizeof path, nullptr));
    Environment& environment = *static_cast<Environment*>(henv);
    const std::lock_guard lock(environment.mutex);
    std::shared_ptr<Database>& database = environment.databases[path];
    if (!database) database = std::make_shared<Database>();

    auto connection = std::make_unique<Connection>(hdbc, database);
    connection->support[IP_SUPPORT_UNICODE_INFO] = kIsWide;
    connection->runScript(narrow(properties) + ";" + narrow(customProperties));
    connection->note("connect",
                     narrow(user) + (narrow(password).empty() ? "" : " ") + narrow(password));
    *ipHdbc = connection.release();
  });
}

int LFIP_disconnect(DAM_HDBC hdbc, IP_HDBC ipHdbc) {
  const std::unique_ptr<Connection> connection(&connectionOf(ipHdbc));
  return guard(hdbc, nullptr, [&] { connection->note("disconnect"); });
}

int LFIP_getSupport(IP_HDBC ipHdbc, int question, int* answer) {
  if (connectionOf(ipHdbc).supports(question)) *answer = true;
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV, IP_HDBC ipHdbc, void*, int item, void* buffer, int size, int* length) {
  return enter(ipHdbc, nullptr, [&](Connection& connection) -> int {
    const auto found = connection.information.find(narrowItem(item));
    if (found == connection.information.end()) return DAM_NOT_AVAILABLE;
    connection.note("get", std::to_string(found->first));
    const std::string& text = found->second;
    const Cell answer = item != found->first ? Cell::of(SQL_WCHAR, widen(text).c_str(), XO_NTS)
                        : isText(item)       ? Cell::ofText(text)
                        : item == IP_INFO_TXN_ISOLATION
                            ? Cell::ofNumber<int32_t>(SQL_INTEGER, std::stoi(text))
                            : Cell::ofNumber<int16_t>(SQL_SMALLINT, std::stoi(text));
    const std::string bytes =
        answer.bytes + std::string(item != found->first ? 2 : isText(item), 0);
    if (std::ssize(bytes) > size) refuse("HY090", "The buffer is too small");
    bytes.copy(static_cast<char*>(buffer), bytes.size());
    if (!isText(found->first)) *length = bytes.size();
    return DAM_SUCCESS;
  });
}

int LFIP_setInfo(IP_HENV, IP_HDBC ipHdbc, void*, int item, const void* value, int) {
  return enter(ipHdbc, nullptr, [&](Connection& connection) {
    const std::string text = item != narrowItem(item) ? narrow(static_cast<const DAM_WCHAR*>(value))
                             : isText(item)           ? static_cast<const char*>(value)
                                            : std::to_string(*static_cast<const int32_t*>(value));
    connection.note("set " + std::to_string(narrowItem(item)), text);
    connection.information[narrowItem(item)] = text;
  });
}

int LFIP_startTransaction(DAM_HDBC, IP_HDBC ipHdbc) {
  return enter(ipHdbc, nullptr, startTransaction);
}

int LFIP_endTransaction(DAM_HDBC, IP_HDBC ipHdbc, int kind) {
  return enter(ipHdbc, nullptr, std::bind(endTransaction, std::placeholders::_1, kind));
}

int LFIP_xa(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int operation, const DamXid* xid, int32_t flags) {
  return enter(ipHdbc, hstmt, [&](Connection& connection) {
    return runXaOperation(connection, hstmt, operation, xid, flags);
  });
}

int LFIP_execute(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, DAM_HCOL, int64_t* rows) {
  return enter(ipHdbc, hstmt, [&](Connection& self) { return execute(self, hstmt, type, *rows); });
}

int LFIP_procedure(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows) {
  return enter(ipHdbc, hstmt,
               [&](Connection& self) { return callProcedure(self, hstmt, type, *rows); });
}

int LFIP_procedure_dynamic(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows) {
  return LFIP_procedure(ipHdbc, hstmt, type, rows);
}

int W(LFIP_schema)(DAM_HDBC, IP_HDBC ipHdbc, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                   DAM_OBJ search) {
  return enter(ipHdbc, nullptr, [&](Connection& self) {
    describeSchema(self, {tree, kind, list, search});
  });
}

int W(LFIP_schemaEx)(DAM_HSTMT hstmt, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  return enter(ask<IP_HDBC>(nullptr, hstmt, DAM_INFO_IP_HDBC), hstmt, [&](Connection& connection) {
    const auto [procedure, result] = nextResultOf(connection, hstmt);
    describeResult({tree, kind, list, search}, procedure, *result);
  });
}

int LFIP_ddl(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t*) {
  return enter(ipHdbc, hstmt, [&](Connection& connection) { define(connection, hstmt, type); });
}

int LFIP_dcl(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t*) {
  return enter(ipHdbc, hstmt, [&](Connection& connection) {
    connection.note("dcl " + std::to_string(type) + describeAccessControl(hstmt));
  });
}

int W(LFIP_privilege)(IP_HDBC ipHdbc, int type, const Unit* user, const Unit*, const Unit*,
                      const Unit* name) {
  return enter(ipHdbc, nullptr, [&](Connection& connection) {
    connection.note("may " + narrow(user) + " " + std::to_string(type), narrow(name));
  });
}

// The one native command is "PROVIDER" and a script.
int W(LFIP_native)(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int mode, const Unit* command, int64_t* rows) {
  return enter(ipHdbc, hstmt, [&](Connection& connection) -> int {
    constexpr std::string_view kKeyword = "PROVIDER ";
    const std::string text = narrow(command);
    connection.note(mode == DAM_NC_VALIDATE ? "offered" : "native", text);
    if (!text.starts_with(kKeyword)) return DAM_NOT_AVAILABLE;
    if (mode == DAM_NC_VALIDATE) return DAM_SUCCESS;
    connection.runScript(text.substr(kKeyword.size()));
    *rows = 1;
    return DAM_SUCCESS;
  });
}
