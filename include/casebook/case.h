// One case: an area of cells, together with the data source that says where each variable lies.
// Texts are stored by one rule: up to a NUL, cut at a whole character, and padded with blanks.
#pragma once

#include <concepts>
#include <memory>
#include <vector>

#include "casebook/data_source.h"

#pragma GCC visibility push(default)

class ErrorMonitor;
class IndependentDataStore;

namespace casebook {
struct CasePlaces;
}

// Pointers and references into the area are valid as long as the area is.
class DORV_Case {
 public:
  // Uses the caller's area, which must outlive the case. With null the case has an area of its own,
  // all system-missing and blank. Either has the source's present size. Variables that come later
  // have no place in it, and using them gives error 1209; one that was widened since ends the
  // process.
  explicit DORV_Case(const DORV_DataSource& source, OBS* area = nullptr);
  // An area of the case's own is copied, a borrowed one is shared.
  DORV_Case(const DORV_Case&) = default;
  DORV_Case(DORV_Case&&) noexcept = default;
  DORV_Case& operator=(const DORV_Case&) = default;
  DORV_Case& operator=(DORV_Case&&) noexcept = default;
  virtual ~DORV_Case();

  // A variable's first cell. The number of variables gives the end of the area.
  [[nodiscard]] OBS* GetObsPointer(int variable) const;
  [[nodiscard]] const double& GetNumericValue(int variable) const;
  // As many bytes as the variable is wide, without a terminator.
  [[nodiscard]] const char* GetStringValue(int variable) const;

  // For numeric variables; a string gives error 1209. The other two are for strings, and end the
  // process for a number. Their text is in the source's encoding: if that isn't the active one, a
  // text that plainly is in another gives 1209, too.
  void SetColumnValue(int variable, double value);
  void SetColumnValue(int variable, std::integral auto value) {
    SetColumnValue(variable, static_cast<double>(value));
  }
  void SetColumnValue(int variable, const char* text);
  void SetColumnValue(int variable, const char* text, int length);
  // Makes the variables `first` to `last`, or all, system-missing or blank.
  void InitCase(int first, int last);
  void InitCase();

  // An iterator of `other` that reads into this area, for the caller to delete. Null for null.
  // Where the cases of `other` end, the area stays as it was.
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(const DORV_DataSource* other) const;

  [[nodiscard]] const DORV_DataSource& GetDataSource() const { return *source_; }
  // The case only keeps these two, for its iterator.
  [[nodiscard]] DORV_InputCaseIterator* GetParent() const { return parent_; }
  void SetParent(DORV_InputCaseIterator* parent) { parent_ = parent; }
  [[nodiscard]] ErrorMonitor* GetErrorMonitor() const { return monitor_; }
  void SetErrorMonitor(ErrorMonitor* monitor) { monitor_ = monitor; }

 private:
  friend class IndependentDataStore;

  [[nodiscard]] OBS* area() const { return borrowed_ ? borrowed_ : own_.data(); }
  [[nodiscard]] OBS* cellsOf(int variable, int count) const;

  const DORV_DataSource* source_;
  OBS* borrowed_;
  unsigned size_;  // in cells
  // Where the variables lay when the case was made, and where those lie that an iterator has read
  // into it since.
  std::shared_ptr<const casebook::CasePlaces> places_;
  mutable std::shared_ptr<const casebook::CasePlaces> placesRead_;
  mutable std::vector<OBS> own_;
  DORV_InputCaseIterator* parent_ = nullptr;
  ErrorMonitor* monitor_ = nullptr;
};

#pragma GCC visibility pop
