// The values of an uncorrelated IN, ALL, SOME or ANY that have outgrown memory, in an index on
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

  const XoType type_;
  const unsigned flags_;
  KeyEncoder keys_;
  RecordIndex index_;
  Arena ofLeast_, ofGreatest_;
};

}  // namespace engine
