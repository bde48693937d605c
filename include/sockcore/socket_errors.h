// The reasons why a socket call fails. They have the same numbers on every system that we run on,
// so they are not errno values. Each thread has its own last error.
#pragma once

// A selection; the table in socket_errors.cpp has them all.
enum : int {
  WSABASEERR = 10000,  // the system's errors lie above this, an implementation's own below
  WSAEINVAL = 10022,
  WSAEWOULDBLOCK = 10035,
  WSAENOTSOCK = 10038,
  WSAEMSGSIZE = 10040,
  WSAEADDRINUSE = 10048,
  WSAECONNABORTED = 10053,
  WSAECONNRESET = 10054,
  WSAENOBUFS = 10055,
  WSAENOTCONN = 10057,
  WSAESHUTDOWN = 10058,
  WSAECONNREFUSED = 10061,
  WSASYSCALLFAILURE = 10107,  // an errno without a number of its own
  WSAHOST_NOT_FOUND = 11001,
  WSATRY_AGAIN = 11002,
  WSANO_RECOVERY = 11003,
};

// The codes of TLS.
enum : int {
  kTlsConnectFailed = -32,
  kTlsAcceptFailed = -33,
  kTlsPeerNotVerified = -34,
  kTlsWrongPeerName = -35,
  kTlsAuthoritiesUnreadable = -36,
  kTlsChainUnreadable = -37,
  kTlsRandomNotSeeded = -39,
  kTlsRootPathRefused = 4067,
  kTlsSettingRefused = 4068,
  kTlsKeyUnavailable = 4074,  // also: there is no TLS library
};

#pragma GCC visibility push(default)

// Makes `error` the calling thread's last one, and returns -1.
int FailSocketCall(int error);
int LastSocketError();
int SocketErrorOfErrno(int number);

#pragma GCC visibility pop
