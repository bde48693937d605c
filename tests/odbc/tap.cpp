// The program exports three functions of the session interface, so the loader binds the driver to
// them; they call the service layer's own.
#include "tests/odbc/tap.h"

#include <arpa/inet.h>

#include <cstring>

#include "platform/library.h"
#include "svclayer/protocol/session.h"
#include "svclayer/runtime/buffers.h"

using namespace stack;

namespace {

constexpr size_t kFirstSubRequest = 12;
Tap* tap = nullptr;

template <typename Function>
Function* real(const char* name) {
  static const auto* layer =
      new platform::Library(platform::Library::load(LIBRARY_FOLDER "/libsvclayer.so"));
  return layer->find<Function>(name);
}
#define REAL(name) real<decltype(name)>(#name)

std::string bytesOf(const BUFMGR_Buffer& packet) {
  return {reinterpret_cast<char*>(packet.data) + packet.dataOffset, packet.length};
}

void replace(BUFMGR_Buffer& packet, const std::string& bytes) {
  packet.length = bytes.copy(reinterpret_cast<char*>(packet.data) + packet.dataOffset,
                             packet.size - packet.dataOffset);
}

std::string word(uint32_t number) {
  number = htonl(number);
  return {reinterpret_cast<char*>(&number), sizeof number};
}

// The last of a chain, apart from the descriptions that follow it.
Verb mainVerbOf(const std::string& request) {
  Verb main{};
  for (size_t at = kFirstSubRequest; at < request.size();) {
    const auto verb = static_cast<Verb>(request[at]);
    const bool followsMain =
        main == Verb::Exec || main == Verb::ExecDirect || main == Verb::Associate;
    if (!followsMain || (verb != Verb::GetDescribe && verb != Verb::GetDescribeParam)) main = verb;
    uint32_t length;
    std::memcpy(&length, &request[at + 1], sizeof length);
    at += 1 + sizeof length + ntohl(length) + 1;
  }
  return main;
}

}  // namespace

Tap::Tap() { tap = this; }
Tap::~Tap() { tap = nullptr; }

int SESMGR_Session_Connect(SESMGR_Session* session, BUFMGR_Buffer** packet, int32_t timeout,
                           ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors) {
  const int result = REAL(SESMGR_Session_Connect)(session, packet, timeout, errors, sessionErrors);
  if (!tap || result != 0) return result;
  std::string reply = bytesOf(**packet);
  for (const auto& [item, value] : tap->handshake) {
    const std::string head = word(static_cast<uint32_t>(item)) + word(sizeof value);
    reply.replace(reply.find(head) + head.size(), sizeof value, word(value));
  }
  replace(**packet, reply);
  return 0;
}

int SESMGR_Session_Send(SESMGR_Session* session, BUFMGR_Buffer* request, int32_t isLast,
                        ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors) {
  static auto* const send = REAL(SESMGR_Session_Send);
  if (tap) tap->verbs.push_back(mainVerbOf(bytesOf(*request)));
  return send(session, request, isLast, errors, sessionErrors);
}

int SESMGR_Session_Recv(SESMGR_Session* session, BUFMGR_Buffer** packet, ERRLIB_ErrorStack* errors,
                        ERRLIB_ErrorStack* sessionErrors) {
  static auto* const receive = REAL(SESMGR_Session_Recv);
  const int result = receive(session, packet, errors, sessionErrors);
  if (!tap || result != 0) return result;
  const Verb verb = tap->verbs.back();
  std::string reply = bytesOf(**packet);
  if (const auto body = tap->bodies.find(verb); body != tap->bodies.end()) {
    reply = reply.substr(0, 4) + word(0) + word(1) + word(0) + static_cast<char>(verb) +
            word(body->second.size()) + body->second +
            static_cast<char>(svclayer::protocol::kSubRequestEndMark);
  }
  if (tap->damage) tap->damage(verb, reply);
  replace(**packet, reply);
  return 0;
}
