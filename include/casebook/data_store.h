// A data source that keeps its own cases. It is filled row by row, closed, and then read.
#pragma once

#include <exception>

#include "casebook/case_iterator.h"

#pragma GCC visibility push(default)

class IndependentDataStore : public DORV_DataSource {
 public:
  // Empty, or with a copy of the parent's dictionary, but without its sort index, which has texts
  // of the parent's cases.
  explicit IndependentDataStore(const DORV_DataSource* parent = nullptr);
  IndependentDataStore(const IndependentDataStore&) = default;
  ~IndependentDataStore() override;

  // `row` has GetObsAreaSize() cells.
  virtual void AddRow(const OBS* row) = 0;
  // A case of this store, or of another source whose variables are the first of this store's, place
  // by place, in name and type; the others become missing or blank. One that was renamed here since
  // the store got the source's dictionary is still the same, and one that was deleted at the end is
  // left out. Else error 1209 names the first that differs. Texts must be in the same encoding.
  void AddCase(const DORV_Case& row);
  virtual void Close() = 0;

  // These do nothing, except in a store that writes a file of its own.
  virtual void SetCompression(bool /*compress*/) {}
  virtual void SetCompressionLevel(int /*level*/) {}
  virtual void CommitDictionary() {}

 protected:
  // Why a case or a pass was refused, which may be tried again. While it is the last word on a
  // store without cases, that is no empty result.
  std::exception_ptr refusedCase_;
};

// An iterator that writes what it reads into a store, with values that its caller adds or changes.
// A case for which the caller asks nothing is written as it was read, with the added variables
// missing or blank, when the next is read or the iterator ends.
class ProcedureDataStorage : public DORV_InputCaseIterator {
 public:
  ~ProcedureDataStorage() override;

  // Writes the area as it stands, in the place of the case that was read. Each further call writes
  // a further case. In the area, the added variables keep their values from case to case.
  virtual void UpdateCase() = 0;
  // The same.
  virtual void InsertCase() = 0;

 protected:
  using DORV_InputCaseIterator::DORV_InputCaseIterator;
};

#pragma GCC visibility pop
