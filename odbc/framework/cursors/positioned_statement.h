// UPDATE and DELETE with WHERE CURRENT OF. A driver that has them only learns its own name for the
// cursor. Otherwise the clause becomes a search for the current row's values, which are read before
// every execution; the statement is prepared again when another column is NULL than last time.
#pragma once

#include <memory>
#include <optional>

#include "odbc/framework/statement/descriptor.h"

namespace odbc {

class BaseStatement;
struct PositionedSearch;
struct SearchedRow;

// Fails for a query whose rows don't all come from one table: the values of a joined row, looked
// for in one of its tables, may find any other row there.
[[nodiscard]] bool checkReadsOneTable(const BaseStatement& query);

// A part of a statement: the cursor that its text names, and the search that stands in for it.
class PositionedStatement {
 public:
  explicit PositionedStatement(BaseStatement& statement) : statement_(statement) {}

  // For a scanned text with the clause: finds the cursor and rewrites the text.
  [[nodiscard]] bool setUp();
  void reset();

  bool namesCursor() const { return target_.has_value(); }
  bool isEmulated() const { return search_ != nullptr; }
  // The parameters that the search adds behind the application's; null without a search.
  BaseCofC* searchValues() const;

  // Before the parameters are described: the driver learns the text, which otherwise waits for the
  // current row.
  [[nodiscard]] bool prepareToDescribe();
  // Before an execution: the cursor must be on a row.
  [[nodiscard]] bool checkTarget();
  // Before each set of parameters of an emulated one: reads the row's values, and fails if other
  // rows have them too.
  [[nodiscard]] bool prepareForCurrentRow();
  // After the row was changed: the next search does without the columns that an UPDATE has set, and
  // finds nothing after a DELETE.
  void noteChange();

 private:
  std::shared_ptr<BaseStatement> lockTarget();
  bool checkTable(const BaseStatement& target) const;
  bool buildSearch(BaseStatement& target);
  bool readCurrentRow();
  bool searchFor(SearchedRow row);
  bool checkMatches();

  BaseStatement& statement_;
  std::optional<std::weak_ptr<BaseStatement>> target_;
  std::shared_ptr<PositionedSearch> search_;
};

}  // namespace odbc
