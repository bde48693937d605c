// The values of an uncorrelated IN, ALL, SOME or ANY whose rows have outgrown memory. Integers and
// floating-point numbers take eight bytes each, so these may still fit; others are in an index on
// disk.
#pragma once

#include "engine/eval/evaluator.h"
#include "engine/exec/record_index.h"
#include "engine/exec/row_buffer.h"

namespace engine {

class IndexedValues final : public StoredValues {
 public:
  // The first column of `rows`, in the type of the comparison.
  IndexedValues(DamStmt& statement, RowBuffer& rows, XoType type, unsigned flags);

  bool contains(const Value& value) override;

 private:
  void extend(const Value& value);
  std::string_view keyOf(const Value& value);

  const XoType type_;
  const unsigned flags_;
  KeyEncoder keys_;
  bool areWords_;
  LargeVector<uint64_t> words_;  // sorted
  RecordIndex index_;
  Arena ofLeast_, ofGreatest_;
};

}  // namespace engine
