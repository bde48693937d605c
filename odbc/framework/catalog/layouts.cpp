// The column tables.
#include "odbc/framework/catalog/layouts.h"

namespace odbc {
namespace {

using enum CatalogColumn::Source;

// What the application is told about a column. It is independent of the source: COLUMN_SIZE may be
// NULL in the result, yet a NULL from the driver is first kept as 0.
constexpr SQLSMALLINT kRequired = SQL_NO_NULLS, kOptional = SQL_NULLABLE;

// A text is kept as given even where it is required, so a NULL is not turned into an empty text.
// The size counts characters.
constexpr CatalogColumn text(std::u16string_view name, SQLSMALLINT nullable, SQLSMALLINT size = 128,
                             SQLSMALLINT sqlType = SQL_VARCHAR) {
  return {name, sqlType, nullable, size, kAsGiven};
}
// By default a NULL is kept as 0, so later steps need not tell a missing number from a zero. A
// column where 0 has a meaning of its own has to pass kAsGiven.
constexpr CatalogColumn smallint(std::u16string_view name, SQLSMALLINT nullable,
                                 CatalogColumn::Source source = kZeroForNull) {
  return {name, SQL_SMALLINT, nullable, 0, source};
}
constexpr CatalogColumn integer(std::u16string_view name, SQLSMALLINT nullable,
                                CatalogColumn::Source source = kZeroForNull) {
  return {name, SQL_INTEGER, nullable, 0, source};
}

// COLUMN_NAME pushes the grantor, the grantee and the privilege to 5, 6 and 7, one further than in
// the table privileges. The size 3 is enough for YES and NO.
constexpr CatalogColumn kColumnPrivileges[] = {
    text(u"TABLE_CAT", kOptional),  text(u"TABLE_SCHEM", kOptional),
    text(u"TABLE_NAME", kRequired), text(u"COLUMN_NAME", kRequired),
    text(u"GRANTOR", kOptional),    text(u"GRANTEE", kRequired),
    text(u"PRIVILEGE", kRequired),  text(u"IS_GRANTABLE", kOptional, 3),
};

// From DATA_TYPE on, the order has to match column::TypeOffset, which the procedure columns share:
// ORDINAL_POSITION is 5 + 12 = 17 here. A column inserted in one of the two layouts alone would
// shift every offset after it.
constexpr CatalogColumn kColumns[] = {
    text(u"TABLE_CAT", kOptional),
    text(u"TABLE_SCHEM", kOptional),
    text(u"TABLE_NAME", kRequired),
    text(u"COLUMN_NAME", kRequired),
    smallint(u"DATA_TYPE", kRequired),
    text(u"TYPE_NAME", kRequired),
    integer(u"COLUMN_SIZE", kOptional),
    integer(u"BUFFER_LENGTH", kOptional),
    smallint(u"DECIMAL_DIGITS", kOptional),
    smallint(u"NUM_PREC_RADIX", kOptional),
    smallint(u"NULLABLE", kRequired),
    text(u"REMARKS", kOptional, 254),
    text(u"COLUMN_DEF", kOptional, 254),
    smallint(u"SQL_DATA_TYPE", kRequired, kNotRead),
    smallint(u"SQL_DATETIME_SUB", kOptional, kNotRead),
    integer(u"CHAR_OCTET_LENGTH", kOptional, kAsGiven),
    integer(u"ORDINAL_POSITION", kRequired),
    text(u"IS_NULLABLE", kOptional, 254),
};

// The rules keep their NULL, because 0 is SQL_CASCADE and would claim a rule that the driver never
// reported. The table of the foreign key starts at column 5, as column::kForeignCatalog says.
constexpr CatalogColumn kForeignKeys[] = {
    text(u"PKTABLE_CAT", kOptional),
    text(u"PKTABLE_SCHEM", kOptional),
    text(u"PKTABLE_NAME", kRequired),
    text(u"PKCOLUMN_NAME", kRequired),
    text(u"FKTABLE_CAT", kOptional),
    text(u"FKTABLE_SCHEM", kOptional),
    text(u"FKTABLE_NAME", kRequired),
    text(u"FKCOLUMN_NAME", kRequired),
    smallint(u"KEY_SEQ", kRequired),
    smallint(u"UPDATE_RULE", kOptional, kAsGiven),
    smallint(u"DELETE_RULE", kOptional, kAsGiven),
    text(u"FK_NAME", kOptional),
    text(u"PK_NAME", kOptional),
    smallint(u"DEFERRABILITY", kOptional, kAsGiven),
};

// This result begins with the type and not with a table, so the common numbers such as
// column::kObject do not apply; the kInfo numbers do, in this very order.
constexpr CatalogColumn kTypeInfo[] = {
    text(u"TYPE_NAME", kRequired),
    smallint(u"DATA_TYPE", kRequired),
    integer(u"COLUMN_SIZE", kOptional),
    text(u"LITERAL_PREFIX", kOptional),
    text(u"LITERAL_SUFFIX", kOptional),
    text(u"CREATE_PARAMS", kOptional),
    smallint(u"NULLABLE", kRequired),
    smallint(u"CASE_SENSITIVE", kRequired),
    smallint(u"SEARCHABLE", kRequired),
    smallint(u"UNSIGNED_ATTRIBUTE", kOptional),
    smallint(u"FIXED_PREC_SCALE", kRequired),
    smallint(u"AUTO_UNIQUE", kOptional),
    text(u"LOCAL_TYPE_NAME", kOptional),
    smallint(u"MINIMUM_SCALE", kOptional),
    smallint(u"MAXIMUM_SCALE", kOptional),
    smallint(u"SQL_DATA_TYPE", kRequired, kNotRead),
    smallint(u"SQL_DATETIME_SUB", kOptional, kNotRead),
    integer(u"NUM_PREC_RADIX", kOptional),
    smallint(u"INTERVAL_PRECISION", kOptional),
};

constexpr CatalogColumn kPrimaryKeys[] = {
    text(u"TABLE_CAT", kOptional),   text(u"TABLE_SCHEM", kOptional),
    text(u"TABLE_NAME", kRequired),  text(u"COLUMN_NAME", kRequired),
    smallint(u"KEY_SEQ", kRequired), text(u"PK_NAME", kOptional),
};

// The three counts stay NULL whatever the driver delivers.
constexpr CatalogColumn kProcedures[] = {
    text(u"PROCEDURE_CAT", kOptional),
    text(u"PROCEDURE_SCHEM", kOptional),
    text(u"PROCEDURE_NAME", kRequired),
    integer(u"NUM_INPUT_PARAMS", kOptional, kNotRead),
    integer(u"NUM_OUTPUT_PARAMS", kOptional, kNotRead),
    integer(u"NUM_RESULT_SETS", kOptional, kNotRead),
    text(u"REMARKS", kOptional, 254),
    smallint(u"PROCEDURE_TYPE", kOptional),
};

// COLUMN_TYPE comes before DATA_TYPE, so the run of type columns starts at 6 and ORDINAL_POSITION
// is 6 + 12 = 18. Unlike in kColumns, the driver's CHAR_OCTET_LENGTH is not read.
constexpr CatalogColumn kProcedureColumns[] = {
    text(u"PROCEDURE_CAT", kOptional),
    text(u"PROCEDURE_SCHEM", kOptional),
    text(u"PROCEDURE_NAME", kRequired),
    text(u"COLUMN_NAME", kRequired),
    smallint(u"COLUMN_TYPE", kRequired),
    smallint(u"DATA_TYPE", kRequired),
    text(u"TYPE_NAME", kRequired),
    integer(u"COLUMN_SIZE", kOptional),
    integer(u"BUFFER_LENGTH", kOptional),
    smallint(u"DECIMAL_DIGITS", kOptional),
    smallint(u"NUM_PREC_RADIX", kOptional),
    smallint(u"NULLABLE", kRequired),
    text(u"REMARKS", kOptional, 254),
    text(u"COLUMN_DEF", kOptional, 254),
    smallint(u"SQL_DATA_TYPE", kRequired, kNotRead),
    smallint(u"SQL_DATETIME_SUB", kOptional, kNotRead),
    integer(u"CHAR_OCTET_LENGTH", kOptional, kNotRead),
    integer(u"ORDINAL_POSITION", kRequired),
    text(u"IS_NULLABLE", kOptional, 254),
};

// No table is named here, so CatalogRow::hasSameObject, which compares the first three columns,
// has no use for these rows. A NULL scope is kept as 0, which is SQL_SCOPE_CURROW, and a NULL
// PSEUDO_COLUMN as SQL_PC_UNKNOWN.
constexpr CatalogColumn kSpecialColumns[] = {
    smallint(u"SCOPE", kOptional),          text(u"COLUMN_NAME", kRequired),
    smallint(u"DATA_TYPE", kRequired),      text(u"TYPE_NAME", kRequired),
    integer(u"COLUMN_SIZE", kOptional),     integer(u"BUFFER_LENGTH", kOptional),
    smallint(u"DECIMAL_DIGITS", kOptional), smallint(u"PSEUDO_COLUMN", kOptional),
};

// CARDINALITY and PAGES keep their NULL, since 0 would be a real count. The sort order is a single
// character, A or D, and therefore the one SQL_CHAR column.
constexpr CatalogColumn kStatistics[] = {
    text(u"TABLE_CAT", kOptional),
    text(u"TABLE_SCHEM", kOptional),
    text(u"TABLE_NAME", kRequired),
    smallint(u"NON_UNIQUE", kOptional),
    text(u"INDEX_QUALIFIER", kOptional),
    text(u"INDEX_NAME", kOptional),
    smallint(u"TYPE", kRequired),
    smallint(u"ORDINAL_POSITION", kOptional),
    text(u"COLUMN_NAME", kOptional),
    text(u"ASC_OR_DESC", kOptional, 1, SQL_CHAR),
    integer(u"CARDINALITY", kOptional, kAsGiven),
    integer(u"PAGES", kOptional, kAsGiven),
    text(u"FILTER_CONDITION", kOptional),
};

// Without a column name the privilege is column 6, as column::kTablePrivilege says.
constexpr CatalogColumn kTablePrivileges[] = {
    text(u"TABLE_CAT", kOptional),       text(u"TABLE_SCHEM", kOptional),
    text(u"TABLE_NAME", kRequired),      text(u"GRANTOR", kOptional),
    text(u"GRANTEE", kRequired),         text(u"PRIVILEGE", kRequired),
    text(u"IS_GRANTABLE", kOptional, 3),
};

// Even the table's name is optional, because the lists of catalogs, schemas and table types leave
// it NULL. The fourth column is the table's type, not a column's name.
constexpr CatalogColumn kTables[] = {
    text(u"TABLE_CAT", kOptional),    text(u"TABLE_SCHEM", kOptional),
    text(u"TABLE_NAME", kOptional),   text(u"TABLE_TYPE", kOptional),
    text(u"REMARKS", kOptional, 254),
};

// In the order of CatalogKind.
constexpr std::span<const CatalogColumn> kLayouts[] = {
    kTypeInfo,   kColumnPrivileges, kColumns,    kForeignKeys,     kPrimaryKeys, kProcedureColumns,
    kProcedures, kSpecialColumns,   kStatistics, kTablePrivileges, kTables};

}  // namespace

// The enumerator is the index: kTables is 10 and picks the eleventh entry. A new kind therefore
// needs its layout at the same place in kLayouts. CatalogRow takes its number of values from here,
// and the span stays valid for the whole run because the tables are constants.
std::span<const CatalogColumn> catalogColumns(CatalogKind kind) {
  return kLayouts[static_cast<int>(kind)];
}

}  // namespace odbc
