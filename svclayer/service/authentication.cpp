// The service's half of an exchange of tokens.
#include "svclayer/service/authentication.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <map>
#include <thread>

#include "platform/accounts.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/mechanisms.h"
#include "svclayer/service/connection.h"
#include "svclayer/service/wire.h"

namespace svclayer {
namespace {

constexpr char kAnonymousUser[] = "anonymous";
// Buffers for a name are declared one byte longer and zeroed, while the modules are told only this
// length, so a name that fills all 256 bytes still ends in a zero.
constexpr size_t kMaxUserName = 256;
constexpr size_t kMaxStatusText = 1024;
constexpr int kMostFailures = 5;

struct Mechanism {
  std::string name, provider, providerMechanism, locator, initRoutine;
  // The standard mechanisms leave this field out and get the default; those from the file set it
  // explicitly, and the constructor of Mechanisms accepts no other value.
  uint32_t loadType = VGSS_LOAD_LIBRARY;
};

std::vector<Mechanism> standardMechanisms() {
  std::vector<Mechanism> mechanisms = {
      {kAnonymousMechanism, "Anonymous", "", "libauthanon32.so", kAnonymousRoutine},
      {kKerberosMechanism, "SSPI", "Kerberos", "libauthsspi.so", kKerberosRoutine}};
  // One library and one routine serve every variant of the password mechanism, so the rows differ
  // in nothing but the name that a client asks for.
  for (const char* variant : kPasswordMechanisms)
    mechanisms.push_back({variant, "OSLogon", "", "libauthoslogon.so", kPasswordRoutine});
  // The bare file names above become full paths here, which keeps the loader's own search out of
  // it for the standard modules.
  for (Mechanism& mechanism : mechanisms)
    mechanism.locator = platform::joinPath(platform::ownLibraryFolder(), mechanism.locator);
  return mechanisms;
}

// A module is looked for from the file's folder, then beside this library, then by the loader.
std::string locate(const Settings& service, const std::string& locator) {
  for (const std::string& path :
       {service.absolutePath(locator), platform::joinPath(platform::ownLibraryFolder(), locator)})
    if (platform::isFile(path)) return path;
  // Neither place has the file. A bare name such as "libx.so" goes on unchanged, so that the
  // loader searches for it, while "lib/libx.so" is made absolute, because a relative path would
  // depend on the current directory.
  return locator.find('/') == locator.npos ? locator : service.absolutePath(locator);
}

std::vector<Mechanism> mechanismsOf(const Settings& service) {
  std::vector<Mechanism> mechanisms;
  for (const BRADM_Entity* entity : findEntities(service.model(), kBREM_ENTITY_MECHANISM)) {
    const Settings section = service.of(*entity);
    const std::string name = section.text(kBREM_ATTRIB_BREMVGSSMECH_NAME);
    const std::string provider = section.text(kBREM_ATTRIB_BREMVGSSMECH_PROVIDERNAME);
    // A section without a provider's name uses the mechanism's name for both.
    mechanisms.push_back({name, provider.empty() ? name : provider,
                          section.text(kBREM_ATTRIB_BREMVGSSMECH_PROVIDERMECHANISM),
                          locate(service, platform::sharedLibraryName(
                                              section.text(kBREM_ATTRIB_BREMVGSSMECH_LOCATOR))),
                          section.text(kBREM_ATTRIB_BREMVGSSMECH_INITROUTINE),
                          uint32_t(section.number(kBREM_ATTRIB_BREMVGSSMECH_LOADTYPE))});
  }
  // The standard set is a replacement and no addition: a single section in the file is enough to
  // leave all of the standard mechanisms out.
  return mechanisms.empty() ? standardMechanisms() : mechanisms;
}

// Lets the Kerberos module put the principal into the full form that clients must ask for.
void completePrincipal(AccessRules& rules, Mechanisms& mechanisms, BREMTRACE& trace) {
  if (!rules.allowsMechanism(kKerberosMechanism)) return;
  Owned<VGSS_Context> context;
  Owned<char> completed;
  uint32_t minor = 0;
  // A status that reports failure here skips the next call and is the one that gets traced. The
  // service starts in either case.
  uint32_t status = VGSS_Create(mechanisms.table(), kKerberosMechanism, into(context), &minor);
  if (!VGSS_Failed(status))
    status = VGSS_CompletePrincipal(context.get(), rules.kerberosPrincipal.c_str(), into(completed),
                                    &minor);
  // Taken before the status is looked at, so any name that was returned counts. Otherwise the
  // principal stays as the file gives it.
  if (completed) rules.kerberosPrincipal = completed.get();
  if (VGSS_Failed(status))
    SERVICE_TRACE(trace, kTraceError,
                  "The Kerberos principal could not be completed (status 0x%X, minor status %u)",
                  status, minor);
}

// Peers over the network whose attempts have failed lately. From then on each gets one in a second,
// from all its connections together, or it could try hundreds of passwords.
class FailedPeers {
 public:
  // If not, it is to ask again.
  bool mayTry(const RemotePeer& peer) {
    // Counted from the last failure, not the first. A peer that fails every 50 seconds keeps its
    // record and its growing count; after more than a minute without a failure it starts from
    // nothing.
    constexpr std::chrono::minutes kMemory(1);
    const std::lock_guard lock(mutex_);
    const auto now = Clock::now();
    // Every call clears out old records of all peers, not just this one's, which keeps the map
    // from growing with each address ever seen.
    std::erase_if(records_,
                  [&](const auto& each) { return each.second.lastFailure + kMemory < now; });
    // The account is part of the key, so two known accounts at one address do not slow each other
    // down.
    const auto found = records_.find({peer.address, peer.account});
    if (found == records_.end()) return true;
    if (now < found->second.nextAttempt) return false;
    // The turn is taken before its outcome is known, and under the same lock. After a failure at 0
    // s, two connections asking at 1.0 s do not both pass: the first moves the next turn to 2.0 s,
    // and the second is refused until then.
    found->second.nextAttempt = now + kBetweenAttempts;
    return true;
  }

  // Returns the number of its failures.
  uint32_t add(const RemotePeer& peer) {
    const std::lock_guard lock(mutex_);
    Record& record = records_[{peer.address, peer.account}];
    record.lastFailure = Clock::now();
    // Counted anew from the failure itself, so a slow attempt that fails is also followed by a
    // full second of waiting.
    record.nextAttempt = record.lastFailure + kBetweenAttempts;
    return ++record.failures;
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::seconds kBetweenAttempts{1};
  struct Record {
    uint32_t failures = 0;
    Clock::time_point lastFailure, nextAttempt;
  };

  std::mutex mutex_;
  // Guarded by the mutex. It is shared by all connections of the process, since a count held by a
  // connection would be lost when the peer connects again.
  std::map<std::pair<std::string, std::optional<uid_t>>, Record> records_;
} failedPeers;

}  // namespace

Mechanisms::Mechanisms(const Settings& service) {
  const std::vector<Mechanism> mechanisms = mechanismsOf(service);
  std::vector<VGSS_MechRow> rows;
  for (const Mechanism& each : mechanisms) {
    // A file cannot name a built-in routine, so any other load type is an unknown one.
    const uint32_t loadType = each.loadType == VGSS_LOAD_LIBRARY ? each.loadType : 0;
    // The rows only point into the strings of the local vector, which must therefore stay
    // unchanged until the table has been created.
    rows.push_back({each.name.c_str(), each.provider.c_str(), each.providerMechanism.c_str(),
                    loadType, nullptr, each.locator.c_str(), each.initRoutine.c_str()});
  }
  // The root is made before the table and, being declared first, is destroyed after it. If
  // creating the table throws, the root is released too, as a member that is already constructed.
  if (CNTXT_Init(into(root_), true, nullptr) != kOk) throw std::bad_alloc();
  if (VGSS_MechTable_Create(root_.get(), rows.data(), rows.size(), into(table_), nullptr) != kOk)
    throw std::bad_alloc();
}

void BREMSRVC_HandleAuthMethods(ServiceSettings& settings, Mechanisms& mechanisms,
                                BREMTRACE& trace) {
  const Settings& service = settings.service;
  settings.clients = {service.list(kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS),
                      service.text(kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL),
                      service.list(kBREM_ATTRIB_BREMSERVICE_USERACL),
                      service.list(kBREM_ATTRIB_BREMSERVICE_USERGROUPACL)};
  if (const BRADM_Entity* entity = findAgent(service.model())) {
    const Settings agent = service.of(*entity);
    settings.administrators = {agent.list(kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS),
                               agent.text(kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL),
                               agent.list(kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORACL),
                               agent.list(kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORGROUPACL)};
  }
  for (const auto& [rules, otherwise] : {std::pair{&settings.clients, +kAnonymousMechanism},
                                         {&settings.administrators, kIntegratedMechanism}}) {
    // This precedes the test for emptiness, so that a list holding nothing but an empty entry
    // counts as naming no mechanism and gets the default.
    std::erase(rules->mechanisms, "");
    if (rules->mechanisms.empty()) rules->mechanisms = {otherwise};
    completePrincipal(*rules, mechanisms, trace);
  }
}

Authentication::Authentication(BREMCONN& connection)
    : connection_(connection),
      admission_{[](const void* self, const char* user) {
                   // The callback has no captures and finds its object through the pointer stored
                   // beside it, so an Authentication must stay at its address. It reads the
                   // settings at each call and thus judges by the present ones.
                   const auto& service = *static_cast<const Authentication*>(self);
                   const auto settings = service.connection_.service->settings();
                   return service.admits(service.rulesIn(*settings), user, std::nullopt);
                 },
                 this} {}

// The result refers into the settings passed in, so a caller must hold on to them for as long as
// it uses the rules.
const AccessRules& Authentication::rulesIn(const ServiceSettings& settings) const {
  return connection_.isAdministrationTool() ? settings.administrators : settings.clients;
}

// Inside an application, empty lists admit everybody. Over a network they admit only root and the
// account that the service runs as, who are always let in. Nor can the lists admit anybody else to
// SQL there, which changes files with the service's rights. `id` is the user's number, for an
// account that may have no name.
bool Authentication::admits(const AccessRules& rules, const std::string& user,
                            std::optional<uid_t> id) const {
  if (!connection_.peer && rules.users.empty() && rules.groups.empty()) return true;
  const bool areListsUsed = !connection_.peer || connection_.isAdministrationTool();
  // A name on the list is enough by itself. It needs no account on this machine, which is why the
  // lookup comes only afterwards.
  if (areListsUsed && std::ranges::count(rules.users, user) > 0) return true;
  const auto account = platform::findAccount(user);
  if (account && !id) id = account->user;
  // A number given by the caller takes precedence over the one looked up. Without either, the
  // optional is empty and equals no number, so an unknown user is not taken for root.
  if (connection_.peer && (id == 0u || id == geteuid())) return true;
  return areListsUsed && account &&
         std::ranges::any_of(rules.groups, [&](const std::string& group) {
           return platform::isMemberOfGroup(*account, group);
         });
}

// Empty when the peer's account is not known. Inside an application there is always a value.
std::optional<uid_t> Authentication::ownAccount() const {
  return connection_.peer ? connection_.peer->account : geteuid();
}

bool Authentication::admitsOwnAccount(const AccessRules& rules) const {
  // Spares an application the look into the user database.
  if (!connection_.peer && rules.users.empty() && rules.groups.empty()) return true;
  const auto id = ownAccount();
  // The number goes along with the name, so that root or the service's own account is recognised
  // even if the name lookup yields nothing useful.
  return id && admits(rules, platform::accountName(*id), id);
}

// Only this and complete() announce a user. The restart after a failed exchange may let the client
// in again by its account, but raises no second event.
void Authentication::start() {
  restart();
  if (isComplete()) announce();
}

// Forgets any exchange of tokens, and lets in at once a client that needs none: by its account, or
// inside an application as anonymous.
void Authentication::restart() {
  context_.reset();
  mechanism_.clear();
  user_.clear();
  const auto settings = connection_.service->settings();
  const AccessRules& rules = rulesIn(*settings);
  // Tried before the anonymous mechanism, so a client that could use both is known by its
  // account's name.
  if (rules.allowsMechanism(kIntegratedMechanism) && admitsOwnAccount(rules)) {
    mechanism_ = kIntegratedMechanism;
    // There is an account to dereference: admitsOwnAccount() is true without one being looked up
    // only inside an application, where the process's user is the answer.
    user_ = platform::accountName(*ownAccount());
  } else if (!connection_.peer && rules.allowsMechanism(kAnonymousMechanism) &&
             admitsOwnAccount(rules)) {
    // The lists judge an anonymous client by the account that its process runs as.
    mechanism_ = kAnonymousMechanism;
    user_ = kAnonymousUser;
  }
}

// Whoever was asked for nothing is known by the account, also an anonymous client.
void Authentication::announce() const {
  connection_.events.raise(kBREV_SESSION_AUTHENTICATED, [&](AttributeList& attributes) {
    attributes.add(kBREM_EVATTRIB_SERVICEUSER,
                   asksForNothing(mechanism_) ? platform::accountName(*ownAccount()) : user_);
  });
}

// The count belongs to the connection and is not reset by restart() or by a success. Five failures
// get their own answers; the sixth attempt is refused before its request is read.
void Authentication::checkAttempts() const {
  if (failures_ >= kMostFailures)
    BREMERROR_Raise(message::kNotNow, "too many attempts to log on have failed on this connection");
}

// Judges an established user again, because the settings may have changed since. The name
// "anonymous" is not looked for in the lists; such a client is judged by its account, as it was at
// the start.
void Authentication::confirm() const {
  checkAttempts();
  const auto settings = connection_.service->settings();
  const AccessRules& rules = rulesIn(*settings);
  if (!rules.allowsMechanism(mechanism_))
    BREMERROR_Raise(message::kMechanismNotAllowed, mechanism_);
  if (!(asksForNothing(mechanism_) ? admitsOwnAccount(rules) : admits(rules, user_, std::nullopt)))
    BREMERROR_Raise(message::kNotAdmitted, user_);
}

// Of the mechanisms, only those are named by which this very client can get in.
void Authentication::describe(uint32_t id, AttributeList& answer) const {
  const auto settings = connection_.service->settings();
  const AccessRules& rules = rulesIn(*settings);
  const bool isAboutTools = id == kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS ||
                            id == kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL;
  if (isAboutTools != connection_.isAdministrationTool()) {
    // Not how this client gets in, but inside an application it is no secret either.
    if (!connection_.peer)
      for (const std::string& text : settings->service.list(id)) answer.add(id, text);
  } else if (id == kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL ||
             id == kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL) {
    // Without a principal nothing is added, and this is no error, unlike an empty list of
    // mechanisms below.
    if (!rules.kerberosPrincipal.empty()) answer.add(id, rules.kerberosPrincipal);
  } else if (mechanism_ == kIntegratedMechanism) {
    // The client is already in by its account, so the other mechanisms are not worth naming.
    answer.add(id, mechanism_);
  } else {
    // A mechanism that asks for nothing is named only if the client is already in by it. With
    // anonymous and Kerberos allowed, a network client is told of Kerberos alone, but an anonymous
    // one inside the application of both.
    for (const std::string& mechanism : rules.mechanisms)
      if (!asksForNothing(mechanism) || platform::equalsIgnoreCase(mechanism, mechanism_))
        answer.add(id, mechanism);
    // The tools ask only for the mechanisms, and look for the principal in that answer.
    if (isAboutTools && rules.allowsMechanism(kKerberosMechanism) &&
        !answer.find(kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL))
      describe(kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL, answer);
    if (answer.find(id)) return;
    const auto account = ownAccount();
    // Reached when every allowed mechanism asks for nothing and none let this client in. The
    // reason depends on whether its account could have helped, and then on whether the account is
    // known.
    BREMERROR_Raise(message::kNoMechanism,
                    connection_.peer && !rules.allowsMechanism(kIntegratedMechanism)
                        ? "it allows only anonymous clients, and those only inside an application"
                    : account ? "it does not admit the account " + platform::accountName(*account)
                              : "it admits only accounts of its own machine");
  }
}

// Reads the minor status and the attempted user from the members, so it must follow the call it
// judges before another one overwrites them.
void Authentication::check(uint32_t status) {
  if (!VGSS_Failed(status)) return;
  if (status == VGSS_S_UNAUTHORIZED) BREMERROR_Raise(message::kNotAdmitted, attemptedUser_);
  char16_t reason[kMaxStatusText] = u"";
  VGSS_DisplayStatus(context_.get(), messageCatalogue(), connection_.diagnostics.locale.c_str(),
                     status, minor_, reason, sizeof reason);
  // The hint is given only if the client chose a variant whose name ends in ",NPWD)", in any case
  // of letters, as the others have no place for a new password.
  const bool canRenew = status == VGSS_S_CREDENTIALS_EXPIRED &&
                        platform::toLower(attemptedMechanism_).ends_with(",npwd)");
  BREMERROR_Raise(message::kAuthenticationFailed,
                  platform::toUtf8(reason) + (canRenew ? " Give a new password as NPWD." : ""));
}

void Authentication::begin(const std::string& mechanism) {
  restart();
  const auto settings = connection_.service->settings();
  // Those that ask for nothing have had their turn at the start.
  if (!rulesIn(*settings).allowsMechanism(mechanism) ||
      (asksForNothing(mechanism) && mechanism_ != kAnonymousMechanism))
    BREMERROR_Raise(message::kMechanismNotAllowed, mechanism);
  // Set only once the mechanism is allowed, and before the first check, whose message depends on
  // it. It becomes the connection's mechanism only in complete().
  attemptedMechanism_ = mechanism;
  const uint32_t status = VGSS_Create(connection_.service->mechanisms().table(), mechanism.c_str(),
                                      into(context_), &minor_);
  check(status);
  AttributeList own;
  // The attribute's content is the pointer itself, hence its address and its size below. Through
  // it the module can ask whether a user would be admitted.
  const VGSS_Admission* admission = &admission_;
  if (!BREM_AttrList_AddBinary(own.address(), kBRSEC_ATTRIB_ADMISSION, &admission,
                               sizeof admission))
    throw std::bad_alloc();
  check(VGSS_SetContextAttributes(context_.get(), own.get(), &minor_));
}

void Authentication::complete() {
  char name[kMaxUserName + 1] = "";
  check(VGSS_InquireContext(context_.get(), name, kMaxUserName, VGSS_USER_NAME, &minor_));
  attemptedUser_ = name;
  // A client that needs no proof passed the lists in restart(), by its account. Anybody else is
  // judged here by the name that the module has established.
  if (!asksForNothing(attemptedMechanism_) &&
      !admits(rulesIn(*connection_.service->settings()), name, std::nullopt))
    BREMERROR_Raise(message::kNotAdmitted, name);
  BREM_AttrList* attributes = nullptr;
  VGSS_GetContextAttributes(context_.get(), &attributes, &minor_);
  if (BREM_AttrList_Find(attributes, kBRSEC_ATTRIB_NEWPWD))
    connection_.diagnostics.warn(message::kPasswordChanged, name);
  SERVICE_TRACE(connection_.trace, kTraceInfo, "User %s is authenticated", name);
  // Without a context, a later Authenticate begins a new exchange. The mechanism is set only now,
  // after the last check, because it is what makes isComplete() true; the announcement reads both
  // members and so comes last.
  context_.reset();
  user_ = name;
  mechanism_ = attemptedMechanism_;
  announce();
}

void Authentication::noteFailure(const std::string& user, const std::string& reason, bool counts) {
  failures_ += counts;
  // Those from the network are traced by default, but ever more rarely, so that they fill no disk.
  const uint32_t ofPeer = counts && connection_.peer ? failedPeers.add(*connection_.peer) : 0;
  // Failures 1, 2, 4 and 8 of a peer are powers of two and get the graver level; 3, 5, 6 and 7 do
  // not. Zero, for a failure that does not count or has no peer, is no power of two either.
  SERVICE_TRACE(
      connection_.trace, std::has_single_bit(ofPeer) ? kTraceFatal : kTraceError,
      "Connection %u from %s: the user \"%s\" failed to log on: %s%s", connection_.number,
      connection_.address().c_str(), user.c_str(), reason.c_str(),
      ofPeer > 1 ? (" It is failure " + std::to_string(ofPeer) + " from there.").c_str() : "");
}

void Authentication::awaitTurn() const {
  while (connection_.peer && !failedPeers.mayTry(*connection_.peer)) {
    connection_.checkInterrupt();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

// Takes one token and answers with one, so an exchange may need several calls, between which the
// context is kept. What is thrown before the try block leaves the present user in place and counts
// as no failure.
void Authentication::step(Reader& request, Writer& reply) {
  // The user cannot change under logons that were made in the present one's name.
  if (connection_.hasLogons()) BREMERROR_Raise(message::kNotNow, "the connection has logons");
  checkAttempts();
  // Only the first token of an exchange waits. Later ones belong to a turn already taken.
  if (!context_) awaitTurn();
  try {
    // Sent with every token, but used only to begin an exchange; while one is under way the name
    // is read just to get past it.
    const std::string mechanism = platform::toUtf8(request.text());
    request.number();  // the client's own status
    attemptedUser_.clear();
    if (!context_) begin(mechanism);

    Owned<void> input;
    uint32_t inputLength = 0, outputLength = 0;
    // The reader's own error is checked before this status, so a broken request is reported as
    // such.
    const uint32_t unwrapped =
        VGSS_UnwrapFromStream(context_.get(), &request.stream, into(input), &inputLength, &minor_);
    request.check();
    check(unwrapped);

    void* output = nullptr;
    const std::string principal = rulesIn(*connection_.service->settings()).kerberosPrincipal;
    const uint32_t status = VGSS_AcceptContext(context_.get(), principal.c_str(), inputLength,
                                               input.get(), &outputLength, &output, &minor_);
    // The token may hold a password. It is wiped right after its use, before anything below can
    // throw, by a call that the compiler may not drop as it could a plain memset.
    if (input) explicit_bzero(input.get(), inputLength);
    // The status is written even if it is a failure, ahead of the exception that check() throws
    // further down.
    reply.number(status);
    const uint32_t wrapped = VGSS_Failed(status) ? status
                                                 : VGSS_WrapToStream(context_.get(), &reply.stream,
                                                                     output, outputLength, &minor_);
    // A separate variable, so that freeing the output does not overwrite the minor status that
    // check() still needs.
    uint32_t unused;
    VGSS_FreeContextData(context_.get(), &unused);
    // A failed exchange has no established user, so the name that was claimed is fetched for the
    // message and the trace. This must precede the check, which throws.
    if (char name[kMaxUserName + 1] = "";
        VGSS_Failed(status) && VGSS_GetClaimedUser(context_.get(), name, kMaxUserName))
      attemptedUser_ = name;
    check(wrapped);
    // With any other status that is no failure the context stays, and the next call continues from
    // it.
    if (status == VGSS_S_COMPLETE) complete();
  } catch (const ServiceError& error) {
    // Errors of this kind count against the connection and its peer. Others, such as a lack of
    // memory, only undo the exchange.
    noteFailure(attemptedUser_, platform::toUtf8(messageText(error.message, error.argument)), true);
    restart();
    throw;
  } catch (...) {
    restart();
    throw;
  }
}

}  // namespace svclayer
