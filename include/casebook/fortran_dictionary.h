// A data source as record-oriented callers number it: by positions that count cells from 1. A
// number, a string of 20 bytes and a number are the positions 1, 2 to 4, and 5.
#pragma once

#include <memory>
#include <vector>

#include "casebook/case_iterator.h"

#pragma GCC visibility push(default)

// The base of whatever a caller wants to end together with a DORV_FortranDictionary.
class SvrDMInputDataSource {
 public:
  virtual ~SvrDMInputDataSource() = default;
};

class DORV_FortranDictionary {
 public:
  // The values are the caller's.
  enum dsType : int { kDefaultType = 0 };

  // A variable of type -1, which stands for a position at which none begins.
  static const DORV_Variable kTheExtension;

  // The source is not owned, and must outlive this view.
  explicit DORV_FortranDictionary(DORV_DataSource& source);
  // A copy has no iterator and no guard, and is neither reading nor writing.
  DORV_FortranDictionary(const DORV_FortranDictionary& other);
  DORV_FortranDictionary(DORV_FortranDictionary&&) noexcept = default;
  DORV_FortranDictionary& operator=(const DORV_FortranDictionary& other);
  DORV_FortranDictionary& operator=(DORV_FortranDictionary&&) noexcept = default;
  ~DORV_FortranDictionary() = default;

  // Numbers the source's cells anew; needed after its variables were changed behind this view.
  void ReIndex();
  // Appends a position for this variable, or for none with -1. Returns the new Count().
  int AddIndex(int entry);
  [[nodiscard]] unsigned Count() const { return static_cast<unsigned>(index_.size()); }
  // The variable that begins at the position, or -1.
  [[nodiscard]] int GetIndex(int position) const;
  // A variable must begin there.
  [[nodiscard]] DORV_Variable& GetVariable(int position);
  // kTheExtension if none does.
  [[nodiscard]] const DORV_Variable& GetVariable(int position) const;
  // Appends a variable to the source; `index` gets its place in the source's dictionary.
  DORV_Variable& MakeVariable(int type, unsigned* index = nullptr);
  // Keeps the first `mark` cells, and deletes the variables after them from the source.
  void Truncate(unsigned mark);

  [[nodiscard]] DORV_DataSource& GetDataSource() { return *source_; }
  [[nodiscard]] const DORV_DataSource& GetDataSource() const { return *source_; }
  void SetDataSource(DORV_DataSource& source) { source_ = &source; }
  // The logical unit; -1 at first. With 0 nothing can be read or written.
  [[nodiscard]] int GetLUN() const { return logicalUnit_; }
  void SetLUN(int unit) { logicalUnit_ = unit; }
  // These two are only kept.
  [[nodiscard]] int GetCompression() const { return compression_; }
  void SetCompression(int compression) { compression_ = compression; }
  [[nodiscard]] dsType GetDSType() const { return type_; }
  void SetDSType(dsType type) { type_ = type; }

  // The view owns its guard and its iterator. One that a setter replaces is the caller's again.
  [[nodiscard]] SvrDMInputDataSource* GetGuard() const { return guard_.get(); }
  void SetGuard(SvrDMInputDataSource* guard);
  // There must be one.
  [[nodiscard]] DORV_InputCaseIterator* GetIterator() const;
  void SetIterator(DORV_InputCaseIterator* iterator);
  void DeleteIterator() { fpIterator.reset(); }

  // Copies the next case's Count() cells into `buffer` and sets `end` to 0, or sets it to 1.
  void ReadCase(OBS* buffer, int& end);
  // Adds a case to the source, which must be an IndependentDataStore.
  void WriteCase(OBS* buffer);
  // Ends reading or writing; only then may the other begin.
  void Quiesce();

 private:
  enum IOStatus { kIdle, kRead, kWrite };

  void addVariable(int variable);

  std::vector<int> index_;
  DORV_DataSource* source_;
  int logicalUnit_ = -1;
  int compression_ = 0;
  dsType type_ = kDefaultType;
  IOStatus fIOStatus = kIdle;
  std::unique_ptr<SvrDMInputDataSource> guard_;  // Outlives the iterator, which may need it.
  std::unique_ptr<DORV_InputCaseIterator> fpIterator;
};

#pragma GCC visibility pop
