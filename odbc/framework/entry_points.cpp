// The functions that the driver manager calls. A handle is the address of a framework object, and
// each function only puts its arguments into shape and passes them on; locks, diagnostics and the
// guard against exceptions are the handle's business. The functions with text are in
// text_functions.inc, each once for both of its forms: where a driver has the wide form only, the
// driver manager converts the text of narrow applications by their locale, and loses what that
// lacks. The driver manager exports the same names, so nothing here calls another one.

// Before any other inclusion, so that these very declarations are the visible ones.
#pragma GCC visibility push(default)
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>
#pragma GCC visibility pop

#include "odbc/base/numbers.h"
#include "odbc/framework/connection/connection_exit.h"
#include "odbc/framework/statement/statement.h"
#include "odbc/framework/text_arguments.h"

using namespace odbc;

namespace {

#ifdef ALLOW_CONNECTION_EXIT
constexpr bool kConnectionExit = true;
#else
constexpr bool kConnectionExit = false;
#endif

// Calls a function of the object behind a handle.
template <typename Object, typename... Parameters>
SQLRETURN pass(SQLHANDLE handle, ReturnCode (Object::*function)(Parameters...),
               std::type_identity_t<Parameters>... arguments) {
  // A null handle has no object whose diagnostics could take a record, so the return code alone
  // reports it. The functions behind `pass` can therefore count on an object being there.
  if (!handle) return SQL_INVALID_HANDLE;
  // The cast is right only if `Object` is the very type whose address was handed out as the
  // handle. Connections are stored as `BaseConnection*`, so a cast to a driver's own derived class
  // could miss the address.
  return toOdbc((static_cast<Object*>(handle)->*function)(arguments...));
}

// Buffers for text, whose sizes count units of `Char` or bytes.
template <typename Char, typename Length>
TextBuffer<Char, Length> inUnits(Char* buffer, SQLLEN units, Length* length) {
  // `TextBuffer` is given its size in bytes from both helpers, so 512 units of SQLWCHAR go in as
  // 1024. The cast keeps the product signed: `sizeof` is unsigned and would turn a negative size
  // into a huge one.
  return {buffer, units * static_cast<SQLLEN>(sizeof(Char)), length};
}
template <typename Char, typename Length>
TextBuffer<Char, Length> inBytes(SQLPOINTER buffer, SQLLEN bytes, Length* length) {
  // The size is in bytes already and goes in as it is. Choosing the wrong one of these two helpers
  // for a wide buffer would double or halve the room that the framework believes it has.
  return {static_cast<Char*>(buffer), bytes, length};
}

// This overload wins for a `BaseConnection` itself; statements and descriptors take the template
// below and answer their `connection` member. An object of a derived connection type would match
// the template better, so callers must hold it as a `BaseConnection`.
BaseConnection& connectionOf(BaseConnection& connection) { return connection; }
template <typename Object>
BaseConnection& connectionOf(Object& object) {
  return object.connection;
}

// Posts the failure on the object that the call was made for, and names the code page in which the
// text could not be read. It stands in for the intended function, which is not called then.
template <typename Object>
ReturnCode refuseMalformed(Object& object, CodePage codePage) {
  // The function that would have taken the lock is not reached, so it is taken here before the
  // diagnostics are touched.
  const auto held = object.lock();
  return object.diagnostics.serve(0, [&] {
    return postFailure(SqlState::k22018, message::kMalformedText, kvFormatNumberW(codePage));
  });
}

// The same as `pass` for a function with text among its arguments.
template <typename Object, typename... Parameters, typename... Arguments>
SQLRETURN passText(SQLHANDLE handle, ReturnCode (Object::*function)(Parameters...),
                   Arguments... arguments) {
  if (!handle) return SQL_INVALID_HANDLE;
  auto& object = *static_cast<Object*>(handle);
  try {
    // Narrow text is read in the code page of the connection, even when the handle is a statement
    // or a descriptor.
    const CodePage codePage = connectionOf(object).encodings.textArguments();
    // `take` has to live until the function has returned, since the converted arguments may point
    // into what it holds.
    TextArguments take(codePage);
    // The braces matter: they convert the arguments from left to right, while the order within a
    // call's parentheses is unspecified. Arguments that are not text go through `take` as well, so
    // the pack needs no sorting.
    const std::tuple taken{take(arguments)...};
    // One question after all conversions covers every argument, and it comes before the call, so
    // malformed text has no effect beyond its diagnostic record.
    if (take.malformed()) return toOdbc(refuseMalformed(object, codePage));
    return toOdbc(std::apply([&](auto... each) { return (object.*function)(each...); }, taken));
  } catch (...) {
    // Reached when a conversion or the function itself throws. Unwinding has by then released
    // whatever lock the function held in a local object, so taking it again doesn't block on this
    // thread's own lock.
    const auto held = object.lock();
    // The lambda throws the caught exception again inside `serve`, which then treats it like one
    // from its own work and records it on this handle. The return type has to be written out,
    // because a body that only throws would be deduced as void.
    return toOdbc(object.diagnostics.serve(0, []() -> bool { throw; }));
  }
}

// Has the signature that `connectWith` expects of `codePageFor`, for calls whose first text is the
// name of a data source. The lookup takes narrow text, hence the way back to UTF-8.
CodePage codePageOfDataSource(std::u16string_view name) {
  return kvGetAppCodePageA(platform::toUtf8(name));
}

// Runs `connect`, which passes on `texts`. It finds out the application's code page, which these
// are in already, so `codePageFor` looks for that in the first beforehand.
template <typename Char, typename Connect>
SQLRETURN connectWith(SQLHANDLE handle, std::initializer_list<Text<Char>> texts,
                      CodePage (*codePageFor)(std::u16string_view), Connect connect) {
  if (!handle) return SQL_INVALID_HANDLE;
  auto& connection = *static_cast<BaseConnection*>(handle);
  return toOdbc(guarded([&] {
    // An attempt to connect must not inherit what an earlier, failed one found out. A connection
    // that is already open keeps its code page.
    if (!connection.connected) connection.knowsAppCodePage = false;
    if (sizeof(Char) == 1 && !connection.connected) {
      // The code page is needed to read the text that tells the code page. So the first text is
      // read as UTF-8 here, just for the lookup, and all of them are read properly further down.
      // `texts` must not be empty.
      const CodePage codePage = codePageFor(TextArguments(kCodePageUtf8)(*texts.begin()));
      // A code page for which `kvIanaToIcuName` has no answer counts as unknown. The next line
      // depends on this flag and puts UTF-8 in its place.
      connection.knowsAppCodePage = kvIanaToIcuName(codePage);
      connection.encodings.appCodePage = connection.knowsAppCodePage ? codePage : kCodePageUtf8;
    }
    // Asked after the lookup, which may just have changed the answer.
    const CodePage codePage = connection.encodings.textArguments();
    TextArguments take(codePage);
    // The results are dropped: this round serves to find malformed text in any of the arguments
    // before `connect` starts. `connect` gets the same `take` to convert what it needs.
    for (const Text<Char> text : texts) take(text);
    return take.malformed() ? refuseMalformed(connection, codePage) : connect(connection, take);
  }));
}

// Wide text passes through untouched. The unused first parameter lets code written for either
// `Char` call both overloads in the same way.
WideArgument wideArgument(TextArguments&, Text<SQLWCHAR> text) {
  return {const_cast<SQLWCHAR*>(text.text), static_cast<SQLSMALLINT>(text.length)};
}
WideArgument wideArgument(TextArguments& take, Text<SQLCHAR> text) {
  const BaseInStringW wide = take(text);
  // Where the conversion gives nothing valid, the application's own pointer and length go on, so
  // the callee sees the argument as it was passed.
  const void* units = wide.valid() ? static_cast<const void*>(wide.data()) : text.text;
  // The length of the narrow text would be wrong after conversion: "é" is two bytes in UTF-8 but
  // one wide unit. SQL_NTS avoids that and relies on the converted text ending in a zero.
  return {static_cast<SQLWCHAR*>(const_cast<void*>(units)),
          static_cast<SQLSMALLINT>(wide.valid() ? SQL_NTS : text.length)};
}

// Calls `read` with a handle's diagnostics, the code page of its application's narrow text and
// whether it speaks ODBC 2.
template <typename Read>
SQLRETURN readDiagnostics(SQLSMALLINT type, SQLHANDLE handle, Read read) {
  if (!handle) return SQL_INVALID_HANDLE;
  // The lock comes in as a parameter, so it is held while `read` runs and let go when the call is
  // over. It has no name because nothing else is done with it.
  const auto readUnder = [&](auto /*heldLock*/, BaseErrorList& list, CodePage codePage,
                             bool odbc2) {
    // The work runs under plain `guarded` and not under the list's own `serve`, since here the
    // list is what is being read and not the place for this call's outcome.
    return toOdbc(guarded([&] { return read(list, TextArguments(codePage), odbc2); }));
  };
  const auto readOf = [&](auto& object) {
    const BaseConnection& connection = connectionOf(object);
    return readUnder(object.lock(), object.diagnostics, connection.encodings.textArguments(),
                     connection.odbc2());
  };
  switch (type) {
    case SQL_HANDLE_ENV: {
      auto& environment = *static_cast<BaseEnv*>(handle);
      // An environment has no connection from which to take a code page, so its narrow text is
      // UTF-8.
      return readUnder(environment.lock(), environment.diagnostics, kCodePageUtf8,
                       environment.odbc2());
    }
    case SQL_HANDLE_DBC: return readOf(*static_cast<BaseConnection*>(handle));
    case SQL_HANDLE_STMT: return readOf(*static_cast<BaseStatement*>(handle));
    case SQL_HANDLE_DESC: return readOf(*static_cast<BaseDescriptor*>(handle));
    default: return SQL_ERROR;
  }
}

}  // namespace

// ---- The functions with text ----

#define Char SQLWCHAR
// Turns NAMED(SQLNativeSql) into SQLNativeSqlW. `Char` is defined as a macro only from here on,
// because it would break the templates above, which use that name for a parameter.
#define NAMED(name) name##W
#include "odbc/framework/text_functions.inc"
#undef Char
#undef NAMED

// The second pass over the same functions, now with bytes and the plain names. Both macros had to
// be undefined first, as a macro can't be given another meaning while it is defined.
#define Char SQLCHAR
#define NAMED(name) name
#include "odbc/framework/text_functions.inc"
#undef Char
#undef NAMED

// ---- Handles ----

SQLRETURN SQLAllocHandle(SQLSMALLINT type, SQLHANDLE parent, SQLHANDLE* handle) {
  if (!handle) return SQL_ERROR;
  switch (type) {
    case SQL_HANDLE_ENV:
      // There is no object yet that could hold a lock or diagnostics, so `guarded` alone catches
      // exceptions, and a failure is told by the return code and a null handle.
      return toOdbc(guarded([&] {
        *handle = SQL_NULL_HANDLE;
        // `release` hands the environment to the application, which owns it until SQLFreeHandle
        // deletes it. Without a driver the handle stays null, and the next line makes that a
        // failure.
        if (Driver* driver = loadDriver()) *handle = std::make_unique<BaseEnv>(*driver).release();
        return *handle != SQL_NULL_HANDLE;
      }));
    case SQL_HANDLE_DBC: return pass(parent, &BaseEnv::allocConnection, handle);
    case SQL_HANDLE_STMT: return pass(parent, &BaseConnection::allocStatement, handle);
    case SQL_HANDLE_DESC: return pass(parent, &BaseConnection::allocDescriptor, handle);
    default: return SQL_ERROR;
  }
}

// unixODBC's cursor library calls this one of ODBC 2 without asking whether the driver has it.
SQLRETURN SQLAllocStmt(SQLHDBC handle, SQLHSTMT* statement) {
  return pass(handle, &BaseConnection::allocStatement, statement);
}

SQLRETURN SQLFreeHandle(SQLSMALLINT type, SQLHANDLE handle) {
  switch (type) {
    case SQL_HANDLE_ENV:
      // The counterpart of the `release` in SQLAllocHandle; the destructor also ends the
      // connections still left. A null handle is harmless here, because deleting null does
      // nothing.
      std::default_delete<BaseEnv>()(static_cast<BaseEnv*>(handle));
      return SQL_SUCCESS;
    case SQL_HANDLE_DBC:
      if (!handle) return SQL_INVALID_HANDLE;
      return toOdbc(guarded([connection = static_cast<BaseConnection*>(handle)] {
        // The environment owns the connection, so it has to remove it. The call can't go through
        // `pass`, as the connection may be destroyed before it returns.
        connection->environment.freeConnection(*connection);
        return true;
      }));
    // The same path as SQLFreeStmt with SQL_DROP, so a statement is dropped in one place.
    case SQL_HANDLE_STMT: return pass(handle, &BaseStatement::freeStmt, SQL_DROP);
    case SQL_HANDLE_DESC: return pass(handle, &BaseDescriptor::freeHandle);
    default: return SQL_ERROR;
  }
}

// ---- Environments and connections ----

SQLRETURN SQLGetEnvAttr(SQLHENV handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER,
                        SQLINTEGER*) {
  // The two unnamed parameters concern the length of text values. The attributes that `getEnvAttr`
  // answers are all integers of fixed size, so the lengths have no use.
  return pass(handle, &BaseEnv::getEnvAttr, attribute, value);
}

SQLRETURN SQLSetEnvAttr(SQLHENV handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER) {
  return pass(handle, &BaseEnv::setEnvAttr, attribute, value);
}

SQLRETURN SQLEndTran(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT completion) {
  // With an environment the transactions of all its connections are ended, one after the other.
  if (type == SQL_HANDLE_ENV) return pass(handle, &BaseEnv::endTran, completion);
  return type == SQL_HANDLE_DBC ? pass(handle, &BaseConnection::endTran, completion) : SQL_SUCCESS;
}

SQLRETURN SQLDisconnect(SQLHDBC handle) { return pass(handle, &BaseConnection::disconnect); }

SQLRETURN SQLGetFunctions(SQLHDBC handle, SQLUSMALLINT function, SQLUSMALLINT* supported) {
  return pass(handle, &BaseConnection::getFunctions, function, supported);
}

// ---- Descriptors ----

SQLRETURN SQLCopyDesc(SQLHDESC source, SQLHDESC target) {
  // `pass` looks at the target alone, so the source needs its own check before it is dereferenced.
  // The target runs the copy.
  if (!source) return SQL_INVALID_HANDLE;
  return pass(target, &BaseDescriptor::copyDesc, *static_cast<BaseDescriptor*>(source));
}

SQLRETURN SQLSetDescRec(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT type, SQLSMALLINT subtype,
                        SQLLEN length, SQLSMALLINT precision, SQLSMALLINT scale, SQLPOINTER data,
                        SQLLEN* octetLength, SQLLEN* indicator) {
  // The braces build the type that `setDescRec` declares for its last parameter. This works
  // because `pass` takes its types from the member function and not from the arguments.
  return pass(handle, &BaseDescriptor::setDescRec, number, type, subtype, length, precision, scale,
              {static_cast<char*>(data), octetLength, indicator});
}

// ---- Statements ----

SQLRETURN SQLExecute(SQLHSTMT handle) { return pass(handle, &BaseStatement::execute); }
SQLRETURN SQLMoreResults(SQLHSTMT handle) { return pass(handle, &BaseStatement::moreResults); }
// `pass` takes no lock, which matters for a call that may come from another thread while the
// statement is busy: how to deal with the lock is left to `cancel`.
SQLRETURN SQLCancel(SQLHSTMT handle) { return pass(handle, &BaseStatement::cancel); }
SQLRETURN SQLCloseCursor(SQLHSTMT handle) { return pass(handle, &BaseStatement::closeCursor); }

SQLRETURN SQLFreeStmt(SQLHSTMT handle, SQLUSMALLINT option) {
  // With SQL_DROP the statement is gone afterwards, and the handle must not be used again.
  return pass(handle, &BaseStatement::freeStmt, option);
}

SQLRETURN SQLRowCount(SQLHSTMT handle, SQLLEN* count) {
  return pass(handle, &BaseStatement::rowCount, count);
}

SQLRETURN SQLSetScrollOptions(SQLHSTMT handle, SQLUSMALLINT concurrency, SQLLEN keysetSize,
                              SQLUSMALLINT rowsetSize) {
  return pass(handle, &BaseStatement::setScrollOptionsEntry, concurrency, keysetSize, rowsetSize);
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
