// From a file name as a user typed it to a full path, and whether that can be used. A
// specification is a counted text in the active encoding. It may be padded with blanks, be
// relative, refer to the environment as %NAME%, or name a repository object with "DORVCR:".
// Every `path` is a buffer of 261 bytes, and every flag becomes 0 or 1.
#pragma once

#pragma GCC visibility push(default)

extern "C" {

// Replaces each %NAME% that is set. Returns 0, or 1 when the result doesn't fit or convert.
int ExpandEnvVars(const char* text, int length, char* result, int resultSize);
// Returns 0, or 1 with an empty `path`. "." and ".." are resolved by their text.
int ExpandFileSpecification(const char* specification, char* path, int length);

// Relative specifications lie in the current folder until one of these two is called. This one
// chooses the user's documents folder, or for 0 the folder that is current now.
void SetDefaultDirectory(int useDocuments);
// Returns 1, or 0 for more than 260 bytes.
int SetDirectoryPath(const char* folder, int length);

// Expands, drops the last name if `stripLast` says so, and tries to write a file there.
void ValidateDirSpecification(const char* specification, int length, char* path, int stripLast,
                              int* isFolder, int* notWritable);

// Returns the result of the expansion. A repository object is fetched and `path` is its local copy.
// A file is `usable` when it exists or can be made, and `inUse` when it is open under a share flag.
// Nothing that exists is changed.
int ValidateFileSpecificationEx(const char* specification, int length, int forWriting, char* path,
                                int* exists, int* usable, int* readOnly, int* notAccessible,
                                int* inUse);
int ValidateFileSpecification(const char* specification, int length, int forWriting, char* path,
                              int* exists, int* usable, int* readOnly, int* notAccessible);

// Returns 0 when `folder` is the current folder now.
int SafeChdir(const char* folder);
bool Dorv_getcwd_is_ok();
}

class DORV_Globals {
 public:
  static double infinity();
};

#pragma GCC visibility pop
