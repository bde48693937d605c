// First what the sides share, then the client's steps, then the service's. A logon is one request
// and its reply, and two more tokens if the password has expired and the user may be asked:
//
//   client   lowest and highest version, user, password, whether it may prompt
//   service  version, kMustChangePassword
//   client   version, user, password, new password
//   service  version, kLoggedOn
#include "auth/oslogon/negotiation.h"

#include <algorithm>
#include <cstring>

#include "auth/mechanism.h"
#include "platform/text.h"

namespace auth {
namespace {

using svclayer::AttributeList;
using svclayer::kOk;

constexpr Variant kVariants[] = {
    {"OSLogon(Uid,Pwd)", kBRSEC_ATTRIB_UID, kBRSEC_ATTRIB_PWD, kUserEntry, kPasswordEntry, false},
    {"OSLogon(Uid,Pwd,Npwd)", kBRSEC_ATTRIB_UID, kBRSEC_ATTRIB_PWD, kUserEntry, kPasswordEntry,
     true},
    {"OSLogon(Huid,Hpwd)", kBRSEC_ATTRIB_HUID, kBRSEC_ATTRIB_HPWD, kHostUserEntry,
     kHostPasswordEntry, false},
    {"OSLogon(Huid,Hpwd,Npwd)", kBRSEC_ATTRIB_HUID, kBRSEC_ATTRIB_HPWD, kHostUserEntry,
     kHostPasswordEntry, true},
};

// Both requests have a user and a password. The first adds the lowest and the highest version, and
// the request for a change one version and the new password.
constexpr int32_t kEntriesOfARequest = 4;

const Variant& variantNamed(const char* name) {
  for (const Variant& variant : kVariants)
    if (platform::equalsIgnoreCase(variant.name, platform::viewOf(name))) return variant;
  throw Failure{VGSS_S_BAD_MECH};
}

void remove(AttributeList& list, uint32_t id) {
  while (const BREM_Attr* old = list.find(id)) BREM_AttrList_Delete(list.address(), old);
}

void setText(AttributeList& list, uint32_t id, const std::string& text) {
  remove(list, id);
  list.add(id, text);
}

void addText(AttributeList& list, uint32_t id, const char* text) {
  if (!BREM_AttrList_AddString(list.address(), id, text)) throw std::bad_alloc();
}

}  // namespace

Negotiation::Negotiation(const char* mechanismName) : variant_(variantNamed(mechanismName)) {}

void Negotiation::setAttributes(const BREM_AttrList* logonAttributes) {
  const uint32_t wanted[] = {variant_.userAttribute, variant_.passwordAttribute,
                             kBRSEC_ATTRIB_WINDOW, kBRSEC_ATTRIB_NEWPWD, kBRSEC_ATTRIB_DRIVERNAME};
  AttributeList kept;
  for (const BREM_Attr* attribute : AttributeList(logonAttributes)) {
    const bool isOfAnotherVariant =
        attribute->id == kBRSEC_ATTRIB_NEWPWD && !variant_.takesNewPassword;
    if (std::ranges::count(wanted, attribute->id) > 0 && !isOfAnotherVariant) kept.add(attribute);
    if (attribute->id == kBRSEC_ATTRIB_ADMISSION) {
      // A client's attributes may come from the service's answer, and so from the network.
      uint32_t size;
      const void* address = BREM_Attr_GetBinary(attribute, &size);
      require(size == sizeof admission_, VGSS_S_CALL_BAD_STRUCTURE);
      std::memcpy(&admission_, address, size);
    }
  }
  attributes_ = std::move(kept);
}

void Negotiation::wrap(STRM_Stream& stream, std::string_view token) const {
  requireState({kRequestSent, kChangeSent, kChangeAsked, kServiceDone});
  Token::split(token).write(stream);
}

Token Negotiation::unwrap(STRM_Stream& stream) const {
  requireState({kInitial, kRequestSent, kChangeSent, kChangeAsked});
  return Token::read(stream);
}

const std::string& Negotiation::userName() const {
  requireState({kClientDone, kServiceDone});
  return userName_;
}

UAM_User& Negotiation::user() {
  requireState({kClientDone, kServiceDone});
  return user_;
}

void Negotiation::requireState(std::initializer_list<State> allowed) const {
  require(std::ranges::count(allowed, state_) > 0, VGSS_S_FAILURE);
}

// A step that throws leaves the state at kInStep, from which no further step is allowed.
Negotiation::State Negotiation::beginStep() {
  output.reset();
  ERRLIB_ErrorStack_Clear(errors());
  return std::exchange(state_, kInStep);
}

uint32_t Negotiation::send(const Token& token, State next) {
  output.emplace(*token.entries.get(), *token.echoed.get());
  state_ = next;
  return next == kServiceDone ? VGSS_S_COMPLETE : VGSS_S_CONTINUE_NEEDED;
}

// ---- The client ----

uint32_t Negotiation::initiate(VGSS_Prompt prompt, std::string_view input) {
  const State state = beginStep();
  if (state == kInitial) {
    require(input.empty(), VGSS_S_DEFECTIVE_TOKEN);
    return sendFirstRequest(prompt);
  }
  require(state == kRequestSent || state == kChangeSent, VGSS_S_FAILURE);
  const LogonResult result = resultOf(Token::split(input));
  if (result == kMustChangePassword && state == kRequestSent) return sendChangeRequest(prompt);
  require(result == kLoggedOn, VGSS_S_DEFECTIVE_TOKEN);
  userName_ = attributes_->text(variant_.userAttribute);
  state_ = kClientDone;
  return VGSS_S_COMPLETE;
}

uint32_t Negotiation::sendFirstRequest(VGSS_Prompt prompt) {
  if (!attributes_) attributes_.emplace();
  const auto isEmpty = [&](uint32_t id) { return *attributes_->text(id) == '\0'; };
  bool changes = variant_.takesNewPassword && attributes_->find(kBRSEC_ATTRIB_NEWPWD);
  const bool lacksSomething = isEmpty(variant_.userAttribute) ||
                              isEmpty(variant_.passwordAttribute) ||
                              (changes && isEmpty(kBRSEC_ATTRIB_NEWPWD));
  if (prompt == VGSS_PROMPT_ALWAYS || (prompt == VGSS_PROMPT_IF_NEEDED && lacksSomething))
    runDialog(changes ? LogonDialog::kLogonWithNewPassword : LogonDialog::kLogon);
  // An empty new password is none. It only makes the dialog ask for one.
  if (changes && isEmpty(kBRSEC_ATTRIB_NEWPWD)) {
    remove(*attributes_, kBRSEC_ATTRIB_NEWPWD);
    changes = false;
  }

  Token request;
  request.entries.add(kLowestVersionEntry, kTokenVersion).add(kHighestVersionEntry, kTokenVersion);
  addCredentials(request, changes);
  if (!BREM_AttrList_AddBoolean(request.entries.address(), kMayPromptEntry,
                                prompt != VGSS_PROMPT_NEVER))
    throw std::bad_alloc();
  return send(request, kRequestSent);
}

uint32_t Negotiation::sendChangeRequest(VGSS_Prompt prompt) {
  require(prompt != VGSS_PROMPT_NEVER, VGSS_S_CREDENTIALS_EXPIRED);
  runDialog(LogonDialog::kPasswordExpired);
  Token request;
  request.entries.add(kVersionEntry, kTokenVersion);
  addCredentials(request, true);
  return send(request, kChangeSent);
}

void Negotiation::addCredentials(Token& request, bool withNewPassword) const {
  const auto add = [&](TokenEntry entry, uint32_t attribute) {
    require(attributes_->find(attribute), VGSS_S_NO_CRED);
    addText(request.entries, entry, attributes_->text(attribute));
  };
  add(variant_.userEntry, variant_.userAttribute);
  add(variant_.passwordEntry, variant_.passwordAttribute);
  if (withNewPassword) add(kNewPasswordEntry, kBRSEC_ATTRIB_NEWPWD);
}

void Negotiation::runDialog(LogonDialog dialog) try {
  AttributeList& attributes = *attributes_;
  LogonFields fields{attributes.text(variant_.userAttribute),
                     attributes.text(variant_.passwordAttribute),
                     attributes.text(kBRSEC_ATTRIB_NEWPWD)};
  require(VGSSHU_RunLogonDialog(dialog, attributes.text(kBRSEC_ATTRIB_DRIVERNAME), fields),
          VGSS_S_CANCELLED);
  setText(attributes, variant_.userAttribute, fields.user);
  setText(attributes, variant_.passwordAttribute, fields.password);
  if (dialog != LogonDialog::kLogon) setText(attributes, kBRSEC_ATTRIB_NEWPWD, fields.newPassword);
} catch (const std::system_error& error) {
  svclayer::pushError(errors(), svclayer::kUserAccessModule, kNoDialog,
                      {.params = error.code().message().c_str()});
  throw;
}

LogonResult Negotiation::resultOf(const Token& reply) const {
  require(reply.entries.find(variant_.userEntry) && reply.entries.find(variant_.passwordEntry) &&
              reply.integer(kVersionEntry) == kTokenVersion,
          VGSS_S_DEFECTIVE_TOKEN);
  return static_cast<LogonResult>(reply.integer(kResultEntry));
}

// ---- The service ----

uint32_t Negotiation::accept(std::string_view input) {
  const State state = beginStep();
  require(state == kInitial || state == kChangeAsked, VGSS_S_FAILURE);
  const Token request = Token::split(input);
  return state == kInitial ? acceptFirstRequest(request) : acceptChangeRequest(request);
}

uint32_t Negotiation::acceptFirstRequest(const Token& request) {
  const int32_t lowest = request.integer(kLowestVersionEntry);
  const int32_t highest = request.integer(kHighestVersionEntry);
  require(lowest <= kTokenVersion && highest >= kTokenVersion, VGSS_S_BAD_VERSION);
  const bool changes = variant_.takesNewPassword && request.entries.find(kNewPasswordEntry);
  const BREM_Attr* mayPrompt = request.entries.find(kMayPromptEntry);
  require(BREM_AttrList_GetCount(request.entries.get()) ==
              kEntriesOfARequest + changes + (mayPrompt != nullptr),
          VGSS_S_DEFECTIVE_TOKEN);

  const bool mayUseIt = provePassword(request);
  if (changes)
    changePassword(request);
  else if (!mayUseIt) {
    require(variant_.takesNewPassword && BREM_Attr_GetBoolean(mayPrompt),
            VGSS_S_CREDENTIALS_EXPIRED);
    requireAdmission();
    return reply(request, kMustChangePassword);
  }
  return reply(request, kLoggedOn);
}

uint32_t Negotiation::acceptChangeRequest(const Token& request) {
  require(request.integer(kVersionEntry) == kTokenVersion, VGSS_S_BAD_VERSION);
  require(BREM_AttrList_GetCount(request.entries.get()) == kEntriesOfARequest,
          VGSS_S_DEFECTIVE_TOKEN);
  provePassword(request);
  changePassword(request);
  return reply(request, kLoggedOn);
}

bool Negotiation::provePassword(const Token& request) {
  userName_ = request.text(variant_.userEntry);
  if (UAM_User_Logon(userName_.c_str(), request.text(variant_.passwordEntry), user_, errors()) ==
      kOk)
    return true;
  ERRLIB_Error* error = nullptr;
  ERRLIB_ErrorStack_PeekLastError(errors(), &error);
  const uint32_t reason = error && error->Origin == svclayer::kUserAccessModule ? error->Id : 0;
  if (reason != kPasswordExpired) throw Failure{VGSS_S_FAILURE, reason};
  return false;
}

void Negotiation::requireAdmission() const {
  require(!admission_ || admission_->admits(admission_->service, userName_.c_str()),
          VGSS_S_UNAUTHORIZED);
}

void Negotiation::changePassword(const Token& request) {
  requireAdmission();
  require(UAM_Passwd_Change(userName_.c_str(), request.text(variant_.passwordEntry),
                            request.text(kNewPasswordEntry), user_, errors()) == kOk,
          VGSS_S_FAILURE);
}

uint32_t Negotiation::reply(const Token& request, LogonResult result) {
  const bool hasChanged = request.entries.find(kNewPasswordEntry);
  // The reply has the request's entries for the credentials, but empty.
  Token reply{.echoed = request.echoed};
  reply.entries.add(kVersionEntry, kTokenVersion)
      .add(variant_.userEntry, "")
      .add(variant_.passwordEntry, "")
      .add(kResultEntry, result);
  if (hasChanged) reply.entries.add(kNewPasswordEntry, "");
  if (result == kMustChangePassword) return send(reply, kChangeAsked);

  AttributeList& accepted = attributes_.emplace();
  if (hasChanged) addText(accepted, kBRSEC_ATTRIB_NEWPWD, request.text(kNewPasswordEntry));
  addText(accepted, variant_.userAttribute, userName_.c_str());
  addText(accepted, variant_.passwordAttribute, request.text(variant_.passwordEntry));
  return send(reply, kServiceDone);
}

}  // namespace auth
