// The TLS sessions that a client may resume: the newest one for each key, which stands for a
// context's settings and a peer's address, port and name. Any thread may use it. It keeps and hands
// out copies, since OpenSSL changes the session of a connection as that goes on.
#pragma once

#include <openssl/ssl.h>

#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace net {

class TlsSessionCache {
 public:
  // Lets a connection that has not begun offer the key's session, if there is one.
  void offer(const std::string& key, SSL* connection) {
    const std::lock_guard lock(mutex_);
    const auto found = sessions_.find(key);
    if (found != sessions_.end()) SSL_set_session(connection, copyOf(found->second.get()).get());
  }

  void add(const std::string& key, const SSL_SESSION* session) {
    Session copy = copyOf(session);
    const std::lock_guard lock(mutex_);
    if (copy) sessions_[key] = std::move(copy);
  }

 private:
  using Session = std::shared_ptr<SSL_SESSION>;
  static Session copyOf(const SSL_SESSION* session) {
    return {SSL_SESSION_dup(session), SSL_SESSION_free};
  }

  std::mutex mutex_;
  std::map<std::string, Session> sessions_;
};

}  // namespace net
