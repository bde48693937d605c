// The store whose rows lie group-coded in a temporary file, its reader, and the pass that fills it.
#include "casebook/temporary_store.h"

#include <algorithm>
#include <cerrno>
#include <exception>
#include <mutex>
#include <system_error>
#include <utility>
#include <vector>

#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/group_coding.h"
#include "casebook/sparse_index.h"
#include "casebook/temporary_file.h"
#include "hostlayer/contract.h"

using namespace casebook;

namespace {

// Runs a transfer. However the file fails, the caller gets `message` with its name and the cause.
template <typename Transfer>
void transfer(const DORV_TempFile& file, DictionaryMessage message, Transfer run) {
  std::string cause;
  try {
    return run();
  } catch (const CompressedStreamError& error) {
    cause = std::system_category().message(error.ErrorNumber() != 0 ? error.ErrorNumber() : EIO);
  } catch (const ErrorText& error) {
    cause = error._text;
  }
  ThrowError::String2(kCasebookCatalogue, message, file.Name(), cause.c_str());
}

void failUnless(bool succeeded) {
  if (!succeeded) throw CompressedStreamError(errno);
}

}  // namespace

IndependentDataStore::IndependentDataStore(const DORV_DataSource* parent)
    : DORV_DataSource(parent) {
  if (parent) WholeDictionary::dropSortIndex(*this);
}

IndependentDataStore::~IndependentDataStore() = default;

void IndependentDataStore::AddCase(const DORV_Case& row) try {
  const DORV_DataSource& source = row.GetDataSource();
  const OBS* const cells = row.area();
  for (const auto& places : {row.places_, row.placesRead_})
    if (places) WholeDictionary::checkEachCase(*this, source, places);
  if (&source != this) WholeDictionary::checkTexts(*this, source, *row.places_, cells);
  if (row.size_ >= GetObsAreaSize()) return AddRow(cells);
  std::vector<OBS> whole(GetObsAreaSize());
  InitCells(whole.data(), 0, ColumnCount());
  std::copy_n(cells, row.size_, whole.begin());
  AddRow(whole.data());
} catch (...) {
  refusedCase_ = std::current_exception();
  throw;
}

ProcedureDataStorage::~ProcedureDataStorage() = default;

// The file, and what is known of the rows in it. Once it is closed, nothing changes.
class TempFileDataStore::StoredRows {
 public:
  std::int64_t count() const { return count_; }
  unsigned cellsPerRow() const { return cellsPerRow_; }
  bool isClosed() const { return closed_; }
  bool isInPass() const { return inPass_; }
  const DORV_SparseFileIndex& index() const { return index_; }

  void add(const OBS* row, unsigned cells) {
    checkOpen();
    if (count_ == 0) cellsPerRow_ = cells;
    REQUIRE(cells == cellsPerRow_);
    write([&] {
      index_.Add(count_, file_.Tell());
      WriteCompressed(file_, row, cellsPerRow_);
    });
    ++count_;
  }

  void close() {
    checkWhole();
    if (closed_) return;
    write([&] {
      errno = 0;
      failUnless(file_.Close());
    });
    closed_ = true;
  }

  // The same data from its start. Readers may ask on several threads at once.
  DORV_TempFile reader() const {
    std::lock_guard lock(copying_);
    return file_;
  }

  void checkWhole() const {
    if (failure_) std::rethrow_exception(failure_);
  }

  void checkOpen() const {
    checkWhole();
    if (closed_) refuse(kNotAllowedNow, kStoreIsClosed, {});
  }

  // A pass fills the store from its parent. A second one beside it would repeat the cases.
  void beginPass() {
    checkOpen();
    if (std::exchange(inPass_, true)) refuse(kNotAllowedNow, kStoreIsBeingFilled, {});
  }

  // In a handler: rows are missing, and everybody who comes later is to hear why.
  void noteFailure() {
    if (!failure_) failure_ = std::current_exception();
  }

 private:
  template <typename Write>
  void write(Write run) {
    try {
      transfer(file_, kStoreNotWritten, run);
    } catch (...) {
      noteFailure();
      throw;
    }
  }

  DORV_TempFile file_{"cache", /*encrypt=*/true};
  DORV_SparseFileIndex index_;
  std::int64_t count_ = 0;
  unsigned cellsPerRow_ = 0;
  bool closed_ = false;
  bool inPass_ = false;
  std::exception_ptr failure_;  // why rows are missing for good
  mutable std::mutex copying_;
};

class TempFileDataStore::Iterator final : public DORV_InputCaseIterator {
 public:
  Iterator(const TempFileDataStore& store, OBS* area)
      : DORV_InputCaseIterator(store, area),
        rows_(*store.rows_),
        file_(rows_.reader()),
        area_(GetObsPointer(0)) {
    REQUIRE(store.GetObsAreaSize() >= rows_.cellsPerRow());
    appended_ = WholeDictionary::appendedCells(store, rows_.cellsPerRow());
  }

  int IsSeekOK() override { return 1; }

  int Seek(std::int64_t row) override {
    if (row < 0 || row >= rows_.count()) return 0;
    wanted_ = row;
    return 1;
  }

  std::int64_t Tell() const override { return position_; }

 private:
  static constexpr std::int64_t kNowhere = -1;

  int Next() override {
    if (wanted_ >= rows_.count()) return 0;
    transfer(file_, kStoreNotRead, [&] {
      // After a failure it is not known where the file stands.
      const std::int64_t standing = std::exchange(fileRow_, kNowhere);
      if (standing != wanted_) moveToWanted(standing);
      lastRowStart_ = file_.Tell();
      failUnless(ReadCompressed(file_, area_, rows_.cellsPerRow()));
    });
    std::ranges::copy(appended_, area_ + rows_.cellsPerRow());
    fileRow_ = position_ = ++wanted_;
    return 1;
  }

  void moveToWanted(std::int64_t standing) {
    std::int64_t row = wanted_;
    std::int64_t start = lastRowStart_;
    if (standing != wanted_ + 1) rows_.index().GetPos(wanted_, row, start);
    if (row <= standing && standing < wanted_)
      row = standing;
    else
      failUnless(file_.Seek(start, SeekFromStart) == 0);
    failUnless(SkipCompressed(file_, (wanted_ - row) * rows_.cellsPerRow()));
  }

  const StoredRows& rows_;
  DORV_TempFile file_;
  OBS* area_;
  std::vector<OBS> appended_;  // of the variables that the rows don't have
  std::int64_t position_ = 0;  // After the row that was read last.
  std::int64_t wanted_ = 0;
  std::int64_t fileRow_ = 0;  // The row at whose start the file stands.
  std::int64_t lastRowStart_ = 0;
};

// The parent's cases arrive in the leading part of the area, and the added variables are its tail.
// A case is copied aside as it was read, since a change only counts if the caller says so.
class TempFileDataStore::ProcedureIterator final : public ProcedureDataStorage {
 public:
  ProcedureIterator(TempFileDataStore& store, OBS* area)
      : ProcedureDataStorage(store, area),
        store_(store),
        area_(GetObsPointer(0)),
        row_(store.GetObsAreaSize()) {
    store.InitCells(row_.data(), 0, store.ColumnCount());
    if (const DORV_DataSource* parent = WholeDictionary::parentOf(store)) {
      WholeDictionary::checkCases(store, *parent);
      if (parent->GetObsAreaSize() > row_.size())
        WholeDictionary::refuseCasesOf(*parent, store.ColumnCount());
      parentCells_ = parent->GetObsAreaSize();
      inner_.reset(parent->MakeIterator(area_));
      SetParent(inner_.get());
      store.rows_->beginPass();
      WholeDictionary::fixCases(store);
    }
  }

  ~ProcedureIterator() override {
    try {
      // The cases up to somebody's exception must not pass for all.
      if (!isAtEnd_ && std::uncaught_exceptions() > exceptionsBefore_)
        refuse(kNotAllowedNow, kPassNotEnded, {});
      if (pending_) writeRow(row_.data());
      store_.Close();
    } catch (...) {
      store_.rows_->noteFailure();
    }
    store_.SetParentSource(nullptr);
  }

  int IsSeekOK() override { return 0; }
  int Seek(std::int64_t) override { return 0; }
  std::int64_t Tell() const override { return store_.rows_->count(); }

  void UpdateCase() override { writeRow(area_); }
  void InsertCase() override { writeRow(area_); }

 private:
  int Next() override try {
    if (pending_) writeRow(row_.data());
    pending_ = inner_ && inner_->NextCase();
    isAtEnd_ = !pending_;
    if (pending_) std::copy_n(area_, parentCells_, row_.begin());
    return pending_;
  } catch (...) {
    store_.rows_->noteFailure();
    throw;
  }

  void writeRow(const OBS* row) {
    REQUIRE(store_.GetObsAreaSize() == row_.size());
    pending_ = false;
    store_.AddRow(row);
  }

  TempFileDataStore& store_;
  OBS* area_;
  unsigned parentCells_ = 0;
  std::vector<OBS> row_;  // As it was read, with the added variables missing or blank.
  bool pending_ = false;  // row_ has a case that is not written yet.
  bool isAtEnd_ = false;
  const int exceptionsBefore_ = std::uncaught_exceptions();
  std::unique_ptr<DORV_InputCaseIterator> inner_;
};

TempFileDataStore::TempFileDataStore(const DORV_DataSource* parent)
    : IndependentDataStore(parent), rows_(std::make_unique<StoredRows>()) {}

TempFileDataStore::~TempFileDataStore() = default;

void TempFileDataStore::AddRow(const OBS* row) {
  if (rows_->count() == 0 && !rows_->isInPass())
    WholeDictionary::fixCases(*this);
  else
    WholeDictionary::checkEachCase(*this);
  if (rows_->count() > 0 && rows_->cellsPerRow() != GetObsAreaSize())
    WholeDictionary::refuseCasesOf(*this, ColumnCount() - 1);
  rows_->add(row, GetObsAreaSize());
}

void TempFileDataStore::Close() {
  if (rows_->count() == 0 && refusedCase_) std::rethrow_exception(refusedCase_);
  if (!rows_->isClosed()) SetTimestamp();
  rows_->close();
  SetParentSource(nullptr);
}

bool TempFileDataStore::IsLoaded() const { return rows_->isClosed(); }

std::int64_t TempFileDataStore::RowCount() const { return rows_->count(); }

// To its reader a store is constant, even though the first reading may have to finish it.
DORV_InputCaseIterator* TempFileDataStore::MakeIterator(OBS* area) const try {
  auto& store = const_cast<TempFileDataStore&>(*this);
  if ((rows_->count() == 0 || rows_->isInPass()) && WholeDictionary::parentOf(*this))
    return store.MakeIterator(0, area);
  rows_->checkWhole();
  if (!rows_->isClosed()) store.Close();
  WholeDictionary::checkCases(*this);
  return new Iterator(*this, area);
} catch (...) {
  // Several threads may read a closed one.
  if (!rows_->isClosed())
    const_cast<TempFileDataStore&>(*this).refusedCase_ = std::current_exception();
  throw;
}

ProcedureDataStorage* TempFileDataStore::MakeIterator(unsigned added, OBS* area) {
  REQUIRE(added <= ColumnCount());
  rows_->checkWhole();
  if (rows_->count() > 0 || rows_->isClosed()) refuse(kNotAllowedNow, kStoreIsFilled, {});
  try {
    auto pass = std::make_unique<ProcedureIterator>(*this, area);
    refusedCase_ = nullptr;
    return pass.release();
  } catch (...) {
    refusedCase_ = std::current_exception();
    throw;
  }
}
