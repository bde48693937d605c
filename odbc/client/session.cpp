// Opening a session: the options, the handshake, the check that the peer is a database service that
// is new enough, and authentication by one of the mechanisms that it offers.
#include "odbc/client/session.h"

#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace odbc::client {
namespace {

constexpr int32_t kOdbcClientType = 1;
constexpr int32_t kClientVersion = 1;

// Falls back to a fixed name when the program's path yields no file name, so the service is sent
// some name in any case.
std::string programName() {
  const std::string name(platform::fileNameOf(platform::programPath()));
  return name.empty() ? "Corvantis ODBC Application" : name;
}

}  // namespace

// Every kind but `Logon` goes to the session's handle. With `Get` the answers are written into
// `items` themselves. The call takes `requestLock`, so the caller must not hold it.
bool Session::provide(ContextType kind, Direction direction, std::span<CCProvideItem> items) {
  const Handle handle = kind == ContextType::Logon ? logonNo : sessionNo;
  return request(handle, kind, [&] { return CQProvide(handle, kind, direction, items); });
}

std::optional<int32_t> Session::integer(ConnectionOption id) {
  CCProvideItem item = CCProvideItem::ofInteger(id);
  if (!provide(ContextType::Connection, Direction::Get, {&item, 1})) return std::nullopt;
  return item.integer;
}

bool Session::sendOptions(const SessionOptions& options) {
  using Item = CCProvideItem;
  // The program's name is the default. A name from the options is appended below under the same id
  // and must stay behind this one.
  std::vector<Item> items{Item::ofText(kCVP_PID_CLIENTCODEPAGE, kNarrowCodePage),
                          Item::ofInteger(kCVP_PID_CLIENTVERSION, kClientVersion),
                          Item::ofInteger(kCVP_PID_CLIENTTYPE, kOdbcClientType),
                          Item::ofInteger(kCVP_PID_SUPPORTEDCVPTYPES, kAllFeatures),
                          Item::ofInteger(kCVP_PID_SDKSIGNATURE, 1),
                          Item::ofInteger(kCVP_PID_LDAP, options.usesDirectory),
                          Item::ofText(kCVP_PID_APPLICATIONNAME, programName())};
  const std::pair<int32_t, const OptionalText&> texts[] = {
      {kCVP_PID_HOST, options.host},
      {kCVP_PID_PORT, options.port},
      {kCVP_PID_DATASOURCENAME, options.serverDataSource},
      {kCVP_PID_APPLICATIONNAME, options.applicationName},
      {kCVP_PID_LDAPDN, options.distinguishedName},
      {kCVP_PID_IIOPOBJECTKEY, options.iiopObjectKey},
      {kCVP_PID_IIOPOPERATIONTARGET, options.iiopOperationTarget}};
  for (const auto& [id, text] : texts) {
    // An empty text counts as absent and isn't sent.
    if (text && !text->empty()) items.push_back(Item::ofText(id, platform::toUtf8(*text)));
  }
  // Zero sends no timeout at all. The item holds a signed number, so 4294967295 is cut to
  // 2147483647 instead of turning negative.
  if (options.connectTimeout)
    items.push_back(Item::ofInteger(kCVP_PID_SESSIONCONNECTTIMEOUT,
                                    std::min<uint32_t>(options.connectTimeout, INT32_MAX)));
  if (options.usesTls) items.push_back(Item::ofInteger(kCVP_PID_TLSDEFAULTS, 1));
  return provide(ContextType::Connection, Direction::Set, items);
}

bool Session::MakeCorvantisConnection(const SessionOptions& options, SQLUSMALLINT completion,
                                      svclayer::AttributeList& credentials) {
  // Ends an earlier session first; otherwise its handle would be overwritten below and could no
  // longer be disconnected.
  close();
  const auto isMissing = [&](const OptionalText& text) {
    return !options.usesDirectory && (!text || text->empty());
  };
  if (isMissing(options.host)) return postFailure(SqlState::kHY000, kNoHost);
  if (isMissing(options.port)) return postFailure(SqlState::kHY000, kNoPort);
  // Without a handle there are no records to collect, so this error is posted directly.
  if (CQAllocConnect(&sessionNo) != Status::Success) return postFailure(SqlState::kHY001);
  // The options say where and how to connect, so they must be on the handle before `CQDoConnect`.
  if (!sendOptions(options) ||
      !request(sessionNo, ContextType::Connection, [&] { return CQDoConnect(sessionNo); }))
    return false;

  const auto version = integer(kCVP_PID_SERVERVERSION), type = integer(kCVP_PID_SERVERTYPE);
  if (!version || !type) return false;
  // Later requests compare this number with the versions that their items and fields need, so it
  // is set before anything else is asked.
  serverVersion = *version;
  if (serverVersion < kVersion50) return postFailure(SqlState::kHY000, kServiceTooOld);
  // The type is a set of bits: a service with further roles passes as long as the database bit is
  // among them.
  if (!(*type & kDatabaseServerType)) return postFailure(SqlState::kHY000, kNoDatabaseService);

  // In ODBC the two differ only in which fields a dialog lets the user edit, so authentication
  // sees a single value for both.
  if (completion == SQL_DRIVER_COMPLETE_REQUIRED) completion = SQL_DRIVER_COMPLETE;
  // The order matters: `addMechanisms` asks through `admin_`, which has to be created on the
  // connected session, and authentication then needs the mechanisms in `credentials`. The first
  // failure ends the chain.
  return collectAdminDiagnostics(admin_, BRADMCLT_Admin_CreateRemote(admin_, sessionNo)) &&
         addMechanisms(credentials) && request(sessionNo, ContextType::Connection, [&] {
           return CQAuthenticate(sessionNo, completion, credentials);
         });
}

// Adds every offered method to `credentials`, in the order of the answer. The principal is looked
// up beforehand because it may stand anywhere in the list, and it is added right behind the
// Kerberos method that needs it.
bool Session::addMechanisms(svclayer::AttributeList& credentials) {
  constexpr uint32_t kMechanisms[] = {kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS,
                                      kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL};
  const auto offered = serverAttributes(kMechanisms);
  if (!offered) return false;
  const BREM_Attr* principal = offered->find(kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL);
  for (const BREM_Attr* attribute : *offered) {
    if (attribute->id != kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS) continue;
    credentials.add(attribute);
    if (principal && platform::equalsIgnoreCase(BREM_Attr_GetString(attribute), "kerberos"))
      credentials.add(principal);
  }
  // An answer without any method is no error here; authentication then gets the credentials as
  // they came.
  return true;
}

std::optional<CCAdminRecord> Session::administer(AdminVerb subVerb, int32_t entityType,
                                                 const svclayer::AttributeList& values) {
  BRADMCLT_AdminList list;
  // Nothing has been sent at this point, so there is no result of the administration client to
  // collect and a message is posted instead.
  if (BRADMCLT_AdminList_Add(list, subVerb, entityType, nullptr, values.get()) !=
      BRADMCLT_Result::Success) {
    postFailure(SqlState::kHY000, kCannotSetUpRequest);
    return std::nullopt;
  }
  // Administration calls don't go through `request`, so they take their turn on the session here.
  // The mutex isn't recursive: calling `request` below this line would block forever.
  const std::lock_guard held(requestLock);
  // Two results count: that of the call, and that of its single entry, which is read only once the
  // call has succeeded.
  if (!collectAdminDiagnostics(admin_, BRADMCLT_Admin_Execute(admin_, list)) ||
      !collectAdminDiagnostics(admin_, BRADMCLT_Result{list[0].resultCode}))
    return std::nullopt;
  return std::move(list[0]);
}

// Each wanted id is sent as the value of a `kBREM_ATTRIB_ATTRIBUTEID` attribute. The answer is
// moved out of the record, and nullopt means that an error has been posted.
std::optional<svclayer::AttributeList> Session::serverAttributes(std::span<const uint32_t> ids) {
  svclayer::AttributeList wanted;
  for (const uint32_t id : ids) wanted.add(kBREM_ATTRIB_ATTRIBUTEID, id);
  auto answer = administer(AdminVerb::FindAttributesOfThisConnection, 0, wanted);
  if (!answer) return std::nullopt;
  return std::move(answer->attributes);
}

bool Session::logOn(const svclayer::AttributeList& credentials) {
  // The logon has no handle until this verb fills in `logonNo`, so errors are collected from the
  // session's.
  return request(sessionNo, ContextType::Connection,
                 [&] { return CQLogon(sessionNo, credentials, &logonNo); });
}

void Session::logOff() {
  const std::lock_guard held(requestLock);
  // The number is zeroed as it is handed over, so a second call does nothing. The status is
  // dropped, as nothing is to be posted.
  if (logonNo) CQLogoff(std::exchange(logonNo, 0));
}

void Session::close() {
  // The logon ends before the session that carries it. `logOff` locks for itself, so the lock
  // below may be taken only after it returns. Either handle may be 0, as after a failed
  // connection.
  logOff();
  const std::lock_guard held(requestLock);
  if (sessionNo) CQDisconnect(std::exchange(sessionNo, 0));
}

}  // namespace odbc::client
