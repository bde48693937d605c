// Storing and loading values. The machines that we run on have the byte order of the records.
#include "hostlayer/serialization.h"

#include <bit>
#include <climits>
#include <utility>

// Turns ints, doubles, truth values and texts into a run of bytes and back. A VStream made from
// bytes loads, and the same Transfer calls then fill the values that they would otherwise store,
// so one function can list an object's fields for both directions. Nothing in the bytes tells the
// fields apart, so loading has to ask for them in the order of storing. ForeignProcess puts a
// signature and a version in front, to catch bytes of another kind.
static_assert(std::endian::native == std::endian::little && sizeof(int) == 4);

namespace {

constexpr char kTooShort[] = "The serialized data ends too early";

}  // namespace

SerializationError::~SerializationError() = default;

VStream::VStream(std::string bytes) : bytes_(std::move(bytes)), isLoading_(true) {}

void VStream::transferBytes(void* value, std::size_t size) {
  if (!isLoading_) {
    bytes_.append(static_cast<const char*>(value), size);
    return;
  }
  // position_ never passes the end, so the subtraction can't wrap.
  if (size > bytes_.size() - position_) throw SerializationError(kTooShort);
  position_ += bytes_.copy(static_cast<char*>(value), size, position_);
}

void VStream::Transfer(int& value) { transferBytes(&value, sizeof value); }

void VStream::Transfer(double& value) { transferBytes(&value, sizeof value); }

void VStream::Transfer(bool& value) {
  // On loading, the caller's value may not be set yet, so it isn't read.
  unsigned char byte = !isLoading_ && value;
  transferBytes(&byte, sizeof byte);
  if (byte > 1) throw SerializationError("The serialized data has no truth value here");
  if (isLoading_) value = byte;
}

void VStream::Transfer(std::string& value) {
  if (value.size() > INT_MAX) throw SerializationError("The text is too long to be serialized");
  // The text "ab" becomes six bytes: 2, 0, 0, 0, 'a', 'b'.
  int length = static_cast<int>(value.size());
  Transfer(length);
  if (isLoading_) {
    // Checked before the resize, so that a damaged length can't claim up to 2 GB of memory.
    if (length < 0 || std::cmp_greater(length, bytes_.size() - position_))
      throw SerializationError(kTooShort);
    value.resize(length);
  }
  transferBytes(value.data(), value.size());
}

XSerializable::~XSerializable() = default;

void XSerializable::SetName(const std::string& name) { name_ = name; }

void XSerializable::Process(VStream&) {}

void ForeignProcess(void* object, unsigned version, VStream& stream,
                    void (*transferFields)(void* object, VStream& stream), const char* signature) {
  std::string storedSignature = signature;
  int storedVersion = static_cast<int>(version);
  stream.Transfer(storedSignature);
  stream.Transfer(storedVersion);
  // On storing, this compares the values with themselves and passes.
  if (storedSignature != signature || static_cast<unsigned>(storedVersion) != version) {
    throw SerializationError("The serialized data is not version " + std::to_string(version) +
                             " of " + signature);
  }
  transferFields(object, stream);
}
