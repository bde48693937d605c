// What a correlated subquery has answered, by the values that it reads of the outer row. Many rows
// often share these. With
//
//   SELECT name FROM emp e WHERE pay = (SELECT MAX(pay) FROM emp x WHERE x.dept = e.dept)
//
// one run serves a whole department.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/cache/record.h"
#include "engine/tree/nodes.h"

namespace engine {

// The values on the right of IN, ALL, SOME or ANY.
struct Candidates {
  std::span<Value> values;  // without the NULLs
  bool hasNull = false;
  bool sorted = false;
};

class RememberedAnswers {
 public:
  // One member counts, as the subquery is used.
  struct Answer {
    bool isKnown = false;
    bool exists = false;
    Value value;
    Candidates candidates;
  };

  // It holds about `mostBytes`, and begins anew when these are used up.
  RememberedAnswers(SqlStmtNode& query, size_t mostBytes);

  // The answer for an outer row whose columns `read` gives. Whoever gets one that isn't known fills
  // it in, with values in memory(). It is null if the answer can't be remembered, or if too few
  // rows share theirs. Valid until the next call.
  Answer* find(const std::function<Value(const SqlColNode&)>& read);
  Arena& memory() { return memory_; }

 private:
  const size_t mostBytes_;
  bool isUseful_;
  std::vector<const SqlColNode*> outerColumns_;
  std::unordered_map<std::string, Answer> answers_;
  size_t found_ = 0, missed_ = 0;
  FieldWriter writer_;
  ByteBuffer key_;
  Arena memory_;
};

}  // namespace engine
