// A session is a record of its own, so that those who share it can outlive its owner.
#include "admin/snapin/shell/agent_connection.h"

#include <future>

#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/manager_dialogs.h"
#include "admin/snapin/shell/texts.h"
#include "platform/text.h"
#include "svclayer/runtime/character_sets.h"
#include "svclayer/runtime/modules.h"
#include "svclayer/runtime/security.h"

namespace snapin {

using namespace admin;
using namespace odbc::middleware;

namespace {

constexpr int32_t kConnectSeconds = 15;
constexpr uint32_t kMethod = kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS;

// The first method that needs no password, or nothing.
std::optional<AttributeList> methodWithoutPassword(const AttributeList& offer) {
  for (const BREM_Attr* method : valuesOf(offer, kMethod)) {
    const std::string name = platform::toLower(BREM_Attr_GetString(method));
    if (name != "integrated_os" && name != "anonymous" && name != "kerberos") continue;
    AttributeList chosen;
    const BREM_Attr* principal = offer.find(kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL);
    if (name == "kerberos" && principal) chosen.add(principal);
    return chosen.add(method);
  }
  return std::nullopt;
}

// A service that hangs doesn't answer the disconnect either, so that isn't waited for. What is left
// behind ends before the middleware client does, which was started first.
void disconnect(Connection number) {
  constexpr std::chrono::milliseconds kUnnoticed{150};
  static std::vector<std::future<void>> leftBehind;
  std::erase_if(leftBehind, [](const std::future<void>& each) {
    return each.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  leftBehind.push_back(std::async(std::launch::async, [number] { CQDisconnect(number); }));
  leftBehind.back().wait_for(kUnnoticed);
}

}  // namespace

struct AgentConnection::Session {
  void close() {
    if (number) disconnect(std::exchange(number, 0));
  }

  // Gives the logon methods that the other end offers. For the background.
  std::optional<AttributeList> open() {
    close();
    char characterSet[41] = {};
    BREMNLS_GetOemCharsetName(characterSet, sizeof characterSet, nullptr);
    using Option = CCProvideItem;
    std::vector options{Option::ofInteger(kCVP_PID_CLIENTVERSION, 1),
                        Option::ofInteger(kCVP_PID_CLIENTTYPE, kAdministrationClientType),
                        Option::ofInteger(kCVP_PID_SDKSIGNATURE, 1),
                        Option::ofText(kCVP_PID_HOST, address.host),
                        Option::ofText(kCVP_PID_PORT, address.port),
                        Option::ofText(kCVP_PID_CLIENTCODEPAGE, characterSet),
                        Option::ofInteger(kCVP_PID_SERVICEACCOUNT, address.serviceAccount),
                        Option::ofInteger(kCVP_PID_SESSIONCONNECTTIMEOUT, kConnectSeconds)};
    if (address.isSecure) options.push_back(Option::ofInteger(kCVP_PID_TLSDEFAULTS, 1));
    CCAdminRecord question{AdminVerb::FindAttributesOfThisConnection};
    question.values.add(kBREM_ATTRIB_ATTRIBUTEID, kMethod);
    if (succeeded(CQAllocConnect(&number)) &&
        succeeded(CQProvide(number, ContextType::Connection, Direction::Set, options)) &&
        succeeded(CQDoConnect(number)) && succeeded(CQAdmin(number, {&question, 1}, nullptr)) &&
        question.resultCode == 0)
      return question.attributes;
    return std::nullopt;
  }

  bool authenticate(AttributeList attributes, const AttributeList& credentials = {}) {
    for (const BREM_Attr* value : credentials) attributes.add(value);
    bool isAccepted = false;
    runInBackground(
        [&] { isAccepted = succeeded(CQAuthenticate(number, VGSS_PROMPT_NEVER, attributes)); });
    return isAccepted;
  }

  bool askAndAuthenticate(const AttributeList& offer) {
    bool isFresh = true;
    const auto logOn = [&](const std::string& user, const std::string& password) {
      AttributeList given;
      given.add(kBRSEC_ATTRIB_UID, user).add(kBRSEC_ATTRIB_PWD, password);
      // A service may end a session whose logon it has refused.
      bool isOpen = std::exchange(isFresh, false);
      if (!isOpen) runInBackground([&] { isOpen = open().has_value(); });
      if (isOpen && authenticate(offer, given)) {
        logon = given;
        return ErrorRecords{};
      }
      ErrorRecords reasons = errorsOfConnection(number);
      if (reasons.empty()) reasons.push_back({0, 0, textOf(Text::kLogonFailed).toStdString()});
      return reasons;
    };
    return runLogonDialog(textOf(Text::kHostAndPort, {address.host, address.port}),
                          logon.text(kBRSEC_ATTRIB_UID), logOn);
  }

  bool connect(Diagnostics& diagnostics) {
    isPending = false;
    std::optional<AttributeList> offer;
    runInBackground([&] { offer = open(); });
    const std::optional<AttributeList> method = offer ? methodWithoutPassword(*offer) : offer;
    if (offer && !method && !(logon.find(kBRSEC_ATTRIB_UID) && logon.find(kBRSEC_ATTRIB_PWD))) {
      if (!askAndAuthenticate(*offer)) close();
      return number != 0;
    }
    if (offer && (method ? authenticate(*method) : authenticate(*offer, logon))) return true;
    diagnostics.addConnectionErrors(number);
    diagnostics.addMessage(textOf(Text::kCannotConnect, {address.host, address.port}), true);
    // The password may have been changed, so the next connect asks for it.
    if (offer && logon.find(kBRSEC_ATTRIB_PWD))
      logon = AttributeList().add(logon.find(kBRSEC_ATTRIB_UID));
    close();
    return false;
  }

  Connection number = 0;
  bool isPending = false;
  AgentAddress address;
  AttributeList logon;
  std::shared_ptr<Session> sharedFrom;
};

AgentConnection::AgentConnection() : own_(std::make_shared<Session>()) {}
AgentConnection::~AgentConnection() { close(); }

AgentConnection::Session& AgentConnection::session() const {
  Session* root = own_.get();
  while (root->sharedFrom) root = root->sharedFrom.get();
  return *root;
}

bool AgentConnection::connect(const AgentAddress& address, AttributeList& logon,
                              Diagnostics& diagnostics) {
  setAddress(address, logon);
  if (!own_->connect(diagnostics)) return false;
  logon = own_->logon;
  return true;
}

void AgentConnection::setAddress(const AgentAddress& address, const AttributeList& logon) {
  close();
  own_->address = address;
  own_->logon = logon;
  own_->isPending = true;
}

void AgentConnection::share(const AgentConnection& other) {
  if (&other.session() == own_.get()) return;
  close();
  own_->sharedFrom = other.own_;
}

void AgentConnection::close() {
  own_->close();
  own_->isPending = false;
  own_->sharedFrom.reset();
}

bool AgentConnection::reconnect(Diagnostics& diagnostics) { return session().connect(diagnostics); }

const AgentAddress& AgentConnection::address() const { return session().address; }
const AttributeList& AgentConnection::logon() const { return session().logon; }
bool AgentConnection::isConnected() const { return session().number != 0; }
bool AgentConnection::isConnectPending() const { return session().isPending; }

Connection AgentConnection::ensureConnected() {
  if (isConnectPending()) {
    Diagnostics diagnostics;
    reconnect(diagnostics);
    diagnostics.doModal();
  }
  return session().number;
}

std::optional<ErrorRecord> AgentConnection::getLastServerError() const {
  const ErrorRecords records =
      isConnected() ? errorsOfConnection(session().number) : ErrorRecords{};
  if (records.empty()) return std::nullopt;
  return records.back();
}

bool AgentConnection::isBroken() const {
  return isConnected() &&
         std::ranges::any_of(errorsOfConnection(session().number), [](const ErrorRecord& record) {
           return record.module >= svclayer::kSocketLibraryModule &&
                  record.module <= svclayer::kTransportModule;
         });
}

// ---- The holder ----

admin::BRADMCLT_Admin& AdminHandle::getHandle() {
  if (handle_.kind == admin::BRADMCLT_Admin::Kind::kLocal) return handle_;
  const Connection number = connection_.ensureConnected();
  if (number == handle_.connection) return handle_;
  BRADMCLT_Admin_Destroy(handle_);
  Diagnostics diagnostics;
  if (number) createRemote(number, diagnostics);
  diagnostics.doModal();
  return handle_;
}

bool AdminHandle::check(BRADMCLT_Result result, Diagnostics& diagnostics) {
  if (diagnostics.check(result, handle_)) return true;
  if (!connection_.isBroken()) return false;
  const AgentAddress& address = connection_.address();
  diagnostics.addMessage(
      withInserts("The Service at %1:%2 has ended or no longer answers, so the connection is "
                  "closed.\n\nUnsaved changes are kept. Save or Connect tries again.",
                  {address.host, address.port}),
      true);
  close();
  return false;
}

bool AdminHandle::createRemote(Connection number, Diagnostics& diagnostics) {
  BRADMCLT_Result result;
  runInBackground([&] { result = BRADMCLT_Admin_CreateRemote(handle_, number); });
  if (diagnostics.check(result, handle_)) return true;
  close();
  return false;
}

bool AdminHandle::openConfigFile(const std::string& path, Diagnostics& diagnostics) {
  close();
  if (diagnostics.check(BRADMCLT_Admin_OpenConfigFile(handle_, path), handle_)) return true;
  diagnostics.addMessage(textOf(Text::kCannotOpenFile, {path}), true);
  return false;
}

bool AdminHandle::connectRemote(const AgentAddress& address, AttributeList& logon,
                                Diagnostics& diagnostics) {
  close();
  return connection_.connect(address, logon, diagnostics) &&
         createRemote(connection_.ensureConnected(), diagnostics);
}

void AdminHandle::shareConnection(const AgentConnection& other) {
  close();
  connection_.share(other);
}

void AdminHandle::close() {
  connection_.close();
  BRADMCLT_Admin_Destroy(handle_);
}

}  // namespace snapin
