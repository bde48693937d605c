// Diagnostic records, their lists, and the thread's current list.
#include "odbc/base/errors.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "platform/text.h"

namespace odbc {
namespace {

// The list that the posting functions of this thread write to, or null. It is not owned: a list
// must stay alive while it is current. kvPushErrorList() returns the list it replaces and the
// caller hands that to kvPopErrorList(), so lists nest like a stack. Posting without a list is
// allowed and answers with the null record.
thread_local KvErrorList* currentList = nullptr;

// Posters write to the record that they are answered, also when it is a shared one. So each thread
// has its own, made anew whenever it is handed out. It never owns memory and is never destroyed: a
// thread-local destructor would keep the driver library from being unloaded.
template <KvError::Kind kind>
KvError& sharedRecord() noexcept {
  alignas(KvError) thread_local std::byte storage[sizeof(KvError)];
  // Handing out the record again overwrites the one before, so a reference to it is good only
  // until the next request for the same kind on this thread.
  return *new (storage) KvError(kind);
}

KvError& nullRecord() noexcept {
  return currentList ? currentList->nullError() : sharedRecord<KvError::Kind::kNull>();
}

// Runs an action that may allocate. If memory runs out, the list is marked and the caller gets the
// null record, so that a chain of calls on the result still works. An action may throw nothing but
// std::bad_alloc, since any other exception would end the program here.
template <class Action>
KvError& surviveOutOfMemory(Action action) noexcept {
  try {
    return action();
  } catch (const std::bad_alloc&) {
    kvOutOfMemory();
    return nullRecord();
  }
}

// While an out-of-memory condition is pending, added text goes to the null record and not to the
// ordinary record before it, which it does not concern.
KvError& lastOrNullRecord() noexcept {
  KvError* last = kvLastError();
  return last && !last->isOutOfMemory() ? *last : nullRecord();
}

}  // namespace

KvError::KvError(MessageId id, std::u16string_view text, Severity severity, SqlState state,
                 int64_t nativeCode)
    : nativeCode(nativeCode), messageId(id), state(state), severity(severity), message_(text) {}

KvError::KvError(Kind kind) noexcept
    : messageId(kind == Kind::kOutOfMemory ? message::kOutOfMemory : 0), kind_(kind) {}

std::u16string_view KvError::getText() const {
  // The text is a constant because this record has to work without allocating; its own message
  // stays empty.
  return isOutOfMemory() ? u"Out Of Memory" : std::u16string_view(message_.text());
}

std::string KvError::getTextA() const { return platform::toUtf8(getText()); }

// The methods that add text all pass through here. Shared records ignore the change, which keeps
// them free of allocated memory. When memory runs out, the record stays in its list but the null
// record is returned, so the rest of a chained call has no effect on it.
template <class Change>
KvError& KvError::change(Change change) noexcept {
  if (kind_ != Kind::kOrdinary) return *this;
  return surviveOutOfMemory([&]() -> KvError& {
    change();
    return *this;
  });
}

KvError& KvError::addParam(std::u16string_view text) noexcept {
  return change([&] { message_.addParam(text); });
}

KvError& KvError::addParam(std::string_view text) noexcept {
  return change([&] { message_.addParam(platform::toUtf16(text)); });
}

KvError& KvError::addNumber(__int128 number) noexcept {
  return change([&] { message_.addParam(number); });
}

KvError& KvError::appendText(std::u16string_view text) noexcept {
  return change([&] { message_.appendLiteral(text); });
}

KvError& KvError::appendText(std::string_view text) noexcept {
  return change([&] { message_.appendLiteral(platform::toUtf16(text)); });
}

KvError& KvError::appendMessage(MessageId id, bool restart) noexcept {
  return change([&] {
    // The wording comes from the thread's current list, which need not be the one that holds this
    // record.
    message_.appendMessage(currentList ? currentList->messageText(id) : kvLookupMessage(id));
    if (restart) message_.restartParameters();
  });
}

KvError& KvErrorList::outOfMemoryError() noexcept {
  return sharedRecord<KvError::Kind::kOutOfMemory>();
}

KvError& KvErrorList::nullError() noexcept { return sharedRecord<KvError::Kind::kNull>(); }

std::unique_ptr<KvError> KvErrorList::newError(MessageId id, std::u16string_view text,
                                               Severity severity, SqlState state,
                                               int64_t nativeCode) {
  return std::make_unique<KvError>(id, text, severity, state, nativeCode);
}

// Unless `keepAll` is set, the first error closes the list: a later record, warning or error, is
// destroyed here, and the poster's further calls go to the null record. Records are allocated one
// by one, so the returned reference stays good while the list grows.
KvError& KvErrorList::commit(std::unique_ptr<KvError> record) {
  if (!keepAll && hasError()) return nullError();
  return *records_.emplace_back(std::move(record));
}

bool KvErrorList::hasError() const {
  // An error, where there is one, is usually the last record.
  return std::any_of(records_.rbegin(), records_.rend(),
                     [](const auto& record) { return !record->isWarning(); });
}

KvErrorList::Status KvErrorList::status() const {
  if (empty()) return Status::kEmpty;
  if (!hasError()) return Status::kWarnings;
  return std::any_of(begin(), end(), [](const auto& record) { return record->isWarning(); })
             ? Status::kErrorsAndWarnings
             : Status::kErrors;
}

// The out-of-memory condition is a flag and not a stored record, yet it counts as the newest
// entry. pop() keeps to the same order: it clears the flag first and removes a record only if the
// flag was not set.
KvError* KvErrorList::last() {
  if (outOfMemoryPending) return &outOfMemoryError();
  return empty() ? nullptr : records_.back().get();
}

void KvErrorList::pop() {
  if (!std::exchange(outOfMemoryPending, false) && !empty()) records_.pop_back();
}

void KvErrorList::truncate(size_t count) {
  if (count < size()) records_.resize(count);
}

// Moves out the records from `first` on, in order. Truncating afterwards removes the null pointers
// that the moves leave behind; the other methods dereference every slot.
std::vector<std::unique_ptr<KvError>> KvErrorList::take(size_t first) {
  std::vector<std::unique_ptr<KvError>> taken;
  for (size_t i = first; i < size(); ++i) taken.push_back(std::move(records_[i]));
  truncate(first);
  return taken;
}

// Adds the records without the check in commit(), so errors can follow an error even when
// `keepAll` is off.
void KvErrorList::append(std::vector<std::unique_ptr<KvError>> records) {
  std::ranges::move(records, std::back_inserter(records_));
}

// The records from `index` on move back by one place: with index 1, a b c d becomes a d b c. The
// test also covers an empty list, which has no last record.
void KvErrorList::moveLastTo(size_t index) {
  if (index < size()) std::rotate(records_.begin() + index, records_.end() - 1, records_.end());
}

void KvErrorList::demoteFrom(size_t index) {
  // The record at `index` keeps its severity; only those after it become warnings. Returning early
  // also keeps the increment below from wrapping to 0 for the largest index.
  if (index >= size()) return;
  while (++index < size()) records_[index]->severity = Severity::kWarning;
}

void KvErrorList::sort() {
  // Stable, so that records that compare as equal stay in the order in which they were posted.
  std::stable_sort(records_.begin(), records_.end(),
                   [](const auto& a, const auto& b) { return a->compare(*b) < 0; });
}

KvErrorList* kvThreadErrorList() noexcept { return currentList; }

void* kvThreadErrorOwner() noexcept { return currentList ? currentList->owner() : nullptr; }

KvErrorList* kvPushErrorList(KvErrorList& list) noexcept {
  return std::exchange(currentList, &list);
}

void kvPopErrorList(KvErrorList* previous) noexcept { currentList = previous; }

KvError& kvPost(Severity severity, SqlState state, MessageId id) noexcept {
  if (!currentList) return nullRecord();
  return surviveOutOfMemory([&]() -> KvError& {
    // An id of 0 takes the default wording of the state, but the record itself keeps 0 as its id.
    const std::u16string text = currentList->messageText(id ? id : kvDefaultMessage(state));
    return currentList->commit(currentList->newError(id, text, severity, state, 0));
  });
}

KvError& kvPostText(Severity severity, SqlState state, int64_t nativeCode,
                    std::u16string_view text) noexcept {
  if (!currentList) return nullRecord();
  return surviveOutOfMemory([&]() -> KvError& {
    // The text is added as a literal after the commit, not passed as the message's wording. If the
    // list refuses the record, it goes to the null record and is ignored.
    return currentList->commit(currentList->newError(0, {}, severity, state, nativeCode))
        .appendText(text);
  });
}

KvError* kvLastError() noexcept { return currentList ? currentList->last() : nullptr; }

// Also 0 when the last record was posted without an id.
MessageId kvLastErrorId() noexcept { return kvLastError() ? kvLastError()->messageId : 0; }

void kvDiscardLastError() noexcept {
  if (currentList) currentList->pop();
}

KvError& kvContinueError(MessageId id) noexcept { return lastOrNullRecord().appendMessage(id); }

KvError& kvAppendErrorMessage(MessageId id, size_t index) noexcept {
  KvError* record = currentList ? currentList->at(index) : nullptr;
  return record ? record->appendMessage(id, /*restart=*/false) : nullRecord();
}

KvError& kvLastErrorAppend(std::u16string_view text) noexcept {
  return lastOrNullRecord().appendText(text);
}

KvError& kvLastErrorAppend(std::string_view text) noexcept {
  return lastOrNullRecord().appendText(text);
}

// Sets a flag instead of adding a record, as there may be no memory for one. A list that keeps a
// single error first gives up its last entry: a warning and an error become the warning and the
// pending condition.
void kvOutOfMemory() noexcept {
  if (!currentList) return;
  if (!currentList->keepAll && currentList->hasError()) currentList->pop();
  currentList->outOfMemoryPending = true;
}

}  // namespace odbc
