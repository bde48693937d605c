// All of libsockcore.so: the interface of a socket implementation, and the plain one.
#pragma once

#include "sockcore/big_endian.h"
#include "sockcore/reconnect_state.h"
#include "sockcore/resolver.h"
#include "sockcore/sockcore_impl.h"
#include "sockcore/socket_base.h"
#include "sockcore/socket_errors.h"
