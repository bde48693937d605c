// libvltrepo.so for the tests. A name with "new" in it is missing; one with "bad" is refused.
#include "backend/stashroom/testing/repository_service.h"

#include <cstring>
#include <stdexcept>

#include "platform/export.h"
#include "stashroom/repository.h"

EXPORTED RepositoryState repositoryState;

namespace {

struct TestRepository final : VltRepository {
  int FetchFile(const char* name, std::string& localPath) override {
    if (std::strstr(name, "throw")) throw std::runtime_error("the service has failed");
    localPath = "/cache/copy";
    return std::strstr(name, "bad") ? 9 : std::strstr(name, "new") ? kMissingButWritable : kFetched;
  }

  void FolderStatus(const char* name, bool&, bool& isFolder, bool& isWritable) override {
    isFolder = true;
    isWritable = !std::strstr(name, "bad");
  }

  bool DropFromCache(const std::string& path, int) override {
    repositoryState.calls += "drop " + path + ';';
    return true;
  }

  unsigned ErrorFormat(unsigned code, std::string& text) override {
    text =
        "abcd\xC3\xA9"
        "fgh";
    return code;
  }

  bool IsConnected() override { return repositoryState.connected; }
  bool SetDeferredConnection(bool value) override { return deferred = value; }
  bool GetDeferredConnection() override { return deferred; }

  bool PrepareForWriting(const char* name) override {
    repositoryState.calls += "prepare " + std::string(name) + ';';
    return true;
  }

  bool LockFile(int lock, const std::string& path) override {
    repositoryState.calls += (lock ? "lock " : "unlock ") + path + ';';
    return path != "bad";
  }

  int TestAndStore(const std::string&, unsigned first, unsigned second, std::string&) override {
    return 10 * first + second;
  }

  int LastError(std::string&) override { return 12; }

  bool Canonicalize(const char* name, std::string& first, std::string& second) override {
    first = "DORVCR:";
    second = name + first.size();
    return second != "/";
  }

  bool deferred = false;
};

}  // namespace

extern "C" EXPORTED VltRepository* GetVltRepository() {
  static TestRepository service;
  return &service;
}
