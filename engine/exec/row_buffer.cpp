/*
 * Collects copies of rows in an arena until the limit is reached, then writes them and all later
 * rows to a record chain. Reading goes through nextBlock, which hands out the rows in memory once,
 * or refills the same arena from the chain block by block. finish has to come between adding and
 * reading, since it sets up the reader or marks the rows in memory as unread.
 */
#include "engine/exec/row_buffer.h"

#include "engine/base/trace.h"
#include "engine/plan/result_table.h"

namespace engine {
namespace {

const SqlStmtNode* nodeOf(const RowLayout& layout) {
  return static_cast<const SqlResultTable&>(layout).statement;
}

const DamStmt* statementOf(const SqlStmtNode* node) { return node ? node->hstmt : nullptr; }

std::u16string_view firstTableOf(const SqlStmtNode* node) {
  return node && !node->tables.empty() ? node->tables.front()->name.c_str() : u"NULL";
}

}  // namespace

// The row and its cells are one piece of the arena. The cells start out empty, so slots outside
// `slots_` stay that way.
inline SqlRow* RowBuffer::newRow() {
  auto* row = new (memory_.allocate(sizeof(SqlRow) + layout_.slotCount * sizeof(Value)))
      SqlRow{&layout_, nullptr, nullptr, 0, layout_.slotCount};
  std::uninitialized_fill_n(row->cells(), layout_.slotCount, Value::empty());
  return row;
}

// The size is counted here once, so the cells have to be filled before.
inline void RowBuffer::hold(SqlRow* row) {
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

// The held rows are written first and in order, so those that add writes afterwards keep the order
// of arrival.
void RowBuffer::moveToDisk() {
  const SqlStmtNode* node = nodeOf(layout_);
  TRACE(TM_CALL | TM_INFORMATION,
        "sql_writeRowsToCache(hstmt_da=0x%lx, pStmt=0x%lx) called to write:%d rows to cache",
        statementOf(node), node, rows_.size());
  TRACE(TM_CALL | TM_PROVIDER_RESULT,
        "sql_writeRowsToCache() Initializing disk cache to write results of table:%ls",
        firstTableOf(node));
  chain_ =
      std::make_unique<RecordChain>(DiskCache::resultFile(connection_), statementOf(node), node);
  for (const SqlRow* held : rows_) write(*held);
  dropHeldRows();
}

// The limit is tested before the row is taken. If 100 rows reach it, the 100th still stays in
// memory, and the 101st moves them all to disk and follows them.
void RowBuffer::add(const SqlRow& row) {
  if (!chain_ && limit_.reachedBy(rows_.size(), countedBytes_)) moveToDisk();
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
    const SqlStmtNode* node = nodeOf(layout_);
    TRACE(TM_INFORMATION,
          "sql_writeRowsToCache(hstmt_da=0x%lx, pStmt=0x%lx) writing rows to cache completed for "
          "table:%ls",
          statementOf(node), node, firstTableOf(node));
    reader_.emplace(*chain_);
  }
  unread_ = !chain_;
  block_ = {};
  position_ = 0;
}

// With the chain gone, finish takes the way for rows in memory, so the buffer is ready to read as
// an empty one or to be filled again.
void RowBuffer::clear() {
  dropHeldRows();
  reader_.reset();
  chain_.reset();
  size_ = 0;
  finish();
}

std::span<SqlRow*> RowBuffer::nextBlock() {
  position_ = 0;
  // Rows in memory are a single block.
  if (!reader_) return block_ = std::exchange(unread_, false) ? rows_ : std::span<SqlRow*>();
  TRACE(TM_INFORMATION, "sqldrv_fetch_row() reading more results from disk");
  block_ = {};
  // The rows of the previous block end here, as the new ones take over their arena.
  dropHeldRows();
  while (!limit_.reachedBy(rows_.size(), countedBytes_)) {
    const std::optional<std::string_view> record = reader_->next();
    if (!record) {
      TRACE(TM_DETAIL,
            "dam_readNextDamRecordFromCache() Reading of records from cache completed. Total data "
            "blocks read: %ld",
            chain_->blockCount());
      // Without a reader the next call takes the way for rows in memory, where `unread_` is false,
      // and so returns an empty block. If the limit is reached just at the last record, the reader
      // stays, and the next call finds the end with no rows.
      reader_.reset();
      break;
    }
    SqlRow* row = newRow();
    FieldReader(*record, memory_).decode(slots_, row->cells());
    hold(row);
  }
  TRACE(TM_INFORMATION, "sql_readRowsFromCache()Returning %d rows from cache. %s", rows_.size(),
        reader_ ? "More results on disk." : "Reached end of results on disk.");
  return block_ = rows_;
}

}  // namespace engine
