// Start-up builds the environment step by step; its destructor undoes whatever was built. The log
// needs no lock, because a line is appended in one write.
#include "odbc/client/middleware/environment.h"

#include <unistd.h>

#include <charconv>
#include <cstdlib>

#include "odbc/client/middleware/contexts.h"
#include "odbc/client/middleware/messages.h"
#include "platform/file.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "platform/trusted_file.h"
#include "svclayer/runtime/character_sets.h"
#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/strings.h"

namespace odbc::middleware {

using svclayer::kOk;

Environment* environment = nullptr;

namespace {

constexpr size_t kLongestFolder = 1011;
constexpr char kLogFile[] = "cvxxxxxx.log";

// Few users may write beside an installed driver. Theirs is in the temporary folder, by their
// number.
platform::File openLog() {
  constexpr int kFlags = O_WRONLY | O_CREAT | O_APPEND;
  if (auto file = platform::File::tryOpen(environment->folder + kLogFile, kFlags)) return file;
  return platform::tryOpenTrusted(
      platform::joinPath(platform::temporaryFolder(), std::to_string(geteuid()) + '-' + kLogFile),
      kFlags, 0600);
}

bool failStartUp(std::string_view step) {
  CCU_Log(kLogFailures, {}, "CCU_Init - " + std::string(step) + " Failed");
  return false;
}

bool CCU_ReadMechanismTable(Environment& client) {
  const platform::IniFile::Section* list = client.settings.section("VGSS");
  if (!list) return failStartUp("RSC_Section_GetInfo(VGSS)");
  for (const auto& entry : list->entries) {
    const auto text = [&](std::string_view key, std::string_view folder = {}) {
      return client.mechanismTexts
          .emplace_back(platform::joinPath(folder, client.settings.value(entry.key, key)))
          .c_str();
    };
    client.mechanisms.push_back({.name = text("VGSSMechanismName"),
                                 .providerName = text("VGSSProvider"),
                                 .providerMechanism = text("providerMechanismName"),
                                 .loadType = VGSS_LOAD_LIBRARY,
                                 .locator = text("sharedObject", client.folder),
                                 .initRoutine = text("sharedObjectInitialization")});
  }
  return true;
}

bool readSettings(Environment& client, const std::string& path) {
  const auto settings = platform::IniFile::read(path, platform::IniFile::Dialect::kStrict);
  if (!settings || settings->errorLine() != 0) {
    failStartUp("RSC_Handle_Open()");
    CCU_Log(kLogFailures, {},
            settings ? path + ": line " + std::to_string(settings->errorLine()) : path);
    return false;
  }
  client.settings = *settings;
  client.logMask = std::strtoul(settings->value("Logging", "Logging").c_str(), nullptr, 10);
  if (!settings->find("LDAP", "SharedObject"))
    return failStartUp("RSC_Key_GetValue(LDAP-SharedObject)");

  const auto keyTable = client.key("ScramblerKeyTable", SCRYP_KEY_TABLE_SIZE);
  if (keyTable)
    SCRYP_SetKeyTable(keyTable->data());
  else if (!settings->value("Encryption", "ScramblerKeyTable").empty())
    return failStartUp("RSC_Key_GetValue(Encryption-ScramblerKeyTable)");
  return CCU_ReadMechanismTable(client);
}

bool CCU_Init(Environment& client, const CQInitRecord& record) {
  client.folder = platform::withTrailingSlash(record.folder);
  if (!readSettings(client, record.settingsFile)) return false;

  const auto errors = svclayer::makeErrorStack();
  ERRLIB_ErrorStack* stack = errors.get();
  char codePage[257];
  client.messages.reset(MSGWICU_Create(stack));
  if ((client.messages &&
       MSGWICU_Init(client.messages.get(), record.messageLibrary.c_str(), "ccore", stack) != kOk) ||
      CNTXT_Init(&client.root, true, stack) != kOk ||
      VGSS_MechTable_Create(client.root, client.mechanisms.data(), client.mechanisms.size(),
                            svclayer::into(client.mechanismTable), stack) != kOk ||
      BUFMGR_Create(client.root, &client.buffers, stack) != kOk ||
      BUFMGR_Start(client.buffers, stack) != kOk ||
      SESMGR_Create(client.root, &client.sessions, stack) != 0) {
    CCU_DumpErrorStack(stack);
    return false;
  }
  if (BREMNLS_GetOsCodePageIanaName(codePage, sizeof codePage, stack) != kOk) {
    CCU_Log(kLogAnything, {}, "CCU_Init: BREMNLS_GetOsCodePageIanaName() failed.");
    return false;
  }
  client.systemCodePage = codePage;
  return true;
}

void dump(const ERRLIB_Error& error, std::string& lines) {
  char time[32];
  const auto orNull = [](const char* text) { return text ? text : "<NULL>"; };
  const std::pair<const char*, std::string> fields[] = {
      {"Severity", std::to_string(error.Severity)},
      {"Time", GLIB_ctime(error.Time, time, sizeof time)},
      {"Id", std::to_string(error.Id)},
      {"Origin", std::to_string(error.Origin)},
      {"Description", platform::toUtf8(messageText(error))},
      {"FromFunction", orNull(error.FromFunction)},
      {"InFunction", orNull(error.InFunction)},
      {"Line", std::to_string(error.Line)},
      {"Params", orNull(error.Params)}};
  for (const auto& [name, value] : fields)
    lines.append("\nCORE: ").append(name).append(":\t").append(value);
}

}  // namespace

Environment::~Environment() {
  Owned<ERRLIB_ErrorStack> errors;
  ERRLIB_ErrorStack_Create(svclayer::into(errors));
  ERRLIB_ErrorStack* stack = errors.get();
  if (sessions) SESMGR_Destroy(sessions, stack);
  if (buffers) BUFMGR_Stop(buffers, stack);
  if (buffers) BUFMGR_Destroy(buffers, stack);
  mechanismTable.reset();
  if (root) CNTXT_Exit(root, true, stack);
  if (tlsCache) CVSSL_Cache_Destroy(tlsCache, stack);
  if (tlsCache) CVSSL_Cleanup(stack);
  if (ERRLIB_Error * error; ERRLIB_ErrorStack_PeekLastError(stack, &error) == kOk)
    CCU_DumpErrorStack(stack);
}

std::optional<std::vector<uint8_t>> Environment::key(std::string_view name, size_t size) const {
  const std::string digits = settings.value("Encryption", name);
  if (digits.size() != 2 * size) return std::nullopt;
  std::vector<uint8_t> bytes(size);
  for (size_t i = 0; i < size; ++i)
    if (const char* pair = &digits[2 * i];
        std::from_chars(pair, pair + 2, bytes[i], 16).ptr != pair + 2)
      return std::nullopt;
  return bytes;
}

void CCU_Log(LogLevel level, std::string_view component, std::string_view text) noexcept try {
  if (!environment || !(environment->logMask & level)) return;
  std::string line(component.empty() && level == kLogVerbs ? "CORE" : component);
  line.append(line.empty() ? "" : ": ").append(text).append("\n");
  if (auto file = openLog()) file.write(line);
} catch (const std::exception&) {
  // There is nowhere left to report it.
}

void CCU_DumpErrorStack(ERRLIB_ErrorStack* stack) noexcept {
  constexpr char kSeparator[] = "\nCORE: ----------------";
  if (environment->logMask & kLogFailures) {
    svclayer::reportingMemory(nullptr, [&] {
      int32_t count = 0;
      ERRLIB_ErrorStack_GetNumberofErrors(stack, &count);
      std::string lines = "Dump ErrorStack...\nCORE: # Errors:\t" + std::to_string(count);
      for (; const auto error = svclayer::takeFirstError(stack); lines += kSeparator)
        dump(*error, lines);
      CCU_Log(kLogFailures, "CORE", lines + kSeparator);
      return kOk;
    });
  }
  ERRLIB_ErrorStack_Clear(stack);
}

std::u16string messageText(uint32_t module, int32_t number, const char* text, int32_t integer) {
  std::u16string buffer(2049, 0);
  MSGWICU_MessageU2_Get_Args(environment->messages.get(), module, number, MSGWICU_GetICULocale(),
                             buffer.data(), buffer.size() * sizeof(char16_t), nullptr, text,
                             integer);
  return buffer.c_str();
}

std::u16string messageText(const ERRLIB_Error& error) {
  if (error.Description) return platform::toUtf16(error.Description);
  return messageText(error.Origin, error.Id, error.Params ? error.Params : "");
}

Status CQInit(const CQInitRecord& record) {
  if (environment) return Status::Success;
  if (record.folder.size() > kLongestFolder) return Status::Error;
  try {
    environment = new Environment;
    if (CCU_Init(*environment, record)) return Status::Success;
  } catch (const std::bad_alloc&) {
    CCU_Log(kLogFailures, {}, "CCU_Init - Out of memory");
  }
  CQTerm();
  return Status::Error;
}

Status CQTerm() {
  if (environment) CCCNTXT_Term();
  delete environment;
  environment = nullptr;
  return Status::Success;
}

int32_t CL_GetBinaryPath(std::span<char> buffer) try {
  constexpr int32_t kNoBinaryPath = 70;
  const std::string path = platform::programPath();
  if (!path.empty() && platform::copyTerminated(path, buffer.data(), buffer.size()) == path.size())
    return 0;
  CCU_Log(kLogFailures, {},
          path.empty() ? "GetModuleFileName() failed." : "Path of binary is too long:" + path);
  return kNoBinaryPath;
} catch (const std::bad_alloc&) {
  return static_cast<int32_t>(Message::NoMemory);
}

std::string_view CQGetSetting(std::string_view section, std::string_view key,
                              std::string_view fallback) {
  const std::string* value = environment ? environment->settings.find(section, key) : nullptr;
  return value ? std::string_view(*value) : fallback;
}

}  // namespace odbc::middleware
