// libsocktls.so: TLS 1.2 over the plain sockets. A program normally reaches it through SockAPIWrap,
// which loads it by name.
//
// `accept` and `connect` shake hands, and a client then checks the server: its chain must lead to a
// trusted authority, and its common name be the host's or that of the client's own certificate.
// Once TLS has failed or ended on a socket, that carries no data until `secureClose`. One thread
// may send on a socket while another receives. Steps and failures are printed on standard output.
#pragma once

#include <memory>

#include "sockcore/sockcore.h"

using SSL = struct ssl_st;

#pragma GCC visibility push(default)

class SocktlsImpl : public SockcoreImpl {
 public:
  SocktlsImpl();
  ~SocktlsImpl() override;

  // These two give up on a handshake after 15 seconds. `connect` gives 1 for a success.
  SOCKET accept(SOCKET listener, sockaddr_storage* address, int* length) override;
  int connect(SOCKET socket, const sockaddr_storage* address, int length,
              const char* host) override;
  int closesocket(SOCKET socket) override;
  // Sends all. After a short send with MSG_DONTWAIT, the next must offer the rest.
  int send(SOCKET socket, const char* data, int length, int flags) override;
  // Gives 0 only after the peer's close notification.
  int recv(SOCKET socket, char* buffer, int size, int flags) override;
  int select(int count, SocketSet* read, SocketSet* write, SocketSet* except,
             int milliseconds) override;

  // The first value of each holds. All give the thread's last TLS code. The password comes last:
  // setting it loads the server's files.
  int SetSSLPassword(const char* password) override;
  const char* GetSSLPassword() override;
  int SetSSLRootKeyPath(const char* path) override;
  const char* GetSSLRootKeyPath() override;
  int SetSSLPublicKeyPath(const char* path) override;
  const char* GetSSLPublicKeyPath() override;
  int SetSSLPrivateKeyPath(const char* path) override;
  const char* GetSSLPrivateKeyPath() override;

  bool secureAccept(SOCKET socket) override;
  bool secureConnect(SOCKET socket, const char* host) override;
  // Doesn't wait for the peer's close notification; the next `recv` skips it, and any encrypted
  // data before it.
  bool secureClose(SOCKET socket) override;

  // The operations of SockcoreImpl.
  virtual SOCKET plainAccept(SOCKET listener, sockaddr_storage* address, int* length);
  virtual int plainConnect(SOCKET socket, const sockaddr_storage* address, int length);
  virtual int plainClose(SOCKET socket);
  virtual int plainSend(SOCKET socket, const char* data, int length, int flags);
  virtual int plainRecv(SOCKET socket, char* buffer, int size, int flags);
  virtual int plainSelect(int count, SocketSet* read, SocketSet* write, SocketSet* except,
                          int milliseconds);

  // Builds the context of one side, unless that has been done.
  virtual bool initContext(bool isServer);
  // The socket's TLS object, which stays this library's; `getSSL` makes it if need be.
  virtual SSL* findSSL(SOCKET socket);
  virtual SSL* getSSL(SOCKET socket, bool isServer);
  // A new object that the caller frees, or null. OpenSSL transfers the first one's bytes itself,
  // and may raise SIGPIPE. The second one's transfers never wait.
  virtual SSL* newSSLByDescriptor(SOCKET socket, bool isServer);
  virtual SSL* newSSLBySocketStream(SOCKET socket, bool isServer);
  // End TLS on the socket; false when it had none. `shutdownSSL` waits for the peer's close
  // notification and discards what comes before it.
  virtual bool releaseSSL(SOCKET socket, bool shouldNotify);
  virtual bool shutdownSSL(SOCKET socket);

  virtual void printSSLError(SSL* ssl, int result);
  virtual void printErrorQueue();
  virtual void printErrorName(int code, bool withLineFeed);
  // The result of a transfer if that is above 0; 0 for a clean close; else -1.
  virtual int checkResult(SSL* ssl, int result);
  // The common name of the own certificate, which a server may bear in place of the host's.
  virtual void recordHostCN(SSL* ssl);
  virtual const char* GetHostCN();

 private:
  struct [[gnu::visibility("hidden")]] State;
  const std::unique_ptr<State> state_;
};

#pragma GCC visibility pop
