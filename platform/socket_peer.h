// What the kernel knows about the other end of a TCP connection.
#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include <optional>

namespace platform {

// The account that owns the peer's socket. Nothing when that socket is on another machine or in
// another network namespace, has been closed, or belongs to a user without a number here.
std::optional<uid_t> ownerOfPeerSocket(int socket);

// False as soon as either end has closed the connection.
bool isConnected(int socket);

// Whether the peer is reached through an address of this machine.
bool isPeerOnThisMachine(int socket);

// Whether the address, whatever its port, is one of this machine's.
bool isAddressOfThisMachine(const sockaddr* address);

}  // namespace platform
