// Which of the server applications this process is, and who its client is. The host sets all this
// at start-up. A process that sets nothing is the main analysis server. Texts that are handed out
// stay valid until the process ends.
#pragma once

#include <cstdint>

#pragma GCC visibility push(default)

enum USER_APPLICATION : int32_t {
  APPLICATION_UNSET = 0,  // counts as the main server
  APPLICATION_TABULON = 1,
  APPLICATION_QUANDREL = 2,
  APPLICATION_LORRIMAST = 3,
};

enum CLIENTTYPE : int32_t {
  CLIENT_UNSET = 0,  // counts as ordinary
  CLIENT_ORDINARY = 1,
  CLIENT_CLOUD = 2,
  CLIENT_THIN = 3,
};

struct AppParamsInternals {
  struct Guid {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
  };

  int32_t application;
  Guid classId;
  const char16_t* progId;
  const char16_t* versionIndependentProgId;
  const char* registryVariable;  // names the environment variable that overrides `registryFile`
  const char* registryFile;
  const char* serviceName;
  const char* serviceDisplayName;
  const char* clientName;
  const char* clientVersion;
  const char* clientCopyright;
  int32_t clientVersionParts[4];  // all 0 unless the version is four numbers with dots between
};

class AppParams {
 public:
  AppParams() = delete;

  // Only the first call with a known kind counts, and any getter before it settles on kind 1.
  static void SetApplication(USER_APPLICATION kind);
  // Takes the kind from the file name of a dlopen handle, null being the program. This does
  // replace a kind that was set.
  static void SetApplicationType(void* module);
  static const AppParamsInternals& GetAppParams();

  // The file is settled by the first call of either; after that the setter returns false.
  static const char* GetRegistryFile();
  static bool SetRegistryFile(const char* file);

  // Kinds 2 and 3 have these names only in their record, until they are set. A setter changes
  // nothing for null, and tells whether there is a name now.
  static const char* GetServiceName();
  static const char* GetServiceDisplayNameA();
  static bool SetServiceName(const char* name);
  static bool SetServiceDisplayName(const char* name);

  static void SetClientNameAndVersion(const char* name, const char* version);
  static void SetClientCopyright(const char* copyright);
  static CLIENTTYPE GetClientType();
  static void SetClientType(CLIENTTYPE type);
};

extern "C" {
const AppParamsInternals* GetAppParams();
void SetApplication(int kind);
bool IsApplicationOnCloud();
bool IsApplicationOnThinClient();
bool IsSaasEdition();  // either of the two
}

#pragma GCC visibility pop
