// The forms of a file's name. The operations on the file are in file_opening.cpp.
#include "hostlayer/file_name.h"

#include "backend/hostlayer/code_page.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"
#include "hostlayer/locales.h"

using namespace hostlayer;

namespace {

// The system's code page is UTF-8.
UConverter* systemConverter() {
  return threadConverter(ThreadConverter::kSystem, SystemEncoding());
}

// Falls back to the system's converter when there is none for the user's encoding, so that form is
// still made.
UConverter* userConverter() {
  UConverter* const converter = threadConverter(ThreadConverter::kUser, UserDefaultEncoding());
  return converter ? converter : systemConverter();
}

// Keeps the earliest failure, so that a later success or another error doesn't hide it.
int firstFailure(int first, int second) { return first != kConversionDone ? first : second; }

}  // namespace

void ExtNameStr::Clear() { SetU8({}); }

void ExtNameStr::SetU8(const std::string& name) {
  utf8_ = name;
  refresh(kConversionDone);
}

// The argument is evaluated first, so utf8_ already has the new name when refresh derives the
// other forms from it.
void ExtNameStr::SetU16(const std::u16string& name) { refresh(DORVMBU16ToU8(utf8_, name)); }

void ExtNameStr::SetGeneric(const std::string& name) { refresh(DORVMBGenericToU8(utf8_, name)); }

void ExtNameStr::SetCP(const std::string& name, void* converter) {
  refresh(DORVMBCodePageToU8(converter, utf8_, name));
}

void ExtNameStr::SetSystem(const std::string& name) { SetCP(name, systemConverter()); }

void ExtNameStr::SetDefault(const std::string& name) { SetCP(name, userConverter()); }

// Only a failure of the setting itself makes the name unfit for opening files. If a form can't
// express it, as 1252 can't express "日", status_ tells of that but the file stays reachable
// through utf8_.
void ExtNameStr::refresh(int statusOfSetting) {
  isIntact_ = statusOfSetting == kConversionDone;
  status_ = firstFailure(statusOfSetting, refreshCodePage());
  status_ = firstFailure(status_, DORVMBU8ToCodePage(systemConverter(), system_, utf8_));
  status_ = firstFailure(status_, DORVMBU8ToU16(utf16_, utf8_));
  // The result is dropped on purpose from status_: ErrorCode doesn't tell of a loss in this form.
  DORVMBU8ToCodePage(userConverter(), userDefault_, utf8_);
}

int ExtNameStr::refreshCodePage() const {
  // The number is read first: should the default change in between, the form counts as stale.
  defaultCodePage();
  converterId_ = DORVMBDefaultConverterID();
  return DORVMBU8ToCodePage(nullptr, codePage_, utf8_);
}

const std::string& ExtNameStr::GetGeneric() const { return qUTF8mode() ? utf8_ : GetCP(); }

const std::string& ExtNameStr::GetCP() const {
  // The form is made anew when the default converter has changed since, which also replaces
  // status_, even though the method is const.
  if (converterId_ != DORVMBDefaultConverterID() && !Empty()) status_ = refreshCodePage();
  return codePage_;
}

std::string ExtNameStr::GetCP(void* converter) const {
  std::string name;
  // From here on status_ describes this conversion, not the one that set the name.
  status_ = DORVMBU8ToCodePage(converter, name, utf8_);
  return name;
}
