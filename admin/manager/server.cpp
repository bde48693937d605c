// The listener knows no verbs and the service no sockets. What needs both is here: who the peer is,
// how many there may be, and how much a stranger may send.
#include "admin/manager/server.h"

#include <algorithm>
#include <stdexcept>

#include "platform/accounts.h"
#include "platform/socket_peer.h"

namespace manager {
namespace {

constexpr size_t kLargestAuthenticatedRequest = 64 << 20;

// Both tools reach a local manager by the machine's name.
std::vector<std::string> addressesOfOwnName() try {
  std::vector<std::string> hosts;
  for (const net::SocketAddress& address : net::resolve({platform::hostName(), "0"}))
    // An address that needs its interface named has no text here.
    if (platform::isAddressOfThisMachine(address.get()) && !address.host().starts_with("fe80:"))
      hosts.push_back(address.host());
  return hosts;
} catch (const net::Failure&) {
  return {};
}

}  // namespace

class Server::Handler : public net::SessionHandler {
 public:
  explicit Handler(Server& server) : server_(server) {}

  Admission connect(std::string_view data, const net::Peer& peer) override {
    if (!server_.mayConnect(peer)) return net::Refusal::kRefused;
    key_ = peer.sessionNumber;
    socket_ = peer.socket;
    {
      std::lock_guard lock(server_.mutex_);
      if (std::cmp_greater_equal(server_.seats_.size(), server_.service_.endpoint().mostSessions))
        return net::Refusal::kLoadLimit;
      server_.seats_[key_] = {peer.socket};
    }
    session_ = server_.service_.openSession(
        {peer.address.host(), platform::ownerOfPeerSocket(peer.socket)});
    std::string reply = session_->handshake(data);
    noteStanding();
    return reply;
  }

  std::string request(std::string_view data) override {
    // Whoever has given up while this process hung takes the request for failed.
    if (!platform::isConnected(socket_)) throw std::runtime_error("The client has gone.");
    std::string reply = session_->serve(data);
    if (session_->isAuthenticated() != wasAuthenticated_) noteStanding();
    return reply;
  }

  void replied() override {
    if (session_ && session_->hasAskedToStop()) server_.stopProcess_();
  }

  void cancel() override { session_->cancel(); }

  void closed() override {
    // Also when the reply could not be sent.
    replied();
    session_.reset();
    std::lock_guard lock(server_.mutex_);
    server_.seats_.erase(key_);
  }

 private:
  void noteStanding() {
    wasAuthenticated_ = session_->isAuthenticated();
    server_.listener_.setLargestRequest(
        key_, wasAuthenticated_ ? kLargestAuthenticatedRequest : net::Listener::kLargestRequest);
    std::lock_guard lock(server_.mutex_);
    Seat& seat = server_.seats_[key_];
    seat.sessionNumber = session_->number();
    seat.strangerSince.reset();
    if (!wasAuthenticated_) seat.strangerSince = std::chrono::steady_clock::now();
  }

  Server& server_;
  uint32_t key_ = 0;
  int socket_ = -1;
  std::unique_ptr<svclayer::HostedSession> session_;
  bool wasAuthenticated_ = false;
};

Server::Server(svclayer::HostedService& service, std::function<void()> stopProcess)
    : service_(service),
      stopProcess_(std::move(stopProcess)),
      listener_(listenerSettings(), [this] { return std::make_unique<Handler>(*this); }) {
  const std::string& host = service.endpoint().host;
  publicAddresses_ = net::resolve({host.empty() ? "localhost" : host, "0"});
}

net::ListenerSettings Server::listenerSettings() {
  const svclayer::HostedService::Endpoint& endpoint = service_.endpoint();
  net::ListenerSettings settings{addressesOfOwnName(), endpoint.port, std::nullopt};
  settings.hosts.insert(settings.hosts.begin(),
                        endpoint.host.empty() ? "localhost" : endpoint.host);
  if (endpoint.usesTls)
    settings.tls = net::TlsContext::forServer(endpoint.certificateFile, endpoint.keyFile);
  return settings;
}

void Server::start() {
  service_.start(stopProcess_, [this](int32_t session) { endSession(session); });
  listener_.start();
}

bool Server::mayConnect(const net::Peer& peer) const {
  const auto covers = [&](const net::SocketAddress& named) {
    return named.hostBytes() == peer.localAddress.hostBytes() ||
           (named.family() == peer.localAddress.family() &&
            net::TrEndPoint_AddrBin_IsUnspecified(named.binary()));
  };
  return std::ranges::any_of(publicAddresses_, covers) ||
         platform::isAddressOfThisMachine(peer.address.get());
}

void Server::endSession(int32_t sessionNumber) {
  std::lock_guard lock(mutex_);
  for (const auto& [key, seat] : seats_)
    if (seat.sessionNumber == sessionNumber) listener_.endSession(key);
}

void Server::endStrangersSince(std::chrono::steady_clock::time_point moment) {
  std::lock_guard lock(mutex_);
  for (const auto& [key, seat] : seats_)
    if (seat.strangerSince && *seat.strangerSince < moment) listener_.endSession(key);
}

// Its own thread would only notice when the request is over and the reply can't be sent.
void Server::endDeserted() {
  std::lock_guard lock(mutex_);
  for (const auto& [key, seat] : seats_)
    if (!platform::isConnected(seat.socket)) listener_.endSession(key);
}

}  // namespace manager
