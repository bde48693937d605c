// OpenSSL cleans up while the process exits, and is not to be called afterwards. Static objects and
// other threads may have sockets even then. So the clean-up is left out if this library is the
// first to use OpenSSL; and if another one was, it waits for the calls that are under way, and
// later ones fail.
#pragma once

namespace socktls {

// Before the first call.
void initializeOpenssl();

// Keeps OpenSSL alive while it lives, which must not be long. False when OpenSSL has ended.
class OpensslUse {
 public:
  OpensslUse();
  OpensslUse(const OpensslUse&) = delete;
  ~OpensslUse();

  explicit operator bool() const { return isAlive_; }

 private:
  const bool isAlive_;
};

// Frees an object, or leaves it to the end of the process.
template <typename Object, void (*release)(Object*)>
void releaseObject(Object* object) {
  if (const OpensslUse use; use) release(object);
}

}  // namespace socktls
