// The function table's entries for statements.

#include <charconv>

#include "engine/entry/catalog_texts.h"
#include "engine/entry/handles.h"
#include "engine/provider/stored_forms.h"
#include "platform/scoped_value.h"

using namespace engine;

namespace {

// The three entries that execute come through here. None of them knows whether its text has a
// result, so it opens a cursor, which takes any statement, where `execute` refuses a query. What
// comes back is the number of rows affected, or of those of the result known so far.
int64_t run(StatementDriver& statement) {
  // A cursor must be declared before it is opened. Its name means nothing.
  statement.declareCursor("ABC");
  return statement.openCursor();
}

// The shared way of the catalog entries: each brings a lambda that composes a query, which is then
// prepared and run like a caller's own text, so its rows are fetched in the usual way. `makeText`
// is called inside onStatement, so a throw while composing is handled as one from the execution
// is.
template <class MakeText>
LFDS_STATUS LFDS_execute_schema_query(const char* entry, LfdsStmt* stmt, MakeText makeText) {
  return onStatement(enter(stmt, entry), [&](StatementDriver& statement) {
    const std::u16string text = makeText();
    TRACE(TM_CALL, "LFDS_execute_schema_query() called.");
    // This replaces whatever the statement had prepared and ends a cursor that was still open.
    statement.prepare(text);
    // The row count is dropped, since these entries have no parameter to return it in.
    run(statement);
  });
}

// A null pointer means that the caller doesn't restrict this part, and gives no search at all. An
// empty text is something else and gives an empty search.
Search search(const LFDS_WCHAR* text, int16_t length) {
  if (!text) return std::nullopt;
  const std::u16string_view given = textOf(text, length);
  // Some lengths count the terminator: "AB" given with length 3 is cut to two characters here.
  // Without a zero `find` returns npos, and the whole text stays.
  return given.substr(0, given.find(u'\0'));
}

// Pastes the second argument's name together: SEARCH(catalog) becomes search(catalog,
// catalogLength). The parameters of the entries below must keep such paired names.
#define SEARCH(name) search(name, name##Length)

// The function table hands a BIGINT out as its digits.
ColumnValue asText(int64_t number, Arena& memory) {
  // The lowest value, -9223372036854775808, takes 19 digits and a sign, so to_chars can't run out
  // of room. It writes no terminator, hence the extra byte in the allocation.
  constexpr size_t kLongest = 20;
  char* const start = memory.allocateArray<char>(kLongest + 1);
  char* const end = std::to_chars(start, start + kLongest, number).ptr;
  *end = 0;
  // The type stays SQL_BIGINT although the data is now text. The length leaves out the terminator:
  // -42 gives 3.
  return {SQL_BIGINT, start, end - start};
}

// Only a column as its provider delivers it: what is computed or cast has a size in characters.
bool countsBytes(const StatementDriver& statement, const SqlColNode& column) {
  // The table is tested before it is followed, because a computed column has none. A column of a
  // derived table, of a system table or of a statement with a further UNION branch answers false,
  // whatever the connection's property says.
  return statement.connection.properties.sizesInBytes && column.table && !column.table->query &&
         !(column.table->flags & kTableSystem) && !statement.query->nextUnion;
}

}  // namespace

LFDS_STATUS LFDS_alloc_stmt(LfdsConn* conn, LfdsStmt** stmt) {
  // Refused before anything is allocated, since there would be nowhere to put the new handle and
  // nobody could free it.
  if (!stmt) return LFDS_ERROR;
  // Starts as null because it is handed out whatever the status: if the allocation fails without
  // setting it, the caller gets null and not a stray pointer.
  DamStmt* statement = nullptr;
  const LFDS_STATUS status = sqldrv_alloc_stmt(enter(conn), &statement);
  *stmt = reinterpret_cast<LfdsStmt*>(statement);
  return status;
}

LFDS_STATUS LFDS_free_stmt(LfdsStmt* stmt) { return sqldrv_free_stmt(enter(stmt)); }

LFDS_STATUS LFDS_get_stmt_info(LfdsStmt* stmt, int32_t key, void* buffer, int32_t size, int32_t*,
                               int64_t* number) {
  return onStatement(statementOf(stmt), [&](StatementDriver& statement) {
    TRACE(TM_CALL, "LFDS_get_stmt_info(Type=%d) called.", key);
    switch (key) {
      case LFDS_STMT_INFO_NEXT_RESULT_SET_AVAILABLE:
        setOut(number, statement.hasNextResultSet());
        break;
      case LFDS_STMT_INFO_OUTPUT_RESULT_SET_AVAILABLE:
        setOut(number, statement.hasOutputValues());
        break;
      case LFDS_STMT_INFO_OUTPUT_MARKERS: {
        const std::vector<int32_t> markers = statement.outputMarkers();
        // `size` is in bytes, so three markers need 12. std::ssize keeps the comparison signed;
        // against an unsigned size a negative `size` would pass as a huge one. If the room is too
        // small, nothing is copied.
        if (!buffer || size < std::ssize(std::as_bytes(std::span(markers)))) return LFDS_ERROR;
        std::ranges::copy(markers, static_cast<int32_t*>(buffer));
        break;
      }
      case LFDS_STMT_INFO_QUERY_TIMEOUT: setOut(number, statement.queryTimeout); break;
      case LFDS_STMT_INFO_MAX_ROWS: setOut(number, statement.maxRows); break;
      default: return LFDS_ERROR;
    }
    return LFDS_SUCCESS;
  });
}

LFDS_STATUS LFDS_set_stmt_info(LfdsStmt* stmt, int32_t key, const void*, int32_t, int64_t number) {
  return onStatement(statementOf(stmt), [&](StatementDriver& statement) {
    TRACE(TM_CALL, "LFDS_set_stmt_info(Type=%d) called.", key);
    if (key == LFDS_STMT_INFO_QUERY_TIMEOUT) {
      // Clamped while still 64 bits wide, since the cast alone could turn a large number into a
      // negative one: -5 becomes 0, and 3000000000 becomes 2147483647.
      statement.queryTimeout = static_cast<int>(std::clamp<int64_t>(number, 0, INT32_MAX));
    } else if (key == LFDS_STMT_INFO_MAX_ROWS) {
      statement.maxRows = std::max<int64_t>(number, 0);
    } else if (key == LFDS_STMT_INFO_SERIES) {
      // Any number but 0 begins a series, and 0 ends it. Executions in between may share one
      // change of the store that is made only at the end, so the call with 0 can fail on their
      // behalf.
      number ? statement.beginSeries() : statement.endSeries();
    } else {
      return LFDS_ERROR;
    }
    return LFDS_SUCCESS;
  });
}

LFDS_STATUS LFDS_prepare_stmt(LfdsStmt* stmt, const LFDS_WCHAR* sql) {
  return sqldrv_prepare_stmt(enter(stmt), sql);
}

LFDS_STATUS LFDS_execute_stmt(LfdsStmt* stmt, int64_t* rowCount) {
  // Set first, so that a failed execution leaves 0 and not the count of an earlier one.
  setOut(rowCount, 0);
  return onStatement(enter(stmt),
                     [&](StatementDriver& statement) { setOut(rowCount, run(statement)); });
}

LFDS_STATUS LFDS_execute_immed_stmt(LfdsStmt* stmt, const LFDS_WCHAR* sql, int64_t* rowCount) {
  setOut(rowCount, 0);
  return onStatement(enter(stmt), [&](StatementDriver& statement) {
    TRACE(TM_CALL, "sqldrv_execute_immed_stmt() called.");
    // Preparing belongs to the attempt: repeating only the run would meet the same outdated plan
    // again.
    const auto execute = [&] {
      statement.prepare(textOf(sql));
      // Declared after `prepare`, so it holds for the run alone and ends with this scope, also
      // when the run throws.
      const platform::ScopedValue atOnce(statement.runsAtOnce, true);
      setOut(rowCount, run(statement));
    };
    // Nobody has seen what the old plan described.
    if (!succeedsQuietly(execute, [&] { return statement.hasOutdatedPlan; })) execute();
  });
}

LFDS_STATUS LFDS_get_numparams(LfdsStmt* stmt, int32_t* count) {
  return sqldrv_get_numparams(statementOf(stmt), count);
}

LFDS_STATUS LFDS_get_paramspec(LfdsStmt* stmt, int32_t number, int16_t* type, int16_t* nullable,
                               int64_t* length, int64_t* precision, int16_t* scale, int16_t* kind) {
  return describeParameter(enter(stmt), true, number, type, nullable, length, precision, scale,
                           kind);
}

LFDS_STATUS LFDS_init_param(LfdsStmt* stmt, int32_t index, int16_t indicator, const void* value,
                            int16_t type, int64_t length) {
  return setParameter(enter(stmt), index, indicator, value, type, length);
}

LFDS_STATUS LFDS_get_numcols(LfdsStmt* stmt, int32_t* count) {
  return sqldrv_get_numcols(statementOf(stmt), count);
}

LFDS_STATUS LFDS_get_colspec(LfdsStmt* stmt, int32_t index, int32_t* arraySize, int16_t* type,
                             int16_t* nullable, const LFDS_WCHAR** name, int64_t* precision,
                             int64_t* length, int16_t* scale) {
  // If the description fails, the caller finds null here and not the name of the column it asked
  // about before.
  setOut(name, nullptr);
  return onStatement(enter(stmt), [&](StatementDriver& statement) {
    // `code` is the type as it is reported, which needn't be the one in the column's own node. Use
    // it for the type; precision, length and scale come from the node.
    const auto [column, code, size] = statement.describeColumn(index, "sqldrv_get_colspec_lfds");
    setOut(arraySize, size);
    setOut(type, code);
    setOut(nullable, column.type.nullable);
    // This points into the column's own name and is no copy, so it lasts no longer than the plan
    // that holds the column.
    setOut(name, column.name.c_str());
    setOut(precision, column.type.precision);
    setOut(length, column.type.length);
    setOut(scale, column.type.scale);
  });
}

LFDS_STATUS LFDS_get_colattr(LfdsStmt* stmt, int32_t index, int32_t attribute, LFDS_WCHAR* buffer,
                             int32_t size, int32_t* length, int32_t* number) {
  return onStatement(enter(stmt), [&](StatementDriver& statement) {
    const SqlColNode& column = statement.column(index, "sqldrv_get_colattr");
    const auto text = [&](WideText answer) {
      // `size` is in bytes and copyOut counts characters: 256 bytes are room for 128. The maximum
      // must be taken before the division, whose unsigned divisor would turn a negative size into
      // a huge one.
      copyOut(answer, buffer, std::max(size, 0) / sizeof(char16_t));
      // Not a count: it tells the caller to read up to the terminator.
      setOut(length, LFDS_NTS);
    };
    const auto tableText = [&](WideText SqlTableNode::*part) {
      // A computed column belongs to no table. It gets an empty text, not an error.
      text(column.table ? column.table->*part : WideText());
    };
    const auto flag = [&](uint32_t bit) { setOut(number, (column.resultFlags & bit) != 0); };
    switch (attribute) {
      case LFDS_COL_ATTR_CATALOG_NAME: tableText(&SqlTableNode::qualifier); break;
      case LFDS_COL_ATTR_SCHEMA_NAME: tableText(&SqlTableNode::owner); break;
      case LFDS_COL_ATTR_TABLE_NAME: tableText(&SqlTableNode::name); break;
      case LFDS_COL_ATTR_BASE_COLUMN_NAME: text(column.baseName); break;
      case LFDS_COL_ATTR_TYPE_NAME: text(column.type.name); break;
      case LFDS_COL_ATTR_HIDDEN: flag(kAddedByEngine); break;
      case LFDS_COL_ATTR_KEY: flag(kUniqueKeyColumn); break;
      case LFDS_COL_ATTR_BYTES: setOut(number, countsBytes(statement, column)); break;
      case LFDS_COL_ATTR_NUMBERED: setOut(number, isNumbered(column)); break;
      default:
        TRACE(TM_CALL, "LFDS_get_colattr() Invalid AttrType=%d.", attribute);
        return LFDS_ERROR;
    }
    return LFDS_SUCCESS;
  });
}

LFDS_STATUS LFDS_open_next_cursor(LfdsStmt* stmt, int64_t* rowCount) {
  return openNextCursor(enter(stmt), rowCount);
}

LFDS_STATUS LFDS_open_output_cursor(LfdsStmt* stmt, int64_t* rowCount) {
  return openOutputCursor(enter(stmt), rowCount);
}

LFDS_STATUS LFDS_fetch_row(LfdsStmt* stmt) { return sqldrv_fetch_row(statementOf(stmt)); }

LFDS_STATUS LFDS_get_colval(LfdsStmt* stmt, int32_t column, int32_t, int16_t* type,
                            int16_t* indicator, const void** data, int64_t* length) {
  const auto handOut = [&](ColumnValue value) {
    setOut(type, value.type);
    // Only the null pointer marks a NULL, so an empty text must still come with a pointer to
    // something.
    setOut(indicator, value.data ? 0 : LFDS_NULL_DATA);
    setOut(data, value.data);
    setOut(length, value.length);
  };
  // This is called for every value of a result, and for most the door would cost more than the
  // work.
  if (DamStmt* handle = statementOf(stmt); handle && hasNoErrors(*handle) && !tracing(TM_CALL)) {
    // No data can mean a NULL, a BIGINT, a value that needs converting, a wrong index or no
    // current row. The full way below tells these apart and reports what is an error. This
    // shortcut neither touches recorded errors nor traces, which is why it is taken only when
    // there are none and calls aren't traced.
    if (const ColumnValue value = StatementDriver::of(*handle).plainValue(column); value.data) {
      handOut(value);
      return LFDS_SUCCESS;
    }
  }
  return onStatement(statementOf(stmt), [&](StatementDriver& statement) {
    ColumnValue value = statement.columnValue(column);
    // NULL has to be sorted out first, because the BIGINT branch reads through the pointer.
    if (!value.data) {
      if (value.type == SQL_INTEGER || value.type == SQL_BIGINT) value.length = 0;
    } else if (value.type == SQL_BIGINT) {
      // The digits go into the row's memory and so last until the next fetch, like the other
      // values. 1234567 goes out as seven characters, not as eight bytes.
      value = asText(*static_cast<const int64_t*>(value.data), statement.rowMemory());
    }
    handOut(value);
  });
}

// A chain lies in memory that the next fetch takes back, so there is nothing to do before then.
LFDS_STATUS LFDS_free_colval(LfdsStmt* stmt, int16_t, const void*) {
  return stmt ? LFDS_SUCCESS : LFDS_ERROR;
}

LFDS_STATUS LFDS_close_cursor(LfdsStmt* stmt) { return sqldrv_close_cursor(enter(stmt)); }

LFDS_STATUS LFDS_close_stmt(LfdsStmt* stmt) { return sqldrv_close_stmt(enter(stmt)); }

LFDS_STATUS LFDS_cancel(LfdsConn*, LfdsStmt* stmt) {
  // Tested here because the next line already follows the handle to its connection.
  if (!stmt) return LFDS_ERROR;
  // A cancel may come from any thread while another is busy with the statement, so the
  // connection's context is passed along explicitly.
  traceFromAnotherThread(statementOf(stmt)->connection.context, TM_CALL,
                         [] { TRACE(TM_CALL, "LFDS_cancel() called."); });
  return sqldrv_cancel(nullptr, statementOf(stmt));
}

LFDS_STATUS LFDS_TypeInfo_odbc3(LfdsStmt* stmt, int16_t dataType) {
  // `__func__` must stand outside the lambda; inside, it would name the lambda's call operator and
  // not this entry.
  return LFDS_execute_schema_query(__func__, stmt, [&] { return schemaTypes(dataType); });
}

LFDS_STATUS LFDS_Tables_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),
                              LFDS_SEARCH(table), LFDS_SEARCH(types)) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    return schemaTables({SEARCH(catalog), SEARCH(schema), SEARCH(table)}, SEARCH(types),
                        statementOf(stmt)->connection.properties.viewsInEngine);
  });
}

LFDS_STATUS LFDS_Columns_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),
                               LFDS_SEARCH(table), LFDS_SEARCH(column)) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    return schemaColumns({SEARCH(catalog), SEARCH(schema), SEARCH(table)}, SEARCH(column));
  });
}

LFDS_STATUS LFDS_Statistics_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),
                                  LFDS_SEARCH(table), int16_t unique, int16_t) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    // As in ODBC, 0 asks for unique indexes only; any other value asks for all.
    return schemaStatistics({SEARCH(catalog), SEARCH(schema), SEARCH(table)}, unique == 0);
  });
}

LFDS_STATUS LFDS_PrimaryKeys_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),
                                   LFDS_SEARCH(table)) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    return schemaPrimaryKeys({SEARCH(catalog), SEARCH(schema), SEARCH(table)});
  });
}

LFDS_STATUS LFDS_ForeignKeys_odbc3(LfdsStmt* stmt, LFDS_SEARCH(primaryCatalog),
                                   LFDS_SEARCH(primarySchema), LFDS_SEARCH(primaryTable),
                                   LFDS_SEARCH(foreignCatalog), LFDS_SEARCH(foreignSchema),
                                   LFDS_SEARCH(foreignTable)) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    // The primary key's side comes first. Both sides have the same type, so swapping them would
    // compile and quietly answer the opposite question.
    return schemaForeignKeys({SEARCH(primaryCatalog), SEARCH(primarySchema), SEARCH(primaryTable)},
                             {SEARCH(foreignCatalog), SEARCH(foreignSchema), SEARCH(foreignTable)});
  });
}

LFDS_STATUS LFDS_SpecialColumns_odbc3(LfdsStmt* stmt, int16_t identifierType, LFDS_SEARCH(catalog),
                                      LFDS_SEARCH(schema), LFDS_SEARCH(table), int16_t scope,
                                      int16_t nullable) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    return schemaSpecialColumns(identifierType, {SEARCH(catalog), SEARCH(schema), SEARCH(table)},
                                scope, nullable);
  });
}

LFDS_STATUS LFDS_Procedures_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),
                                  LFDS_SEARCH(procedure)) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    return schemaProcedures({SEARCH(catalog), SEARCH(schema), SEARCH(procedure)});
  });
}

LFDS_STATUS LFDS_ProcedureColumns_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),
                                        LFDS_SEARCH(procedure), LFDS_SEARCH(column)) {
  return LFDS_execute_schema_query(__func__, stmt, [&] {
    return schemaProcedureColumns({SEARCH(catalog), SEARCH(schema), SEARCH(procedure)},
                                  SEARCH(column));
  });
}

LFDS_STATUS LFDS_TablePrivileges_odbc3(LfdsStmt* stmt, const LFDS_WCHAR*, int16_t,
                                       const LFDS_WCHAR*, int16_t, const LFDS_WCHAR*, int16_t) {
  // Failing inside onStatement records the reason on the statement, which a bare error status
  // wouldn't. Nothing is prepared here.
  return onStatement(enter(stmt), [](StatementDriver&) { fail(Message::NotSupported); });
}

LFDS_STATUS LFDS_ColumnPrivileges_odbc3(LfdsStmt* stmt, const LFDS_WCHAR*, int16_t,
                                        const LFDS_WCHAR*, int16_t, const LFDS_WCHAR*, int16_t,
                                        const LFDS_WCHAR*, int16_t) {
  return onStatement(enter(stmt), [](StatementDriver&) { fail(Message::NotSupported); });
}
