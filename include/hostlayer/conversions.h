// Text from one encoding into another: "8" is UTF-8, "16" UTF-16, "16Rev" UTF-16 with its bytes
// exchanged (big-endian), "32" UTF-32, "CodePage" that of a converter (null: the default one), and
// "Generic" UTF-8 or the default code page, as the UTF-8 mode says (converters.h).
//
// A conversion into a buffer writes whole characters only and returns the units written. Lengths
// and capacities are in units. A negative length means a terminated source; the output is then
// terminated too, within the capacity. `status`, which may be null, gets a ConversionStatus. A
// "Req" twin writes nothing and returns the units that the whole output needs, without terminator.
#pragma once

#include <string>

enum ConversionStatus {
  kConversionDone = 0,
  kConversionCut = 1,  // the output didn't fit
  kConversionNoMemory = 2,
  kConversionInvalid = 3,  // ill-formed input, or a character that was replaced by "?"
};

#pragma GCC visibility push(default)
extern "C" {

// In the next two groups the room behind an output that was cut is filled with blanks, and any
// other output of a counted source is followed by one blank if there is room. Blanks are not
// counted.

// These stop at ill-formed input. The twins count up to the first NUL.
int DORVMB16to8(char* target, int capacity, const char16_t* source, int length, int* status);
int DORVMB16to8Req(const char16_t* source, int length, int* status);
int DORVMB8to16(char16_t* target, int capacity, const char* source, int length, int* status);
int DORVMB8to16Req(const char* source, int length, int* status);

// These replace it, and what the code page lacks, by "?". DORVMB16RevtoCodePageReq reports
// kConversionCut for every output that isn't empty.
int DORVMB16toCodePage(void* converter, char* target, int capacity, const char16_t* source,
                       int length, int* status);
int DORVMB16toCodePageReq(void* converter, const char16_t* source, int length, int* status);
int DORVMB16RevtoCodePage(void* converter, char* target, int capacity, const char16_t* source,
                          int length, int* status);
int DORVMB16RevtoCodePageReq(void* converter, const char16_t* source, int length, int* status);
int DORVMB8toCodePage(void* converter, char* target, int capacity, const char* source, int length,
                      int* status);
int DORVMB8toCodePageReq(void* converter, const char* source, int length, int* status);
int DORVMBCodePageto16(void* converter, char16_t* target, int capacity, const char* source,
                       int length, int* status);
int DORVMBCodePageto16Req(void* converter, const char* source, int length, int* status);
int DORVMBCodePageto16Rev(void* converter, char16_t* target, int capacity, const char* source,
                          int length, int* status);
int DORVMBCodePageto8(void* converter, char* target, int capacity, const char* source, int length,
                      int* status);
int DORVMBCodePageto8Req(void* converter, const char* source, int length, int* status);

// These write no blanks, and stop at ill-formed input and at a NUL.
int DORVMB16Revto8(char* target, int capacity, const char16_t* source, int length, int* status);
int DORVMB16Revto8Req(const char16_t* source, int length, int* status);
int DORVMB8to16Rev(char16_t* target, int capacity, const char* source, int length, int* status);
int DORVMB32to8(char* target, int capacity, const char32_t* source, int length, int* status);
int DORVMB8to32(char32_t* target, int capacity, const char* source, int length, int* status);

// These are one of the above, as the mode says. From UTF-8 to UTF-8, and with the mode off between
// generic text and any code page, they copy without blanks.
int DORVMB16toGeneric(char* target, int capacity, const char16_t* source, int length, int* status);
int DORVMB16toGenericReq(const char16_t* source, int length, int* status);
int DORVMB16RevtoGeneric(char* target, int capacity, const char16_t* source, int length,
                         int* status);
int DORVMB16RevtoGenericReq(const char16_t* source, int length, int* status);
int DORVMB8toGeneric(char* target, int capacity, const char* source, int length, int* status);
int DORVMB8toGenericReq(const char* source, int length, int* status);
int DORVMBCodePagetoGeneric(void* converter, char* target, int capacity, const char* source,
                            int length, int* status);
int DORVMBCodePagetoGenericReq(void* converter, const char* source, int length, int* status);
int DORVMBGenericto16(char16_t* target, int capacity, const char* source, int length, int* status);
int DORVMBGenericto16Req(const char* source, int length, int* status);
int DORVMBGenericto16Rev(char16_t* target, int capacity, const char* source, int length,
                         int* status);
int DORVMBGenericto8(char* target, int capacity, const char* source, int length, int* status);
int DORVMBGenericto8Req(const char* source, int length, int* status);
int DORVMBGenerictoCodePage(void* converter, char* target, int capacity, const char* source,
                            int length, int* status);
int DORVMBGenerictoCodePageReq(void* converter, const char* source, int length, int* status);

// These return the number of invalid places, and write "?" over each if `replace` is set. UTF-16's
// noncharacters are invalid; UTF-8's encoded surrogates are not.
int DORVMBValidate8(char* text, int length, int replace);
int DORVMBValidate16(char16_t* text, int length, int replace);
int DORVMBValidate16Rev(char16_t* text, int length, int replace);
int DORVMBValidateCP(void* converter, char* text, int length, int replace);
int DORVMBValidateGeneric(char* text, int length, int replace);

// If `swap` is set, these exchange the bytes of `count` units; for 0 or less, up to the terminator.
void DORVMB16toNative(char16_t* text, int count, int swap);
void DORVMB16fromNative(char16_t* text, int count, int swap);

}  // extern "C"

// These replace `target`, which may be `source` itself, and return a ConversionStatus.
int DORVMBU8ToU16(std::u16string& target, const std::string& source);
int DORVMBU16ToU8(std::string& target, const std::u16string& source);
int DORVMBCodePageToU16(void* converter, std::u16string& target, const std::string& source);
int DORVMBU16ToCodePage(void* converter, std::string& target, const std::u16string& source);
int DORVMBCodePageToU8(void* converter, std::string& target, const std::string& source);
int DORVMBU8ToCodePage(void* converter, std::string& target, const std::string& source);

// The same for generic text. With the mode off, that is taken to be in the converter's code page.
int DORVMBGenericToU16(void* converter, std::u16string& target, const std::string& source);
int DORVMBGenericToU16(std::u16string& target, const std::string& source);
int DORVMBU16ToGeneric(void* converter, std::string& target, const std::u16string& source);
int DORVMBU16ToGeneric(std::string& target, const std::u16string& source);
int DORVMBGenericToU8(void* converter, std::string& target, const std::string& source);
int DORVMBGenericToU8(std::string& target, const std::string& source);
int DORVMBU8ToGeneric(void* converter, std::string& target, const std::string& source);
int DORVMBU8ToGeneric(std::string& target, const std::string& source);
int DORVMBCodePageToGeneric(void* converter, std::string& target, const std::string& source);
int DORVMBCodePageToGeneric(std::string& target, const std::string& source);
int DORVMBGenericToCodePage(void* converter, std::string& target, const std::string& source);
int DORVMBGenericToCodePage(std::string& target, const std::string& source);

// These return a new terminated text, to be freed with DORVMBRelease. Null without memory.
char16_t* DORVMBTranscodeU8(const char* text);
char* DORVMBTranscodeU8(const char16_t* text);
char16_t* DORVMBTranscodeCodePage(const char* text);
char* DORVMBTranscodeCodePage(const char16_t* text);
char16_t* DORVMBTranscodeGeneric(const char* text);
char* DORVMBTranscodeGeneric(const char16_t* text);
char* DORVMBReplicate(const char* text);
char16_t* DORVMBReplicate(const char16_t* text);

// Replaces such a text, unless it is null, by one with `addition` at its end. Returns `*text`.
char* DORVMBAppend(char** text, const char* addition);
char16_t* DORVMBAppend(char16_t** text, const char16_t* addition);

// Frees such a text and sets the pointer to null.
void DORVMBRelease(char** text);
void DORVMBRelease(char16_t** text);

#pragma GCC visibility pop
