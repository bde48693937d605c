// One verb while it runs. The dispatcher finds the verb's context, locks its connection and hands a
// work area to the verb's handler. A handler that cannot go on posts why and throws `Failed`, which
// the dispatcher catches.
#pragma once

#include "odbc/client/middleware/contexts.h"
#include "odbc/client/middleware/messages.h"
#include "platform/callback.h"

namespace odbc::middleware {

struct Failed {};

class CCWorkArea {
 public:
  explicit CCWorkArea(Verb verb) : verb(verb) {}

  // These four are for verbs that have a handle, the last two for a handle of that kind.
  CCContext& context() const { return *context_; }
  CCConnContext& connection() const { return context_->connection; }
  CCLogonContext& logon() const { return static_cast<CCLogonContext&>(*context_); }
  CCCursorContext& cursor() const { return static_cast<CCCursorContext&>(*context_); }

  // Sends the diagnostics from here on to another context, which loses its old ones.
  void reportOn(CCContext& other);
  // Keeps the more serious of the two statuses.
  void merge(Status other) { status = std::max(status, other); }
  // Adds a record and leaves the status alone.
  void keep(CCDiag record) { target_->diagnostics.push_back(std::move(record)); }

  // Each adds errors and makes the status Error.
  void post(uint32_t module, int32_t number, std::u16string text,
            Component component = Component::Client);
  void post(Message message, const char* text = "", int32_t integer = 0);
  [[noreturn]] void fail(Message message, const char* text = "", int32_t integer = 0);
  void require(bool holds, Message otherwise) {
    if (!holds) fail(otherwise);
  }
  void requireSound(const STRM_Stream& stream) {
    if (stream.error != STRM_Stream::kSound) failForStream(stream.error);
  }
  // After a call of the session has failed: logs the local errors, posts the session's, and marks
  // the connection dead.
  [[noreturn]] void failForSession(Message ifNoReason = Message::NotConnected);

  // Runs something slow without the lock. Other verbs on the connection meanwhile answer Busy.
  void unlocked(platform::Callback<void()> action);

  const Verb verb;
  Status status = Status::Success;

 private:
  friend Status LAMBIC_Dispatch(Verb, Handle, platform::Callback<void(CCWorkArea&)>, ContextType);

  void run(Handle handle, platform::Callback<void(CCWorkArea&)> handler, ContextType kind);
  [[noreturn]] void failForStream(uint16_t error);

  std::unique_lock<std::mutex> lock_;
  CCContext* context_ = nullptr;
  CCContext* target_ = nullptr;  // of diagnostics
};

// Runs a verb to its end. `kind` is for the verbs that take any kind of handle.
Status LAMBIC_Dispatch(Verb verb, Handle handle, platform::Callback<void(CCWorkArea&)> handler,
                       ContextType kind = {});

// For outputs that the caller may leave out.
template <typename T>
void setIfWanted(T* output, const std::type_identity_t<T>& value) {
  if (output) *output = value;
}

}  // namespace odbc::middleware
