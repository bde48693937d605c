// The bridge to a content repository, in which files have names that begin with "DORVCR:". The
// service comes from libvltrepo.so, which is not part of the product and is looked for once.
// Without it, or while it isn't connected, every entry says so and callers use ordinary files.
#pragma once

#include <cstdint>
#include <string>

#pragma GCC visibility push(default)

// libvltrepo.so exports `extern "C" VltRepository* GetVltRepository()`. The object stays its own.
class VltRepository {
 public:
  static constexpr int kFetched = 0;
  static constexpr int kMissingButWritable = 5;

  // Any other status than the two above is a failure.
  virtual int FetchFile(const char* name, std::string& localPath) = 0;
  virtual void FolderStatus(const char* name, bool& exists, bool& isFolder, bool& isWritable) = 0;
  virtual bool DropFromCache(const std::string& path, int flags) = 0;
  // Not 0 when the code has a text.
  virtual unsigned ErrorFormat(unsigned code, std::string& text) = 0;
  virtual bool IsConnected() = 0;
  virtual bool SetDeferredConnection(bool deferred) = 0;
  virtual bool GetDeferredConnection() = 0;
  virtual bool PrepareForWriting(const char* name) = 0;
  // `lock` is 1 to lock and 0 to unlock.
  virtual bool LockFile(int lock, const std::string& path) = 0;
  virtual int TestAndStore(const std::string& path, unsigned first, unsigned second,
                           std::string& text) = 0;
  virtual int LastError(std::string& text) = 0;
  virtual bool Canonicalize(const char* name, std::string& first, std::string& second) = 0;

 protected:
  ~VltRepository() = default;
};

extern "C" {

VltRepository* GetVLTInterface();
VltRepository* GetConnectedVLTInterface();

// 1 when the connected service has given both parts and they fit, else 0.
int CanonicalizeVltURI(const char* name, char* first, int firstSize, char* second, int secondSize);
// The service's status; 1 when its path doesn't fit, 2 without a service.
int GetFileFromURI(const char* name, char* localPath, int size);
// 0 without a text and 1 with it. A text that is too long is cut, and gives the service's answer.
int LookupVltErrorFormat(unsigned code, char* text, int size);
// 1 when the connected service has dropped the path, else 0.
int RemoveFromVltCache(const char* path);
// The connected service's answer, else 0.
int TestAndStoreToVlt(const char* path, unsigned first, unsigned second);

// For callers that pass everything by address, names padded with blanks, and truth as -1.
int VLTDEFERCONNECTIONGET(int64_t* deferred);
int VLTDEFERCONNECTIONSET(const int64_t* deferred);
// 7400 plus the connected service's last error; 0 without one.
int64_t VLTGETLASTERRORSTRINGCODE();
// The status is -1 when the service refuses, else 0.
int VLTLOCKVLTFILE(const char* name, const int64_t* length, int64_t* status);
int VLTUNLOCKVLTFILE(const char* name, const int64_t* length, int64_t* status);
void VLTREMOVEFROMVLTCACHE(const char* name, const int64_t* length);
}

#pragma GCC visibility pop
