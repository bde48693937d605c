#include "providers/datafiles/kept_cases.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>

namespace datafiles {
namespace {

constexpr std::size_t kMostCells = 1 << 17, kMostCellsInAll = 1 << 20;  // of 8 bytes

// Whether every further change of a file will show in its status at once, as on a file server it
// may not. A program that has mapped the file moves its time only by the first change of a page
// since that was last written to the disk. So all are written now, which file systems in memory
// can't do.
bool willShowChanges(const std::string& path) {
  constexpr long kXfs = 0x58465342;
  constexpr auto kWriteAndWait =
      SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
  const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return false;
  FileVersion::awaitWrites(file);
  struct statfs facts;
  const bool willShow = fstatfs(file, &facts) == 0 &&
                        (facts.f_type == EXT4_SUPER_MAGIC || facts.f_type == kXfs ||
                         facts.f_type == BTRFS_SUPER_MAGIC) &&
                        sync_file_range(file, 0, 0, kWriteAndWait) == 0;
  close(file);
  return willShow;
}

// Of a case, in cells.
std::size_t widthOf(const DORV_DataSource& source) {
  const std::unique_ptr<DORV_InputCaseIterator> cases(source.MakeIterator(nullptr));
  return cases->GetObsPointer(source.ColumnCount()) - cases->GetObsPointer(0);
}

struct Known {
  FileVersion version;
  std::weak_ptr<const KeptCases> cases;
};

std::mutex mutex;
std::map<std::string, Known> known;  // by path
std::atomic<std::size_t> cellsInAll = 0;

}  // namespace

// Who doesn't get the mutex at once does without. In a forked child, it may belong to a thread that
// isn't there.
std::shared_ptr<const KeptCases> KeptCases::of(const std::string& path, const FileVersion& version,
                                               const DORV_DataSource& source) {
  const std::unique_lock lock(mutex, std::try_to_lock);
  if (!lock) return nullptr;
  std::erase_if(known, [](const auto& file) { return file.second.cases.expired(); });
  if (const auto file = known.find(path); file != known.end() && file->second.version == version)
    return file->second.cases.lock();

  const std::size_t width = widthOf(source);
  const std::int64_t count = source.RowCount();
  if (count < 0 || width * count > kMostCells || cellsInAll + width * count > kMostCellsInAll ||
      !willShowChanges(path))
    return nullptr;
  const std::unique_ptr<DORV_InputCaseIterator> cases(source.MakeIterator(nullptr));
  const OBS* const start = cases->GetObsPointer(0);
  const std::shared_ptr<KeptCases> kept(new KeptCases);
  kept->width_ = width;
  kept->cells_.reserve(width * count);
  cellsInAll += kept->cells_.capacity();
  while (cases->NextCase() && kept->cells_.size() < width * count)
    kept->cells_.insert(kept->cells_.end(), start, start + width);
  if (kept->cells_.size() < width * count || cases->Tell() != count) return nullptr;
  known[path] = {version, kept};
  return kept;
}

KeptCases::~KeptCases() { cellsInAll -= cells_.capacity(); }

KeptCases::Iterator::Iterator(const DORV_DataSource& source, std::shared_ptr<const KeptCases> kept)
    : DORV_InputCaseIterator(source, nullptr), kept_(std::move(kept)) {}

void KeptCases::Iterator::seekOnly(int variable, double number) {
  next_ = 0;
  wantedCell_ = GetObsPointer(variable) - GetObsPointer(0);
  wanted_ = number;
}

int KeptCases::Iterator::Seek(std::int64_t row) {
  next_ = row;
  wantedCell_ = -1;
  return 1;
}

int KeptCases::Iterator::Next() {
  const std::size_t width = kept_->width_;
  const OBS* const end = kept_->cells_.data() + kept_->cells_.size();
  const OBS* row = kept_->cells_.data() + next_ * width;
  if (wantedCell_ >= 0) {
    while (row < end && row[wantedCell_].NUMBER != wanted_) row += width, ++next_;
  }
  if (row >= end) return 0;
  std::copy_n(row, width, GetObsPointer(0));
  ++next_;
  return 1;
}

}  // namespace datafiles
