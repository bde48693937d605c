// Sending builds the heads apart and leaves the user's data where it is. Receiving reads each
// packet to the end of the buffer's data, and moves a further fragment's data down over its heads.
#include "admin/net/session_io.h"

#include <cstring>

#include "admin/net/transport_errors.h"
#include "svclayer/runtime/buffers.h"

namespace net {
namespace {

using enum SessionError;
using Reason = AbortReason;

constexpr Abort kBadFraming = transportAbort(Reason::kUnknownConversation);
constexpr Abort kBadUnit = localAbort(Reason::kBadDataUnit);

template <typename Work>
auto onTransport(Work work, const char* function = __builtin_FUNCTION()) {
  try {
    return work();
  } catch (Failure& failure) {
    failure.because(SESSION_TrEndPoint_ErrorToAbort(failure))
        .add(kEndpoint, {.call = failure.records().back().function}, function);
    throw;
  }
}

void requireInTime(bool isInTime, const char* function = __builtin_FUNCTION()) {
  if (!isInTime) throw Failure(kTimeOut, {}, function).because(localAbort(Reason::kTimeOut));
}

// ---- Sending ----

void SESSION_TrEndPoint_SingleSend(TrEndPoint& endpoint, const MessageHead& head,
                                   std::string_view data, const SendOptions& options) {
  std::string body, heads;
  if (head.packet.hasBody()) {
    within(kBadDataUnit, kBadUnit, [&] {
      SPDU_SessionKey_Put(head.key, body);
      SPDU_Param_Put(head.unit, data.size(), body);
    });
    if (options.cipher) {
      if (!options.cipher(body.append(data), Cipher::kEncrypt))
        throw Failure(kEncryption).because(transportAbort(Reason::kEncryption));
      data = {};
    }
  }
  heads.reserve(kHeadRoom);
  within(kPacket, kBadUnit, [&] { PKTLIB_Put(head.packet, body.size() + data.size(), heads); });
  heads += body;
  requireInTime(onTransport([&] { return endpoint.send(heads, data, options.deadline); }));
}

void SESSION_TrEndPoint_FragmentedSend(TrEndPoint& endpoint, MessageHead& head,
                                       std::string_view data, size_t capacity,
                                       const SendOptions& options) {
  enum Position { kAtStart, kInMiddle, kAtEnd };
  constexpr SpduType kTypes[] = {SpduType::kFirstFragment, SpduType::kMiddleFragment,
                                 SpduType::kLastFragment};
  // By the state at the start of the send, since a message may itself be a fragment, and position.
  using enum Fragment;
  constexpr Fragment kStates[][3] = {{kFirst, kFurther, kLast},
                                     {kFirst, kFurther, kFurther},
                                     {kFurther, kFurther, kFurther},
                                     {kFurther, kFurther, kLast}};
  const auto& states = kStates[static_cast<int>(head.packet.fragment)];
  for (size_t sent = 0; sent < data.size(); sent += capacity) {
    const Position position = sent == 0                        ? kAtStart
                              : data.size() - sent <= capacity ? kAtEnd
                                                               : kInMiddle;
    head.packet.fragment = states[position];
    head.unit.type = kTypes[position];
    SESSION_TrEndPoint_SingleSend(endpoint, head, data.substr(sent, capacity), options);
  }
}

// ---- Receiving ----

bool isTlsHandshake(std::string_view magic) {
  using namespace std::string_view_literals;
  return magic.starts_with("\x16\x02\x00"sv) || magic.starts_with("\x16\x03\x00"sv) ||
         magic.starts_with("\x16\x03\x01"sv);
}

// Turns GIOP's own ways of failing into aborts.
void SESSION_PktCntxt_Get(const PKTLIB& packet) {
  const auto byService = [](Reason reason) { return Abort{AbortSource::kService, reason}; };
  if (packet.type == MessageType::kError)
    throw Failure(kException).because(byService(Reason::kMessageError));
  if (packet.replyStatus == ReplyStatus::kUserException)
    throw Failure(kException).because(byService(Reason::kUserException));
  if (packet.replyStatus != ReplyStatus::kSystemException) return;
  const auto number = [](uint32_t value) { return std::to_string(static_cast<int32_t>(value)); };
  const auto& exception = packet.systemException;
  throw Failure(kSystemException,
                {exception.id + " Vendor Minor Codeset ID = " + number(exception.minorCodesetId) +
                 " Vendor exception = " + number(exception.code) +
                 " Completion status = " + number(exception.completion)})
      .add(kException)
      .because(byService(Reason::kSystemException));
}

// The state of a joined message, from those of its first and last fragment.
Fragment chainEnd(Fragment first, Fragment last) {
  using enum Fragment;
  if (first == kFirst && last == kLast) return kNone;
  if (first == kFirst && last == kFurther) return kFirst;
  return first == kFurther && last == kLast ? kLast : kFurther;
}

// Receives one message.
class Receiver {
 public:
  Receiver(TrEndPoint& endpoint, MessageHead& head, BUFMGR_Buffer& buffer,
           const ReceiveOptions& options)
      : endpoint_(endpoint),
        head_(head),
        packet_(head.packet),
        buffer_(buffer),
        options_(options) {}

  void receive() {
    buffer_.dataOffset = buffer_.length = 0;
    receiveHeader();
    if (packet_.length == 0) return takeEmptyPacket();
    const std::string_view data = receiveBody(0);
    buffer_.dataOffset = data.data() - start();
    buffer_.length = data.size();
    if (head_.unit.type == SpduType::kFirstFragment)
      within(kFragmentedReceive, [&] { receiveFragments(); });
  }

 private:
  // Beyond what has arrived, the buffer grows by as much again and this.
  static constexpr uint64_t kGrowth = 64 * 1024;
  // Our heads, with the longest key that a peer can send.
  static constexpr uint64_t kLongestHeads = kHeadRoom + UINT8_MAX;

  char* start() const { return reinterpret_cast<char*>(buffer_.data); }

  void read(char* target, size_t size) {
    while (size > 0) {
      const Deadline next = options_.onSilence
                                ? options_.deadline.orEarlier(Deadline::in(options_.silence))
                                : options_.deadline;
      const Transfer transfer = onTransport([&] {
        return endpoint_.receive({target, size}, next);
      });
      if (options_.onSilence && transfer.outcome == Transfer::kTimedOut &&
          !options_.deadline.hasPassed()) {
        options_.onSilence();
        continue;
      }
      if (transfer.outcome == Transfer::kEndOfStream)
        throw Failure(kReleasedByPeer).because(transportAbort(Reason::kClosedByPeer));
      requireInTime(transfer.outcome == Transfer::kDone && !options_.deadline.hasPassed());
      target += transfer.count;
      size -= transfer.count;
    }
  }

  void receiveHeader() {
    char magic[kMagicSize], header[kPacketHeaderSize];
    read(magic, sizeof magic);
    const std::string_view word(magic, sizeof magic);
    const Framing framing =
        within(kPacket, isTlsHandshake(word) ? transportAbort(Reason::kUnexpectedTls) : kBadFraming,
               [&] { return PKTLIB_Protocol_Get(word); });
    if (isContinuation_ && framing == Framing::kGiop && packet_.conversation.framing != framing)
      throw Failure(kBadConversation).because(kBadFraming);
    packet_.conversation.framing = framing;
    read(header, sizeof header);
    within(kPacket, kBadFraming, [&] {
      PKTLIB_Header_Get(packet_, {header, sizeof header}, isContinuation_);
    });
    onWire_ += sizeof magic + sizeof header + packet_.length;
  }

  // GIOP's CloseConnection has no room for a reason.
  void takeEmptyPacket() {
    SESSION_PktCntxt_Get(packet_);
    if (packet_.hasBody()) throw Failure(kPacket).because(transportAbort(Reason::kInternalError));
    head_.key.clear();
    head_.unit = {.type = SpduType::kUserAbort, .value = static_cast<uint32_t>(Reason::kKilled)};
  }

  static Failure noBuffer() { return Failure(kNoBuffer).because(localAbort(Reason::kNoBuffer)); }

  // `allowance` is the part of `size` that may be heads.
  void checkLimits(uint64_t size, uint64_t allowance) const {
    const uint64_t data = buffer_.length + size - std::min(size, allowance);
    if (onWire_ > options_.largestOnWire || (options_.largestData && data > *options_.largestData))
      throw noBuffer();
  }

  bool grow(uint64_t size) {
    size = std::min<uint64_t>(size, UINT32_MAX);
    return size > buffer_.size && BUFMGR_Buf_Resize(&buffer_, size, nullptr) == svclayer::kOk;
  }

  [[noreturn]] void dump(uint64_t restOfPacket) {
    char scrap[4096];
    for (isContinuation_ = true;; restOfPacket = packet_.length) {
      for (size_t size; restOfPacket > 0; restOfPacket -= size)
        read(scrap, size = std::min(restOfPacket, sizeof scrap));
      if (!packet_.hasMoreFragments()) throw noBuffer();
      receiveHeader();
    }
  }

  void readAt(uint64_t offset, uint64_t size) {
    for (const uint64_t end = offset + size; offset < end;) {
      const uint64_t wanted = 2 * offset + kGrowth;
      if (offset == buffer_.size && !grow(isContinuation_ ? wanted : std::min(wanted, end)))
        dump(end - offset);
      const uint64_t piece = std::min<uint64_t>(end, buffer_.size) - offset;
      read(start() + offset, piece);
      offset += piece;
    }
  }

  void getMessageHeader(std::string_view& bytes) {
    try {
      PKTLIB_Message_Get(packet_, bytes);
    } catch (Failure& failure) {
      failure.add(kPacket).because(
          failure.has(PacketError::kOtherObjectKey)   ? localAbort(Reason::kBadObjectKey)
          : failure.has(PacketError::kOtherOperation) ? localAbort(Reason::kBadOperation)
                                                      : kBadFraming);
      throw;
    }
    SESSION_PktCntxt_Get(packet_);
  }

  std::string_view decrypt(std::string_view bytes, uint64_t offset) {
    std::string body(bytes);
    if (!options_.cipher(body, Cipher::kDecrypt))
      throw Failure(kDecryption).because(transportAbort(Reason::kDecryption));
    grow(offset + body.size());
    if (offset + body.size() > buffer_.size) dump(0);
    return {start() + offset, body.copy(start() + offset, body.size())};
  }

  // Reads the rest of the packet to that place in the buffer, and returns its user data.
  std::string_view receiveBody(uint64_t offset) {
    checkLimits(packet_.length, kLongestHeads);
    readAt(offset, packet_.length);
    std::string_view bytes(start() + offset, packet_.length);
    getMessageHeader(bytes);
    if (!packet_.hasBody()) throw Failure(kBadDataUnit).because(kBadUnit);
    if (options_.cipher) bytes = decrypt(bytes, offset);
    within(kBadDataUnit, kBadUnit, [&] {
      head_.key = SPDU_SessionKey_Get(bytes);
      head_.unit = SPDU_Param_Get(bytes);
    });
    checkLimits(bytes.size(), 0);
    return bytes;
  }

  void receiveFragments() {
    const std::string key = head_.key;
    const Fragment first = packet_.fragment;
    for (isContinuation_ = true; head_.unit.type != SpduType::kLastFragment;) {
      receiveHeader();
      const uint64_t end = uint64_t{buffer_.dataOffset} + buffer_.length;
      const std::string_view data = receiveBody(end);
      if (head_.key != key)
        throw Failure(kOtherKeyInChain).because(localAbort(Reason::kUnknownKey));
      if (head_.unit.type != SpduType::kMiddleFragment &&
          head_.unit.type != SpduType::kLastFragment)
        throw Failure(kBadDataUnit).because(kBadUnit);
      std::memmove(start() + end, data.data(), data.size());
      buffer_.length += data.size();
    }
    packet_.fragment = chainEnd(first, packet_.fragment);
    head_.unit.type = SpduType::kData;
  }

  TrEndPoint& endpoint_;
  MessageHead& head_;
  PKTLIB& packet_;
  BUFMGR_Buffer& buffer_;
  const ReceiveOptions& options_;
  bool isContinuation_ = false;
  uint64_t onWire_ = 0;
};

}  // namespace

std::unique_ptr<TrEndPoint> SESSION_TrEndPoint_Connect(std::shared_ptr<TransportManager> manager,
                                                       std::string_view serviceUrl,
                                                       const std::optional<TlsContext>& tls,
                                                       Deadline deadline) {
  const auto address = onTransport([&] { return TrEndPoint_ServiceUrl_Check(serviceUrl); });
  requireInTime(!deadline.hasPassed());
  auto endpoint =
      onTransport([&] { return TrEndPoint::activeOpen(manager, resolve(address), deadline); });
  if (tls)
    requireInTime(onTransport([&] { return endpoint->startTls(*tls, address.host, deadline); }));
  return endpoint;
}

bool SESSION_TrEndPoint_Poll(TrEndPoint& endpoint, Deadline deadline) {
  return onTransport([&] { return endpoint.poll(deadline); });
}

void SESSION_TrEndPoint_Send(TrEndPoint& endpoint, MessageHead head, std::string_view data,
                             const SendOptions& options) {
  // Only DATA can be told from its fragments again, so the others go whole.
  const size_t heads = PKTLIB_GetLen(head.packet) + SPDU_GetLen(SpduType::kData);
  const bool fits = heads + data.size() <= options.unitSize;
  if (!fits && options.unitSize <= heads) throw Failure(kFragmentedSend).because(kBadUnit);
  if (fits || head.unit.type != SpduType::kData)
    return SESSION_TrEndPoint_SingleSend(endpoint, head, data, options);
  within(kFragmentedSend, [&] {
    SESSION_TrEndPoint_FragmentedSend(endpoint, head, data, options.unitSize - heads, options);
  });
}

void SESSION_TrEndPoint_Recv(TrEndPoint& endpoint, MessageHead& head, BUFMGR_Buffer& buffer,
                             const ReceiveOptions& options) {
  Receiver(endpoint, head, buffer, options).receive();
}

std::string_view dataOf(const BUFMGR_Buffer& buffer) {
  return {reinterpret_cast<const char*>(buffer.data) + buffer.dataOffset, buffer.length};
}

}  // namespace net
