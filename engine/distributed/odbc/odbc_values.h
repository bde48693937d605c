// The engine's types and values in ODBC's terms, and back.
#pragma once

#include <optional>
#include <span>

#include "engine/distributed/odbc/driver_manager.h"
#include "engine/distributed/providers.h"

namespace engine {

// A column as a driver describes it, in the engine's types. A text of any length becomes a VARCHAR,
// since the engine compares no long ones and `text` is what most tables are made of.
CatalogColumn engineColumn(const Dialect& dialect, int sqlType, const std::u16string& typeName,
                           int64_t size, int scale);

// A column of a statement's result in the driver's own terms.
struct DescribedColumn {
  std::u16string name, typeName;
  SQLSMALLINT type, scale;
  SQLULEN size;
};
int resultColumnCount(const OdbcHandle& statement);
std::vector<DescribedColumn> describedColumns(const OdbcHandle& statement);
// The same in the engine's types.
std::vector<CatalogColumn> engineColumns(const Dialect& dialect, const OdbcHandle& statement);

// The C type in which values of `type` are exchanged, and its size; 0 where that varies.
struct CType {
  SQLSMALLINT code;
  size_t bytes;
};
CType cTypeOf(XoType type);

// A fetched value of `cTypeOf(type)`, decimals aside. It may point to `data`, which is terminated
// if it is a text. A date that the database has may be none.
Value fetchedValue(XoType type, const char* data, size_t bytes, Arena& arena);

// The number or the time that the whole text is; nothing if `type` can't hold it.
std::optional<Value> valueOfText(XoType type, std::string_view text, Arena& arena);

// Parameters, bound to a statement for as long as this and the values' data live.
class BoundParameters {
 public:
  BoundParameters(const OdbcHandle& statement, std::span<const Value> values,
                  const Dialect& dialect);

 private:
  struct Buffer {
    union {
      int64_t integer;
      double real;
      SQL_DATE_STRUCT date;
      SQL_TIME_STRUCT time;
      SQL_TIMESTAMP_STRUCT timestamp;
    };
    SQLLEN indicator;
    std::string text;
  };
  std::vector<Buffer> buffers_;
};

// The whole value of a column in the current row, by SQLGetData. False for NULL.
bool readWhole(const OdbcHandle& statement, int column, CType cType, std::string& bytes);

}  // namespace engine
