// The interface of a socket implementation. Implementations are built apart from their callers, so
// the order of the operations is a contract: add, remove or move none.
//
// Unless it says otherwise, an operation does what the system's call of its name does, and gives -1
// with the reason in `WSAGetLastError`. One object serves all threads and sockets.
#pragma once

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <string>
#include <vector>

using SOCKET = int;
inline constexpr SOCKET INVALID_SOCKET = -1;
inline constexpr int SOCKET_ERROR = -1;

struct WSABUF {
  unsigned long len;
  char* buf;
};

// Its address identifies an operation; the content is the caller's.
struct OVERLAPPED {
  void* context = nullptr;
};

using CompletionRoutine = void (*)(unsigned error, unsigned transferred, OVERLAPPED*,
                                   unsigned flags);

// Any number of sockets, each once, in the order in which they were added.
struct SocketSet {
  bool Contains(SOCKET socket) const {
    return std::find(sockets.begin(), sockets.end(), socket) != sockets.end();
  }

  std::vector<SOCKET> sockets;
};

#pragma GCC visibility push(default)

class SocketBase {
 public:
  virtual ~SocketBase() = default;

  // Gives 0 or an error. Only the first success counts.
  virtual int Initialize(int major, int minor) = 0;
  virtual bool IsInitialized() const = 0;
  virtual void GetCurrentVersion(int& major, int& minor) = 0;

  // The text lasts until the thread's next call.
  virtual char* inet_ntoa(in_addr address) = 0;
  virtual unsigned long inet_addr(const char* text) = 0;
  // "192.0.2.1:80" or "[::1]:80", and with port 0 "192.0.2.1" or "::1". Give 0, or 1 for a failure.
  virtual int get_sock_ntop(const sockaddr_storage* address, int length, std::string& text) = 0;
  // The same without its ":80".
  virtual int get_sock_ntop_host(const sockaddr_storage* address, int length,
                                 std::string& text) = 0;
  virtual int get_sockaddr_port(const sockaddr_storage* address, int length) = 0;
  virtual int getsockname(SOCKET socket, sockaddr_storage* address, int* length) = 0;
  virtual int getpeername(SOCKET socket, sockaddr_storage* address, int* length) = 0;
  virtual int gethostname(char* buffer, int size) = 0;
  // The record lasts until the thread's next call.
  virtual hostent* gethostbyname(const char* name) = 0;
  // These two give 0 or the resolver's error. `InitSocket` finds the first address of a host.
  virtual int GetCanonicalHostByName(const char* name, std::string& canonical) = 0;
  virtual int InitSocket(const char* host, int port, bool client, std::string& canonical,
                         sockaddr_storage& address, int& length) = 0;
  virtual int bind(SOCKET socket, const sockaddr_storage* address, int length) = 0;
  virtual int WSAGetLastError() = 0;

  virtual SOCKET socket(int family, int type, int protocol) = 0;
  virtual int listen(SOCKET socket, int backlog) = 0;
  virtual SOCKET accept(SOCKET listener, sockaddr_storage* address, int* length) = 0;
  // Any result but -1 is a success. `host` is the name that a certificate must bear. A failure
  // whose error is below WSABASEERR is that of a handshake, and has closed the socket.
  virtual int connect(SOCKET socket, const sockaddr_storage* address, int length,
                      const char* host) = 0;
  virtual int closesocket(SOCKET socket) = 0;
  // With MSG_DONTWAIT these two must not wait, but fail with WSAEWOULDBLOCK.
  virtual int send(SOCKET socket, const char* data, int length, int flags) = 0;
  virtual int recv(SOCKET socket, char* buffer, int size, int flags) = 0;
  // For the commands whose argument is a number, as FIONBIO and FIONREAD.
  virtual int ioctlsocket(SOCKET socket, long command, unsigned long* argument) = 0;
  // Has no effect.
  virtual int fcntlsocket(SOCKET socket, int command, int argument) = 0;
  // Leaves the ready sockets in the sets, which may be null, and counts them. `count` is not used.
  virtual int select(int count, SocketSet* read, SocketSet* write, SocketSet* except,
                     int milliseconds) = 0;
  // `send` and `recv` of the first buffer, with the flags.
  virtual int WSASend(SOCKET socket, WSABUF* buffers, unsigned count, unsigned* sent,
                      unsigned flags, OVERLAPPED* overlapped, CompletionRoutine routine) = 0;
  virtual int WSARecv(SOCKET socket, WSABUF* buffers, unsigned count, unsigned* received,
                      unsigned* flags, OVERLAPPED* overlapped, CompletionRoutine routine) = 0;
  virtual int setsockopt(SOCKET socket, int level, int option, const char* value, int length) = 0;

  virtual void Zero_FD_Mask(SocketSet* set) = 0;
  virtual void Set_FD_Mask(SOCKET socket, SocketSet* set) = 0;
  virtual void Clear_FD_Mask(SOCKET socket, SocketSet* set) = 0;
  virtual int IsSet_FD_Mask(SOCKET socket, SocketSet* set) = 0;

  // The private key's password, and the files of the trusted authorities, the own certificate
  // chain and the own key. A setter gives 0 or an error.
  virtual int SetSSLPassword(const char* password) = 0;
  virtual const char* GetSSLPassword() = 0;
  virtual int SetSSLRootKeyPath(const char* path) = 0;
  virtual const char* GetSSLRootKeyPath() = 0;
  virtual int SetSSLPublicKeyPath(const char* path) = 0;
  virtual const char* GetSSLPublicKeyPath() = 0;
  virtual int SetSSLPrivateKeyPath(const char* path) = 0;
  virtual const char* GetSSLPrivateKeyPath() = 0;

  // Begin and end TLS on a connection that is open, and stays so.
  virtual bool secureAccept(SOCKET socket) = 0;
  virtual bool secureConnect(SOCKET socket, const char* host) = 0;
  virtual bool secureClose(SOCKET socket) = 0;

  // For an implementation with a key store: the store, the file that has its password, the label
  // of the own certificate, and the FIPS 140 mode.
  virtual int SetPLKKeyStorePath(const char* path) = 0;
  virtual const char* GetPLKKeyStorePath() = 0;
  virtual int SetPLKKeyStoreStashPath(const char* path) = 0;
  virtual const char* GetPLKKeyStoreStashPath() = 0;
  virtual int SetPLKCertLabel(const char* label) = 0;
  virtual const char* GetPLKCertLabel() = 0;
  virtual int SetPLKFIPSEnabled(bool isEnabled) = 0;
  virtual bool GetPLKFIPSEnabled() = 0;
};

// The entry of every implementation's library. The object is the library's, and always the same.
extern "C" SocketBase* GetSocketBase();

#pragma GCC visibility pop
