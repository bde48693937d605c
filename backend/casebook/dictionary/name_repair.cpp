// New names for the variables whose own, from a file or a conversion, cannot be used.
#include <string>
#include <string_view>
#include <unordered_set>

#include "backend/casebook/dictionary/name_rules.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/variable_names.h"

namespace casebook {

bool isUsableName(std::string_view name) {
  return !name.empty() && name.size() <= kMaxNameBytes && hasOnlyNameCharacters(name) &&
         name.find_first_of("#$_.") != 0;
}

bool repairVariableNames(DORV_DataSource& source) {
  std::unordered_set<std::string_view> taken;  // Of variables that keep their names.
  taken.reserve(source.ColumnCount());
  std::vector<DORV_Variable*> unusable;
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index) {
    DORV_Variable& variable = source.GetVariable(index);
    if (!isUsableName(variable.GetName()) || !taken.insert(variable.GetUpperCaseName()).second)
      unusable.push_back(&variable);
  }
  int number = 0;
  for (DORV_Variable* variable : unusable) {
    do ++number;
    while (taken.contains("V" + std::to_string(number)));
    variable->SetName(("v" + std::to_string(number)).c_str());
  }
  return !unusable.empty();
}

}  // namespace casebook
