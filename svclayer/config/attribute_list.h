// Attribute lists carry configuration, credentials and administration requests. A list is one
// block of memory without pointers, so it can be copied as bytes: a head of three numbers, then
// the entries, each a head and a value, padded to a multiple of 8 bytes. Entries keep their order;
// an identifier that is repeated forms an array.
//
// A list grows by moving. Functions that may grow it take the address of the caller's pointer, and
// every change makes earlier pointers to entries invalid. Null is read as an empty list.
#pragma once

#include <cstdint>
#include <new>
#include <string>
#include <utility>

#include "platform/export.h"
#include "svclayer/config/attribute_ids.h"

enum BREM_AttrType : uint32_t {
  kBREM_TYPE_INTEGER = 3,
  kBREM_TYPE_STRING = 4,  // with a terminator
  kBREM_TYPE_BINARY = 5,  // a 32-bit length, then the bytes
  kBREM_TYPE_DOUBLE = 7,
  kBREM_TYPE_BOOLEAN = 12,
  kBREM_TYPE_TIME = 13,  // seconds since 1970, held like an integer
};

struct BREM_Attr {
  uint32_t size;  // of head, value and padding
  uint32_t id;
  uint32_t type;
};

struct BREM_AttrList {
  uint32_t used;  // bytes, this head included
  uint32_t allocated;
  uint32_t count;
};

extern "C" {

// Standalone attributes; null when memory runs out. For BREM_Attr_Create `value` points to an
// int32_t, a text, a length followed by bytes, a double or one byte, as `type` says.
EXPORTED BREM_Attr* BREM_Attr_Create(uint32_t id, uint32_t type, const void* value);
EXPORTED BREM_Attr* BREM_Attr_CreateInteger(uint32_t id, int32_t value);
EXPORTED BREM_Attr* BREM_Attr_CreateString(uint32_t id, const char* text);
EXPORTED BREM_Attr* BREM_Attr_CreateBoolean(uint32_t id, bool value);
EXPORTED void BREM_Attr_Destroy(BREM_Attr* attribute);

// Null, or an attribute of another type, reads as 0, false or empty; a boolean also reads as an
// integer.
EXPORTED uint32_t BREM_Attr_GetType(const BREM_Attr* attribute);
EXPORTED int32_t BREM_Attr_GetInteger(const BREM_Attr* attribute);
EXPORTED const char* BREM_Attr_GetString(const BREM_Attr* attribute);
EXPORTED const void* BREM_Attr_GetBinary(const BREM_Attr* attribute, uint32_t* length);
EXPORTED double BREM_Attr_GetDouble(const BREM_Attr* attribute);
EXPORTED bool BREM_Attr_GetBoolean(const BREM_Attr* attribute);
EXPORTED BREM_Attr* BREM_Attr_Copy(const BREM_Attr* attribute);
// The value that an editor starts with: the first of `defaults` (for a text only if `cardinality`
// is 1 or 2, a single value), else empty or 0. Null for other types than text, integer and boolean.
EXPORTED BREM_Attr* BREM_Attr_CreateDefault(uint32_t id, uint32_t type, int32_t cardinality,
                                            const BREM_AttrList* defaults);
// 0 when identifier, type and value are equal.
EXPORTED int BREM_Attr_Compare(const BREM_Attr* left, const BREM_Attr* right);

// 0, or -1 when memory runs out.
EXPORTED int BREM_AttrList_Create(BREM_AttrList** list);
// Overwrites the values, which may be passwords, and frees the list.
EXPORTED void BREM_AttrList_Destroy(BREM_AttrList* list);
// Empties the list.
EXPORTED void BREM_AttrList_Init(BREM_AttrList* list);
// Replaces the contents of `*target`, which may be null. 0, or -1 when memory runs out.
EXPORTED int BREM_AttrList_Copy(BREM_AttrList** target, const BREM_AttrList* source);
// Whether `size` bytes from outside begin with a well-formed list. Nothing else here checks.
EXPORTED bool BREM_AttrList_IsValid(const void* block, uint32_t size);

// Append an entry and return it, or null when memory runs out. `*list` may be null.
EXPORTED BREM_Attr* BREM_AttrList_AddInteger(BREM_AttrList** list, uint32_t id, int32_t value);
EXPORTED BREM_Attr* BREM_AttrList_AddString(BREM_AttrList** list, uint32_t id, const char* text);
EXPORTED BREM_Attr* BREM_AttrList_AddBinary(BREM_AttrList** list, uint32_t id, const void* data,
                                            uint32_t length);
EXPORTED BREM_Attr* BREM_AttrList_AddDouble(BREM_AttrList** list, uint32_t id, double value);
EXPORTED BREM_Attr* BREM_AttrList_AddBoolean(BREM_AttrList** list, uint32_t id, bool value);
EXPORTED BREM_Attr* BREM_AttrList_AddAttribute(BREM_AttrList** list, const BREM_Attr* attribute);
// Puts a copy of `replacement` in the place of an entry and returns it; null when memory runs out
// or `entry` is not of this list.
EXPORTED BREM_Attr* BREM_AttrList_Replace(BREM_AttrList** list, const BREM_Attr* entry,
                                          const BREM_Attr* replacement);
// 0, or -1 when `entry` is not of this list.
EXPORTED int BREM_AttrList_Delete(BREM_AttrList** list, const BREM_Attr* entry);

// -1 for null.
EXPORTED int32_t BREM_AttrList_GetCount(const BREM_AttrList* list);
// Null when there is no such entry. FindNth counts from 0.
EXPORTED const BREM_Attr* BREM_AttrList_GetFirst(const BREM_AttrList* list);
EXPORTED const BREM_Attr* BREM_AttrList_GetNext(const BREM_AttrList* list, const BREM_Attr* entry);
EXPORTED const BREM_Attr* BREM_AttrList_Find(const BREM_AttrList* list, uint32_t id);
EXPORTED const BREM_Attr* BREM_AttrList_FindNext(const BREM_AttrList* list, uint32_t id,
                                                 const BREM_Attr* entry);
EXPORTED const BREM_Attr* BREM_AttrList_FindNth(const BREM_AttrList* list, uint32_t id, uint32_t n);
}

namespace svclayer {

// Owns a list, for C++ callers. Lack of memory is std::bad_alloc.
class AttributeList {
 public:
  class Iterator {
   public:
    Iterator(const BREM_AttrList* list, const BREM_Attr* entry) : list_(list), entry_(entry) {}
    const BREM_Attr* operator*() const { return entry_; }
    void operator++() { entry_ = BREM_AttrList_GetNext(list_, entry_); }
    bool operator==(const Iterator&) const = default;

   private:
    const BREM_AttrList* list_;
    const BREM_Attr* entry_;
  };

  AttributeList() { check(BREM_AttrList_Create(&list_) == 0); }
  explicit AttributeList(const BREM_AttrList* source) {
    check(BREM_AttrList_Copy(&list_, source) == 0);
  }
  AttributeList(const AttributeList& other) : AttributeList(other.list_) {}
  AttributeList(AttributeList&& other) noexcept : list_(other.release()) {}
  AttributeList& operator=(AttributeList other) noexcept {
    std::swap(list_, other.list_);
    return *this;
  }
  ~AttributeList() { BREM_AttrList_Destroy(list_); }

  AttributeList& add(uint32_t id, int32_t value) {
    return check(BREM_AttrList_AddInteger(&list_, id, value));
  }
  AttributeList& add(uint32_t id, const std::string& text) {
    return check(BREM_AttrList_AddString(&list_, id, text.c_str()));
  }
  AttributeList& add(const BREM_Attr* attribute) {
    return check(BREM_AttrList_AddAttribute(&list_, attribute));
  }

  AttributeList& addBoolean(uint32_t id, bool value) {
    return check(BREM_AttrList_AddBoolean(&list_, id, value));
  }
  AttributeList& addDouble(uint32_t id, double value) {
    return check(BREM_AttrList_AddDouble(&list_, id, value));
  }

  const BREM_Attr* find(uint32_t id) const { return BREM_AttrList_Find(list_, id); }
  // The first value of the identifier; empty or 0 when there is none.
  const char* text(uint32_t id) const { return BREM_Attr_GetString(find(id)); }
  int32_t integer(uint32_t id) const { return BREM_Attr_GetInteger(find(id)); }

  bool empty() const { return BREM_AttrList_GetCount(list_) <= 0; }
  Iterator begin() const { return {list_, BREM_AttrList_GetFirst(list_)}; }
  Iterator end() const { return {list_, nullptr}; }

  BREM_AttrList* get() const { return list_; }
  // For the C functions that may move the list.
  BREM_AttrList** address() { return &list_; }
  BREM_AttrList* release() { return std::exchange(list_, nullptr); }

 private:
  AttributeList& check(bool succeeded) {
    if (!succeeded) throw std::bad_alloc();
    return *this;
  }

  BREM_AttrList* list_ = nullptr;
};

}  // namespace svclayer
