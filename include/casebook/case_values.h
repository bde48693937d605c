// One variable's value. DORV_DataCell and CaseValue point at it inside a case, and are valid while
// the area and the dictionary's list of variables stay; ObsValue holds a copy of its own. Texts are
// stored up to a NUL, cut at a whole character, and padded with blanks.
#pragma once

#include <concepts>
#include <string>

#include "casebook/case_iterator.h"

#pragma GCC visibility push(default)

class DORV_DataCell {
 public:
  DORV_DataCell(const DORV_DataSource& source, int variable, DORV_InputCaseIterator& iterator);
  DORV_DataCell(const DORV_DataSource& source, int variable, OBS* area);

  // Each stores a value and returns the place where it now lies.
  double& operator=(double value);
  double& operator=(std::integral auto value) { return *this = static_cast<double>(value); }
  // `cells` is the first of as many as the variable has.
  OBS& operator=(const OBS& cells);
  char* operator=(const char* text);
  char* SetTo(const char* data, unsigned length);

  operator OBS&() const { return *cell_; }
  [[nodiscard]] bool IsMissing() const { return variable_->IsMissing(cell_); }
  // The value's bytes: a string's width, or 8.
  [[nodiscard]] unsigned Size() const { return type_ == 0 ? sizeof(OBS) : type_; }
  [[nodiscard]] unsigned Type() const { return type_; }
  [[nodiscard]] const DORV_Variable& Variable() const { return *variable_; }

 private:
  const DORV_DataSource* source_;
  const DORV_Variable* variable_;
  OBS* cell_;
  int type_;
};

// Follows an iterator from case to case.
class CaseValue {
 public:
  CaseValue(DORV_InputCaseIterator& iterator, unsigned variable);
  // Not bound yet: only Type and VarIndex may be called before SetIterator.
  explicit CaseValue(unsigned variable) : index_(variable) {}
  void SetIterator(DORV_InputCaseIterator& iterator);

  [[nodiscard]] short Type() const { return _type; }
  [[nodiscard]] OBS& Value() const;
  [[nodiscard]] unsigned VarIndex() const { return index_; }
  [[nodiscard]] const DORV_Variable& Variable() const;

  // System-missing, or with `userMissing` also missing by the variable's rule.
  [[nodiscard]] bool IsMissing(bool userMissing = true) const;
  // System-missing, or a string of blanks.
  [[nodiscard]] bool IsNull() const;

  // A negative zero is stored as a positive one. `cells` is the first of the variable's many.
  void SetValue(const OBS& cells);
  void SetValue(double value);
  void SetValue(std::integral auto value) { SetValue(static_cast<double>(value)); }
  void SetValue(const char* text);

 private:
  OBS* _pValue = nullptr;
  const DORV_Variable* variable_ = nullptr;
  unsigned index_;
  short _type = 0;
  const DORV_DataSource* source_ = nullptr;
};

// A value keeps its width through every assignment. Numbers and strings don't mix.
class ObsValue {
 public:
  explicit ObsValue(double value);
  // A value of `type` from cells of `sourceType`; -1 means the same type. Without cells it is
  // system-missing or blank.
  explicit ObsValue(int type, const OBS* source = nullptr, int sourceType = -1);
  ObsValue(const ObsValue&) = default;
  ObsValue(ObsValue&&) noexcept = default;
  ~ObsValue() = default;

  // Each returns the value that it was given.
  const double& operator=(const double& value);
  const ObsValue& operator=(const ObsValue& rhs);
  const ObsValue& operator=(ObsValue&& rhs) noexcept;
  const std::string& operator=(const std::string& text);
  const char* operator=(const char* text);
  // Takes NCells() cells.
  const OBS* operator=(const OBS* cells);

  // Bit for bit.
  [[nodiscard]] bool operator==(const ObsValue& rhs) const;
  [[nodiscard]] bool operator==(const OBS* cells) const;
  // These need equal widths. Strings are ordered by the locale's collation.
  [[nodiscard]] bool operator<(const ObsValue& rhs) const { return Compare(rhs) < 0; }
  [[nodiscard]] int Compare(const ObsValue& rhs) const;
  // Some order of the bytes, for where any will do.
  [[nodiscard]] int FastCompare(const ObsValue& rhs) const;

  // Type() bytes without a terminator, valid as long as this value.
  [[nodiscard]] const char* Char() const { return reinterpret_cast<const char*>(Obs()); }
  [[nodiscard]] double Double() const;
  [[nodiscard]] const OBS* Obs() const { return cells_.data(); }
  [[nodiscard]] std::string String() const;
  [[nodiscard]] int NCells() const { return static_cast<int>(cells_.size()); }
  [[nodiscard]] int Type() const { return _type; }
  // The cells stay as they are.
  void SetType(int type) { _type = static_cast<short>(type); }

 private:
  [[nodiscard]] int textBytes() const;
  void storeText(const char* text, std::size_t length);

  CellArray cells_;
  short _type;
};

#pragma GCC visibility pop
