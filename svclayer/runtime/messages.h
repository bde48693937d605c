// Message numbers and their texts. Each module owns a range of the global numbers, under which the
// catalogue keeps the texts: ICU resource bundles in a library of their own, one table for each of
// its readers. A lookup never leaves its buffer without a text. Narrow texts, and the `%s`
// arguments of all texts, are UTF-8. Lookups may run on several threads.
#pragma once

#include <cstdarg>

#include "svclayer/runtime/api.h"
#include "svclayer/runtime/modules.h"

namespace svclayer {

// The catalogue that the build makes. A name without a folder is looked for beside libsvclayer.so.
inline constexpr char kMessageLibrary[] = "libodbcdriverm.so";

}  // namespace svclayer

SVCLAYER_API uint32_t MSGMGR_CVMsgNr_Generate(uint32_t module, int32_t number, int32_t* global,
                                              ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t MSGMGR_ModuleId_Extract(int32_t global, uint32_t* module,
                                              ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t MSGMGR_ModuleMsgNr_Extract(int32_t global, int32_t* number,
                                                 ERRLIB_ErrorStack* stack);
SVCLAYER_API const char* MSGMGR_ModuleName_Get(uint32_t module, const char* fallback);

// Lookup by locale. Sizes are bytes, results are units of the buffer.
struct MSGWICU_Handle;

SVCLAYER_API MSGWICU_Handle* MSGWICU_Create(ERRLIB_ErrorStack* stack);
// `table` is "ccore", "service" or "odbcfwk". The library stays loaded until the process ends.
SVCLAYER_API uint32_t MSGWICU_Init(MSGWICU_Handle* handle, const char* library, const char* table,
                                   ERRLIB_ErrorStack* stack);
SVCLAYER_API void MSGWICU_Destroy(MSGWICU_Handle* handle);

// The locale of messages: ICU's default until one is set, which leaves ICU's default alone.
SVCLAYER_API const char* MSGWICU_GetICULocale();
SVCLAYER_API uint32_t MSGWICU_SetICULocale(const char* locale, ERRLIB_ErrorStack* stack);

// By global number, in the locale or the nearest one that has it; -1, and no text, when none has.
SVCLAYER_API int32_t MSGWICU_LookupMsg(MSGWICU_Handle* handle, int32_t global, const char* locale,
                                       char16_t* buffer, uint32_t size, ERRLIB_ErrorStack* stack);
// -1 when the message is unknown; the buffer then says so. `handle` may be null.
SVCLAYER_API int32_t MSGWICU_MessageU2_Get_NoArgs(MSGWICU_Handle* handle, uint32_t module,
                                                  int32_t number, const char* locale,
                                                  char16_t* buffer, uint32_t size,
                                                  ERRLIB_ErrorStack* stack);
SVCLAYER_API int32_t MSGWICU_MessageSB_Get_NoArgs(MSGWICU_Handle* handle, uint32_t module,
                                                  int32_t number, const char* locale, char* buffer,
                                                  uint32_t size, ERRLIB_ErrorStack* stack);
// With arguments as for GLIB_snprintf; -1 when the text was cut.
SVCLAYER_API int32_t MSGWICU_MessageU2_Get_VaList(MSGWICU_Handle* handle, uint32_t module,
                                                  int32_t number, const char* locale,
                                                  char16_t* buffer, uint32_t size,
                                                  ERRLIB_ErrorStack* stack, va_list arguments);
SVCLAYER_API int32_t MSGWICU_MessageU2_Get_Args(MSGWICU_Handle* handle, uint32_t module,
                                                int32_t number, const char* locale,
                                                char16_t* buffer, uint32_t size,
                                                ERRLIB_ErrorStack* stack, ...);
SVCLAYER_API int32_t MSGWICU_MessageSB_Get_VaList(MSGWICU_Handle* handle, uint32_t module,
                                                  int32_t number, const char* locale, char* buffer,
                                                  uint32_t size, ERRLIB_ErrorStack* stack,
                                                  va_list arguments);

// Lookup by language (0 neutral, 1 English, 2 Dutch) in the table "service". The library is loaded
// when it is first needed.
struct MSGMGR_Handle;

SVCLAYER_API uint32_t MSGMGR_Create(MSGMGR_Handle** handle, const char* library,
                                    ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t MSGMGR_Destroy(MSGMGR_Handle* handle, ERRLIB_ErrorStack* stack);
// Fail when the message is unknown; the buffer then says so. When the text was cut, `size` becomes
// its length (without arguments) or a size that would do (with them).
SVCLAYER_API uint32_t MSGMGR_Message_Get(MSGMGR_Handle* handle, uint32_t module, int32_t number,
                                         uint16_t language, char* buffer, uint32_t* size,
                                         ERRLIB_ErrorStack* stack, va_list arguments);
SVCLAYER_API uint32_t MSGMGR_Message_Get_NoArgs(MSGMGR_Handle* handle, uint32_t module,
                                                int32_t number, uint16_t language, char* buffer,
                                                uint32_t* size, ERRLIB_ErrorStack* stack);
// Sets and returns a size that holds the formatted text. `arguments` may be null.
SVCLAYER_API uint32_t MSGMGR_MessageSize_Calculate(uint32_t* size, const char* text,
                                                   ERRLIB_ErrorStack* stack, va_list* arguments);
