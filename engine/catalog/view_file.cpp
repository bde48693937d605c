// The view file is small, so it is read and written whole.
#include "engine/catalog/view_file.h"

#include <cerrno>

#include "engine/base/connection.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/storage/record_files.h"
#include "platform/descriptor_path.h"
#include "platform/file.h"
#include "platform/file_system.h"
#include "platform/successor.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// Keeps the views of a schema folder as a vector of records. Constructing a ViewFile reads and
// decodes the whole file; find, add and remove then work on the vector alone, and save encodes all
// of it and puts a new file in the place of the old one. What save writes is what was read plus
// the changes made since, so a change that another writer saved in between would be lost.
constexpr std::string_view kTag = "View Definition";
constexpr size_t kCountBytes = 4;
constexpr size_t kTagBytes = 32;
// With the ending zero, so a name has at most 128 bytes of UTF-8.
constexpr size_t kNameBytes = 129;
// Three names and the zero byte: 3 * 129 + 1 = 388. With the two bytes of the length, the text
// begins at 390.
constexpr size_t kLengthAt = 3 * kNameBytes + 1;
constexpr size_t kLengthBytes = 2;
constexpr size_t kMaxTextBytes = 65535;
// Whoever may write the folder could else have others run out of memory.
constexpr size_t kMostBytes = 64 << 20;

// Goes from the last byte to the first: 2C 01 gives 1, then 1 << 8 | 0x2C = 300. The cast keeps a
// byte above 7F from being extended with its sign.
size_t readNumber(std::string_view bytes) {
  size_t number = 0;
  for (size_t i = bytes.size(); i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[i]);
  return number;
}

// Drops silently what doesn't fit into `bytes`, so the caller has to check the range; `add` does
// so for the length of a text.
void writeNumber(std::string& out, size_t number, size_t bytes) {
  for (; bytes > 0; --bytes, number >>= 8) out += static_cast<char>(number);
}

// The text must not be longer than `bytes`: the difference is unsigned and would wrap around to a
// huge count.
void writePadded(std::string& out, std::string_view text, size_t bytes) {
  out.append(text).append(bytes - text.size(), '\0');
}

}  // namespace

ViewFile::ViewFile(const std::string& folder) : path_(folder + "view.dat") {
  try {
    platform::lookUpAnew(path_);
    platform::File file = platform::tryOpenShared(path_);
    // Only a file that doesn't exist counts as empty. Any other error in opening, and a file that
    // decode rejects, goes on to the failure below.
    if (file ? decode(file.readRest(kMostBytes)) : errno == ENOENT) return;
  } catch (const std::system_error& error) {
    TRACE(TM_ERROR, "%s", error.what());
  }
  TRACE(TM_ERROR, "view_record_operation_nts():View file read error");
  fail(Message::CannotOpenViewFile, path_);
}

bool ViewFile::decode(std::string_view bytes) {
  // The size is checked first, since substr throws for a start behind the end.
  if (bytes.size() < kCountBytes + kTagBytes || !bytes.substr(kCountBytes).starts_with(kTag)) {
    return false;
  }
  size_t count = readNumber(bytes.substr(0, kCountBytes));
  bytes.remove_prefix(kCountBytes + kTagBytes);
  // Nothing is allocated ahead by the count, so one that is too high merely ends at the next size
  // check. Bytes behind the last counted record are ignored.
  for (; count > 0; --count) {
    if (bytes.size() < kLengthAt + kLengthBytes) return false;
    ViewRecord& record = records_.emplace_back();
    size_t at = 0;
    for (std::string* name : {&record.qualifier, &record.owner, &record.name}) {
      // The search stays within the 129 bytes of the name, so a name without a zero is found out
      // instead of running on into the next one.
      const size_t length = bytes.substr(at, kNameBytes).find('\0');
      if (length == bytes.npos) return false;
      *name = bytes.substr(at, length);
      at += kNameBytes;
    }
    const size_t length = readNumber(bytes.substr(kLengthAt, kLengthBytes));
    bytes.remove_prefix(kLengthAt + kLengthBytes);
    if (bytes.size() < length) return false;
    record.text = bytes.substr(0, length);
    bytes.remove_prefix(length);
  }
  return true;
}

// Names are compared as wide text, as the schema database compares those of the same views.
const ViewRecord* ViewFile::find(const ObjectName& name) const {
  auto same = [](const std::string& a, std::u16string_view b) {
    return sameName(platform::toUtf16(a), b);
  };
  // With an empty owner the first match wins, which is the oldest view of that name.
  for (const ViewRecord& record : records_) {
    if (same(record.name, name.name) && same(record.qualifier, name.qualifier) &&
        (name.owner.empty() || same(record.owner, name.owner))) {
      return &record;
    }
  }
  return nullptr;
}

void ViewFile::add(const ObjectName& name, std::u16string_view text) {
  using platform::toUtf8;
  ViewRecord record{toUtf8(name.qualifier), toUtf8(name.owner), toUtf8(name.name), toUtf8(text)};
  // Measured after the conversion, as the file counts bytes of UTF-8: 65 times "é" are 130 bytes
  // and too long.
  if (std::max({record.qualifier.size(), record.owner.size(), record.name.size()}) >= kNameBytes) {
    fail(Message::IdentifierTooLong);
  }
  if (record.text.size() > kMaxTextBytes) fail(Message::TranslatedQueryTooLong, kMaxTextBytes);
  records_.push_back(std::move(record));
}

bool ViewFile::remove(const ObjectName& name) {
  const ViewRecord* record = find(name);
  // `find` points into records_, so its distance from the start is the index.
  if (record) records_.erase(records_.begin() + (record - records_.data()));
  return record;
}

void ViewFile::save(const FolderLock& lock) const {
  lock.confirmChange("view.dat");
  std::string bytes;
  writeNumber(bytes, records_.size(), kCountBytes);
  writePadded(bytes, kTag, kTagBytes);
  for (const ViewRecord& record : records_) {
    writePadded(bytes, record.qualifier, kNameBytes);
    writePadded(bytes, record.owner, kNameBytes);
    // The additional byte is the zero byte in front of the length.
    writePadded(bytes, record.name, kNameBytes + 1);
    writeNumber(bytes, record.text.size(), kLengthBytes);
    bytes += record.text;
  }
  // The constructor refuses a file above this size, so a longer one could be saved but never
  // opened again.
  if (bytes.size() > kMostBytes)
    failWithText(Message::General, formatted("The file <%s> has no room for another view.", path_));
  try {
    platform::File old = platform::tryOpenShared(path_, O_RDWR);
    // Whoever may write the folder may replace a file that he can't write.
    if (!old && errno == EACCES) old = platform::File::tryOpen(path_, O_PATH | O_NOFOLLOW);
    // errno is that of the last attempt to open, so nothing may come between. With ENOENT there is
    // no old file, and the successor gets -1 for it.
    if (!old && errno != ENOENT) fail(Message::CannotOpenViewFile, path_);
    // What serves a FUSE mount moves a replaced file away while that is open, and after a sleep
    // this would be another machine's new one.
    if (platform::File place =
            platform::File::tryOpen(platform::pathOfDescriptor(old.descriptor()), O_PATH))
      old = std::move(place);
    // By the file itself: its name may have become a link to another one by now.
    platform::Successor successor(old ? old.descriptor() : -1, path_);
    failIfReadersLoseIt(successor);
    // The content is complete before takeOver gives it the name, so readers meet either the old
    // file or the new one.
    successor.file().write(bytes);
    successor.prepare();
    lock.confirmChange("view.dat");  // once more, as the machine may have slept
    successor.takeOver();
  } catch (const std::system_error& error) {
    TRACE(TM_ERROR, "view_record_operation_nts():View file write error. %s", error.what());
    // The more telling messages come first; the general one is for what they let pass.
    failIfDiskIsFull(error.code().value());
    failIfProtected(error.code().value(), path_);
    fail(Message::CannotOpenViewFile, path_);
  }
}

// With two views, 2 gives the second and 3 nothing, while 0 and below give an empty record. ssize
// keeps the comparison signed, so a negative index isn't taken for a huge one.
std::optional<ViewRecord> readViewDefinition(const DamConn& connection, int index) {
  const ViewFile file(connection.schemaPath);
  if (index > std::ssize(file.records())) return std::nullopt;
  return index < 1 ? ViewRecord() : file.records()[index - 1];
}

}  // namespace engine
