// The words and signs by which rebuilt SQL, dumps and result names spell the codes of a tree.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

struct Spelling {
  uint32_t bit;
  const char* word;
};

inline constexpr Spelling kSetFunctionWords[] = {{kSetCountAll, "COUNT"}, {kSetCount, "COUNT"},
                                                 {kSetAvg, "AVG"},        {kSetMax, "MAX"},
                                                 {kSetMin, "MIN"},        {kSetSum, "SUM"}};
inline constexpr Spelling kQuantifierWords[] = {
    {kOpAll, " ALL "}, {kOpSome, " SOME "}, {kOpAny, " ANY "}};

inline char operatorSign(SqlExpType arithmetic) {
  return "+-*/"[static_cast<int>(arithmetic) - static_cast<int>(SqlExpType::kAdd)];
}

inline const char* joinWords(SqlJoinType type) {
  constexpr const char* kWords[] = {"INNER JOIN ", "LEFT OUTER JOIN ", "RIGHT OUTER JOIN ",
                                    "FULL OUTER JOIN ", ""};
  return kWords[static_cast<int>(type) - static_cast<int>(SqlJoinType::kInner)];
}

}  // namespace engine
