// Named groups of variables. A variable set is only a list. A multiple-response set, whose name
// begins with "$", gathers the answers to one question: as categories, or as dichotomies that count
// one value. Data files hold a set as one line, in which a label or value follows its length:
//
//     fruit= apple pear                  a variable set
//     $colour=C 6 Colour red blue        a category set
//     $buy=D1 1 6 Bought milk eggs       a dichotomy set that counts "1"
//     $buy=E 11 1 1 0  milk eggs         an enhanced one, with both flags and hence no label
//
// Nothing here throws on bad data. It is reported on standard error, and the work goes on.
#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "casebook/data_source.h"
#include "casebook/stored_set.h"
#include "casebook/variable_names.h"

#pragma GCC visibility push(default)

class VariableSet {
 public:
  using VariableSetType = VariableSetImpl::VariableSetType;
  using enum VariableSetImpl::VariableSetType;

  enum ChangeCase : int { kLowerCase = 0, kUpperCase = 1, kAsStored = 2 };

  // The results of Validate.
  enum Fault : int {
    kWellFormed = 0,
    kNameTooLong = 50000,
    kNoVariables = 50003,
    kBadName = 50004,
  };

  VariableSet() noexcept;
  VariableSet(const std::string& name, VariableSetType type);
  // Parses the text up to its first line end.
  explicit VariableSet(std::string_view line);
  VariableSet(const VariableSet& other);
  VariableSet(VariableSet&& other) noexcept;
  VariableSet& operator=(const VariableSet& other);
  VariableSet& operator=(VariableSet&& other) noexcept;
  ~VariableSet();

  [[nodiscard]] VariableSetType GetType() const { return set_.Type(); }
  void SetType(VariableSetType type) { set_.Type(type); }
  [[nodiscard]] std::string GetName(ChangeCase letterCase = kAsStored) const;
  void SetName(const std::string& name) { set_.Name(name); }
  [[nodiscard]] std::string GetLabel() const { return set_.Label(); }
  // The label to show. With LabelSetByVariable it is that of the first member that has one, or else
  // the first member's name.
  [[nodiscard]] std::string GetLabel(const DORV_DataSource& source) const;
  void SetLabel(const std::string& label) { set_.Label(label); }
  // The counted value of a dichotomy set.
  [[nodiscard]] std::string GetValue() const { return set_.Value(); }
  void SetValue(const std::string& value) { set_.Value(value); }

  [[nodiscard]] std::vector<std::string> GetVariableNames(ChangeCase letterCase = kAsStored) const;
  // Ignores an empty name, and one that the set has already in any letter case.
  void AddVariableName(const std::string& name);

  // The first flag: categories are labelled by the variables' value labels.
  void UseVariableCategoryLabels(bool use) { set_.UseCategoryLabels(use); }
  [[nodiscard]] bool qUseVariableCategoryLabels() const { return set_.UseCategoryLabels(); }
  // The second flag: the set takes its label from its variables.
  void LabelSetByVariable(bool byVariable) { set_.LabelFromVariable(byVariable); }
  [[nodiscard]] bool qLabelSetByVariable() const { return set_.LabelFromVariable(); }
  // A dichotomy set with the first flag. Only these keep their flags in a data file.
  [[nodiscard]] bool qIsEnhancedDichotomy() const;
  // "0", "1", "01" or "11".
  [[nodiscard]] std::string GetFlags() const;
  void SetFlags(const std::string& flags);

  // Returns a Fault.
  [[nodiscard]] int Validate() const;
  // The set's line with its line feed. A line end in the label or value is written as a blank.
  [[nodiscard]] std::string ToExtension() const;

  // Letter case counts in the label and the value, not in names.
  [[nodiscard]] bool operator==(const VariableSet& other) const;

 private:
  friend void ConvertToImpl(const VariableSet&, const DORV_DataSource&, VariableSetImpl&,
                            const VariableNameIndex*);
  friend void ConvertToVarSet(const VariableSetImpl&, const DORV_DataSource&, VariableSet&,
                              const std::map<LocallyUniqueID, int>&);
  struct __attribute__((visibility("hidden"))) Members;

  [[nodiscard]] std::span<const std::string> names() const;
  void appendName(std::string name);
  void parse(std::string_view line);

  VariableSetImpl set_;           // All but the members.
  RefCountPtr<Members> members_;  // Shared among copies until one changes; null at first.
};

// The two families that a dictionary keeps apart.
enum VarSetsType : int { kVariableSets = 0, kMultipleResponseSets = 1 };

// Between names and identities. Members that `source` doesn't have are left out. `index` and
// `positions` only say where to look first.
void ConvertToImpl(const VariableSet& set, const DORV_DataSource& source, VariableSetImpl& out,
                   const VariableNameIndex* index = nullptr);
void ConvertToVarSet(const VariableSetImpl& impl, const DORV_DataSource& source, VariableSet& out,
                     const std::map<LocallyUniqueID, int>& positions = {});

// The source's sets of one family, with the names that their members have now.
[[nodiscard]] std::vector<VariableSet> VariableSets(const DORV_DataSource& source,
                                                    VarSetsType kind);
// Replaces them. Sets of the other family are dropped, and so are those without a known member.
void SaveVariableSets(const std::vector<VariableSet>& sets, DORV_DataSource& source,
                      VarSetsType kind);

// Appends to `text` the lines of those sets that belong in a data file's record of this kind.
void MakeExtension(const std::vector<VariableSet>& sets, std::string& text,
                   DORV_DataSource::ExtensionType kind);
// Appends the sets of such a record to `sets`. A name that the record repeats replaces its set.
void ParseExtension(const char* content, unsigned length, int kind, std::vector<VariableSet>& sets);

#pragma GCC visibility pop
