// A library handle is a platform::Library on the heap; a file is a C stream.
#include "svclayer/runtime/system.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>

#include "platform/library.h"
#include "platform/system_log.h"
#include "platform/text.h"
#include "svclayer/runtime/errors.h"
#include "svclayer/runtime/memory.h"

using namespace svclayer;
using platform::Library;

// ---- Libraries ----

namespace {

enum LibraryMessage : uint32_t {
  kLibraryError = 1,
  kLibraryNotFound,
  kWrongLibraryFormat,
  kInvalidLibraryHandle
};

}  // namespace

uint32_t SHLBLoad(const char* name, void** library, ERRLIB_ErrorStack* stack) {
  *library = nullptr;
  return reportingMemory(stack, [&] {
    Library loaded = Library::loadFrom(platform::ownLibraryFolder(),
                                       platform::sharedLibraryName(platform::viewOf(name)));
    if (loaded) {
      *library = new Library(std::move(loaded));
      return kOk;
    }
    std::pair<int, LibraryMessage> failure{ELIBACC, kLibraryError};
    if (loaded.failure() == Library::Failure::kNotFound) failure = {ENOENT, kLibraryNotFound};
    if (loaded.failure() == Library::Failure::kWrongFormat)
      failure = {ENOEXEC, kWrongLibraryFormat};
    pushError(stack, kOperatingSystemModule, failure.first,
              {name, "dlopen", loaded.reason().c_str()}, "SHLBLoad");
    return pushError(stack, kSharedLibraryModule, failure.second, {name}, "SHLBLoad");
  });
}

uint32_t SHLBLoadNoExt(const char* name, void** library, ERRLIB_ErrorStack* stack) {
  *library = nullptr;
  return reportingMemory(stack, [&] {
    return SHLBLoad(std::string(platform::viewOf(name)).append(".so").c_str(), library, stack);
  });
}

uint32_t SHLBGetEntryPoint(void** library, const char* name, void** address,
                           ERRLIB_ErrorStack* stack) {
  *address = nullptr;
  if (!library || !*library) return pushError(stack, kSharedLibraryModule, kInvalidLibraryHandle);
  if (name && (*address = static_cast<Library*>(*library)->ownAddress(name))) return kOk;
  char reason[256];
  std::snprintf(reason, sizeof reason, "undefined symbol: %s", name ? name : "");
  pushError(stack, kOperatingSystemModule, ENOENT, {name, "dlsym", reason});
  return pushError(stack, kSharedLibraryModule, kLibraryError, {name});
}

uint32_t SHLBUnload(void** library, ERRLIB_ErrorStack* stack) {
  if (!library || !*library) return pushError(stack, kSharedLibraryModule, kInvalidLibraryHandle);
  delete static_cast<Library*>(*library);
  *library = nullptr;
  return kOk;
}

// ---- Files ----

struct FM_File {
  FILE* stream;
};

namespace {

enum FileMessage : uint32_t {
  kInvalidStream = 5,
  kModeRepeated = 6,
  kInvalidParameter = 7,
  kInvalidMode = 9,
  kFileExists = 11
};

// Reports errno unless the call succeeded.
uint32_t check(bool succeeded, ERRLIB_ErrorStack* stack, const char* call,
               const char* params = nullptr, const char* caller = __builtin_FUNCTION()) {
  return succeeded ? kOk : pushError(stack, kCRuntimeModule, errno, {params, call}, caller);
}

uint32_t write(FM_File* file, const void* data, uint32_t& count, const char* params,
               ERRLIB_ErrorStack* stack) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream, {}, "FMGR_Ansi_Write");
  const uint32_t wanted = count;
  if (wanted != 0) count = static_cast<uint32_t>(std::fwrite(data, 1, wanted, file->stream));
  return check(count == wanted, stack, "fwrite", params, "FMGR_Ansi_Write");
}

}  // namespace

uint32_t FMGR_ParseMode(const char* mode, char* access, bool* isBinary, bool* isUpdate,
                        ERRLIB_ErrorStack* stack) {
  *access = 0;
  *isBinary = *isUpdate = false;
  for (const char* next = mode; next && *next && *next != ','; ++next) {
    bool isRepeated = false;
    if (std::strchr("rwa", *next))
      isRepeated = std::exchange(*access, *next) != 0;
    else if (*next == 'b')
      isRepeated = std::exchange(*isBinary, true);
    else if (*next == '+')
      isRepeated = std::exchange(*isUpdate, true);
    else if (*next != ' ')
      return pushError(stack, kFileModule, kInvalidMode, {mode});
    if (isRepeated) return pushError(stack, kFileModule, kModeRepeated, {mode});
  }
  return kOk;
}

uint32_t FMOpen(FM_File** file, const char* name, const char* mode, ERRLIB_ErrorStack* stack) {
  *file = nullptr;
  char access;
  bool isBinary, isUpdate;
  if (FMGR_ParseMode(mode, &access, &isBinary, &isUpdate, stack) != kOk) return kFailed;
  // What follows a comma goes to the C library as it is; "e" keeps the file from child programs.
  const char* options = mode ? std::strchr(mode, ',') : nullptr;
  char plainMode[64];
  std::snprintf(plainMode, sizeof plainMode, "%c%se%s", access, isUpdate ? "+" : "",
                options ? options : "");
  FILE* stream = std::fopen(name, plainMode);
  if (!stream) return check(false, stack, "fopen", name, "FMGR_File_Open");
  void* record = MMFLAT_New(sizeof(FM_File), stack);
  if (record)
    *file = new (record) FM_File{stream};
  else
    std::fclose(stream);
  return record ? kOk : kFailed;
}

uint32_t FMCreate(const char* name, const void*, ERRLIB_ErrorStack* stack) {
  FILE* stream = std::fopen(name, "wxe");
  if (stream) return check(std::fclose(stream) == 0, stack, "fclose");
  if (errno == EEXIST) return pushError(stack, kFileModule, kFileExists, {name});
  return check(false, stack, "fopen", name, "FMGR_File_Open");
}

uint32_t FMExists(const char* name, bool* isReadable, ERRLIB_ErrorStack* stack) {
  FILE* stream = std::fopen(name, "re");
  *isReadable = stream != nullptr;
  return check(!stream || std::fclose(stream) == 0, stack, "fclose");
}

uint32_t FMClose(FM_File* file, ERRLIB_ErrorStack* stack) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream);
  const uint32_t result = check(std::fclose(file->stream) == 0, stack, "fclose");
  MMFLAT_Free(file);
  return result;
}

uint32_t FMFlush(FM_File* file, ERRLIB_ErrorStack* stack) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream);
  return check(std::fflush(file->stream) == 0, stack, "fflush");
}

uint32_t FMRead(FM_File* file, void* buffer, uint32_t* count, bool* atEnd,
                ERRLIB_ErrorStack* stack) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream);
  const uint32_t wanted = *count;
  *count = static_cast<uint32_t>(std::fread(buffer, 1, wanted, file->stream));
  *atEnd = std::feof(file->stream);
  return check(*count != 0 || wanted == 0 || *atEnd, stack, "fread", nullptr, "FMGR_Ansi_Read");
}

uint32_t FMGetChar(FM_File* file, char* character, bool* atEnd, ERRLIB_ErrorStack* stack) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream);
  const int next = std::fgetc(file->stream);
  *atEnd = next == EOF;
  *character = *atEnd ? '\0' : static_cast<char>(next);
  return check(!*atEnd || std::feof(file->stream), stack, "fgetc");
}

uint32_t FMGR_File_GetString(FM_File* file, char* buffer, int32_t size, bool* atEnd,
                             ERRLIB_ErrorStack* stack) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream);
  if (size < 1) return pushError(stack, kFileModule, kInvalidParameter);
  const bool hasRead = std::fgets(buffer, size, file->stream);
  if (!hasRead) *buffer = '\0';
  *atEnd = std::feof(file->stream);
  return check(hasRead || *atEnd, stack, "fgets");
}

uint32_t FMGetLine(FM_File* file, char* buffer, int32_t size, char terminator, bool* atEnd,
                   ERRLIB_ErrorStack* stack) {
  if (terminator == '\n' || !file || size < 1)
    return FMGR_File_GetString(file, buffer, size, atEnd, stack);
  uint32_t result = kOk;
  *atEnd = false;
  for (const char* last = buffer + size - 1; buffer < last; ++buffer) {
    result = FMGetChar(file, buffer, atEnd, stack);
    if (*atEnd || *buffer == terminator) break;
  }
  *buffer = '\0';
  return result;
}

uint32_t FMWrite(FM_File* file, const void* data, uint32_t* count, ERRLIB_ErrorStack* stack) {
  return write(file, data, *count, nullptr, stack);
}

uint32_t FMPutString(FM_File* file, const char* text, ERRLIB_ErrorStack* stack) {
  auto count = static_cast<uint32_t>(platform::viewOf(text).size());
  return write(file, text, count, text, stack);
}

uint32_t FMPrintFormatted(FM_File* file, ERRLIB_ErrorStack* stack, const char* format, ...) {
  if (!file) return pushError(stack, kFileModule, kInvalidStream);
  va_list arguments;
  va_start(arguments, format);
  const int written = std::vfprintf(file->stream, format, arguments);
  va_end(arguments);
  return check(written >= 0, stack, "vfprintf", format);
}

// ---- Operator log ----

namespace {

enum LogMessage : uint32_t { kInvalidLog = 1, kInvalidLogType, kInvalidLogText };
constexpr uint32_t kAllLogTypes = OLOG_ERROR | OLOG_WARNING | OLOG_INFORMATION | OLOG_DEBUG;

}  // namespace

// The source's name goes into each line, because openlog would rename the host's own messages.
struct OLOG_Handle {
  std::string source;
  uint32_t mask = kAllLogTypes;
};

uint32_t OLOG_Create(OLOG_Handle** log, ERRLIB_ErrorStack* stack) {
  return reportingMemory(stack, [&] {
    *log = new OLOG_Handle;
    return kOk;
  });
}

uint32_t OLOG_Init(OLOG_Handle* log, const char* source, uint32_t, uint32_t,
                   ERRLIB_ErrorStack* stack) {
  if (!log) return pushError(stack, kOperatorLogModule, kInvalidLog);
  return reportingMemory(stack, [&] {
    log->source.assign(platform::viewOf(source)).append(": ");
    return kOk;
  });
}

uint32_t OLOG_Msg(OLOG_Handle* log, uint32_t type, const char* text, uint32_t length,
                  ERRLIB_ErrorStack* stack) {
  if (!log) return pushError(stack, kOperatorLogModule, kInvalidLog);
  if (!text || length == 0) return pushError(stack, kOperatorLogModule, kInvalidLogText);
  if (!(type & log->mask)) return kOk;
  if (type & (type - 1)) return pushError(stack, kOperatorLogModule, kInvalidLogType);
  const int priority = type == OLOG_ERROR ? LOG_ERR : type == OLOG_WARNING ? LOG_WARNING : LOG_INFO;
  platform::writeSystemLog(priority, log->source + std::string(text, strnlen(text, length)));
  return kOk;
}

uint32_t OLOG_SetMask(OLOG_Handle* log, uint32_t mask, uint32_t* oldMask,
                      ERRLIB_ErrorStack* stack) {
  if (!log) return pushError(stack, kOperatorLogModule, kInvalidLog);
  if (oldMask) *oldMask = log->mask;
  log->mask = mask & kAllLogTypes;
  return kOk;
}

uint32_t OLOG_Destroy(OLOG_Handle* log, ERRLIB_ErrorStack* stack) {
  if (!log) return pushError(stack, kOperatorLogModule, kInvalidLog);
  delete log;
  return kOk;
}

// ---- The system ----

namespace {

void empty(OSInfo& info) {
  for (char* text : {info.name, info.version, info.build, info.computerName}) MMFLAT_Free(text);
  info = {};
}

}  // namespace

uint32_t OSInfo_Create(OSInfo** info, ERRLIB_ErrorStack* stack) {
  return (*info = static_cast<OSInfo*>(MMFLAT_NewClear(sizeof(OSInfo), stack))) ? kOk : kFailed;
}

uint32_t OSInfo_GetInfo(OSInfo* info, ERRLIB_ErrorStack* stack) {
  empty(*info);
  utsname system;
  if (uname(&system) != 0)
    return pushError(stack, kOperatingSystemModule, errno, {.fromFunction = "uname"});
  unsigned major = 0, minor = 0;
  std::sscanf(system.release, "%u.%u", &major, &minor);
  char version[32], build[sizeof system];
  std::snprintf(version, sizeof version, "%u.%u", major, minor);
  std::snprintf(build, sizeof build, "%s (Build %s)", system.release, system.version);
  *info = {MMFLAT_StrDup(system.sysname, stack), MMFLAT_StrDup(version, stack),
           MMFLAT_StrDup(build, stack), MMFLAT_StrDup(system.nodename, stack),
           static_cast<uint32_t>(sysconf(_SC_NPROCESSORS_ONLN))};
  if (info->name && info->version && info->build && info->computerName) return kOk;
  empty(*info);
  return kFailed;
}

uint32_t OSInfo_Destroy(OSInfo* info, ERRLIB_ErrorStack*) {
  if (info) empty(*info);
  MMFLAT_Free(info);
  return kOk;
}
