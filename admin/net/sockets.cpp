// An interruption shuts the socket down for reading, which wakes a blocked reader. Nothing wakes a
// writer without also ending its writing, so one that waits for room looks up now and then.
#include "admin/net/sockets.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <utility>

#include "admin/net/failure.h"

namespace net {
namespace {

using namespace std::chrono_literals;

constexpr Message kNetworkError{svclayer::kSocketLibraryModule, 2};
constexpr Message kUnknownService{svclayer::kSocketLibraryModule, 3};
// An interrupted socket keeps writing for at most the first time. The second bounds a single wait
// for room, so a blocked writer notices an interruption after about a second at the latest.
constexpr auto kTimeToSayGoodbye = 2s, kTimeToLookUp = 1s;

// The default for `function` is evaluated where `check` is called, so a failure names the GNSKT
// function and not this helper. errno is read before anything else can change it.
void check(int result, const char* call, const char* function = __builtin_FUNCTION()) {
  if (result < 0) throw systemFailure(call, errno, function).add(kNetworkError, {}, function);
}

int setOption(int socket, int level, int option, int value) {
  return setsockopt(socket, level, option, &value, sizeof value);
}

int setNonBlocking(int socket, int isOn) { return ioctl(socket, FIONBIO, &isOn); }

}  // namespace

void GNSKT_Blocking(int socket) { check(setNonBlocking(socket, false), "ioctl"); }
void GNSKT_NonBlocking(int socket) { check(setNonBlocking(socket, true), "ioctl"); }

void GNSKT_KeepAlive_Set(int socket, bool isOn) {
  check(setOption(socket, SOL_SOCKET, SO_KEEPALIVE, isOn), "setsockopt");
}

void GNSKT_TCPNoDelay_Set(int socket, bool isOn) {
  check(setOption(socket, IPPROTO_TCP, TCP_NODELAY, isOn), "setsockopt");
}

SocketAddress GNSKT_LocAddr_Get(int socket) {
  SocketAddress address;
  check(getsockname(socket, address.get(), &address.length), "getsockname");
  return address;
}

SocketAddress GNSKT_PeerAddr_Get(int socket) {
  SocketAddress address;
  check(getpeername(socket, address.get(), &address.length), "getpeername");
  return address;
}

int GNSKT_IntError_Get(int socket) {
  int error = 0;
  socklen_t size = sizeof error;
  check(getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size), "getsockopt");
  return error;
}

// A port without an entry gives the result 0 and a null `found`, so ENOENT stands in for the
// missing error. The entry's strings lie in `texts`, which is why the name is returned as a string
// of its own.
std::string GNSKT_ServiceName_Get(int port, const char* protocol) {
  servent entry, *found = nullptr;
  char texts[4096];
  const int error = getservbyport_r(port, protocol, &entry, texts, sizeof texts, &found);
  if (!found) throw systemFailure("getservbyport", error ? error : ENOENT).add(kUnknownService);
  return found->s_name;
}

Socket Socket::create(int family) {
  return Socket(::socket(family, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP));
}

// The source is left with -1, so that only one of the two closes the descriptor. The interruption
// flag and the write limit start afresh in the new object.
Socket::Socket(Socket&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}

Socket::~Socket() {
  if (descriptor_ >= 0) close(descriptor_);
}

// `target` must not be empty, because a count of 0 is taken for the end of the stream. With a
// deadline each attempt returns at once and the waiting is done by poll.
Transfer Socket::receive(std::span<char> target, Deadline deadline) {
  const int flags = deadline.isNever() ? 0 : MSG_DONTWAIT;
  while (!isInterrupted_) {
    const ssize_t count = recv(descriptor_, target.data(), target.size(), flags);
    if (count > 0) return {.count = static_cast<size_t>(count)};
    // A shutdown for reading also makes recv return 0. Without this second look an interruption
    // would pass for the peer's end of stream.
    if (isInterrupted_) break;
    if (count == 0) return {Transfer::kEndOfStream};
    if (errno == EINTR) continue;
    if (errno != EAGAIN) return {.outcome = Transfer::kFailed, .error = errno};
    // The deadline is checked only after an attempt, so even one that has passed still fetches
    // bytes that are already there.
    if (deadline.hasPassed()) break;
    if (const Transfer wait = waitFor(POLLIN, deadline); wait.outcome != Transfer::kDone)
      return wait;
  }
  return {Transfer::kTimedOut};
}

// Writes never block in the system call, not even without a deadline, since a writer stuck there
// could not notice an interruption.
Transfer Socket::send(std::string_view first, std::string_view second, Deadline deadline) {
  constexpr int kFlags = MSG_NOSIGNAL | MSG_DONTWAIT;
  const size_t total = first.size() + second.size();
  while (!first.empty() || !second.empty()) {
    iovec pieces[] = {{const_cast<char*>(first.data()), first.size()},
                      {const_cast<char*>(second.data()), second.size()}};
    const msghdr message{.msg_iov = pieces, .msg_iovlen = std::size(pieces)};
    const ssize_t count = second.empty() ? ::send(descriptor_, first.data(), first.size(), kFlags)
                                         : sendmsg(descriptor_, &message, kFlags);
    if (count >= 0) {
      // One call may take any part of the two pieces. With pieces of 26 and 10 bytes and a count
      // of 30, the first is used up and the second loses 4, so 6 bytes are left for the next
      // round.
      const size_t ofFirst = std::min<size_t>(count, first.size());
      first.remove_prefix(ofFirst);
      second.remove_prefix(count - ofFirst);
    } else if (errno == EAGAIN) {
      if (const Transfer wait = waitForRoom(deadline); wait.outcome != Transfer::kDone) return wait;
    } else if (errno != EINTR) {
      return {.outcome = Transfer::kFailed, .error = errno};
    }
  }
  return {.count = total};
}

Transfer Socket::waitForRoom(Deadline deadline) {
  // The limit is set when a waiting writer first sees the interruption, and later passes can't
  // extend it. If that is at second 10, the limit is 12; a pass at second 11 proposes 13, and 12
  // stays.
  if (isInterrupted_) lastWrite_ = lastWrite_.orEarlier(Deadline::in(kTimeToSayGoodbye));
  deadline = deadline.orEarlier(lastWrite_);
  if (deadline.hasPassed()) return {Transfer::kTimedOut};
  const Transfer wait = waitFor(POLLOUT, deadline.orEarlier(Deadline::in(kTimeToLookUp)));
  // A wait that merely ran out counts as done. `send` then tries again and comes back here, where
  // the real deadline decides.
  return wait.outcome == Transfer::kFailed ? wait : Transfer{};
}

// Readiness includes an error or a hang-up on the socket, which the next transfer then reports.
// After a signal, poll gets the time that is left and not the full time again.
Transfer Socket::waitFor(short events, Deadline deadline) const {
  for (;;) {
    pollfd watched{.fd = descriptor_, .events = events};
    const int count = poll(&watched, 1, deadline.milliseconds());
    if (count > 0) return {};
    if (count < 0 && errno != EINTR) return {.outcome = Transfer::kFailed, .error = errno};
    if (deadline.hasPassed()) return {Transfer::kTimedOut};
  }
}

void Socket::interrupt() {
  // The flag must be set before the shutdown, so that the reader it wakes already finds it.
  isInterrupted_ = true;
  shutdown(descriptor_, SHUT_RD);
}

}  // namespace net
