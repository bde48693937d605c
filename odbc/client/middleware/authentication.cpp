// The client's side of authentication: it steps its mechanism, sends each token that comes out and
// feeds the service's answer back in, until the mechanism is content.
#include <algorithm>

#include "odbc/client/middleware/chain.h"
#include "platform/accounts.h"
#include "platform/socket_peer.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace odbc::middleware {
namespace {

// From this version on a service wants to know the application.
constexpr int32_t kApplicationNameVersion = kVersion53;

class Authentication {
 public:
  Authentication(CCWorkArea& work, VGSS_Prompt prompt, svclayer::AttributeList& attributes)
      : work_(work), connection_(work.connection()), prompt_(prompt), attributes_(attributes) {}

  void run() {
    requireKnownPeer();
    const char* mechanism = begin();
    // A mechanism that is complete may still have a last token for the service.
    while (status_ != VGSS_S_COMPLETE || !token_.empty()) {
      CCQ_Exchange(work_, {[&](STRM_Stream& stream) { CL_SendAuthenticate(stream, mechanism); },
                           [&](STRM_Stream& stream) { CL_RcveAuthenticate(stream); }});
      if (status_ == VGSS_S_CONTINUE_NEEDED) step(prompt_);
    }
    CL_FinishAuthenticate();
  }

 private:
  // Anybody can take the port of a service of this machine that is stopped, and would be sent the
  // password. TLS has the service prove itself. Inside the process there is no socket.
  void requireKnownPeer() {
    int32_t socket = -1;
    if (!attributes_.find(kBRSEC_ATTRIB_PWD) || connection_.usesTls == 1 ||
        SESMGR_Session_Attribute_Get(connection_.session.get(), kSESMGR_ATTR_ENDPOINT_ID, &socket,
                                     sizeof socket, nullptr, nullptr, nullptr) != svclayer::kOk ||
        !platform::isPeerOnThisMachine(socket))
      return;
    const auto owner = platform::ownerOfPeerSocket(socket);
    const auto user = platform::findAccount(attributes_.text(kBRSEC_ATTRIB_UID));
    const uid_t others[] = {uid_t(connection_.serviceAccount), user ? user->user : 0};
    if (!owner || !platform::isTrusted(*owner, others))
      work_.fail(Message::PeerIsStranger,
                 owner ? platform::accountName(*owner).c_str() : "an unknown account");
  }

  VGSS_Context* context() const { return connection_.security.get(); }
  bool isAdministrator() const { return connection_.clientType == kAdministrationClientType; }

  void check(uint32_t status) {
    if (!VGSS_Failed(status)) return;
    char16_t text[1024];
    VGSS_DisplayStatus(context(), environment->messages.get(), MSGWICU_GetICULocale(), status,
                       minor_, text, sizeof text);
    CCDiag record{.text = text, .verb = work_.verb};
    VGSS_StatusToMsgNr(context(), status, 0, &record.nativeCode, &minor_);
    work_.keep(std::move(record));
    throw Failed();
  }

  std::vector<std::string> CL_OfferedMechanisms() const {
    const uint32_t id = isAdministrator() ? kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS
                                          : kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS;
    std::vector<std::string> names;
    for (const BREM_Attr* attribute : attributes_)
      if (attribute->id == id) names.push_back(BREM_Attr_GetString(attribute));
    return names;
  }

  // Takes the first step of the mechanism that it answers. Of several, that is the first for which
  // there is something to show, a ticket or a password; the user is asked only if there is none.
  const char* begin() {
    std::vector<std::string> unknown = CL_OfferedMechanisms();
    std::vector<const char*> known;  // in the client's order
    for (const VGSS_MechRow& row : environment->mechanisms)
      if (std::erase_if(unknown, [&](const std::string& name) {
            return platform::equalsIgnoreCase(name, row.name);
          }))
        known.push_back(row.name);
    if (known.size() > 1 && prompt_ != VGSS_PROMPT_NEVER)
      if (const char* usable = firstToStart(known, VGSS_PROMPT_NEVER)) known = {usable};
    if (const char* mechanism = firstToStart(known, prompt_)) return mechanism;
    // A name that is misspelt in the service's file must not go unnoticed.
    std::string names;
    for (const std::string& name : unknown) names += (names.empty() ? "" : ", ") + name;
    if (known.empty() || !unknown.empty()) work_.fail(Message::NoMechanism, names.c_str());
    throw Failed();
  }

  // Null, with a diagnostic for each, if none does.
  const char* firstToStart(const std::vector<const char*>& offered, VGSS_Prompt prompt) {
    connection_.diagnostics.clear();
    for (const char* mechanism : offered) {
      try {
        start(mechanism, prompt);
        connection_.diagnostics.clear();
        return mechanism;
      } catch (const Failed&) {
        if (status_ == VGSS_S_CANCELLED) throw;
      }
    }
    return nullptr;
  }

  void start(const char* mechanism, VGSS_Prompt prompt) {
    connection_.security.reset();
    token_.clear();
    status_ = VGSS_Create(environment->mechanismTable.get(), mechanism,
                          svclayer::into(connection_.security), &minor_);
    check(status_);
    check(VGSS_SetContextAttributes(context(), attributes_.get(), &minor_));
    const BREM_Attr* target =
        attributes_.find(isAdministrator() ? kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL
                                           : kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL);
    step(prompt, target && platform::equalsIgnoreCase(mechanism, "Kerberos")
                     ? BREM_Attr_GetString(target)
                     : nullptr);
  }

  // Turns the service's token, if any, into the next one to send.
  void step(VGSS_Prompt prompt, const char* target = nullptr) {
    void* output;
    uint32_t length, ignored;
    status_ = VGSS_InitContext(context(), "", target, prompt, token_.size(),
                               token_.empty() ? nullptr : token_.data(), &length, &output, &minor_);
    token_ = VGSS_Failed(status_) ? std::string_view()
                                  : std::string_view(static_cast<char*>(output), length);
    if (output) VGSS_FreeContextData(context(), &ignored);
    check(status_);
  }

  void CL_SendAuthenticate(STRM_Stream& stream, const char* mechanism) {
    stream.putString(mechanism);
    stream.putSigned(status_);
    check(VGSS_WrapToStream(context(), &stream, token_.data(), token_.size(), &minor_));
  }

  void CL_RcveAuthenticate(STRM_Stream& stream) {
    stream.getSigned();  // the service's status; ours decides
    Owned<void> token;
    uint32_t length;
    check(VGSS_UnwrapFromStream(context(), &stream, svclayer::into(token), &length, &minor_));
    token_ = std::string_view(static_cast<char*>(token.get()), length);
    // The service must send a token exactly when our mechanism is waiting for one.
    if (status_ == (token_.empty() ? VGSS_S_COMPLETE : VGSS_S_CONTINUE_NEEDED)) return;
    svclayer::pushError(connection_.localErrors.get(), svclayer::kClientCoreModule,
                        static_cast<uint32_t>(Message::TokenOutOfTurn));
    CCU_DumpErrorStack(connection_.localErrors.get());
    work_.fail(Message::TokenOutOfTurn);
  }

  void CL_FinishAuthenticate() {
    std::vector<CCProvideItem>& pending = connection_.pendingItems;
    if (!connection_.dataSourceName.empty())
      pending.push_back(CCProvideItem::ofText(kCVP_PID_DATASOURCENAME, connection_.dataSourceName));
    if (connection_.serverVersion >= kApplicationNameVersion && !isAdministrator()) {
      work_.require(!connection_.applicationName.empty(), Message::NoApplicationName);
      pending.push_back(
          CCProvideItem::ofText(kCVP_PID_APPLICATIONNAME, connection_.applicationName));
    }
    BREM_AttrList* established;
    check(VGSS_GetContextAttributes(context(), &established, &minor_));
    if (BREM_AttrList_GetCount(established) > 0)
      attributes_ = svclayer::AttributeList(established);
    else if (const BREM_Attr* unused = attributes_.find(kBRSEC_ATTRIB_NEWPWD))
      BREM_AttrList_Delete(attributes_.address(), unused);  // no password has been changed
  }

  CCWorkArea& work_;
  CCConnContext& connection_;
  const VGSS_Prompt prompt_;
  svclayer::AttributeList& attributes_;
  uint32_t status_ = VGSS_S_CONTINUE_NEEDED;
  uint32_t minor_ = 0;
  std::string token_;
};

}  // namespace

Status CQAuthenticate(Handle connection, uint16_t prompt, svclayer::AttributeList& attributes) {
  return LAMBIC_Dispatch(Verb::Authenticate, connection, [&](CCWorkArea& work) {
    work.require(prompt <= VGSS_PROMPT_ALWAYS, Message::BadPrompt);
    Authentication(work, static_cast<VGSS_Prompt>(prompt), attributes).run();
  });
}

}  // namespace odbc::middleware
