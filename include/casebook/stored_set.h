// A variable set or multiple-response set as a dictionary stores it. Its members are identities, so
// renaming or moving a variable doesn't break it. Callers mostly use VariableSet, which has names.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "casebook/identity.h"

#pragma GCC visibility push(default)

class VariableSetImpl {
 public:
  enum VariableSetType : int { kVariableSet = 0, kCategorySet = 1, kDichotomySet = 2 };

  [[nodiscard]] const std::vector<LocallyUniqueID>& Variables() const { return variables_; }
  void Variables(std::vector<LocallyUniqueID> variables) { variables_ = std::move(variables); }
  [[nodiscard]] unsigned Size() const { return static_cast<unsigned>(variables_.size()); }
  [[nodiscard]] const std::string& Name() const { return name_; }
  void Name(std::string name) { name_ = std::move(name); }
  [[nodiscard]] const std::string& Label() const { return label_; }
  void Label(std::string label) { label_ = std::move(label); }
  // The counted value of a dichotomy set.
  [[nodiscard]] const std::string& Value() const { return value_; }
  void Value(std::string value) { value_ = std::move(value); }
  [[nodiscard]] VariableSetType Type() const { return type_; }
  void Type(VariableSetType type) { type_ = type; }
  [[nodiscard]] bool UseCategoryLabels() const { return useCategoryLabels_; }
  void UseCategoryLabels(bool use) { useCategoryLabels_ = use; }
  [[nodiscard]] bool LabelFromVariable() const { return labelFromVariable_; }
  void LabelFromVariable(bool from) { labelFromVariable_ = from; }

  [[nodiscard]] bool operator==(const VariableSetImpl&) const = default;

 private:
  std::vector<LocallyUniqueID> variables_;
  std::string name_;
  std::string label_;
  std::string value_;
  VariableSetType type_ = kVariableSet;
  bool useCategoryLabels_ = false;
  bool labelFromVariable_ = false;
};

// The position of the first set with this name, whatever its letter case, or -1.
[[nodiscard]] int FindVarSet(const std::string& name, const std::vector<VariableSetImpl>& sets);

#pragma GCC visibility pop
