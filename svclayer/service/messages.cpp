// Looks the service's messages up in the catalogue beside the library.
#include "svclayer/service/messages.h"

#include "platform/text.h"
#include "svclayer/config/admin_error.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {
namespace {

constexpr size_t kMaxMessageLength = 2048;

Owned<MSGWICU_Handle> loadCatalogue() {
  Owned<MSGWICU_Handle> handle(MSGWICU_Create(nullptr));
  if (handle && MSGWICU_Init(handle.get(), kMessageLibrary, "service", nullptr) != kOk)
    handle.reset();
  return handle;
}

}  // namespace

MSGWICU_Handle* messageCatalogue() {
  static const Owned<MSGWICU_Handle> catalogue = loadCatalogue();
  return catalogue.get();
}

std::u16string messageText(const ServiceMessage& message, const std::string& argument,
                           const std::string& locale) {
  char16_t text[kMaxMessageLength + 1] = u"";
  MSGWICU_MessageU2_Get_Args(messageCatalogue(), message.module, message.number,
                             locale.empty() ? MSGWICU_GetICULocale() : locale.c_str(), text,
                             sizeof text, nullptr, argument.c_str());
  // Without a catalogue the text only says that; the argument is then the best clue there is.
  return messageCatalogue() ? text : text + platform::toUtf16(" " + argument);
}

std::u16string messageText(const AdminError& error, const std::string& locale) {
  std::u16string text = messageText({error.module, error.number}, error.what(), locale);
  // The texts of the result codes have no place for it.
  if (error.module != kServerAdministratorModule || !*error.what()) return text;
  if (text.ends_with(u'.')) text.pop_back();
  text += u": " + platform::toUtf16(error.what());
  return text.ends_with(u'.') ? text : text + u'.';
}

int32_t globalNumberOf(const ServiceMessage& message) {
  int32_t number = 0;
  MSGMGR_CVMsgNr_Generate(message.module, message.number, &number, nullptr);
  return number;
}

void BREMERROR_Raise(const ServiceMessage& message, std::string argument) {
  throw ServiceError{message, std::move(argument)};
}

}  // namespace svclayer
