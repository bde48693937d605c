// Messages on an endpoint. One that exceeds the agreed unit size travels as a chain of fragments,
// each a whole packet with message header, key and type; the receiver joins them again. With heads
// of 26 bytes and a unit size of 36, a request of 25 bytes goes as
//
//   first fragment, 10 bytes   middle fragment, 10 bytes   last fragment, 5 bytes
//
// Every failure is thrown with its abort source and reason.
#pragma once

#include <atomic>
#include <functional>

#include "admin/net/session.h"

namespace net {

// Changes the body of each packet, from its key on; returns false when it cannot.
enum class Cipher { kDecrypt, kEncrypt };
using CipherHook = std::function<bool(std::string& body, Cipher direction)>;

struct SendOptions {
  uint32_t unitSize = TransportManager::kLargestUnit;
  Deadline deadline = Deadline::never();
  CipherHook cipher;
};

struct ReceiveOptions {
  Deadline deadline = Deadline::never();
  // Whenever no byte has come for that long, `onSilence` is called, which throws to give up.
  Deadline::Clock::duration silence = {};
  std::function<void()> onSilence = {};
  // Of all the message's packets together.
  uint64_t largestOnWire = UINT64_MAX;
  // Of the user's data. It is read as the packets arrive, so it may change during the wait.
  const std::atomic<size_t>* largestData = nullptr;
  CipherHook cipher;
};

// Connects, and with a TLS context shakes hands.
std::unique_ptr<TrEndPoint> SESSION_TrEndPoint_Connect(std::shared_ptr<TransportManager> manager,
                                                       std::string_view serviceUrl,
                                                       const std::optional<TlsContext>& tls,
                                                       Deadline deadline);
// Whether a message has begun to arrive, or the stream has ended, by that time.
bool SESSION_TrEndPoint_Poll(TrEndPoint& endpoint, Deadline deadline);

void SESSION_TrEndPoint_Send(TrEndPoint& endpoint, MessageHead head, std::string_view data,
                             const SendOptions& options = {});

// `head.packet` comes with our role, object key and operation; after a failure it holds as much as
// was understood. The user's data is left in `buffer`, which grows as bytes arrive, never by what
// is only announced. If it cannot grow, the whole message is read and dropped, and the abort is
// the local kNoBuffer; a message beyond a limit gives the same, but is left unread.
void SESSION_TrEndPoint_Recv(TrEndPoint& endpoint, MessageHead& head, BUFMGR_Buffer& buffer,
                             const ReceiveOptions& options = {});

std::string_view dataOf(const BUFMGR_Buffer& buffer);

}  // namespace net
