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
  // A number that differs for the file that a connect string names and one that replaces it. 0 if
  // it names none.
  static size_t markIn(const std::string& connectString);
  SqliteFile(const SqliteFile&) = delete;
  ~SqliteFile();

  // Whether a parent had it open when this process was forked.
  bool isInherited() const;
  // Whether another file has its name by now, as after `mv`.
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
