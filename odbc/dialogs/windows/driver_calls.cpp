// The driver manager exports the same SQL* names as the driver, so none is linked: each is looked
// up in the driver that lies beside this program.
#include "odbc/dialogs/windows/driver_calls.h"

#include <sqlext.h>

#include <algorithm>

#include "odbc/client/list_exports.h"
#include "odbc/dialogs/setup.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace odbc::dialogs {
namespace {

// 524288 units are 1048576 bytes, which fits the int32_t in which the size is passed.
constexpr size_t kListUnits = 1 << 19;
constexpr size_t kLongestDiagnostic = 4096;
constexpr char16_t kTestErrorCaption[] = u"Test Connect Error";
constexpr std::string_view kFailoverKeywords[] = {"AlternateServers", "LoadBalancing",
                                                  "ConnectionRetryCount", "ConnectionRetryDelay"};

// Throws std::runtime_error when the driver cannot be loaded.
template <typename Function>
Function* lookUp(const char* name) {
  // The static exists once for each function type, so the library is loaded once per signature,
  // and a failed load is remembered for that signature too.
  static const auto driver =
      platform::Library::load(platform::joinPath(platform::ownLibraryFolder(), kDriverFileName));
  Function* function = driver ? driver.find<Function>(name) : nullptr;
  if (!function) throw std::runtime_error("The driver cannot be loaded: " + driver.reason());
  return function;
}
// decltype takes the signature from the header's declaration without needing the function to be
// linked, and #name gives the name to search for.
#define DRIVER_FUNCTION(name) lookUp<decltype(name)>(#name)

// `fill(buffer, bytes)` calls one of the functions of list_exports.h.
Listing list(auto fill) try {
  // The zeros end the list even if `fill` writes nothing.
  std::u16string buffer(kListUnits, u'\0');
  const bool hasNames = fill(buffer.data(), buffer.size() * sizeof buffer[0]);
  std::vector<std::u16string> texts;
  // The texts follow each other, each with its terminator, up to an empty one. For "Local" and
  // "Archive" the steps are 6 and 8 units, and unit 14 is the zero that ends the loop.
  for (const char16_t* text = buffer.data(); *text; text += texts.back().size() + 1)
    texts.emplace_back(text);
  if (hasNames) return {texts};

  Listing failed;
  // After a failure the texts are pairs of caption and message. A last one without a partner is
  // dropped.
  for (size_t index = 0; index + 1 < texts.size(); index += 2)
    failed.complaints.push_back({texts[index], texts[index + 1]});
  // The handler below turns this into a complaint, so a failed listing never looks like an empty
  // one.
  if (failed.complaints.empty()) throw std::runtime_error("The driver cannot be started.");
  return failed;
} catch (const std::runtime_error& error) {
  return {{}, {{u"Error", platform::toUtf16(error.what())}}};
}

// Within braces a semicolon is plain text, and only a closing brace must be doubled: "/a;b}"
// becomes "{/a;b}}}".
std::string inBraces(const std::string& value) {
  std::string quoted = "{";
  for (const char character : value) quoted.append(character == '}' ? 2 : 1, character);
  return quoted + '}';
}

// A handle of the driver, which notes the diagnostics of the calls that fail on it.
class TestHandle {
 public:
  TestHandle(SQLSMALLINT type, TestResult& result) : type_(type), result_(result) {}
  // A copy would free the same handle a second time.
  TestHandle(const TestHandle&) = delete;
  ~TestHandle() {
    if (handle) check(DRIVER_FUNCTION(SQLFreeHandle)(type_, handle));
  }

  // Only SQL_ERROR has its diagnostics read. Other failures, such as the SQL_NO_DATA of a
  // cancelled prompt, return false without a complaint.
  bool check(SQLRETURN outcome) const {
    if (outcome != SQL_ERROR) return SQL_SUCCEEDED(outcome);
    char16_t text[kLongestDiagnostic];
    // Records count from 1, and the loop ends at the first that can't be had. The buffer's size is
    // given in characters, as the wide function expects.
    for (SQLSMALLINT record = 1; SQL_SUCCEEDED(DRIVER_FUNCTION(SQLGetDiagRecW)(
             type_, handle, record, nullptr, nullptr, reinterpret_cast<SQLWCHAR*>(text),
             std::size(text), nullptr));
         ++record)
      result_.complaints.push_back({kTestErrorCaption, text});
    return false;
  }

  // Stays null until the allocation succeeds, and the destructor frees nothing before that.
  SQLHANDLE handle = nullptr;

 private:
  SQLSMALLINT type_;
  TestResult& result_;
};

// The text is taken by value because SQLDriverConnectW wants a pointer to non-const characters.
bool connectAndDisconnect(std::u16string text, TestResult& result) {
  auto* allocate = DRIVER_FUNCTION(SQLAllocHandle);
  // The connection is declared last and so is freed first, since ODBC won't free an environment
  // that still has connections.
  TestHandle environment(SQL_HANDLE_ENV, result), connection(SQL_HANDLE_DBC, result);
  // The chain stops at the first failure. The ODBC version must be set before a connection can be
  // allocated. A failure to allocate the connection is checked on the environment, where ODBC
  // records it.
  return environment.check(allocate(SQL_HANDLE_ENV, nullptr, &environment.handle)) &&
         environment.check(DRIVER_FUNCTION(SQLSetEnvAttr)(environment.handle, SQL_ATTR_ODBC_VERSION,
                                                          SQLPOINTER(SQL_OV_ODBC3), 0)) &&
         environment.check(allocate(SQL_HANDLE_DBC, environment.handle, &connection.handle)) &&
         connection.check(DRIVER_FUNCTION(SQLDriverConnectW)(
             connection.handle, nullptr, reinterpret_cast<SQLWCHAR*>(text.data()), SQL_NTS, nullptr,
             0, nullptr, SQL_DRIVER_COMPLETE)) &&
         connection.check(DRIVER_FUNCTION(SQLDisconnect)(connection.handle));
}

}  // namespace

Listing listServices(const std::u16string& configurationFile) {
  return list([&](char16_t* buffer, int32_t bytes) {
    return DRIVER_FUNCTION(getLocalServiceNames)(configurationFile.c_str(), buffer, bytes);
  });
}

Listing listServerDataSources(const std::u16string& configurationFile,
                              const std::u16string& service, const std::u16string& driver) {
  return list([&](char16_t* buffer, int32_t bytes) {
    // An empty driver is passed on as null.
    return DRIVER_FUNCTION(getDataSourceNames2)(configurationFile.c_str(), service.c_str(), false,
                                                buffer, bytes,
                                                driver.empty() ? nullptr : driver.c_str());
  });
}

std::string buildTestConnectString(const std::string& driver, const Message& values) {
  std::string text = "DRIVER=" + inBraces(driver) + ';';
  // Empty values are left out, so the driver applies its own defaults, and so are the keywords for
  // failover and retries.
  for (const std::string& keyword : keywordsToWrite(values)) {
    if (!values[keyword].empty() && !std::ranges::count(kFailoverKeywords, keyword))
      text += keyword + '=' + inBraces(values[keyword]) + ';';
  }
  return text;
}

TestResult runTestConnection(const std::string& connectString) try {
  TestResult result;
  // Both handles are gone when the call returns, so `result` also has the diagnostics of freeing
  // them.
  result.succeeded = connectAndDisconnect(platform::toUtf16(connectString), result);
  return result;
} catch (const std::runtime_error& error) {
  // Only the exception's message is reported; complaints gathered before it are lost with
  // `result`.
  return {false, {{kTestErrorCaption, platform::toUtf16(error.what())}}};
}

}  // namespace odbc::dialogs
