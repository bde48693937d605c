// A data source that keeps its own cases. It is filled row by row, closed, and then read.
#pragma once

#include "casebook/case_iterator.h"

#pragma GCC visibility push(default)

class IndependentDataStore : public DORV_DataSource {
 public:
  // Empty, or with a copy of the parent's dictionary.
  explicit IndependentDataStore(const DORV_DataSource* parent = nullptr)
      : DORV_DataSource(parent) {}
  IndependentDataStore(const IndependentDataStore&) = default;
  ~IndependentDataStore() override;

  // `row` has GetObsAreaSize() cells.
  virtual void AddRow(const OBS* row) = 0;
  void AddCase(const DORV_Case& row) { AddRow(row.GetObsPointer(0)); }
  virtual void Close() = 0;

  // These do nothing, except in a store that writes a file of its own.
  virtual void SetCompression(bool /*compress*/) {}
  virtual void SetCompressionLevel(int /*level*/) {}
  virtual void CommitDictionary() {}
};

// An iterator that writes what it reads into a store, with values that its caller adds. A case for
// which the caller asks nothing is written when the next is read, or when the iterator ends.
class ProcedureDataStorage : public DORV_InputCaseIterator {
 public:
  ~ProcedureDataStorage() override;

  // Writes the case as it was read, with the added variables as they stand in the area.
  virtual void UpdateCase() = 0;
  // Writes the whole area as it stands.
  virtual void InsertCase() = 0;

 protected:
  using DORV_InputCaseIterator::DORV_InputCaseIterator;
};

#pragma GCC visibility pop
