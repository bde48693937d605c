// What makes a variable's name valid, and how one is made from any text. Names are in the active
// encoding, have 1 to 64 bytes, and trailing blanks do not count.
#pragma once

#pragma GCC visibility push(default)

class DORV_DataSource;

inline constexpr int kMaxNameBytes = 64;

enum DORVNameCheck : int {
  kNameValid = 0,
  kNameBeginsWithHash = 1,    // Otherwise valid.
  kNameBeginsWithDollar = 2,  // Otherwise valid.
  kNameBadLength = 3,
  kNameBadCharacter = 4,  // Allowed are letters, digits, "@#$_." and all beyond ASCII.
  kNameReserved = 5,      // ALL, AND, BY, EQ, GE, GT, LE, LT, NE, NOT, OR, TO, WITH
  kNameBadStart = 6,      // ".", "_" or a digit.
  kNameEndsWithPeriod = 7,
  kNameEndsWithUnderscore = 100,
};

extern "C" {

// Returns nonzero when `name` is in use.
using DORVNameTaken = int (*)(DORV_DataSource* source, void* context, const char* name);

// These return a DORVNameCheck; only the second looks at how the name ends.
int ValidateDORVName(const char* name);
int ValidateDORVNameCheckLastChar(const char* name);

// If `text` is 1 to 7 digits, writes "@" and them to `out`, which holds 9 bytes, and returns 1.
int FormNumericDORVName(char* out, const char* text);

// Turns the text in `name`, a buffer of at least 65 bytes, into a valid name: "2009 sales" becomes
// "@2009sales", and a text with nothing usable "V" and `number`. While `taken`, which may be null,
// refuses it, the endings "_A", "_B" ... "_Z", "_AA" ... are tried. Returns 0.
int GenerateDORVName(char* name, int number, DORVNameTaken taken, DORV_DataSource* source,
                     void* context);
}

// Finds variables by their upper-case names. It serves while its source lives and keeps its
// variables and their names.
class VariableNameIndex {
 public:
  explicit VariableNameIndex(const DORV_DataSource& source) : source_(&source) {}

  // The position of the first variable with exactly this upper-case name, or -1.
  [[nodiscard]] int Find(const char* upperCaseName) const;

 private:
  const DORV_DataSource* source_;
};

#pragma GCC visibility pop
