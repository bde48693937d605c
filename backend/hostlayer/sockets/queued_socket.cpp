// Transfers through the completion port. Reading a block takes two operations, for its header and
// its payload; writing takes one. An operation that was done in part is posted again for the rest.
#include <climits>
#include <cstring>
#include <utility>

#include "backend/hostlayer/sockets/owned_block.h"
#include "backend/hostlayer/sockets/port_core.h"
#include "hostlayer/contract.h"
#include "hostlayer/socket_impl.h"

namespace {

using QueueLock = std::lock_guard<std::mutex>;
using enum OverlappedOperation::OperationKind;

char* bytesOf(PREHEADER* block) { return reinterpret_cast<char*>(block); }

}  // namespace

SockOverlapped::~SockOverlapped() { freeBlocksInTransit(); }

void SockOverlapped::freeBlocksInTransit() {
  // Left null, so that a second call frees nothing twice.
  FreeBlock(std::exchange(incoming_, nullptr));
  FreeBlock(std::exchange(inFlight_, nullptr));
  bytesArrived_ = 0;
}

void SockOverlapped::Adopt(SOCKET connection) {
  SocketImpl::Adopt(connection);
  const QueueLock lock(mutex_);
  // The new descriptor isn't in epoll yet. Operations that are still pending are tried on it.
  isWatched_ = false;
  tellPort();
}

bool SockOverlapped::Disconnect() {
  const bool wasOpen = SocketImpl::Disconnect();
  const QueueLock lock(mutex_);
  tellPort();  // so that the pending operations fail
  return wasOpen;
}

void SockOverlapped::Clear() {
  SocketImpl::Clear();
  const QueueLock lock(mutex_);
  received_.FreeAll();
  toSend_.FreeAll();
  freeBlocksInTransit();
  // The operations point into the blocks just freed, so they go under the same lock. A status that
  // comes later finds no operation, and the methods that handle it accept null.
  currentRead_ = currentWrite_ = nullptr;
  operations_.clear();
}

// Needs the mutex. Each direction has one slot for the operation that the port is to try next, and
// a new one displaces what is there. The slot only points: operations_ owns the operation, under
// the OVERLAPPED address that its status will carry.
void SockOverlapped::post(char* data, unsigned length, OverlappedOperation::OperationKind kind) {
  Slot& slot = kind == OpWriteBlock ? currentWrite_ : currentRead_;
  withdraw(slot);
  auto operation = std::make_unique<OverlappedOperation>(data, length, kind);
  OVERLAPPED* const key = operation->Overlapped();
  slot = (operations_[key] = std::move(operation)).get();
  tellPort();
}

// No status will ever name an operation that is still in its slot.
void SockOverlapped::withdraw(Slot& slot) {
  if (OverlappedOperation* const pending = slot.exchange(nullptr))
    operations_.erase(pending->Overlapped());
}

OverlappedOperation* SockOverlapped::GetOperation(OVERLAPPED* overlapped) {
  const QueueLock lock(mutex_);
  const auto found = operations_.find(overlapped);
  return found == operations_.end() ? nullptr : found->second.get();
}

void SockOverlapped::RemoveOperation(OVERLAPPED* overlapped) {
  const QueueLock lock(mutex_);
  auto entry = operations_.extract(overlapped);
  if (!entry) return;
  const OverlappedOperation* const removed = entry.mapped().release();
  // A slot that kept the removed operation would have the port still try it.
  for (Slot* slot : {&currentRead_, &currentWrite_})
    if (*slot == removed) *slot = nullptr;
}

void SockOverlapped::ResetReadBuf() {
  const QueueLock lock(mutex_);
  currentRead_ = nullptr;
}

void SockOverlapped::ResetWriteBuf() {
  const QueueLock lock(mutex_);
  currentWrite_ = nullptr;
}

bool SockOverlapped::isComplete(const CompletionStatus& status,
                                const OverlappedOperation& operation) {
  if (status.Status() != CompletionStatus::kSucceeded) return false;
  const unsigned done = status.NumTransferred();
  if (done >= operation.Length()) return true;
  // If 400 of 1000 bytes are done, an operation for the other 600 follows. The caller sees false
  // and waits for that one's status, so it acts only once the whole is through.
  post(operation.Data() + done, operation.Length() - done, operation.Kind());
  return false;
}

void SockOverlapped::StartReading() {
  const QueueLock lock(mutex_);
  startReading(OpReadHeader);
}

void SockOverlapped::StartRawReading() {
  const QueueLock lock(mutex_);
  startReading(OpReadRaw);
}

// Needs the mutex. A body that was read in part is dropped, since header_ is about to be
// overwritten. It also gets the sending going if blocks are waiting and none is in flight.
void SockOverlapped::startReading(OverlappedOperation::OperationKind kind) {
  FreeBlock(std::exchange(incoming_, nullptr));
  bytesArrived_ = 0;
  post(bytesOf(&header_), sizeof header_, kind);
  sendNextBlock();
}

void SockOverlapped::ReadPreheader(CompletionStatus& status, OverlappedOperation* operation) {
  {
    const QueueLock lock(mutex_);
    if (!IsConnected() || !operation || !isComplete(status, *operation)) return;
    // The block gets a copy of the header, but header_ is still needed: ReadBody looks there
    // whether more blocks follow. So the next header may be read only after that.
    FreeBlock(std::exchange(incoming_, hostlayer::blockFor(header_).release()));
    if (incoming_) return post(incoming_->Payload(), incoming_->PayloadLength(), OpReadBody);
  }
  // Outside the lock, which StartReading takes itself.
  closeDescriptor();
  StartReading();  // which fails, and so tells the caller
}

// True means that a whole message was taken. If only isBlockComplete is set, the block was kept in
// received_ and the message goes on. After a block with a header, the caller has to call
// StartReading for the next; raw reading goes on by itself.
bool SockOverlapped::ReadBody(CompletionStatus& status, OverlappedOperation* operation,
                              BlockList& message, bool& isBlockComplete) {
  isBlockComplete = false;
  const QueueLock lock(mutex_);
  if (!IsConnected() || !operation || status.Status() != CompletionStatus::kSucceeded) return false;
  if (operation->Kind() == OpReadRaw) {
    // In an operation for a rest, Data() lies behind the bytes that came earlier: 10 before and 6
    // now make 16.
    const uint32_t count = operation->Data() - bytesOf(&header_) + status.NumTransferred();
    REQUIRE(count <= sizeof header_);
    PREHEADER* const block = NewBlock(count);
    block->blockKind = PREHEADER::kRawKind;
    std::memcpy(block->Payload(), &header_, count);
    received_.Append(block);
    // Has to come after the copy, as it overwrites some of the raw bytes.
    header_.blockLength = count;
    startReading(OpReadRaw);
  } else {
    if (!incoming_ || !isComplete(status, *operation)) return false;
    received_.Append(std::exchange(incoming_, nullptr));
    bytesArrived_ = 0;
  }
  isBlockComplete = true;
  // Raw bytes are a message in themselves, since header_ then holds no real header.
  const bool endsMessage = operation->Kind() == OpReadRaw || header_.moreFollows == 0;
  return endsMessage && received_.TakeMessage(message);
}

bool SockOverlapped::ReceiveBuffer(BlockList& message) { return received_.TakeMessage(message); }

// The message is left empty in either case. True means only that it was queued.
bool SockOverlapped::SendBuffer(BlockList& message) {
  const QueueLock lock(mutex_);
  if (!IsConnected()) {
    FreeBlocks(message);
    return false;
  }
  toSend_.AppendMessage(message);
  sendNextBlock();
  return true;
}

void SockOverlapped::sendNextBlock() {
  // One block is in flight at a time, which keeps the blocks in order. WroteBlock calls this again
  // for the next.
  if (!IsConnected() || inFlight_) return;
  inFlight_ = toSend_.TakeFirst();
  if (!inFlight_) return;
  isInFlightTaken_ = false;
  // The header of a raw block is ours alone: with a payload of 5 bytes, just those 5 are sent.
  const unsigned skipped = inFlight_->blockKind == PREHEADER::kRawKind ? sizeof(PREHEADER) : 0;
  REQUIRE(inFlight_->blockLength >= skipped);
  post(bytesOf(inFlight_) + skipped, inFlight_->blockLength - skipped, OpWriteBlock);
}

void SockOverlapped::WroteBlock(CompletionStatus& status, OverlappedOperation* operation) {
  const QueueLock lock(mutex_);
  if (!IsConnected() || !operation || !inFlight_ || !isComplete(status, *operation)) return;
  FreeBlock(std::exchange(inFlight_, nullptr));
  sendNextBlock();
}

// Reconnect support has counted what the port has transferred, whether or not the caller has seen
// the status. So that decides which blocks have arrived and which have gone.
void SockOverlapped::TransferReconnectBuffers(SocketImpl& target) {
  auto* const heir = dynamic_cast<SockOverlapped*>(&target);
  if (!heir || heir == this) return;
  const QueueLock lock(mutex_);
  // The block is whole, but ReadBody hasn't seen it yet. ReadBody sets the count back to 0, so a
  // block that it has taken isn't handed over twice.
  if (bytesArrived_ >= sizeof header_ && bytesArrived_ == header_.blockLength) {
    withdraw(currentRead_);
    // A block without a payload is whole as soon as its header is.
    if (!incoming_) incoming_ = hostlayer::blockFor(header_).release();
    if (incoming_) received_.Append(std::exchange(incoming_, nullptr));
    bytesArrived_ = 0;
  }
  BlockList unsent = toSend_.TakeAll();
  // Has to come before the block moves to the heir, as the operation points into it.
  withdraw(currentWrite_);
  // With A in flight and B and C queued, the heir sends A, B, C if A went only in part, but B, C
  // if A was wholly transferred.
  if (inFlight_ && !isInFlightTaken_) unsent.push_front(std::exchange(inFlight_, nullptr));
  FreeBlock(std::exchange(inFlight_, nullptr));
  heir->received_.Replace(received_.TakeAll());
  heir->toSend_.Replace(std::move(unsent));
}

void SockOverlapped::tellPort() {
  // Needs the mutex. Without a port the operation just waits in its slot, and joinPort reports it
  // later.
  if (port_ && (currentRead_ || currentWrite_)) port_->noteReady(this);
}

void SockOverlapped::joinPort(std::shared_ptr<hostlayer::PortCore> port) {
  const QueueLock lock(mutex_);
  port_ = std::move(port);
  // The descriptor isn't yet in the epoll of the new port.
  isWatched_ = false;
  tellPort();
}

void SockOverlapped::leavePort(const hostlayer::PortCore& port) {
  const QueueLock lock(mutex_);
  port.unwatch(Use(*this, Use::kBrief));
  // By now the socket may have joined another port, which it has to keep.
  if (port_.get() == &port) port_.reset();
}

std::unique_ptr<CompletionStatus> SockOverlapped::transfer(bool isRead) {
  Slot& slot = isRead ? currentRead_ : currentWrite_;
  // A quick look without the lock. The one below it decides, as the operation may be withdrawn in
  // between.
  if (!slot) return nullptr;
  const QueueLock lock(mutex_);
  OverlappedOperation* const operation = slot;
  if (!operation || !port_) return nullptr;

  const Use socket(*this, Use::kBrief);
  const int length = std::min<unsigned>(operation->Length(), INT_MAX);
  int count = 0;
  // A block without a payload has a body operation of length 0, which succeeds without touching
  // the socket.
  if (length > 0) {
    count = isRead ? Facade().recv(socket, operation->Data(), length, MSG_DONTWAIT)
                   : Facade().send(socket, operation->Data(), length, MSG_DONTWAIT);
  }
  // The operation keeps its slot and is tried when the socket is next reported as ready.
  if (count == kSendWhileDisconnected) return nullptr;
  if (count < 0 && Facade().WSAGetLastError() == WSAEWOULDBLOCK) {
    // Bytes that came after the failed try aren't missed, since epoll also reports what is ready
    // when a descriptor is added. If watching fails, nothing would bring the operation back, so it
    // ends as failed.
    if (!isWatched_) isWatched_ = port_->watch(socket, this);
    if (isWatched_) return nullptr;
  }

  // A count of 0 for a longer operation is the end of the stream, which is a failure here.
  const bool hasSucceeded = count > 0 || length == 0;
  // Only the operation that finishes the block sets this: 400 of 1000 bytes leave it false, and
  // then 600 of 600 make it true.
  if (hasSucceeded && !isRead) isInFlightTaken_ = unsigned(count) == operation->Length();
  if (hasSucceeded && isRead && operation->Kind() != OpReadRaw) bytesArrived_ += count;
  // The port won't try the operation again, but it stays in operations_, where GetOperation finds
  // it by the address in the status.
  slot = nullptr;
  return std::make_unique<CompletionStatus>(
      Socket(Pntr<SocketImpl>(this)), count, operation->Overlapped(),
      hasSucceeded ? CompletionStatus::kSucceeded : CompletionStatus::kFailed);
}
