// The sqldrv_* exports, by which a provider runs statements and transactions of its own. The
// entries of the function table that have the same arguments go through them too.

#include "engine/entry/doors.h"
#include "engine/entry/text_commands.h"
#include "engine/entry/transactions.h"

using namespace engine;

int sqldrv_start_transaction(DAM_HDBC hdbc, int nested, const char* information) {
  return onConnection(hdbc, [&](DamConn& connection) {
    startTransaction(connection, nested, textOf(information));
  });
}

int sqldrv_commit(DAM_HDBC hdbc) {
  return onConnection(hdbc, [](DamConn& connection) { commit(connection); });
}

int sqldrv_rollback(DAM_HDBC hdbc) {
  return onConnection(hdbc, [](DamConn& connection) { rollback(connection); });
}

int sqldrv_prepare_to_commit(DAM_HDBC hdbc, const char* information, int* completed) {
  return onConnection(hdbc, [&](DamConn& connection) {
    setOut(completed, prepareToCommit(connection, textOf(information)));
  });
}

int sqldrv_set_info(DAM_HDBC hdbc, DAM_HDRVSTMT handle, const char* command) {
  if (!handle) {
    return onConnection(hdbc, [&](ConnectionDriver& connection) {
      runTextCommand(connection, nullptr, textOf(command));
    });
  }
  return onStatement(handle, [&](DamStmt& statement) {
    ConnectionDriver& connection = ConnectionDriver::of(statement.connection);
    connection.requireConnected();
    runTextCommand(connection, &statement, textOf(command));
  });
}

int sqldrv_get_info(DAM_HDBC, DAM_HDRVSTMT handle, int type, void* value, int size) {
  return onStatement(handle, [&](StatementDriver& statement) {
    const SqlStmtNode* query = statement.query;
    if (type == SQLDRV_INFO_NEXT_RESULT_SET) {
      setOut(static_cast<int32_t*>(value), statement.hasNextResultSet());
    } else if (type == SQLDRV_INFO_OUTPUT_RESULT_SET) {
      setOut(static_cast<int32_t*>(value), statement.hasOutputValues());
    } else if (type == SQLDRV_INFO_TABLE_NAME && query && query->type == DAM_SELECT) {
      const SqlTableNode* first =
          query->tables.find([](const SqlTableNode* table) { return table->number == 0; });
      copyOut(first ? first->name : u"", static_cast<char16_t*>(value), std::max(size, 0));
    } else {
      return LFDS_ERROR;
    }
    return LFDS_SUCCESS;
  });
}

int sqldrv_alloc_stmt(DAM_HDBC hdbc, DAM_HDRVSTMT* handle) {
  if (!handle) return LFDS_ERROR;
  return onConnection(hdbc,
                      [&](ConnectionDriver& connection) { *handle = &connection.newStatement(); });
}

int sqldrv_prepare_stmt(DAM_HDRVSTMT handle, const DAM_WCHAR* sql) {
  return onStatement(handle, [&](StatementDriver& statement) { statement.prepare(textOf(sql)); });
}

DAM_HSTMT sqldrv_getQuery(DAM_HDRVSTMT handle) {
  TRACE(TM_CALL, "%s(sqlip_hstmt=0x%lx) called.", __func__, handle);
  SqlStmtNode* query = handle ? handle->query : nullptr;
  TRACE(TM_CALL, "%s(sqlip_hstmt=0x%lx) returns. hquery=0x%lx", __func__, handle, query);
  return query;
}

int sqldrv_get_numparams(DAM_HDRVSTMT handle, int* count) {
  return onStatement(
      handle, [&](StatementDriver& statement) { setOut(count, statement.parameters.count()); });
}

int sqldrv_get_paramspec(DAM_HDRVSTMT handle, int number, void*, int* type, int* nullable,
                         int* length, int* precision, int* scale, int* kind, int* zero) {
  setOut(zero, 0);
  return describeParameter(handle, false, number, type, nullable, length, precision, scale, kind);
}

int sqldrv_init_param(DAM_HDRVSTMT handle, int index, int indicator, const void* value, int type,
                      int length) {
  return setParameter(handle, index, indicator, value, type, length);
}

int sqldrv_execute_stmt(DAM_HDRVSTMT handle, int* rows) {
  return onStatement(handle,
                     [&](StatementDriver& statement) { setOut(rows, statement.execute()); });
}

int sqldrv_declare_cursor(const char* name, DAM_HDRVSTMT handle) {
  return onStatement(handle,
                     [&](StatementDriver& statement) { statement.declareCursor(textOf(name)); });
}

int sqldrv_open_cursor(DAM_HDRVSTMT handle, int* rows) {
  return onStatement(handle,
                     [&](StatementDriver& statement) { setOut(rows, statement.openCursor()); });
}

int sqldrv_open_next_cursor(DAM_HDRVSTMT handle, int* rows) { return openNextCursor(handle, rows); }

int sqldrv_open_output_cursor(DAM_HDRVSTMT handle, int* rows) {
  return openOutputCursor(handle, rows);
}

int sqldrv_get_numcols(DAM_HDRVSTMT handle, int* count) {
  return onStatement(handle, [&](StatementDriver& statement) {
    TRACE(TM_CALL, "sqldrv_get_numcols() called.");
    setOut(count, statement.columnCount());
  });
}

int sqldrv_get_colspec(DAM_HDRVSTMT handle, int index, int* arraySize, int* type, int* nullable,
                       DAM_WCHAR** name, int* precision, int* length, int* scale, int* digits,
                       int* exponentRange, XM_TREE tree, SqlColumnSource* source,
                       int* resultFlags) {
  return onStatement(handle, [&](StatementDriver& statement) {
    const auto [column, code, size] = statement.describeColumn(index, "sqldrv_get_colspec");
    setOut(arraySize, size);
    setOut(type, code);
    setOut(nullable, column.type.nullable);
    if (name) {
      *name = const_cast<DAM_WCHAR*>((tree ? *tree : statement.tree).copy(column.name).data());
    }
    // For dates and times: the length of their literals.
    setOut(precision, code == SQL_DATE        ? 12
                      : code == SQL_TIME      ? 10
                      : code == SQL_TIMESTAMP ? 31
                                              : column.type.precision);
    setOut(length, column.type.length);
    setOut(scale, column.type.scale);
    setOut(digits, code == SQL_REAL ? 7 : isFloating(code) ? 15 : 0);
    setOut(exponentRange, code == SQL_REAL ? 38 : isFloating(code) ? 308 : 0);
    setOut(resultFlags, column.resultFlags);
    if (!source) return;
    const SqlTableNode table = column.table ? *column.table : SqlTableNode();
    const auto fill = [](auto& field, WideText text) { copyOut(text, field, std::size(field)); };
    fill(source->baseName, column.baseName);
    fill(source->table, table.name);
    fill(source->qualifier, table.qualifier);
    fill(source->owner, table.owner);
    fill(source->typeName, column.type.name);
  });
}

int sqldrv_fetch_row(DAM_HDRVSTMT handle) {
  return onStatement(handle, [](StatementDriver& statement) { return statement.fetch(); });
}

int sqldrv_get_colval(DAM_HDRVSTMT handle, int column, int, int* type, int* indicator,
                      const void** data, int* length, XM_TREE tree) {
  return onStatement(handle, [&](StatementDriver& statement) {
    const ColumnValue value = statement.columnValue(column, tree);
    setOut(type, value.type);
    setOut(indicator, value.data ? 0 : LFDS_NULL_DATA);
    setOut(data, value.data);
    setOut(length, value.length);
  });
}

int sqldrv_close_cursor(DAM_HDRVSTMT handle) {
  return onStatement(handle, [](StatementDriver& statement) { statement.closeCursor(); });
}

int sqldrv_close_stmt(DAM_HDRVSTMT handle) {
  return onStatement(handle, [](StatementDriver& statement) {
    TRACE(TM_CALL, "sqldrv_close_stmt() called.");
    statement.close();
  });
}

int sqldrv_free_stmt(DAM_HDRVSTMT handle) {
  if (!handle) return LFDS_ERROR;
  ConnectionDriver& connection = ConnectionDriver::of(handle->connection);
  // What goes wrong while closing outlives the statement on the connection's list.
  const ContextScope scope(connection.context, &connection.errors);
  return connection.freeStatement(StatementDriver::of(*handle)) ? LFDS_SUCCESS : LFDS_ERROR;
}

// Another thread is inside the connection, so this touches nothing but the mark.
int sqldrv_cancel(DAM_HDBC, DAM_HDRVSTMT handle) {
  if (!handle) return LFDS_ERROR;
  StatementDriver::of(*handle).cancel();
  return LFDS_SUCCESS;
}
