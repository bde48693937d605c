// The client's records of connections, logons and cursors, and the handles by which callers know
// them. A connection owns its logons and a logon its cursors. One lock, the connection's, guards
// all of them; finding a record by its handle takes no other.
#pragma once

#include <sys/types.h>

#include <memory>
#include <mutex>
#include <optional>

#include "odbc/client/middleware/code_pages.h"
#include "odbc/client/middleware/variables.h"

namespace odbc::middleware {

struct CCConnContext;

struct CCContext {
  CCContext(ContextType kind, CCConnContext& connection) : kind(kind), connection(connection) {}
  CCContext(const CCContext&) = delete;
  ~CCContext();  // gives the handle back

  const ContextType kind;
  CCConnContext& connection;
  Handle handle = 0;
  uint16_t serverNumber = 0;  // what requests call it
  std::vector<CCDiag> diagnostics;
  std::vector<CCProvideItem> pendingItems;
};

// An execution as it was asked for.
struct Execution {
  Verb verb;  // Exec, ExecDirect or ExecRSN
  std::string_view statement = {};
  std::string_view cursorName = {};
  CatalogRequest request = {};
};

// The last reply to Fetch, whose buffer the cursor has taken over.
struct RowBlock {
  Owned<STRM_Stream> stream;
  FetchMode mode = FetchMode::None;
  int32_t rowsLeft = 0;
  bool hasTail = false;  // the output parameters behind the rows are still to be read
  bool serviceHasMore = true;
};

struct PartialFetchState {
  uint16_t column = 0;  // 0 when no value is being read
  Transliterator conversion;
  int32_t received = 0;  // the server's bytes
  int32_t onServer = kUnknownLength;
  std::string ready;  // converted, and delivered up to `delivered`
  size_t delivered = 0;
};

struct PartialBindState {
  bool isStarted = false;
  Transliterator conversion;
  int32_t indicator = 0;
  std::string bytes;  // in the server's code page
};

// Of the columns and of the parameters.
template <typename T>
struct ByDescribeKind {
  T columns, parameters;
  T& operator[](DescribeKind kind) { return kind == DescribeKind::Columns ? columns : parameters; }
};

struct CCLogonContext;

struct CCCursorContext : CCContext {
  static constexpr ContextType kKind = ContextType::Cursor;
  explicit CCCursorContext(CCLogonContext& logon);

  // Forgets the rows of the current result.
  void resetPrefetch();

  CCLogonContext& logon;
  Variables columns, parameters;
  ByDescribeKind<std::optional<std::vector<CCDescription>>> descriptions;
  bool hasLaterResult = false;  // the column descriptions are not those of the first result

  // What the service has not been told yet, besides items and new variables.
  bool isOpenPending = true;
  bool mustFreeColumns = false, mustFreeParameters = false;
  struct Deferred {
    Verb verb;
    std::string statement, cursorName;
    CatalogRequest request;
  };
  std::optional<Deferred> deferred;

  RowBlock block;
  int32_t maxRows = 0;
  int64_t rowsFetched = 0;
  PartialFetchState partialFetch;
  PartialBindState partialBind;
};

struct CCLogonContext : CCContext {
  static constexpr ContextType kKind = ContextType::Logon;
  explicit CCLogonContext(CCConnContext& connection) : CCContext(kKind, connection) {}

  ByDescribeKind<std::vector<CCDescribeField>> describeFields;
  std::vector<std::unique_ptr<CCCursorContext>> cursors;
};

enum class Scrambling : int32_t { None, Des, TripleDes, ByteSwap };

struct CCConnContext : CCContext {
  static constexpr ContextType kKind = ContextType::Connection;
  // Throws std::bad_alloc, also when there is no session to be had.
  CCConnContext();
  ~CCConnContext();

  // Ends the session, if it is open. It waits for the service, so don't hold the lock.
  void closeSession();

  std::shared_ptr<SESMGR_Session> session;  // Cancel holds a share while it runs
  bool isConnected = false;
  bool isDead = false;
  pid_t process = 0;  // that has connected
  bool isRequestInProgress = false;
  Owned<ERRLIB_ErrorStack> localErrors = svclayer::makeErrorStack();    // go to the log
  Owned<ERRLIB_ErrorStack> sessionErrors = svclayer::makeErrorStack();  // become diagnostics
  Owned<STRM_Stream> stream;  // keeps the last reply's buffer for the next request

  // Options.
  std::string host, port, dataSourceName, applicationName, distinguishedName;
  std::string objectKey, operationTarget, conversation;
  std::string cipherSuites, tlsProtocols, tlsSetting1, tlsSetting2;
  int32_t usesDirectory = 0, usesTls = 0, usesTlsCache = 0, usesEngineSignature = 0;
  int32_t connectTimeout = INT32_MAX;
  int32_t clientType = 0, clientVersion = 0;
  int32_t serviceAccount = 0;  // beside root and this user
  int32_t features = kAllFeatures;
  CodePages codePages;

  // What the service has said.
  int32_t level = 0, serverType = 0, serverVersion = 0, dataModelVersion = -1;
  bool describesParameters = false;

  Owned<DES_Context> requestCipher, replyCipher;
  Owned<ByteSwap_Context> byteSwap;
  std::shared_ptr<CVSSL_Context> tls;
  Owned<VGSS_Context> security;

  std::vector<std::unique_ptr<CCLogonContext>> logons;
};

// Gives a finished record its handle; false when there is none left. Until then no other thread can
// find the record.
bool CTXT_Alloc(CCContext& context);
// Finds a record and locks its connection; null when the handle names none.
CCContext* CTXT_Find(Handle handle, std::unique_lock<std::mutex>& lock);
// Frees a record that has a handle, with all below it. A connection is owned by its handle.
void CTXT_Free(CCContext& context);
// Frees every connection.
void CCCNTXT_Term();

}  // namespace odbc::middleware
