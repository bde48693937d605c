// Finds and adds the fields of a variable.
#include "svclayer/service/variable.h"

namespace svclayer {

std::string BREMRECFLD::name() const {
  return (kind == protocol::VariableKind::Column ? "column " : "parameter ") +
         std::to_string(position);
}

BREMRECFLD* BREMVAR::find(int32_t position) {
  for (auto field = fields.rbegin(); field != fields.rend(); ++field)
    if (field->position == position) return &*field;
  return nullptr;
}

BREMRECFLD& BREMVAR::add(BREMRECFLD field) {
  // A long value is sent ahead of its parameter's definition, and has been waiting in a field of
  // its own.
  if (BREMRECFLD* old = find(field.position); old && !old->isDefined) {
    field.value = std::move(old->value);
    field.cameInPieces = old->cameInPieces;
    field.bytesToCome = old->bytesToCome;
    fields.erase(fields.begin() + (old - fields.data()));
  }
  return fields.emplace_back(std::move(field));
}

}  // namespace svclayer
