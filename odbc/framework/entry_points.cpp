// The functions that the driver manager calls. A handle is the address of a framework object, and
// each function only puts its arguments into shape and passes them on; locks, diagnostics and the
// guard against exceptions are the handle's business. Functions with text exist in their wide form
// only. The driver manager exports the same names, so nothing here calls another one.

// Before any other inclusion, so that these very declarations are the visible ones.
#pragma GCC visibility push(default)
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>
#pragma GCC visibility pop

#include "odbc/framework/connection/connection_exit.h"
#include "odbc/framework/statement/statement.h"

using namespace odbc;

namespace {

#ifdef ALLOW_CONNECTION_EXIT
constexpr bool kConnectionExit = true;
#else
constexpr bool kConnectionExit = false;
#endif

// Calls a function of the object behind a handle.
template <typename Object, typename... Parameters>
SQLRETURN pass(SQLHANDLE handle, SQLRETURN (Object::*function)(Parameters...),
               std::type_identity_t<Parameters>... arguments) {
  if (!handle) return SQL_INVALID_HANDLE;
  return (static_cast<Object*>(handle)->*function)(arguments...);
}

// A buffer whose size counts UTF-16 units.
template <typename Length>
BaseOutString wideOutput(SQLWCHAR* buffer, SQLLEN units, Length* length) {
  return {buffer, 2 * units, length};
}

// Calls `read` with a handle's diagnostics and whether its application speaks ODBC 2.
template <typename Read>
SQLRETURN readDiagnostics(SQLSMALLINT type, SQLHANDLE handle, Read read) {
  if (!handle) return SQL_INVALID_HANDLE;
  const auto readUnder = [&](auto /*heldLock*/, BaseErrorList& list, bool odbc2) {
    return guarded([&] { return read(list, odbc2); });
  };
  switch (type) {
    case SQL_HANDLE_ENV: {
      auto& environment = *static_cast<BaseEnv*>(handle);
      return readUnder(environment.lock(), environment.diagnostics, environment.odbc2());
    }
    case SQL_HANDLE_DBC: {
      auto& connection = *static_cast<BaseConnection*>(handle);
      return readUnder(connection.lock(), connection.diagnostics, connection.odbc2());
    }
    case SQL_HANDLE_STMT: {
      auto& statement = *static_cast<BaseStatement*>(handle);
      return readUnder(statement.lock(), statement.diagnostics, statement.connection.odbc2());
    }
    case SQL_HANDLE_DESC: {
      auto& descriptor = *static_cast<BaseDescriptor*>(handle);
      return readUnder(descriptor.lock(), descriptor.diagnostics, descriptor.connection.odbc2());
    }
    default: return SQL_ERROR;
  }
}

}  // namespace

// ---- Handles and diagnostics ----

SQLRETURN SQLAllocHandle(SQLSMALLINT type, SQLHANDLE parent, SQLHANDLE* handle) {
  if (!handle) return SQL_ERROR;
  switch (type) {
    case SQL_HANDLE_ENV:
      return guarded([&] {
        *handle = SQL_NULL_HANDLE;
        if (Driver* driver = loadDriver()) *handle = std::make_unique<BaseEnv>(*driver).release();
        return *handle != SQL_NULL_HANDLE;
      });
    case SQL_HANDLE_DBC: return pass(parent, &BaseEnv::allocConnection, handle);
    case SQL_HANDLE_STMT: return pass(parent, &BaseConnection::allocStatement, handle);
    case SQL_HANDLE_DESC: return pass(parent, &BaseConnection::allocDescriptor, handle);
    default: return SQL_ERROR;
  }
}

SQLRETURN SQLFreeHandle(SQLSMALLINT type, SQLHANDLE handle) {
  switch (type) {
    case SQL_HANDLE_ENV:
      std::default_delete<BaseEnv>()(static_cast<BaseEnv*>(handle));
      return SQL_SUCCESS;
    case SQL_HANDLE_DBC:
      if (!handle) return SQL_INVALID_HANDLE;
      return guarded([connection = static_cast<BaseConnection*>(handle)] {
        connection->environment.freeConnection(*connection);
        return true;
      });
    case SQL_HANDLE_STMT: return pass(handle, &BaseStatement::freeStmt, SQL_DROP);
    case SQL_HANDLE_DESC: return pass(handle, &BaseDescriptor::freeHandle);
    default: return SQL_ERROR;
  }
}

SQLRETURN SQLGetDiagRecW(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, SQLWCHAR* state,
                         SQLINTEGER* nativeCode, SQLWCHAR* text, SQLSMALLINT units,
                         SQLSMALLINT* length) {
  return readDiagnostics(type, handle, [&](BaseErrorList& list, bool odbc2) {
    return list.getDiagRec(number, state, nativeCode, text, units, length, odbc2);
  });
}

SQLRETURN SQLGetDiagFieldW(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number,
                           SQLSMALLINT field, SQLPOINTER value, SQLSMALLINT bytes,
                           SQLSMALLINT* length) {
  return readDiagnostics(type, handle, [&](BaseErrorList& list, bool odbc2) {
    return list.getDiagField(number, field, value, bytes, length, odbc2);
  });
}

// ---- Environments and connections ----

SQLRETURN SQLGetEnvAttr(SQLHENV handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER,
                        SQLINTEGER*) {
  return pass(handle, &BaseEnv::getEnvAttr, attribute, value);
}

SQLRETURN SQLSetEnvAttr(SQLHENV handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER) {
  return pass(handle, &BaseEnv::setEnvAttr, attribute, value);
}

SQLRETURN SQLEndTran(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT completion) {
  if (type == SQL_HANDLE_ENV) return pass(handle, &BaseEnv::endTran, completion);
  return type == SQL_HANDLE_DBC ? pass(handle, &BaseConnection::endTran, completion) : SQL_SUCCESS;
}

SQLRETURN SQLConnectW(SQLHDBC handle, SQLWCHAR* dataSource, SQLSMALLINT dataSourceLength,
                      SQLWCHAR* user, SQLSMALLINT userLength, SQLWCHAR* password,
                      SQLSMALLINT passwordLength) {
  if (!handle) return SQL_INVALID_HANDLE;
  return connectThroughExit(kConnectionExit, *static_cast<BaseConnection*>(handle),
                            {dataSource, dataSourceLength}, {user, userLength},
                            {password, passwordLength});
}

SQLRETURN SQLDriverConnectW(SQLHDBC handle, SQLHWND window, SQLWCHAR* text, SQLSMALLINT textLength,
                            SQLWCHAR* completed, SQLSMALLINT units, SQLSMALLINT* length,
                            SQLUSMALLINT completion) {
  if (!handle) return SQL_INVALID_HANDLE;
  return driverConnectThroughExit(kConnectionExit, *static_cast<BaseConnection*>(handle), window,
                                  {text, textLength}, {completed, units}, length, completion);
}

SQLRETURN SQLDisconnect(SQLHDBC handle) { return pass(handle, &BaseConnection::disconnect); }

SQLRETURN SQLGetConnectAttrW(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value,
                             SQLINTEGER bytes, SQLINTEGER* length) {
  return pass(handle, &BaseConnection::getConnectAttr, attribute, value, bytes, length);
}

SQLRETURN SQLSetConnectAttrW(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value,
                             SQLINTEGER length) {
  return pass(handle, &BaseConnection::setConnectAttr, attribute, value, length);
}

SQLRETURN SQLGetFunctions(SQLHDBC handle, SQLUSMALLINT function, SQLUSMALLINT* supported) {
  return pass(handle, &BaseConnection::getFunctions, function, supported);
}

SQLRETURN SQLGetInfoW(SQLHDBC handle, SQLUSMALLINT type, SQLPOINTER value, SQLSMALLINT bytes,
                      SQLSMALLINT* length) {
  return pass(handle, &BaseConnection::getInfo, type, {value, bytes, length});
}

SQLRETURN SQLNativeSqlW(SQLHDBC handle, SQLWCHAR* text, SQLINTEGER textLength, SQLWCHAR* translated,
                        SQLINTEGER units, SQLINTEGER* length) {
  return pass(handle, &BaseConnection::nativeSql, {text, textLength},
              wideOutput(translated, units, length));
}

// ---- Descriptors ----

SQLRETURN SQLCopyDesc(SQLHDESC source, SQLHDESC target) {
  if (!source) return SQL_INVALID_HANDLE;
  return pass(target, &BaseDescriptor::copyDesc, *static_cast<BaseDescriptor*>(source));
}

SQLRETURN SQLGetDescFieldW(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                           SQLINTEGER bytes, SQLINTEGER* length) {
  return pass(handle, &BaseDescriptor::getDescField, number, field, value, bytes, length);
}

SQLRETURN SQLSetDescFieldW(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                           SQLINTEGER length) {
  return pass(handle, &BaseDescriptor::setDescField, number, field, value, length);
}

SQLRETURN SQLGetDescRecW(SQLHDESC handle, SQLSMALLINT number, SQLWCHAR* name, SQLSMALLINT units,
                         SQLSMALLINT* nameLength, SQLSMALLINT* type, SQLSMALLINT* subtype,
                         SQLLEN* length, SQLSMALLINT* precision, SQLSMALLINT* scale,
                         SQLSMALLINT* nullable) {
  return pass(handle, &BaseDescriptor::getDescRec, number, name, units, nameLength, type, subtype,
              length, precision, scale, nullable);
}

SQLRETURN SQLSetDescRec(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT type, SQLSMALLINT subtype,
                        SQLLEN length, SQLSMALLINT precision, SQLSMALLINT scale, SQLPOINTER data,
                        SQLLEN* octetLength, SQLLEN* indicator) {
  return pass(handle, &BaseDescriptor::setDescRec, number, type, subtype, length, precision, scale,
              {static_cast<char*>(data), octetLength, indicator});
}

// ---- Statements ----

SQLRETURN SQLPrepareW(SQLHSTMT handle, SQLWCHAR* text, SQLINTEGER length) {
  return pass(handle, &BaseStatement::prepare, {text, length});
}

SQLRETURN SQLExecDirectW(SQLHSTMT handle, SQLWCHAR* text, SQLINTEGER length) {
  return pass(handle, &BaseStatement::execDirect, {text, length});
}

SQLRETURN SQLExecute(SQLHSTMT handle) { return pass(handle, &BaseStatement::execute); }
SQLRETURN SQLMoreResults(SQLHSTMT handle) { return pass(handle, &BaseStatement::moreResults); }
SQLRETURN SQLCancel(SQLHSTMT handle) { return pass(handle, &BaseStatement::cancel); }
SQLRETURN SQLCloseCursor(SQLHSTMT handle) { return pass(handle, &BaseStatement::closeCursor); }

SQLRETURN SQLFreeStmt(SQLHSTMT handle, SQLUSMALLINT option) {
  return pass(handle, &BaseStatement::freeStmt, option);
}

SQLRETURN SQLRowCount(SQLHSTMT handle, SQLLEN* count) {
  return pass(handle, &BaseStatement::rowCount, count);
}

SQLRETURN SQLGetStmtAttrW(SQLHSTMT handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER bytes,
                          SQLINTEGER* length) {
  return pass(handle, &BaseStatement::getStmtAttr, attribute, value, bytes, length);
}

SQLRETURN SQLSetStmtAttrW(SQLHSTMT handle, SQLINTEGER attribute, SQLPOINTER value,
                          SQLINTEGER length) {
  return pass(handle, &BaseStatement::setStmtAttr, attribute, value, length);
}

SQLRETURN SQLSetScrollOptions(SQLHSTMT handle, SQLUSMALLINT concurrency, SQLLEN keysetSize,
                              SQLUSMALLINT rowsetSize) {
  return pass(handle, &BaseStatement::setScrollOptionsEntry, concurrency, keysetSize, rowsetSize);
}

SQLRETURN SQLGetCursorNameW(SQLHSTMT handle, SQLWCHAR* name, SQLSMALLINT units,
                            SQLSMALLINT* length) {
  return pass(handle, &BaseStatement::getCursorName, wideOutput(name, units, length));
}

SQLRETURN SQLSetCursorNameW(SQLHSTMT handle, SQLWCHAR* name, SQLSMALLINT length) {
  return pass(handle, &BaseStatement::setCursorName, {name, length});
}

// ---- Parameters ----

SQLRETURN SQLBindParameter(SQLHSTMT handle, SQLUSMALLINT parameter, SQLSMALLINT parameterType,
                           SQLSMALLINT cType, SQLSMALLINT sqlType, SQLULEN size, SQLSMALLINT digits,
                           SQLPOINTER value, SQLLEN bytes, SQLLEN* lengthOrIndicator) {
  return pass(handle, &BaseStatement::bindParameter, parameter, parameterType, cType, sqlType, size,
              digits, value, bytes, lengthOrIndicator);
}

SQLRETURN SQLNumParams(SQLHSTMT handle, SQLSMALLINT* count) {
  return pass(handle, &BaseStatement::numParams, count);
}

SQLRETURN SQLDescribeParam(SQLHSTMT handle, SQLUSMALLINT parameter, SQLSMALLINT* type,
                           SQLULEN* size, SQLSMALLINT* digits, SQLSMALLINT* nullable) {
  return pass(handle, &BaseStatement::describeParam, parameter, type, size, digits, nullable);
}

SQLRETURN SQLParamData(SQLHSTMT handle, SQLPOINTER* token) {
  return pass(handle, &BaseStatement::paramData, token);
}

SQLRETURN SQLPutData(SQLHSTMT handle, SQLPOINTER data, SQLLEN length) {
  return pass(handle, &BaseStatement::putData, data, length);
}

// ---- Results ----

SQLRETURN SQLNumResultCols(SQLHSTMT handle, SQLSMALLINT* count) {
  return pass(handle, &BaseStatement::numResultCols, count);
}

SQLRETURN SQLDescribeColW(SQLHSTMT handle, SQLUSMALLINT column, SQLWCHAR* name, SQLSMALLINT units,
                          SQLSMALLINT* length, SQLSMALLINT* type, SQLULEN* size,
                          SQLSMALLINT* digits, SQLSMALLINT* nullable) {
  return pass(handle, &BaseStatement::describeCol, column, wideOutput(name, units, length), type,
              size, digits, nullable);
}

SQLRETURN SQLColAttributeW(SQLHSTMT handle, SQLUSMALLINT column, SQLUSMALLINT field,
                           SQLPOINTER text, SQLSMALLINT bytes, SQLSMALLINT* length,
                           SQLLEN* number) {
  return pass(handle, &BaseStatement::colAttribute, column, field, {text, bytes, length}, number);
}

SQLRETURN SQLBindCol(SQLHSTMT handle, SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER value,
                     SQLLEN bytes, SQLLEN* lengthOrIndicator) {
  return pass(handle, &BaseStatement::bindCol, column, cType, value, bytes, lengthOrIndicator);
}

SQLRETURN SQLFetch(SQLHSTMT handle) { return pass(handle, &BaseStatement::fetch); }

SQLRETURN SQLFetchScroll(SQLHSTMT handle, SQLSMALLINT orientation, SQLLEN offset) {
  return pass(handle, &BaseStatement::fetchScroll, orientation, offset);
}

SQLRETURN SQLExtendedFetch(SQLHSTMT handle, SQLUSMALLINT orientation, SQLLEN offset,
                           SQLULEN* rowsFetched, SQLUSMALLINT* rowStatus) {
  return pass(handle, &BaseStatement::extendedFetch, orientation, offset, rowsFetched, rowStatus);
}

SQLRETURN SQLGetData(SQLHSTMT handle, SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER value,
                     SQLLEN bytes, SQLLEN* lengthOrIndicator) {
  return pass(handle, &BaseStatement::getDataEntry, column, cType, value, bytes, lengthOrIndicator);
}

SQLRETURN SQLSetPos(SQLHSTMT handle, SQLSETPOSIROW row, SQLUSMALLINT operation,
                    SQLUSMALLINT lockType) {
  return pass(handle, &BaseStatement::setPos, row, operation, lockType);
}

SQLRETURN SQLBulkOperations(SQLHSTMT handle, SQLSMALLINT operation) {
  return pass(handle, &BaseStatement::bulkOperations, operation);
}

// ---- The catalog ----

SQLRETURN SQLGetTypeInfoW(SQLHSTMT handle, SQLSMALLINT type) {
  return pass(handle, &BaseStatement::getTypeInfo, type);
}

SQLRETURN SQLTablesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                     SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                     SQLSMALLINT tableLength, SQLWCHAR* types, SQLSMALLINT typesLength) {
  return pass(handle, &BaseStatement::tables, {catalog, catalogLength}, {schema, schemaLength},
              {table, tableLength}, {types, typesLength});
}

SQLRETURN SQLColumnsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                      SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                      SQLSMALLINT tableLength, SQLWCHAR* column, SQLSMALLINT columnLength) {
  return pass(handle, &BaseStatement::columns, {catalog, catalogLength}, {schema, schemaLength},
              {table, tableLength}, {column, columnLength});
}

SQLRETURN SQLTablePrivilegesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                              SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                              SQLSMALLINT tableLength) {
  return pass(handle, &BaseStatement::tablePrivileges, {catalog, catalogLength},
              {schema, schemaLength}, {table, tableLength});
}

SQLRETURN SQLColumnPrivilegesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                               SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                               SQLSMALLINT tableLength, SQLWCHAR* column,
                               SQLSMALLINT columnLength) {
  return pass(handle, &BaseStatement::columnPrivileges, {catalog, catalogLength},
              {schema, schemaLength}, {table, tableLength}, {column, columnLength});
}

SQLRETURN SQLPrimaryKeysW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                          SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                          SQLSMALLINT tableLength) {
  return pass(handle, &BaseStatement::primaryKeys, {catalog, catalogLength}, {schema, schemaLength},
              {table, tableLength});
}

SQLRETURN SQLForeignKeysW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                          SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                          SQLSMALLINT tableLength, SQLWCHAR* foreignCatalog,
                          SQLSMALLINT foreignCatalogLength, SQLWCHAR* foreignSchema,
                          SQLSMALLINT foreignSchemaLength, SQLWCHAR* foreignTable,
                          SQLSMALLINT foreignTableLength) {
  return pass(handle, &BaseStatement::foreignKeys, {catalog, catalogLength}, {schema, schemaLength},
              {table, tableLength}, {foreignCatalog, foreignCatalogLength},
              {foreignSchema, foreignSchemaLength}, {foreignTable, foreignTableLength});
}

SQLRETURN SQLStatisticsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                         SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                         SQLSMALLINT tableLength, SQLUSMALLINT unique, SQLUSMALLINT accuracy) {
  return pass(handle, &BaseStatement::statistics, {catalog, catalogLength}, {schema, schemaLength},
              {table, tableLength}, unique, accuracy);
}

SQLRETURN SQLSpecialColumnsW(SQLHSTMT handle, SQLUSMALLINT identifierType, SQLWCHAR* catalog,
                             SQLSMALLINT catalogLength, SQLWCHAR* schema, SQLSMALLINT schemaLength,
                             SQLWCHAR* table, SQLSMALLINT tableLength, SQLUSMALLINT scope,
                             SQLUSMALLINT nullable) {
  return pass(handle, &BaseStatement::specialColumns, identifierType, {catalog, catalogLength},
              {schema, schemaLength}, {table, tableLength}, scope, nullable);
}

SQLRETURN SQLProceduresW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                         SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* procedure,
                         SQLSMALLINT procedureLength) {
  return pass(handle, &BaseStatement::procedures, {catalog, catalogLength}, {schema, schemaLength},
              {procedure, procedureLength});
}

SQLRETURN SQLProcedureColumnsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                               SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* procedure,
                               SQLSMALLINT procedureLength, SQLWCHAR* column,
                               SQLSMALLINT columnLength) {
  return pass(handle, &BaseStatement::procedureColumns, {catalog, catalogLength},
              {schema, schemaLength}, {procedure, procedureLength}, {column, columnLength});
}
