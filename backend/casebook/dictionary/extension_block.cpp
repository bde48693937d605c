// Extension blocks, their reader, and a dictionary's operations on them.
#include "casebook/extension_block.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "backend/casebook/dictionary/data_source_record.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "hostlayer/contract.h"
#include "platform/bytes.h"

namespace {

// The highest type that data files give a meaning.
constexpr int kHighestKnownType = 25;

}  // namespace

DORV_ExtensionImpl::DORV_ExtensionImpl(int subtype, int elementSize, long count,
                                       const void* content)
    : subtype_(subtype), elementSize_(elementSize) {
  // Comes after the element size is set, because append multiplies by it. With a count of 0 the
  // content may be null.
  append(count, content);
}

DORV_ExtensionImpl::~DORV_ExtensionImpl() = default;

DORV_ExtensionImpl& DORV_ExtensionImpl::Subtype(int subtype) {
  subtype_ = subtype;
  return *this;
}

DORV_ExtensionImpl& DORV_ExtensionImpl::ElementSize(int bytes) {
  elementSize_ = bytes;
  return *this;
}

// The last four bytes as a number in the machine's byte order, or 0 for a shorter block.
long DORV_ExtensionImpl::Hash() const {
  if (content_.size() < sizeof(std::int32_t)) return 0;
  return platform::loadUnaligned<std::int32_t>(&content_[content_.size() - sizeof(std::int32_t)]);
}

// The count is in elements, so 2 elements of size 2 copy 4 bytes. A count or size of 0 or less
// adds nothing and doesn't read the pointer.
void DORV_ExtensionImpl::append(long count, const void* elements) {
  if (count > 0 && elementSize_ > 0)
    content_.append(static_cast<const char*>(elements), count * elementSize_);
}

// Shares the dictionary's block instead of copying it. For a missing type it makes an empty block,
// so Type() still gives the type asked for.
DORV_DataSource::Extension::Extension(const DORV_DataSource& source, int type) {
  if (source.HasExtension(type))
    block_ = source.pData->extensions.at(type);
  else
    block_ = new DORV_ExtensionImpl(type, 1, 0, nullptr);
}

int DORV_DataSource::Extension::Type() const { return block_.IsValid() ? block_->Subtype() : -1; }

int DORV_DataSource::Extension::ElementSize() const {
  return block_.IsValid() ? block_->ElementSize() : 0;
}

// Counts whole elements; bytes left over at the end don't count.
long DORV_DataSource::Extension::Length() const {
  return ElementSize() > 0 ? block_->Length() / ElementSize() : 0;
}

std::string DORV_DataSource::Extension::Elements() const {
  REQUIRE(block_.IsValid());
  return block_->Elements();
}

// The position counts elements, not bytes, and moves on with each call. A result of 0 means either
// the end or a buffer too small for one element.
long DORV_DataSource::Extension::GetNext(void* buffer, long bytes) {
  const int size = ElementSize();
  const long count = size > 0 ? std::min(bytes / size, Length() - position_) : 0;
  if (count <= 0) return 0;
  std::memcpy(buffer, &block_->Elements()[position_ * size], count * size);
  position_ += count;
  return count;
}

// Compares type and bytes but not the element size, so four bytes are equal whether held as one
// element or four. A reader without a block equals just another without one.
bool operator==(const DORV_DataSource::Extension& left, const DORV_DataSource::Extension& right) {
  if (!left.Impl().IsValid() || !right.Impl().IsValid()) return left.Impl() == right.Impl();
  return left.Type() == right.Type() && left.Impl()->Elements() == right.Impl()->Elements();
}

bool DORV_DataSource::HasExtension(int type) const {
  const auto found = pData->extensions.find(type);
  return found != pData->extensions.end() && found->second->Length() > 0;
}

void DORV_DataSource::SetExtension(int type, int elementSize, long nElements, const void* content) {
  REQUIRE(nElements >= 0);
  REQUIRE_AS(nElements == 0 || content, "(nElements==0) >= (content==0)");
  // A size below 1 is raised to 1, so that the content isn't dropped by append.
  SetExtension(
      type, Extension(new DORV_ExtensionImpl(type, std::max(elementSize, 1), nElements, content)));
}

// Stores a shared handle to the block, or removes the type if there are no elements. Removal
// doesn't lower the highest type, so MaxExtensionType still counts it.
void DORV_DataSource::SetExtension(int type, Extension extension) {
  REQUIRE(0 <= type);
  if (extension.Length() > 0) {
    pData->extensions[type] = extension.Impl();
    pData->highestExtensionType = std::max(pData->highestExtensionType, type);
  } else {
    pData->extensions.erase(type);
  }
  pData->noteChange();
}

void DORV_DataSource::SetExtension(const Extension& extension) {
  // A reader without a block has no type to store under, so nothing is set, though the call still
  // counts as a change.
  if (extension.Impl().IsValid()) SetExtension(extension.Type(), extension);
  pData->noteChange();
}

void DORV_DataSource::ExtendExtension(int type, long nElements, const void* content) {
  REQUIRE(HasExtension(type));
  REQUIRE(nElements >= 0);
  // Other dictionaries and readers may hold the same block. Unshared() gives this dictionary its
  // own before it grows, and they keep the old content.
  if (nElements > 0) pData->extensions.at(type).Unshared()->append(nElements, content);
  pData->noteChange();
}

long DORV_DataSource::ExtensionHash(int type) const {
  return HasExtension(type) ? pData->extensions.at(type)->Hash() : 0;
}

int DORV_DataSource::MaxExtensionType() const {
  // Never below the known types, even for a dictionary without blocks.
  return std::max(pData->highestExtensionType, kHighestKnownType);
}

std::vector<int> casebook::WholeDictionary::extensionTypes(const DORV_DataSource& source) {
  std::vector<int> types;
  for (const auto& [type, block] : source.pData->extensions)
    if (block->Length() > 0) types.push_back(type);
  return types;
}
