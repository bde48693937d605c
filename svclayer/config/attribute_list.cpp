// The memory form of attribute lists. Entries are aligned to 4 bytes only, so values are read and
// written with memcpy. Padding is zero, which lets two entries be compared as bytes.
#include "svclayer/config/attribute_list.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "platform/bytes.h"
#include "svclayer/runtime/memory.h"

namespace {

constexpr size_t kGrowthStep = 128;
constexpr size_t kAlignment = 8;
constexpr size_t kMaxListSize = INT32_MAX;

constexpr size_t roundUp(size_t size, size_t step) { return (size + step - 1) / step * step; }

const char* bytesOf(const void* start) { return static_cast<const char*>(start); }
const char* valueOf(const BREM_Attr* entry) { return bytesOf(entry + 1); }
BREM_Attr* entryAt(const BREM_AttrList* list, size_t offset) {
  return reinterpret_cast<BREM_Attr*>(const_cast<char*>(bytesOf(list)) + offset);
}

using platform::loadUnaligned;

template <typename T>
std::string_view viewOfBytes(const T& value) {
  return {bytesOf(&value), sizeof value};
}

// An entry that is yet to be written. Only a binary value has both parts.
struct Draft {
  uint32_t id;
  uint32_t type;
  std::string_view value;
  std::string_view rest = {};

  size_t size() const {
    return roundUp(sizeof(BREM_Attr) + value.size() + rest.size(), kAlignment);
  }

  BREM_Attr* writeTo(void* place) const {
    auto* entry = static_cast<BREM_Attr*>(std::memset(place, 0, size()));
    *entry = {static_cast<uint32_t>(size()), id, type};
    std::ranges::copy(rest, std::ranges::copy(value, reinterpret_cast<char*>(entry + 1)).out);
    return entry;
  }
};

Draft draftOf(uint32_t id, const char* text) {
  if (!text) text = "";
  return {id, kBREM_TYPE_STRING, {text, std::strlen(text) + 1}};
}

Draft draftOf(const BREM_Attr* entry) {
  return {entry->id, entry->type, {valueOf(entry), entry->size - sizeof(BREM_Attr)}};
}

// The bytes that a value of the type has at least; 0 for an unknown type.
size_t fixedSizeOf(uint32_t type) {
  switch (type) {
    case kBREM_TYPE_STRING:
    case kBREM_TYPE_BOOLEAN: return 1;
    case kBREM_TYPE_INTEGER:
    case kBREM_TYPE_TIME:
    case kBREM_TYPE_BINARY: return sizeof(int32_t);
    case kBREM_TYPE_DOUBLE: return sizeof(double);
  }
  return 0;
}

bool isWellFormed(uint32_t type, std::string_view value) {
  if (fixedSizeOf(type) == 0 || value.size() < fixedSizeOf(type)) return false;
  if (type == kBREM_TYPE_STRING) return value.find('\0') != value.npos;
  return type != kBREM_TYPE_BINARY ||
         loadUnaligned<uint32_t>(value.data()) <= value.size() - sizeof(uint32_t);
}

void* allocate(size_t size) { return size <= kMaxListSize ? MMFLAT_NewClear(size) : nullptr; }

void wipeAndFree(void* block, size_t size) {
  explicit_bzero(block, size);
  MMFLAT_Free(block);
}

BREM_Attr* create(const Draft& draft) {
  void* place = allocate(draft.size());
  return place ? draft.writeTo(place) : nullptr;
}

// An empty list with room for `used` bytes.
BREM_AttrList* allocateList(size_t used) {
  const size_t size = sizeof(BREM_AttrList) +
                      roundUp(std::max<size_t>(used - sizeof(BREM_AttrList), 1), kGrowthStep);
  auto* list = static_cast<BREM_AttrList*>(allocate(size));
  if (list) *list = {sizeof(BREM_AttrList), static_cast<uint32_t>(size), 0};
  return list;
}

// Builds a new block in which `draft` stands in place of the `removed` bytes at `offset`. The old
// block goes last, because the draft may point into it.
BREM_Attr* rebuild(BREM_AttrList** list, size_t offset, size_t removed, const Draft& draft) {
  const BREM_AttrList* old = *list;
  const size_t used = old->used - removed + draft.size();
  // Long lists double, so that filling one takes linear time.
  const size_t kLong = 64 * kGrowthStep;
  // But not for one huge value, which says nothing about how many more will come.
  BREM_AttrList* fresh = allocateList(used > kLong && draft.size() < used / 2 ? 2 * used : used);
  if (!fresh) return nullptr;
  fresh->used = used;
  fresh->count = old->count + (removed == 0);
  std::memcpy(fresh + 1, old + 1, offset - sizeof(BREM_AttrList));
  std::memcpy(entryAt(fresh, offset + draft.size()), entryAt(old, offset + removed),
              old->used - offset - removed);
  BREM_Attr* entry = draft.writeTo(entryAt(fresh, offset));
  BREM_AttrList_Destroy(std::exchange(*list, fresh));
  return entry;
}

BREM_Attr* append(BREM_AttrList** list, const Draft& draft) {
  if (!*list && BREM_AttrList_Create(list) != 0) return nullptr;
  const size_t offset = (*list)->used;
  if (offset + draft.size() > (*list)->allocated) return rebuild(list, offset, 0, draft);
  (*list)->used += draft.size();
  ++(*list)->count;
  return draft.writeTo(entryAt(*list, offset));
}

// 0 when the entry is not of the list.
size_t offsetOf(const BREM_AttrList* list, const BREM_Attr* entry) {
  for (const BREM_Attr* each = BREM_AttrList_GetFirst(list); each;
       each = BREM_AttrList_GetNext(list, each))
    if (each == entry) return bytesOf(each) - bytesOf(list);
  return 0;
}

const BREM_Attr* findFrom(const BREM_AttrList* list, uint32_t id, const BREM_Attr* entry) {
  while (entry && entry->id != id) entry = BREM_AttrList_GetNext(list, entry);
  return entry;
}

}  // namespace

BREM_Attr* BREM_Attr_Create(uint32_t id, uint32_t type, const void* value) {
  if (!value || fixedSizeOf(type) == 0) return nullptr;
  if (type == kBREM_TYPE_STRING) return create(draftOf(id, bytesOf(value)));
  const size_t extra = type == kBREM_TYPE_BINARY ? loadUnaligned<uint32_t>(value) : 0;
  return create({id, type, {bytesOf(value), fixedSizeOf(type) + extra}});
}

BREM_Attr* BREM_Attr_CreateInteger(uint32_t id, int32_t value) {
  return BREM_Attr_Create(id, kBREM_TYPE_INTEGER, &value);
}
BREM_Attr* BREM_Attr_CreateString(uint32_t id, const char* text) {
  return create(draftOf(id, text));
}
BREM_Attr* BREM_Attr_CreateBoolean(uint32_t id, bool value) {
  return BREM_Attr_Create(id, kBREM_TYPE_BOOLEAN, &value);
}

BREM_Attr* BREM_Attr_Copy(const BREM_Attr* attribute) {
  return attribute ? create(draftOf(attribute)) : nullptr;
}

BREM_Attr* BREM_Attr_CreateDefault(uint32_t id, uint32_t type, int32_t cardinality,
                                   const BREM_AttrList* defaults) {
  const BREM_Attr* first = BREM_AttrList_GetFirst(defaults);
  switch (type) {
    case kBREM_TYPE_STRING:
      return BREM_Attr_CreateString(
          id, cardinality == 1 || cardinality == 2 ? BREM_Attr_GetString(first) : "");
    case kBREM_TYPE_INTEGER: return BREM_Attr_CreateInteger(id, BREM_Attr_GetInteger(first));
    case kBREM_TYPE_BOOLEAN: return BREM_Attr_CreateBoolean(id, BREM_Attr_GetInteger(first));
  }
  return nullptr;
}

void BREM_Attr_Destroy(BREM_Attr* attribute) {
  if (attribute) wipeAndFree(attribute, attribute->size);
}

uint32_t BREM_Attr_GetType(const BREM_Attr* attribute) { return attribute ? attribute->type : 0; }

int32_t BREM_Attr_GetInteger(const BREM_Attr* attribute) {
  const uint32_t type = BREM_Attr_GetType(attribute);
  if (type == kBREM_TYPE_BOOLEAN) return BREM_Attr_GetBoolean(attribute);
  return type == kBREM_TYPE_INTEGER || type == kBREM_TYPE_TIME
             ? loadUnaligned<int32_t>(valueOf(attribute))
             : 0;
}

const char* BREM_Attr_GetString(const BREM_Attr* attribute) {
  return BREM_Attr_GetType(attribute) == kBREM_TYPE_STRING ? valueOf(attribute) : "";
}

const void* BREM_Attr_GetBinary(const BREM_Attr* attribute, uint32_t* length) {
  const bool isBinary = BREM_Attr_GetType(attribute) == kBREM_TYPE_BINARY;
  if (length) *length = isBinary ? loadUnaligned<uint32_t>(valueOf(attribute)) : 0;
  return isBinary ? valueOf(attribute) + sizeof(uint32_t) : "";
}

double BREM_Attr_GetDouble(const BREM_Attr* attribute) {
  return BREM_Attr_GetType(attribute) == kBREM_TYPE_DOUBLE
             ? loadUnaligned<double>(valueOf(attribute))
             : 0;
}

bool BREM_Attr_GetBoolean(const BREM_Attr* attribute) {
  return BREM_Attr_GetType(attribute) == kBREM_TYPE_BOOLEAN && *valueOf(attribute) != 0;
}

int BREM_Attr_Compare(const BREM_Attr* left, const BREM_Attr* right) {
  if (!left || !right) return left != right;
  return left->size != right->size || std::memcmp(left, right, left->size) != 0;
}

int BREM_AttrList_Create(BREM_AttrList** list) {
  *list = allocateList(sizeof(BREM_AttrList));
  return *list ? 0 : -1;
}

void BREM_AttrList_Destroy(BREM_AttrList* list) {
  if (list) wipeAndFree(list, list->used);
}

void BREM_AttrList_Init(BREM_AttrList* list) {
  if (!list) return;
  explicit_bzero(list + 1, list->used - sizeof *list);
  *list = {sizeof *list, list->allocated, 0};
}

int BREM_AttrList_Copy(BREM_AttrList** target, const BREM_AttrList* source) {
  const auto head =
      source ? loadUnaligned<BREM_AttrList>(source) : BREM_AttrList{sizeof *source, 0, 0};
  BREM_AttrList* copy = allocateList(head.used);
  if (!copy) return -1;
  copy->used = head.used;
  copy->count = head.count;
  if (source) std::memcpy(copy + 1, bytesOf(source) + sizeof head, head.used - sizeof head);
  BREM_AttrList_Destroy(std::exchange(*target, copy));
  return 0;
}

bool BREM_AttrList_IsValid(const void* block, uint32_t size) {
  if (!block || size < sizeof(BREM_AttrList)) return false;
  const auto head = loadUnaligned<BREM_AttrList>(block);
  if (head.used < sizeof head || head.used > head.allocated || head.allocated > size) return false;
  std::string_view rest(bytesOf(block) + sizeof head, head.used - sizeof head);
  for (uint32_t left = head.count; left > 0; --left) {
    if (rest.size() < sizeof(BREM_Attr)) return false;
    const auto entry = loadUnaligned<BREM_Attr>(rest.data());
    if (entry.size < sizeof entry || entry.size > rest.size() || entry.size % kAlignment != 0 ||
        !isWellFormed(entry.type, rest.substr(sizeof entry, entry.size - sizeof entry)))
      return false;
    rest.remove_prefix(entry.size);
  }
  return rest.empty();
}

BREM_Attr* BREM_AttrList_AddInteger(BREM_AttrList** list, uint32_t id, int32_t value) {
  return append(list, {id, kBREM_TYPE_INTEGER, viewOfBytes(value)});
}

BREM_Attr* BREM_AttrList_AddString(BREM_AttrList** list, uint32_t id, const char* text) {
  return append(list, draftOf(id, text));
}

BREM_Attr* BREM_AttrList_AddBinary(BREM_AttrList** list, uint32_t id, const void* data,
                                   uint32_t length) {
  return append(list, {id, kBREM_TYPE_BINARY, viewOfBytes(length), {bytesOf(data), length}});
}

BREM_Attr* BREM_AttrList_AddDouble(BREM_AttrList** list, uint32_t id, double value) {
  return append(list, {id, kBREM_TYPE_DOUBLE, viewOfBytes(value)});
}

BREM_Attr* BREM_AttrList_AddBoolean(BREM_AttrList** list, uint32_t id, bool value) {
  return append(list, {id, kBREM_TYPE_BOOLEAN, viewOfBytes(value)});
}

BREM_Attr* BREM_AttrList_AddAttribute(BREM_AttrList** list, const BREM_Attr* attribute) {
  return attribute ? append(list, draftOf(attribute)) : nullptr;
}

BREM_Attr* BREM_AttrList_Replace(BREM_AttrList** list, const BREM_Attr* entry,
                                 const BREM_Attr* replacement) {
  const size_t offset = offsetOf(*list, entry);
  return offset && replacement ? rebuild(list, offset, entry->size, draftOf(replacement)) : nullptr;
}

int BREM_AttrList_Delete(BREM_AttrList** list, const BREM_Attr* entry) {
  const size_t offset = offsetOf(*list, entry);
  if (offset == 0) return -1;
  const size_t size = entry->size;
  (*list)->used -= size;
  --(*list)->count;
  std::memmove(entryAt(*list, offset), entryAt(*list, offset + size), (*list)->used - offset);
  explicit_bzero(entryAt(*list, (*list)->used), size);
  return 0;
}

int32_t BREM_AttrList_GetCount(const BREM_AttrList* list) { return list ? list->count : -1; }

const BREM_Attr* BREM_AttrList_GetFirst(const BREM_AttrList* list) {
  return list && list->count > 0 ? entryAt(list, sizeof *list) : nullptr;
}

const BREM_Attr* BREM_AttrList_GetNext(const BREM_AttrList* list, const BREM_Attr* entry) {
  if (!list || !entry) return nullptr;
  const size_t next = bytesOf(entry) - bytesOf(list) + entry->size;
  return next < list->used ? entryAt(list, next) : nullptr;
}

const BREM_Attr* BREM_AttrList_Find(const BREM_AttrList* list, uint32_t id) {
  return findFrom(list, id, BREM_AttrList_GetFirst(list));
}

const BREM_Attr* BREM_AttrList_FindNext(const BREM_AttrList* list, uint32_t id,
                                        const BREM_Attr* entry) {
  return findFrom(list, id, BREM_AttrList_GetNext(list, entry));
}

const BREM_Attr* BREM_AttrList_FindNth(const BREM_AttrList* list, uint32_t id, uint32_t n) {
  const BREM_Attr* entry = BREM_AttrList_Find(list, id);
  for (; entry && n > 0; --n) entry = BREM_AttrList_FindNext(list, id, entry);
  return entry;
}
