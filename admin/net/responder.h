// One accepted connection, from its TLS handshake to its end. It becomes a session if it begins
// with CONNECT, and delivers a cancel to another if it begins with EXPEDITED DATA.
#pragma once

#include "admin/net/listener.h"
#include "admin/net/session_io.h"
#include "svclayer/runtime/buffer_pool.h"

namespace net {

class Responder : public std::enable_shared_from_this<Responder> {
 public:
  // What a responder needs of its listener.
  class Owner {
   public:
    virtual std::unique_ptr<SessionHandler> makeHandler() = 0;
    // Gives the session a number, under which `find` knows it until it has left.
    virtual uint32_t enter(std::shared_ptr<Responder> session) = 0;
    virtual void leave(uint32_t number) = 0;
    virtual std::shared_ptr<Responder> find(uint32_t number) = 0;

   protected:
    ~Owner() = default;
  };

  Responder(Owner& owner, const ListenerSettings& settings, const svclayer::BufferPool& buffers,
            std::unique_ptr<TrEndPoint> endpoint);

  // On the connection's own thread.
  void run() noexcept;

  // For any thread.
  void end(AbortReason reason);
  void setLargestRequest(size_t bytes) { largestRequest_ = bytes; }

 private:
  // Those that return a head give the connection's last message.
  MessageHead converse();
  std::optional<MessageHead> admit();
  void serveRequest();
  MessageHead answerCancel();
  std::optional<MessageHead> abortFor(Abort abort);
  std::optional<SPDU_Param> takeCancel(const MessageHead& cancel, const SocketAddress& from);
  void receive(const ReceiveOptions& options);
  MessageHead reply(SpduType type, Abort abort = {});

  Owner& owner_;
  const ListenerSettings& settings_;
  const svclayer::BufferPool& buffers_;
  const Deadline connectDeadline_;
  SESSION session_;
  TrEndPoint& endpoint_;  // the session's first channel
  svclayer::Owned<BUFMGR_Buffer> buffer_;
  MessageHead request_;  // the last one read
  uint32_t number_ = 0;
  std::unique_ptr<SessionHandler> handler_;
  std::atomic<size_t> largestRequest_ = Listener::kLargestRequest;
  // The session's mutex guards these two, and is held while the handler is told to cancel.
  std::optional<uint32_t> runningRequest_;
  AbortReason ending_ = AbortReason::kNone;
};

}  // namespace net
