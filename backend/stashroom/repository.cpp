// Each entry passes one question on to the service. Whatever the service throws counts as its not
// being there.
#include "stashroom/repository.h"

#include <cstring>

#include "backend/hostlayer/making_names.h"
#include "backend/stashroom/entry.h"
#include "backend/stashroom/names.h"
#include "hostlayer/dynamic_library.h"
#include "hostlayer/strings.h"
#include "platform/text.h"

using namespace stashroom;

namespace {

constexpr int kPathTooLong = 1;
constexpr int kNoService = 2;
constexpr int64_t kFirstErrorMessage = 7400;
constexpr int64_t kFortranTrue = -1;

VltRepository* loadService() {
  // The library stays loaded for good, and its service with it.
  static auto* library =
      new DynamicLoadedLibrary(hostlayer::utf8Name(DecorateDynamicPathName("vltrepo")), 0);
  void* entry = library->GetSymbolAddress("GetVltRepository");
  return entry ? reinterpret_cast<VltRepository* (*)()>(entry)() : nullptr;
}

// The answer to `question(service)`, or `unavailable`.
template <typename Result, typename Question>
Result ask(VltRepository* service, Result unavailable, Question question) {
  return service ? guarded(unavailable, [&] { return question(*service); }) : unavailable;
}

std::string withoutPadding(const char* name, const int64_t* length) {
  const std::string_view padded(name, std::max<int64_t>(*length, 0));
  return std::string(platform::withoutTrailingBlanks(padded));
}

int changeLock(int lock, const char* name, const int64_t* length, int64_t* status) {
  *status = 0;
  return ask(GetConnectedVLTInterface(), 0, [&](VltRepository& service) {
    *status = kFortranTrue;
    if (service.LockFile(lock, withoutPadding(name, length))) *status = 0;
    return *status == 0;
  });
}

}  // namespace

VltRepository* GetVLTInterface() {
  static VltRepository* const service = guarded<VltRepository*>(nullptr, loadService);
  return service;
}

VltRepository* GetConnectedVLTInterface() {
  return ask<VltRepository*>(GetVLTInterface(), nullptr, [](VltRepository& service) {
    return service.IsConnected() ? &service : nullptr;
  });
}

int CanonicalizeVltURI(const char* name, char* first, int firstSize, char* second, int secondSize) {
  return ask(GetConnectedVLTInterface(), 0, [&](VltRepository& service) {
    std::string firstPart, secondPart;
    return service.Canonicalize(name, firstPart, secondPart) &&
           copyIfFits(firstPart, first, firstSize) && copyIfFits(secondPart, second, secondSize);
  });
}

int GetFileFromURI(const char* name, char* localPath, int size) {
  return ask(GetVLTInterface(), kNoService, [&](VltRepository& service) {
    std::string path;
    const int status = service.FetchFile(name, path);
    return copyIfFits(path, localPath, size) ? status : kPathTooLong;
  });
}

int LookupVltErrorFormat(unsigned code, char* text, int size) {
  return ask(GetVLTInterface(), 0, [&](VltRepository& service) {
    std::string format;
    const int answer = static_cast<int>(service.ErrorFormat(code, format));
    if (answer == 0) return 0;
    if (copyIfFits(format, text, size)) return 1;
    if (size > 0) {
      DORVMBStringTruncate_C(format.data(), std::max(size - 2, 0));
      std::memset(text, 0, size);
      copyIfFits(format.c_str(), text, size);
    }
    return answer;
  });
}

int RemoveFromVltCache(const char* path) {
  return ask(GetConnectedVLTInterface(), 0,
             [&](VltRepository& service) { return path && service.DropFromCache(path, 0); });
}

int TestAndStoreToVlt(const char* path, unsigned first, unsigned second) {
  return ask(GetConnectedVLTInterface(), 0, [&](VltRepository& service) {
    std::string dropped;
    return service.TestAndStore(std::string(platform::viewOf(path)), first, second, dropped);
  });
}

int VLTDEFERCONNECTIONGET(int64_t* deferred) {
  const int answer = ask(GetVLTInterface(), 0,
                         [](VltRepository& service) { return service.GetDeferredConnection(); });
  *deferred = answer ? kFortranTrue : 0;
  return answer;
}

int VLTDEFERCONNECTIONSET(const int64_t* deferred) {
  return ask(GetVLTInterface(), 0,
             [&](VltRepository& service) { return service.SetDeferredConnection(*deferred != 0); });
}

int64_t VLTGETLASTERRORSTRINGCODE() {
  const int code = ask(GetConnectedVLTInterface(), 0, [](VltRepository& service) {
    std::string dropped;
    return service.LastError(dropped);
  });
  return code > 0 ? kFirstErrorMessage + code : 0;
}

int VLTLOCKVLTFILE(const char* name, const int64_t* length, int64_t* status) {
  return changeLock(1, name, length, status);
}

int VLTUNLOCKVLTFILE(const char* name, const int64_t* length, int64_t* status) {
  return changeLock(0, name, length, status);
}

void VLTREMOVEFROMVLTCACHE(const char* name, const int64_t* length) {
  guarded([&] { RemoveFromVltCache(withoutPadding(name, length).c_str()); });
}
