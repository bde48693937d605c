/*
 * Keeps records in temporary files that are divided into numbered blocks of equal size. A
 * BlockFile hands out block numbers, grows its file within the limits on size and disk space, and
 * takes blocks back for reuse. A RecordChain asks for blocks as records are appended, remembers
 * their numbers in order, and returns them when it is destroyed, so several chains can share one
 * file. A chain is written first, closed with finish(), and then read by Readers, which compare
 * what comes from disk with the list in memory.
 */
#include "engine/cache/disk_cache.h"

#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <ranges>

#include "engine/base/trace.h"
#include "platform/paths.h"

namespace engine {
namespace {

// Lies at the start of every block and takes 12 bytes. The used bytes don't include the header, so
// even a full block of 65536 bytes gives 65524, which fits in 16 bits. Block numbers start at 1,
// and a next block of 0 ends the chain.
struct BlockHeader {
  uint16_t recordCount;
  uint16_t usedBytes;
  uint32_t reserved;
  uint32_t nextBlock;
};
constexpr size_t kHeaderBytes = sizeof(BlockHeader);
constexpr size_t kLargestBlock = 64 << 10, kIndexBlock = 4 << 10;
// Stands in the 16-bit length of a record whose real length follows in 32 bits.
constexpr uint16_t kLongRecord = 0xFFFF;
constexpr int kNamesToTry = 100;
constexpr fsblkcnt_t kShareLeftFree = 10;
constexpr char kAdvice[] =
    ". ServiceEngineCacheMaxSize sets it; its greatest value leaves a tenth of the disk free. A "
    "join "
    "that needs so much may need little in another order: name that with HINT JOIN.";

[[noreturn]] void failTransfer(Message message, const std::system_error& cause) {
  failWithText(message, formatted("%s: %s", damdrv_getErrorString(message), cause.what()));
}

// Opens a file that has no name in the folder, so that its space is freed when the last descriptor
// closes. Otherwise it creates one under a name and unlinks it at once, trying path, path.1 and so
// on up to path.99. O_EXCL keeps it from opening a file that is already there.
platform::File createUnnamed(const std::string& path) {
  // Where the file system has such files, not even a kill leaves one behind.
  if (auto file =
          platform::File::tryOpen(std::string(platform::folderOf(path)), O_RDWR | O_TMPFILE, 0600))
    return file;
  for (int attempt = 0; attempt < kNamesToTry; ++attempt) {
    const std::string name = attempt ? formatted("%s.%d", path, attempt) : path;
    if (auto file = platform::File::tryOpen(name, O_RDWR | O_CREAT | O_EXCL, 0600)) {
      ::unlink(name.c_str());
      return file;
    }
    // Another number helps only against a name that is taken. The error number is looked at again
    // below to decide on the temporary folder.
    if (errno != EEXIST) break;
  }
  try {
    // Whoever may not write the data source's folder has one of his own.
    if (errno == EACCES || errno == EROFS) return platform::File::temporary();
  } catch (const std::system_error& cause) {
    TRACE(TM_ERROR, "%s", cause.what());
    fail(Message::CacheOpen,
         platform::joinPath(platform::temporaryFolder(), platform::fileNameOf(path)));
  }
  fail(Message::CacheOpen, path);
}

// Nothing is put between folder and name, so the folder has to end with its separator. The
// connection's address is cut to 32 bits and may come out negative; should two names be equal,
// createUnnamed() adds a number.
std::string pathOf(const DamConn& connection, std::string_view name) {
  return formatted("%sp%dc%d%s.dat", connection.cacheOptions.folder, ::getpid(),
                   static_cast<int32_t>(reinterpret_cast<intptr_t>(&connection)), name);
}

// Copies the bytes because a value in a block may lie at any address, where reading it through a
// cast pointer would be undefined.
template <class T>
T loaded(const char* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

}  // namespace

// A block size of zero or less means the largest, and a greater one is cut to it. The limit is a
// parameter of its own because sort files don't take the one in the options.
BlockFile::BlockFile(const std::string& path, const DiskCacheOptions& options, int64_t maxBytes)
    : file_(createUnnamed(path)),
      blockBytes_(options.dataBlockBytes > 0
                      ? std::min<size_t>(options.dataBlockBytes, kLargestBlock)
                      : kLargestBlock),
      incrementBytes_(options.incrementBytes),
      maxBytes_(maxBytes),
      leavesRoom_(options.leavesRoom()) {
  TRACE(TM_DETAIL, "Block size:%ld.", blockBytes_);
  grow(options.initialBytes);
}

BlockFile::~BlockFile() {
  TRACE(TM_INFORMATION,
        "dam_releaseHstmtFromCacheAndRemoveCache() Empty cache file is being removed.");
}

// Adds whole blocks and drops the remainder: 100000 bytes make one block of 65536. Less than one
// block is an error, and so are more blocks than a 32-bit number can count.
void BlockFile::grow(int64_t bytes) {
  const int64_t blocks = bytes / static_cast<int64_t>(blockBytes_);
  TRACE(TM_DETAIL, "dam_appendEmptyBlocks() called to write %ld blocks.", blocks);
  if (blocks < 1) fail(Message::CacheFileSize);
  if (blocks > UINT32_MAX - blockCount_) fail(Message::CacheSizeLimit);
  try {
    file_.inUse().resize((blockCount_ + blocks) * blockBytes_);
  } catch (const std::system_error& cause) {
    failTransfer(Message::CacheWrite, cause);
  }
  // Makes room for every block to be free at once, so that release(), which must not throw, never
  // has to allocate.
  free_.reserve(blockCount_ + blocks);
  blockCount_ += static_cast<uint32_t>(blocks);
}

// A limit of 0 means none. The whole increment has to fit: at 95 MB of 100, an increment of 10 is
// refused. Where room is to be left, a disk of 1000 units and an increment of 5 need 105 units
// available. If the disk can't be asked, growth is allowed.
bool BlockFile::mayGrow() const {
  if (maxBytes_ && fileBytes() + incrementBytes_ > maxBytes_) return false;
  struct statvfs disk;
  if (!leavesRoom_ || fstatvfs(descriptor(), &disk) != 0) return true;
  const auto increment = static_cast<fsblkcnt_t>(incrementBytes_ / disk.f_frsize);
  return disk.f_bavail >= disk.f_blocks / kShareLeftFree + increment;
}

// Prefers returned blocks, then those never used, and grows the file last. Counting up before
// returning makes 1 the first number and leaves 0 to mean no block.
uint32_t BlockFile::allocate() {
  if (!free_.empty()) {
    const uint32_t block = free_.back();
    free_.pop_back();
    return block;
  }
  if (everUsed_ == blockCount_) {
    if (!mayGrow())
      failWithText(Message::CacheSizeLimit,
                   damdrv_getErrorString(Message::CacheSizeLimit) + std::string(kAdvice));
    grow(incrementBytes_);
  }
  return ++everUsed_;
}

void BlockFile::release(const std::vector<uint32_t>& blocks) noexcept {
  if (blocks.empty()) return;
  TRACE(TM_DETAIL, "dam_releaseFileBlocks() Before ReleaseFileBlock() FreeBlk->ulFstBlockNo:<%ld>",
        free_.empty() ? 0 : free_.back());
  // Backwards, so that the next chain gets them in the same order.
  for (const uint32_t block : blocks | std::views::reverse) {
    TRACE(TM_INTERNAL_CALL, "dam_releaseFileBlocks() Release Block:<%ld>", block);
    free_.push_back(block);
  }
  TRACE(TM_DETAIL, "dam_releaseFileBlocks() After ReleaseFileBlock() FreeBlk->ulFstBlockNo:<%ld>",
        free_.back());
}

// Block 1 lies at offset 0, so with blocks of 65536 bytes block 3 begins at 131072. The size may
// be less than a block, as for the last one of a chain.
void BlockFile::write(uint32_t block, const char* bytes, size_t size) {
  try {
    file_.inUse().writeAt((block - 1) * blockBytes_, bytes, size);
  } catch (const std::system_error& cause) {
    TRACE(TM_ERROR, "Returning error from dam_writeBlock() : Block no %ld", block);
    failTransfer(Message::CacheWrite, cause);
  }
}

void BlockFile::read(uint32_t block, char* bytes, size_t size) const {
  try {
    file_.inUse().readExactlyAt((block - 1) * blockBytes_, bytes, size);
  } catch (const std::system_error& cause) {
    TRACE(TM_ERROR, "Returning error from dam_readBlock(): Block No: %ld", block);
    failTransfer(Message::CacheRead, cause);
  }
}

// The connection holds the file weakly: statements share it while one of them keeps it, and the
// next call after that creates a new one. Whatever failure the creation meets is reported as a
// failed initialization.
std::shared_ptr<BlockFile> DiskCache::resultFile(DamConn& connection) {
  if (!connection.diskCache) connection.diskCache = std::make_shared<DiskCache>();
  std::shared_ptr<BlockFile> file = connection.diskCache->resultFile_.lock();
  if (file) return file;
  const DiskCacheOptions& options = connection.cacheOptions;
  try {
    file = std::make_shared<BlockFile>(pathOf(connection, "result"), options, options.maxBytes);
  } catch (const Failure&) {
    fail(Message::CacheInitialization);
  }
  connection.diskCache->resultFile_ = file;
  return file;
}

// Each call makes a file of its own, without a size limit, though the space to be left on the disk
// still counts.
std::shared_ptr<BlockFile> DiskCache::sortFile(DamConn& connection, int number) {
  return std::make_shared<BlockFile>(pathOf(connection, formatted("sort%d", number)),
                                     connection.cacheOptions, 0);
}

std::shared_ptr<BlockFile> DiskCache::indexFile(DamConn& connection) {
  DiskCacheOptions options = connection.cacheOptions;
  options.dataBlockBytes = kIndexBlock;
  return std::make_shared<BlockFile>(pathOf(connection, "index"), options, options.maxBytes);
}

RecordChain::RecordChain(std::shared_ptr<BlockFile> file, const DamStmt* statement,
                         const void* node)
    : file_(std::move(file)), statement_(statement), node_(node) {
  TRACE(TM_DETAIL, "dam_addHstmtInCache(hstmt_da=0x%lx, pStmt=0x%lx)pHstmtBlock=0x%lx.", statement_,
        node_, this);
  TRACE(TM_INFORMATION, "dam_writeDamRecordIntoCache() Writing records into cache started...");
}

// Returns the blocks before the members go, as the chain may be the last holder of the file.
RecordChain::~RecordChain() {
  TRACE(TM_CALL, "dam_releaseHstmtFromCache(hstmt_da=0x%lx, hstmt=0x%lx) called.", statement_,
        node_);
  file_->release(blocks_);
}

// Where the next record will begin. After a full block that is just behind the header of a block
// not yet allocated, so a Reader can start there only once another record has been written.
RecordChain::Position RecordChain::end() const {
  if (filled_ == block_.size()) return {blocks_.size(), kHeaderBytes};
  return {blocks_.size() - 1, filled_};
}

void RecordChain::beginRecord(size_t size) {
  // Has to come before the count: startBlock() writes the old block with its count and sets it to
  // zero, and the record belongs to the block in which it begins.
  if (filled_ == block_.size()) startBlock();
  ++recordsInBlock_;
  lastRecordBytes_ = size;
  // The stored length includes its own prefix: 100 bytes are stored as 102. From 65533 bytes on
  // the short form no longer fits, so the marker is followed by the size plus 6.
  const auto length = static_cast<uint16_t>(std::min<size_t>(size + sizeof(uint16_t), kLongRecord));
  put(&length, sizeof length);
  if (length == kLongRecord) {
    const auto longLength = static_cast<uint32_t>(size + sizeof length + sizeof(uint32_t));
    put(&longLength, sizeof longLength);
  }
}

// Leaves a block that has just become full as it is. The next one is started when more bytes come,
// so a chain never ends with an empty block.
void RecordChain::putAcrossBlocks(const void* bytes, size_t size) {
  for (const char* rest = static_cast<const char*>(bytes); size > 0;) {
    if (filled_ == block_.size()) startBlock();
    const size_t part = std::min(size, block_.size() - filled_);
    std::memcpy(block_.data() + filled_, rest, part);
    filled_ += part;
    rest += part;
    size -= part;
  }
}

void RecordChain::startBlock() {
  block_.resize(file_->blockBytes());
  blocks_.push_back(file_->allocate());
  // A full block is written only now that the number of its successor is known.
  if (blocks_.size() > 1) writeBlock(blocks_[blocks_.size() - 2], blocks_.back());
  filled_ = kHeaderBytes;
  recordsInBlock_ = 0;
}

void RecordChain::writeBlock(uint32_t block, uint32_t next) {
  const BlockHeader header{recordsInBlock_, static_cast<uint16_t>(filled_ - kHeaderBytes), 0, next};
  std::memcpy(block_.data(), &header, kHeaderBytes);
  TRACE(TM_DETAIL, "dam_writeBlock(fdCache=%d, pHstmtBlock=0x%lx) Writing Block:%d. NextBlockNo=%d",
        file_->descriptor(), this, block, next);
  file_->write(block, block_.data(), filled_);
}

// Ends the chain with a next block of 0 and frees the buffer; a chain without records writes
// nothing. The fill count stays, since readers take the last block's size from it. Nothing may be
// appended afterwards.
void RecordChain::finish() {
  if (!block_.empty()) {
    writeBlock(blocks_.back(), 0);
    TRACE(TM_INFORMATION,
          "dam_writeDamRecordIntoCache(pHstmtBlock=0x%lx) Writing records to cache completed. "
          "\nApprox. data record length: %ld\nTotal number of data blocks written: %ld",
          this, lastRecordBytes_, blocks_.size());
  }
  block_ = std::vector<char>();
}

// Call it when the chain is complete, since it makes one slot for each block there is. The budget
// is rounded down: 200000 bytes keep three blocks of 65536. It goes to the blocks read first,
// whichever reader reads them.
void RecordChain::keepBlocks(size_t bytes) {
  keptBlocks_.resize(blocks_.size());
  blocksToKeep_ = bytes / blockBytes();
}

RecordChain::Reader::Reader(const RecordChain& chain) : chain_(chain) {
  TRACE(
      TM_DETAIL,
      "dam_readNextDamRecordFromCache(pHstmtBlock=0x%lx) Reading of records from cache started...",
      &chain);
}

RecordChain::Reader::Reader(const RecordChain& chain, Position start) : Reader(chain) {
  blocksRead_ = start.block;
  readNextBlock();
  // Set after the block is read, because readNextBlock() moves the position to just behind the
  // header.
  position_ = start.offset;
}

// Returns nothing at the end of the chain. The view points into the reader's buffers, so use it
// before the next call.
std::optional<std::string_view> RecordChain::Reader::next() {
  if (position_ == block_.size() && blocksRead_ == chain_.blocks_.size()) return std::nullopt;
  size_t prefix = sizeof(uint16_t);
  size_t length = loaded<uint16_t>(take(sizeof(uint16_t)));
  if (length == kLongRecord) {
    prefix += sizeof(uint32_t);
    length = loaded<uint32_t>(take(sizeof(uint32_t)));
  }
  // A length smaller than its own prefix would wrap around in the subtraction below and ask for a
  // huge record.
  if (length < prefix) fail(Message::CacheRecordLength, formatted("%d", length));
  return std::string_view(take(length - prefix), length - prefix);
}

// Joins a piece that is split between blocks: of 10 bytes with 4 left, it copies those 4 and then
// 6 from behind the next header. Copying is needed because the next block replaces the current one
// in the buffer. A chain that ends too early fails in readNextBlock().
const char* RecordChain::Reader::takeAcrossBlocks(size_t size) {
  joined_.clear();
  while (joined_.size() < size) {
    if (position_ == block_.size()) readNextBlock();
    const size_t part = std::min(size - joined_.size(), block_.size() - position_);
    joined_.insert(joined_.end(), &block_[position_], &block_[position_] + part);
    position_ += part;
  }
  return joined_.data();
}

void RecordChain::Reader::readNextBlock() {
  const std::vector<uint32_t>& blocks = chain_.blocks_;
  if (blocksRead_ == blocks.size()) fail(Message::CacheChainCorrupted);
  const bool last = blocksRead_ + 1 == blocks.size();
  std::vector<char>* const kept =
      chain_.keptBlocks_.empty() ? nullptr : &chain_.keptBlocks_[blocksRead_];
  // An empty slot means not kept. A kept block passed the checks below before it was stored, so it
  // needs neither the disk nor another check.
  if (kept && !kept->empty()) {
    block_ = *kept;
    ++blocksRead_;
    position_ = kHeaderBytes;
    return;
  }
  // The last block was written only as far as it was filled, so no more than that is read.
  block_.resize(last ? chain_.filled_ : chain_.file_->blockBytes());
  chain_.file_->read(blocks[blocksRead_++], block_.data(), block_.size());
  const auto header = loaded<BlockHeader>(block_.data());
  TRACE(TM_DETAIL, "dam_readBlock(fdCache=%d, pHstmtBlock=0x%lx) Reading Block:%d. NextBlockNo=%d",
        chain_.file_->descriptor(), &chain_, blocks[blocksRead_ - 1], header.nextBlock);
  // All blocks but the last are full, so the used bytes and the header must add up to what was
  // read. The index has already moved on, so it now names the successor, which the last block
  // doesn't have.
  if (header.usedBytes + kHeaderBytes != block_.size() ||
      header.nextBlock != (last ? 0 : blocks[blocksRead_])) {
    fail(Message::CacheChainCorrupted);
  }
  position_ = kHeaderBytes;
  if (!kept || chain_.blocksToKeep_ == 0) return;
  *kept = block_;
  --chain_.blocksToKeep_;
}

}  // namespace engine
