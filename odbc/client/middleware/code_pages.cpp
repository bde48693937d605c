// A table file has 512 bytes: the server's byte for each client byte, then the reverse.
#include "odbc/client/middleware/code_pages.h"

#include "odbc/client/middleware/work_area.h"
#include "platform/file.h"
#include "platform/text.h"
#include "svclayer/runtime/character_sets.h"

namespace odbc::middleware {
namespace {

constexpr size_t kTableSize = 256;
// The registered numbers (MIBenum) of the Japanese character sets.
constexpr uint32_t kShiftJis = 17, kEucJp = 18, kWindows31J = 2024;

// A table file in the client's folder goes before ICU. For the client's code page A and the
// server's B it is "A%B.t", unless the key "A%B" of the section [translit] gives it another name.
Owned<TransliterationHandle> create(CCWorkArea& work, const CodePagePair& pair) {
  const auto require = [&](bool holds, Message message) {
    if (!holds)
      work.fail(message,
                ("client codepage=" + pair.client + ", server codepage=" + pair.server).c_str());
  };
  const std::string key = pair.client + "%" + pair.server;
  platform::File file;
  if (pair.client != pair.server)
    file = platform::File::tryOpen(environment->folder +
                                   environment->settings.value("translit", key, key) + ".t");
  if (!file) {
    const TranslitCodePages names{pair.client.c_str(), pair.server.c_str()};
    const uint32_t family = CCLDX_CodePageClass(work.connection().codePages.defaultServer);
    Owned<TransliterationHandle> handle(
        AllocTransliterationHandleIcuExtended(&names, family, pair.option, nullptr));
    require(handle != nullptr, Message::CannotCreateIcuTransliterator);
    return handle;
  }

  uint8_t bytes[2 * kTableSize + 1];  // one more, to notice a file that is too long
  try {
    require(file.read(bytes, sizeof bytes) == 2 * kTableSize, Message::TableCorrupt);
  } catch (const std::system_error&) {
    require(false, Message::TableUnreadable);
  }
  const TranslitTables tables{bytes, bytes + kTableSize};
  Owned<TransliterationHandle> handle(AllocTransliterationHandleXlat(&tables, nullptr));
  require(handle != nullptr, Message::CannotCreateTableTransliterator);
  return handle;
}

}  // namespace

CodePagePair CodePages::pair(CCCodePages names) const {
  CodePagePair result{std::string(platform::viewOf(names.client)),
                      std::string(platform::viewOf(names.server)),
                      static_cast<uint32_t>(conversionOption)};
  if (result.server.empty()) result.server = server;
  if (result.client.empty()) result.client = result.server == "EBCDIC" ? "ASCII" : client;
  if (result.client.empty()) result.client = environment->systemCodePage;
  return result;
}

uint32_t CCLDX_CodePageClass(const std::string& name) {
  uint32_t number;
  IANACS_GetMibEnum(name.c_str(), &number);
  if (number == kShiftJis || number == kWindows31J) return svclayer::kShiftJisFamily;
  return number == kEucJp ? svclayer::kEucJpFamily : svclayer::kNoFamily;
}

TransliterationHandle* CCLDX_GetTransliterator(CCWorkArea& work, const CodePagePair& pair) {
  std::vector<Transliterator>& cache = work.connection().codePages.cache;
  for (const Transliterator& entry : cache)
    if (entry.pair == pair) return entry.handle.get();
  return cache.emplace_back(pair, create(work, pair)).handle.get();
}

void startConversion(CCWorkArea& work, const CodePagePair& pair, Transliterator& own) {
  if (!own.handle || own.pair != pair) own = {pair, create(work, pair)};
  own.handle->ResetToLocal(own.handle.get());
  own.handle->ResetToRemote(own.handle.get());
}

void selectTransliterator(CCWorkArea& work) {
  CodePages& pages = work.connection().codePages;
  pages.current = CCLDX_GetTransliterator(work, pages.pair());
}

std::string toServer(TransliterationHandle* handle, std::string_view text) {
  constexpr size_t kSlack = 10;  // for shift sequences
  std::string bytes((text.size() + kSlack) * handle->RemoteMaxCharSize(handle), '\0');
  if (bytes.size() > INT32_MAX) throw std::bad_alloc();
  const int32_t size =
      handle->ToRemote(handle, text.data(), text.size(), bytes.data(), bytes.size(), nullptr);
  if (size < 0) throw std::bad_alloc();
  bytes.resize(size);
  return bytes;
}

}  // namespace odbc::middleware
