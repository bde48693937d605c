// Puts a request and its reply on streams, for a connection to answer. The two buffers change
// places each time, so a run of requests allocates nothing.
#pragma once

#include "svclayer/protocol/protocol.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {

class PacketExchange {
 public:
  // Lets `answer` turn the request in `packet` into a reply, which then takes its place.
  template <typename Answer>
  void exchange(BUFMGR_Buffer& packet, Answer answer) {
    if (!spare_ || spare_->manager != packet.manager)
      spare_ = makeBuffer(packet.manager, protocol::kPacketSize);
    spare_->dataOffset = 0;
    {
      const Attachment request(*requestStream_, packet, STRM_SetGetMode);
      const Attachment reply(*replyStream_, *spare_, STRM_SetPutMode);
      STRM_SetGrowSize(replyStream_.get(), protocol::kPacketSize);
      answer(*requestStream_, *replyStream_);
      if (replyStream_->error != STRM_Stream::kSound) throw std::bad_alloc();
    }
    std::swap(packet, *spare_);
    if (spare_->size > kLargestSpare) spare_.reset();
  }

  // To be called before the manager of the packets' buffers ends.
  void releaseBuffer() { spare_.reset(); }

 private:
  static constexpr uint32_t kLargestSpare = 1 << 20;

  // Lends a buffer to a stream, which would otherwise own it.
  class Attachment {
   public:
    Attachment(STRM_Stream& stream, BUFMGR_Buffer& buffer,
               void (*setMode)(STRM_Stream*, BUFMGR_Buffer*))
        : stream_(stream), buffer_(buffer), payloadLength_(buffer.length) {
      setMode(&stream, &buffer);
    }
    ~Attachment() {
      const bool wasRead = stream_.mode == STRM_Stream::kGet;
      BUFMGR_Buffer* detached;
      STRM_GetBuffer(&stream_, &detached);
      STRM_SetTransliterator(&stream_, nullptr);
      if (wasRead) buffer_.length = payloadLength_;
    }

   private:
    STRM_Stream& stream_;
    BUFMGR_Buffer& buffer_;
    const uint32_t payloadLength_;
  };

  Owned<STRM_Stream> requestStream_ = makeStream(), replyStream_ = makeStream();
  Owned<BUFMGR_Buffer> spare_;
};

}  // namespace svclayer
