// The socket and the TLS connection report in the same form, so the two differ in one line a call.
#include "admin/net/transport.h"

#include <poll.h>

#include "admin/net/tls_errors.h"
#include "admin/net/transport_errors.h"

namespace net {
namespace {

using enum TransportError;

// Opens TCP connections and moves bytes over them, straight through the socket or, once startTls
// has made one, through a TlsConnection. Failures of either path get a transport message as their
// last record, from underTls or from socketFailure. Small reads are served from unread_, a view of
// input_ that must be empty before the buffer is filled again. canSend_ is cleared before a
// handshake or a send and set again only when that succeeds, so one that broke off rules out later
// sends.
Socket TrEndPoint_Socket_Connect(const SocketAddress& address, Deadline deadline) {
  Socket socket = Socket::create(address.family());
  if (!socket) throw socketFailure("socket", errno, kNoSocket);
  GNSKT_NonBlocking(socket.descriptor());
  int error = connect(socket.descriptor(), address.get(), address.length) == 0 ? 0 : errno;
  if (error == EINPROGRESS) {
    const Transfer wait = socket.waitFor(POLLOUT, deadline);
    require(wait.outcome != Transfer::kTimedOut, kTimeOut);
    // A refused connection makes the socket writable too, so only its pending error tells the
    // outcome; 0 means connected.
    error = wait.error ? wait.error : GNSKT_IntError_Get(socket.descriptor());
  }
  if (error) throw socketFailure("connect", error, kNoConnection);
  GNSKT_Blocking(socket.descriptor());
  return socket;
}

TransportError TrEndPoint_TlsError_Map(const Failure& failure) {
  const Message newest = failure.records().back().message;
  if (newest == TlsError::kHandshake || newest == TlsError::kHandshakeWhileReceiving)
    return kHandshake;
  if (newest != TlsError::kSocket) return kSecurity;
  // For kSocket the first record's number is read as an errno: ECONNRESET becomes
  // kConnectionReset.
  return TrEndPoint_SysError_Classify(failure.records().front().message.number);
}

template <typename Work>
auto underTls(Work work, const char* function = __builtin_FUNCTION()) {
  try {
    return work();
  } catch (Failure& failure) {
    failure.add(TrEndPoint_TlsError_Map(failure), {.call = failure.records().back().function},
                function);
    throw;
  }
}

Transfer checked(Transfer transfer, const char* call) {
  if (transfer.outcome == Transfer::kFailed) throw socketFailure(call, transfer.error);
  return transfer;
}

}  // namespace

// manager_ must stay declared before node_, whose initialiser already uses it.
TrEndPoint::TrEndPoint(std::shared_ptr<TransportManager> manager, Socket socket)
    : manager_(std::move(manager)),
      node_(manager_->node(), ContextNode::kEndpoint, this),
      socket_(std::move(socket)) {
  within(kNoOptions, [&] {
    GNSKT_TCPNoDelay_Set(id(), true);
    GNSKT_KeepAlive_Set(id(), true);
  });
  // A connected socket has no addresses only when the peer has reset it already.
  within(kConnectionReset, [&] {
    localAddress_ = GNSKT_LocAddr_Get(id());
    peerAddress_ = GNSKT_PeerAddr_Get(id());
  });
}

std::unique_ptr<TrEndPoint> TrEndPoint::activeOpen(std::shared_ptr<TransportManager> manager,
                                                   std::span<const SocketAddress> candidates,
                                                   Deadline deadline) {
  Failure attempts;
  for (size_t i = 0; i < candidates.size(); ++i) {
    try {
      // Of three candidates, the first passes 3 to share, the next 2 and the last 1.
      return std::make_unique<TrEndPoint>(
          manager, TrEndPoint_Socket_Connect(candidates[i], deadline.share(candidates.size() - i)));
    } catch (const Failure& failure) {
      for (const Failure::Record& record : failure.records())
        attempts.add(record.message, record.details, record.function, record.line);
    }
  }
  throw attempts;
}

TrEndPoint::~TrEndPoint() {
  if (tls_ && canSend_) tls_->close();
}

bool TrEndPoint::startTls(const TlsContext& context, const std::string& host, Deadline deadline) {
  require(!tls_, kSecurity);
  // Stays false if the handshake throws or times out, so nothing can be sent in plain text
  // afterwards.
  canSend_ = false;
  return canSend_ = underTls([&] {
           tls_ = std::make_unique<TlsConnection>(context, socket_, peerAddress_, host);
           return tls_->handshake(deadline);
         });
}

TlsConnectionInfo TrEndPoint::tlsInfo() const {
  require(tls_ != nullptr, kNotSecure);
  return tls_->info();
}

bool TrEndPoint::send(std::string_view head, std::string_view data, Deadline deadline) {
  require(canSend_, kWrongState);
  canSend_ = false;
  // TLS can't gather, and for the socket copying a little is cheaper than gathering it.
  if (tls_ || data.size() < kReadAhead) {
    // Fills one TLS record: after a head of 100 bytes, up to 16284 bytes of data fit. A head of
    // 16384 or more takes none.
    const std::string_view start =
        data.substr(0, kLargestTlsRecord - std::min(head.size(), kLargestTlsRecord));
    // The head now points into firstPiece_, which must stay unchanged until it is sent.
    head = firstPiece_.assign(head).append(start);
    data.remove_prefix(start.size());
  }
  if (tls_)
    canSend_ = underTls([&] { return tls_->send(head, deadline) && tls_->send(data, deadline); });
  else
    canSend_ = checked(socket_.send(head, data, deadline), "send").outcome == Transfer::kDone;
  return canSend_;
}

Transfer TrEndPoint::receiveDirectly(std::span<char> target, Deadline deadline) {
  // The end is remembered, so later reads don't touch the connection.
  if (isAtEnd_) return {Transfer::kEndOfStream};
  const Transfer transfer = tls_ ? underTls([&] { return tls_->receive(target, deadline); })
                                 : checked(socket_.receive(target, deadline), "recv");
  isAtEnd_ = transfer.outcome == Transfer::kEndOfStream;
  return transfer;
}

Transfer TrEndPoint::readAhead(Deadline deadline) {
  // Filling the buffer now would overwrite bytes that unread_ still shows.
  if (!unread_.empty()) return {};
  const Transfer transfer = receiveDirectly(input_, deadline);
  unread_ = {input_.data(), transfer.count};
  return transfer;
}

Transfer TrEndPoint::receive(std::span<char> target, Deadline deadline) {
  // A large read skips the buffer and its copy, but only when nothing older is waiting there, or
  // bytes would arrive out of order.
  if (unread_.empty() && target.size() >= kReadAhead) return receiveDirectly(target, deadline);
  Transfer transfer = readAhead(deadline);
  // With 300 bytes read ahead and room for 100, this gives 100 and leaves 200 for the next call.
  transfer.count = unread_.copy(target.data(), target.size());
  unread_.remove_prefix(transfer.count);
  return transfer;
}

bool TrEndPoint::poll(Deadline deadline) {
  return readAhead(deadline).outcome != Transfer::kTimedOut;
}

void TrEndPoint::releaseInOrder(Deadline deadline) noexcept {
  // TLS has to say its goodbye before SHUT_WR, after which nothing can be sent. Clearing canSend_
  // then keeps the destructor from closing again.
  if (tls_ && canSend_) tls_->close();
  canSend_ = false;
  unread_ = {};
  shutdown(id(), SHUT_WR);
  // The deadline is also checked between reads, so a peer that keeps sending can't hold us here.
  while (socket_.receive(input_, deadline).outcome == Transfer::kDone && !deadline.hasPassed()) {
  }
}

}  // namespace net
