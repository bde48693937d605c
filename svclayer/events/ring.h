// What the queue and the trace have in common: a file that several processes share, and in it a
// ring of events. A position counts the bytes that were ever written, and lies at its remainder in
// the ring; a record may run over the ring's end. A record is
//
//   size, tag, event, time, length of the source     five words
//   the source, padded to a whole word
//   the attribute list, as it lies in memory
//   size                                             again, for whoever reads backwards
//
// Any process may have written there, so nothing that is read is believed. Nor is the file mapped:
// whoever cut it short would kill all who touch the mapping.
#pragma once

#include <cstring>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "platform/kept_file.h"
#include "platform/unshared_descriptor.h"
#include "svclayer/events/event.h"

namespace svclayer {

// What fails here is a std::system_error.
class SharedFile {
 public:
  explicit SharedFile(platform::File file) : file_(std::move(file)), size_(file_->size()) {}
  SharedFile(const SharedFile&) = delete;
  ~SharedFile();

  // Opens the file for writing, if it belongs to this user, to root or to one of `accounts`. A
  // missing one is made with `head` and then zeros, all of it allocated, so that nobody meets a
  // full disk later. Nobody sees it half made. It gets the rights of the file at `like`, if there
  // is one.
  static std::unique_ptr<SharedFile> openOrCreate(const std::string& path, std::string_view head,
                                                  size_t size, std::span<const uid_t> accounts,
                                                  const std::string& like = {});

  // For the holder of the lock: puts a new file in the place of this damaged one, whose owner and
  // rights it keeps. With `oldOnesName`, the old one stays under that name.
  void replace(std::string_view head, size_t size, const std::string& oldOnesName = {}) const;

  const platform::File& file() const { return *file_; }
  // When it was opened.
  size_t size() const { return size_; }
  bool isWhole() const { return file_->size() >= size_; }
  // The same, and it hasn't been deleted.
  bool isInUse() const;
  // False once somebody has moved it away, as folders of logs are, or laid another in its place.
  bool isInPlace() const;
  // False once the application has closed it, as daemons do, even if a file of its own has got the
  // number; and in a forked child.
  bool isOpen() const { return file_.isOpen(); }

  // What has been cut off reads as zeros.
  void read(uint64_t offset, void* target, size_t size) const;
  void write(uint64_t offset, const void* bytes, size_t size) const {
    file_->writeAt(offset, bytes, size);
  }
  template <typename Record>
  Record load(uint64_t offset) const {
    Record record;
    read(offset, &record, sizeof record);
    return record;
  }
  // For what another process may be writing at this moment: reads until it stays the same.
  template <typename Record>
  Record loadSettled(uint64_t offset) const {
    for (Record record = load<Record>(offset);;) {
      const Record again = load<Record>(offset);
      if (std::memcmp(&record, &again, sizeof record) == 0) return record;
      record = again;
    }
  }
  template <typename Record>
  void store(uint64_t offset, const std::type_identity_t<Record>& record) const {
    write(offset, &record, sizeof record);
  }

  // Keeps other processes out, but not other threads. False when the holder seems frozen; it is
  // then not waited for again until it has let go. False, too, if the file isn't open: the lock
  // would be another file's. A forked child has only /dev/null here, or it would keep the lock when
  // this process is killed.
  bool lock();
  void unlock() { file_->unlock(); }

 private:
  platform::KeptFile file_;
  size_t size_;
  bool hasGivenUp_ = false;
  std::optional<platform::UnsharedDescriptor> unshared_;
};

// Records on their way into a ring.
class RecordBatch {
 public:
  void add(const EventView& event, uint32_t tag = 0);
  bool empty() const { return bytes_.empty(); }
  void clear() { bytes_.clear(); }
  std::span<const char> bytes() const { return bytes_; }

  // Calls `use` with the bytes of each record.
  template <typename Use>
  void forEach(Use use) {
    for (std::span<char> rest = bytes_; !rest.empty();) {
      const size_t size = sizeOfFirst(rest);
      use(rest.first(size));
      rest = rest.subspan(size);
    }
  }
  static void setTag(std::span<char> record, uint32_t tag);

 private:
  static size_t sizeOfFirst(std::span<const char> records);
  std::vector<char> bytes_;
};

class Ring {
 public:
  struct Record {
    uint32_t size;
    uint32_t tag;
    // Valid until the next read.
    EventView event;
  };

  // The part of a file from `start` on. The file must outlive it.
  Ring(const SharedFile& file, uint64_t start, size_t capacity)
      : file_(&file), start_(start), capacity_(capacity) {}

  size_t capacity() const { return capacity_; }
  // As many records as have room.
  void write(uint64_t position, std::span<const char> records) const;

  // These give nothing unless a sound record lies there, within `room` bytes.
  std::optional<uint32_t> sizeAt(uint64_t position, uint64_t room) const;
  std::optional<uint32_t> sizeBefore(uint64_t position, uint64_t room) const;
  std::optional<Record> read(uint64_t position, uint64_t room);
  uint32_t tagAt(uint64_t position) const;

 private:
  void copyOut(uint64_t position, void* target, size_t size) const;
  uint32_t wordAt(uint64_t position) const;

  const SharedFile* file_;
  uint64_t start_;
  size_t capacity_;
  std::vector<char> copy_;
};

}  // namespace svclayer
