// Transport endpoints: one TCP connection each, plain or under TLS, opened by us or accepted. They
// are registered under a transport manager, which lives as long as any of them. One thread at a
// time uses an endpoint. Failures are thrown, with a message of transport_errors.h as the newest.
//
// An endpoint reads ahead, so that a small packet takes one system call although its parts are
// asked for one by one. Whether input is waiting is therefore a question for `poll` here, never for
// the socket: that knows nothing of what has been read ahead, and takes a TLS ticket for data.
#pragma once

#include <array>
#include <memory>

#include "admin/net/context_node.h"
#include "admin/net/sockets.h"
#include "admin/net/tls_connection.h"

namespace net {

// TCP is the only protocol, and has no limit on the number of its endpoints.
class TransportManager {
 public:
  static constexpr uint32_t kLargestUnit = INT32_MAX;

  explicit TransportManager(CNTXT_Context* parent)
      : node_(parent, ContextNode::kTransportManager, this) {}
  CNTXT_Context* node() const { return node_.get(); }

 private:
  ContextNode node_;
};

class TrEndPoint {
 public:
  // Takes over a connected socket.
  TrEndPoint(std::shared_ptr<TransportManager> manager, Socket socket);
  // Tries the addresses in turn, each for its share of the time.
  static std::unique_ptr<TrEndPoint> activeOpen(std::shared_ptr<TransportManager> manager,
                                                std::span<const SocketAddress> candidates,
                                                Deadline deadline);
  // Releases without waiting.
  ~TrEndPoint();

  int id() const { return socket_.descriptor(); }
  const SocketAddress& localAddress() const { return localAddress_; }
  const SocketAddress& peerAddress() const { return peerAddress_; }

  // Shakes hands; false when the time ran out. A client's peer must have a certificate for `host`.
  bool startTls(const TlsContext& context, const std::string& host, Deadline deadline);
  TlsConnectionInfo tlsInfo() const;

  // Sends both, as one piece where they are small; false when the time ran out.
  bool send(std::string_view head, std::string_view data, Deadline deadline);
  // Never gives kFailed.
  Transfer receive(std::span<char> target, Deadline deadline);
  // Waits until `receive` has data or the end of the stream to give; false when the time ran out.
  bool poll(Deadline deadline);

  // Ends our direction, and drops what the peer still sends until it ends its own: closing a socket
  // with unread input resets the connection, and the peer might miss our last packet.
  void releaseInOrder(Deadline deadline) noexcept;
  // For any thread; see Socket::interrupt.
  void interrupt() { socket_.interrupt(); }

 private:
  static constexpr size_t kReadAhead = 8192, kLargestTlsRecord = 16384;

  Transfer receiveDirectly(std::span<char> target, Deadline deadline);
  Transfer readAhead(Deadline deadline);

  std::shared_ptr<TransportManager> manager_;
  ContextNode node_;
  Socket socket_;
  SocketAddress localAddress_, peerAddress_;
  std::unique_ptr<TlsConnection> tls_;
  bool isAtEnd_ = false;
  bool canSend_ = true;  // not after half a packet
  std::string firstPiece_;
  std::string_view unread_;  // of `input_`
  std::array<char, kReadAhead> input_;
};

}  // namespace net
