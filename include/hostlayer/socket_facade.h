// The one door to the socket implementations: the plain one, TLS in libsocktls.so, and the outside
// libraries sockauth and sockplk. It also keeps the process's TLS settings.
#pragma once

#include <string>

#include "sockcore/sockcore.h"

enum SSL_OPTIONS : int {
  kPlainSockets = 0,  // as any value that isn't listed
  kUseTls = 1,
  kUseGlobalSwitches = 3,
  kUseKeyStoreTls = 4,
};

// Every choice from the first to the last means TLS 1.2. Without a choice there is no TLS.
enum SSLProtocol : int { kNoSSLProtocol = 0, kFirstSSLProtocol = 1, kTls12Protocol = 4 };

#pragma GCC visibility push(default)

class DynamicLoadedLibrary;

// What the socket classes throw.
class ErrorException {
 public:
  static constexpr short kMalformedFrame = -6;
  static constexpr short kSocketCallFailed = -22;  // `value` is the socket error

  ErrorException(short code, int value, const char* file = nullptr, int line = 0)
      : code(code), value(value), file(file ? file : ""), line(line) {}
  ErrorException(const ErrorException&) = default;
  ErrorException& operator=(const ErrorException&) = default;
  virtual ~ErrorException();

  short code;
  int value;
  std::string file;  // of a failed lookup: the resolver's words
  int line;
};

// The plain implementation, and with it the reconnect record, lives while any facade does. Loaded
// libraries and settings outlive them all. Any thread may use facades and settings.
class SockAPIWrap {
 public:
  // Which library gives TLS.
  enum : int { kTypeSocktls = 1, kTypeSockauth = 2, kTypeSockplk = 4 };

  // Loads the library that the option needs. Without it, one line is printed, `Init` is false, and
  // `connect`, `accept` and the `secure` calls fail with kTlsKeyUnavailable.
  explicit SockAPIWrap(SSL_OPTIONS option);
  SockAPIWrap(const SockAPIWrap&) = delete;
  SockAPIWrap& operator=(const SockAPIWrap&) = delete;
  virtual ~SockAPIWrap();

  // Whether the wanted transport is there and, unless that is skipped, has no pending TLS code.
  bool Init(int major, int minor, bool skipPassword);
  bool IsInitialized() const { return current_ != nullptr; }
  bool isSSLenabled() const { return wantsTls_; }
  bool isPLKenabled() const { return wantsKeyStore_; }

  // The operations of SocketBase.
  char* inet_ntoa(in_addr address) { return current_->inet_ntoa(address); }
  unsigned long inet_addr(const char* text) { return current_->inet_addr(text); }
  int get_sock_ntop(const sockaddr_storage* address, int length, std::string& text) {
    return current_->get_sock_ntop(address, length, text);
  }
  int get_sock_ntop_host(const sockaddr_storage* address, int length, std::string& text) {
    return current_->get_sock_ntop_host(address, length, text);
  }
  int get_sockaddr_port(const sockaddr_storage* address, int length) {
    return current_->get_sockaddr_port(address, length);
  }
  int getsockname(SOCKET socket, sockaddr_storage* address, int* length) {
    return current_->getsockname(socket, address, length);
  }
  int getpeername(SOCKET socket, sockaddr_storage* address, int* length) {
    return current_->getpeername(socket, address, length);
  }
  int gethostname(char* buffer, int size) { return current_->gethostname(buffer, size); }
  hostent* gethostbyname(const char* name) { return current_->gethostbyname(name); }
  int GetCanonicalHostByName(const char* name, std::string& canonical) {
    return current_->GetCanonicalHostByName(name, canonical);
  }
  int InitSocket(const char* host, int port, bool client, std::string& canonical,
                 sockaddr_storage& address, int& length) {
    return current_->InitSocket(host, port, client, canonical, address, length);
  }
  int bind(SOCKET socket, const sockaddr_storage* address, int length) {
    return current_->bind(socket, address, length);
  }
  int WSAGetLastError() { return current_->WSAGetLastError(); }
  SOCKET socket(int family, int type, int protocol) {
    return current_->socket(family, type, protocol);
  }
  int listen(SOCKET socket, int backlog) { return current_->listen(socket, backlog); }
  SOCKET accept(SOCKET listener, sockaddr_storage* address, int* length) {
    return hasTransport() ? current_->accept(listener, address, length) : INVALID_SOCKET;
  }
  int connect(SOCKET socket, const sockaddr_storage* address, int length, const char* host) {
    return hasTransport() ? current_->connect(socket, address, length, host) : SOCKET_ERROR;
  }
  // An exception of the implementation gives -1.
  int closesocket(SOCKET socket);
  int send(SOCKET socket, const char* data, int length, int flags) {
    return current_->send(socket, data, length, flags);
  }
  int recv(SOCKET socket, char* buffer, int size, int flags) {
    return current_->recv(socket, buffer, size, flags);
  }
  int ioctlsocket(SOCKET socket, long command, unsigned long* argument) {
    return current_->ioctlsocket(socket, command, argument);
  }
  int fcntlsocket(SOCKET socket, int command, int argument) {
    return current_->fcntlsocket(socket, command, argument);
  }
  int select(int count, SocketSet* read, SocketSet* write, SocketSet* except, int milliseconds) {
    return current_->select(count, read, write, except, milliseconds);
  }
  int WSASend(SOCKET socket, WSABUF* buffers, unsigned count, unsigned* sent, unsigned flags,
              OVERLAPPED* overlapped, CompletionRoutine routine) {
    return current_->WSASend(socket, buffers, count, sent, flags, overlapped, routine);
  }
  int WSARecv(SOCKET socket, WSABUF* buffers, unsigned count, unsigned* received, unsigned* flags,
              OVERLAPPED* overlapped, CompletionRoutine routine) {
    return current_->WSARecv(socket, buffers, count, received, flags, overlapped, routine);
  }
  int setsockopt(SOCKET socket, int level, int option, const char* value, int length) {
    return current_->setsockopt(socket, level, option, value, length);
  }
  void Zero_FD_Mask(SocketSet* set) { current_->Zero_FD_Mask(set); }
  void Set_FD_Mask(SOCKET socket, SocketSet* set) { current_->Set_FD_Mask(socket, set); }
  void Clear_FD_Mask(SOCKET socket, SocketSet* set) { current_->Clear_FD_Mask(socket, set); }
  int IsSet_FD_Mask(SOCKET socket, SocketSet* set) { return current_->IsSet_FD_Mask(socket, set); }
  bool secureAccept(SOCKET socket) { return hasTransport() && current_->secureAccept(socket); }
  bool secureConnect(SOCKET socket, const char* host) {
    return hasTransport() && current_->secureConnect(socket, host);
  }
  bool secureClose(SOCKET socket) { return hasTransport() && current_->secureClose(socket); }

  // As the function of this name in sockcore_impl.h.
  SOCKET BindToAllAddresses(int port) { return ::BindToAllAddresses(*current_, port); }

  static bool SetSSLType(int type);
  static int GetSSLType();
  static void SetSSLProtocol(SSLProtocol protocol);
  static SSLProtocol GetSSLProtocol();

  // The setters need the implementation, which a facade or `enableGlobalSSL` brings. They give 0
  // or a TLS code. The getters give null for no value; a text lasts until it is set again.
  static int SetSSLPassword(const char* password);
  // Null until a password has been accepted; `PeekSSLPassword` doesn't ask.
  static const char* GetSSLPassword();
  static const char* PeekSSLPassword();
  static int SetSSLRootKeyPath(const char* path);
  static const char* GetSSLRootKeyPath();
  static int SetSSLPublicKeyPath(const char* path);
  static const char* GetSSLPublicKeyPath();
  static int SetSSLPrivateKeyPath(const char* path);
  static const char* GetSSLPrivateKeyPath();
  static int SetPLKKeyStorePath(const char* path);
  static const char* GetPLKKeyStorePath();
  static int SetPLKKeyStoreStashPath(const char* path);
  static const char* GetPLKKeyStoreStashPath();
  static int SetPLKCertLabel(const char* label);
  static const char* GetPLKCertLabel();
  static int SetPLKFIPSEnabled(bool isEnabled);
  static bool GetPLKFIPSEnabled();

  // The switches that kUseGlobalSwitches reads. Enabling is false without the library; the first
  // switch is then on all the same, so that nothing goes out in the clear.
  static bool enableGlobalSSL();
  static bool disableGlobalSSL();
  static bool isGlobalSSLenabled();
  static bool enableGlobalPLKSSL();
  static bool disableGlobalPLKSSL();
  static bool isGlobalPLKSSLenabled();

  // "SSL" is the library of the TLS type, "SSPI" sockauth and "PLK" sockplk. Don't unload one
  // while a facade uses it.
  static bool loadSSL();
  static bool loadSSPI();
  static bool loadPLK();
  static void unloadSSL();
  static void unloadSSPI();
  static void unloadPLK();
  static bool isSSLloaded();
  static bool isSSLinstalled() { return loadSSL(); }
  static bool isPLKloaded();

  // As SockcoreImpl's, for plain sockets. Without a facade they do nothing, and give a new record.
  static const ReconnectClientState& StartReconnectSocket(int timeoutMinutes,
                                                          int acknowledgementSize, int bufferSize,
                                                          SOCKET socket);
  static const ReconnectClientState& GetReconnectState();
  static void SetReconnectState(const ReconnectClientState::ReconnectState& state);
  static void SetAppSocketConnected(bool isConnected, SOCKET socket);

  // For the callers' own use.
  static int m_ProcessType;

 protected:
  // Null, with a printed line, when the library or its entry is missing.
  static SocketBase* GetImpl(DynamicLoadedLibrary* library);
  static bool InitSequence(int major, int minor, bool skipPassword);

 private:
  // Sets the error when the answer is no.
  bool hasTransport() const;

  SocketBase* current_ = nullptr;
  bool wantsTls_ = false;
  bool wantsKeyStore_ = false;
  bool lacksTransport_ = false;
};

#pragma GCC visibility pop
