// A system data file as a data source: opened to be read or extended, or made empty to be written.
// docs/data-files.md describes the format.
//
//     SaveFile file("survey.sav", nullptr, false);
//     file.MakeVariable(0).SetName("age");
//     file.AddRow(cells);
//     file.Close();
//
// Failures are thrown as an ErrorText of "casebook.err". A source and its iterators are used by one
// thread at a time. A file has readers while it is written: they see the old one, which Close
// replaces. Only one source can write it: the next gets 1201 at once. So does who opens a file for
// reading while its own bytes change, as of a new one, and who was reading gets 1209
// (docs/data-files.md).
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "casebook/data_store.h"

#pragma GCC visibility push(default)

class ErrorMonitor;

class SystemFileDataSource : public IndependentDataStore {
 public:
  // The codes of SetCompressionLevel.
  enum Compression : int { kUncompressed = 0, kByteCodes = 1, kZlibBlocks = 2 };

  // For writing a new file, in the active encoding, or in that of the view or file from which its
  // dictionary is copied. SetFileSpec gives it its name. Once a source has a file it writes no
  // other: after another name, AddRow and Close fail with 1209.
  SystemFileDataSource();
  // Opens a file and loads its dictionary, with the texts as they are. The password is empty for a
  // file that has none. It may be scrambled (stashroom/scrambler.h); both forms are tried.
  SystemFileDataSource(const ExtNameStr& name, const ExtNameStr& password, bool passwordIsMangled);
  // The name is in the active encoding, the password in UTF-8.
  SystemFileDataSource(std::string name, std::string password, bool passwordIsMangled);
  SystemFileDataSource(const SystemFileDataSource&) = delete;
  // Closes a file that is being written. Only Close can tell whether that went well. If an
  // exception ends the source instead, what it was to replace stays.
  ~SystemFileDataSource() override;

  // Opens a file so that its texts are in the active encoding: the result is the file's source, or
  // a view (encoding_views.h) whose parent that is. The caller frees it with DeleteLine. `monitor`,
  // unless null, gets a warning if variables had to be renamed, as by FixVarNames, and if the texts
  // stay as they are: one code page cannot be shown in another.
  [[nodiscard]] static DORV_DataSource* GetSystemFile(const ExtNameStr& name,
                                                      const ExtNameStr& password,
                                                      bool passwordIsMangled,
                                                      ErrorMonitor* monitor);
  // Both texts are in the active encoding.
  [[nodiscard]] static DORV_DataSource* GetSystemFile(const std::string& name,
                                                      const std::string& password,
                                                      bool passwordIsMangled,
                                                      ErrorMonitor* monitor);
  // The same in UTF-8, whatever is active, for files of any age: one that names no encoding is in
  // `oldEncoding`, unless its dictionary and the first megabyte of its cases have texts beyond
  // ASCII, and all are in UTF-8.
  [[nodiscard]] static DORV_DataSource* GetAnySystemFile(
      const std::string& name, const std::string& password, ErrorMonitor* monitor,
      const std::string& oldEncoding = "windows-1252");
  // Whether a source that opened a file by exactly this name still lives.
  [[nodiscard]] static bool IsOpen(const char* name);
  // Renames the variables whose names are unusable or repeated to "v1", "v2" and so on.
  static void FixVarNames(DORV_DataSource& source, ErrorMonitor* monitor = nullptr);

  // ---- Reading

  // Closes a file that is being written. The iterators can seek, each on its own. If HasChanged,
  // this fails with 1209, and so does an iterator that meets the end.
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
  // Lets go of a file that is only read, unless an iterator lives. The next one opens it again. If
  // it has changed since, that fails with 1209.
  void LetGo() const;
  // Whether another program has written into the file since it was opened. One that was only
  // replaced or renamed is still read as it was. Whoever doesn't read up to the end can ask this.
  [[nodiscard]] bool HasChanged() const;
  // What the file announced, or -1. An iterator that meets the end sooner corrects it, and gives
  // its monitor a warning with the number 1205; writing leaves it alone.
  [[nodiscard]] std::int64_t RowCount() const override;
  void RowCount(std::int64_t count);

  // ---- Writing. After a write has failed (1202), each of these fails again.

  // Makes the file and writes the dictionary. A file that is there stays until `Close` replaces it,
  // where the folder allows that (docs/data-files.md). If an exception ends the source before, a
  // new file goes again.
  void CommitDictionary() override;
  // Texts are taken as they are, and belong in the file's encoding. Commits first if need be. On a
  // file that was opened or closed, it appends, in a copy that Close puts in the file's place
  // (docs/data-files.md); if that fails, the old cases stay. Error 1209 refuses it while an
  // iterator lives, for a file of the other byte order or with an unusual bias, and when the file
  // or the size of a case has changed since.
  void AddRow(const OBS* row) override;
  // Completes the file, with its true case count, and lets go of it. A new one that has a name and
  // variables is made even if no case was added. Labels and other properties that have changed
  // since the dictionary was written or read are saved, too, which moves all cases; in an opened
  // file also if no case was added. Error 1209 tells that they could not be, as when the variables
  // or their types are others, and 1504 or 1505 that a name could not. The cases have then been
  // saved, as the text says.
  void Close() override;

  // ---- The file's properties. The setters count for a file that is yet to be committed; while it
  // is being written they raise 1209. Those of the password do so ever after: save a copy.

  // A password excludes kZlibBlocks; kByteCodes takes its place.
  void SetCompression(bool compress) override;
  void SetCompressionLevel(int level) override;
  [[nodiscard]] bool GetCompression() const;
  [[nodiscard]] int GetCompressionLevel() const;

  void SetPassword(const ExtNameStr& password);
  [[nodiscard]] const ExtNameStr& GetPassword() const;
  void SetPasswordMangled(bool mangled);
  [[nodiscard]] bool GetPasswordMangled() const;
  [[nodiscard]] bool IsEncrypted() const;

  // Only names the encoding; nothing is converted. A text that plainly isn't in it gives error 1209
  // when the dictionary is written or, if this isn't the active encoding, its case is added, unless
  // it was copied from a file that has it so. The views in encoding_views.h convert. A file that is
  // there keeps its own encoding: under another it takes no changes (1209), but can be saved as a
  // new file.
  void CharacterEncoding(const std::string& name);
  [[nodiscard]] std::string CharacterEncoding() const;
  // Whether that is the active encoding.
  [[nodiscard]] bool IsCompatibleEncoding() const;

  // The line that names the program which wrote the file.
  void EyeCatcher(std::string text);
  [[nodiscard]] std::string EyeCatcher() const;

  // Whether the file had an extension record of this subtype, up to 99; 0 stands for documents.
  [[nodiscard]] virtual bool bExtensionFound(int subtype) const;
  // Writes three numbers, and tells whether they come from the file.
  virtual bool GetReleaseInfo(int* release) const;
  [[nodiscard]] virtual bool bReversedByteOrder() const;
  // What the file says that system-missing is. Cases are delivered as they are stored.
  [[nodiscard]] virtual double GetFileSysMissing() const;
  [[nodiscard]] double GetFileSysmis() const { return GetFileSysMissing(); }
  // While the dictionary is being loaded: the 64-bit case count's record begins here.
  virtual void NoteNCasesLoc();

  // A variable's name of up to 8 bytes in the file: the first for a file that was committed, the
  // second for one that was opened. `out` holds 65 bytes. An unknown name gives error 1507.
  void GetCompatName(const char* name, char* out) const;
  void GetInputFileCompatName(const char* name, char* out) const;

 private:
  struct __attribute__((visibility("hidden"))) SystemFileImpl;

  static DORV_DataSource* inActiveEncoding(std::unique_ptr<SystemFileDataSource> file,
                                           ErrorMonitor* monitor);
  // Whether it names none, and its dictionary and first cases don't show that they are in UTF-8.
  bool isInOldEncoding();
  void warnOfRenames(ErrorMonitor* monitor) const;

  std::unique_ptr<SystemFileImpl> my_;
};

// A source that is only written.
class SaveFile : public SystemFileDataSource {
 public:
  // Both texts are in the active encoding. The password may be null.
  SaveFile(const char* name, const char* password, bool passwordIsMangled);
  ~SaveFile() override;

  // Reports the mistake on standard error and returns null.
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
};

// Writes the dictionary and all cases of `source`, without a password, and in byte codes unless
// `compress` is 0. The monitor gets a warning if `source` is a view in another encoding, or stands
// on one, and a text has lost something on its way into that (encoding_views.h), if a label is too
// long for a file, and with the number 1205 if `source` is a file that has lost cases. Without a
// monitor nobody is told. If this fails, `source` still has all its cases.
void SaveSystemFile(const char* name, const DORV_DataSource& source, int compress);
void SaveSystemFile(const char* name, const DORV_DataSource& source, int compress,
                    ErrorMonitor* monitor);

#pragma GCC visibility pop
