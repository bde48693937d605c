// Diagnostics. Code at any depth reports a problem by posting a numbered message, without knowing
// which handle it works for: each handle owns a list, an entry point makes that list the current
// one of its thread, and what is posted lands there. A list holds the warnings up to the first
// error and that error, unless it is told to keep all.
//
// Nothing that posts or fills a record throws: when memory runs out, the list is marked instead.
// Throughout the base library, a function that answers false or nothing has posted why.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "odbc/base/messages.h"
#include "odbc/base/parameter_string.h"

namespace odbc {

enum class Severity { kError, kWarning };

// One diagnostic. Posting answers the record, so that parameters can be chained onto it. When the
// list didn't keep the diagnostic, the answer is a null record, whose contents nobody reads.
class KvError {
 public:
  enum class Kind { kOrdinary, kOutOfMemory, kNull };

  KvError(MessageId id, std::u16string_view text, Severity severity, SqlState state,
          int64_t nativeCode);
  explicit KvError(Kind kind) noexcept;
  virtual ~KvError() = default;

  // Negative when this record is reported before `other`.
  virtual int compare(const KvError& /*other*/) const { return 0; }

  std::u16string_view getText() const;
  std::string getTextA() const;

  // Each fills the next marker: "%s1", "%d2" and so on. Narrow text is UTF-8.
  KvError& addParam(std::u16string_view text) noexcept;
  KvError& addParam(std::string_view text) noexcept;
  template <std::integral Number>
  KvError& addParam(Number number) noexcept {
    return addNumber(number);
  }

  // Appends text as it stands; markers in it are never filled.
  KvError& appendText(std::u16string_view text) noexcept;
  KvError& appendText(std::string_view text) noexcept;
  // Appends another message. With `restart`, the following parameters count from 1 again.
  KvError& appendMessage(MessageId id, bool restart = true) noexcept;

  bool isWarning() const { return severity == Severity::kWarning; }
  bool isNull() const { return kind_ == Kind::kNull; }
  bool isOutOfMemory() const { return kind_ == Kind::kOutOfMemory; }

  int64_t nativeCode = 0;
  MessageId messageId = 0;
  SqlState state = SqlState::kNone;
  Severity severity = Severity::kError;
  char16_t stateText[6] = {};  // a SQLSTATE spelt out, which goes before `state`; or empty

 private:
  KvError& addNumber(__int128 number) noexcept;
  template <class Change>
  KvError& change(Change change) noexcept;

  Kind kind_ = Kind::kOrdinary;
  KvParamStringW message_;
};

// The diagnostics of one handle. One thread at a time may use it.
class KvErrorList {
 public:
  enum class Status { kEmpty, kErrorsAndWarnings, kErrors, kWarnings };

  explicit KvErrorList(void* owner = nullptr, bool keepAll = false)
      : keepAll(keepAll), owner_(owner) {}
  virtual ~KvErrorList() = default;

  // A derived list makes records of its own class, and may word some messages itself. The two
  // shared records belong to the calling thread.
  virtual KvError& outOfMemoryError() noexcept;
  virtual KvError& nullError() noexcept;
  virtual std::unique_ptr<KvError> newError(MessageId id, std::u16string_view text,
                                            Severity severity, SqlState state, int64_t nativeCode);
  virtual std::u16string messageText(MessageId id) { return kvLookupMessage(id); }

  // Adds the record and answers it; or drops it, after a first error, and answers the null record.
  KvError& commit(std::unique_ptr<KvError> record);

  // The stored records. A pending out-of-memory is not among them.
  size_t size() const { return records_.size(); }
  bool empty() const { return records_.empty(); }
  auto begin() const { return records_.begin(); }
  auto end() const { return records_.end(); }
  KvError* at(size_t index) const { return index < size() ? records_[index].get() : nullptr; }
  Status status() const;
  bool hasError() const;

  // The newest record (the out-of-memory record while that is pending), or null.
  KvError* last();
  // Removes what last() answers.
  void pop();
  // Removes the records from `count` on.
  void truncate(size_t count);
  // Removes the records from `first` on and answers them. `append` puts them at the end.
  std::vector<std::unique_ptr<KvError>> take(size_t first);
  void append(std::vector<std::unique_ptr<KvError>> records);
  // Removes everything, a pending out-of-memory too.
  void clear() {
    records_.clear();
    outOfMemoryPending = false;
  }
  void moveLastTo(size_t index);
  // Makes a warning of every record after the one at `index`.
  void demoteFrom(size_t index);
  // Orders the records by their compare(); equal ones keep their order.
  void sort();

  void* owner() const { return owner_; }

  bool keepAll;
  bool outOfMemoryPending = false;

 private:
  std::vector<std::unique_ptr<KvError>> records_;
  void* owner_;
};

// The calling thread's current list, or null.
KvErrorList* kvThreadErrorList() noexcept;
void* kvThreadErrorOwner() noexcept;
// Makes `list` current and answers the one that was, which kvPopErrorList wants back.
KvErrorList* kvPushErrorList(KvErrorList& list) noexcept;
void kvPopErrorList(KvErrorList* previous) noexcept;

// Makes a list current while it lives. Scopes nest, also over the same list.
class KvErrorScope {
 public:
  explicit KvErrorScope(KvErrorList& list) : previous_(kvPushErrorList(list)) {}
  ~KvErrorScope() { kvPopErrorList(previous_); }
  KvErrorScope(const KvErrorScope&) = delete;
  KvErrorScope& operator=(const KvErrorScope&) = delete;

 private:
  KvErrorList* previous_;
};

// Posts on the current list; without one, nothing happens. Id 0 takes the state's default text.
KvError& kvPost(Severity severity, SqlState state, MessageId id) noexcept;
// Posts a ready text, such as one that the data source reported.
KvError& kvPostText(Severity severity, SqlState state, int64_t nativeCode,
                    std::u16string_view text) noexcept;

inline KvError& kvPostError(MessageId id) noexcept {
  return kvPost(Severity::kError, SqlState::kNone, id);
}
inline KvError& kvPostWarning(MessageId id) noexcept {
  return kvPost(Severity::kWarning, SqlState::kNone, id);
}
inline KvError& basePostError(SqlState state, MessageId id = message::kDefault) noexcept {
  return kvPost(Severity::kError, state, id);
}
inline KvError& basePostWarning(SqlState state, MessageId id = message::kDefault) noexcept {
  return kvPost(Severity::kWarning, state, id);
}

// The newest record of the current list, or null.
KvError* kvLastError() noexcept;
MessageId kvLastErrorId() noexcept;
void kvDiscardLastError() noexcept;
// Appends a message to the newest record; the following parameters fill that message's markers.
KvError& kvContinueError(MessageId id) noexcept;
// Appends a message to the record at `index`, whose parameters count on.
KvError& kvAppendErrorMessage(MessageId id, size_t index) noexcept;
// Appends text to the newest record.
KvError& kvLastErrorAppend(std::u16string_view text) noexcept;
KvError& kvLastErrorAppend(std::string_view text) noexcept;

// Records that memory ran out, without allocating. It takes the place of a first error.
void kvOutOfMemory() noexcept;

}  // namespace odbc
