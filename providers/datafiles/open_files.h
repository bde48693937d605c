// The files that statements are reading. All that a statement names are opened when its execution
// begins, and stay open until it ends. So it sees one state of each, however long it runs, however
// often it reads a file and whatever takes the file's place meanwhile.
//
// A statement can name more files than should be open at once. The others are opened when their
// turn comes, and refused if they are no longer the same.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "providers/datafiles/data_file.h"
#include "providers/datafiles/folder.h"
#include "providers/datafiles/wanted_number.h"
#include "sqlengine_provider.h"

namespace datafiles {

class OpenFiles {
 public:
  explicit OpenFiles(Folder& folder) : folder_(folder) {}

  // The engine announces each table of a statement when it is to be read, and when it is no longer.
  // Between the first of these and the last lies an execution.
  void begin(DAM_HSTMT table);
  void end(DAM_HSTMT table);
  // The file of a table that has begun, and what is wanted of it.
  std::shared_ptr<DataFile> fileOf(DAM_HSTMT table);
  const std::optional<WantedNumber>& wantedOf(DAM_HSTMT table) const {
    return executions_.at(damex_getQuery(table)).wanted;
  }

 private:
  struct NamedFile {
    std::string path;
    FileVersion version;  // as the execution began
    std::shared_ptr<DataFile> opened;
  };
  struct ByName {
    bool operator()(const std::u16string& left, const std::u16string& right) const {
      return glf_wstricmp(left.c_str(), right.c_str()) < 0;
    }
  };
  struct Execution {
    int tablesUnderWay = 0;
    std::size_t variables = 0;                          // of the files that are kept open
    std::optional<WantedNumber> wanted;                 // of the only table
    std::map<std::u16string, NamedFile, ByName> files;  // by table
  };

  // Null if the folder has no such file.
  const NamedFile* find(Execution& execution, const std::u16string& table);
  std::shared_ptr<DataFile> open(const std::string& path);
  void keep(std::shared_ptr<DataFile> file);

  Folder& folder_;
  std::map<DAM_HQUERY, Execution> executions_;
  // Reading a wide dictionary takes longer than most scans, so those of past executions are kept.
  std::map<std::string, std::shared_ptr<DataFile>> resting_;  // by path
};

}  // namespace datafiles
