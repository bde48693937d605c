// A TCP socket that exchanges messages, plain or over TLS, blocking or through a CompletionPort.
// A Socket is a handle: its copies share one connection, which closes with the last of them, and
// may be used by several threads. docs/sockets.md shows both ways of working.
#pragma once

#include <string>

#include "hostlayer/blocks.h"
#include "hostlayer/counted_pointer.h"
#include "hostlayer/locks.h"
#include "hostlayer/socket_address.h"
#include "hostlayer/socket_facade.h"

#pragma GCC visibility push(default)

class CompletionStatus;
class SocketImpl;

// A read or write that a queued socket has posted for the completion port.
class OverlappedOperation {
 public:
  enum OperationKind : int { OpReadHeader = 0, OpReadBody = 1, OpWriteBlock = 2, OpReadRaw = 4 };

  OverlappedOperation(char* data, unsigned length, OperationKind kind)
      : data_(data), length_(length), kind_(kind) {}
  virtual ~OverlappedOperation();

  char* Data() const { return data_; }
  unsigned Length() const { return length_; }
  OperationKind Kind() const { return kind_; }
  OVERLAPPED* Overlapped() { return &overlapped_; }

 private:
  OVERLAPPED overlapped_;
  char* data_;
  unsigned length_;
  OperationKind kind_;
};

// Without an implementation, all but `IsConnected` and `ParseConnect` throw ErrorException. So does
// a failed lookup of a name. Other failures are results, unless `SetThrowOnError` says otherwise.
class Socket {
 public:
  using Opts = unsigned long;
  static constexpr Opts OptCreate = 0x1;    // without it the handle is empty
  static constexpr Opts OptBlocking = 0x2;  // without it the socket is queued
  static constexpr Opts OptTLS = 0x4;
  static constexpr Opts OptKeyStoreTLS = 0x8;

  // What `Connect` gives for a failure without an error of its own.
  static constexpr int kConnectFailed = -21;

  explicit Socket(Opts options = 0);
  explicit Socket(const Pntr<SocketImpl>& implementation);
  Socket(const Socket& other);
  Socket& operator=(const Socket& other);
  virtual ~Socket();

  // Take the status of an operation of their kind. When `ReadBody` sets `isBlockComplete`, call
  // `StartReading` for the next block; when it is true, `message` has a whole message. A header
  // that is too short ends the connection, and a failed read follows.
  virtual void ReadPreheader(CompletionStatus& status, OverlappedOperation* operation);
  virtual bool ReadBody(CompletionStatus& status, OverlappedOperation* operation,
                        BlockList& message, bool& isBlockComplete);
  virtual void WroteBlock(CompletionStatus& status, OverlappedOperation* operation);

  // "KIND:HOST:PORT", as "tcp:myhost:5000" or "tcp:fe80::1:5000". With the kind "proxy" the host
  // starts with "PROXYHOST:PROXYPORT".
  static bool ParseConnect(const std::string& text, std::string& kind, std::string& host,
                           unsigned short& port, std::string& proxyHost, unsigned short& proxyPort);

  // Make this a listener on all local addresses; only "KIND:localhost:0" stays on the loopback.
  // `HostAddress` then has the port. Without `blockingAccept`, `Listen` gives up when reconnect
  // support has stopped.
  bool Initialize(unsigned short port, bool blockingAccept);
  bool Initialize(const std::string& connectString);
  // Takes over a socket that listens.
  bool InitializeWithSocket(SOCKET listener);
  // The next connection, which has this listener's TLS if it has any. After a failure the result
  // is not connected.
  Socket Listen(Opts options);
  Socket Listen(unsigned short port, Opts options);

  // Give 0 or a socket error; WSAECONNREFUSED also when this socket has been used and not cleared.
  int Connect(const std::string& connectString);
  // Takes over a socket that is connected.
  int Connect(SOCKET connection);
  // Also ends the waits of other threads on this socket. False when nothing was open.
  bool Disconnect();
  // Disconnects, and makes the socket as new.
  void Clear();
  bool IsConnected() const;

  // Takes the blocks, also on a failure. Blocking, they go out as they are; queued, their
  // `moreFollows` is set.
  bool SendBuffer(BlockList& message);
  // Frees what the list holds and puts the next message there. Queued, it doesn't wait for one.
  bool ReceiveBuffer(BlockList& message);
  // Blocking only. Give `length`, or 0 after a failure, which closes the connection.
  unsigned long Send(const char* data, unsigned long length);
  unsigned long Receive(char* data, unsigned long length);

  // Queued only. Posts the read of a header, or the first of an endless run of raw reads, each of
  // which gives a message of up to 24 bytes. Both also start what waits to be sent.
  void StartReading();
  void StartRawReading();
  // The posted operation, or null; once it is removed, the caller deletes it.
  OverlappedOperation* GetOperation(OVERLAPPED* overlapped);
  void RemoveOperation(OVERLAPPED* overlapped);
  // The operations that the port is to carry out next, or null; and their withdrawal.
  OverlappedOperation* getReadBuf();
  OverlappedOperation* getWriteBuf();
  void ResetReadBuf();
  void ResetWriteBuf();
  const PREHEADER* getReadBufPREHEADER();
  // After a reconnect: replaces the target's queues by the blocks that have arrived here, and those
  // that `send` has not taken.
  void TransferReconnectBuffers(Socket& target);
  // A lock for callers that drive completions. The socket never takes it.
  CriticalSection& OverlappedSynch();

  // Begin and end TLS on the open connection of a socket that has OptTLS.
  bool secureAccept();
  bool secureConnect();
  bool secureClose();

  void SetThrowOnError(bool shouldThrow);
  const SockAddress& HostAddress() const;
  const SockAddress& PeerAddress() const;
  // INVALID_SOCKET when nothing is open.
  SOCKET Sock() const;

 protected:
  SocketImpl& Impl() const;
  void CheckReady() const;

 private:
  friend class CompletionPort;

  Pntr<SocketImpl> implementation_;
};

#pragma GCC visibility pop
