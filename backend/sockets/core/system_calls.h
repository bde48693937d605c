// What all calls of the system have in common here: they resume when interrupted, and a failure
// becomes the thread's last socket error.
#pragma once

#include <sys/socket.h>

#include <cerrno>

#include "sockcore/socket_base.h"
#include "sockcore/socket_errors.h"

namespace sockcore {

inline int checked(int result) {
  return result < 0 ? FailSocketCall(SocketErrorOfErrno(errno)) : result;
}

template <typename Call>
int resumed(Call call) {
  int result;
  do result = call();
  while (result < 0 && errno == EINTR);
  return checked(result);
}

inline int sendBytes(SOCKET socket, const void* data, size_t length, int flags) {
  return resumed([&] { return ::send(socket, data, length, flags | MSG_NOSIGNAL); });
}

inline int receiveBytes(SOCKET socket, void* buffer, size_t size, int flags) {
  return resumed([&] { return ::recv(socket, buffer, size, flags); });
}

inline void setOption(SOCKET socket, int level, int option, int value) {
  ::setsockopt(socket, level, option, &value, sizeof value);
}

}  // namespace sockcore
