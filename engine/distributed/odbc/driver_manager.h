// unixODBC, loaded when a database first needs it, so that the engine runs without it otherwise.
#pragma once

#include <sql.h>
#include <sqlext.h>
#include <unistd.h>

#include <cstdint>
#include <string>
#include <utility>

namespace engine {

// clang-format off
#define DRIVER_MANAGER_FUNCTIONS(FUNCTION)                                                       \
  FUNCTION(AllocHandle) FUNCTION(BindCol) FUNCTION(BindParameter) FUNCTION(Cancel)               \
  FUNCTION(ColAttributeW) FUNCTION(ColumnsW) FUNCTION(DescribeColW) FUNCTION(Disconnect)         \
  FUNCTION(DriverConnectW) FUNCTION(EndTran) FUNCTION(ExecDirectW) FUNCTION(Execute)             \
  FUNCTION(Fetch) FUNCTION(ForeignKeysW) FUNCTION(FreeHandle) FUNCTION(FreeStmt)                 \
  FUNCTION(GetData) FUNCTION(GetDiagRecW) FUNCTION(GetInfo) FUNCTION(MoreResults)                \
  FUNCTION(NumResultCols) FUNCTION(PrepareW) FUNCTION(PrimaryKeysW) FUNCTION(ProcedureColumnsW)  \
  FUNCTION(ProceduresW) FUNCTION(RowCount) FUNCTION(SetConnectAttr) FUNCTION(SetEnvAttr)         \
  FUNCTION(SetStmtAttr) FUNCTION(StatisticsW) FUNCTION(TablesW)               \
  FUNCTION(ExecDirect) FUNCTION(Prepare) FUNCTION(DriverConnect) FUNCTION(Columns)
// clang-format on

// Each function is a member of the same name without "SQL".
struct DriverManager {
#define FUNCTION(name) decltype(&SQL##name) name = nullptr;
  DRIVER_MANAGER_FUNCTIONS(FUNCTION)
#undef FUNCTION
};

// Fails if the library can't be loaded.
const DriverManager& odbc();

// Owns a handle. Its errors carry the name of the database, which must outlive it.
class OdbcHandle {
 public:
  OdbcHandle(SQLSMALLINT type, const std::u16string& database, const OdbcHandle* parent = nullptr);
  OdbcHandle(OdbcHandle&& other) noexcept
      : type_(other.type_),
        database_(other.database_),
        process_(other.process_),
        handle_(other.release()) {}
  // PostgreSQL's driver would keep some memory of a statement that was only prepared. In a forked
  // child it would close the parent's cursor.
  ~OdbcHandle() {
    if (!handle_ || process_ != getpid()) return;
    if (type_ == SQL_HANDLE_STMT) odbc().FreeStmt(handle_, SQL_CLOSE);
    odbc().FreeHandle(type_, handle_);
  }
  // The caller frees it.
  SQLHANDLE release() { return std::exchange(handle_, nullptr); }

  operator SQLHANDLE() const { return handle_; }
  // False for SQL_NO_DATA. `isFinal` says that nothing would undo what the call has changed. If the
  // connection is lost before its answer comes, the error says that nobody knows.
  bool check(SQLRETURN status, bool isFinal = false) const {
    if (!SQL_SUCCEEDED(status) && status != SQL_NO_DATA) fail(diagnostics(), isFinal);
    return status != SQL_NO_DATA;
  }
  [[noreturn]] void failWithDiagnostics() const { fail(diagnostics()); }

  // What the last call says; the next one clears it.
  struct Diagnostics {
    // That the connection is lost.
    bool isOfConnection() const { return sqlState.starts_with("08"); }

    std::string sqlState, text;
  };
  Diagnostics diagnostics() const;
  int nativeError() const;
  [[noreturn]] void fail(const Diagnostics& found, bool isFinal = false) const;

 private:
  const SQLSMALLINT type_;
  const std::u16string& database_;
  const pid_t process_ = getpid();
  SQLHANDLE handle_ = SQL_NULL_HANDLE;
};

// A terminated text as the functions take it; they don't write to it.
inline SQLWCHAR* argument(const std::u16string& text) {
  return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text.c_str()));
}

inline SQLCHAR* argument(const std::string& text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str()));
}

// A number where the functions take a pointer.
inline SQLPOINTER numberArgument(uintptr_t number) { return reinterpret_cast<SQLPOINTER>(number); }

}  // namespace engine
