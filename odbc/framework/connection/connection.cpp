// A connection's life, the handles that it owns, its locks and the hooks' default bodies.
#include "odbc/framework/connection/connection.h"

#include <algorithm>

#include "odbc/framework/conversion/transcoding.h"
#include "odbc/framework/statement/buffer_pools.h"
#include "odbc/framework/statement/statement.h"
#include "odbc/framework/transactions/enlistment.h"
#include "odbc/framework/transactions/transaction_resource.h"

namespace odbc {
namespace {

constexpr uint64_t kOneShare = 0x1000;  // the lowest bit of Workaround::kShareCount
constexpr char kResourceNotOverridden[] = " Driver failed to override getDriverResourceStr";

// Created at the first call, which C++ makes safe among threads, and shared by all connections of
// the process. It is recursive because a thread that holds it for a connection may take it again
// for one of its statements.
std::recursive_mutex& driverLock() {
  static std::recursive_mutex lock;
  return lock;
}

}  // namespace

// Both helpers receive a reference to an object whose derived part doesn't exist yet, so their
// constructors mustn't call the driver's hooks.
BaseConnection::BaseConnection(BaseEnv& environment)
    : environment(environment),
      pools_(std::make_unique<BufferPools>(*this)),
      enlistment_(std::make_unique<Enlistment>(*this)) {}

// Defined here because the header only declares BufferPools and Enlistment, and a unique_ptr needs
// the complete type to delete its object.
BaseConnection::~BaseConnection() = default;

// Null means that each statement uses a lock of its own. Otherwise the statements run one at a
// time, per process with kPerDriver and per connection with the remaining settings.
std::recursive_mutex* BaseConnection::sharedLock() {
  if (!applicationUsingThreads || threadCapability == ThreadCapability::kThreadSafe) return nullptr;
  return threadCapability == ThreadCapability::kPerDriver ? &driverLock() : &connectionLock_;
}

HandleLock BaseConnection::lock() {
  if (!applicationUsingThreads) return {};
  std::recursive_mutex* shared = sharedLock();
  // Even a thread-safe driver has the functions on the connection handle itself run one at a time.
  // Only its statements are free of this lock.
  return HandleLock(shared ? *shared : connectionLock_);
}

// These two are not in the header because `call` is a template there, where Enlistment is still an
// incomplete type.
void BaseConnection::enterEnlistmentLock() { enlistment_->enterForCall(); }
void BaseConnection::leaveEnlistmentLock() { enlistment_->leaveForCall(); }

bool BaseConnection::releaseShare() {
  const HandleLock held = lock();
  if (!uses(Workaround::kShareCount)) return false;
  // The count sits above the lower flags, so 0x3005 becomes 0x2005 and the flags stay. The check
  // before it matters: at a count of 0, the subtraction would borrow from the bits above.
  settings.workarounds -= kOneShare;
  return true;
}

ReturnCode BaseConnection::disconnect() {
  return call(SQL_API_SQLDISCONNECT, [&] {
    // While shares remain, the call reports success and leaves the connection open.
    if (uses(Workaround::kShareCount)) return true;
    // An open transaction keeps the application from disconnecting, unless nobody is left to end
    // it.
    if (transactionOpen || enlistment_->outstanding()) {
      // Starts as "alive", so if the attribute isn't filled in, the disconnect is refused and the
      // transaction isn't lost.
      SQLULEN dead = SQL_CD_FALSE;
      BaseOutString output(&dead, sizeof dead, static_cast<SQLINTEGER*>(nullptr));
      if (!getConnectAttrValue(SQL_ATTR_CONNECTION_DEAD, output)) return false;
      if (dead == SQL_CD_FALSE) return postFailure(SqlState::k25000);
    }
    return disconnectInternal();
  });
}

// Whatever can fail comes first. Until the driver has closed its connection, `connected` and the
// handles stay as they are, so a disconnect that failed can be repeated. `connecting` also comes
// here after a failed attempt, when the connection may never have been made.
bool BaseConnection::disconnectInternal() {
  // Works on a copy of the list, because a statement's lock must be taken before listLock_, not
  // while that is held.
  for (const auto& statement : statements()) {
    const HandleLock held = statement->lock();
    if (!statement->resetForExecute(true)) return false;
  }
  if (!enlistment_->endForDisconnect() || !closeDriverConnection()) return false;
  connected = false;
  // Comes before the resets below, so that the statements are destroyed while the settings they
  // were run with are still there.
  releaseHandles();

  // The cast limits the assignment to the identity part and leaves the rest of the object alone.
  static_cast<ConnectionIdentity&>(*this) = {};
  settings = {};
  // bufferedAttributes_ isn't cleared, so what the application has set is applied again at the
  // next connect.
  attributes = {};
  encodings = {.appCodePage = encodings.appCodePage};  // that of the diagnostics still to be read
  statementDefaults_ = {};
  autocommit = true;
  transactionOpen = false;
  translation_.reset();
  browse_.reset();
  return true;
}

void BaseConnection::releaseHandles() {
  enlistment_->releaseResource();
  // Locals are destroyed in reverse order: the lock goes first, then the statements, and the
  // descriptors last, so no statement outlives a descriptor that it may still use.
  std::vector<std::unique_ptr<BaseAXD>> descriptors;
  std::vector<std::shared_ptr<BaseStatement>> statements;
  const std::lock_guard held(listLock_);
  // They are destroyed once the lock is gone.
  statements.swap(statements_);
  descriptors.swap(descriptors_);
}

std::unique_ptr<BaseStatement> BaseConnection::newStatement() {
  std::unique_ptr<BaseStatement> statement = createStatement();
  // Initialization is a separate step so that it can report failure. A statement that fails it is
  // destroyed here, and the caller gets null.
  if (statement && !statement->initialize()) statement.reset();
  return statement;
}

ReturnCode BaseConnection::allocStatement(SQLHANDLE* handle) {
  return call(SQL_API_SQLALLOCHANDLE, [&] {
    const std::shared_ptr<BaseStatement> statement = newStatement();
    if (!statement) return false;
    // Taken only now, so that the driver's code for creating a statement doesn't run under the
    // lock of the lists.
    const std::lock_guard held(listLock_);
    *handle = statements_.emplace_back(statement).get();
    return true;
  });
}

ReturnCode BaseConnection::allocDescriptor(SQLHANDLE* handle) {
  return call(SQL_API_SQLALLOCHANDLE, [&] {
    const std::lock_guard held(listLock_);
    // The handle is set from a BaseDescriptor pointer because a void pointer may only be cast back
    // to the type it came from.
    descriptors_.push_back(std::make_unique<BaseAXD>(*this, nullptr));
    *handle = static_cast<BaseDescriptor*>(descriptors_.back().get());
    return true;
  });
}

// The copies share ownership: a statement dropped by another thread in the meantime lives on until
// the caller lets go of it.
std::vector<std::shared_ptr<BaseStatement>> BaseConnection::statements() const {
  const std::lock_guard held(listLock_);
  return statements_;
}

void BaseConnection::dropStatement(BaseStatement& statement) {
  std::shared_ptr<BaseStatement> removed;  // outlives the lock
  const std::lock_guard held(listLock_);
  const auto found = std::ranges::find(statements_, &statement, [](auto& s) { return s.get(); });
  // Statements made by newStatement for the framework itself are not in the list, and are passed
  // over.
  if (found == statements_.end()) return;
  // Keeps the statement's destructor from running under listLock_, which isn't recursive and would
  // block the thread if the destructor came back to this connection.
  removed = std::move(*found);
  statements_.erase(found);
}

void BaseConnection::dropDescriptor(BaseAXD& descriptor) {
  // The statements let go of the descriptor before it is destroyed, or they would be left with a
  // dangling pointer.
  for (const auto& statement : statements()) statement->forgetDescriptor(descriptor);
  const std::lock_guard held(listLock_);
  std::erase_if(descriptors_, [&](const auto& own) { return own.get() == &descriptor; });
}

std::shared_ptr<BaseStatement> BaseConnection::findStatementByCursorName(
    std::u16string_view name) const {
  const std::lock_guard held(listLock_);
  std::shared_ptr<BaseStatement> similar;
  for (const auto& statement : statements_) {
    // Without this, an empty name would find the first statement that has none.
    if (statement->cursorName.empty()) continue;
    if (statement->cursorName == name) return statement;
    // Only remembered: with "CUR" before "cur" in the list, a search for "cur" still returns the
    // second.
    if (!similar && kvStrEqualNoCase(statement->cursorName, name)) similar = statement;
  }
  return similar;
}

bool BaseConnection::assignCursorName(BaseStatement& statement, std::u16string_view name) {
  // Held over both the check and the assignment, so that two threads can't take the same name.
  // Names that differ only in case may stand side by side, and a statement may be given its own
  // name again.
  const std::lock_guard held(listLock_);
  for (const auto& other : statements_) {
    if (other.get() != &statement && other->cursorName == name) return false;
  }
  statement.cursorName = name;
  return true;
}

ReturnCode BaseConnection::getFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported) {
  return call(SQL_API_SQLGETFUNCTIONS, [&] {
    constexpr int kOdbc2Functions = 100;
    constexpr int kOdbc3Functions = 1552;  // behind the last number that ODBC has given out
    constexpr int kWordBits = 16;
    if (!supported) return postFailure(SqlState::kHY009);
    // Three forms of answer: one bit for each function (ODBC 3), one word for each of the first
    // hundred (ODBC 2), or one word for the function that was named.
    const bool bitmap = function == SQL_API_ODBC3_ALL_FUNCTIONS;
    int first = function, count = 1;
    if (bitmap) {
      first = 0;
      count = kOdbc3Functions;
      // Bits are only ever added below, and the loop fills just 1552 / 16 = 97 words, so the whole
      // array has to be cleared first.
      std::fill_n(supported, SQL_API_ODBC3_ALL_FUNCTIONS_SIZE, 0);
    } else if (function == SQL_API_ALL_FUNCTIONS) {
      // SQL_API_ALL_FUNCTIONS is 0, so `first` is already right.
      count = kOdbc2Functions;
    }
    for (int i = 0; i < count; ++i) {
      bool offered = first + i != SQL_API_SQLEXTENDEDFETCH || !uses(Workaround::kHideExtendedFetch);
      // The hook isn't asked about a function that a workaround hides. It can take an offer back,
      // or fail the whole call.
      if (offered && !isFunctionSupported(first + i, offered)) return false;
      if (bitmap) {
        // Function 1001, for example, is bit 9 of word 62, since 62 * 16 = 992.
        supported[i / kWordBits] |= offered << i % kWordBits;
      } else {
        supported[i] = offered;
      }
    }
    return true;
  });
}

ReturnCode BaseConnection::nativeSql(BaseInStringW text, BaseOutString translated) {
  return call(SQL_API_SQLNATIVESQL, [&] {
    if (!text.valid()) return postFailure(SqlState::kHY090);
    // A copy, because the escapes are replaced in place.
    std::u16string sql(text);
    EscapeSummary summary;
    if (!translateEscapes(sql, EscapeMode::kNativeSql, summary)) return false;
    translated.setText(sql);
    return true;
  });
}

// A narrow driver's text is read in the application's narrow encoding. If it can't be converted,
// the result is an empty text, not an error.
std::u16string BaseConnection::messageText(MessageId id) {
  if (wideDriverHooks) return getDriverResourceStrW(id);
  std::u16string text;
  return appToWideString(getDriverResourceStr(id), text) ? text : u"";
}

bool BaseConnection::wideToAppString(std::u16string_view wide, std::string& narrow) {
  // The cache of converters is shared by all threads on this connection, and a conversion may
  // change it.
  const std::lock_guard held(codePagesLock_);
  auto converted = baseWideToEncoding(wide, encodings.narrowEncoding(), &codePages_);
  // On failure the caller's string keeps its old content.
  if (converted) narrow = std::move(*converted);
  return converted.has_value();
}

bool BaseConnection::appToWideString(std::string_view narrow, std::u16string& wide) {
  const std::lock_guard held(codePagesLock_);
  auto converted = baseEncodingToWide(encodings.narrowEncoding(), narrow, &codePages_);
  if (converted) wide = std::move(*converted);
  return converted.has_value();
}

// ---- The hooks' default bodies. A failure without a record is reported as HY000. ----

bool BaseConnection::prepareConnect(SQLHWND, SQLUSMALLINT, bool&, KvValueParserW*) { return true; }
bool BaseConnection::prepareConnectNarrow(SQLHWND, SQLUSMALLINT, bool&, KvValueParser*) {
  return true;
}
// A driver has to override this in the family of hooks that it uses, wide or narrow. Otherwise
// each connect fails here.
bool BaseConnection::readDriverAttributes(KvValueParserW*) { return false; }
bool BaseConnection::readDriverAttributesNarrow(KvValueParser*) { return false; }
bool BaseConnection::driverConnectPrompt(SQLHWND, SQLUSMALLINT, KvValueParserW&) { return false; }
bool BaseConnection::driverConnectPromptNarrow(SQLHWND, SQLUSMALLINT, KvValueParser&) {
  return false;
}
bool BaseConnection::browseConnectStep(KvValueParserW& dictionary) {
  // The connection isn't opened when the keywords couldn't be read.
  return readDriverAttributes(&dictionary) && openDriverConnection();
}
bool BaseConnection::browseConnectStepNarrow(KvValueParser& dictionary) {
  return readDriverAttributesNarrow(&dictionary) && openDriverConnection();
}
bool BaseConnection::driverGetInfo(SQLUSMALLINT, InfoValue&) { return false; }
// The suffix makes it visible in the message itself that the driver has no text of its own for
// this number.
std::u16string BaseConnection::getDriverResourceStrW(MessageId id) {
  return kvLookupMessage(id) + kvWiden(kResourceNotOverridden);
}
std::string BaseConnection::getDriverResourceStr(MessageId id) {
  return kvLookupMessageA(id) + kResourceNotOverridden;
}
bool BaseConnection::formatEscapeW(const EscapeClauseW&, std::u16string&) { return false; }
bool BaseConnection::formatEscape(const EscapeClause&, std::string&) { return false; }
bool BaseConnection::driverEndTran(SQLSMALLINT) { return false; }
bool BaseConnection::enlistInDtc(platform::Transaction*) { return postFailure(SqlState::kHYC00); }
bool BaseConnection::enlistInXa() { return postFailure(SqlState::kHYC00); }
bool BaseConnection::unenlistFromXa() { return postFailure(SqlState::kHYC00); }
std::unique_ptr<platform::TransactionResource> BaseConnection::createTransactionResource() {
  return std::make_unique<BaseITransactionResourceAsync>(*this);
}
std::unique_ptr<KvDataSink> BaseConnection::createSink(int) {
  // Posts a record itself, because a null pointer alone would tell the caller nothing about the
  // reason.
  basePostError(SqlState::kHY000);
  return nullptr;
}

}  // namespace odbc
