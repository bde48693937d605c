// A store whose cases lie in a temporary file, so that memory doesn't grow with their number. It is
// filled with AddRow, or from its parent by a pass:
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
  void Close() override;
  // Whether it is closed.
  [[nodiscard]] bool IsLoaded() const override;
  [[nodiscard]] std::int64_t RowCount() const override;

  // While the store has a parent, a pass that adds no variables. Otherwise this closes the store
  // and gives an iterator that can seek; those of a closed store may be made and used on any
  // threads.
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
  // A pass over the parent's cases, for the caller to delete. The store's last `added` variables
  // are new, and those before them are the parent's. A pass that is stopped early keeps its rows.
  [[nodiscard]] ProcedureDataStorage* MakeIterator(unsigned added, OBS* area);

 private:
  class __attribute__((visibility("hidden"))) StoredRows;
  class __attribute__((visibility("hidden"))) Iterator;
  class __attribute__((visibility("hidden"))) ProcedureIterator;

  std::unique_ptr<StoredRows> rows_;
};

#pragma GCC visibility pop
