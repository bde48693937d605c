// A connection's thread, as it ends, joins the one that ended before it. So at most one ended
// thread is ever waiting to be joined, and nobody has to wake up for that.
#include "admin/net/listener.h"

#include <sys/resource.h>

#include <condition_variable>
#include <list>
#include <map>
#include <thread>
#include <utility>

#include "admin/net/listening_sockets.h"
#include "admin/net/responder.h"

namespace net {

class Listener::State final : public Responder::Owner {
 public:
  State(ListenerSettings settings, HandlerMaker makeHandler)
      : settings_(std::move(settings)),
        makeHandler_(std::move(makeHandler)),
        sockets_(settings_.hosts, settings_.port) {}

  uint16_t port() const { return sockets_.port(); }

  void start() {
    const std::lock_guard lock(startAndStop_);
    if (acceptor_.joinable()) return;
    acceptor_ = std::thread(
        [this] { sockets_.acceptAll([this](Socket socket) { take(std::move(socket)); }); });
  }

  void stop() {
    const std::lock_guard stopping(startAndStop_);
    sockets_.close();
    if (acceptor_.joinable()) acceptor_.join();
    std::unique_lock lock(mutex_);
    // A handler may miss a cancel that comes as its request begins, so they are repeated.
    while (!connections_.empty()) {
      std::vector<std::shared_ptr<Responder>> responders;
      for (const Connection& connection : connections_) responders.push_back(connection.responder);
      lock.unlock();
      for (auto& responder : responders) std::exchange(responder, {})->end(AbortReason::kShutdown);
      lock.lock();
      allEnded_.wait_for(lock, kTimeBetweenCancels, [&] { return connections_.empty(); });
    }
    std::thread last = std::move(lastEnded_);
    lock.unlock();
    if (last.joinable()) last.join();
  }

  std::unique_ptr<SessionHandler> makeHandler() override { return makeHandler_(); }

  uint32_t enter(std::shared_ptr<Responder> session) override {
    const std::lock_guard lock(mutex_);
    while (++lastNumber_ == 0 || !sessions_.try_emplace(lastNumber_, session).second) {
    }
    return lastNumber_;
  }

  void leave(uint32_t number) override {
    const std::lock_guard lock(mutex_);
    sessions_.erase(number);
  }

  std::shared_ptr<Responder> find(uint32_t number) override {
    const std::lock_guard lock(mutex_);
    const auto found = sessions_.find(number);
    return found == sessions_.end() ? nullptr : found->second;
  }

 private:
  static constexpr std::chrono::seconds kTimeBetweenCancels{1};

  struct Connection {
    std::shared_ptr<Responder> responder;
    std::thread thread;
  };
  using Connections = std::list<Connection>;

  // The lowest free descriptor is given out first, so this one tells how many are in use. Half of
  // them are kept for what the sessions do. A peer that only asks whether we live has its answer
  // when the connection is closed.
  static bool leavesEnough(const Socket& socket) {
    rlimit limit;
    return getrlimit(RLIMIT_NOFILE, &limit) != 0 ||
           rlim_t(socket.descriptor()) < limit.rlim_cur / 2;
  }

  void take(Socket socket) try {
    if (!leavesEnough(socket)) return;
    Connections added;
    added.push_back({std::make_shared<Responder>(
        *this, settings_, buffers_, std::make_unique<TrEndPoint>(transport_, std::move(socket)))});
    const std::lock_guard lock(mutex_);
    added.front().thread = std::thread(&State::serve, this, added.begin());
    connections_.splice(connections_.end(), added);
  } catch (const std::exception&) {
    // The peer has gone already, or there is no memory or thread for it: its socket is closed.
  }

  void serve(Connections::iterator connection) {
    connection->responder->run();
    std::unique_lock lock(mutex_);
    std::thread previous = std::exchange(lastEnded_, std::move(connection->thread));
    connections_.erase(connection);
    allEnded_.notify_all();
    lock.unlock();
    if (previous.joinable()) previous.join();
  }

  const ListenerSettings settings_;
  const HandlerMaker makeHandler_;
  const svclayer::BufferPool buffers_;
  const std::shared_ptr<TransportManager> transport_ =
      std::make_shared<TransportManager>(buffers_.root());
  ListeningSockets sockets_;
  std::mutex startAndStop_;
  std::thread acceptor_;

  std::mutex mutex_;  // for what follows; never held while a session's is taken
  std::condition_variable allEnded_;
  Connections connections_;
  std::thread lastEnded_;
  std::map<uint32_t, std::shared_ptr<Responder>> sessions_;
  uint32_t lastNumber_ = 0;
};

Listener::Listener(ListenerSettings settings, HandlerMaker makeHandler)
    : state_(std::make_unique<State>(std::move(settings), std::move(makeHandler))) {}

Listener::~Listener() { stop(); }

uint16_t Listener::port() const { return state_->port(); }
void Listener::start() { state_->start(); }
void Listener::stop() { state_->stop(); }

bool Listener::endSession(uint32_t sessionNumber) {
  const auto session = state_->find(sessionNumber);
  if (session) session->end(AbortReason::kKilled);
  return session != nullptr;
}

bool Listener::setLargestRequest(uint32_t sessionNumber, size_t bytes) {
  const auto session = state_->find(sessionNumber);
  if (session) session->setLargestRequest(bytes);
  return session != nullptr;
}

}  // namespace net
