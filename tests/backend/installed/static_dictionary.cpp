// A dictionary works before main and after it, in the constructor and destructor of a static
// object.
#include <casebook/casebook.h>

#include <cstdlib>
#include <string>

namespace {

void useDictionary(const std::string& label) {
  DataFreeDataSource source;
  const DORV_FortranDictionary noCells(source);
  DORV_Variable& variable = source.MakeVariable(0);
  variable.SetName(source.GoodVarName("1st").c_str());
  variable.SetLabel(label.c_str());
  const DORV_VLMapID table = DORV_VLMapRegistry::Add(DORV_ValueLabelMap(0));
  if (source.FindVarIndex("@1ST") != 0 || variable.GetLabel() != label ||
      noCells.GetVariable(1).GetType() != -1 || !DORV_VLMapRegistry::GetMap(table).IsValid())
    std::_Exit(EXIT_FAILURE);
}

// Made first, so it ends after all that the library makes on first use.
const struct Last {
  ~Last() { useDictionary("after"); }
} last;

const struct First {
  First() { useDictionary("before"); }
} first;

}  // namespace

int main() {}
