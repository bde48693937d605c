// What a cursor remembers so that its rows can be changed, and changed again.
//
// Of each row in the rowset, what the application's buffers held when they last agreed with it:
// after the fetch, or after a change through them. Only what has changed since is written, as a
// buffer may hold less than the row does: the beginning of a text, or 15 digits of a DOUBLE.
//
// Of each row that was changed, its new values. A static cursor shows them in place of its copy,
// and the next change finds the row by them.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "odbc/framework/conversion/value_kinds.h"
#include "odbc/framework/cursors/rowset.h"

namespace odbc {

class BaseStatement;

// A part of a statement.
class RowMemory {
 public:
  explicit RowMemory(const BaseStatement& statement) : statement_(statement) {}

  // ---- The application's buffers ----

  struct BufferState {
    SQLLEN length;                       // of the whole value, or SQL_NULL_DATA
    bool hidesEnd;                       // the application has only seen the beginning
    std::optional<std::string> content;  // nothing for NULL
  };
  // They are about to get the values of other rows.
  void beginFetch();
  // One has got its value, which has that length as a whole.
  void noteFetched(SQLULEN index, const BoundColumn& bound, SQLLEN length);
  // The row has got the value of one.
  void noteWritten(SQLULEN index, const BoundColumn& bound);
  // The row has got another value.
  void forgetBuffer(SQLULEN index, const BoundColumn& bound) {
    buffers_.erase({index, bound.column});
  }
  // Where the application has the column's value. A binary one without a length variable keeps the
  // length that was fetched.
  BoundValue locate(SQLULEN index, const BoundColumn& bound);
  // Null for a buffer that has got nothing from this row.
  const BufferState* stateOf(SQLULEN index, SQLUSMALLINT column) const;
  // Whether a buffer still holds what it did then.
  bool isUnchanged(const BufferState& state, const BoundColumn& bound,
                   const BoundValue& value) const;
  // Many programs put a shorter text into the buffer and leave the length of the old one.
  bool keepsOldLength(const BufferState& state, const BoundColumn& bound,
                      const BoundValue& value) const;
  // Whether its length says that it only holds the beginning of a value.
  bool isCut(const BoundColumn& bound, const BoundValue& value) const;

  // ---- Changed rows ----

  struct NewValue {
    bool isShown = false;   // else the cursor goes on showing the old one
    bool findsRow = false;  // the column holds just that
    BaseValueKind kind{};
    std::optional<std::string> bytes;  // as the driver delivers them; nothing for NULL
  };
  using NewValues = std::map<SQLUSMALLINT, NewValue>;
  // In place of a column, for a row that was deleted.
  static constexpr SQLUSMALLINT kWholeRow = 0;
  // By column, for the row whose values are read. Null if it wasn't changed.
  const NewValues* newValues() const;
  NewValue& newValue(SQLUSMALLINT column);
  // The column has got a value that the cursor doesn't know.
  void noteUnknownValue(SQLUSMALLINT column) { newValue(column).findsRow = false; }
  // The application has asked for the row anew.
  void noteRefresh();
  // The next result begins.
  void reset();

 private:
  std::optional<std::string_view> contentOf(const BoundColumn& bound,
                                            const BoundValue& value) const;
  bool isCutInCursor(SQLUSMALLINT column, SQLLEN length) const;

  const BaseStatement& statement_;
  // By row of the rowset and column.
  std::map<std::pair<SQLULEN, SQLUSMALLINT>, BufferState> buffers_;
  std::map<SQLLEN, NewValues> changedRows_;  // by the number of the row
};

}  // namespace odbc
