// Configuration resources: sections of keys with values, behind an exchangeable backend. The one
// backend here reads an INI file, whole, when the handle is opened; resource_stores.h has those
// that can also write.
#pragma once

#include "svclayer/runtime/api.h"

struct RSC_Handle;

enum RSC_ValueType : uint32_t {
  RSC_TYPE_TEXT = 1,
  RSC_TYPE_STRING,  // the same as text
  RSC_TYPE_INT8,
  RSC_TYPE_UINT8,
  RSC_TYPE_INT16,
  RSC_TYPE_UINT16,
  RSC_TYPE_INT32,
  RSC_TYPE_UINT32,
};
inline constexpr uint32_t RSC_MODE_READ = 1;
inline constexpr uint32_t RSC_MODE_WRITE = 2;

// A backend's operations; each gets the backend's record first. Any of them may be null.
struct RSC_Operations {
  uint32_t (*Free)(void*, ERRLIB_ErrorStack*);
  uint32_t (*Open)(void*, bool* isOpen, uint32_t mode, ERRLIB_ErrorStack*);
  uint32_t (*Close)(void*, bool* isOpen, uint32_t mode, uint32_t reserved, ERRLIB_ErrorStack*);
  uint32_t (*GetInfo)(void*, uint32_t* sections, uint32_t* longestName, ERRLIB_ErrorStack*);
  uint32_t (*ListSections)(void*, char* names, uint32_t* count, uint32_t entrySize,
                           ERRLIB_ErrorStack*);
  uint32_t (*AddSection)(void*, const char* section, ERRLIB_ErrorStack*);
  uint32_t (*DeleteSection)(void*, const char* section, ERRLIB_ErrorStack*);
  uint32_t (*GetSectionInfo)(void*, const char* section, uint32_t* keys, uint32_t* longestName,
                             ERRLIB_ErrorStack*);
  uint32_t (*ListKeys)(void*, const char* section, char* names, uint32_t* count, uint32_t entrySize,
                       ERRLIB_ErrorStack*);
  uint32_t (*AddKey)(void*, const char* section, const char* key, ERRLIB_ErrorStack*);
  uint32_t (*DeleteKey)(void*, const char* section, const char* key, ERRLIB_ErrorStack*);
  uint32_t (*GetKeyInfo)(void*, const char* section, const char* key, uint32_t* type,
                         uint32_t* size, ERRLIB_ErrorStack*);
  uint32_t (*GetValue)(void*, const char* section, const char* key, uint32_t type, void* value,
                       uint32_t size, bool* found, ERRLIB_ErrorStack*);
  uint32_t (*SetValue)(void*, const char* section, const char* key, uint32_t type,
                       const void* value, ERRLIB_ErrorStack*);
};

SVCLAYER_API uint32_t RSC_IRO_AllocHandle(RSC_Handle** handle, const char* iniFile,
                                          ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Handle_AllocCustom(RSC_Handle** handle, const RSC_Operations* operations,
                                             void* backend, ERRLIB_ErrorStack* stack);
// After a parse error the handle is open and has no sections.
SVCLAYER_API uint32_t RSC_Handle_Open(RSC_Handle* handle, uint32_t mode, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Handle_Close(RSC_Handle* handle, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Handle_Free(RSC_Handle* handle, ERRLIB_ErrorStack* stack);

// A list is `count` entries of `entrySize` bytes, each a terminated name, in file order. `count`
// goes in as the room and out as the names written.
SVCLAYER_API uint32_t RSC_Handle_GetInfo(RSC_Handle* handle, uint32_t* sections,
                                         uint32_t* longestName, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Handle_ListSections(RSC_Handle* handle, char* names, uint32_t* count,
                                              uint32_t entrySize, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Section_GetInfo(RSC_Handle* handle, const char* section, uint32_t* keys,
                                          uint32_t* longestName, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Section_ListKeys(RSC_Handle* handle, const char* section, char* names,
                                           uint32_t* count, uint32_t entrySize,
                                           ERRLIB_ErrorStack* stack);

// `size` is the length of a text without its terminator.
SVCLAYER_API uint32_t RSC_Key_GetInfo(RSC_Handle* handle, const char* section, const char* key,
                                      uint32_t* type, uint32_t* size, ERRLIB_ErrorStack* stack);
// A missing key gives `fallback`, or fails when that is null. With an INI file it also EMPTIES the
// error stack.
SVCLAYER_API uint32_t RSC_Key_GetValue(RSC_Handle* handle, const char* section, const char* key,
                                       uint32_t type, void* value, uint32_t size,
                                       const void* fallback, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Util_Str2Value(const char* text, uint32_t type, void* value,
                                         uint32_t size, ERRLIB_ErrorStack* stack);

// A text that doesn't fit is cut, and fails.
SVCLAYER_API uint32_t RSC_Util_Value2Str(const void* value, uint32_t type, char* text,
                                         uint32_t size, ERRLIB_ErrorStack* stack);

// Changes, which a backend that only reads refuses. A key is added empty, and only then set.
SVCLAYER_API uint32_t RSC_Section_Add(RSC_Handle* handle, const char* section,
                                      ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Section_Delete(RSC_Handle* handle, const char* section,
                                         ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Key_Add(RSC_Handle* handle, const char* section, const char* key,
                                  ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Key_Delete(RSC_Handle* handle, const char* section, const char* key,
                                     ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_Key_SetValue(RSC_Handle* handle, const char* section, const char* key,
                                       uint32_t type, const void* value, ERRLIB_ErrorStack* stack);

// The operations of the INI backend.
SVCLAYER_API uint32_t RSC_IRO_Handle_Free(void* backend, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Handle_Open(void* backend, bool* isOpen, uint32_t mode,
                                          ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Handle_GetInfo(void* backend, uint32_t* sections,
                                             uint32_t* longestName, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Handle_ListSections(void* backend, char* names, uint32_t* count,
                                                  uint32_t entrySize, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Section_GetInfo(void* backend, const char* section, uint32_t* keys,
                                              uint32_t* longestName, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Section_ListKeys(void* backend, const char* section, char* names,
                                               uint32_t* count, uint32_t entrySize,
                                               ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Key_GetInfo(void* backend, const char* section, const char* key,
                                          uint32_t* type, uint32_t* size, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t RSC_IRO_Key_GetValue(void* backend, const char* section, const char* key,
                                           uint32_t type, void* value, uint32_t size, bool* found,
                                           ERRLIB_ErrorStack* stack);

namespace svclayer {

enum ResourceMessage : uint32_t {
  kInvalidResourceHandle = 1,
  kInvalidValueType = 2,
  kSectionNotFound = 3,
  kKeyNotFound = 4,
  kResourceInternalError = 5,
  kResourceNotOpen = 6,
  kValueTruncated = 7,
  kResourceUnreadable = 8,
  kKeyExists = 9,
  kValueOverflow = 11,
  kNoFreeOperation = 13,
  kNullResourceArgument = 14,
  kEmptyKeyName = 15,
  kResourceExists = 18,
  kIniParseError = 19,
  kResourceNotFound = 20,
};

}  // namespace svclayer
