// The variables of a cursor and the blocks in which their values travel. In a block each value is
// its compact indicator and, unless that is negative, the value in the stream form of its type.
#pragma once

#include "odbc/client/middleware/client.h"

namespace odbc::middleware {

class CCWorkArea;

struct CCVariable {
  // As the caller gave it, but with `elementSize` settled and without the borrowed texts.
  CCVariableDescription shape;
  std::string name;
  TransliterationHandle* transliterator = nullptr;  // of a text
  bool travelsWide = false;
  bool isNew = true;  // the service has not acknowledged it yet

  // For the arrays that a column's caller did not give.
  std::vector<char> ownValues;
  std::vector<uint32_t> ownLengths;
  std::vector<int32_t> ownIndicators;
};
using Variables = std::vector<CCVariable>;

// The size in memory of the types that have one, else 0.
uint32_t CCU_FixedTypeSize(ValueType type);
// Fails unless the type is valid and can have that length.
void checkType(CCWorkArea& work, ValueType type, int64_t length);

// One value without its indicator. Text is written through the stream's transliterator, and read as
// it lies.
void CCLDX_PutValue(STRM_Stream& stream, ValueType type, const void* value, uint32_t length);
void CCLDX_GetValue(STRM_Stream& stream, ValueType type, CCValueView& value);

// The body of ExtendedDefine behind the cursor's number: the variables that are new.
void CL_PutVariableDefs(STRM_Stream& stream, const Variables& parameters, const Variables& columns);
void CL_PutParamRow(CCWorkArea& work, STRM_Stream& stream, const Variables& parameters, size_t row);
void CL_GetOutputParams(CCWorkArea& work, STRM_Stream& stream, Variables& parameters);
// A row that is refused for one of its values is still read to its end.
void CL_GetFetchedRow(CCWorkArea& work, STRM_Stream& stream, Variables& columns, size_t row);

}  // namespace odbc::middleware
