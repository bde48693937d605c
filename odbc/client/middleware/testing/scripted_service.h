// A service that answers as a test tells it to, behind the session interface, and a fixture that
// starts the client on it. It lets tests see what travels and send what no real service would.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <mutex>

#include "odbc/client/middleware/client.h"
#include "platform/file.h"

namespace odbc::middleware {

// Reads a sub-request and writes its reply. Both streams convert as the service's would.
using Answer = std::function<void(STRM_Stream& request, STRM_Stream& reply)>;

struct Script {
  std::map<HandshakeItem, int32_t> handshake = {{HandshakeItem::Level, 9},
                                                {HandshakeItem::ServerType, kDatabaseServerType},
                                                {HandshakeItem::ServerVersion, kServerVersion},
                                                {HandshakeItem::AgreedFeatures, kAllFeatures},
                                                {HandshakeItem::ScramblingMode, 0}};
  std::string codePage = "UTF-8";
  // Verbs without an answer here get the least that means success.
  std::map<Verb, Answer> answers;
  // These fail, with the text as their diagnostic, and end the chain.
  std::map<Verb, std::string> failures;
  std::function<void(std::string&)> damage;  // applied to every reply
  std::function<void()> onCancel;
  bool isReachable = true;

  std::mutex mutex;  // of what follows
  std::string address;
  std::string traffic;  // the verbs of each chain, as in "Open+Exec Fetch"
};
extern Script* script;

class MiddlewareTest : public testing::Test {
 protected:
  explicit MiddlewareTest(const std::string& moreSettings = "");
  ~MiddlewareTest() override;

  Status start(const std::string& settings);
  // A connection with an address, not yet connected.
  Handle allocate();
  // Connects and logs on, and opens a cursor.
  void logOn(Handle& connection, Handle& logon, Handle& cursor);
  void logOn() { logOn(connection, logon, cursor); }

  Status set(Handle handle, CCProvideItem item, ContextType kind = ContextType::Connection,
             bool defer = false);
  int32_t option(int32_t id);
  std::string takeTraffic() { return std::exchange(service.traffic, ""); }
  // The numbers of the client's own messages, and the texts of all others, separated by "|".
  std::string errorsOf(Handle handle, ContextType kind = ContextType::Cursor);

  const platform::TemporaryFolder folder;
  Script service;
  Handle connection = 0, logon = 0, cursor = 0;
};

// Answers Fetch with blocks of up to `blockSize` rows out of `rows`, each written by `putRow`.
Answer rowsInBlocks(int rows, int blockSize, std::function<void(STRM_Stream&, int row)> putRow);

}  // namespace odbc::middleware
