// Objects as bytes in memory. One function serves both directions: it hands each field to
// `VStream::Transfer`, which stores the field or loads it.
//
// Numbers are little-endian. An int has 4 bytes, a bool 1, a double 8, and a text is its length as
// an int and then its bytes. The record of an object with the signature "Pt", version 1 and the one
// field 7 is:   02 00 00 00 'P' 't'   01 00 00 00   07 00 00 00
#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>

#pragma GCC visibility push(default)

// The bytes end too early, or are not those of the object that is being loaded.
class SerializationError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
  ~SerializationError() override;
};

class VStream {
 public:
  // A stream that stores.
  VStream() = default;
  // A stream that loads from these bytes.
  explicit VStream(std::string bytes);

  bool IsLoading() const { return isLoading_; }
  // What has been stored, or what is being loaded.
  const std::string& Bytes() const { return bytes_; }

  // Loading throws SerializationError when the bytes run out or hold no such value.
  void Transfer(int& value);
  void Transfer(bool& value);
  void Transfer(double& value);
  void Transfer(std::string& value);

 private:
  void transferBytes(void* value, std::size_t size);

  std::string bytes_;
  std::size_t position_ = 0;
  bool isLoading_ = false;
};

// The base of a class whose record begins with its signature and version.
class XSerializable {
 public:
  virtual ~XSerializable();

  // A label for the caller's own use. It is not part of the record.
  virtual void SetName(const std::string& name);
  const std::string& GetName() const { return name_; }

  // A copy that the caller deletes.
  virtual XSerializable* VSClone() const = 0;
  // Stores or loads the whole record, by way of `ForeignProcess`.
  virtual void VSInitSerialization(VStream& stream) = 0;
  virtual const char* VSConcreteSignature() const = 0;

  // Transfers the fields of this base, which has none.
  void Process(VStream& stream);

 private:
  std::string name_;
};

// Stores the signature and the version, or loads them and throws SerializationError when they are
// others. Then has `transferFields` do the rest of `object`.
void ForeignProcess(void* object, unsigned version, VStream& stream,
                    void (*transferFields)(void* object, VStream& stream), const char* signature);

#pragma GCC visibility pop
