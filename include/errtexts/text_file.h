// The reader of a message catalogue. docs/backend.md describes the file.
#pragma once

#include <memory>

#pragma GCC visibility push(default)

// Holds its file in memory and never changes once it is open, so any thread may use it.
class DorvServerTextFile {
 public:
  // A reader without a file. Unless it is a companion itself it has one, for the default language.
  explicit DorvServerTextFile(bool isCompanion);
  virtual ~DorvServerTextFile();

  // The reader of a catalogue in the current language; never null, also when the file is missing
  // or damaged. It belongs to the library and stays valid when the language changes. Passes on
  // the std::string that the path finder throws when it has no folder of catalogues.
  static DorvServerTextFile* FindFile(const char* catalogue);

  // The message in the active encoding, or an "Undefined error" text with `found` false. The
  // caller releases it with delete[].
  char* GetMessageText(long number, bool& found) const;

 private:
  struct __attribute__((visibility("hidden"))) State;
  std::unique_ptr<State> state_;
};

#pragma GCC visibility pop
