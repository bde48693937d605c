// The members of a UNION, one after the other, as far as their rows are taken.
//
// Duplicates go from all members up to the last one that is joined without ALL. In a UNION ALL b
// UNION c UNION ALL d, the rows of a, b and c pass through DISTINCT, and those of d are added as
// they are.
#pragma once

#include "engine/exec/post_processing.h"
#include "engine/exec/select.h"

namespace engine {

// Takes the rows of a UNION's member, and passes them on as rows of the first member. It is full
// with them, and as soon as `pace` is.
class UnionSink final : public BatchSink {
 public:
  UnionSink(const SqlResultTable& result, size_t wantedRows, RowSink& next, const BatchSink& pace)
      : result_(result), wantedRows_(wantedRows), next_(next), pace_(pace), row_(result) {}

  void add(const SqlRow& row) override;
  bool full() const override { return hasAllWanted() || pace_.full(); }
  bool hasAllWanted() const { return wantedRows_ == 0; }

 private:
  const SqlResultTable& result_;
  size_t wantedRows_;
  RowSink& next_;
  const BatchSink& pace_;
  ScratchRow row_;
  Arena memory_;
};

class UnionReader {
 public:
  using Members = std::span<const std::unique_ptr<Select>>;

  // The rows go to `result`, until `pace` is full.
  UnionReader(Members members, const SqlResultTable& table, MemoryLimit limit, RowSink& result,
              const BatchSink& pace);

  // Whether more may follow.
  bool produce();

 private:
  void beginMember();
  void readMember();
  void passOn();

  const Members members_;
  const SqlResultTable& table_;
  RowSink& result_;
  const BatchSink& pace_;
  size_t distinctMembers_, begun_ = 0;
  std::unique_ptr<RowStage> distinct_;

  // Of the member that was begun last.
  std::optional<UnionSink> sink_;
  std::optional<PostProcessing> steps_;
  bool more_ = false;

  std::unique_ptr<RowStage> finished_;  // a last step that still has rows
  RowSink* finishedFor_ = nullptr;
};

}  // namespace engine
