// A store whose cases lie in a temporary file, so that memory doesn't grow with their number. It
// serves the rows that AddRow and AddCase gave it. One that has been given none, and has a parent,
// is filled from that by a pass:
//
//     TempFileDataStore store(&survey);
//     store.MakeVariable(0).SetName("total");
//     std::unique_ptr<ProcedureDataStorage> pass(store.MakeIterator(1, nullptr));
//     while (pass->NextCase()) { pass->SetColumnValue(total, ...); pass->UpdateCase(); }
//     pass.reset();    // Closes the store and cuts it from its parent.
//     store.Close();   // Raises what went wrong at the end of the pass, if anything did.
//
// A write that fails raises error 1002, and from then on so does every AddRow, Close and
// MakeIterator. A read that fails raises 1003.
#pragma once

#include <cstdint>
#include <memory>

#include "casebook/data_store.h"

#pragma GCC visibility push(default)

// The first row fixes the size of all. The store must outlive its iterators.
class TempFileDataStore : public IndependentDataStore {
 public:
  explicit TempFileDataStore(const DORV_DataSource* parent = nullptr);
  ~TempFileDataStore() override;

  // Raises error 1209 once the store is closed.
  void AddRow(const OBS* row) override;
  // Also cuts the store from its parent: without rows it stays empty.
  void Close() override;
  // Whether it is closed.
  [[nodiscard]] bool IsLoaded() const override;
  [[nodiscard]] std::int64_t RowCount() const override;

  // Closes the store and gives an iterator that can seek; those of a closed store may be made and
  // used on any threads. But a store that has a parent and no rows gives a pass that adds no
  // variables, and has afterwards the cases that were read.
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
  // A pass over the parent's cases, for the caller to delete. The store's last `added` variables
  // are new, and those before them are the parent's. A pass that is stopped early keeps its rows;
  // but if an exception ends it, Close and every iterator give an error. While it lasts, another
  // iterator is refused with error 1209.
  [[nodiscard]] ProcedureDataStorage* MakeIterator(unsigned added, OBS* area);

 private:
  class __attribute__((visibility("hidden"))) StoredRows;
  class __attribute__((visibility("hidden"))) Iterator;
  class __attribute__((visibility("hidden"))) ProcedureIterator;

  std::unique_ptr<StoredRows> rows_;
};

#pragma GCC visibility pop
