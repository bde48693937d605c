// These run outside any ODBC function, so each starts the driver if need be and has an error list
// of its own.
#include "odbc/client/list_exports.h"

#include <algorithm>

#include "odbc/client/session.h"
#include "odbc/client/wire_values.h"
#include "odbc/framework/driver.h"
#include "svclayer/runtime/owned.h"
#include "svclayer/runtime/resources.h"

namespace odbc::client {
namespace {

using svclayer::kOk;

// The caller's buffer. Its last two units stay zero, so the list is always terminated.
class TextList {
 public:
  TextList(char16_t* buffer, int32_t size) : all_(buffer, buffer ? std::max(size, 0) / 2 : 0) {
    if (buffer && size > 0) std::memset(buffer, 0, size);
  }

  // False when it doesn't fit. An empty text would end the list, and is left out.
  bool add(std::u16string_view text) {
    if (used_ + text.size() + 1 + kUnitsKeptZero > all_.size()) return false;
    if (!text.empty()) used_ += text.copy(&all_[used_], text.size()) + 1;
    return true;
  }
  void addPair(const std::u16string& caption, const std::u16string& text) {
    add(caption + u'\0' + text);
  }
  bool fail(MessageId caption, MessageId text) {
    clear();
    addPair(kvLookupMessage(caption), kvLookupMessage(text));
    return false;
  }
  void clear() { std::fill_n(all_.data(), std::exchange(used_, 0), 0); }

 private:
  static constexpr size_t kUnitsKeptZero = 2;

  std::span<char16_t> all_;
  size_t used_ = 0;
};

template <typename Body>
int32_t fillList(char16_t* buffer, int32_t size, Body body) {
  TextList list(buffer, size);
  BaseErrorList diagnostics(nullptr);
  const KvErrorScope scope(diagnostics);
  if (succeeded(guarded([&] { return loadDriver() && body(list); }))) return 1;
  guarded([&] {
    if (!diagnostics.empty()) list.clear();
    for (const auto& record : diagnostics)
      list.addPair(errorCaption(record->getText(), record->nativeCode),
                   withVendorPrefix(record->getText()));
    return true;
  });
  return 0;
}

bool listServices(const std::string& path, TextList& list) {
  const auto errors = svclayer::makeErrorStack();
  ERRLIB_ErrorStack* stack = errors.get();
  RSC_Handle* handle = nullptr;
  if (RSC_IRO_AllocHandle(&handle, path.c_str(), stack) != kOk)
    return list.fail(kServiceNamesCaption, kCannotOpenConfiguration);
  const auto free = [&](RSC_Handle* file) { RSC_Handle_Free(file, stack); };
  const std::unique_ptr<RSC_Handle, decltype(free)> file(handle, free);
  if (RSC_Handle_Open(handle, RSC_MODE_READ, stack) != kOk)
    return list.fail(kServiceNamesCaption, kCannotOpenConfiguration);

  uint32_t count = 0, longest = 0;
  if (RSC_Handle_GetInfo(handle, &count, &longest, stack) != kOk)
    return list.fail(kServiceNamesCaption, kCannotReadConfiguration);
  std::string sections(size_t{count} * (longest + 1), '\0');
  if (count > 0 &&
      RSC_Handle_ListSections(handle, sections.data(), &count, longest + 1, stack) != kOk)
    return list.fail(kServiceNamesCaption, kCannotReadConfiguration);
  for (size_t index = 0; index < count; ++index) {
    const char* section = &sections[index * (longest + 1)];
    if (!platform::startsWithIgnoreCase(std::string_view(section), "Service_")) continue;
    // A name that is too long is cut, and a section without one adds nothing.
    char name[256] = "";
    RSC_Key_GetValue(handle, section, "ServiceName", RSC_TYPE_STRING, name, sizeof name, "", stack);
    list.add(utf8ToUtf16(platform::cutText(name, platform::completeLength(name))));
  }
  return true;
}

bool listDataSources(const SessionOptions& options, const char16_t* driverName, TextList& list) {
  if (options.host->empty()) return list.fail(kDataSourcesCaption, kNoHost);
  if (options.port->empty()) return list.fail(kDataSourcesCaption, kNoPort);
  svclayer::AttributeList credentials;
  if (driverName) credentials.add(kBRSEC_ATTRIB_DRIVERNAME, platform::toUtf8(driverName));
  Session session;
  if (!session.MakeCorvantisConnection(options, SQL_DRIVER_COMPLETE, credentials)) return false;
  const auto answer = session.administer(AdminVerb::ListKeysOfThisService, kBREM_ENTITY_DATASOURCE);
  if (!answer) return false;

  uint32_t position = 0;
  const BRADM_Entity* source = BRADM_EntityList_GetFirst(answer->entities.get(), &position);
  while (source && list.add(utf8ToUtf16(source->attributes.text(kBREM_ATTRIB_BREMDATASOURCE_NAME))))
    source = BRADM_EntityList_GetNext(answer->entities.get(), &position);
  return true;
}

}  // namespace
}  // namespace odbc::client

using namespace odbc::client;
using platform::viewOf;

int32_t getLocalServiceNames(const char16_t* configurationFile, char16_t* buffer, int32_t size) {
  return fillList(buffer, size, [&](TextList& list) {
    return listServices(platform::toUtf8(viewOf(configurationFile)), list);
  });
}

int32_t getDataSourceNames2(const char16_t* host, const char16_t* port, int32_t usesTls,
                            char16_t* buffer, int32_t size, const char16_t* driverName) {
  return fillList(buffer, size, [&](TextList& list) {
    return listDataSources({.host = OptionalText(viewOf(host)),
                            .port = OptionalText(viewOf(port)),
                            .usesTls = usesTls != 0},
                           driverName, list);
  });
}

int32_t getDataSourceNames(const char16_t* host, const char16_t* port, int32_t usesTls,
                           char16_t* buffer, int32_t size) {
  return getDataSourceNames2(host, port, usesTls, buffer, size, nullptr);
}
