// Reading AlternateServers, and trying one server after another.
#include "odbc/framework/connection/connect_attempts.h"

#include <algorithm>
#include <thread>

#include "odbc/base/utilities.h"

namespace odbc {
namespace {

// Limits the delay in seconds when it is read and the pause in milliseconds later. Holding the
// seconds to 65535 first keeps their product with 1000 from overflowing. A delay of 65 pauses
// 65000 ms; from 66 on it is 65535 ms.
constexpr uint64_t kLongestDelayMilliseconds = 65535;

// Where the next load-balanced connect begins. Processes start apart, and then take turns.
uint64_t nextBalancingSeed() {
  // With three servers 9901 % 3 is 1, so successive connects begin one server further on; with
  // seven the step is 3.
  constexpr uint64_t kConnectStep = 9901;  // a prime, so that every server of a list has its turn
  static std::atomic<uint32_t> seed = std::hash<std::thread::id>()(std::this_thread::get_id());
  return seed.fetch_add(kConnectStep);
}

// Looks only at records from first on, so warnings posted before the attempts don't count. A
// failure with any other state, such as a refused login, ends the failover at once.
bool serverUnreachable(const BaseErrorList& list, size_t first) {
  return list.hasStateSince(first, u"08001") || list.hasStateSince(first, u"08S01") ||
         list.hasStateSince(first, u"HYT00");
}

// Reads a list of servers from left to right.
class ServerListReader {
 public:
  ServerListReader(std::u16string_view text, std::span<const FailoverKeyword> keywords)
      : rest_(text), keywords_(keywords) {}

  // A server is appended before it is read, so a failure leaves an unfinished entry in the list,
  // and the caller must give the list up.
  bool read(std::vector<ServerEntry>& servers) {
    if (!take(u'(')) return failHere();
    do {
      ServerEntry& server = servers.emplace_back();
      do {
        if (!readPair(server)) return false;
      } while (take(u':'));
      // The take above has trimmed the front, so the next character can be compared directly.
      // Testing it before complete() reports a stray character as a syntax error, not as a missing
      // attribute.
      if (!rest_.starts_with(u',') && !rest_.starts_with(u')')) return failHere();
      if (!complete(server)) return false;
    } while (take(u','));
    return (take(u')') && kvTrimLeft(rest_).empty()) || failHere();
  }

 private:
  static bool has(const ServerEntry& server, const FailoverKeyword& keyword) {
    return std::ranges::count(server, keyword.longName, &ServerEntry::value_type::first);
  }

  bool fail(MessageId id, std::u16string_view text) {
    return postFailure(SqlState::kHY000, id, text);
  }
  bool failHere() { return fail(message::kAlternateServersSyntax, rest_); }

  bool take(char16_t wanted) {
    rest_ = kvTrimLeft(rest_);
    if (!rest_.starts_with(wanted)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  // Leaves the stop character in rest_ for the caller to check. Without one, the whole rest is
  // taken.
  std::u16string_view takeUntil(std::u16string_view stops, bool stopAtSpace) {
    const auto end = std::ranges::find_if(rest_, [&](char16_t unit) {
      return stops.find(unit) != stops.npos || (stopAtSpace && kvIsSpace(unit));
    });
    const std::u16string_view taken(rest_.begin(), end);
    rest_.remove_prefix(taken.size());
    return taken;
  }

  // In Host = "a:1" the name stops at the space, take() skips to the equals sign, and the quotes
  // keep the colon inside the value. Without quotes the value would be a, and 1 would fail as the
  // next pair.
  bool readPair(ServerEntry& server) {
    rest_ = kvTrimLeft(rest_);
    const std::u16string_view name = takeUntil(u"=,):", true);
    if (name.empty() || !take(u'=')) return failHere();
    const bool quoted = take(u'"');
    const std::u16string_view value = kvTrimRight(takeUntil(quoted ? u"\"" : u":,)", !quoted));
    if (value.empty() || (quoted && !take(u'"'))) return failHere();

    const auto keyword = std::ranges::find_if(keywords_, [&](const FailoverKeyword& known) {
      return kvStrEqualNoCase(name, known.longName) || kvStrEqualNoCase(name, known.shortName);
    });
    if (keyword == keywords_.end()) return fail(message::kAlternateServersInvalidAttribute, name);
    // Entries hold the long name whichever spelling was read, so a short and a long form of one
    // keyword count as a repetition.
    if (has(server, *keyword)) return fail(message::kAlternateServersRepeatedAttribute, name);
    server.emplace_back(keyword->longName, value);
    return true;
  }

  // Defaults are for optional keywords: a required one must be written for each server even if it
  // has a default. An optional one without a default is left out.
  bool complete(ServerEntry& server) {
    for (const FailoverKeyword& keyword : keywords_) {
      if (has(server, keyword)) continue;
      if (!keyword.optional)
        return fail(message::kAlternateServersMissingAttribute, keyword.longName);
      if (!keyword.defaultValue.empty())
        server.emplace_back(keyword.longName, keyword.defaultValue);
    }
    return true;
  }

  std::u16string_view rest_;
  std::span<const FailoverKeyword> keywords_;
};

}  // namespace

bool parseAlternateServers(std::u16string_view text, std::span<const FailoverKeyword> keywords,
                           std::vector<ServerEntry>& servers) {
  return ServerListReader(text, keywords).read(servers);
}

bool HookKeywords::prepareConnect(SQLHWND window, SQLUSMALLINT completion, bool& cancelled) {
  return call(
      [&](auto* wide) { return connection_.prepareConnect(window, completion, cancelled, wide); },
      [&](auto* narrow) {
        return connection_.prepareConnectNarrow(window, completion, cancelled, narrow);
      });
}

bool HookKeywords::readDriverAttributes() {
  return call([&](auto* wide) { return connection_.readDriverAttributes(wide); },
              [&](auto* narrow) { return connection_.readDriverAttributesNarrow(narrow); });
}

bool HookKeywords::driverConnectPrompt(SQLHWND window, SQLUSMALLINT completion) {
  return call(
      [&](auto* wide) { return connection_.driverConnectPrompt(window, completion, *wide); },
      [&](auto* narrow) {
        return connection_.driverConnectPromptNarrow(window, completion, *narrow);
      });
}

// Parsing the text anew gives a copy in which nothing is marked yet, so whatever is marked after
// the hook has been read by it.
bool HookKeywords::copyToNarrow(KvValueParser& copy) {
  std::string text;
  if (!connection_.wideToAppString(dictionary_->toString(), text)) return false;
  copy = KvValueParser::forConnectString(text, true);
  return copy.parse();
}

// An entry that the hook neither read nor changed stays unmarked in the wide dictionary, so
// driverConnect can still warn about it as unknown.
bool HookKeywords::takeOver(const KvValueParser& copy) {
  const std::vector<std::string_view> unread = copy.unmarked();
  for (size_t i = 0; i < copy.size(); ++i) {
    std::u16string keyword, value;
    if (!connection_.appToWideString(copy.keyAt(i), keyword) ||
        !connection_.appToWideString(copy.valueAt(i), value)) {
      return false;
    }
    const bool read = std::ranges::count(unread, copy.keyAt(i)) == 0;
    // Entries are compared by position; one that the hook has appended lies past the end of the
    // wide dictionary and counts as changed.
    const bool unchanged = i < dictionary_->size() && dictionary_->keyAt(i) == keyword &&
                           dictionary_->valueAt(i) == value;
    if (!unchanged) dictionary_->add(keyword, value);
    if (read || !unchanged) dictionary_->find(keyword);  // marks it as read
  }
  return true;
}

ConnectAttempts::ConnectAttempts(BaseConnection& connection, std::u16string_view connectString,
                                 KvValueParserW* dictionary, SQLHWND window,
                                 SQLUSMALLINT completion)
    : connection_(connection),
      connectString_(connectString),
      dictionary_(dictionary),
      window_(window),
      completion_(completion) {}

bool ConnectAttempts::readFailoverSettings() {
  FoundAttribute servers, count, delay, balancing;
  if (!connection_.lookupAttribute(dictionary_, u"ASRV", u"AlternateServers", nullptr, servers) ||
      !connection_.lookupAttribute(dictionary_, u"CRC", u"ConnectionRetryCount", u"0", count) ||
      !connection_.lookupAttribute(dictionary_, u"CRD", u"ConnectionRetryDelay", u"3", delay) ||
      !connection_.lookupAttribute(dictionary_, u"LB", u"LoadBalancing", u"0", balancing)) {
    return false;
  }
  alternateServers_ = servers.value;
  retryCount_ = numberOr(count.value, 0);
  retryDelaySeconds_ = std::min(numberOr(delay.value, 3), kLongestDelayMilliseconds);
  loadBalancing_ = !balancing.value.starts_with(u'0');
  return true;
}

// Without alternates servers_ stays empty, which the other methods take as one server whose
// keywords are left as they are.
bool ConnectAttempts::listServers() {
  const std::span<const FailoverKeyword> keywords = connection_.failoverKeywords();
  if (!alternateServers_.empty() && keywords.empty()) {
    return postFailure(SqlState::kHY000, message::kFailoverUnsupported);
  }
  // Retries alone need this too, since attempt() repeats the hooks without a window. SQLConnect
  // passes SQL_DRIVER_NOPROMPT, and driverConnect switches to it for a compatibility level of 1.
  if ((!alternateServers_.empty() || retryCount_) && completion_ != SQL_DRIVER_NOPROMPT) {
    return postFailure(SqlState::kHY000, message::kFailoverNeedsNoPrompt);
  }
  if (alternateServers_.empty()) return true;

  // The reference holds only until servers_ grows, so the alternates are parsed after the last use
  // of it.
  ServerEntry& primary = servers_.emplace_back();
  for (const FailoverKeyword& keyword : keywords) {
    FoundAttribute found;
    const std::u16string defaultValue(keyword.defaultValue);
    if (!connection_.lookupAttribute(dictionary_, keyword.shortName, keyword.longName,
                                     defaultValue.c_str(), found)) {
      return false;
    }
    if (!found.value.empty()) primary.emplace_back(keyword.longName, found.value);
  }
  return parseAlternateServers(alternateServers_, keywords, servers_);
}

bool ConnectAttempts::connectWithFailover() {
  if (!listServers()) return false;
  BaseErrorList& diagnostics = connection_.diagnostics;
  // Failed attempts are cut back to this mark, which keeps earlier records such as the warnings
  // about unknown keywords.
  const size_t watermark = diagnostics.size();
  const size_t serverCount = std::max<size_t>(servers_.size(), 1);
  const uint64_t start = loadBalancing_ ? nextBalancingSeed() : 0;

  // With three servers, a start of 1 and ConnectionRetryCount=1, the attempts are 1, 2, 0, a pause,
  // and 1, 2, 0. Only the last attempt's errors are kept.
  for (uint64_t tries = 0;; ++tries) {
    if (attempt((start + tries) % serverCount, tries == 0)) {
      if (tries > 0) {
        // The number of tries decides, not the server: a balanced start at server 2 that answers
        // at once posts nothing. The warning moves to the front to be the first record that the
        // application reads.
        basePostWarning(SqlState::k01000, message::kAlternateServerUsed);
        diagnostics.moveLastTo(0);
      }
      // The completed string names the primary server, whichever has answered.
      if (dictionary_ && !servers_.empty()) nameServer(*dictionary_, servers_.front());
      return true;
    }
    if (!serverUnreachable(diagnostics, watermark)) return false;
    if ((tries + 1) % serverCount == 0) {
      // With three servers and one retry, tries 2 ends the first round (2 / 3 = 0, so it pauses)
      // and tries 5 the second (5 / 3 = 1, so it gives up). Returning before the truncation keeps
      // the last errors.
      if (tries / serverCount >= retryCount_) return false;
      bosSleep(std::min(retryDelaySeconds_ * 1000, kLongestDelayMilliseconds));
    }
    diagnostics.truncate(watermark);
  }
}

bool ConnectAttempts::attempt(size_t server, bool first) {
  // The caller has run the preparing hooks for the primary server. Any other attempt repeats them.
  if (first && server == 0) return open(dictionary_);

  KvValueParserW fresh = KvValueParserW::forConnectString(connectString_, true);
  KvValueParserW* dictionary = dictionary_;
  // A single server that never got as far as being connected is retried with the dictionary it
  // had. Otherwise the keywords are read anew from the connect string, so that nothing of the last
  // server remains.
  if (!servers_.empty() || connection_.connected) {
    if (!startAfresh(fresh)) return false;
    // Must follow startAfresh(), which parses the text and would otherwise bring the primary
    // server's keywords back in.
    if (!servers_.empty()) nameServer(fresh, servers_[server]);
    dictionary = &fresh;
  }
  HookKeywords keywords(connection_, dictionary);
  bool cancelled = false;
  if (!keywords.prepareConnect(nullptr, SQL_DRIVER_NOPROMPT, cancelled) ||
      !keywords.readDriverAttributes() || !open(dictionary))
    return false;
  // What the driver has changed in its keywords belongs in the completed string.
  if (dictionary_ && dictionary == &fresh) *dictionary_ = std::move(fresh);
  return true;
}

// Forgets the last attempt, but not who is connecting.
bool ConnectAttempts::startAfresh(KvValueParserW& dictionary) {
  // Copies just the ConnectionIdentity part of the connection, to be put back once disconnecting
  // is done.
  const ConnectionIdentity identity = connection_;
  if (!connection_.disconnectInternal()) return false;
  static_cast<ConnectionIdentity&>(connection_) = identity;
  return dictionary.parse() && connection_.readCommonAttributes(connectString_, &dictionary, false);
}

bool ConnectAttempts::open(KvValueParserW* dictionary) {
  BaseErrorList& diagnostics = connection_.diagnostics;
  const size_t watermark = diagnostics.size();
  // Done before connecting, and its records are counted, because they are dropped if the connect
  // fails.
  connection_.applyBufferedAttributes();
  const size_t ignoredAttributes = diagnostics.size() - watermark;
  // The member decides, not the parameter: a later attempt of SQLConnect may have a dictionary of
  // its own but still takes the second way.
  if (dictionary_ ? HookKeywords(connection_, dictionary).driverConnectPrompt(window_, completion_)
                  : connection_.openDriverConnection() && connection_.completeConnect())
    return true;
  // unixODBC would put these before the reason, and many applications show only the first record.
  const size_t reasons = diagnostics.size() - watermark - ignoredAttributes;
  // With one earlier record, two ignored and three reasons, moving the last to index 1 three times
  // gives the reasons in their old order followed by the ignored two. Truncating to 4 then drops
  // those.
  for (size_t i = 0; i < reasons; ++i) diagnostics.moveLastTo(watermark);
  diagnostics.truncate(watermark + reasons);
  return false;
}

void ConnectAttempts::nameServer(KvValueParserW& dictionary, const ServerEntry& server) {
  // Both spellings go for every failover keyword, so an optional one that this server lacks is not
  // inherited from another.
  for (const FailoverKeyword& keyword : connection_.failoverKeywords()) {
    dictionary.remove(keyword.longName);
    dictionary.remove(keyword.shortName);
  }
  for (const auto& [keyword, value] : server) dictionary.add(keyword, value);
}

}  // namespace odbc
