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
    diagnostics.AddConnectionErrors(number);
    diagnostics.AddMessage(textOf(Text::kCannotConnect, {address.host, address.port}), true);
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
AgentConnection::~AgentConnection() { Close(); }

AgentConnection::Session& AgentConnection::session() const {
  Session* root = own_.get();
  while (root->sharedFrom) root = root->sharedFrom.get();
  return *root;
}

bool AgentConnection::Connect(const AgentAddress& address, AttributeList& logon,
                              Diagnostics& diagnostics) {
  SetAddress(address, logon);
  if (!own_->connect(diagnostics)) return false;
  logon = own_->logon;
  return true;
}

void AgentConnection::SetAddress(const AgentAddress& address, const AttributeList& logon) {
  Close();
  own_->address = address;
  own_->logon = logon;
  own_->isPending = true;
}

void AgentConnection::Share(const AgentConnection& other) {
  if (&other.session() == own_.get()) return;
  Close();
  own_->sharedFrom = other.own_;
}

void AgentConnection::Close() {
  own_->close();
  own_->isPending = false;
  own_->sharedFrom.reset();
}

bool AgentConnection::Reconnect(Diagnostics& diagnostics) { return session().connect(diagnostics); }

const AgentAddress& AgentConnection::address() const { return session().address; }
bool AgentConnection::IsConnected() const { return session().number != 0; }
bool AgentConnection::IsConnectPending() const { return session().isPending; }

Connection AgentConnection::EnsureConnected() {
  if (IsConnectPending()) {
    Diagnostics diagnostics;
    Reconnect(diagnostics);
    diagnostics.DoModal();
  }
  return session().number;
}

std::optional<ErrorRecord> AgentConnection::GetLastServerError() const {
  const ErrorRecords records =
      IsConnected() ? errorsOfConnection(session().number) : ErrorRecords{};
  if (records.empty()) return std::nullopt;
  return records.back();
}

bool AgentConnection::IsBroken() const {
  return IsConnected() &&
         std::ranges::any_of(errorsOfConnection(session().number), [](const ErrorRecord& record) {
           return record.module >= svclayer::kSocketLibraryModule &&
                  record.module <= svclayer::kTransportModule;
         });
}

// ---- The holder ----

admin::BRADMCLT_Admin& AdminHandle::GetHandle() {
  if (handle_.kind == admin::BRADMCLT_Admin::Kind::kLocal) return handle_;
  const Connection number = connection_.EnsureConnected();
  if (number == handle_.connection) return handle_;
  BRADMCLT_Admin_Destroy(handle_);
  Diagnostics diagnostics;
  if (number) CreateRemote(number, diagnostics);
  diagnostics.DoModal();
  return handle_;
}

bool AdminHandle::Check(BRADMCLT_Result result, Diagnostics& diagnostics) {
  if (diagnostics.Check(result, handle_)) return true;
  if (!connection_.IsBroken()) return false;
  const AgentAddress& address = connection_.address();
  diagnostics.AddMessage(
      withInserts("The Service at %1:%2 has ended or no longer answers, so the connection is "
                  "closed.\n\nUnsaved changes are kept. Save or Connect tries again.",
                  {address.host, address.port}),
      true);
  Close();
  return false;
}

bool AdminHandle::CreateRemote(Connection number, Diagnostics& diagnostics) {
  BRADMCLT_Result result;
  runInBackground([&] { result = BRADMCLT_Admin_CreateRemote(handle_, number); });
  if (diagnostics.Check(result, handle_)) return true;
  Close();
  return false;
}

bool AdminHandle::OpenConfigFile(const std::string& path, Diagnostics& diagnostics) {
  Close();
  if (diagnostics.Check(BRADMCLT_Admin_OpenConfigFile(handle_, path), handle_)) return true;
  diagnostics.AddMessage(textOf(Text::kCannotOpenFile, {path}), true);
  return false;
}

bool AdminHandle::ConnectRemote(const AgentAddress& address, AttributeList& logon,
                                Diagnostics& diagnostics) {
  Close();
  return connection_.Connect(address, logon, diagnostics) &&
         CreateRemote(connection_.EnsureConnected(), diagnostics);
}

void AdminHandle::ShareConnection(const AgentConnection& other) {
  Close();
  connection_.Share(other);
}

void AdminHandle::Close() {
  connection_.Close();
  BRADMCLT_Admin_Destroy(handle_);
}

}  // namespace snapin
