// Entries wait for each other only if they work on the same session. The transaction manager reads
// no ODBC diagnostics, so what a call posts is dropped with it.
#include "odbc/client/xa_switch.h"

#include <map>

#include "odbc/client/stored_password.h"
#include "odbc/client/wire_values.h"

namespace odbc::client {
namespace {

using platform::XaId;
using svclayer::AttributeList;

constexpr char kSeparator = '\b';
constexpr char kLogComponent[] = "ODBC XA";
static_assert(sizeof(XaId) == sizeof(STRM_XID));

struct Field {
  OptionalText XaOpenInfo::*text = nullptr;
  bool isPassword = false;
  bool XaOpenInfo::*flag = nullptr;
};
constexpr Field kFields[] = {{&XaOpenInfo::host},
                             {&XaOpenInfo::port},
                             {&XaOpenInfo::serverDataSource},
                             {&XaOpenInfo::distinguishedName},
                             {.flag = &XaOpenInfo::usesDirectory},
                             {.flag = &XaOpenInfo::usesTls},
                             {&XaOpenInfo::logonId},
                             {&XaOpenInfo::password, true},
                             {&XaOpenInfo::hostLogonId},
                             {&XaOpenInfo::hostPassword, true},
                             {&XaOpenInfo::dbLogonId},
                             {&XaOpenInfo::dbPassword, true},
                             {&XaOpenInfo::databaseName},
                             {&XaOpenInfo::iiopObjectKey},
                             {&XaOpenInfo::iiopOperationTarget}};

// xa_open has no argument for a connection. One that is being enlisted leaves its session here, for
// the xa_open that follows on the same thread. An object with a destructor would keep the driver
// loaded until the thread ends, and a driver that is unloaded while the process exits crashes.
thread_local const std::shared_ptr<Session>* pendingSession = nullptr;

class XaObject {
 public:
  static int open(char* info, int rmid, int32_t flags) {
    const auto* pending = std::exchange(pendingSession, nullptr);
    const std::shared_ptr<Session> adopted = pending ? *pending : nullptr;
    return serve([&] {
      // The empty entry keeps the number while the service is being reached, which may take long.
      if (!withManagers([&](Managers& all) { return all.try_emplace(rmid).second; }))
        return kXaResourceManagerError;
      std::shared_ptr<XaObject> manager;
      int result = kXaResourceManagerError;
      guarded([&] {
        const std::optional<XaOpenInfo> parsed = XaOpenInfo::parse(platform::viewOf<char>(info));
        manager.reset(
            new XaObject(adopted ? adopted : std::make_shared<Session>(),
                         parsed ? parsed->toString(true) : "The open string has too few fields."));
        const char* failedStep = adopted ? nullptr : parsed ? manager->connect(*parsed) : "";
        result = failedStep ? manager->logFailure("open", failedStep, ContextType::Connection)
                            : manager->send("open", "CQXAOpen", [&](Handle logon, int32_t* code) {
                                return CQXAOpen(logon, flags, code);
                              });
        return true;
      });
      withManagers([&](Managers& all) {
        if (result == platform::kXaOk)
          all[rmid] = manager;
        else
          all.erase(rmid);
      });
      return result;
    });
  }

  static int close(char*, int rmid, int32_t flags) {
    return serve([&] {
      const int result = sendTo(rmid, "close", "CQXAClose", [&](Handle logon, int32_t* code) {
        return CQXAClose(logon, flags, code);
      });
      if (result == platform::kXaOk) withManagers([&](Managers& all) { all.erase(rmid); });
      return result;
    });
  }

  static int start(XaId* id, int rmid, int32_t flags) {
    return onBranch("start", "CQXAStart", CQXAStart, id, rmid, flags);
  }
  static int end(XaId* id, int rmid, int32_t flags) {
    return onBranch("end", "CQXAEnd", CQXAEnd, id, rmid, flags);
  }
  static int rollback(XaId* id, int rmid, int32_t flags) {
    return onBranch("rollback", "CQXARollback", CQXARollback, id, rmid, flags);
  }
  static int prepare(XaId* id, int rmid, int32_t flags) {
    return onBranch("prepare", "CQXAPrepare", CQXAPrepare, id, rmid, flags);
  }
  static int commit(XaId* id, int rmid, int32_t flags) {
    return onBranch("commit", "CQXACommit", CQXACommit, id, rmid, flags);
  }
  static int forget(XaId* id, int rmid, int32_t flags) {
    return onBranch("forget", "CQXAForget", CQXAForget, id, rmid, flags);
  }

  static int recover(XaId* ids, int32_t count, int rmid, int32_t flags) {
    if (count < 0 || (!ids && count > 0)) return kXaResourceManagerError;
    return serve([&] {
      return sendTo(rmid, "recover", "CQXARecover", [&](Handle logon, int32_t* code) {
        return CQXARecover(logon, {reinterpret_cast<STRM_XID*>(ids), static_cast<size_t>(count)},
                           flags, code);
      });
    });
  }

  static int complete(int*, int*, int, int32_t) { return kXaResourceManagerError; }

 private:
  XaObject(std::shared_ptr<Session> session, std::string loggedInfo)
      : session_(std::move(session)), loggedInfo_(std::move(loggedInfo)) {}

  // By the resource manager's number. A function's static is made after the driver is loaded, and
  // so closes its sessions before the driver is unloaded.
  using Managers = std::map<int, std::shared_ptr<XaObject>>;
  static Managers& managers() {
    static Managers all;
    return all;
  }
  template <typename Use>
  static std::invoke_result_t<Use, Managers&> withManagers(Use use) {
    const std::lock_guard held(lock_);
    return use(managers());
  }

  template <typename Body>
  static int serve(Body body) {
    int result = kXaResourceManagerError;
    BaseErrorList unread(nullptr);
    unread.serve(0, [&] {
      if (loadDriver()) result = body();
      return true;
    });
    return result;
  }

  static int onBranch(const char* operation, const char* step, decltype(CQXAStart)* verb,
                      const XaId* id, int rmid, int32_t flags) {
    return serve([&] {
      return sendTo(rmid, operation, step, [&](Handle logon, int32_t* code) {
        return verb(logon, reinterpret_cast<const STRM_XID*>(id), flags, code);
      });
    });
  }

  template <typename Verb>
  static int sendTo(int rmid, const char* operation, const char* step, Verb verb) {
    const auto manager = withManagers([&](Managers& all) {
      const auto found = all.find(rmid);
      return found == all.end() ? nullptr : found->second;
    });
    return manager ? manager->send(operation, step, verb) : kXaResourceManagerError;
  }

  template <typename Verb>
  int send(const char* operation, const char* step, Verb verb) {
    const std::lock_guard held(session_->requestLock);
    int32_t code = kXaResourceManagerError;
    return succeeded(verb(session_->logonNo, &code))
               ? code
               : logFailure(operation, step, ContextType::Logon, code);
  }

  // Answers the step that failed, or null.
  const char* connect(const XaOpenInfo& info) {
    AttributeList service, database;
    bool decoded = true;
    const auto add = [&](AttributeList& list, uint32_t id, const OptionalText& text,
                         bool isPassword = false) {
      if (!text) return;
      const auto value = isPassword ? decodeStoredPassword(*text) : platform::toUtf8(*text);
      if ((decoded &= value.has_value())) list.add(id, *value);
    };
    for (AttributeList* list : {&service, &database}) {
      add(*list, kBRSEC_ATTRIB_UID, info.logonId);
      add(*list, kBRSEC_ATTRIB_PWD, info.password, true);
    }
    add(service, kBRSEC_ATTRIB_HUID, info.hostLogonId);
    add(service, kBRSEC_ATTRIB_HPWD, info.hostPassword, true);
    add(database, kBRSEC_ATTRIB_DBUID, info.dbLogonId);
    add(database, kBRSEC_ATTRIB_DBPWD, info.dbPassword, true);
    add(database, kBREM_ATTRIB_BREMDATASOURCE_CURRENTCATALOG, info.databaseName);
    if (!decoded) return "decodeStoredPassword";
    if (!session_->MakeCorvantisConnection(info, SQL_DRIVER_NOPROMPT, service))
      return "MakeCorvantisConnection";
    return session_->logOn(database) ? nullptr : "CQLogon";
  }

  int logFailure(const char* operation, const char* step, ContextType kind,
                 std::optional<int32_t> code = {}) const {
    CQLogMessage(kLogComponent, std::string("XaObject::") + operation);
    CQLogMessage(kLogComponent, loggedInfo_);
    CQLogMessage(kLogComponent, step);
    if (code) CQLogMessage(kLogComponent, "XA Return Code: " + std::to_string(*code));
    logServerDiagnostics(
        kLogComponent, kind == ContextType::Logon ? session_->logonNo : session_->sessionNo, kind);
    return kXaResourceManagerError;
  }

  static inline std::mutex lock_;
  std::shared_ptr<Session> session_;
  std::string loggedInfo_;  // without passwords
};

}  // namespace

std::optional<XaOpenInfo> XaOpenInfo::parse(std::string_view text) {
  XaOpenInfo info;
  size_t start = 0;
  for (const Field& field : kFields) {
    if (start > text.size()) return std::nullopt;
    const std::string_view value = text.substr(start, text.find(kSeparator, start) - start);
    start += value.size() + 1;
    if (field.flag)
      info.*field.flag = value == "1";
    else if (!value.empty())
      info.*field.text = utf8ToUtf16(value);
  }
  return info;
}

std::string XaOpenInfo::toString(bool hidePasswords) const {
  std::string text;
  for (const Field& field : kFields) {
    if (&field != kFields) text += kSeparator;
    if (field.flag)
      text += this->*field.flag ? '1' : '0';
    else
      text += field.isPassword && hidePasswords
                  ? "********"
                  : platform::toUtf8((this->*field.text).value_or(u""));
  }
  return text;
}

void setXaConnection(const std::shared_ptr<Session>* session) { pendingSession = session; }

}  // namespace odbc::client

int32_t GetXaSwitch(uint32_t, platform::XaSwitch** xaSwitch) {
  using odbc::client::XaObject;
  static platform::XaSwitch entries{"",
                                    0,
                                    0,
                                    XaObject::open,
                                    XaObject::close,
                                    XaObject::start,
                                    XaObject::end,
                                    XaObject::rollback,
                                    XaObject::prepare,
                                    XaObject::commit,
                                    XaObject::recover,
                                    XaObject::forget,
                                    XaObject::complete};
  if (xaSwitch) *xaSwitch = &entries;
  return 0;
}
