// An SQLite file that this process has open. SQLite keeps a list of these for the whole process,
// with the locks that it has on them. A forked child has the list, but not the locks, so whoever
// changes a file there that was open before can lose what others write, and what he writes himself.
#pragma once

#include <sys/types.h>

#include <string>
#include <utility>

namespace engine {

class SqliteFile {
 public:
  explicit SqliteFile(const std::string& path);
  // The whole path of the file that a connect string names. Empty if it names none that is there.
  static std::string pathIn(const std::string& connectString);
  // A number that differs for that file and one that replaces it. 0 if there is none.
  static size_t markIn(const std::string& connectString);
  // SQLite takes a log beside a file for that file's. One that this process still has open for the
  // file that was replaced loses its name, so that nobody writes the old changes into the new file.
  static void removeOldLogs(const std::string& path);
  SqliteFile(const SqliteFile&) = delete;
  ~SqliteFile();

  // Whether a parent had it open when this process was forked.
  bool isInherited() const;
  // Whether another file has its name by now, as after `mv`. If so, the old logs are removed.
  bool isReplaced() const;
  // Whether this process has the file of that name open. It may have one that was replaced before,
  // if unixODBC has pooled the connection.
  bool isReallyOpen() const;

 private:
  struct Open;
  static Open* first_;

  const std::string path_;
  Open* open_;
};

}  // namespace engine
