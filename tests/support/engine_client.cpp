// The calls of the function table in their order, and its values as text.
#include "tests/support/engine_client.h"

#include <charconv>
#include <cstring>
#include <utility>

#include "platform/digits.h"
#include "platform/text.h"

namespace support {
namespace {

using platform::toUtf16;

// Copies the bytes because the engine's pointer need not be aligned for the type. to_chars()
// writes the shortest text that reads back as the same number, whatever the locale; 32 characters
// hold the longest double.
template <class Number>
void appendNumber(std::string& text, const void* value) {
  Number number;
  std::memcpy(&number, value, sizeof number);
  char digits[32];
  text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

void appendDateTime(std::string& text, const LfdsDateTime& time, int type) {
  char buffer[64];
  if (type != LFDS_TYPE_TIME) {
    // The engine counts months from 0, so month 0 is printed as 01.
    std::snprintf(buffer, sizeof buffer, "%04d-%02d-%02d", time.year, time.month + 1, time.day);
    text += buffer;
  }
  if (type == LFDS_TYPE_DATE) return;
  if (type == LFDS_TYPE_TIMESTAMP) text += ' ';
  std::snprintf(buffer, sizeof buffer, "%02d:%02d:%02d.%09d", time.hour, time.minute, time.second,
                time.fraction);
  const std::string_view clock = buffer;
  // Trailing zeros of the fraction go: 12:30:00.500000000 becomes 12:30:00.5. Without a fraction
  // the search stops at the point, which is then cut off too, leaving 12:30:00 with the zeros of
  // its seconds.
  const size_t lastDigit = clock.find_last_not_of('0');
  text += clock.substr(0, time.fraction ? lastDigit + 1 : lastDigit);
}

void appendBytes(std::string& text, std::string_view bytes) {
  text += "0x";
  // The unsigned type keeps the shift from spreading a sign bit. The second call passes the whole
  // byte and relies on hexDigit() to use the low four bits.
  for (const unsigned char byte : bytes)
    text += {platform::hexDigit(byte >> 4), platform::hexDigit(byte)};
}

// Joins the pieces before decoding, since a character may be split between two of them. The count
// ends the walk, not a null pointer.
void appendChain(std::string& text, const LfdsDataChain& chain, int type) {
  std::string bytes;
  const LfdsDataPiece* piece = chain.first;
  for (int i = 0; i < chain.count; ++i, piece = piece->next)
    bytes.append(static_cast<const char*>(piece->data), piece->bytes);
  if (type == LFDS_TYPE_LONGVARBINARY) return appendBytes(text, bytes);
  if (type == LFDS_TYPE_LONGVARCHAR) return void(text += bytes);
  // What remains is wide text. An odd last byte is dropped: five bytes make two units.
  std::u16string units(bytes.size() / sizeof(char16_t), 0);
  std::memcpy(units.data(), bytes.data(), units.size() * sizeof(char16_t));
  platform::appendUtf8(text, units);
}

}  // namespace

// The order matters: function table, environment, settings, then LFDS_init(), which starts the
// engine with those settings. Log file and option are kept because every Connection passes them on
// for itself.
Engine::Engine(const EngineOptions& options) : hasProviderModule_(!options.providerModule.empty()) {
  LFDS_GetFunctions(nullptr, &api_);
  // Without an environment there is no handle to read an error from, hence the plain exception.
  if (api_.LFDS_alloc_env(&handle_) != LFDS_SUCCESS) throw std::bad_alloc();
  SqlEngineConfig config = options.config;
  if (!options.cacheFolder.empty()) config.cachePath = options.cacheFolder.c_str();
  auto set = [&](int key, const void* value, int64_t number) {
    check(api_.LFDS_set_env_info(handle_, key, value, LFDS_NTS, number));
  };
  try {
    set(LFDS_ENV_INFO_LOGFILE, options.traceFile.c_str(), 0);
    set(LFDS_ENV_INFO_LOGOPTION, nullptr, options.traceOption);
    set(LFDS_ENV_INFO_MODE, nullptr, LFDS_MODE_LOCAL);
    set(LFDS_ENV_INFO_SQL_ENGINE_CONFIG, &config, 0);
    check(api_.LFDS_init(handle_, u"", toUtf16(options.configurationFile).c_str(),
                         toUtf16(options.providerModule).c_str()));
  } catch (...) {
    // The destructor does not run when a constructor throws, so the environment is freed here.
    // check() has already read the error records by then.
    api_.LFDS_free_env(handle_);
    throw;
  }
  traceFile_ = options.traceFile;
  traceOption_ = options.traceOption;
}

Engine::~Engine() {
  api_.LFDS_exit(handle_);
  api_.LFDS_free_env(handle_);
}

// Drains the records from the inside out: statement, connection, environment. The first one found
// supplies state, native code and message, and the text of the exception lists them all, one to a
// line.
EngineError Engine::takeErrors(LfdsConn* connection, LfdsStmt* statement) const {
  EngineError first("");
  std::string lines;
  char16_t state[LFDS_SQLSTATE_SIZE], message[LFDS_MESSAGE_SIZE];
  auto take = [&](LfdsConn* ofConnection, LfdsStmt* ofStatement) {
    // Relies on LFDS_error() to hand out a further record at each call, until it returns something
    // other than success.
    for (int32_t native; api_.LFDS_error(handle_, ofConnection, ofStatement, state, &native,
                                         message) == LFDS_SUCCESS;) {
      const std::string sqlState = platform::toUtf8(state), text = platform::toUtf8(message);
      lines += (first.count ? "\n" : "") + sqlState + " " + text;
      if (first.count++) continue;
      first.sqlState = sqlState;
      first.nativeError = native;
      first.message = text;
    }
  };
  if (statement) take(connection, statement);
  if (connection) take(connection, nullptr);
  take(nullptr, nullptr);
  // A runtime_error cannot change its text, so the base part of the object is replaced as a whole.
  static_cast<std::runtime_error&>(first) =
      std::runtime_error(first.count ? lines : "a failure without an error record");
  return first;
}

Connection::Connection(const Engine& engine, const ConnectOptions& options) : engine_(engine) {
  // A temporary connection opens the folder with LFCSV and closes again at the end of this
  // statement, before the real one is allocated.
  if (options.withSchemaFiles) Connection(engine, {.folder = options.folder, .provider = "LFCSV"});
  const LfdsFunctionTable& api = engine.api();
  engine.check(api.LFDS_alloc_connect(engine.handle(), &handle_));
  // An explicit provider wins; otherwise the choice depends on whether the engine was given a
  // provider module.
  const std::string provider = !options.provider.empty()    ? options.provider
                               : engine.hasProviderModule() ? "DAMIP"
                                                            : "LFCSV";
  try {
    // The log settings go in before connecting, and their status is not checked.
    api.LFDS_set_connect_info(handle_, LFDS_CONN_INFO_LOGFILE, engine.traceFile_.c_str(), LFDS_NTS,
                              0);
    api.LFDS_set_connect_info(handle_, LFDS_CONN_INFO_LOGOPTION, nullptr, 0, engine.traceOption_);
    engine.check(
        api.LFDS_connect(handle_, u"test", toUtf16(options.user).c_str(),
                         toUtf16(options.password).c_str(), u"", toUtf16(provider).c_str(),
                         toUtf16(options.folder).c_str(), u"", toUtf16(options.properties).c_str(),
                         toUtf16(options.customProperties).c_str(), nullptr),
        handle_);
  } catch (...) {
    // As in Engine, no destructor follows a throw here. The handle must last until check() has
    // read its errors, so it is freed afterwards.
    api.LFDS_free_connect(handle_);
    throw;
  }
}

Connection::~Connection() {
  engine_.api().LFDS_disconnect(handle_);
  engine_.api().LFDS_free_connect(handle_);
}

int64_t Connection::execute(std::string_view sql) { return Statement(*this, sql).execute(); }

std::vector<std::string> Connection::rows(std::string_view sql) {
  Statement statement(*this, sql);
  statement.execute();
  return statement.rows();
}

// Fetches the rows too, so that errors which appear only while reading are caught. Success gives
// an error with an empty text; exceptions of other types pass through.
EngineError Connection::errorOf(std::string_view sql) {
  try {
    rows(sql);
    return EngineError("");
  } catch (const EngineError& error) {
    return error;
  }
}

Statement::Statement(Connection& connection)
    : engine_(connection.engine()), api_(engine_.api()), connection_(connection.handle()) {
  engine_.check(api_.LFDS_alloc_stmt(connection_, &handle_), connection_);
}

// Once the delegated constructor is done, the destructor runs even if prepare() throws, so the
// handle is not leaked.
Statement::Statement(Connection& connection, std::string_view sql) : Statement(connection) {
  prepare(sql);
}

Statement::~Statement() { api_.LFDS_free_stmt(handle_); }

void Statement::prepare(std::string_view sql) {
  // The new text has not been executed, so closeCursor() must have nothing to close for it.
  executed_ = false;
  check(api_.LFDS_prepare_stmt(handle_, toUtf16(sql).c_str()));
}

void Statement::closeCursor() {
  // A cursor exists only after an execution that yields columns. The exchange clears the flag
  // first, so a second call does nothing.
  if (std::exchange(executed_, false) && columnCount()) check(api_.LFDS_close_cursor(handle_));
}

void Statement::bind(int marker, std::optional<std::string_view> value, int16_t type) {
  closeCursor();
  // The copy provides the terminating null that a string_view may lack. A null value is passed as
  // an empty text with LFDS_NULL_DATA as its indicator.
  const std::string text(value.value_or(""));
  check(api_.LFDS_init_param(handle_, marker, value ? 0 : LFDS_NULL_DATA, text.c_str(), type,
                             text.size()));
}

int64_t Statement::execute() {
  closeCursor();
  int64_t count = 0;
  check(api_.LFDS_execute_stmt(handle_, &count));
  // Set after the check, so a failed execution leaves no cursor to be closed.
  executed_ = true;
  return count;
}

int64_t Statement::execute(std::string_view sql) {
  closeCursor();
  int64_t count = 0;
  check(api_.LFDS_execute_immed_stmt(handle_, toUtf16(sql).c_str(), &count));
  executed_ = true;
  return count;
}

int Statement::columnCount() const {
  int32_t count = 0;
  check(api_.LFDS_get_numcols(handle_, &count));
  return count;
}

bool Statement::fetch() {
  LFDS_STATUS status;
  // The end of a block is neither a row nor an error; the next call goes on with the following
  // block.
  do status = api_.LFDS_fetch_row(handle_);
  while (status == LFDS_END_OF_BLOCK);
  if (status == LFDS_NO_DATA) return false;
  check(status);
  return true;
}

// Returns false for a null and leaves the text alone, so the caller chooses how to show it.
bool Statement::appendValue(int column, std::string& text) const {
  int16_t type = 0, indicator = 0;
  const void* value = nullptr;
  int64_t length = 0;
  check(api_.LFDS_get_colval(handle_, column, 0, &type, &indicator, &value, &length));
  if (indicator == LFDS_NULL_DATA) return false;
  switch (type) {
    case LFDS_TYPE_BIT:
    case LFDS_TYPE_TINYINT: appendNumber<uint8_t>(text, value); break;
    case LFDS_TYPE_SMALLINT: appendNumber<int16_t>(text, value); break;
    case LFDS_TYPE_INTEGER: appendNumber<int32_t>(text, value); break;
    case LFDS_TYPE_REAL: appendNumber<float>(text, value); break;
    case LFDS_TYPE_FLOAT:
    case LFDS_TYPE_DOUBLE: appendNumber<double>(text, value); break;
    case LFDS_TYPE_CHAR:
    case LFDS_TYPE_VARCHAR:
    case LFDS_TYPE_NUMERIC:
    case LFDS_TYPE_DECIMAL:
    // Exact numerics and 64-bit integers arrive as null-terminated text, like the character types.
    case LFDS_TYPE_BIGINT: text += static_cast<const char*>(value); break;
    case LFDS_TYPE_WCHAR:
    case LFDS_TYPE_WVARCHAR: platform::appendUtf8(text, static_cast<const char16_t*>(value)); break;
    case LFDS_TYPE_DATE:
    case LFDS_TYPE_TIME:
    case LFDS_TYPE_TIMESTAMP:
      appendDateTime(text, *static_cast<const LfdsDateTime*>(value), type);
      break;
    case LFDS_TYPE_BINARY:
    case LFDS_TYPE_VARBINARY:
      // Binary data may contain zero bytes, so the length decides here and not a terminator.
      appendBytes(text, {static_cast<const char*>(value), static_cast<size_t>(length)});
      break;
    case LFDS_TYPE_LONGVARCHAR:
    case LFDS_TYPE_WLONGVARCHAR:
    case LFDS_TYPE_LONGVARBINARY:
      appendChain(text, *static_cast<const LfdsDataChain*>(value), type);
      // The chain has been copied into the text by now and is given back to the engine; the other
      // types need no such call.
      check(api_.LFDS_free_colval(handle_, type, value));
      break;
    default: text += "(a value of type " + std::to_string(type) + ")";
  }
  return true;
}

std::vector<std::string> Statement::rows() {
  std::vector<std::string> rows;
  const int columns = columnCount();
  // Without columns there is no cursor, so nothing is fetched. A row of 1, null and x becomes
  // "1|NULL|x".
  while (columns && fetch()) {
    std::string& row = rows.emplace_back();
    for (int column = 0; column < columns; ++column) {
      if (column) row += '|';
      if (!appendValue(column, row)) row += "NULL";
    }
  }
  return rows;
}

}  // namespace support
