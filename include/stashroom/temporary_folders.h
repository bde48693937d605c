// Temporary space. The first of DORVTMPDIR, DORVSTASHROOM, TMP and TEMP that has a value lists the
// roots, with ";" or "," between them; else the root is TMPDIR or /tmp. In each root the process
// gets a private folder, "dorv" and its id, which goes with all its content when the process ends.
//
// The folders are made when one is first asked for, and TMP is then set to the first of them.
// Changing the environment is not safe beside other threads, so a program with threads asks for a
// folder before it starts them. A forked child gets folders of its own.
//
// Texts are in the active encoding. A folder's text ends with "/" and stays valid for good.
#pragma once

#include <string>

#include "hostlayer/file_name.h"

#pragma GCC visibility push(default)

// The roots. One in which no folder can be made leaves the list.
class DorvUserStashrooms {
 public:
  static DorvUserStashrooms& Instance();
  DorvUserStashrooms(const DorvUserStashrooms&) = delete;

  int Size() const;
  const ExtNameStr& operator[](int index) const;
  void Erase(int index);
  // After no root could be used: all of them, and the variable that has chosen them, as
  // "/missing/ (DORVTMPDIR)". Else empty.
  static std::string Unusable();
  // The errno that says why.
  static int UnusableCause();

 private:
  DorvUserStashrooms() = default;
  ~DorvUserStashrooms() = default;
};

// The folders of this process.
class DorvStashrooms {
 public:
  static DorvStashrooms& Instance();
  DorvStashrooms(const DorvStashrooms&) = delete;

  int Size() const;
  const ExtNameStr& operator[](int index) const;
  // Removes the folders and makes them again, empty.
  void Reset();

  // Whether folders have been made and are in use.
  static bool Created();
  // The value of TMP before it was changed; empty when there was none.
  static const char* InitialTMP();
  // Removes the folders; one that stays gets a marker. Then either puts TMP back, or, without
  // `keepEnvironment`, ends the use of the folders until the next `Reset`.
  static void ClearStashroomsContents(bool keepEnvironment);
  // Removes a folder with all its content: 0 when it is gone, else -1. Follows no link, not even
  // `path` itself, and enters no other mount. An empty path throws std::out_of_range.
  static int RecursiveDeleteDirContents(std::string path, int depth);

 private:
  DorvStashrooms() = default;
  ~DorvStashrooms() = default;
};

extern "C" {

// The folders in turn; null when there is none.
const char* GetDorvTempPath();
// The free bytes of the fullest volume times the number of folders; -1 when unknown.
double GetDorvTempVolSpace();
void CleanupStashroom();  // ClearStashroomsContents(false)
void InitDorvTmpDir();    // Reset()

// Puts the marker "Tolk" into each folder, which lets other processes remove it. Works once.
void MarkStashroomDeletable();
// Removes the folders that other processes of this user marked more than a minute ago. An owner
// that still runs keeps its folder, except tabulonproc and dorvengine, which are killed. Returns 0
// when at least one root was scanned without a failure, else 3.
int TolkCleanupDir();
// Removes the folder `name` from the next folder in turn, or all of that if `name` is its path.
// Returns 0, or -1 when it could not; 1 for a name that is missing or leads outside.
int RemoveFolderFromStashroom(const char* name);

// The next three form a path in the next folder in turn; `buffer` holds 261 bytes. They form
// nothing without a folder, for a name that leads outside it, or beyond 260 bytes.

// A free name of the prefix's first 8 bytes, a dot and a number. Returns `buffer`; for null, one of
// the library, which the next such call overwrites. Null when nothing was formed.
char* FormTempName(const char* prefix, char* buffer);
// `name` if it is free, else "data_1.dat", "data_2.dat"... for "data.dat". Returns `buffer`, which
// stays as it was when nothing was formed.
char* FormDesiredTempName(const char* name, char* buffer);
// Makes the folder `name`, else "work_1", "work_2"... for "work". Returns `buffer` likewise.
char* CreateTempFolder(const char* name, char* buffer);
}

#pragma GCC visibility pop
