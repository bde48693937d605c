// Whoever has attached a segment works on a copy of it, which an update writes or reads whole.
#include "svclayer/events/shared_monitor.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/trusted_file.h"
#include "svclayer/events/ring.h"
#include "svclayer/runtime/memory.h"

using namespace svclayer;

namespace {

constexpr std::string_view kIdPrefix = "VORLEN/Cvx/";
constexpr int32_t kDefaultSize = 4096;
constexpr size_t kSmallestSize = sizeof(SharedMonitor_Header) + sizeof(SharedMonitor_Entry);

struct Attachment : SharedMonitor {
  std::unique_ptr<SharedFile> file;
  std::vector<char> bytes;
  bool isWritable = false;

  size_t room() const { return (bytes.size() - sizeof *header) / sizeof(SharedMonitor_Entry); }
  SharedMonitor_Entry* firstEntry() const {
    return reinterpret_cast<SharedMonitor_Entry*>(header + 1);
  }
  void clear() {
    std::ranges::fill(bytes, 0);
    std::strcpy(firstEntry()->name, "--");
    header->size = bytes.size();
  }
  void update() {
    if (isWritable) {
      if (file->isInUse()) file->write(0, bytes.data(), bytes.size());
    } else {
      file->read(0, bytes.data(), bytes.size());
    }
  }
};

std::unique_ptr<SharedFile> openSegment(const std::string& path, bool create, int32_t size) {
  if (create) {
    if (size < int32_t{kSmallestSize}) throw AdminError(kBREMDM_ERR_SHARED_MONITOR, path);
    try {
      auto file = SharedFile::openOrCreate(path, {}, size, {});
      if (file->size() >= kSmallestSize) return file;
      file->replace({}, size);
      return SharedFile::openOrCreate(path, {}, size, {});
    } catch (const std::system_error&) {
      // It may be another's.
    }
    unlink(path.c_str());
    return SharedFile::openOrCreate(path, {}, size, {});
  }
  platform::File file = platform::tryOpenShared(path);
  if (!file)
    throw AdminError(errno == ENOENT ? kBREMDM_ERR_NO_SHARED_MONITOR : kBREMDM_ERR_SHARED_MONITOR,
                     path);
  return std::make_unique<SharedFile>(std::move(file));
}

}  // namespace

int BREV_CreateQueueId(const char* name, const char* path, char** id, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(name && path && id);
    std::string text = std::string(kIdPrefix) + path + '/' + name;
    std::ranges::replace(text, '\\', '/');
    *id = static_cast<char*>(MMFLAT_NewClear(text.size() + 1));
    if (!*id) throw std::bad_alloc();
    text.copy(*id, text.size());
  });
}

int BREV_FreeQueueId(char* id, ERRLIB_ErrorStack*) {
  MMFLAT_Free(id);
  return 0;
}

int SharedMonitor_Attach(SharedMonitor** monitor, const char* queueId, bool create,
                         const int32_t* size, ERRLIB_ErrorStack* errors) {
  const auto body = [&] {
    requireArguments(monitor);
    *monitor = nullptr;
    requireArguments(queueId && std::string_view(queueId).starts_with(kIdPrefix));
    const std::string path = std::string(queueId + kIdPrefix.size()) + ".monitor";
    auto attached = std::make_unique<Attachment>();
    attached->file = openSegment(path, create, size ? *size : kDefaultSize);
    attached->isWritable = create;
    constexpr size_t kLargestSize = 1 << 24;
    const size_t bytes = attached->file->size();
    if (bytes < kSmallestSize || bytes > kLargestSize)
      throw AdminError(kBREMDM_ERR_SHARED_MONITOR, path);
    attached->bytes.resize(bytes);
    attached->header = reinterpret_cast<SharedMonitor_Header*>(attached->bytes.data());
    if (create) {
      attached->clear();
      attached->header->entryCount = attached->room();
    }
    attached->update();
    if (attached->header->size != bytes) throw AdminError(kBREMDM_ERR_SHARED_MONITOR, path);
    attached->entries = {attached->firstEntry(),
                         std::min<size_t>(attached->header->entryCount, attached->room())};
    *monitor = attached.release();
  };
  return reportingAdminErrors(errors, body, kBREMDM_ERR_SHARED_MONITOR);
}

int SharedMonitor_Update(SharedMonitor* monitor) {
  return reportingAdminErrors(nullptr, [&] {
    requireArguments(monitor);
    static_cast<Attachment*>(monitor)->update();
  });
}

int SharedMonitor_Detach(SharedMonitor* monitor, bool clear) {
  const std::unique_ptr<Attachment> owned(static_cast<Attachment*>(monitor));
  if (!owned || !clear || !owned->isWritable) return 0;
  owned->clear();
  return SharedMonitor_Update(owned.get());
}
