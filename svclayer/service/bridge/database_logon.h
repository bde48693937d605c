// The bridge's side of a logon: one engine connection, and what was learnt from it at the start.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "svclayer/service/bridge/environment.h"
#include "svclayer/service/bridge/shared_folder.h"
#include "svclayer/service/bridge/type_info.h"
#include "svclayer/service/logon.h"

namespace svclayer {

struct BREMDBLOGON {
  BREMDBLOGON(BREMIPENV& environment, BREMDIAG& diagnostics, BREMTRACE& trace)
      : environment(environment), diagnostics(diagnostics), trace(trace) {}
  // Disconnects, if that hasn't been done, and frees the engine connection.
  ~BREMDBLOGON();

  // The oldest error that the engine holds for the connection or, if given, the statement. `call`
  // names what failed, for the trace and for when the engine gives no reason. The trace puts it
  // down to `step`, or without one to the session's current step.
  Diagnostic BRLF_LFError(protocol::DiagnosticType type, LFDS_STATUS status, const char* call,
                          LfdsStmt* statement = nullptr, const char* step = nullptr) const;
  // The same in `record`, which stays empty if the engine holds none. Returns what LFDS_error did.
  LFDS_STATUS nextRecord(protocol::DiagnosticType type, LfdsStmt* statement,
                         std::optional<Diagnostic>& record) const;
  // Unless `status` is success: throws the engine's error, or adds it as a warning and is false.
  void check(LFDS_STATUS status, const char* call, LfdsStmt* statement = nullptr) const;
  bool warnUnless(LFDS_STATUS status, const char* call, LfdsStmt* statement = nullptr) const;

  BREMIPENV& environment;
  BREMDIAG& diagnostics;
  // The session's.
  BREMTRACE& trace;
  // The item that BREMDB_GetLogonInfo is working out, by which the trace names a failure.
  std::optional<int32_t> askedItem;
  SharedFolder sharedFolder;
  LfdsConn* connection = nullptr;
  bool isConnected = false;

  std::u16string user;
  int16_t keysetType = LFDS_TYPE_VARCHAR;
  int32_t majorVersion = 0;
  int32_t minorVersion = 0;
  // Empty until they are known.
  std::shared_ptr<const TypeInfoArray> types = std::make_shared<TypeInfoArray>();

  // The statement whose engine call is running. An interrupt holds the mutex while it uses the
  // statement, and no statement is freed without it; marking a call needs no lock.
  std::atomic<LfdsStmt*> activeStatement = nullptr;
  std::mutex interruptMutex;
};

struct LogonArguments {
  std::optional<std::string> user = {};
  std::optional<std::string> password = {};
  std::string catalog;
  std::string customProperties;
};

// What fails in these is thrown.
std::unique_ptr<BREMDBLOGON> BREMDB_Logon(BREMLOGON& logon, const LogonArguments& arguments);
// The logon is over even when this throws.
void BREMDB_Logoff(BREMLOGON& logon);
void BREMDB_Commit(BREMLOGON& logon);
void BREMDB_Rollback(BREMLOGON& logon);

// Commits or rolls back for a client that left without logging off, as the data source says.
void applyLogoffBehaviour(BREMLOGON& logon);
// Cancels the running engine call, if there is one. May be called from any thread.
void BREMDB_InterruptLogon(BREMLOGON& logon);

// The items of Provide. What the engine refuses is a warning; an unknown item is null.
void BREMDB_SetLogonInfo(BREMLOGON& logon, int32_t id, const Value& value);
Value BREMDB_GetLogonInfo(BREMLOGON& logon, int32_t id);
// A text of SQLGetInfo; nothing after a warning.
std::optional<std::u16string> infoText(const BREMDBLOGON& database, int16_t infoType);

// The SQL type that a name such as "SQL_INTEGER" stands for; VARCHAR when it is unknown.
int16_t BRLF_SQLTypeFromName(std::string_view name);

}  // namespace svclayer
