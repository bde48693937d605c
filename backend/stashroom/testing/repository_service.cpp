// libvltrepo.so for the tests. A name with "new" in it is missing; one with "bad" is refused.
#include "backend/stashroom/testing/repository_service.h"

#include <cstring>
#include <stdexcept>

#include "platform/export.h"

int TestRepository::FetchFile(const char* name, std::string& localPath) {
  if (std::strstr(name, "throw")) throw std::runtime_error("the service has failed");
  localPath = "/cache/copy";
  return std::strstr(name, "bad") ? 9 : std::strstr(name, "new") ? kMissingButWritable : kFetched;
}

void TestRepository::FolderStatus(const char* name, bool&, bool& isFolder, bool& isWritable) {
  isFolder = true;
  isWritable = !std::strstr(name, "bad");
}

bool TestRepository::DropFromCache(const std::string& path, int) {
  calls += "drop " + path + ';';
  return true;
}

unsigned TestRepository::ErrorFormat(unsigned code, std::string& text) {
  text =
      "abcd\xC3\xA9"
      "fgh";
  return code;
}

bool TestRepository::IsConnected() { return connected; }
bool TestRepository::SetDeferredConnection(bool value) { return deferred = value; }
bool TestRepository::GetDeferredConnection() { return deferred; }

bool TestRepository::PrepareForWriting(const char* name) {
  calls += "prepare " + std::string(name) + ';';
  return true;
}

bool TestRepository::LockFile(int lock, const std::string& path) {
  calls += (lock ? "lock " : "unlock ") + path + ';';
  return path != "bad";
}

int TestRepository::TestAndStore(const std::string&, unsigned first, unsigned second,
                                 std::string&) {
  return 10 * first + second;
}

int TestRepository::LastError(std::string&) { return 12; }

bool TestRepository::Canonicalize(const char* name, std::string& first, std::string& second) {
  first = "DORVCR:";
  second = name + first.size();
  return second != "/";
}

extern "C" EXPORTED VltRepository* GetVltRepository() {
  static TestRepository& service = *new TestRepository;
  return &service;
}
