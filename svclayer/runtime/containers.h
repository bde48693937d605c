// Containers of untyped pointers for callers in C; C++ uses the standard ones. None owns its values
// and none has a lock.
//
// They are exported for authentication modules and hosts that others write in C.
#pragma once

#include "svclayer/runtime/api.h"

// A list with a cursor. Message 2: the list is empty or the cursor ran off its end; message 3:
// there is no current node. `value` may be null.
struct LIST_List;

SVCLAYER_API uint32_t LIST_Alloc(LIST_List** list, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_Free(LIST_List* list, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_First(LIST_List* list, void** value, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_Last(LIST_List* list, void** value, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_Next(LIST_List* list, void** value, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_Current(LIST_List* list, void** value, ERRLIB_ErrorStack* stack);
// Without a cursor these add at the front and at the end. The new node becomes the current one.
SVCLAYER_API uint32_t LIST_AddBefore(LIST_List* list, void* value, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_AddAfter(LIST_List* list, void* value, ERRLIB_ErrorStack* stack);
// Removes the current node and moves to its successor.
SVCLAYER_API uint32_t LIST_Delete(LIST_List* list, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t LIST_Size(LIST_List* list, uint32_t* count, ERRLIB_ErrorStack* stack);
// `compare` orders two values as strcmp does. The first node becomes the current one.
SVCLAYER_API uint32_t LIST_Sort(LIST_List* list, int (*compare)(const void*, const void*),
                                ERRLIB_ErrorStack* stack);

// A list of diagnostic records, numbered from 1, that owns its records.
struct DLIST_Diag {
  void* extra;  // `extraSize` bytes behind the record, or null
  uint32_t message;
  int16_t ownerShorts[2];
  int32_t ownerInts[4];
  int32_t extraSize;
  uint32_t number;
  uint8_t ownerBytes[6];
};

SVCLAYER_API uint32_t DLIST_Alloc(LIST_List** list, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DLIST_AllocDiag(LIST_List* list, int32_t extraSize, DLIST_Diag** record,
                                      ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DLIST_GetDiag(LIST_List* list, uint32_t number, bool* found,
                                    DLIST_Diag** record, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DLIST_Reinit(LIST_List* list, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DLIST_Free(LIST_List* list, ERRLIB_ErrorStack* stack);

// Slots with stable indexes. The index freed last is handed out next.
struct COLL_Collection;
struct COLL_Sizes {
  int32_t initial;
  int32_t growth;  // 0: the collection cannot grow by itself
};
using COLL_Function = uint32_t (*)(int32_t index, void* value, void* argument,
                                   ERRLIB_ErrorStack* stack);
using COLL_Predicate = bool (*)(int32_t index, void* value, void* argument,
                                ERRLIB_ErrorStack* stack);
inline constexpr int16_t COLL_SLOT_ARRAY = 1;  // the only kind

SVCLAYER_API uint32_t COLL_Alloc(COLL_Collection** collection, int16_t kind,
                                 const COLL_Sizes* sizes, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_Free(COLL_Collection* collection, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_Grow(COLL_Collection* collection, uint32_t count,
                                ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_AddEntry(COLL_Collection* collection, int32_t* index, void* value,
                                    ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_DeleteEntry(COLL_Collection* collection, int32_t index, void** value,
                                       ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_FindEntry(COLL_Collection* collection, int32_t index, void** value,
                                     ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_GetFirst(COLL_Collection* collection, bool* found, int32_t* index,
                                    void** value, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_GetNext(COLL_Collection* collection, bool* found, int32_t* index,
                                   void** value, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_RunThru(COLL_Collection* collection, void* argument,
                                   COLL_Function function, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_RemoveIf(COLL_Collection* collection, void* argument,
                                    COLL_Predicate predicate, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t COLL_Size(COLL_Collection* collection, uint32_t* count,
                                ERRLIB_ErrorStack* stack);

// A plain list whose nodes the caller follows. These and the maps show failure as null.
struct MapEntry;
struct MListNode {
  MListNode* previous;
  MListNode* next;
  void* value;
  MapEntry* entry;  // null outside a map
};
struct MList {
  uint64_t count;
  MListNode* first;
  MListNode* last;
};

SVCLAYER_API MList* MList_Create();
SVCLAYER_API MListNode* MList_PushBack(MList* list, void* value);
SVCLAYER_API MListNode* MList_PushFront(MList* list, void* value);
// Returns the node that followed.
SVCLAYER_API MListNode* MList_Erase(MList* list, MListNode* node);
SVCLAYER_API void MList_Clear(MList* list);
SVCLAYER_API void MList_Destroy(MList* list);

// A hash map that copies its keys. The nodes of `list`, in insertion order, are its iterators.
using Map_Hash = uint64_t (*)(const void* key, uint64_t length);
using Map_Compare = int (*)(const void* a, const void* b, uint64_t lengthA, uint64_t lengthB);
using Map_CleanUp = void (*)(void* key, uint64_t length, void* value);
struct Map {
  Map_Hash hash;
  Map_Compare compare;
  MList* list;
};

SVCLAYER_API Map* Map_Create(uint64_t buckets, Map_Hash hash, Map_Compare compare);
// Gives null, and changes nothing, when the key is there already.
SVCLAYER_API MListNode* Map_InsertImpl(Map* map, Map_Hash hash, Map_Compare compare,
                                       const void* key, uint64_t length, void* value);
SVCLAYER_API MListNode* Map_GetImpl(Map* map, Map_Hash hash, Map_Compare compare, const void* key,
                                    uint64_t length);
// Returns the iterator that followed.
SVCLAYER_API MListNode* Map_EraseCB(Map* map, MListNode* iterator, Map_CleanUp cleanUp);
SVCLAYER_API void Map_DestroyCB(Map* map, Map_CleanUp cleanUp);
SVCLAYER_API uint64_t MapDefault_HashKey(const void* key, uint64_t length);
SVCLAYER_API int MapDefault_Compare(const void* a, const void* b, uint64_t lengthA,
                                    uint64_t lengthB);
SVCLAYER_API uint64_t MapInt32_HashKey(const void* key, uint64_t length);
SVCLAYER_API int MapInt32_Compare(const void* a, const void* b, uint64_t lengthA, uint64_t lengthB);

// A growable text that its owner embeds.
struct STR_String {
  char* text;  // null when there is none
  uint64_t length;
};

SVCLAYER_API uint32_t STR_Construct(STR_String* string, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t STR_Deconstruct(STR_String* string, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t STR_Set(STR_String* string, const char* text, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t STR_Append(STR_String* string, const char* text, ERRLIB_ErrorStack* stack);
SVCLAYER_API const char* STR_Get(const STR_String* string, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint64_t STR_Length(const STR_String* string, ERRLIB_ErrorStack* stack);
