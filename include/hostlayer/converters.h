// Converters for code pages, the process's default code page, and the UTF-8 mode.
//
// A converter is a handle that serves one thread at a time. Null stands for the default code page,
// and serves any number. What a converter cannot map becomes "?". The default is UTF-8 until it is
// set. "Generic" text is UTF-8 while the UTF-8 mode is on, and else in the default code page. Both
// settings may change while other threads convert.
//
// The suffix of a function tells the encoding of its names, as in strings.h. A buffer for a name
// has kConverterNameCapacity units.
#pragma once

#include <string>

struct UConverter;

namespace hostlayer {
class CodePage;
}

constexpr int kConverterNameCapacity = 60;

#pragma GCC visibility push(default)
extern "C" {

// The mode is off at first. Both return it, as 0 or 1.
int qUTF8mode();
int SetUTF8mode(int on);

// Opens a converter by name, or by a Windows code-page number in digits; null opens one for the
// default code page. The caller deletes it. Null when there is no such code page.
void* DORVMBConverterNew_8(const char* name);
void* DORVMBConverterNew_C(const char* name);
void* DORVMBConverterNew_W(const char16_t* name);
void* DORVMBConverterNew_A(const char* name);

// Null is ignored.
void DORVMBConverterDelete_8(void* converter);
void DORVMBConverterDelete_C(void* converter);
void DORVMBConverterDelete_W(void* converter);
void DORVMBConverterDelete_A(void* converter);

// Makes that code page the default. Returns 1, or 0 when it doesn't open.
int DORVMBConverterSet_8(const char* name);
int DORVMBConverterSet_C(const char* name);
int DORVMBConverterSet_W(const char16_t* name);
int DORVMBConverterSet_A(const char* name);

// Writes the name by which the converter's code page is best known. Returns its length, or `name`.
int DORVMBConverterName_8(void* converter, char* name);
int DORVMBConverterName_W(void* converter, char16_t* name);
char* DORVMBConverterName_C(void* converter, char* name);
char* DORVMBConverterName_A(void* converter, char* name);

// From a Windows code-page number to a name. Returns 1, or 0 and an empty name.
int DORVMBCpNameFromNum_8(char* name, int number);
int DORVMBCpNameFromNum_C(char* name, int number);
int DORVMBCpNameFromNum_W(char16_t* name, int number);
int DORVMBCpNameFromNum_A(char* name, int number);

// From a name to the number. Returns 1, or 0 and the number 0.
int DORVMBCpNameToNum_8(int* number, const char* name);
int DORVMBCpNameToNum_C(int* number, const char* name);
int DORVMBCpNameToNum_W(int* number, const char16_t* name);
int DORVMBCpNameToNum_A(int* number, const char* name);

// The default code page's own converter, which stays open. Not to be deleted.
void* DORVMBGetDefaultConverter();
// Rises whenever the default code page changes; 0 before its first use.
int DORVMBDefaultConverterID();
// 1 when both convert the same code page, else 0.
int DORVMBConvertersEqual(void* first, void* second);

}  // extern "C"

// Names, or Windows numbers in digits. False also when one is unknown.
bool DORVMBqSameCodePage(const std::string& first, const std::string& second);
// The name of the default code page.
std::string DORVMBDefaultCodePage();

// While it lives, the calling thread's generic text is in this encoding, whatever the two settings:
// in UTF-8, or in that code page. A name that is not known changes nothing.
class ThreadEncoding {
 public:
  explicit ThreadEncoding(const std::string& name);
  ThreadEncoding(const ThreadEncoding&) = delete;
  ThreadEncoding& operator=(const ThreadEncoding&) = delete;
  ~ThreadEncoding();

 private:
  const hostlayer::CodePage* const own_;
  const hostlayer::CodePage* outer_ = nullptr;
};

// A converter for the time of a scope: the one given, or for null its own copy of the default.
class DORVMBConverter {
 public:
  explicit DORVMBConverter(void* converter = nullptr);
  DORVMBConverter(const DORVMBConverter&) = delete;
  DORVMBConverter& operator=(const DORVMBConverter&) = delete;
  ~DORVMBConverter();

  operator UConverter*() const { return converter_; }
  UConverter* operator&() const { return converter_; }
  UConverter& operator*() const { return *converter_; }

 private:
  UConverter* converter_;
  bool isOwned_;
};

#pragma GCC visibility pop
