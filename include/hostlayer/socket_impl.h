// What stands behind a Socket, whose header describes the operations. SocketImpl listens, connects
// and closes; SockBlock and SockOverlapped add the two ways of carrying data.
#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>

#include "hostlayer/socket.h"

namespace hostlayer {
class PortCore;
}

#pragma GCC visibility push(default)

class SocketImpl : public FWRefCount {
 public:
  explicit SocketImpl(SSL_OPTIONS transport);
  ~SocketImpl() override;

  virtual const SockAddress& HostAddress() const;
  virtual const SockAddress& PeerAddress() const;
  // Takes over a connection.
  virtual void Adopt(SOCKET connection);
  virtual bool Disconnect();
  virtual unsigned long Send(const char* data, unsigned long length) = 0;
  virtual unsigned long Receive(char* data, unsigned long length) = 0;
  virtual bool IsConnected() const { return isInitialized_ && ConnectedFlag(); }
  virtual OverlappedOperation* GetOperation(OVERLAPPED*) { return nullptr; }
  virtual void RemoveOperation(OVERLAPPED*) {}
  virtual void ReadPreheader(CompletionStatus&, OverlappedOperation*) {}
  virtual bool ReadBody(CompletionStatus&, OverlappedOperation*, BlockList&, bool&) {
    return false;
  }
  virtual void WroteBlock(CompletionStatus&, OverlappedOperation*) {}
  virtual void ResetWriteBuf() {}
  virtual void ResetReadBuf() {}
  virtual OverlappedOperation* getWriteBuf() { return nullptr; }
  virtual OverlappedOperation* getReadBuf() { return nullptr; }
  virtual const PREHEADER* getReadBufPREHEADER() { return nullptr; }
  virtual void StartReading() {}
  virtual void StartRawReading() {}
  virtual bool SendBuffer(BlockList& message) = 0;
  virtual bool ReceiveBuffer(BlockList& message) = 0;
  virtual void Clear();
  virtual void TransferReconnectBuffers(SocketImpl&) {}
  virtual bool ConnectedFlag() const { return isConnected_; }
  // A socket that is connected to the peer which `Connect` has noted, or INVALID_SOCKET.
  virtual SOCKET ConnectSocket();

  bool Initialize(unsigned short port, bool blockingAccept);
  bool Initialize(const std::string& connectString);
  bool InitializeWithSocket(SOCKET listener);
  // Accepts one connection into `target`.
  bool Accept(SocketImpl& target);
  int Connect(const std::string& connectString);
  int Connect(SOCKET connection);
  bool secureAccept();
  bool secureConnect();
  bool secureClose();

  void SetThrowOnError(bool shouldThrow) { shouldThrow_ = shouldThrow; }
  SOCKET Sock() const { return descriptor_; }
  CriticalSection& OverlappedSynch() { return overlappedLock_; }
  SockAPIWrap& Facade() { return facade_; }

 protected:
  // Keeps the descriptor from being closed, and so from becoming another connection's, while it
  // lives. It gives INVALID_SOCKET, on which every call fails, once the socket is disconnected.
  // Don't disconnect while holding one.
  class Use {
   public:
    enum Length { kBrief, kMayBlock };

    Use(SocketImpl& socket, Length length);
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    ~Use();

    operator SOCKET() const { return descriptor_; }

   private:
    SocketImpl& socket_;
    const Length length_;
    SOCKET descriptor_;
  };

  // Makes `error` the thread's last one, and throws if the socket is set to. Else gives false.
  bool fail(int error, const char* file = __builtin_FILE(), int line = __builtin_LINE()) const;
  bool shouldThrow() const { return shouldThrow_; }
  // Disconnects without throwing. Gives the error of the close, or 0.
  int closeDescriptor();

 private:
  bool listenOn(SOCKET bound, const std::string& hostName);
  SOCKET bindToFirst(const Resolution& resolution);
  void noteHostAddress(const std::string& name);

  SockAPIWrap facade_;
  CriticalSection stateLock_;
  CriticalSection overlappedLock_;
  std::string peerName_;  // as the caller gave it, for the check of a certificate
  unsigned short peerPort_ = 0;
  SockAddress hostAddress_;
  SockAddress peerAddress_;
  std::atomic<bool> isInitialized_ = false;
  std::atomic<bool> isConnected_ = false;
  std::atomic<bool> isAcceptBlocking_ = true;
  std::atomic<bool> shouldThrow_ = false;

  std::mutex useMutex_;
  std::condition_variable useEnded_;
  int useCounts_[2] = {};  // by Use::Length
  std::atomic<SOCKET> descriptor_ = INVALID_SOCKET;
};

// Transfers in the caller's thread. One thread may send while another receives.
class SockBlock : public SocketImpl {
 public:
  using SocketImpl::SocketImpl;

  unsigned long Send(const char* data, unsigned long length) override;
  unsigned long Receive(char* data, unsigned long length) override;
  bool SendBuffer(BlockList& message) override;
  bool ReceiveBuffer(BlockList& message) override;

 private:
  // Held for a whole message, so that those of two threads don't mix.
  std::recursive_mutex sending_;
  std::recursive_mutex receiving_;
};

// Queues messages, and posts one read and one write at a time for the completion port.
class SockOverlapped : public SocketImpl {
 public:
  // A queue of blocks, which it owns. Any thread may use it.
  class Buffer {
   public:
    Buffer() = default;
    virtual ~Buffer();

    void Append(PREHEADER* block);
    // Takes the blocks, and sets their `moreFollows`.
    void AppendMessage(BlockList& message);
    // Null when the queue is empty.
    PREHEADER* TakeFirst();
    // Frees what the list holds. False when no message is whole yet.
    bool TakeMessage(BlockList& message);
    BlockList TakeAll();
    void Replace(BlockList blocks);
    void FreeAll() { Replace({}); }

   private:
    std::mutex mutex_;
    BlockList blocks_;
    size_t messageCount_ = 0;  // whole ones
  };

  using SocketImpl::SocketImpl;
  ~SockOverlapped() override;

  void Adopt(SOCKET connection) override;
  bool Disconnect() override;
  unsigned long Send(const char*, unsigned long) override { return 0; }
  unsigned long Receive(char*, unsigned long) override { return 0; }
  OverlappedOperation* GetOperation(OVERLAPPED* overlapped) override;
  void RemoveOperation(OVERLAPPED* overlapped) override;
  void ReadPreheader(CompletionStatus& status, OverlappedOperation* operation) override;
  bool ReadBody(CompletionStatus& status, OverlappedOperation* operation, BlockList& message,
                bool& isBlockComplete) override;
  void WroteBlock(CompletionStatus& status, OverlappedOperation* operation) override;
  void ResetWriteBuf() override;
  void ResetReadBuf() override;
  OverlappedOperation* getWriteBuf() override { return currentWrite_; }
  OverlappedOperation* getReadBuf() override { return currentRead_; }
  const PREHEADER* getReadBufPREHEADER() override { return &header_; }
  void StartReading() override;
  void StartRawReading() override;
  bool SendBuffer(BlockList& message) override;
  bool ReceiveBuffer(BlockList& message) override;
  void Clear() override;
  void TransferReconnectBuffers(SocketImpl& target) override;

 private:
  friend class hostlayer::PortCore;
  using Slot = std::atomic<OverlappedOperation*>;

  // For the port. A transfer never waits: it gives null and leaves the operation pending.
  void joinPort(std::shared_ptr<hostlayer::PortCore> port);
  void leavePort(const hostlayer::PortCore& port);
  std::unique_ptr<CompletionStatus> transfer(bool isRead);

  // These need `mutex_`.
  void startReading(OverlappedOperation::OperationKind kind);
  void post(char* data, unsigned length, OverlappedOperation::OperationKind kind);
  void withdraw(Slot& slot);
  bool isComplete(const CompletionStatus& status, const OverlappedOperation& operation);
  void sendNextBlock();
  void tellPort();
  void freeBlocksInTransit();

  std::mutex mutex_;
  std::map<OVERLAPPED*, std::unique_ptr<OverlappedOperation>> operations_;
  Slot currentRead_ = nullptr;
  Slot currentWrite_ = nullptr;
  std::shared_ptr<hostlayer::PortCore> port_;
  bool isWatched_ = false;  // the port knows this descriptor

  Buffer received_;
  Buffer toSend_;
  PREHEADER header_{};
  PREHEADER* incoming_ = nullptr;
  PREHEADER* inFlight_ = nullptr;
  // What the port has done, which the statuses tell only later.
  uint64_t bytesArrived_ = 0;  // of the header and its payload
  bool isInFlightTaken_ = false;
};

#pragma GCC visibility pop
