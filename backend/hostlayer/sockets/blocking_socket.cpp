// Transfers that block the caller. A failure closes the connection, since nobody knows any more
// where the next block begins.
#include <climits>
#include <optional>

#include "backend/hostlayer/sockets/owned_block.h"
#include "hostlayer/socket_impl.h"

namespace {

// Calls `transfer(offset, count)` until all is done. Gives the error of a failure, which is 0 for
// the end of the stream.
template <typename Transfer>
std::optional<int> transferAll(SockAPIWrap& facade, unsigned long length, Transfer transfer) {
  for (unsigned long done = 0; done < length;) {
    // A count is an int, so a longer rest goes in several calls. A call may also move less than it
    // was asked to: 1000 bytes can go as 400 and then 600.
    const int count = transfer(done, std::min<unsigned long>(length - done, INT_MAX));
    if (count <= 0) return count == 0 ? 0 : facade.WSAGetLastError();
    done += count;
  }
  // Empty means success, since 0 already stands for the end of the stream.
  return {};
}

}  // namespace

unsigned long SockBlock::Send(const char* data, unsigned long length) {
  const std::lock_guard lock(sending_);
  const auto error = transferAll(Facade(), length, [&](unsigned long offset, int count) {
    return Facade().send(Use(*this, Use::kMayBlock), data + offset, count, 0);
  });
  if (!error) return length;
  closeDescriptor();
  return fail(*error);
}

unsigned long SockBlock::Receive(char* data, unsigned long length) {
  const std::lock_guard lock(receiving_);
  const auto error = transferAll(Facade(), length, [&](unsigned long offset, int count) {
    return Facade().recv(Use(*this, Use::kMayBlock), data + offset, count, 0);
  });
  if (!error) return length;
  closeDescriptor();
  Clear();
  return fail(*error);
}

bool SockBlock::SendBuffer(BlockList& message) {
  // Empties the message however the sending ends, even by an exception. The lock below is let go
  // before the blocks are freed.
  const std::unique_ptr<BlockList, void (*)(BlockList*)> owner(
      &message, [](BlockList* blocks) { FreeBlocks(*blocks); });
  // Held for the whole message, so that blocks of two messages can't mix. Send locks it again, so
  // the mutex has to be recursive.
  const std::lock_guard lock(sending_);
  return std::ranges::all_of(message, [&](const PREHEADER* block) {
    return Send(reinterpret_cast<const char*>(block), block->blockLength) == block->blockLength;
  });
}

// A message of two blocks takes four calls of Receive: header, payload, header, payload. After a
// failure, the blocks that came before it stay in the message.
bool SockBlock::ReceiveBuffer(BlockList& message) {
  FreeBlocks(message);
  const std::lock_guard lock(receiving_);
  PREHEADER header;
  do {
    if (Receive(reinterpret_cast<char*>(&header), sizeof header) == 0) return false;
    hostlayer::OwnedBlock block = hostlayer::blockFor(header);
    if (!block) {
      // Without a block the payload can't be taken out of the stream, and its bytes would pass for
      // the next header.
      closeDescriptor();
      if (shouldThrow())
        throw ErrorException(ErrorException::kMalformedFrame, 0, __FILE__, __LINE__);
      return false;
    }
    if (Receive(block->Payload(), header.PayloadLength()) != header.PayloadLength()) return false;
    // If this throws, the OwnedBlock still frees the memory, so the release has to come second.
    message.push_back(block.get());
    block.release();
  } while (header.moreFollows != 0);
  return true;
}
