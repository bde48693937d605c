// The client's side of authentication: it steps its mechanism, sends each token that comes out and
// feeds the service's answer back in, until the mechanism is content.
#include "odbc/client/middleware/chain.h"
#include "platform/text.h"

namespace odbc::middleware {
namespace {

// From this version on a service wants to know the application.
constexpr int32_t kApplicationNameVersion = kVersion53;

class Authentication {
 public:
  Authentication(CCWorkArea& work, VGSS_Prompt prompt, svclayer::AttributeList& attributes)
      : work_(work), connection_(work.connection()), prompt_(prompt), attributes_(attributes) {}

  void run() {
    connection_.security.reset();
    const char* mechanism = CL_ChooseMechanism();
    if (!connection_.mechanisms) {
      const auto& rows = environment->mechanisms;
      VGSS_MechTable_Create(environment->root, rows.data(), rows.size(),
                            svclayer::into(connection_.mechanisms), nullptr);
      work_.require(connection_.mechanisms != nullptr, Message::NoMemory);
    }
    const uint32_t created = VGSS_Create(connection_.mechanisms.get(), mechanism,
                                         svclayer::into(connection_.security), &minor_);
    check(created);
    check(VGSS_SetContextAttributes(context(), attributes_.get(), &minor_));

    const BREM_Attr* target =
        attributes_.find(isAdministrator() ? kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL
                                           : kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL);
    step(target && platform::equalsIgnoreCase(mechanism, "Kerberos") ? BREM_Attr_GetString(target)
                                                                     : nullptr);
    // A mechanism that is complete may still have a last token for the service.
    while (status_ != VGSS_S_COMPLETE || !token_.empty()) {
      CCQ_Exchange(work_, {[&](STRM_Stream& stream) { CL_SendAuthenticate(stream, mechanism); },
                           [&](STRM_Stream& stream) { CL_RcveAuthenticate(stream); }});
      if (status_ == VGSS_S_CONTINUE_NEEDED) step(nullptr);
    }
    CL_FinishAuthenticate();
  }

 private:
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

  // The first of the client's mechanisms that the service offers: the client's order decides.
  const char* CL_ChooseMechanism() {
    const uint32_t id = isAdministrator() ? kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS
                                          : kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS;
    for (const VGSS_MechRow& row : environment->mechanisms)
      for (const BREM_Attr* attribute : attributes_)
        if (attribute->id == id &&
            platform::equalsIgnoreCase(BREM_Attr_GetString(attribute), row.name))
          return row.name;
    work_.fail(Message::NoMechanism);
  }

  // Turns the service's token, if any, into the next one to send.
  void step(const char* target) {
    void* output;
    uint32_t length, ignored;
    status_ = VGSS_InitContext(context(), "", target, prompt_, token_.size(),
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
    if (BREM_AttrList_GetCount(established) > 0) attributes_ = svclayer::AttributeList(established);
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
