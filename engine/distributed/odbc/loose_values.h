// What the columns of an SQLite table really hold. It stores any value in any column, and its
// driver only tells what was declared. So the values are asked, and asked again once something has
// changed.
#pragma once

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

class LooseValues {
 public:
  using Name = DamDbIpInterface::Name;

  explicit LooseValues(OdbcSession& session) : session_(session) {}

  // The driver takes for a text what has no declared type, as the SUM of a view, or an unusual one,
  // as MONEY. Numbers would then be sorted and compared as texts, 1000 before 95. Of such columns,
  // this gives those that hold only numbers, if a DOUBLE holds them all.
  std::set<std::u16string> numbersAmong(Name table, const std::vector<std::u16string>& columns);
  // Whether that was last asked for the column, too.
  bool isExamined(Name table, Name column) const;
  // Whether that has another answer by now. To read a large table after each change would take
  // long, and so would computing a view. So neither is looked at, but for a view that lacked
  // values.
  bool hasChanged(Name table);
  // SQLite compares dates as texts, and pandas stores 2024-02-29 00:00:00 in a DATE column, which
  // the engine reads as 2024-02-29. To its BOOLEANs, the text 'true' that .import stores is neither
  // 1 nor 0. This tells whether a column of either type has such values.
  bool hasOddValues(Name table, Name column, XoType type);

 private:
  struct Table {
    std::u16string state, schema;  // the database's when the contents were found
    bool isView = false;
    std::map<std::u16string, bool> holdsNumbers;
    bool isSettled = false;
  };
  struct Oddity {
    std::u16string state;
    bool isFound = false;
  };

  void examine(Name table, Table& known);
  void findNumbers(Name table, Table& known);
  std::u16string stateOfData();

  OdbcSession& session_;
  std::map<std::u16string, Table> tables_;
  std::map<std::pair<std::u16string, std::u16string>, Oddity> oddities_;
};

}  // namespace engine
