// Sits between the driver and the real service. It lets a test see the requests, and have replies
// that this service never gives: those of another version, successes of XA verbs, damaged ones.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "svclayer/protocol/protocol.h"

namespace stack {

using svclayer::protocol::HandshakeItem;
using svclayer::protocol::Verb;

// In force while it lives, for one thread at a time.
struct Tap {
  Tap();
  ~Tap();

  // The verb of each request, without the deferred ones that travel with it, since the last call.
  std::vector<Verb> take() { return std::exchange(verbs, {}); }

  std::map<HandshakeItem, int32_t> handshake;
  std::map<Verb, std::string> bodies;  // a success with this body, for a verb that travels alone
  std::function<void(Verb, std::string& reply)> damage;
  std::vector<Verb> verbs;
};

}  // namespace stack
