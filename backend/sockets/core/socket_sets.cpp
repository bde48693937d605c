// Sets of sockets, and `select` over poll(2), which has no limit on their number or their values.
#include <poll.h>

#include <unordered_map>

#include "backend/sockets/core/system_calls.h"
#include "platform/deadline.h"
#include "sockcore/sockcore_impl.h"

// Keeps sets as plain lists without duplicates and answers select by polling. select merges the
// three sets into one poll entry per socket, waits until a socket is ready in the way its set asks
// or the time is up, and then strips the sets down to the ready ones. An error returns before that
// step, so the sets are left unchanged.
void SockcoreImpl::Zero_FD_Mask(SocketSet* set) { set->sockets.clear(); }

void SockcoreImpl::Set_FD_Mask(SOCKET socket, SocketSet* set) {
  if (!set->Contains(socket)) set->sockets.push_back(socket);
}

void SockcoreImpl::Clear_FD_Mask(SOCKET socket, SocketSet* set) {
  std::erase(set->sockets, socket);
}

int SockcoreImpl::IsSet_FD_Mask(SOCKET socket, SocketSet* set) { return set->Contains(socket); }

int SockcoreImpl::select(int, SocketSet* read, SocketSet* write, SocketSet* except,
                         int milliseconds) {
  SocketSet none;
  // The members are references, so the caller's sets are edited in place. A null set is replaced
  // by the empty one.
  const struct {
    SocketSet& set;
    short asked, ready;
  } questions[] = {{read ? *read : none, POLLIN, POLLIN | POLLHUP | POLLERR},
                   {write ? *write : none, POLLOUT, POLLOUT | POLLERR},
                   {except ? *except : none, POLLPRI, POLLPRI}};

  std::vector<pollfd> polled;
  std::unordered_map<SOCKET, size_t> placeOf;
  for (const auto& question : questions) {
    for (const SOCKET socket : question.set.sockets) {
      if (socket < 0) return FailSocketCall(WSAENOTSOCK);
      // A socket in several sets gets one entry, whose events are the union of what the sets ask.
      const auto [entry, isNew] = placeOf.try_emplace(socket, polled.size());
      if (isNew) polled.push_back({.fd = socket});
      polled[entry->second].events |= question.asked;
    }
  }

  const auto deadline = platform::Deadline::in(std::chrono::milliseconds(milliseconds));
  const auto isReady = [&](SOCKET socket, short ready) {
    return (polled[placeOf[socket]].revents & ready) != 0;
  };
  int count = 0;
  do {
    // Asks for the remaining time on each call, so repeated waits don't add up to more than the
    // caller's limit.
    const auto wait = [&] { return poll(polled.data(), polled.size(), deadline.milliseconds()); };
    if (sockcore::resumed(wait) < 0) return SOCKET_ERROR;
    for (pollfd& entry : polled) {
      if (entry.revents & POLLNVAL) return FailSocketCall(WSAENOTSOCK);
      // A hang-up is reported unasked, and would end every further wait.
      if (entry.revents) entry.fd = -1;
    }
    for (const auto& question : questions)
      for (const SOCKET socket : question.set.sockets) count += isReady(socket, question.ready);
  } while (count == 0 && !deadline.hasPassed());

  for (const auto& question : questions) {
    std::erase_if(question.set.sockets,
                  [&](SOCKET socket) { return !isReady(socket, question.ready); });
  }
  return count;
}
