// A record is copied out of the ring before it is checked, so it cannot change afterwards.
#include "svclayer/events/ring.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/bytes.h"
#include "platform/descriptor_path.h"
#include "platform/file_properties.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"
#include "svclayer/config/service_places.h"

namespace svclayer {
namespace {

using platform::loadUnaligned;

struct RecordHead {
  uint32_t size, tag;
  int32_t event, time;
  uint32_t sourceLength;
};

constexpr size_t kWord = sizeof(uint32_t);
constexpr size_t kSmallestRecord = sizeof(RecordHead) + sizeof(BREM_AttrList) + kWord;
// A holder needs microseconds, unless the machine is so loaded that it isn't running.
constexpr std::chrono::milliseconds kPatience(1000);

constexpr size_t padded(size_t size) { return (size + kWord - 1) / kWord * kWord; }

[[noreturn]] void fail(int number, const std::string& path) {
  throw std::system_error(number, std::generic_category(), path);
}

// Makes a file that has no rival, with the rights of the open file `like`, if any, and has
// `publish` give it its name. It may be large, so until then it has none by which a kill could
// leave it, if the file system can do that.
template <typename Publish>
void makeFile(const std::string& path, std::string_view head, size_t size,
              const platform::File& like, Publish publish) {
  const std::string draftPath = path + ".new" + std::to_string(gettid());
  unlink(draftPath.c_str());
  platform::File draft = platform::File::tryOpen(std::string(platform::folderOf(path)),
                                                 O_WRONLY | O_TMPFILE, kServiceFileMode);
  const std::string nameless = draft ? platform::pathOfDescriptor(draft.descriptor()) : "";
  if (!platform::pathExists(nameless))
    draft = platform::File::tryOpen(draftPath, O_WRONLY | O_CREAT | O_EXCL, kServiceFileMode);
  if (!draft) fail(errno, path);  // by the draft's name it would be another failure in each process
  int error = posix_fallocate(draft.descriptor(), 0, size);
  if (!error && write(draft.descriptor(), head.data(), head.size()) < 0) error = errno;
  if (!error && like) platform::adoptProperties(draft.descriptor(), like.descriptor());
  if (!error && platform::FileStatus::of(draft.descriptor()).st_nlink == 0 &&
      linkat(AT_FDCWD, nameless.c_str(), AT_FDCWD, draftPath.c_str(), AT_SYMLINK_FOLLOW) != 0)
    error = errno;
  if (!error && !publish(draftPath.c_str())) error = errno;
  unlink(draftPath.c_str());
  if (error) fail(error, path);
}

std::optional<uint32_t> plausibleSize(uint32_t size, uint64_t room) {
  if (size < kSmallestRecord || size > room || size % kWord != 0) return std::nullopt;
  return size;
}

}  // namespace

SharedFile::~SharedFile() {
  // In a forked child, a device has kept the number for us.
  if (unshared_ && !unshared_->isReused()) *file_ = {};
}

std::unique_ptr<SharedFile> SharedFile::openOrCreate(const std::string& path, std::string_view head,
                                                     size_t size, std::span<const uid_t> accounts,
                                                     const std::string& like) {
  platform::File file = platform::tryOpenTrusted(path, O_RDWR, 0, accounts);
  if (!file && errno == ENOENT) {
    const platform::File model =
        like.empty() ? platform::File() : platform::tryOpenTrusted(like, O_RDONLY, 0, accounts);
    makeFile(path, head, size, model, [&](const char* draft) {
      // If another process was faster, its file is as good. Not every file system has the first.
      return renameat2(AT_FDCWD, draft, AT_FDCWD, path.c_str(), RENAME_NOREPLACE) == 0 ||
             errno == EEXIST || link(draft, path.c_str()) == 0 || errno == EEXIST;
    });
    file = platform::tryOpenTrusted(path, O_RDWR, 0, accounts);
  }
  if (!file) fail(errno, path);
  return std::make_unique<SharedFile>(std::move(file));
}

void SharedFile::replace(std::string_view head, size_t size, const std::string& oldOnesName) const {
  const char* path = file_->path().c_str();
  makeFile(file_->path(), head, size, *file_, [&](const char* draft) {
    if (oldOnesName.empty()) return rename(draft, path) == 0;
    // In one step, if the file system can.
    if (renameat2(AT_FDCWD, draft, AT_FDCWD, path, RENAME_EXCHANGE) == 0)
      return rename(draft, oldOnesName.c_str()) == 0;
    return rename(path, oldOnesName.c_str()) == 0 && rename(draft, path) == 0;
  });
}

void SharedFile::read(uint64_t offset, void* target, size_t size) const {
  const size_t found = file_->readAt(offset, target, size);
  std::memset(static_cast<char*>(target) + found, 0, size - found);
}

bool SharedFile::isInUse() const {
  const auto status = platform::FileStatus::of(file_->descriptor());
  return status.st_nlink > 0 && size_t(status.st_size) >= size_;
}

bool SharedFile::isInPlace() const {
  return platform::FileStatus::of(file_->path())
      .isSameFile(platform::FileStatus::of(file_->descriptor()));
}

bool SharedFile::lock() {
  if (!isOpen()) return false;
  constexpr auto kExclusive = platform::File::Lock::kExclusive;
  if (!unshared_) unshared_.emplace(file_->descriptor());
  hasGivenUp_ = !(hasGivenUp_ ? file_->tryLock(kExclusive) : file_->tryLock(kExclusive, kPatience));
  return !hasGivenUp_;
}

void RecordBatch::add(const EventView& event, uint32_t tag) {
  BREM_AttrList list = event.attributes ? *event.attributes : BREM_AttrList{sizeof list, 0, 0};
  list.allocated = list.used;
  const size_t listStart = sizeof(RecordHead) + padded(event.source.size());
  const RecordHead head{uint32_t(listStart + list.used + kWord), tag, event.id, event.time,
                        uint32_t(event.source.size())};
  bytes_.resize(bytes_.size() + head.size);
  char* record = bytes_.data() + bytes_.size() - head.size;
  std::memcpy(record, &head, sizeof head);
  event.source.copy(record + sizeof head, event.source.size());
  if (event.attributes) std::memcpy(record + listStart, event.attributes, list.used);
  std::memcpy(record + listStart, &list, sizeof list);
  std::memcpy(record + head.size - kWord, &head.size, kWord);
}

void RecordBatch::setTag(std::span<char> record, uint32_t tag) {
  std::memcpy(record.data() + offsetof(RecordHead, tag), &tag, sizeof tag);
}

size_t RecordBatch::sizeOfFirst(std::span<const char> records) {
  return loadUnaligned<uint32_t>(records.data());
}

void Ring::write(uint64_t position, std::span<const char> records) const {
  const size_t offset = position % capacity_;
  const size_t first = std::min(records.size(), capacity_ - offset);
  file_->write(start_ + offset, records.data(), first);
  if (first < records.size()) file_->write(start_, records.data() + first, records.size() - first);
}

void Ring::copyOut(uint64_t position, void* target, size_t size) const {
  const size_t offset = position % capacity_;
  const size_t first = std::min(size, capacity_ - offset);
  file_->read(start_ + offset, target, first);
  if (first < size) file_->read(start_, static_cast<char*>(target) + first, size - first);
}

uint32_t Ring::wordAt(uint64_t position) const {
  uint32_t word;
  copyOut(position, &word, sizeof word);
  return word;
}

uint32_t Ring::tagAt(uint64_t position) const {
  return wordAt(position + offsetof(RecordHead, tag));
}

std::optional<uint32_t> Ring::sizeAt(uint64_t position, uint64_t room) const {
  return plausibleSize(wordAt(position), std::min<uint64_t>(room, capacity()));
}

std::optional<uint32_t> Ring::sizeBefore(uint64_t position, uint64_t room) const {
  return plausibleSize(wordAt(position - kWord), std::min<uint64_t>(room, capacity()));
}

std::optional<Ring::Record> Ring::read(uint64_t position, uint64_t room) {
  const auto size = sizeAt(position, room);
  if (!size) return std::nullopt;
  if (copy_.size() < *size) copy_.resize(*size);
  const char* record = copy_.data();
  copyOut(position, copy_.data(), *size);

  const auto head = loadUnaligned<RecordHead>(record);
  const size_t listStart = sizeof head + padded(head.sourceLength), listEnd = *size - kWord;
  if (head.size != *size || loadUnaligned<uint32_t>(record + listEnd) != *size ||
      listStart > listEnd || !BREM_AttrList_IsValid(record + listStart, listEnd - listStart))
    return std::nullopt;
  Record result{*size, head.tag, {}};
  result.event.id = head.event;
  result.event.time = head.time;
  result.event.source = {record + sizeof head, head.sourceLength};
  result.event.attributes = reinterpret_cast<const BREM_AttrList*>(record + listStart);
  return result;
}

}  // namespace svclayer
