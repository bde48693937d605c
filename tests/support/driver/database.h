// The test driver's data source: typed tables in memory, and just enough SQL to use them.
//
//   CREATE TABLE t (a INTEGER, b VARCHAR(10) [LIKEONLY] [UNSIGNED], ...)
//   INSERT INTO t [(a, b)] VALUES (v, v)
//   SELECT * | a, b FROM t [WHERE c] [ORDER BY 1, which is ignored] [FOR UPDATE]
//   UPDATE t SET a = v, ... [WHERE c | WHERE CURRENT OF name]
//   DELETE FROM t [WHERE c | WHERE CURRENT OF name]
//   SELECT v, v               one row of these values, in the parameters' own types
//   SELECT * FROM series(n)   n generated rows: two integers, a double and a short text
//   CALL copy(v, ?, ...)      every output parameter receives the first value
//   WAIT                      runs until it is cancelled
//
// A v is ?, NULL, a number or a 'text'; a c is a = v, a LIKE v or a IS NULL, joined by AND.
// Statements separated by ";" give several results. Errors are thrown as `SqlError`.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "odbc/framework/conversion/type_rules.h"

namespace testdriver {

struct SqlError {
  std::u16string state;
  std::u16string text;
};
// A conversion has failed, and has posted why.
struct ConversionError {};

// A value in the form in which its SQL type is transferred; nothing for NULL.
using Bytes = std::optional<std::string>;

struct Value {
  odbc::SqlTypeDescription type{SQL_WLONGVARCHAR, INT32_MAX};
  Bytes bytes;

  odbc::BaseValueKind kind() const { return odbc::baseTransferKind(type.sqlType, type.isUnsigned); }
  std::string text() const;
  Bytes as(const odbc::SqlTypeDescription& other) const;
  // Throws for a text that is longer than its type allows.
  void checkSize() const;
};

struct TypeName {
  std::u16string_view name;
  SQLSMALLINT type;
  SQLULEN size;
};
std::span<const TypeName> typeNames();

struct Column {
  std::u16string name;
  odbc::SqlTypeDescription type;
  bool likeOnly = false;
};

struct Row {
  std::vector<Bytes> values;
  bool deleted = false;
};

struct Table {
  std::u16string name;
  std::vector<Column> columns;
  std::vector<std::shared_ptr<Row>> rows;

  // The index of a column.
  size_t find(std::u16string_view column) const;
  Row& addRow();
};

// A literal, or the parameter of that number.
struct Operand {
  int parameter = 0;
  Value literal;
};

struct Term {
  enum Kind { kEquals, kLike, kIsNull };
  std::u16string column;
  Kind kind = kEquals;
  Operand operand;
  char16_t escape = 0;
};

struct Command {
  enum Kind { kCreate, kInsert, kSelect, kUpdate, kDelete, kValues, kSeries, kCall, kWait };
  Kind kind = kSelect;
  std::u16string table;
  std::vector<Column> definitions;
  std::vector<std::u16string> columns;  // none for all
  std::vector<Operand> operands;
  std::vector<Term> where;
  std::u16string cursor;
};

std::vector<Command> parse(std::u16string_view text);

// What a command yields: a count, or rows of a table, of which the result shows some columns.
struct Result {
  std::shared_ptr<Table> table;
  std::vector<size_t> columns;
  std::vector<std::shared_ptr<Row>> rows;
  SQLLEN count = 0;
  bool generated = false;
};

class Database {
 public:
  // The columns of a command's result, as far as they are known without running it.
  std::optional<Result> describe(const Command& command);
  // `current` is the row of WHERE CURRENT OF.
  Result run(const Command& command, const std::vector<Value>& parameters, Row* current);

  std::map<std::u16string, std::shared_ptr<Table>> tables;  // by their names in upper case

 private:
  std::shared_ptr<Table> find(std::u16string_view name);
};

}  // namespace testdriver
