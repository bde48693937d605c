// One SQLConnect or SQLDriverConnect on its way through the driver's hooks. When a server cannot be
// reached it goes on to those of AlternateServers, in order or beginning anywhere (LoadBalancing),
// and repeats the round ConnectionRetryCount times. For a driver without wide hooks it keeps a
// narrow copy of the keywords in step with the wide ones.
#pragma once

#include "odbc/framework/connection/connection.h"

namespace odbc {

// The number in `text`, or `fallback`; nothing is posted.
uint64_t numberOr(std::u16string_view text, uint64_t fallback);

// The keywords of a connection, for the hooks in the encoding that they take.
class HookKeywords {
 public:
  // Without a dictionary the hooks get null.
  HookKeywords(BaseConnection& connection, KvValueParserW* dictionary)
      : connection_(connection), dictionary_(dictionary) {}

  // Calls one of the twins. What a narrow hook changes or reads shows in the wide dictionary.
  template <typename Wide, typename Narrow>
  bool call(Wide wide, Narrow narrow) {
    if (connection_.wideDriverHooks) return wide(dictionary_);
    if (!dictionary_) return narrow(static_cast<KvValueParser*>(nullptr));
    KvValueParser copy;
    return copyToNarrow(copy) && narrow(&copy) && takeOver(copy);
  }

  bool prepareConnect(SQLHWND window, SQLUSMALLINT completion, bool& cancelled);
  bool readDriverAttributes();
  bool driverConnectPrompt(SQLHWND window, SQLUSMALLINT completion);

 private:
  bool copyToNarrow(KvValueParser& copy);
  bool takeOver(const KvValueParser& copy);

  BaseConnection& connection_;
  KvValueParserW* dictionary_;
};

// The keywords of one server, by their long names.
using ServerEntry = std::vector<std::pair<std::u16string_view, std::u16string>>;

// Appends the servers of "(Host=a:Port=1, Host=b:Port=2)".
[[nodiscard]] bool parseAlternateServers(std::u16string_view text,
                                         std::span<const FailoverKeyword> keywords,
                                         std::vector<ServerEntry>& servers);

class ConnectAttempts {
 public:
  // `dictionary` is `connectString` parsed, or null for SQLConnect.
  ConnectAttempts(BaseConnection& connection, std::u16string_view connectString,
                  KvValueParserW* dictionary, SQLHWND window, SQLUSMALLINT completion);

  [[nodiscard]] bool readFailoverSettings();
  // The connection has read its keywords. A failure leaves the last attempt's diagnostics.
  [[nodiscard]] bool connectWithFailover();

 private:
  bool listServers();
  bool attempt(size_t server, bool first);
  bool startAfresh(KvValueParserW& dictionary);
  bool open(KvValueParserW* dictionary);
  void nameServer(KvValueParserW& dictionary, const ServerEntry& server);

  BaseConnection& connection_;
  std::u16string_view connectString_;
  KvValueParserW* dictionary_;
  SQLHWND window_;
  SQLUSMALLINT completion_;

  std::u16string alternateServers_;
  uint64_t retryCount_ = 0;
  uint64_t retryDelaySeconds_ = 0;
  bool loadBalancing_ = false;
  std::vector<ServerEntry> servers_;  // the primary one first; empty without alternates
};

}  // namespace odbc
