// String functions that know where characters begin and end. Each has four forms:
//
//   _8  UTF-8                     _W  UTF-16
//   _C  the default code page     _A  as _8 in the UTF-8 mode, else as _C (converters.h)
//
// Lengths and positions count bytes, or units of UTF-16. A `length` that is negative means up to
// the terminator, and a terminator ends a counted text too. `status`, which may be null, gets a
// ConversionStatus (conversions.h). Any number of threads may call.
#pragma once

#pragma GCC visibility push(default)
extern "C" {

// ---- Stepping

// The length that the character's first unit announces, but not beyond a terminator; at least 1.
int DORVMBmbclen_8(const char* text);
int DORVMBmbclen_C(const char* text);
int DORVMBmbclen_W(const char16_t* text);
int DORVMBmbclen_A(const char* text);

// The length of the character if it is well-formed within `length`, else -1. 0 at the end.
int DORVMBmblen_8(const char* text, int length);
int DORVMBmblen_C(const char* text, int length);
int DORVMBmblen_W(const char16_t* text, int length);
int DORVMBmblen_A(const char* text, int length);

// `text` plus `mbclen`, also at the terminator.
char* DORVMBstrinc_8(const char* text);
char* DORVMBstrinc_C(const char* text);
char16_t* DORVMBstrinc_W(const char16_t* text);
char* DORVMBstrinc_A(const char* text);

// The position of the next character. It stays only at the terminator.
int DORVMBNextIndex_8(const char* text, int position);
int DORVMBNextIndex_C(const char* text, int position);
int DORVMBNextIndex_W(const char16_t* text, int position);
int DORVMBNextIndex_A(const char* text, int position);

// The position of the character before. It stays only at the start.
int DORVMBPreviousIndex_8(const char* text, int position);
int DORVMBPreviousIndex_C(const char* text, int position);
int DORVMBPreviousIndex_W(const char16_t* text, int position);
int DORVMBPreviousIndex_A(const char* text, int position);

// The position of the character that holds the unit at `position`.
int DORVMBFindStart_8(const char* text, int position);
int DORVMBFindStart_C(const char* text, int position);
int DORVMBFindStart_W(const char16_t* text, int position);
int DORVMBFindStart_A(const char* text, int position);

// NextIndex and PreviousIndex for pointers.
char* DORVMBAnsiNext_8(const char* text);
char* DORVMBAnsiNext_C(const char* text);
char16_t* DORVMBAnsiNext_W(const char16_t* text);
char* DORVMBAnsiNext_A(const char* text);
char* DORVMBAnsiPrev_8(const char* start, const char* text);
char* DORVMBAnsiPrev_C(const char* start, const char* text);
char16_t* DORVMBAnsiPrev_W(const char16_t* start, const char16_t* text);
char* DORVMBAnsiPrev_A(const char* start, const char* text);

// 1 when the unit begins a character of several units, else 0.
int DORVMBIsLeadByte_8(int unit);
int DORVMBIsLeadByte_C(int unit);
int DORVMBIsLeadByte_W(int unit);
int DORVMBIsLeadByte_A(int unit);

// Reads the character at `position` and returns its length. At the end, which `length` tells from
// the start of `text`, the result is 0, and for an invalid character -1; `character` is then 0.
// Noncharacters are invalid except in _C.
int DORVMBU32Get_8(char32_t* character, const char* text, int position, int length);
int DORVMBU32Get_C(char32_t* character, const char* text, int position, int length);
int DORVMBU32Get_W(char32_t* character, const char16_t* text, int position, int length);
int DORVMBU32Get_A(char32_t* character, const char* text, int position, int length);

// The same, where _C reads the converter's code page.
int DORVMBU32GetC_8(void* converter, char32_t* character, const char* text, int position,
                    int length);
int DORVMBU32GetC_C(void* converter, char32_t* character, const char* text, int position,
                    int length);
int DORVMBU32GetC_A(void* converter, char32_t* character, const char* text, int position,
                    int length);

// Writes a character at `position` and returns its length, which is 0 for the terminator. -1 when
// it would pass `length`, or the encoding lacks it.
int DORVMBU32Store_8(char* text, int position, int length, char32_t character);
int DORVMBU32Store_C(char* text, int position, int length, char32_t character);
int DORVMBU32Store_W(char16_t* text, int position, int length, char32_t character);
int DORVMBU32Store_A(char* text, int position, int length, char32_t character);

// ---- Searching

// The first and the last place of a character, or null. In _C `code` is a character's first byte.
char* DORVMBstrchr_8(const char* text, int code);
char* DORVMBstrchr_C(const char* text, int code);
char16_t* DORVMBstrchr_W(const char16_t* text, int code);
char* DORVMBstrchr_A(const char* text, int code);
char* DORVMBstrrchr_8(const char* text, int code);
char* DORVMBstrrchr_C(const char* text, int code);
char16_t* DORVMBstrrchr_W(const char16_t* text, int code);
char* DORVMBstrrchr_A(const char* text, int code);

// The first place of `pattern`, or null.
char* DORVMBstrstr_8(const char* text, const char* pattern);
char* DORVMBstrstr_C(const char* text, const char* pattern);
char16_t* DORVMBstrstr_W(const char16_t* text, const char16_t* pattern);
char* DORVMBstrstr_A(const char* text, const char* pattern);

// The length of the leading characters that are in `set`, and of those that are not.
int DORVMBstrspn_8(const char* text, const char* set);
int DORVMBstrspn_C(const char* text, const char* set);
int DORVMBstrspn_W(const char16_t* text, const char16_t* set);
int DORVMBstrspn_A(const char* text, const char* set);
int DORVMBstrcspn_8(const char* text, const char* set);
int DORVMBstrcspn_C(const char* text, const char* set);
int DORVMBstrcspn_W(const char16_t* text, const char16_t* set);
int DORVMBstrcspn_A(const char* text, const char* set);

// ---- Comparing, in the order of code points: -1, 0 or 1. See also collation.h.

int DORVMBstrcmp_8(const char* left, const char* right);
int DORVMBstrcmp_C(const char* left, const char* right);
int DORVMBstrcmp_W(const char16_t* left, const char16_t* right);
int DORVMBstrcmp_A(const char* left, const char* right);

// The first `length` units, and the first `count` characters.
int DORVMBstrnbcmp_8(const char* left, const char* right, int length);
int DORVMBstrnbcmp_C(const char* left, const char* right, int length);
int DORVMBstrnbcmp_W(const char16_t* left, const char16_t* right, int length);
int DORVMBstrnbcmp_A(const char* left, const char* right, int length);
int DORVMBstrnccmp_8(const char* left, const char* right, int count);
int DORVMBstrnccmp_C(const char* left, const char* right, int count);
int DORVMBstrnccmp_W(const char16_t* left, const char16_t* right, int count);
int DORVMBstrnccmp_A(const char* left, const char* right, int count);

// Without regard to case. Only _W folds one character into several, as the sharp s into "ss".
int DORVMBstricmp_8(const char* left, const char* right);
int DORVMBstricmp_C(const char* left, const char* right);
int DORVMBstricmp_W(const char16_t* left, const char16_t* right);
int DORVMBstricmp_A(const char* left, const char* right);
int DORVMBstrnicmp_8(const char* left, const char* right, int length);
int DORVMBstrnicmp_C(const char* left, const char* right, int length);
int DORVMBstrnicmp_W(const char16_t* left, const char16_t* right, int length);
int DORVMBstrnicmp_A(const char* left, const char* right, int length);

// 1 when the texts are equal without regard to case, else 0.
int DORVMBqstricmp_8(const char* left, int leftLength, const char* right, int rightLength,
                     int* status);
int DORVMBqstricmp_C(const char* left, int leftLength, const char* right, int rightLength,
                     int* status);
int DORVMBqstricmp_W(const char16_t* left, int leftLength, const char16_t* right, int rightLength,
                     int* status);
int DORVMBqstricmp_A(const char* left, int leftLength, const char* right, int rightLength,
                     int* status);

// ---- Copying and cutting. None splits a character, and a broken one at the end is left out. They
// return `target` or `text`, unless said otherwise.

char* DORVMBstrcpy_8(char* target, const char* source);
char* DORVMBstrcpy_C(char* target, const char* source);
char16_t* DORVMBstrcpy_W(char16_t* target, const char16_t* source);
char* DORVMBstrcpy_A(char* target, const char* source);

// Fills `size` units with the text and zeros; there is no terminator when the text takes them all.
char* DORVMBstrncpy_8(char* target, const char* source, int size);
char* DORVMBstrncpy_C(char* target, const char* source, int size);
char16_t* DORVMBstrncpy_W(char16_t* target, const char16_t* source, int size);
char* DORVMBstrncpy_A(char* target, const char* source, int size);

// Copies `count` characters. Zeros follow: one for each missing character, in _C up to `count`
// bytes.
char* DORVMBstrnccpy_8(char* target, const char* source, int count);
char* DORVMBstrnccpy_C(char* target, const char* source, int count);
char16_t* DORVMBstrnccpy_W(char16_t* target, const char16_t* source, int count);
char* DORVMBstrnccpy_A(char* target, const char* source, int count);

// As strncpy, but always with a terminator.
char* DORVMBzstncpy_8(char* target, const char* source, int size);
char* DORVMBzstncpy_C(char* target, const char* source, int size);
char16_t* DORVMBzstncpy_W(char16_t* target, const char16_t* source, int size);
char* DORVMBzstncpy_A(char* target, const char* source, int size);

// Appends at most `length` units, and a terminator.
char* DORVMBstrncat_8(char* target, const char* source, int length);
char* DORVMBstrncat_C(char* target, const char* source, int length);
char16_t* DORVMBstrncat_W(char16_t* target, const char16_t* source, int length);
char* DORVMBstrncat_A(char* target, const char* source, int length);

// Fills a field of `width` units with the text and blanks, without a terminator.
char* DORVMBCopyToFixed_8(char* target, int width, const char* source, int length);
char* DORVMBCopyToFixed_C(char* target, int width, const char* source, int length);
char16_t* DORVMBCopyToFixed_W(char16_t* target, int width, const char16_t* source, int length);
char* DORVMBCopyToFixed_A(char* target, int width, const char* source, int length);

// Ends the text after at most `length` units; _C also before the first invalid character.
char* DORVMBStringTruncate_8(char* text, int length);
char* DORVMBStringTruncate_C(char* text, int length);
char16_t* DORVMBStringTruncate_W(char16_t* text, int length);
char* DORVMBStringTruncate_A(char* text, int length);

// Replaces the whole character that holds `position` by one unit. Null when there is none.
char* DORVMBStringReplaceChar_8(char* text, int position, int unit);
char* DORVMBStringReplaceChar_C(char* text, int position, int unit);
char16_t* DORVMBStringReplaceChar_W(char16_t* text, int position, int unit);
char* DORVMBStringReplaceChar_A(char* text, int position, int unit);

// Cuts off trailing blanks, line ends and, except in _C, tabs. Returns the text behind leading
// ones.
char* DORVMBstrtrim_8(char* text);
char* DORVMBstrtrim_C(char* text);
char16_t* DORVMBstrtrim_W(char16_t* text);
char* DORVMBstrtrim_A(char* text);

// ---- Letter case and normal form

// In place. A character that would grow stays, and so does an invalid one, and one that the other
// case doesn't lead back to (as the kelvin sign). A text that shrinks is filled up with blanks.
char* DORVMBstrupr_8(char* text);
char* DORVMBstrupr_C(char* text);
char16_t* DORVMBstrupr_W(char16_t* text);
char* DORVMBstrupr_A(char* text);
char* DORVMBstrlwr_8(char* text);
char* DORVMBstrlwr_C(char* text);
char16_t* DORVMBstrlwr_W(char16_t* text);
char* DORVMBstrlwr_A(char* text);

// The same for `size` units. Except in _C, all from a terminator on becomes blanks.
char* DORVMBmemupr_8(char* text, int size);
char* DORVMBmemupr_C(char* text, int size);
char16_t* DORVMBmemupr_W(char16_t* text, int size);
char* DORVMBmemupr_A(char* text, int size);
char* DORVMBmemlwr_8(char* text, int size);
char* DORVMBmemlwr_C(char* text, int size);
char16_t* DORVMBmemlwr_W(char16_t* text, int size);
char* DORVMBmemlwr_A(char* text, int size);

// Into another buffer, up to the first invalid character. Returns the units written, or for a null
// `target` those needed. The output of a terminated source is terminated.
int DORVMBMvUpper_8(char* target, int capacity, const char* source, int length, int* status);
int DORVMBMvUpper_C(char* target, int capacity, const char* source, int length, int* status);
int DORVMBMvUpper_W(char16_t* target, int capacity, const char16_t* source, int length,
                    int* status);
int DORVMBMvUpper_A(char* target, int capacity, const char* source, int length, int* status);
int DORVMBMvLower_8(char* target, int capacity, const char* source, int length, int* status);
int DORVMBMvLower_C(char* target, int capacity, const char* source, int length, int* status);
int DORVMBMvLower_W(char16_t* target, int capacity, const char16_t* source, int length,
                    int* status);
int DORVMBMvLower_A(char* target, int capacity, const char* source, int length, int* status);

// Writes the composed form (NFC), in _C the text as it is. Returns the length of the whole of it.
int DORVMBNormalize_8(char* target, int capacity, const char* source, int length, int* status);
int DORVMBNormalize_C(char* target, int capacity, const char* source, int length, int* status);
int DORVMBNormalize_W(char16_t* target, int capacity, const char16_t* source, int length,
                      int* status);
int DORVMBNormalize_A(char* target, int capacity, const char* source, int length, int* status);
int DORVMBNormalizeReq_8(const char* source, int length, int* status);
int DORVMBNormalizeReq_C(const char* source, int length, int* status);
int DORVMBNormalizeReq_W(const char16_t* source, int length, int* status);
int DORVMBNormalizeReq_A(const char* source, int length, int* status);

// ---- Paths. "/" is the only separator, and there are no drives. Any part may be null.

// Joins the parts, adding the "/" and the "." where they are missing. Returns `path`.
char* DORVMBmakepath_8(char* path, const char* drive, const char* folder, const char* name,
                       const char* extension);
char* DORVMBmakepath_C(char* path, const char* drive, const char* folder, const char* name,
                       const char* extension);
char16_t* DORVMBmakepath_W(char16_t* path, const char16_t* drive, const char16_t* folder,
                           const char16_t* name, const char16_t* extension);
char* DORVMBmakepath_A(char* path, const char* drive, const char* folder, const char* name,
                       const char* extension);

// Splits "/a/b.c" into "", "/a/", "b" and ".c". A part has at most 255 units and a terminator.
void DORVMBsplitpath_8(const char* path, char* drive, char* folder, char* name, char* extension);
void DORVMBsplitpath_C(const char* path, char* drive, char* folder, char* name, char* extension);
void DORVMBsplitpath_W(const char16_t* path, char16_t* drive, char16_t* folder, char16_t* name,
                       char16_t* extension);
void DORVMBsplitpath_A(const char* path, char* drive, char* folder, char* name, char* extension);

// ---- Classes and case of ASCII characters, whatever the locale. _W looks at the low 16 bits.

int DORVisalpha_8(int code);
int DORVisalpha_W(int code);
int DORVisdigit_8(int code);
int DORVisdigit_W(int code);
int DORVisalnum_8(int code);
int DORVisalnum_W(int code);
int DORVisascii_8(int code);
int DORVisascii_W(int code);
int DORVtolower_8(int code);
int DORVtolower_W(int code);
int DORVtoupper_8(int code);
int DORVtoupper_W(int code);

}  // extern "C"
#pragma GCC visibility pop
