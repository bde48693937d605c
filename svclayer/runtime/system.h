// Libraries, files, the operator log and facts about the system, with failures as error records:
// first the system's own, then, where there is one, the module's.
#pragma once

#include "svclayer/runtime/api.h"

// A relative name is tried beside libsvclayer.so and then by the loader's search; ".dll" reads as
// ".so". The system's record of a failure has the loader's reason as its description.
SVCLAYER_API uint32_t SHLBLoad(const char* name, void** library, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t SHLBLoadNoExt(const char* name, void** library, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t SHLBGetEntryPoint(void** library, const char* name, void** address,
                                        ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t SHLBUnload(void** library, ERRLIB_ErrorStack* stack);

// A buffered file. Modes are those of fopen: one of "r", "w" and "a", with "b" and "+".
struct FM_File;

SVCLAYER_API uint32_t FMOpen(FM_File** file, const char* name, const char* mode,
                             ERRLIB_ErrorStack* stack);
// Creates an empty file; fails, and leaves it alone, when there is one.
SVCLAYER_API uint32_t FMCreate(const char* name, const void* reserved, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMExists(const char* name, bool* isReadable, ERRLIB_ErrorStack* stack);
// Frees the file even when it fails.
SVCLAYER_API uint32_t FMClose(FM_File* file, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMFlush(FM_File* file, ERRLIB_ErrorStack* stack);
// `count` goes in as the bytes wanted and out as the bytes moved.
SVCLAYER_API uint32_t FMRead(FM_File* file, void* buffer, uint32_t* count, bool* atEnd,
                             ERRLIB_ErrorStack* stack);
// At the end of the file these succeed and set `atEnd`. A line that is too long comes in pieces. A
// newline as the terminator stays in the buffer; any other is dropped.
SVCLAYER_API uint32_t FMGetChar(FM_File* file, char* character, bool* atEnd,
                                ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMGetLine(FM_File* file, char* buffer, int32_t size, char terminator,
                                bool* atEnd, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMGR_File_GetString(FM_File* file, char* buffer, int32_t size, bool* atEnd,
                                          ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMWrite(FM_File* file, const void* data, uint32_t* count,
                              ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMPutString(FM_File* file, const char* text, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t FMPrintFormatted(FM_File* file, ERRLIB_ErrorStack* stack, const char* format,
                                       ...);
SVCLAYER_API uint32_t FMGR_ParseMode(const char* mode, char* access, bool* isBinary, bool* isUpdate,
                                     ERRLIB_ErrorStack* stack);

// The operator log is syslog. A message whose type is not in the mask is dropped.
struct OLOG_Handle;
enum OLOG_Type : uint32_t {
  OLOG_ERROR = 1,
  OLOG_WARNING = 2,
  OLOG_INFORMATION = 4,
  OLOG_DEBUG = 8
};

SVCLAYER_API uint32_t OLOG_Create(OLOG_Handle** log, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t OLOG_Init(OLOG_Handle* log, const char* source, uint32_t reserved1,
                                uint32_t reserved2, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t OLOG_Msg(OLOG_Handle* log, uint32_t type, const char* text, uint32_t length,
                               ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t OLOG_SetMask(OLOG_Handle* log, uint32_t mask, uint32_t* oldMask,
                                   ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t OLOG_Destroy(OLOG_Handle* log, ERRLIB_ErrorStack* stack);

// The record owns its texts, which are null until OSInfo_GetInfo.
struct OSInfo {
  char* name;
  char* version;  // "major.minor"
  char* build;
  char* computerName;
  uint32_t processors;
};

SVCLAYER_API uint32_t OSInfo_Create(OSInfo** info, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t OSInfo_GetInfo(OSInfo* info, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t OSInfo_Destroy(OSInfo* info, ERRLIB_ErrorStack* stack);
