// What the columns of an SQLite table really hold. It stores any value in any column, and its
// driver only tells what was declared. So the values are asked, and asked again once something has
// changed.
#pragma once

#include <map>
#include <set>
#include <string>
#include <utility>

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

class LooseValues {
 public:
  using Name = DamDbIpInterface::Name;
  using Names = std::set<std::u16string>;
  enum class Kind {
    kUnknown,
    kNumbers,
    kSmallIntegers,  // as far as all values have been read
    kIntegers,
    kPictures,
    kLongPictures,
    kPicturesAndOthers,
    kTexts,
    kTextsAndNumbers
  };
  using Kinds = std::map<std::u16string, Kind>;

  explicit LooseValues(OdbcSession& session) : session_(session) {}

  // The driver takes for a text what has no declared type, as the SUM of a view, or an unusual one,
  // as MONEY. Numbers would then be sorted and compared as texts, 1000 before 95, and a picture
  // would come as X'4142'. kIntegers has some of more than 53 bits, as keys. Beside a fraction
  // they count as texts, unless a DOUBLE can hold them. Until a column has had values, it is what
  // `columns` says.
  Kinds kindsOf(Name table, const Kinds& columns);
  // Whether that has another answer by now. To read a large table after each change would take
  // long, and so would computing a view. There only the columns in `uses` are looked at, and those
  // of a view that have had no values yet. These are numbers to whoever takes them for such.
  bool hasChanged(Name table, const DamDbIpInterface::Uses& uses);
  // SQLite compares dates as texts, and pandas stores 2024-02-29 00:00:00 in a DATE column, which
  // the engine reads as 2024-02-29. To its BOOLEANs, the text 'true' that .import stores is neither
  // 1 nor 0. This tells whether a column of either type has such values.
  bool hasLooseValues(Name table, Name column, XoType type);

 private:
  struct Finding {
    Kind kind = Kind::kUnknown;
    bool hasHadValues = false;
    std::u16string state;  // the database's when it was found
  };
  struct Table {
    std::u16string schema;
    bool isView = false, isLarge = false;
    std::map<std::u16string, Finding> columns;
  };
  struct Look {
    std::u16string state;
    bool isFound = false;
  };
  using Answers = std::map<std::u16string, std::u16string>;

  // Whether a column is of another kind by now.
  bool examine(Name table, Table& known, Names columns);
  bool hasManyRows(Name table);
  Answers answersBySeeking(Name table, const Names& columns);
  Answers answersByReading(Name table, const Names& columns);
  std::u16string stateOfData();

  OdbcSession& session_;
  std::map<std::u16string, Table> tables_;
  std::map<std::pair<std::u16string, std::u16string>, Look> looks_;
};

}  // namespace engine
