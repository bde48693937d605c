#include "engine/exec/row_buffer.h"

#include "engine/base/trace.h"
#include "engine/plan/result_table.h"

namespace engine {
namespace {

std::u16string_view firstTableOf(const RowLayout& layout) {
  const SqlStmtNode* node = static_cast<const SqlResultTable&>(layout).statement;
  return node && !node->tables.empty() ? node->tables.front()->name.c_str() : u"NULL";
}

}  // namespace

SqlRow* RowBuffer::newRow() {
  auto* row = new (memory_.allocate(sizeof(SqlRow) + layout_.slotCount * sizeof(Value)))
      SqlRow{&layout_, nullptr, nullptr, 0, layout_.slotCount};
  std::uninitialized_value_construct_n(row->cells(), layout_.slotCount);
  return row;
}

void RowBuffer::hold(SqlRow* row) {
  rows_.push_back(row);
  if (limit_.limitsBytes()) countedBytes_ += row->countedSize();
}

void RowBuffer::dropHeldRows() {
  rows_.clear();
  memory_.reset();
  countedBytes_ = 0;
}

void RowBuffer::write(const SqlRow& row) {
  const std::string_view record = writer_.encode(row, slots_);
  writer_.checkFieldLengths();
  chain_->append(record);
}

void RowBuffer::add(const SqlRow& row) {
  if (!chain_ && limit_.reachedBy(rows_.size(), countedBytes_)) {
    TRACE(TM_INFORMATION, "sql_writeRowsToCache() called to write:%d rows to cache", rows_.size());
    TRACE(TM_CALL | TM_PROVIDER_RESULT,
          "sql_writeRowsToCache() Initializing disk cache to write results of table:%ls",
          firstTableOf(layout_));
    TRACE(TM_INFORMATION, "sql_writeRowsToCache() Writing records into cache started...");
    chain_ = std::make_unique<RecordChain>(DiskCache::resultFile(connection_));
    for (const SqlRow* held : rows_) write(*held);
    dropHeldRows();
  }
  if (chain_) {
    write(row);
  } else {
    SqlRow* copy = newRow();
    for (const int slot : slots_) copy->cells()[slot] = copyValue(row.read(slot), memory_);
    hold(copy);
  }
  ++size_;
}

void RowBuffer::finish() {
  if (chain_) {
    chain_->finish();
    TRACE(TM_INFORMATION, "sql_writeRowsToCache() Writing records to cache completed. Rows:%ld",
          size_);
    TRACE(TM_INFORMATION, "sql_writeRowsToCache() writing rows to cache completed for table:%ls",
          firstTableOf(layout_));
    reader_.emplace(*chain_);
  }
  unread_ = true;
  block_ = {};
  position_ = 0;
}

void RowBuffer::clear() {
  dropHeldRows();
  reader_.reset();
  chain_.reset();
  size_ = 0;
  finish();
}

std::span<SqlRow*> RowBuffer::nextBlock() {
  position_ = 0;
  if (!reader_) return block_ = std::exchange(unread_, false) ? rows_ : std::span<SqlRow*>();
  TRACE(TM_INFORMATION, "sqldrv_fetch_row() reading more results from disk");
  block_ = {};
  dropHeldRows();
  while (!limit_.reachedBy(rows_.size(), countedBytes_)) {
    const std::optional<std::string_view> record = reader_->next();
    if (!record) break;
    SqlRow* row = newRow();
    FieldReader(*record, memory_).decode(slots_, row->cells());
    hold(row);
  }
  TRACE(TM_INFORMATION, "sql_readRowsFromCache()Returning %d rows from cache. %s", rows_.size(),
        limit_.reachedBy(rows_.size(), countedBytes_) ? "More results on disk."
                                                      : "Reached end of results on disk.");
  return block_ = rows_;
}

}  // namespace engine
