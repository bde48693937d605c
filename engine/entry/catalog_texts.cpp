/*
 * Turns the arguments of catalog requests into SELECT texts over the LF_ tables, and runs none of
 * them. A request's function hands its items and FROM to a CatalogQuery, chains the conditions and
 * ends with orderedBy, which gives the text as UTF-16. A search argument that is absent adds no
 * condition, which is not the same as one that is given but empty. Names and patterns pass through
 * literal() on their way into the text.
 */
#include "engine/entry/catalog_texts.h"

#include <utility>

#include "engine/base/format.h"
#include "engine/base/trace.h"
#include "engine/tree/nodes.h"
#include "platform/text.h"

namespace engine {
namespace {

// Doubles each quote, so that it's becomes 'it''s'. Going byte by byte is right in UTF-8, where
// the byte of a quote never occurs inside a longer character.
std::string literal(std::u16string_view text) {
  std::string quoted = "'";
  for (const char byte : platform::toUtf8(text)) quoted.append(byte == '\'' ? 2 : 1, byte);
  return quoted + "'";
}

// The text given must end with its FROM clause, since conditions are appended to it. The methods
// that add them change the object and return it, so a chain works on one text.
class CatalogQuery {
 public:
  explicit CatalogQuery(std::string selectAndFrom) : text_(std::move(selectAndFrom)) {}

  CatalogQuery& where(std::string_view condition) {
    // The first condition is joined by WHERE, later ones by AND: `a = 1` and then `b = 2` give `
    // WHERE a = 1 AND b = 2`. No parentheses are added, so a condition with an OR must bring its
    // own.
    text_.append(std::exchange(joiner_, " AND ")).append(condition);
    return *this;
  }
  CatalogQuery& like(std::string_view column, Search pattern) {
    return pattern ? where(formatted("%s LIKE N%s ", column, literal(*pattern))) : *this;
  }
  // Unlike in like(), a % or _ in the name stands for itself.
  CatalogQuery& equal(std::string_view column, Search name) {
    return name ? where(formatted("%s = N%s", column, literal(*name))) : *this;
  }
  // The columns are PREFIX_NAME, PREFIX_OWNER and PREFIX_QUALIFIER.
  CatalogQuery& naming(const std::string& prefix, const ObjectSearch& table) {
    return equal(prefix + "_NAME", table.name)
        .equal(prefix + "_OWNER", table.owner)
        .equal(prefix + "_QUALIFIER", table.qualifier);
  }

  // Keeps the rows whose COLUMN_NAME matches, but only after all of them have been numbered.
  CatalogQuery& columnsLike(Search pattern) {
    if (!pattern || *pattern == u"%") return *this;
    *this =
        CatalogQuery(formatted("SELECT /*LF_SubQueryTransform=0*/ * FROM (%s) NUMBERED", text_));
    // The new object starts again with WHERE, which now belongs to the outer query. That query
    // sees only the names the inner one gives its items, so conditions on columns such as
    // TABLE_OWNER have to come before this call. The third column of a table keeps position 3 even
    // if it alone matches.
    return like("COLUMN_NAME", pattern);
  }

  std::u16string orderedBy(std::string_view columns = {}) const {
    return platform::toUtf16(columns.empty() ? text_ : formatted("%s ORDER BY %s", text_, columns));
  }

 private:
  std::string text_;
  const char* joiner_ = " WHERE ";
};

// LF_ORDINAL_POSITION counts until its argument changes, so that has to be the object's whole name.
std::string ordinalPosition(std::string_view prefix) {
  // The separators keep apart what would otherwise run together, such as `a` with `bc` and `ab`
  // with `c`. IFNULL is needed because one NULL part would make the whole concatenation NULL.
  return formatted(R"(LF_ORDINAL_POSITION(IFNULL(%s_QUALIFIER, N'') + N'"."' + )"
                   R"(IFNULL(%s_OWNER, N'') + N'"."' + %s_NAME) AS "ORDINAL_POSITION")",
                   prefix, prefix, prefix);
}

void traceBuilder(const char* name) { TRACE(TM_CALL, "%s() called", name); }

// An absent argument is neither empty nor all, so it can't select an enumeration.
bool isEmpty(Search text) { return text && text->empty(); }
bool isAll(Search text) { return text == u"%"; }

// The list of all values of one column of LF_TABLES, with NULL in the others. The text must stay as
// it is: catalog_queries.cpp knows it, and asks a dynamic schema for just that list.
std::u16string enumeration(const char* request, std::string_view wanted) {
  TRACE(TM_CALL, "sqldrv_schema_tables() %s called", request);
  std::string items;
  for (const char* column :
       {"TABLE_QUALIFIER", "TABLE_OWNER", "TABLE_NAME", "TABLE_TYPE", "REMARKS"}) {
    items +=
        formatted("%s%s%s", items.empty() ? "" : ", ", column == wanted ? "" : "NULL AS ", column);
  }
  // The doubled % comes out of formatted() as a single one. LIKE '%' then drops the rows in which
  // the wanted value is NULL.
  return CatalogQuery(formatted("SELECT DISTINCT %s FROM LF_TABLES", items))
      .where(formatted("%s LIKE '%%'", wanted))
      .orderedBy(wanted);
}

// `types` is a list such as: 'TABLE', VIEW
std::string typeCondition(std::u16string_view types) {
  // The list must not be empty, as the opening parenthesis comes with the first entry;
  // schemaTables tests for that.
  std::string condition;
  while (!types.empty()) {
    const std::u16string_view entry = types.substr(0, types.find(u','));
    // The last entry has no comma after it, hence the minimum. Of `'TABLE', VIEW` 8 characters go
    // first and then the 5 that are left, which gives (TABLE_TYPE LIKE 'TABLE' OR TABLE_TYPE LIKE
    // 'VIEW').
    types.remove_prefix(std::min(entry.size() + 1, types.size()));
    condition += formatted("%sTABLE_TYPE LIKE %s", condition.empty() ? "(" : " OR ",
                           literal(platform::trim(entry, u" '")));
  }
  return condition + ")";
}

// What a table's column and a procedure's have in common.
constexpr char kColumnItems[] =
    R"(DATA_TYPE, TYPE_NAME, LF_PRECISION AS "COLUMN_SIZE", LF_LENGTH AS "BUFFER_LENGTH", )"
    R"(LF_SCALE AS "DECIMAL_DIGITS", LF_RADIX AS "NUM_PREC_RADIX", LF_NULLABLE AS "NULLABLE", )"
    R"(REMARKS, LF_COLUMN_DEF() AS "COLUMN_DEF", DATA_TYPE AS "SQL_DATA_TYPE", )"
    R"(LF_SQL_DATETIME_SUB() AS "SQL_DATETIME")";
constexpr char kIsNullable[] = R"(LF_IS_NULLABLE(LF_NULLABLE) AS "IS_NULLABLE")";
constexpr char kTableItems[] =
    R"(TABLE_QUALIFIER AS "TABLE_CAT", TABLE_OWNER AS "TABLE_SCHEM", TABLE_NAME)";
constexpr char kProcedureItems[] =
    R"(LF_QUALIFIER AS "PROCEDURE_CAT", LF_OWNER AS "PROCEDURE_SCHEM", LF_NAME AS "PROCEDURE_NAME")";

}  // namespace

std::u16string schemaTypes(int dataType) {
  traceBuilder("sqldrv_schema_types");
  TRACE(TM_DETAIL, "Type:<%d> ", dataType);
  CatalogQuery query(
      R"(SELECT TYPE_NAME, DATA_TYPE, LF_PRECISION AS "COLUMN_SIZE", LITERAL_PREFIX, )"
      R"(LITERAL_SUFFIX, CREATE_PARAMS, LF_NULLABLE AS "NULLABLE", CASE_SENSITIVE, )"
      R"(LF_SEARCHABLE AS "SEARCHABLE", UNSIGNED_ATTRIB AS "UNSIGNED_ATTRIBUTE", )"
      R"(LF_MONEY AS "FIXED_PREC_SCALE", AUTO_INCREMENT AS "AUTO_UNIQUE_VALUE", LOCAL_TYPE_NAME, )"
      R"(MINIMUM_SCALE, MAXIMUM_SCALE, DATA_TYPE AS "SQL_DATA_TYPE", )"
      R"(LF_SQL_DATETIME_SUB() AS "SQL_DATETIME_SUB", )"
      R"(LF_NUM_PREC_RADIX(DATA_TYPE) AS "NUM_PREC_RADIX", )"
      R"(LF_INTERVAL_PRECISION() AS "INTERVAL_PRECISION" FROM LF_TYPES)");
  if (dataType != 0) query.where(formatted("DATA_TYPE = %d", dataType));
  return query.orderedBy("DATA_TYPE");
}

std::u16string schemaTables(const ObjectSearch& table, Search types, bool keepsViews) {
  traceBuilder("sqldrv_schema_tables");
  // An enumeration needs a name that is given but empty. A qualifier of % with an empty owner
  // lists the qualifiers; if the owner is absent instead, the request falls through to the
  // ordinary query below.
  if (isEmpty(table.name)) {
    if (isAll(table.qualifier) && isEmpty(table.owner))
      return enumeration("ALL_CATALOGS", "TABLE_QUALIFIER");
    if (isAll(table.owner) && isEmpty(table.qualifier))
      return enumeration("ALL_SCHEMAS", "TABLE_OWNER");
    if (isAll(types) && isEmpty(table.qualifier) && isEmpty(table.owner)) {
      std::u16string text = enumeration("ALL_TABLE_TYPES", "TABLE_TYPE");
      // Programs offer to make a view only where its type is listed, be there one yet or not.
      for (const char* type : {"TABLE", "VIEW"})
        if (keepsViews)
          text.insert(0, platform::toUtf16(formatted(
                             "SELECT NULL AS TABLE_QUALIFIER, NULL AS TABLE_OWNER, NULL AS "
                             "TABLE_NAME, N'%s' AS TABLE_TYPE, NULL AS REMARKS UNION ",
                             type)));
      // With keepsViews, each SELECT was put in front: VIEW comes first, then TABLE, then the
      // enumeration, whose ORDER BY now sorts the whole union. UNION keeps one of several equal
      // rows.
      return text;
    }
  }
  CatalogQuery query(formatted("SELECT %s, TABLE_TYPE, REMARKS FROM LF_TABLES", kTableItems));
  query.like("TABLE_NAME", table.name)
      .like("TABLE_OWNER", table.owner)
      .like("TABLE_QUALIFIER", table.qualifier);
  if (types && !types->empty()) query.where(typeCondition(*types));
  return query.orderedBy("TABLE_TYPE, TABLE_CAT, TABLE_SCHEM, TABLE_NAME");
}

std::u16string schemaColumns(const ObjectSearch& table, Search column) {
  traceBuilder("sqldrv_schema_columns");
  const bool named = table.name && !table.name->empty();
  // NULL != 2 is not true, so columns without a PSEUDO_COLUMN need the IS NULL test to be listed.
  return CatalogQuery(
             formatted(R"(SELECT %s, COLUMN_NAME, %s, )"
                       R"(LF_OCTET_LENGTH(DATA_TYPE, LF_LENGTH) AS "CHAR_OCTET_LENGTH", %s, %s )"
                       R"(FROM LF_COLUMNS)",
                       kTableItems, kColumnItems, ordinalPosition("TABLE"), kIsNullable))
      // 2 is SQL_PC_PSEUDO: such columns are listed only as special columns.
      .where("(PSEUDO_COLUMN IS NULL OR PSEUDO_COLUMN != 2)")
      .like("TABLE_NAME", table.name)
      .like("TABLE_OWNER", table.owner)
      .equal("TABLE_QUALIFIER", table.qualifier)
      .columnsLike(column)
      .orderedBy(named ? "" : "TABLE_CAT, TABLE_SCHEM, TABLE_NAME, ORDINAL_POSITION");
}

std::u16string schemaStatistics(const ObjectSearch& table, bool onlyUnique) {
  traceBuilder("sqldrv_schema_statistics");
  CatalogQuery query(formatted(
      R"(SELECT %s, NON_UNIQUE, INDEX_QUALIFIER, INDEX_NAME, LF_TYPE AS "TYPE", )"
      R"(SEQ_IN_INDEX AS "ORDINAL_POSITION", COLUMN_NAME, LF_COLLATION AS "ASC_OR_DESC", )"
      R"(LF_CARDINALITY AS "CARDINALITY", LF_PAGES AS "PAGES", )"
      R"(FILTER_CONDITIONS AS "FILTER_CONDITION" FROM LF_STATISTICS)",
      kTableItems));
  query.naming("TABLE", table);
  // Type 0 is the row about the table itself, which is always listed.
  if (onlyUnique) query.where("(NON_UNIQUE = 0 OR LF_TYPE = 0)");
  return query.orderedBy();
}

std::u16string schemaSpecialColumns(int identifierType, const ObjectSearch& table, int scope,
                                    int nullable) {
  traceBuilder("sqldrv_schema_specialcolumns");
  CatalogQuery query(
      R"(SELECT LF_SCOPE AS "SCOPE", COLUMN_NAME, DATA_TYPE, TYPE_NAME, )"
      R"(LF_PRECISION AS "PRECISION", LF_LENGTH AS "LENGTH", LF_SCALE AS "SCALE", PSEUDO_COLUMN )"
      R"(FROM LF_COLUMNS)");
  query.naming("TABLE", table);
  if (identifierType == kBestRowIdentifier || identifierType == kRowVersion) {
    // A column of type 3 counts as both.
    query.where(formatted("(LF_COLUMNTYPE = %d OR LF_COLUMNTYPE = 3)", identifierType));
  }
  // A scope of 1 keeps the rows with 1, 2 or NULL and drops those with 0.
  query.where(formatted("(LF_SCOPE is null OR LF_SCOPE >= %d)", scope));
  // 0 admits only columns that can't be NULL. 1 admits those that can as well, but not those with
  // the value 2, for which it is unknown. Any other argument adds no condition.
  if (nullable == 0) query.where("LF_NULLABLE = 0");
  if (nullable == 1) query.where("(LF_NULLABLE = 0 OR LF_NULLABLE = 1)");
  return query.orderedBy(R"("SCOPE")");
}

std::u16string schemaPrimaryKeys(const ObjectSearch& table) {
  traceBuilder("sqldrv_schema_primarykeys");
  return CatalogQuery(
             R"(SELECT PKTABLE_QUALIFIER AS "TABLE_CAT", PKTABLE_OWNER AS "TABLE_SCHEM", )"
             R"(PKTABLE_NAME AS "TABLE_NAME", PKCOLUMN_NAME AS "COLUMN_NAME", KEY_SEQ, PK_NAME )"
             R"(FROM LF_FKEYS)")
      .naming("PKTABLE", table)
      // A primary key is a row without a referring table. catalog_queries.cpp knows this very text.
      .where("FKTABLE_NAME is null ")
      .orderedBy("TABLE_CAT, TABLE_SCHEM, TABLE_NAME, KEY_SEQ");
}

std::u16string schemaForeignKeys(const ObjectSearch& primary, const ObjectSearch& foreign) {
  traceBuilder("sqldrv_schema_foreignkeys");
  CatalogQuery query(
      R"(SELECT PKTABLE_QUALIFIER AS "PKTABLE_CAT", PKTABLE_OWNER AS "PKTABLE_SCHEM", )"
      R"(PKTABLE_NAME, PKCOLUMN_NAME, FKTABLE_QUALIFIER AS "FKTABLE_CAT", )"
      R"(FKTABLE_OWNER AS "FKTABLE_SCHEMA", FKTABLE_NAME, FKCOLUMN_NAME, KEY_SEQ, UPDATE_RULE, )"
      R"(DELETE_RULE, FK_NAME, PK_NAME, LF_DEFERRABILITY() AS "DEFERRABILITY" FROM LF_FKEYS)");
  // Only a primary table gives the keys that refer to it, only a foreign one the keys it has
  // itself, and both the keys between them. An owner or qualifier without a name is ignored. A
  // foreign name already leaves out the primary key rows, whose FKTABLE_NAME is NULL; without one
  // they must be excluded expressly.
  if (primary.name) query.naming("PKTABLE", primary);
  if (foreign.name) {
    query.naming("FKTABLE", foreign);
  } else {
    query.where("FKTABLE_NAME is not null");
  }
  // The rows are sorted by the table at the other end: by the primary one if only the foreign one
  // was named, and by the referring one if only the primary was. With both named there is no ORDER
  // BY.
  if (!primary.name) {
    return query.orderedBy("PKTABLE_QUALIFIER, PKTABLE_OWNER, PKTABLE_NAME, KEY_SEQ");
  }
  return query.orderedBy(foreign.name ? ""
                                      : "FKTABLE_QUALIFIER, FKTABLE_OWNER, FKTABLE_NAME, KEY_SEQ");
}

std::u16string schemaProcedures(const ObjectSearch& procedure) {
  traceBuilder("sqldrv_schema_procedures");
  return CatalogQuery(
             formatted("SELECT %s, NUM_INPUT_PARAMS, NUM_OUTPUT_PARAMS, NUM_RESULT_SETS, REMARKS, "
                       "PROCEDURE_TYPE FROM LF_PROC",
                       kProcedureItems))
      .like("LF_NAME", procedure.name)
      .like("LF_OWNER", procedure.owner)
      .equal("LF_QUALIFIER", procedure.qualifier)
      .orderedBy("PROCEDURE_CAT, PROCEDURE_SCHEM, PROCEDURE_NAME");
}

std::u16string schemaProcedureColumns(const ObjectSearch& procedure, Search column) {
  traceBuilder("sqldrv_schema_procedurecolumns");
  // The conditions on LF_NAME and its kin must precede columnsLike, as the outer query knows them
  // only as PROCEDURE_NAME and so on. A parameter found by its name keeps its position in the full
  // list.
  return CatalogQuery(formatted(R"(SELECT %s, COLUMN_NAME, LF_COLUMNTYPE AS COLUMN_TYPE, %s, )"
                                R"(LF_LENGTH AS "CHAR_OCTET_LENGTH", %s, %s FROM LF_PROCCOLUMNS)",
                                kProcedureItems, kColumnItems, ordinalPosition("LF"), kIsNullable))
      .like("LF_NAME", procedure.name)
      .like("LF_OWNER", procedure.owner)
      .equal("LF_QUALIFIER", procedure.qualifier)
      .columnsLike(column)
      .orderedBy();
}

}  // namespace engine
