// A request list collects the requests of one exchange, so that many travel in one round trip.
// There is one kind for each of the four verbs. A list is a plain value: declare one, hand its
// address to the builders, execute it, and clear it or let it go. A builder that gets no list runs
// its request at once.
//
// What a builder is given for an answer must live until the list has been executed. Answers are
// delivered only when the whole list has succeeded; the records keep their result codes until the
// list is cleared, and a list may be executed again, also on another handle.
//
// Here and in the rest of the client, lack of memory is std::bad_alloc and all else a result code.
// Handles share nothing, so each thread may use its own.
#pragma once

#include <functional>

#include "admin/client/errors.h"

namespace admin {

template <typename Record>
class RequestList {
 public:
  using Delivery = std::function<void(Record&)>;
  static constexpr size_t kMostRecords = INT16_MAX;

  BRADMCLT_Result add(Record record, Delivery delivery = {}) {
    if (records_.size() == kMostRecords) return BRADMCLT_Result::InvalidArgument;
    records_.push_back(std::move(record));
    deliveries_.push_back(std::move(delivery));
    return BRADMCLT_Result::Success;
  }
  void clear() { *this = {}; }
  bool empty() const { return records_.empty(); }
  std::span<const Record> records() const { return records_; }

  // For the executors: `carryOut` gets the records and gives the result.
  template <typename CarryOut>
  BRADMCLT_Result run(CarryOut carryOut) {
    if (empty()) return BRADMCLT_Result::Success;
    for (Record& record : records_) record.resultCode = 0;
    const BRADMCLT_Result result = carryOut(std::span(records_));
    for (size_t i = 0; result == BRADMCLT_Result::Success && i < records_.size(); ++i)
      if (deliveries_[i]) deliveries_[i](records_[i]);
    return result;
  }

 private:
  std::vector<Record> records_;
  std::vector<Delivery> deliveries_;
};

// The body of every builder.
template <typename Handle, typename Record>
BRADMCLT_Result queueOrRun(Handle& handle, RequestList<Record>* list,
                           BRADMCLT_Result (*execute)(Handle&, RequestList<Record>&), Record record,
                           typename RequestList<Record>::Delivery delivery = {}) {
  RequestList<Record> single;
  const BRADMCLT_Result result =
      (list ? *list : single).add(std::move(record), std::move(delivery));
  return list ? result : execute(handle, single);
}

// Sends records with `verb`. The result is the code of the first record that failed, else
// `verbFailed` if the verb did or the reply left a record out. `isAnswer` tells the codes that are
// no failure.
template <typename Record, typename Verb>
BRADMCLT_Result sendRecords(std::span<Record> records, BRADMCLT_Result verbFailed, Verb verb,
                            bool (*isAnswer)(const Record&) = nullptr) {
  constexpr int32_t kUnanswered = INT32_MIN;
  for (Record& record : records) record.resultCode = kUnanswered;
  BRADMCLT_Result result = succeeded(verb()) ? BRADMCLT_Result::Success : verbFailed;
  for (auto record = records.rbegin(); record != records.rend(); ++record) {
    if (record->resultCode == kUnanswered) {
      record->resultCode = 0;
      result = verbFailed;
    } else if (record->resultCode != 0 && !(isAnswer && isAnswer(*record))) {
      result = BRADMCLT_Result{record->resultCode};
    }
  }
  return result;
}

}  // namespace admin
