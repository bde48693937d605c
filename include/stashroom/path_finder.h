// The product's folders. They are worked out when first asked for, from where libstashroom.so
// lies, and end with "/". All finders of a process see the same folders, and any thread may ask.
//
// A "Path" getter gives the text in the active encoding and its "PathEx" twin the name. Both stay
// valid until the process ends, also when the folder is changed. A failure is a thrown std::string:
// "Path not valid.", "Filename not valid." or "Executable path not set yet.".
#pragma once

#include <string>

#include "hostlayer/file_name.h"
#include "hostlayer/locks.h"

#pragma GCC visibility push(default)

// Works nothing out and sets nothing: its getters give what another finder has stored.
class PathFinder {
 public:
  virtual ~PathFinder();
  PathFinder& operator=(const PathFinder&) = default;

  // The folder of the libraries.
  virtual const std::string& GetExePath();
  virtual const ExtNameStr& GetExePathEx() = 0;
  virtual bool SetExePath(const std::string& ignored);

  // The catalogues of the chosen language; until one is chosen, those of the default language.
  // `folder` is relative to the executable path and must hold the string-table file.
  virtual const std::string& GetStringTablePath();
  virtual const ExtNameStr& GetStringTablePathEx();
  virtual bool SetStringTablePath(const std::string& folder);
  // "lang/en/" below the executable path.
  virtual const std::string& GetEnglishStringTablePath();
  virtual const ExtNameStr& GetEnglishStringTablePathEx();
  // English until it is set, which works once: another folder after that gives false.
  virtual const std::string& GetDefaultStringTablePath();
  virtual const ExtNameStr& GetDefaultStringTablePathEx();
  virtual bool SetDefaultStringTablePath(const std::string& folder);

  // One of the process's temporary folders, always the same.
  virtual const std::string& GetTmpPath();
  virtual const ExtNameStr& GetTmpPathEx();
  virtual const std::string& GetLibPath();
  virtual const ExtNameStr& GetLibPathEx();
  // The string-table folder as it was at the first call.
  virtual const std::string& GetTextFilePath();
  virtual const ExtNameStr& GetTextFilePathEx();

  // No folder changes while this is held.
  virtual CriticalSection& GetMutex();

  // These throw unless the path names a folder, or a file.
  virtual void ValidatePath(const std::string& path);
  virtual void ValidatePathEx(const ExtNameStr& path);
  virtual void ValidateFile(const std::string& path);
  virtual void ValidateFileEx(const ExtNameStr& path);

 protected:
  PathFinder() = default;
  // `stringTableFile` is the file that proves a folder to hold catalogues.
  explicit PathFinder(const char* stringTableFile);
  PathFinder(const PathFinder&) = default;

  // Where the last character of a text in the default code page starts; -1 for an empty text.
  virtual int LastCharacter(const std::string& text);
};

// The usual finder.
class WinPathFinder : public PathFinder {
 public:
  WinPathFinder() = default;
  explicit WinPathFinder(const char* stringTableFile) : PathFinder(stringTableFile) {}

  const std::string& GetExePath() override;
  const ExtNameStr& GetExePathEx() override;
  bool SetExePath(const std::string& ignored) override;
  const ExtNameStr& GetStringTablePathEx() override;
  bool SetStringTablePath(const std::string& folder) override;
  const ExtNameStr& GetEnglishStringTablePathEx() override;
  const ExtNameStr& GetDefaultStringTablePathEx() override;
  bool SetDefaultStringTablePath(const std::string& folder) override;
  const ExtNameStr& GetTmpPathEx() override;
  const ExtNameStr& GetLibPathEx() override;
  const ExtNameStr& GetTextFilePathEx() override;
  void ValidateFileEx(const ExtNameStr& path) override;
};

// Each `GetExePath` makes the folder of libdorvxd.so the executable path, or that of the program
// when this library is not loaded.
class WinxPathFinder : public WinPathFinder {
 public:
  using WinPathFinder::WinPathFinder;

  const std::string& GetExePath() override;
};

class PathFactory {
 public:
  static constexpr int kExtendedKind = 6;

  // The finder of the process, which is never destroyed. The first call decides its class:
  // `WinxPathFinder` for the extended kind, else `WinPathFinder`.
  static PathFinder* getPathInstance();
  static PathFinder* getPathInstance(int kind);
};

#pragma GCC visibility pop
