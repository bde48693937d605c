// Plain TCP. No send raises SIGPIPE, interrupted calls resume, no socket is inherited by a child
// program, connections have TCP_NODELAY, and a server can listen on its port again at once. One
// socket of each object may have reconnect support.
#pragma once

#include <memory>

#include "sockcore/reconnect_state.h"
#include "sockcore/socket_base.h"

struct WSAData {
  unsigned short version;
};

#pragma GCC visibility push(default)

class SockcoreImpl : public SocketBase {
 public:
  SockcoreImpl();
  // A copy has the version and the reconnect record, but no reconnect thread.
  SockcoreImpl(const SockcoreImpl& other);
  SockcoreImpl& operator=(const SockcoreImpl& other);
  ~SockcoreImpl() override;

  int Initialize(int major, int minor) override;
  bool IsInitialized() const override;
  void GetCurrentVersion(int& major, int& minor) override;

  char* inet_ntoa(in_addr address) override;
  unsigned long inet_addr(const char* text) override;
  int get_sock_ntop(const sockaddr_storage* address, int length, std::string& text) override;
  int get_sock_ntop_host(const sockaddr_storage* address, int length, std::string& text) override;
  int get_sockaddr_port(const sockaddr_storage* address, int length) override;
  int getsockname(SOCKET socket, sockaddr_storage* address, int* length) override;
  int getpeername(SOCKET socket, sockaddr_storage* address, int* length) override;
  int gethostname(char* buffer, int size) override;
  hostent* gethostbyname(const char* name) override;
  int GetCanonicalHostByName(const char* name, std::string& canonical) override;
  int InitSocket(const char* host, int port, bool client, std::string& canonical,
                 sockaddr_storage& address, int& length) override;
  // Port 0 becomes the first free one of TABULON_CLIENT_PORTS, as "5000-5002,6000", if that is set.
  // When none comes free in ten seconds, the system chooses.
  int bind(SOCKET socket, const sockaddr_storage* address, int length) override;
  int WSAGetLastError() override;

  SOCKET socket(int family, int type, int protocol) override;
  int listen(SOCKET socket, int backlog) override;
  SOCKET accept(SOCKET listener, sockaddr_storage* address, int* length) override;
  int connect(SOCKET socket, const sockaddr_storage* address, int length, const char*) override;
  int closesocket(SOCKET socket) override;
  // With reconnect support it takes all, or nothing and gives -1 or kSendWhileDisconnected.
  int send(SOCKET socket, const char* data, int length, int flags) override;
  // With reconnect support a break gives 0.
  int recv(SOCKET socket, char* buffer, int size, int flags) override;
  int ioctlsocket(SOCKET socket, long command, unsigned long* argument) override;
  int fcntlsocket(SOCKET, int, int) override { return 0; }
  int select(int, SocketSet* read, SocketSet* write, SocketSet* except, int milliseconds) override;
  int WSASend(SOCKET socket, WSABUF* buffers, unsigned, unsigned*, unsigned flags, OVERLAPPED*,
              CompletionRoutine) override;
  int WSARecv(SOCKET socket, WSABUF* buffers, unsigned, unsigned*, unsigned* flags, OVERLAPPED*,
              CompletionRoutine) override;
  int setsockopt(SOCKET socket, int level, int option, const char* value, int length) override;

  void Zero_FD_Mask(SocketSet* set) override;
  void Set_FD_Mask(SOCKET socket, SocketSet* set) override;
  void Clear_FD_Mask(SOCKET socket, SocketSet* set) override;
  int IsSet_FD_Mask(SOCKET socket, SocketSet* set) override;

  // There is no TLS here: these succeed and keep nothing.
  int SetSSLPassword(const char*) override { return 0; }
  const char* GetSSLPassword() override { return nullptr; }
  int SetSSLRootKeyPath(const char*) override { return 0; }
  const char* GetSSLRootKeyPath() override { return nullptr; }
  int SetSSLPublicKeyPath(const char*) override { return 0; }
  const char* GetSSLPublicKeyPath() override { return nullptr; }
  int SetSSLPrivateKeyPath(const char*) override { return 0; }
  const char* GetSSLPrivateKeyPath() override { return nullptr; }
  bool secureAccept(SOCKET) override { return true; }
  bool secureConnect(SOCKET, const char*) override { return true; }
  bool secureClose(SOCKET) override { return true; }
  int SetPLKKeyStorePath(const char*) override { return 0; }
  const char* GetPLKKeyStorePath() override { return nullptr; }
  int SetPLKKeyStoreStashPath(const char*) override { return 0; }
  const char* GetPLKKeyStoreStashPath() override { return nullptr; }
  int SetPLKCertLabel(const char*) override { return 0; }
  const char* GetPLKCertLabel() override { return nullptr; }
  int SetPLKFIPSEnabled(bool) override { return 0; }
  bool GetPLKFIPSEnabled() override { return false; }

  // Gives `socket` reconnect support until it is closed. Mark it as connected first. Returns when
  // the record has the control port and the identifier, or the support has stopped. State and
  // totals go on from an earlier start, so set kInitial before a second one.
  const ReconnectClientState& StartReconnectSocket(int timeoutMinutes, int acknowledgementSize,
                                                   int bufferSize, SOCKET socket);
  const ReconnectClientState& GetReconnectState();
  void SetReconnectState(const ReconnectClientState::ReconnectState& state);
  // After a break, mark the new socket before closing the old: closing the marked one is the end.
  void SetAppSocketConnected(bool isConnected, SOCKET socket);

 protected:
  // Linux needs no start-up: this only notes that there was one.
  virtual int WSAStartup(unsigned short version, WSAData* data);
  int reconnectBind(SOCKET socket, const sockaddr_storage* address, int length);

 private:
  bool isStarted_ = false;
  int major_ = 0;
  int minor_ = 0;
  ReconnectClientState record_;
  std::unique_ptr<ReconnectThread> reconnect_;
};

// A stream socket of `sockets` that is bound to all local addresses, of IPv6 and IPv4 or else of
// IPv4 alone; or INVALID_SOCKET.
SOCKET BindToAllAddresses(SocketBase& sockets, int port);

#pragma GCC visibility pop
