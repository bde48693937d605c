// Row blocks. A statement has two variables, one for the current row of its result and one for its
// parameters; each has a field for every column or parameter that the client cares about.
#pragma once

#include <vector>

#include "svclayer/protocol/protocol.h"
#include "svclayer/service/value.h"

namespace svclayer {

struct BREMRECFLD {
  bool isInput() const {
    return kind == protocol::VariableKind::Input || kind == protocol::VariableKind::InputOutput;
  }
  bool isOutput() const {
    return kind == protocol::VariableKind::Output || kind == protocol::VariableKind::InputOutput;
  }
  // "column 3" or "parameter 1", for messages.
  std::string name() const;

  // The number of the column or parameter, from 1.
  int32_t position = 0;
  protocol::VariableKind kind = protocol::VariableKind::Column;
  protocol::ValueType wireType = protocol::ValueType::Text;
  // The SQL type of a parameter; 0 for a column that is not a keyset's.
  int16_t serviceType = 0;
  // The most characters of a text, or bytes of a binary value, that the client takes. Nothing is
  // reserved for it.
  int32_t size = 0;
  // False for a long value that travels only in pieces.
  bool isDefined = false;

  // Set by the bridge.
  int16_t engineType = 0;
  bool travelsAsUtf8 = false;

  Value value = {};
  // Of a parameter: its pieces have arrived since the last execution, and this many bytes are
  // still to come.
  bool cameInPieces = false;
  size_t bytesToCome = 0;
};

class BREMVAR {
 public:
  // The newest field at the position, or null. Valid until a field is added.
  BREMRECFLD* find(int32_t position);
  // Appends a field. A defined one takes the place, and the value, of an undefined one at its
  // position.
  BREMRECFLD& add(BREMRECFLD field);

  // The defined fields are in the order in which their values travel.
  std::vector<BREMRECFLD> fields;
};

}  // namespace svclayer
