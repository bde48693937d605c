// One operating-system logon, from the client's side or the service's. The client sends a user name
// and a password, perhaps with a new one, and the service answers that the user is logged on. If
// the password has expired and the client can ask its user, the service asks for a new password
// instead, and a second round follows.
#pragma once

#include <optional>

#include "auth/oslogon/logon_dialog.h"
#include "auth/oslogon/token.h"
#include "auth/oslogon/user_access.h"

namespace auth {

// The name that a caller asks for chooses where the credentials are taken from, and whether the
// password can be changed.
struct Variant {
  const char* name;
  uint32_t userAttribute, passwordAttribute;
  TokenEntry userEntry, passwordEntry;
  bool takesNewPassword;
};

// All members throw a Failure. The reasons for VGSS_S_FAILURE are on `errors`.
class Negotiation {
 public:
  explicit Negotiation(const char* mechanismName);

  // The client's are its credentials. The service's are those that it accepted; a new password
  // among them says that it was changed. Null when there are none.
  void setAttributes(const BREM_AttrList* logonAttributes);
  BREM_AttrList* attributes() const { return attributes_ ? attributes_->get() : nullptr; }

  // A step returns its status and leaves the token to send, if there is one, in `output`.
  uint32_t initiate(VGSS_Prompt prompt, std::string_view input);
  uint32_t accept(std::string_view input);
  std::optional<TokenBlock> output;

  void wrap(STRM_Stream& stream, std::string_view token) const;
  Token unwrap(STRM_Stream& stream) const;

  const std::string& claimedUserName() const { return userName_; }
  // Once the logon is complete.
  const std::string& userName() const;
  UAM_User& user();

  ERRLIB_ErrorStack* errors() const { return errors_.get(); }

 private:
  enum State {
    kInitial,
    kInStep,  // and after one that failed
    kRequestSent,
    kChangeSent,
    kClientDone,
    kChangeAsked,
    kServiceDone,
  };

  State beginStep();
  uint32_t send(const Token& token, State next);
  void requireState(std::initializer_list<State> allowed) const;

  uint32_t sendFirstRequest(VGSS_Prompt prompt);
  uint32_t sendChangeRequest(VGSS_Prompt prompt);
  void addCredentials(Token& request, bool withNewPassword) const;
  void runDialog(LogonDialog dialog);
  LogonResult resultOf(const Token& reply) const;

  uint32_t acceptFirstRequest(const Token& request);
  uint32_t acceptChangeRequest(const Token& request);
  // Logs the user on. False if the password is right but has expired; any other is thrown.
  bool provePassword(const Token& request);
  void requireAdmission() const;
  // Of a user who has proved the old one.
  void changePassword(const Token& request);
  uint32_t reply(const Token& request, LogonResult result);

  const Variant& variant_;
  const svclayer::Owned<ERRLIB_ErrorStack> errors_ = svclayer::makeErrorStack();
  State state_ = kInitial;
  std::optional<svclayer::AttributeList> attributes_;
  std::string userName_;
  UAM_User user_;
  const VGSS_Admission* admission_ = nullptr;
};

}  // namespace auth
