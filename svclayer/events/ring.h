// What the queue and the trace have in common: a file that several processes map, and in it a ring
// of events. A position counts the bytes that were ever written, and lies at its remainder in the
// ring; a record may run over the ring's end. A record is
//
//   size, tag, event, time, length of the source     five words
//   the source, padded to a whole word
//   the attribute list, as it lies in memory
//   size                                             again, for whoever reads backwards
//
// Any process may have written there, so nothing that is read is believed.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "platform/file.h"
#include "svclayer/events/event.h"

namespace svclayer {

// A word of a mapped file, which other processes change.
template <typename Word>
Word loadShared(const Word& word) {
  return std::atomic_ref(const_cast<Word&>(word)).load();
}
template <typename Word>
void storeShared(Word& word, std::type_identity_t<Word> value) {
  std::atomic_ref(word).store(value);
}

// What fails here is a std::system_error.
class SharedFile {
 public:
  // Maps the whole of an existing file; an empty one has no bytes.
  SharedFile(platform::File file, bool forWriting);
  SharedFile(const SharedFile&) = delete;
  ~SharedFile();

  // Opens the file for writing. A missing one is made with `head` and then zeros, all of it
  // allocated: a full disk could otherwise kill whoever writes to the mapping. Nobody sees it half
  // made.
  static std::unique_ptr<SharedFile> openOrCreate(const std::string& path, std::string_view head,
                                                  size_t size);

  std::span<char> bytes() const { return bytes_; }
  const platform::File& file() const { return file_; }
  // False once the file has been cut short, when touching the mapping would kill the process.
  bool isWhole() const;
  // The same, and it hasn't been deleted.
  bool isInUse() const;

  // Keeps other processes out, but not other threads. False when the holder seems frozen; it is
  // then not waited for again until it has let go.
  bool lock();
  void unlock() { file_.unlock(); }
  // Takes the mapped pages off this process's account; the file keeps them.
  void releasePages() const;

 private:
  platform::File file_;
  std::span<char> bytes_;
  bool hasGivenUp_ = false;
};

// Records on their way into a ring.
class RecordBatch {
 public:
  void add(const EventView& event, uint32_t tag = 0);
  bool empty() const { return bytes_.empty(); }
  void clear() { bytes_.clear(); }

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

  explicit Ring(std::span<char> bytes = {}) : bytes_(bytes) {}

  size_t capacity() const { return bytes_.size(); }
  void write(uint64_t position, std::span<const char> record);

  // These give nothing unless a sound record lies there, within `room` bytes.
  std::optional<uint32_t> sizeAt(uint64_t position, uint64_t room) const;
  std::optional<uint32_t> sizeBefore(uint64_t position, uint64_t room) const;
  std::optional<Record> read(uint64_t position, uint64_t room);
  uint32_t tagAt(uint64_t position) const;

 private:
  void copyOut(uint64_t position, void* target, size_t size) const;
  uint32_t wordAt(uint64_t position) const;

  std::span<char> bytes_;
  std::vector<char> copy_;
};

}  // namespace svclayer
