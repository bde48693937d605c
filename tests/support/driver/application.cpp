// The test application's calls.
#include "tests/support/driver/application.h"

#include "platform/text.h"

namespace testdriver {

Wide::Wide(const std::string& text) : text_(platform::toUtf16(text)) {}

std::string narrow(const SQLWCHAR* text) {
  std::u16string units;
  while (*text) units += *text++;
  return platform::toUtf8(units);
}

std::string Handle::operator()(SQLRETURN result) const {
  static const std::map<SQLRETURN, std::string> kWords = {{SQL_SUCCESS, "ok"},
                                                          {SQL_SUCCESS_WITH_INFO, "info"},
                                                          {SQL_ERROR, "error"},
                                                          {SQL_NO_DATA, "no data"},
                                                          {SQL_NEED_DATA, "need data"},
                                                          {SQL_STILL_EXECUTING, "executing"},
                                                          {SQL_INVALID_HANDLE, "invalid"}};
  std::string outcome = kWords.at(result);
  if (result == SQL_SUCCESS) return outcome;
  SQLWCHAR state[6], text[512];
  for (int i = 1; SQL_SUCCEEDED(
           SQLGetDiagRecW(type, handle, i, state, nullptr, text, std::size(text), nullptr));
       ++i) {
    outcome += ' ' + narrow(state);
  }
  return outcome;
}

std::string Handle::message(int record) const {
  SQLWCHAR state[6], text[512] = {};
  SQLGetDiagRecW(type, handle, record, state, nullptr, text, std::size(text), nullptr);
  return narrow(text);
}

SQLLEN Handle::diagnostic(SQLSMALLINT field, int record) const {
  SQLLEN value = 0;
  SQLSMALLINT bytes = 0;
  EXPECT_EQ(SQLGetDiagFieldW(type, handle, record, field, &value, 0, &bytes), SQL_SUCCESS);
  return bytes == sizeof(SQLINTEGER) ? static_cast<SQLINTEGER>(value) : value;
}

OwnedHandle::OwnedHandle(SQLSMALLINT type, SQLHANDLE parent) : Handle{type} {
  EXPECT_EQ(SQLAllocHandle(type, parent, &handle), SQL_SUCCESS);
}

void OwnedHandle::free() {
  if (!handle) return;
  EXPECT_EQ(SQLFreeHandle(type, std::exchange(handle, nullptr)), SQL_SUCCESS);
}

Environment::Environment(SQLULEN version) : OwnedHandle(SQL_HANDLE_ENV, nullptr) {
  EXPECT_EQ(SQLSetEnvAttr(handle, SQL_ATTR_ODBC_VERSION, number(version), 0), SQL_SUCCESS);
}

Connection::Connection(Later, SQLULEN version)
    : ConnectionParts{{}, Environment(version)}, OwnedHandle(SQL_HANDLE_DBC, environment) {}

Connection::Connection(const std::string& keywords, SQLULEN version)
    : Connection(Later(), version) {
  EXPECT_EQ(connect(keywords), "ok") << message();
  control.take();
}

Connection::~Connection() {
  SQLEndTran(type, handle, SQL_ROLLBACK);
  SQLDisconnect(handle);
}

std::string Connection::connect(const std::string& keywords, SQLUSMALLINT completion) {
  const std::string source =
      keywords.starts_with("DSN=") ? "" : "DRIVER=" LIBRARY_FOLDER "/libtestdriver.so;";
  return connectTo(
      source + keywords + (keywords.empty() ? "" : ";") + "Control=" + control.address(),
      completion);
}

std::string Connection::connectTo(const std::string& text, SQLUSMALLINT completion,
                                  SQLHWND window) {
  SQLWCHAR output[1024] = {};
  const SQLRETURN result = SQLDriverConnectW(handle, window, Wide(text), SQL_NTS, output,
                                             std::size(output), nullptr, completion);
  completed = narrow(output);
  return (*this)(result);
}

std::string Connection::set(SQLINTEGER attribute, SQLULEN value) {
  return (*this)(SQLSetConnectAttrW(handle, attribute, number(value), 0));
}

SQLULEN Connection::get(SQLINTEGER attribute) {
  SQLULEN value = 0;
  EXPECT_EQ((*this)(SQLGetConnectAttrW(handle, attribute, &value, 0, nullptr)), "ok") << attribute;
  return value;
}

SQLUINTEGER Connection::info(SQLUSMALLINT infoType) {
  SQLUINTEGER value = 0;
  EXPECT_EQ((*this)(SQLGetInfoW(handle, infoType, &value, sizeof value, nullptr)), "ok")
      << infoType;
  return value;
}

std::string Connection::infoText(SQLUSMALLINT infoType) {
  SQLWCHAR text[128] = {};
  EXPECT_EQ((*this)(SQLGetInfoW(handle, infoType, text, sizeof text, nullptr)), "ok") << infoType;
  return narrow(text);
}

void Connection::run(const std::string& sql) {
  Statement statement(*this);
  EXPECT_EQ(statement.run(sql), "ok") << statement.message();
  control.take();
}

std::string Connection::rows(const std::string& sql) {
  Statement statement(*this);
  EXPECT_THAT(statement.run(sql), testing::AnyOf("ok", "info 01S02")) << statement.message();
  return statement.rows();
}

SQLULEN Statement::get(SQLINTEGER attribute) {
  SQLULEN value = 0;
  EXPECT_EQ((*this)(SQLGetStmtAttrW(handle, attribute, &value, 0, nullptr)), "ok") << attribute;
  return value;
}

void Statement::bind(int parameter, SQLSMALLINT cType, SQLSMALLINT sqlType, SQLULEN size,
                     const void* value, SQLLEN* length, SQLLEN bufferLength) {
  EXPECT_EQ((*this)(SQLBindParameter(handle, parameter, SQL_PARAM_INPUT, cType, sqlType, size, 0,
                                     const_cast<void*>(value), bufferLength, length)),
            "ok");
}

void Statement::bindColumn(int column, SQLSMALLINT cType, void* value, SQLLEN bytes,
                           SQLLEN* length) {
  EXPECT_EQ((*this)(SQLBindCol(handle, column, cType, value, bytes, length)), "ok");
}

std::string Statement::text(int column) {
  char text[8192];
  SQLLEN length = 0;
  const std::string outcome =
      (*this)(SQLGetData(handle, column, SQL_C_CHAR, text, sizeof text, &length));
  return outcome != "ok" ? outcome : length == SQL_NULL_DATA ? "NULL" : std::string(text, length);
}

std::string Statement::rows() {
  SQLSMALLINT columns = 0;
  EXPECT_EQ(SQLNumResultCols(handle, &columns), SQL_SUCCESS);
  std::string all, outcome;
  for (const char* separator = ""; (outcome = (*this)(SQLFetch(handle))) == "ok"; separator = ";") {
    for (int column = 1; column <= columns; ++column)
      all += (column > 1 ? "," : separator) + text(column);
  }
  return outcome == "no data" ? all : all + ' ' + outcome;
}

SQLLEN Statement::rowCount() {
  SQLLEN count = 0;
  EXPECT_EQ(SQLRowCount(handle, &count), SQL_SUCCESS);
  return count;
}

}  // namespace testdriver
