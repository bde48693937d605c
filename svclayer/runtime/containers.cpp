// Doors to standard containers, except for the two records that callers read.
#include "svclayer/runtime/containers.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "svclayer/runtime/errors.h"
#include "svclayer/runtime/memory.h"

using namespace svclayer;

namespace {

uint32_t fail(ERRLIB_ErrorStack* stack, Module module, uint32_t message,
              const char* caller = __builtin_FUNCTION(), uint32_t line = __builtin_LINE()) {
  return pushError(stack, module, message, {.fromFunction = caller}, nullptr, line);
}

}  // namespace

// ---- Lists ----

struct LIST_List {
  using Place = std::list<void*>::iterator;
  std::list<void*> values;
  Place cursor = values.end();  // the end stands for no current node
  bool hasCursor() const { return cursor != values.end(); }
};

namespace {

enum ListMessage : uint32_t { kEndOfList = 2, kNoCurrentNode };

uint32_t moveTo(LIST_List* list, LIST_List::Place place, void** value, ERRLIB_ErrorStack* stack,
                const char* caller = __builtin_FUNCTION()) {
  list->cursor = place;
  if (!list->hasCursor()) return fail(stack, kListModule, kEndOfList, caller);
  if (value) *value = *place;
  return kOk;
}

uint32_t insertAt(LIST_List* list, LIST_List::Place place, void* value, ERRLIB_ErrorStack* stack) {
  return reportingMemory(stack, [&] {
    list->cursor = list->values.insert(place, value);
    return kOk;
  });
}

}  // namespace

uint32_t LIST_Alloc(LIST_List** list, ERRLIB_ErrorStack* stack) {
  return reportingMemory(stack, [&] {
    *list = new LIST_List;
    return kOk;
  });
}

uint32_t LIST_Free(LIST_List* list, ERRLIB_ErrorStack*) {
  delete list;
  return kOk;
}

uint32_t LIST_First(LIST_List* list, void** value, ERRLIB_ErrorStack* stack) {
  return moveTo(list, list->values.begin(), value, stack);
}

uint32_t LIST_Last(LIST_List* list, void** value, ERRLIB_ErrorStack* stack) {
  return moveTo(list, std::prev(list->values.end(), !list->values.empty()), value, stack);
}

uint32_t LIST_Next(LIST_List* list, void** value, ERRLIB_ErrorStack* stack) {
  if (!list->hasCursor()) return fail(stack, kListModule, kNoCurrentNode);
  return moveTo(list, std::next(list->cursor), value, stack);
}

uint32_t LIST_Current(LIST_List* list, void** value, ERRLIB_ErrorStack* stack) {
  if (!list->hasCursor()) return fail(stack, kListModule, kNoCurrentNode);
  return moveTo(list, list->cursor, value, stack);
}

uint32_t LIST_AddBefore(LIST_List* list, void* value, ERRLIB_ErrorStack* stack) {
  return insertAt(list, list->hasCursor() ? list->cursor : list->values.begin(), value, stack);
}

uint32_t LIST_AddAfter(LIST_List* list, void* value, ERRLIB_ErrorStack* stack) {
  return insertAt(list, list->hasCursor() ? std::next(list->cursor) : list->values.end(), value,
                  stack);
}

uint32_t LIST_Delete(LIST_List* list, ERRLIB_ErrorStack* stack) {
  if (!list->hasCursor()) return fail(stack, kListModule, kNoCurrentNode);
  list->cursor = list->values.erase(list->cursor);
  return kOk;
}

uint32_t LIST_Size(LIST_List* list, uint32_t* count, ERRLIB_ErrorStack*) {
  *count = static_cast<uint32_t>(list->values.size());
  return kOk;
}

uint32_t LIST_Sort(LIST_List* list, int (*compare)(const void*, const void*),
                   ERRLIB_ErrorStack* stack) {
  list->values.sort([=](const void* left, const void* right) { return compare(left, right) < 0; });
  return moveTo(list, list->values.begin(), nullptr, stack);
}

// ---- Diagnostic lists ----

uint32_t DLIST_Alloc(LIST_List** list, ERRLIB_ErrorStack* stack) { return LIST_Alloc(list, stack); }

uint32_t DLIST_AllocDiag(LIST_List* list, int32_t extraSize, DLIST_Diag** record,
                         ERRLIB_ErrorStack* stack) {
  extraSize = std::max(extraSize, 0);
  auto* diag = static_cast<DLIST_Diag*>(MMFLAT_NewClear(sizeof(DLIST_Diag) + extraSize, stack));
  if (!diag) return kFailed;
  if (insertAt(list, list->values.end(), diag, stack) != kOk) {
    MMFLAT_Free(diag);
    return kFailed;
  }
  diag->extra = extraSize ? diag + 1 : nullptr;
  diag->extraSize = extraSize;
  diag->number = static_cast<uint32_t>(list->values.size());
  *record = diag;
  return kOk;
}

uint32_t DLIST_GetDiag(LIST_List* list, uint32_t number, bool* found, DLIST_Diag** record,
                       ERRLIB_ErrorStack*) {
  const auto place = std::find_if(list->values.begin(), list->values.end(), [&](void* diag) {
    return static_cast<DLIST_Diag*>(diag)->number == number;
  });
  *found = place != list->values.end();
  if (*found) *record = static_cast<DLIST_Diag*>(*place);
  return kOk;
}

uint32_t DLIST_Reinit(LIST_List* list, ERRLIB_ErrorStack*) {
  for (void* diag : list->values) MMFLAT_Free(diag);
  list->values.clear();
  list->cursor = list->values.end();
  return kOk;
}

uint32_t DLIST_Free(LIST_List* list, ERRLIB_ErrorStack* stack) {
  if (list) DLIST_Reinit(list, stack);
  return LIST_Free(list, stack);
}

// ---- Collections ----

struct COLL_Collection {
  static constexpr int32_t kUsed = -1;
  static constexpr int32_t kNone = INT32_MAX;
  struct Slot {
    int32_t nextFree;  // or kUsed
    void* value;
  };
  std::vector<Slot> slots;
  int32_t firstFree = kNone;
  int32_t growth = 0;

  int32_t capacity() const { return static_cast<int32_t>(slots.size()); }
  bool isUsed(int32_t index) const {
    return index >= 0 && index < capacity() && slots[index].nextFree == kUsed;
  }
  void free(int32_t index) { slots[index].nextFree = std::exchange(firstFree, index); }
};

namespace {

enum CollectionMessage : uint32_t {
  kUnknownKind = 1,
  kNoCollection,
  kBadSize,
  kNoSuchEntry,
  kCannotGrow
};

bool isCollection(const COLL_Collection* collection, ERRLIB_ErrorStack* stack,
                  const char* caller = __builtin_FUNCTION()) {
  if (!collection) fail(stack, kCollectionModule, kNoCollection, caller);
  return collection;
}

}  // namespace

uint32_t COLL_Alloc(COLL_Collection** collection, int16_t kind, const COLL_Sizes* sizes,
                    ERRLIB_ErrorStack* stack) {
  if (kind != COLL_SLOT_ARRAY) return fail(stack, kCollectionModule, kUnknownKind);
  if (sizes->initial < 0 || sizes->growth < 0) return fail(stack, kCollectionModule, kBadSize);
  return reportingMemory(stack, [&] {
    auto made = std::make_unique<COLL_Collection>();
    made->growth = sizes->growth;
    if (sizes->initial > 0 && COLL_Grow(made.get(), sizes->initial, stack) != kOk) return kFailed;
    *collection = made.release();
    return kOk;
  });
}

uint32_t COLL_Free(COLL_Collection* collection, ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  delete collection;
  return kOk;
}

uint32_t COLL_Grow(COLL_Collection* collection, uint32_t count, ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  if (count == 0) return fail(stack, kCollectionModule, kCannotGrow);
  const int32_t old = collection->capacity();
  if (int64_t{old} + count >= COLL_Collection::kNone)
    return fail(stack, kCollectionModule, kBadSize);
  return reportingMemory(stack, [&] {
    collection->slots.resize(old + count);
    for (int32_t index = collection->capacity(); index-- > old;) collection->free(index);
    return kOk;
  });
}

uint32_t COLL_AddEntry(COLL_Collection* collection, int32_t* index, void* value,
                       ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  if (collection->firstFree == COLL_Collection::kNone &&
      COLL_Grow(collection, collection->growth, stack) != kOk)
    return kFailed;
  *index = collection->firstFree;
  collection->firstFree = collection->slots[*index].nextFree;
  collection->slots[*index] = {COLL_Collection::kUsed, value};
  return kOk;
}

uint32_t COLL_FindEntry(COLL_Collection* collection, int32_t index, void** value,
                        ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  if (!collection->isUsed(index)) return fail(stack, kCollectionModule, kNoSuchEntry);
  if (value) *value = collection->slots[index].value;
  return kOk;
}

uint32_t COLL_DeleteEntry(COLL_Collection* collection, int32_t index, void** value,
                          ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  if (!collection->isUsed(index)) return fail(stack, kCollectionModule, kNoSuchEntry);
  if (value) *value = collection->slots[index].value;
  collection->free(index);
  return kOk;
}

uint32_t COLL_GetFirst(COLL_Collection* collection, bool* found, int32_t* index, void** value,
                       ERRLIB_ErrorStack* stack) {
  *index = -1;
  return COLL_GetNext(collection, found, index, value, stack);
}

uint32_t COLL_GetNext(COLL_Collection* collection, bool* found, int32_t* index, void** value,
                      ERRLIB_ErrorStack* stack) {
  *found = false;
  if (!isCollection(collection, stack)) return kFailed;
  for (int32_t next = std::max(*index, -1); !*found && next < collection->capacity() - 1;) {
    if (!collection->isUsed(++next)) continue;
    *found = true;
    *index = next;
    if (value) *value = collection->slots[next].value;
  }
  return kOk;
}

uint32_t COLL_RunThru(COLL_Collection* collection, void* argument, COLL_Function function,
                      ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  for (int32_t index = 0; index < collection->capacity(); ++index)
    if (collection->isUsed(index)) function(index, collection->slots[index].value, argument, stack);
  return kOk;
}

uint32_t COLL_RemoveIf(COLL_Collection* collection, void* argument, COLL_Predicate predicate,
                       ERRLIB_ErrorStack* stack) {
  if (!isCollection(collection, stack)) return kFailed;
  for (int32_t index = 0; index < collection->capacity(); ++index)
    if (collection->isUsed(index) &&
        predicate(index, collection->slots[index].value, argument, stack) &&
        collection->isUsed(index))  // the predicate may have deleted it
      collection->free(index);
  return kOk;
}

uint32_t COLL_Size(COLL_Collection* collection, uint32_t* count, ERRLIB_ErrorStack* stack) {
  *count = UINT32_MAX;
  if (!isCollection(collection, stack)) return kFailed;
  *count = 0;
  for (int32_t index = 0; index < collection->capacity(); ++index)
    *count += collection->isUsed(index);
  return kOk;
}

// ---- Plain lists ----

namespace {

MListNode* link(MList* list, MListNode* previous, MListNode* next, void* value) {
  auto* node = new (std::nothrow) MListNode{previous, next, value, nullptr};
  if (!node) return nullptr;
  (previous ? previous->next : list->first) = node;
  (next ? next->previous : list->last) = node;
  ++list->count;
  return node;
}

}  // namespace

MList* MList_Create() { return new (std::nothrow) MList{}; }
MListNode* MList_PushBack(MList* list, void* value) {
  return link(list, list->last, nullptr, value);
}
MListNode* MList_PushFront(MList* list, void* value) {
  return link(list, nullptr, list->first, value);
}

MListNode* MList_Erase(MList* list, MListNode* node) {
  MListNode* next = node->next;
  (node->previous ? node->previous->next : list->first) = next;
  (next ? next->previous : list->last) = node->previous;
  --list->count;
  delete node;
  return next;
}

void MList_Clear(MList* list) {
  while (list->first) MList_Erase(list, list->first);
}

void MList_Destroy(MList* list) {
  if (list) MList_Clear(list);
  delete list;
}

// ---- Maps ----

struct MapEntry {
  uint64_t hash;
  std::vector<char> key;
  MListNode* node;
};

namespace {

struct HashedMap : Map {
  MList order{};
  std::unordered_multimap<uint64_t, MapEntry> entries;
};

HashedMap& wholeOf(Map* map) { return *static_cast<HashedMap*>(map); }

int32_t integerAt(const void* key) {
  int32_t value;
  std::memcpy(&value, key, sizeof value);
  return value;
}

}  // namespace

Map* Map_Create(uint64_t, Map_Hash hash, Map_Compare compare) {
  auto* map = new (std::nothrow) HashedMap;
  if (map)
    static_cast<Map&>(*map) = {hash ? hash : MapDefault_HashKey,
                               compare ? compare : MapDefault_Compare, &map->order};
  return map;
}

MListNode* Map_GetImpl(Map* map, Map_Hash hash, Map_Compare compare, const void* key,
                       uint64_t length) {
  for (auto [place, end] = wholeOf(map).entries.equal_range(hash(key, length)); place != end;
       ++place) {
    const MapEntry& entry = place->second;
    if (compare(entry.key.data(), key, entry.key.size(), length) == 0) return entry.node;
  }
  return nullptr;
}

MListNode* Map_InsertImpl(Map* map, Map_Hash hash, Map_Compare compare, const void* key,
                          uint64_t length, void* value) {
  if (Map_GetImpl(map, hash, compare, key, length)) return nullptr;
  MListNode* node = MList_PushBack(map->list, value);
  if (!node) return nullptr;
  try {
    const auto* bytes = static_cast<const char*>(key);
    const uint64_t hashed = hash(key, length);
    MapEntry entry{hashed, {bytes, bytes ? bytes + length : bytes}, node};
    node->entry = &wholeOf(map).entries.emplace(hashed, std::move(entry))->second;
    return node;
  } catch (const std::bad_alloc&) {
    MList_Erase(map->list, node);
    return nullptr;
  }
}

MListNode* Map_EraseCB(Map* map, MListNode* iterator, Map_CleanUp cleanUp) {
  MapEntry& entry = *iterator->entry;
  if (cleanUp) cleanUp(entry.key.data(), entry.key.size(), iterator->value);
  auto place = wholeOf(map).entries.equal_range(entry.hash).first;
  while (&place->second != &entry) ++place;
  wholeOf(map).entries.erase(place);
  return MList_Erase(map->list, iterator);
}

void Map_DestroyCB(Map* map, Map_CleanUp cleanUp) {
  while (map && map->list->first) Map_EraseCB(map, map->list->first, cleanUp);
  delete static_cast<HashedMap*>(map);
}

uint64_t MapDefault_HashKey(const void* key, uint64_t length) {
  uint64_t hash = 0;
  for (uint64_t i = 0; key && i < length; ++i)
    hash = hash * 33 + static_cast<const uint8_t*>(key)[i];
  return hash;
}

int MapDefault_Compare(const void* a, const void* b, uint64_t lengthA, uint64_t lengthB) {
  if (lengthA != lengthB) return lengthA < lengthB ? -1 : 1;
  return lengthA == 0 ? 0 : std::memcmp(a, b, lengthA);
}

uint64_t MapInt32_HashKey(const void* key, uint64_t) { return int64_t{integerAt(key)}; }

int MapInt32_Compare(const void* a, const void* b, uint64_t, uint64_t) {
  return (integerAt(a) > integerAt(b)) - (integerAt(a) < integerAt(b));
}

// ---- Strings ----

namespace {

constexpr uint32_t kNullString = 1;

// The new text is the first `kept` bytes of the old one and then `text`, which may lie in it.
uint32_t rebuild(STR_String* string, size_t kept, const char* text, ERRLIB_ErrorStack* stack) {
  const size_t added = std::strlen(text);
  auto* block = static_cast<char*>(MMFLAT_New(kept + added + 1, stack));
  if (!block) return kFailed;
  std::copy_n(text, added + 1, std::copy_n(string->text, kept, block));
  MMFLAT_Free(string->text);
  *string = {block, kept + added};
  return kOk;
}

}  // namespace

uint32_t STR_Construct(STR_String* string, ERRLIB_ErrorStack* stack) {
  if (!string) return fail(stack, kStringModule, kNullString);
  *string = {};
  return kOk;
}

uint32_t STR_Deconstruct(STR_String* string, ERRLIB_ErrorStack* stack) {
  if (string) MMFLAT_Free(string->text);
  return STR_Construct(string, stack);
}

uint32_t STR_Set(STR_String* string, const char* text, ERRLIB_ErrorStack* stack) {
  if (!string) return fail(stack, kStringModule, kNullString);
  return text ? rebuild(string, 0, text, stack) : STR_Deconstruct(string, stack);
}

uint32_t STR_Append(STR_String* string, const char* text, ERRLIB_ErrorStack* stack) {
  if (!string) return fail(stack, kStringModule, kNullString);
  return text && *text ? rebuild(string, string->length, text, stack) : kOk;
}

const char* STR_Get(const STR_String* string, ERRLIB_ErrorStack*) {
  return string ? string->text : nullptr;
}
uint64_t STR_Length(const STR_String* string, ERRLIB_ErrorStack*) {
  return string ? string->length : 0;
}
