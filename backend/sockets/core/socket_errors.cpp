// The table from errno to socket errors, and each thread's last one.
#include "sockcore/socket_errors.h"

#include <cerrno>
#include <utility>

namespace {

// clang-format off
constexpr std::pair<int, int> kErrors[] = {
    {EAGAIN, WSAEWOULDBLOCK}, {EINPROGRESS, WSAEWOULDBLOCK},
    {EINTR, 10004},           {EACCES, 10013},            {EPERM, 10013},
    {EFAULT, 10014},          {EINVAL, WSAEINVAL},        {EMFILE, 10024},
    {ENFILE, 10024},          {EALREADY, 10037},          {ENOTSOCK, WSAENOTSOCK},
    {EBADF, WSAENOTSOCK},     {EDESTADDRREQ, 10039},      {EMSGSIZE, WSAEMSGSIZE},
    {EPROTOTYPE, 10041},      {ENOPROTOOPT, 10042},       {EPROTONOSUPPORT, 10043},
    {ESOCKTNOSUPPORT, 10044}, {EOPNOTSUPP, 10045},        {EPFNOSUPPORT, 10046},
    {EAFNOSUPPORT, 10047},    {EADDRINUSE, WSAEADDRINUSE}, {EADDRNOTAVAIL, 10049},
    {ENETDOWN, 10050},        {ENETUNREACH, 10051},       {ENETRESET, 10052},
    {ECONNABORTED, WSAECONNABORTED}, {ECONNRESET, WSAECONNRESET}, {EPIPE, WSAECONNRESET},
    {ENOBUFS, WSAENOBUFS},    {ENOMEM, WSAENOBUFS},       {EISCONN, 10056},
    {ENOTCONN, WSAENOTCONN},  {ESHUTDOWN, WSAESHUTDOWN},  {ETIMEDOUT, 10060},
    {ECONNREFUSED, WSAECONNREFUSED}, {ENAMETOOLONG, 10063}, {EHOSTDOWN, 10064},
    {EHOSTUNREACH, 10065},
};
// clang-format on

thread_local int lastError = 0;

}  // namespace

// Returns -1, so a caller can record the error and return the failure in one statement. Each
// thread has its own value, and a failure in one can't overwrite another's.
int FailSocketCall(int error) {
  lastError = error;
  return -1;
}

// Success doesn't reset the value, so it means something only right after a call has failed.
int LastSocketError() { return lastError; }

// Takes the number as an argument, and leaves the last error as it is. Several errno values can
// share a result, such as EPIPE and ECONNRESET, so there is no way back. One that isn't in the
// table gives WSASYSCALLFAILURE.
int SocketErrorOfErrno(int number) {
  for (const auto& [systemNumber, error] : kErrors)
    if (systemNumber == number) return error;
  return WSASYSCALLFAILURE;
}
