// A repository service that answers by fixed rules and notes what it has been asked to change.
#pragma once

#include <string>

#include "stashroom/repository.h"

struct TestRepository final : VltRepository {
  int FetchFile(const char* name, std::string& localPath) override;
  void FolderStatus(const char* name, bool& exists, bool& isFolder, bool& isWritable) override;
  bool DropFromCache(const std::string& path, int flags) override;
  unsigned ErrorFormat(unsigned code, std::string& text) override;
  bool IsConnected() override;
  bool SetDeferredConnection(bool value) override;
  bool GetDeferredConnection() override;
  bool PrepareForWriting(const char* name) override;
  bool LockFile(int lock, const std::string& path) override;
  int TestAndStore(const std::string& path, unsigned first, unsigned second, std::string&) override;
  int LastError(std::string& text) override;
  bool Canonicalize(const char* name, std::string& first, std::string& second) override;

  bool connected = false;
  bool deferred = false;
  std::string calls;
};
