// The row rules, one function for each catalog function that has any.
#include "odbc/framework/catalog/row_rules.h"

#include <algorithm>
#include <map>

#include "odbc/framework/connection/connection.h"
#include "odbc/framework/conversion/type_rules.h"

namespace odbc {
namespace {

using namespace column;

// Turns the rows that a driver delivered into the result that the application sees, and builds
// such rows from other sources. completeCatalogRows passes the caller's rows to RowRules, which
// picks a method by the request's kind and edits them in place: it filters by the search patterns,
// expands privileges and computes the type columns. The functions after it make rows from the type
// table, from table type marks and from a described column, or join indexes with columns to find a
// row identifier.
constexpr std::monostate kNull;

// Turns a marker into NULL: unless(0, 0) is NULL, while unless(0, 5) is 5.
CatalogValue unless(int32_t nullValue, int32_t value) {
  return value == nullValue ? CatalogValue() : value;
}

CatalogValue valueOf(const std::optional<std::u16string>& text) {
  return text ? CatalogValue(*text) : kNull;
}

// SQL_DATA_TYPE and the column after it, SQL_DATETIME_SUB.
void setVerboseType(CatalogRow& row, int column, SQLSMALLINT type) {
  // For SQL_TYPE_TIMESTAMP, 93 - 91 + 1 gives subcode 3, and the verbose type is SQL_DATETIME. A
  // code of 0 stands for a type that is neither a datetime nor an interval: it keeps its own
  // number, and the subcode is NULL.
  const int code =
      isDateTimeType(type) ? type - SQL_TYPE_DATE + SQL_CODE_DATE : baseIntervalCode(type);
  row[column] = code == 0 ? type : isDateTimeType(type) ? SQL_DATETIME : SQL_INTERVAL;
  row[column + 1] = unless(0, code);
}

// Lives for a single call of completeCatalogRows. Apart from the flag it holds references to the
// caller's objects, so it must not outlive them.
class RowRules {
 public:
  RowRules(const BaseConnection& connection, const SearchRules& rules,
           const CatalogRequest& request, bool filter, CatalogRows& rows)
      : connection_(connection), rules_(rules), request_(request), filter_(filter), rows_(rows) {}

  void apply() {
    switch (request_.kind) {
      case CatalogKind::kTypeInfo: return typeInfo();
      case CatalogKind::kColumnPrivileges: return columnPrivileges();
      case CatalogKind::kColumns: return columns();
      case CatalogKind::kForeignKeys: return foreignKeys();
      // Primary keys pass through unchanged, without the pattern filter.
      case CatalogKind::kPrimaryKeys: return;
      case CatalogKind::kProcedureColumns: return procedureColumns();
      case CatalogKind::kProcedures: return keepMatches(NameLevel::kProcedure);
      case CatalogKind::kSpecialColumns: return specialColumns();
      case CatalogKind::kStatistics: return statistics();
      case CatalogKind::kTablePrivileges: return tablePrivileges();
      case CatalogKind::kTables: return tables();
    }
  }

 private:
  void typeInfo() {
    // Compares the types as they were stored, so it has to come before the loop, which may replace
    // them with their ODBC 2 numbers.
    std::erase_if(rows_, [this](const CatalogRow& row) {
      return request_.sqlType != SQL_ALL_TYPES && row.number(kInfoType) != request_.sqlType;
    });
    for (CatalogRow& row : rows_) {
      // The stored type is kept in a variable because the row's own is overwritten next, and the
      // tests below need the ODBC 3 number.
      const SQLSMALLINT type = row.number(kInfoType);
      row[kInfoType] = typeForApplication(type);
      row[kInfoSize] = unless(0, row.number(kInfoSize));
      if (!isIntegerType(type) && !isDecimalType(type) && !isApproximateType(type)) {
        row[kInfoUnsigned] = row[kInfoAutoUnique] = kNull;
      }
      for (const int scale : {kInfoMinimumScale, kInfoMaximumScale}) {
        row[scale] = scaleOfType(type, row.number(scale), row.number(kInfoMaximumScale));
      }
      setVerboseType(row, kInfoVerboseType, type);
      // rowsOfTypeTable stores the result of baseNumPrecRadix as it is, so the marker for "no
      // radix" becomes NULL only here.
      row[kInfoRadix] = unless(kNotApplicable, row.number(kInfoRadix));
      if (!isIntervalType(type)) row[kInfoIntervalPrecision] = kNull;
    }
  }

  // With typeTableScales the stored scales count, and INT16_MIN marks NULL. Otherwise the type
  // decides: 0 for GUIDs, bits and integers, the stored value for types that have a scale, NULL
  // for the rest. A SQL_TYPE_TIME has a scale only if its maximum isn't 0: stored scales of 0 and
  // 6 both stay, while 0 and 0 both become NULL.
  CatalogValue scaleOfType(SQLSMALLINT type, int stored, int maximum) const {
    if (connection_.typeTableScales) return unless(INT16_MIN, stored);
    if (type == SQL_GUID || type == SQL_BIT || isIntegerType(type)) return 0;
    const bool hasScale = isDecimalType(type) || isIntervalType(type) ||
                          type == SQL_TYPE_TIMESTAMP || (type == SQL_TYPE_TIME && maximum != 0);
    return hasScale ? stored : CatalogValue();
  }

  void columnPrivileges() {
    keepMatches(NameLevel::kTable);
    for (CatalogRow& row : rows_) {
      // A grantee with the schema's name is taken for its owner, whose privileges come from the
      // system. The test for NULL keeps a row without schema and grantee from counting as such a
      // match.
      if (!row.isNull(kSchema) && row[kSchema] == row[kColumnGrantee])
        row[kColumnGrantor] = u"_SYSTEM";
    }
    expandAll(kColumnPrivilege, {u"SELECT", u"INSERT", u"UPDATE", u"REFERENCES"});
  }

  void tablePrivileges() {
    keepMatches(NameLevel::kTable);
    expandAll(kTablePrivilege, {u"SELECT", u"INSERT", u"UPDATE", u"REFERENCES", u"DELETE"});
  }

  // A row whose privilege is "ALL" becomes one row for each.
  void expandAll(int column, std::initializer_list<const char16_t*> privileges) {
    // The exchange empties rows_ and keeps the old rows in a temporary that lasts for the whole
    // loop, so adding to rows_ doesn't disturb the iteration. Order is kept, and the copies of an
    // expanded row stand together.
    for (CatalogRow& row : std::exchange(rows_, {})) {
      if (row.textOrEmpty(column) != u"ALL") {
        rows_.push_back(std::move(row));
        continue;
      }
      for (const char16_t* privilege : privileges) rows_.emplace_back(row)[column] = privilege;
    }
  }

  // Within each table, rows without a position are numbered as they came, and all are sorted by it.
  // That is done before filtering, so a column's position doesn't depend on the pattern.
  void columns() {
    // first and end enclose the rows of one table. These have to be adjacent, since a table that
    // turns up again later is numbered afresh from 1.
    for (auto first = rows_.begin(), end = first; first != rows_.end(); first = end) {
      for (; end != rows_.end() && end->hasSameObject(*first); ++end) {
        // The third row of its table gets 2 + 1 = 3, whatever positions the rows before it carry.
        if (end->number(kColumnsOrdinal) == 0) (*end)[kColumnsOrdinal] = int32_t(end - first + 1);
      }
      // Stable, so rows with equal positions stay in the order in which the driver delivered them.
      std::stable_sort(first, end, [](const CatalogRow& a, const CatalogRow& b) {
        return a.number(kColumnsOrdinal) < b.number(kColumnsOrdinal);
      });
    }
    keepMatches(NameLevel::kTable);
    for (CatalogRow& row : rows_) completeType(row, kColumnsDataType);
  }

  void procedureColumns() {
    keepMatches(NameLevel::kProcedure);
    int position = 0;
    for (size_t i = 0; i < rows_.size(); ++i) {
      CatalogRow& row = rows_[i];
      if (i > 0 && !row.hasSameObject(rows_[i - 1])) position = 0;
      if (row.number(kProcedureColumnsType) == SQL_RETURN_VALUE) {
        // A return value has position 0 and isn't counted, so the first parameter after it is
        // still number 1.
        row[kProcedureColumnsOrdinal] = 0;
      } else if (++position; row.number(kProcedureColumnsOrdinal) == 0) {
        row[kProcedureColumnsOrdinal] = position;
      }
      completeType(row, kProcedureColumnsDataType);
    }
  }

  // Programs look up a column's type in the type table. LibreOffice takes one that isn't there for
  // the next, and would copy a price as an INTEGER. `first` is the number of the column DATA_TYPE.
  SQLSMALLINT listedTypeOf(CatalogRow& row, int first) const {
    const SQLSMALLINT type = baseDescribedType(row.number(first + kDataType));
    if (type != SQL_DECIMAL || !connection_.typeTableLacksDecimal) return type;
    // Changes the row's type name along with the type, so that the two agree. Storing the returned
    // number is left to the caller.
    row[first + kTypeName] = u"NUMERIC";
    return SQL_NUMERIC;
  }

  // Computes the type columns from what the driver filled in. `given` reads the row as it is at
  // that moment, so each value must be fetched before its column is overwritten; size and digits
  // are needed several times and are therefore read up front. The calculations use `type`, not the
  // number written for the application.
  void completeType(CatalogRow& row, int first) const {
    const auto given = [&](TypeOffset offset) { return row.number(first + offset); };
    const SQLSMALLINT type = listedTypeOf(row, first), digits = given(kDecimalDigits);
    const int32_t size = given(kColumnSize);
    const bool binary = connection_.settings.reportBinaryPrecision;
    row[first + kDataType] = typeForApplication(type);
    row[first + kColumnSize] = int32_t(baseColumnSize(type, size, BigintSize::kGiven, binary));
    row[first + kBufferLength] = int32_t(baseOctetLength(type, size, digits, given(kBufferLength)));
    row[first + kDecimalDigits] = unless(kNotApplicable, baseDecimalDigits(type, digits));
    row[first + kRadix] = unless(kNotApplicable, baseNumPrecRadix(type, given(kRadix), binary));
    setVerboseType(row, first + kVerboseType, type);
    // A length from the driver stands; only a NULL is replaced, by the column size as it was
    // delivered.
    if (row.isNull(first + kCharOctetLength) && isLengthFieldType(type)) {
      row[first + kCharOctetLength] = size;
    }
    if (row.isNull(first + kIsNullable)) {
      const int nullable = given(kNullable);
      // Unknown nullability gives an empty string, not NULL.
      row[first + kIsNullable] = nullable == SQL_NO_NULLS   ? u"NO"
                                 : nullable == SQL_NULLABLE ? u"YES"
                                                            : u"";
    }
  }

  void foreignKeys() {
    for (CatalogRow& row : rows_) {
      // Both codes are treated as the same rule, and the application's ODBC version decides which
      // one it sees. Other delete rules stay.
      if (row.number(kDeleteRule) == SQL_RESTRICT || row.number(kDeleteRule) == SQL_NO_ACTION) {
        row[kDeleteRule] = connection_.odbc2() ? SQL_RESTRICT : SQL_NO_ACTION;
      }
    }
  }

  void specialColumns() {
    for (CatalogRow& row : rows_) {
      // The columns from DATA_TYPE to TYPE_NAME stand in the same order here as in the result of
      // SQLColumns, so listedTypeOf works with this base as well.
      row[kSpecialDataType] = typeForApplication(listedTypeOf(row, kSpecialDataType));
    }
  }

  void statistics() {
    // The row of table statistics describes no index and therefore survives a request for unique
    // ones.
    std::erase_if(rows_, [this](const CatalogRow& row) {
      return request_.unique == SQL_INDEX_UNIQUE && row.number(kNonUnique) == SQL_TRUE &&
             row.number(kIndexType) != SQL_TABLE_STAT;
    });
    for (CatalogRow& row : rows_) {
      for (const int count : {kCardinality, kPages}) {
        // -1 is the driver's way of saying that it doesn't know the count.
        if (row.number(count) == -1) row[count] = kNull;
      }
      if (row.number(kIndexType) != SQL_TABLE_STAT) continue;
      for (const int ofIndex : {kNonUnique, kIndexQualifier, kIndexName, kIndexPosition,
                                kIndexColumn, kSortOrder, kFilterCondition}) {
        row[ofIndex] = kNull;
      }
    }
  }

  // An enumeration shows its one column only.
  void tables() {
    const TablesMode mode = request_.tablesMode;
    if (mode == TablesMode::kTables) return;
    // The unary plus makes each constant a plain int, which gives the branches a common type.
    const int shown = mode == TablesMode::kTableTypes ? +kTableType
                      : mode == TablesMode::kSchemas  ? +kSchema
                                                      : +kCatalog;
    for (CatalogRow& row : rows_) {
      // The value has to be taken out first, because the next statement replaces the whole row
      // before putting it back.
      CatalogValue value = std::move(row[shown]);
      (row = CatalogRow(CatalogKind::kTables))[shown] = std::move(value);
    }
  }

  // Applies the patterns that the function has.
  void keepMatches(NameLevel objectLevel) {
    if (!filter_) return;
    // A name without a pattern matches everything, NULL included, so a level for which the request
    // sets none drops no rows.
    std::erase_if(rows_, [&](const CatalogRow& row) {
      return !rules_.matches(row.text(kSchema), request_.schema, NameLevel::kSchema) ||
             !rules_.matches(row.text(kObject), request_.object, objectLevel) ||
             !rules_.matches(row.text(kColumn), request_.column, NameLevel::kColumn);
    });
  }

  int32_t typeForApplication(int32_t type) const {
    // ODBC 2 has its own numbers for datetime types: SQL_TYPE_TIMESTAMP becomes 93 - 91 + 9 = 11,
    // SQL_TIMESTAMP.
    return connection_.odbc2() && isDateTimeType(type) ? type - SQL_TYPE_DATE + SQL_DATE : type;
  }

  const BaseConnection& connection_;
  const SearchRules& rules_;
  const CatalogRequest& request_;
  const bool filter_;
  CatalogRows& rows_;
};

}  // namespace

void completeCatalogRows(const BaseConnection& connection, const SearchRules& rules,
                         const CatalogRequest& request, bool filter, CatalogRows& rows) {
  RowRules(connection, rules, request, filter, rows).apply();
}

// Copies the fitting entries of the connection's type table. The rows still hold markers, such as
// a size of 0, which typeInfo() turns into NULL.
CatalogRows rowsOfTypeTable(BaseConnection& connection, SQLSMALLINT sqlType) {
  const bool binary = connection.settings.reportBinaryPrecision;
  const auto messageText = [&connection](MessageId id) {
    return id ? CatalogValue(connection.messageText(id)) : kNull;
  };
  CatalogRows rows;
  for (const auto& info : connection.typeTable) {
    const SQLSMALLINT type = info->sqlType;
    if (sqlType != SQL_ALL_TYPES && type != sqlType) continue;
    CatalogRow& row = rows.emplace_back(CatalogKind::kTypeInfo);
    row[kInfoName] = info->typeName;
    row[kInfoType] = type;
    // Computed with the same flag as the radix below, so that size and radix speak of the same
    // digits.
    row[kInfoSize] = binary && isApproximateType(type)
                         ? int32_t(baseColumnSize(type, 0, BigintSize::kGiven, binary))
                         : info->columnSize;
    const auto& prefix = info->literalPrefix;
    // With this workaround the datetime escapes are announced as bare braces. Prefix and suffix
    // change together; other literals keep theirs.
    const bool bareBraces = connection.uses(Workaround2::kBraceLiterals) &&
                            (prefix == u"{ts '" || prefix == u"{t '" || prefix == u"{d '");
    row[kInfoPrefix] = bareBraces ? u"{" : valueOf(prefix);
    row[kInfoSuffix] = bareBraces ? u"}" : valueOf(info->literalSuffix);
    row[kInfoCreateParams] = messageText(info->createParamsMessage);
    row[kInfoNullable] = info->nullable;
    row[kInfoCaseSensitive] = int32_t{info->caseSensitive};
    row[kInfoSearchable] = info->searchable;
    row[kInfoUnsigned] = int32_t{info->isUnsigned};
    row[kInfoFixedScale] = int32_t{info->fixedPrecisionScale};
    row[kInfoAutoUnique] = int32_t{info->autoUnique};
    row[kInfoLocalName] = messageText(info->localNameMessage);
    row[kInfoMinimumScale] = info->minimumScale;
    row[kInfoMaximumScale] = info->maximumScale;
    row[kInfoRadix] = baseNumPrecRadix(type, kNotApplicable, binary);
    row[kInfoIntervalPrecision] = info->intervalPrecision;
  }
  return rows;
}

// The names stand in the order of the bits of TableTypeMark.
CatalogRows rowsOfTableTypes(unsigned marks) {
  CatalogRows rows;
  for (const char16_t* type : {u"TABLE", u"SYSTEM TABLE", u"SYNONYM", u"VIEW", u"ALIAS",
                               u"GLOBAL TEMPORARY", u"LOCAL TEMPORARY"}) {
    // The lowest bit belongs to the name at hand, and the shift brings up the next: marks of 9,
    // bits 0 and 3, give TABLE and VIEW.
    if (marks & 1) rows.emplace_back(CatalogKind::kTables)[kTableType] = type;
    marks >>= 1;
  }
  return rows;
}

CatalogRow rowOfDescribedColumn(const CatalogRow& table, const BaseIRDRecord& record, int ordinal) {
  CatalogRow row(CatalogKind::kColumns);
  for (const int name : {kCatalog, kSchema, kObject}) row[name] = table[name];
  row[kColumn] = record.effectiveName();
  const int first = kColumnsDataType;
  row[first + kDataType] = record.type;
  row[first + kTypeName] = record.typeInfo ? record.typeInfo->typeName : u"";
  // Clamped before the conversion, since a size of 4294967295 would otherwise turn into -1.
  row[first + kColumnSize] = int32_t(std::min<SQLULEN>(record.size(), INT32_MAX));
  row[first + kDecimalDigits] = record.scale;
  row[first + kNullable] = record.nullable;
  row[first + kOrdinal] = ordinal;
  return row;
}

CatalogRows chooseRowIdentifier(const CatalogRows& indexes, const CatalogRows& columns,
                                bool allowNullable) {
  // The answer is the first index all of whose columns are usable. Indexes and columns are known by
  // schema, table and name, since the rows may be of several tables: one name may stand in several
  // schemas, and a pattern may have let others in.
  using Key = std::array<std::u16string_view, 3>;
  const auto keyOf = [](const CatalogRow& row, int name) {
    return Key{row.textOrEmpty(kSchema), row.textOrEmpty(kObject), row.textOrEmpty(name)};
  };
  const int first = kColumnsDataType;
  // If a column is listed twice, emplace keeps the first row. The pointers lead into `columns`,
  // which must stay unchanged meanwhile.
  std::map<Key, const CatalogRow*> usable;
  for (const CatalogRow& row : columns) {
    if (!row.isNull(kColumn) && (allowNullable || row.number(first + kNullable) == SQL_NO_NULLS)) {
      usable.emplace(keyOf(row, kColumn), &row);
    }
  }
  for (const CatalogRow& candidate : indexes) {
    // A row without an index name, such as one of table statistics, belongs to no index.
    if (candidate.isNull(kIndexName)) continue;
    CatalogRows rows;
    // The test also builds the answer, adding a row for each part of the candidate's index that it
    // finds. For an index on a and b where b is not usable, the row for a is already there when b
    // fails; `rows` is then dropped with this candidate and the next one starts empty.
    const bool isWhole = std::all_of(indexes.begin(), indexes.end(), [&](const CatalogRow& part) {
      if (part.isNull(kIndexName) || keyOf(part, kIndexName) != keyOf(candidate, kIndexName))
        return true;
      const auto found = usable.find(keyOf(part, kIndexColumn));
      if (found == usable.end()) return false;
      CatalogRow& row = rows.emplace_back(CatalogKind::kSpecialColumns);
      row[kSpecialScope] = SQL_SCOPE_SESSION;
      row[kSpecialColumn] = part[kIndexColumn];
      // Both layouts have these columns in the same order, so one offset serves for source and
      // target.
      for (int offset = kDataType; offset <= kDecimalDigits; ++offset) {
        row[kSpecialDataType + offset] = (*found->second)[first + offset];
      }
      row[kSpecialPseudo] = SQL_PC_NOT_PSEUDO;
      return true;
    });
    if (isWhole) return rows;
  }
  return {};
}

}  // namespace odbc
