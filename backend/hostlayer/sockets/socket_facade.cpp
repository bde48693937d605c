// The choice and loading of socket implementations, and the settings that go to them.
#include "hostlayer/socket_facade.h"

#include <cxxabi.h>

#include <cstdio>
#include <mutex>

#include "hostlayer/dynamic_library.h"

namespace {

// Decides for each facade whether its calls go to the plain, the TLS or the key store
// implementation, and loads the libraries that supply the last two. The state is shared by the
// whole process and is reached through Locked, apart from two atomics. A facade chooses once, in
// its constructor, and the last one to go drops the implementations but leaves the libraries
// loaded. The text settings are taken when their transport has an implementation, so a library has
// to be obtained first.
constexpr char kEntryName[] = "GetSocketBase";

struct Library {
  const char* name;
  // If set, load also calls the entry point and refuses the library when that returns null.
  // Otherwise it is enough that the entry point exists.
  bool mustHaveImplementation;
  std::unique_ptr<DynamicLoadedLibrary> loaded;
};

// TLS, or TLS with a key store.
struct Transport {
  SocketBase* implementation = nullptr;  // its library's
  // The TLS transport may come from any of the three libraries, depending on the type at that
  // time. unload compares this pointer to find out which implementations go with a library.
  const Library* source = nullptr;
  // Consulted by facades that are constructed with kUseGlobalSwitches; the others state their
  // transport themselves.
  bool isGloballyOn = false;
};

struct Process {
  // The library for the TLS transport. It follows the current type, so its answer can change
  // between two calls.
  Library& libraryOfType() {
    return type == SockAPIWrap::kTypeSockauth  ? sockauth
           : type == SockAPIWrap::kTypeSockplk ? sockplk
                                               : socktls;
  }

  // Recursive, since an implementation may read the settings while it is being set.
  std::recursive_mutex mutex;
  // Raised by the constructor of SockAPIWrap and lowered by its destructor. At zero the
  // implementations are let go.
  int facadeCount = 0;
  // Shared, so that a reconnect operation can keep it alive after the last facade has dropped it.
  std::shared_ptr<SockcoreImpl> plain;
  Transport tls, keyStore;
  Library socktls{"socktls", false}, sockauth{"sockauth", true}, sockplk{"sockplk", false};

  // These two need no lock: an implementation reads them while it holds its own.
  std::atomic<int> type = SockAPIWrap::kTypeSocktls;
  std::atomic<SSLProtocol> protocol = kNoSSLProtocol;

  // The getters hand out pointers into these strings, so such a pointer holds until the same
  // setting is set again.
  std::string password, rootPath, publicPath, privatePath, storePath, stashPath, label;
  bool isPasswordAccepted = false;
  bool isFipsOn = true;
};

// Never destroyed, since a socket may be a static object.
Process& process() {
  static Process& state = *new Process;
  return state;
}

// Reaches the state, and holds its lock while it lives.
class Locked {
 public:
  // In an expression such as Locked()->plain the temporary lives to the end of the full
  // expression, so the value is copied while the lock is still held.
  Process* operator->() const { return &process(); }

 private:
  std::lock_guard<std::recursive_mutex> lock_{process().mutex};
};

using Entry = SocketBase* (*)();

void printLoaderError(const DynamicLoadedLibrary& library) {
  std::puts(library.GetErrorString().c_str());
  std::fflush(stdout);
}

SocketBase* implementationOf(DynamicLoadedLibrary& library) {
  if (const auto entry = reinterpret_cast<Entry>(library.GetSymbolAddress(kEntryName)))
    return entry();
  printLoaderError(library);
  return nullptr;
}

// Loading twice does no harm, as the second call finds the library and returns true. A library
// that fails the test is dropped with the local pointer, so a later call tries afresh.
bool load(Library& library) {
  const Locked state;
  if (library.loaded) return true;
  auto loaded = std::make_unique<DynamicLoadedLibrary>(DecorateDynamicPathName(library.name), 1);
  const auto entry = reinterpret_cast<Entry>(loaded->GetSymbolAddress(kEntryName));
  // The entry point is called here just for a library that must have an implementation; obtain
  // calls it again when it needs the object.
  if (!entry || (library.mustHaveImplementation && !entry())) {
    printLoaderError(*loaded);
    return false;
  }
  library.loaded = std::move(loaded);
  return true;
}

void unload(Library& library) {
  const Locked state;
  // The pointers are cleared before the library is released, or the transports would point into
  // code that is gone. Both are checked because the two transports may share a library.
  for (Transport* transport : {&state->tls, &state->keyStore})
    if (transport->source == &library) transport->implementation = nullptr;
  library.loaded.reset();
}

// Whether the transport now has an implementation.
bool obtain(Transport& transport, Library& library) {
  // An implementation that is already there stays, even if the type has changed since and
  // `library` is now another one.
  if (!transport.implementation && load(library)) {
    transport.implementation = implementationOf(*library.loaded);
    transport.source = &library;
  }
  return transport.implementation;
}

// Describes one text setting by pointers to members: the transport that must be present, the
// string that keeps the value and the function that receives it. A new setting thus needs one more
// constant and two forwarding methods.
struct TextSetting {
  Transport Process::*transport;
  std::string Process::*value;
  int (SocketBase::*forward)(const char*);
  int refusal = kTlsSettingRefused;

  int set(const char* text) const {
    const Locked state;
    // Goes through process() because Locked offers no ->* operator; `state` holds the lock all the
    // same.
    SocketBase* const implementation = (process().*transport).implementation;
    if (!implementation || !text) return refusal;
    // The text is stored first and the implementation gets a pointer to the stored copy, not to
    // the caller's buffer. The copy stays even when the implementation returns an error.
    return (implementation->*forward)((process().*value = text).c_str());
  }

  const char* get() const {
    const Locked state;
    const std::string& text = process().*value;
    return (process().*transport).implementation && !text.empty() ? text.c_str() : nullptr;
  }
};

constexpr TextSetting kRootPath{&Process::tls, &Process::rootPath, &SocketBase::SetSSLRootKeyPath,
                                kTlsRootPathRefused};
constexpr TextSetting kPublicPath{&Process::tls, &Process::publicPath,
                                  &SocketBase::SetSSLPublicKeyPath};
constexpr TextSetting kPrivatePath{&Process::tls, &Process::privatePath,
                                   &SocketBase::SetSSLPrivateKeyPath};
constexpr TextSetting kStorePath{&Process::keyStore, &Process::storePath,
                                 &SocketBase::SetPLKKeyStorePath};
constexpr TextSetting kStashPath{&Process::keyStore, &Process::stashPath,
                                 &SocketBase::SetPLKKeyStoreStashPath};
constexpr TextSetting kLabel{&Process::keyStore, &Process::label, &SocketBase::SetPLKCertLabel};

// The reconnect operations may wait, so they are called without the lock.
std::shared_ptr<SockcoreImpl> plainImplementation() { return Locked()->plain; }

// Gives the reconnect functions something to refer to while there is no plain implementation. The
// record is static, so the reference stays valid.
const ReconnectClientState& unusedRecord() {
  static const ReconnectClientState record;
  return record;
}

}  // namespace

ErrorException::~ErrorException() = default;

int SockAPIWrap::m_ProcessType = 1;

// With kUseGlobalSwitches and both switches on, both transports are obtained and TLS carries the
// calls. If TLS can't be had but the key store can, the key store takes over and the facade
// doesn't count as lacking a transport.
SockAPIWrap::SockAPIWrap(SSL_OPTIONS option) {
  const Locked state;
  if (!state->plain) state->plain = std::make_shared<SockcoreImpl>();
  const bool usesSwitches = option == kUseGlobalSwitches;
  wantsTls_ = option == kUseTls || (usesSwitches && state->tls.isGloballyOn);
  wantsKeyStore_ = option == kUseKeyStoreTls || (usesSwitches && state->keyStore.isGloballyOn);
  if (wantsTls_ && obtain(state->tls, state->libraryOfType())) current_ = state->tls.implementation;
  if (wantsKeyStore_) {
    // When this obtains the key store implementation for the first time, the type changes too, so
    // libraryOfType() then names sockplk for later TLS requests.
    if (!state->keyStore.implementation && obtain(state->keyStore, state->sockplk))
      state->type = kTypeSockplk;
    if (!current_) current_ = state->keyStore.implementation;
  }
  // Must be worked out before the next line, which falls back to the plain implementation and
  // would hide that the wanted transport is missing.
  lacksTransport_ = !current_ && (wantsTls_ || wantsKeyStore_);
  if (!current_) current_ = state->plain.get();
  ++state->facadeCount;
}

SockAPIWrap::~SockAPIWrap() {
  const Locked state;
  // The loaded libraries are kept, so the next facade just asks their entry points again.
  if (--state->facadeCount > 0) return;
  state->plain.reset();
  state->tls.implementation = state->keyStore.implementation = nullptr;
}

// Also records the error, so a caller that gets false finds kTlsKeyUnavailable as the reason.
bool SockAPIWrap::hasTransport() const {
  if (lacksTransport_) FailSocketCall(kTlsKeyUnavailable);
  return !lacksTransport_;
}

// Stricter than hasTransport(): a facade that wanted TLS but ended up with the key store passes
// there and fails here. InitSequence takes the lock a second time, which the recursive mutex
// allows.
bool SockAPIWrap::Init(int major, int minor, bool skipPassword) {
  const Locked state;
  return InitSequence(major, minor, skipPassword) && !lacksTransport_ &&
         (!wantsTls_ || state->tls.implementation);
}

bool SockAPIWrap::InitSequence(int major, int minor, bool skipPassword) {
  const Locked state;
  if (!state->plain || state->plain->Initialize(major, minor) != 0) return false;
  SocketBase* const secure =
      state->tls.implementation ? state->tls.implementation : state->keyStore.implementation;
  // The password goes to the TLS implementation if there is one, else to the key store's. With
  // neither, or with skipPassword, starting the plain implementation is enough.
  return skipPassword || !secure || secure->SetSSLPassword(GetSSLPassword()) == 0;
}

SocketBase* SockAPIWrap::GetImpl(DynamicLoadedLibrary* library) {
  return library ? implementationOf(*library) : nullptr;
}

// Turns an implementation's exceptions into SOCKET_ERROR, because SocketImpl's destructor closes
// its descriptor through here and must not throw.
int SockAPIWrap::closesocket(SOCKET socket) {
  try {
    return current_->closesocket(socket);
  } catch (const abi::__forced_unwind&) {
    // Thread cancellation unwinds by this exception, and the C++ runtime ends the process if a
    // handler swallows it, so it needs its own clause before the general one.
    throw;  // the thread is being terminated
  } catch (...) {
    return SOCKET_ERROR;
  }
}

// Takes effect when a library is next loaded or an implementation obtained; those in use stay as
// they are. An unknown type changes nothing.
bool SockAPIWrap::SetSSLType(int type) {
  if (type != kTypeSocktls && type != kTypeSockauth && type != kTypeSockplk) return false;
  process().type = type;
  return true;
}

int SockAPIWrap::GetSSLType() { return process().type; }
void SockAPIWrap::SetSSLProtocol(SSLProtocol protocol) { process().protocol = protocol; }
SSLProtocol SockAPIWrap::GetSSLProtocol() { return process().protocol; }

int SockAPIWrap::SetSSLPassword(const char* password) {
  if (!password) return kTlsKeyUnavailable;
  const Locked state;
  // Stored even when there is no TLS implementation to try it on. PeekSSLPassword then returns it,
  // but GetSSLPassword doesn't until an implementation has accepted a password.
  state->password = password;
  if (!state->tls.implementation) return kTlsKeyUnavailable;
  const int result = state->tls.implementation->SetSSLPassword(state->password.c_str());
  state->isPasswordAccepted |= result == 0;
  return result;
}

const char* SockAPIWrap::GetSSLPassword() {
  const Locked state;
  return state->isPasswordAccepted ? state->password.c_str() : nullptr;
}

const char* SockAPIWrap::PeekSSLPassword() {
  const Locked state;
  return state->password.empty() ? nullptr : state->password.c_str();
}

int SockAPIWrap::SetSSLRootKeyPath(const char* path) { return kRootPath.set(path); }
const char* SockAPIWrap::GetSSLRootKeyPath() { return kRootPath.get(); }
int SockAPIWrap::SetSSLPublicKeyPath(const char* path) { return kPublicPath.set(path); }
const char* SockAPIWrap::GetSSLPublicKeyPath() { return kPublicPath.get(); }
int SockAPIWrap::SetSSLPrivateKeyPath(const char* path) { return kPrivatePath.set(path); }
const char* SockAPIWrap::GetSSLPrivateKeyPath() { return kPrivatePath.get(); }
int SockAPIWrap::SetPLKKeyStorePath(const char* path) { return kStorePath.set(path); }
const char* SockAPIWrap::GetPLKKeyStorePath() { return kStorePath.get(); }
int SockAPIWrap::SetPLKKeyStoreStashPath(const char* path) { return kStashPath.set(path); }
const char* SockAPIWrap::GetPLKKeyStoreStashPath() { return kStashPath.get(); }
int SockAPIWrap::SetPLKCertLabel(const char* label) { return kLabel.set(label); }
const char* SockAPIWrap::GetPLKCertLabel() { return kLabel.get(); }

int SockAPIWrap::SetPLKFIPSEnabled(bool isEnabled) {
  const Locked state;
  if (!state->keyStore.implementation) return kTlsSettingRefused;
  state->isFipsOn = isEnabled;
  return state->keyStore.implementation->SetPLKFIPSEnabled(isEnabled);
}

bool SockAPIWrap::GetPLKFIPSEnabled() {
  const Locked state;
  // isFipsOn starts as true, so without the first test this would report FIPS mode before a key
  // store exists.
  return state->keyStore.implementation && state->isFipsOn;
}

bool SockAPIWrap::enableGlobalSSL() {
  const Locked state;
  // The switch goes on even if the library can't be loaded. Facades that follow the switches then
  // lack their transport and fail in Init, rather than pass as plain ones.
  state->tls.isGloballyOn = true;
  return obtain(state->tls, state->libraryOfType());
}

bool SockAPIWrap::disableGlobalSSL() {
  Locked()->tls.isGloballyOn = false;
  return true;
}

bool SockAPIWrap::isGlobalSSLenabled() { return Locked()->tls.isGloballyOn; }

bool SockAPIWrap::enableGlobalPLKSSL() {
  const Locked state;
  // Unlike enableGlobalSSL, this leaves the switch alone when no implementation can be obtained.
  if (!obtain(state->keyStore, state->sockplk)) return false;
  state->keyStore.isGloballyOn = true;
  return true;
}

bool SockAPIWrap::disableGlobalPLKSSL() {
  Locked()->keyStore.isGloballyOn = false;
  return true;
}

bool SockAPIWrap::isGlobalPLKSSLenabled() { return Locked()->keyStore.isGloballyOn; }

bool SockAPIWrap::loadSSL() { return load(process().libraryOfType()); }
bool SockAPIWrap::loadSSPI() { return load(process().sockauth); }
bool SockAPIWrap::loadPLK() { return load(process().sockplk); }
void SockAPIWrap::unloadSSL() { unload(process().libraryOfType()); }
void SockAPIWrap::unloadSSPI() { unload(process().sockauth); }
void SockAPIWrap::unloadPLK() { unload(process().sockplk); }
bool SockAPIWrap::isSSLloaded() { return Locked()->libraryOfType().loaded != nullptr; }
bool SockAPIWrap::isPLKloaded() { return Locked()->sockplk.loaded != nullptr; }

const ReconnectClientState& SockAPIWrap::StartReconnectSocket(int timeoutMinutes,
                                                              int acknowledgementSize,
                                                              int bufferSize, SOCKET socket) {
  // This copy keeps the implementation alive during the call, even if the last facade is destroyed
  // meanwhile on another thread.
  const auto plain = plainImplementation();
  if (!plain) return unusedRecord();
  return plain->StartReconnectSocket(timeoutMinutes, acknowledgementSize, bufferSize, socket);
}

const ReconnectClientState& SockAPIWrap::GetReconnectState() {
  const auto plain = plainImplementation();
  return plain ? plain->GetReconnectState() : unusedRecord();
}

void SockAPIWrap::SetReconnectState(const ReconnectClientState::ReconnectState& state) {
  if (const auto plain = plainImplementation()) plain->SetReconnectState(state);
}

void SockAPIWrap::SetAppSocketConnected(bool isConnected, SOCKET socket) {
  if (const auto plain = plainImplementation()) plain->SetAppSocketConnected(isConnected, socket);
}
