// The public face of code_page.h and code_page_names.h.
#include "hostlayer/converters.h"

#include <utility>

#include "backend/hostlayer/code_page.h"
#include "backend/hostlayer/code_page_names.h"
#include "backend/hostlayer/forms.h"

using namespace hostlayer;

namespace {

// Null asks for a new converter of the default page. A name that cannot be read within the
// capacity, or is not known, gives null.
template <typename Unit>
OwnedConverter open(const Unit* name) {
  if (!name) return defaultCodePage().newConverter();
  const std::optional<std::string> text = readName(name, kConverterNameCapacity);
  return text ? openConverter(text->c_str()) : nullptr;
}

// Takes over the converter. If it could not be opened, the default stays as it is and 0 is
// returned.
int setDefault(OwnedConverter converter) {
  if (!converter) return 0;
  setDefaultCodePage(std::move(converter));
  return 1;
}

// A null handle stands for the default page, which holds for every function that goes through
// here.
const char* icuNameOfHandle(void* handle) {
  return handle ? icuNameOf(static_cast<UConverter*>(handle)) : defaultCodePage().icuName();
}

template <typename Unit>
int writeConverterName(void* handle, Unit* name) {
  // The ICU name is first turned into the reported one, so 932 is given as "windows-31j". The
  // caller's buffer must hold kConverterNameCapacity units.
  return writeName(reportedName(icuNameOfHandle(handle)), name, kConverterNameCapacity);
}

template <typename Unit>
int findNumber(int* number, const Unit* name) {
  const std::optional<std::string> text = readName(name, kConverterNameCapacity);
  *number = text ? numberOfCodePage(text->c_str()) : 0;
  // 0 serves as "not found", both for the result and for the number, which is written in either
  // case.
  return *number != 0;
}

}  // namespace

int qUTF8mode() { return isUtf8Mode(); }

// Any value but zero is stored and returned as 1.
int SetUTF8mode(int on) { return utf8Mode = on != 0; }

// Defines the same functions for each form of text. A new converter is released to the caller, who
// must pass it to the matching delete function. Setting the default needs no such step, since
// setDefault takes the converter over.
#define DEFINE_FORM(FORM, Unit)                                                      \
  void* DORVMBConverterNew_##FORM(const Unit* name) { return open(name).release(); } \
  void DORVMBConverterDelete_##FORM(void* converter) {                               \
    ucnv_close(static_cast<UConverter*>(converter));                                 \
  }                                                                                  \
  int DORVMBConverterSet_##FORM(const Unit* name) { return setDefault(open(name)); } \
  int DORVMBCpNameFromNum_##FORM(Unit* name, int number) {                           \
    return writeName(nameOfCodePage(number), name, kConverterNameCapacity) > 0;      \
  }                                                                                  \
  int DORVMBCpNameToNum_##FORM(int* number, const Unit* name) { return findNumber(number, name); }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM

int DORVMBConverterName_8(void* converter, char* name) {
  return writeConverterName(converter, name);
}

int DORVMBConverterName_W(void* converter, char16_t* name) {
  return writeConverterName(converter, name);
}

// Returns the buffer and not a length, so the call can stand inside another expression.
char* DORVMBConverterName_C(void* converter, char* name) {
  writeConverterName(converter, name);
  return name;
}

char* DORVMBConverterName_A(void* converter, char* name) {
  return DORVMBConverterName_C(converter, name);
}

// Gives the converter that belongs to the current default page, whereas opening a null name makes
// a new one for the caller.
void* DORVMBGetDefaultConverter() { return defaultCodePage().publicConverter(); }

// While the thread has a page of its own, the number of that page is returned. Otherwise it is the
// count of changes to the shared default.
int DORVMBDefaultConverterID() {
  const CodePage* const own = presentThreadCodePage();
  return own ? own->number() : codePageChanges.load();
}

// Compares names, not converter state. ICU ignores case, hyphens and the like here. Two null
// handles are equal, as both mean the default.
int DORVMBConvertersEqual(void* first, void* second) {
  return ucnv_compareNames(icuNameOfHandle(first), icuNameOfHandle(second)) == 0;
}

bool DORVMBqSameCodePage(const std::string& first, const std::string& second) {
  const std::optional<std::string> known[] = {icuAliasFor(first.c_str()),
                                              icuAliasFor(second.c_str())};
  // Unknown names never match, not even themselves. Known ones are compared by what they open, so
  // "65001" and "UTF-8" are the same.
  return known[0] && known[1] && opensTheSame(known[0]->c_str(), known[1]->c_str());
}

std::string DORVMBDefaultCodePage() { return defaultCodePage().name(); }

// Puts a page in force until the object is destroyed. If the name is unknown, own_ stays empty and
// both constructor and destructor do nothing.
ThreadEncoding::ThreadEncoding(const std::string& name) : own_(findCodePage(name)) {
  if (!own_) return;
  // The page in force before is kept so that scopes can be nested. They must end in reverse order,
  // because each one puts back what it replaced.
  outer_ = std::exchange(threadCodePage(), own_);
  ++threadCodePageCount;
}

ThreadEncoding::~ThreadEncoding() {
  if (!own_) return;
  threadCodePage() = outer_;
  --threadCodePageCount;
}

// A given converter is only borrowed and must outlive this object. Without one, a new converter of
// the default page is made and closed by the destructor.
DORVMBConverter::DORVMBConverter(void* converter)
    : converter_(converter ? static_cast<UConverter*>(converter)
                           : defaultCodePage().newConverter().release()),
      isOwned_(!converter) {}

DORVMBConverter::~DORVMBConverter() {
  if (isOwned_) ucnv_close(converter_);
}
