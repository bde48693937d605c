// The base of all iterators over cases. An iterator reads one case after the other into the same
// area, and is used by one thread at a time:
//
//     std::unique_ptr<DORV_InputCaseIterator> cases(source.MakeIterator(nullptr));
//     while (cases->NextCase()) total += cases->GetNumericValue(age);
#pragma once

#include <cstdint>

#include "casebook/case.h"

#pragma GCC visibility push(default)

class DORV_InputCaseIterator {
 public:
  DORV_InputCaseIterator(const DORV_InputCaseIterator&) = delete;
  DORV_InputCaseIterator& operator=(const DORV_InputCaseIterator&) = delete;
  virtual ~DORV_InputCaseIterator();

  // Reads the next case and returns 1, or returns 0 at the end. Variables that were appended to a
  // source with cases are missing or blank in each; only a pass keeps its own (data_store.h).
  int NextCase() { return Next(); }
  // Whether Seek can ever succeed.
  [[nodiscard]] virtual int IsSeekOK() = 0;
  // Makes `row`, counted from 0, the next to be read. Returns 0 and changes nothing if it can't. A
  // data file takes any row, and NextCase then tells whether there is one.
  virtual int Seek(std::int64_t row) = 0;
  // The row after the one that was read last.
  [[nodiscard]] virtual std::int64_t Tell() const = 0;

  // Where warnings go; not owned. The monitor is passed on along the chain of parents.
  virtual void SetErrorMonitor(ErrorMonitor* monitor);
  [[nodiscard]] ErrorMonitor* GetErrorMonitor() const { return case_.GetErrorMonitor(); }
  // The iterator that this one reads from; not owned. It gets this one's monitor at once.
  void SetParent(DORV_InputCaseIterator* parent);
  [[nodiscard]] DORV_InputCaseIterator* GetParent() const { return case_.GetParent(); }

  // The current case, and the operations of DORV_Case on it.
  [[nodiscard]] DORV_Case& GetCase() { return case_; }
  [[nodiscard]] const DORV_Case& GetCase() const { return case_; }
  [[nodiscard]] const DORV_DataSource& GetDataSource() const { return case_.GetDataSource(); }
  [[nodiscard]] OBS* GetObsPointer(unsigned variable) const {
    return case_.GetObsPointer(static_cast<int>(variable));
  }
  [[nodiscard]] const double& GetNumericValue(int variable) const {
    return case_.GetNumericValue(variable);
  }
  [[nodiscard]] const char* GetStringValue(int variable) const {
    return case_.GetStringValue(variable);
  }
  void SetColumnValue(int variable, double value) { case_.SetColumnValue(variable, value); }
  void SetColumnValue(int variable, std::integral auto value) {
    case_.SetColumnValue(variable, value);
  }
  void SetColumnValue(int variable, const char* text) { case_.SetColumnValue(variable, text); }
  void SetColumnValue(int variable, const char* text, int length) {
    case_.SetColumnValue(variable, text, length);
  }
  void InitCase(int first, int last) { case_.InitCase(first, last); }
  void InitCase() { case_.InitCase(); }
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(const DORV_DataSource* other) const {
    return case_.MakeIterator(other);
  }

 protected:
  // Takes `area` as DORV_Case does, and tells the source's observers.
  DORV_InputCaseIterator(const DORV_DataSource& source, OBS* area);

 private:
  virtual int Next() = 0;

  DORV_Case case_;
};

#pragma GCC visibility pop
