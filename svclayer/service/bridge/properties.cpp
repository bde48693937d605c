// The items that a client reads and sets on a logon. Most are one question to the engine, in the
// terms of SQLGetInfo; kInformationItems says which question, and in what form its answer comes.
#include <algorithm>

#include "platform/scoped_value.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/protocol/information_items.h"
#include "svclayer/service/bridge/database_logon.h"

namespace svclayer {
namespace {

using namespace protocol;

constexpr int16_t kInfoOdbcSqlConformance = 15;
constexpr int16_t kInfoOuterJoins = 38;
constexpr int16_t kInfoTxnCapable = 46;
constexpr int16_t kInfoIntegrity = 73;
constexpr int16_t kInfoSubqueries = 95;

constexpr size_t kMaxInfoText = 4096;

// The characters that cannot be in a name. Both lists travel with their terminator.
#define SPECIAL_CHARACTERS u"!%^&*()-+={[}]|\\:;'<,>.?/~`\\\""
constexpr char16_t kInvalidCharacters[] = SPECIAL_CHARACTERS;
constexpr char16_t kInvalidFirstCharacters[] = u"0123456789" SPECIAL_CHARACTERS;

template <typename Number>
std::optional<Number> infoNumber(const BREMDBLOGON& database, int16_t infoType, Number preset = 0) {
  // With room to spare, in case an engine takes the type for a wider one.
  Number answer[4] = {preset};
  int16_t length;
  if (!database.warnUnless(ENGINE_CALL(database.environment, LFDS_get_ds_info, database.connection,
                                       infoType, answer, sizeof(Number), &length),
                           "LFDS_get_ds_info"))
    return std::nullopt;
  return answer[0];
}

bool infoStartsWithOneOf(const BREMDBLOGON& database, int16_t infoType,
                         std::u16string_view letters) {
  return infoText(database, infoType).value_or(u"").find_first_of(letters) == 0;
}

Value ask(const BREMDBLOGON& database, const InformationItem& item) {
  switch (item.form) {
    case ItemForm::kLong:
      return Value::ofInteger(infoNumber<int32_t>(database, item.infoType).value_or(0));
    case ItemForm::kShort:
      return Value::ofInteger(
          infoNumber<uint16_t>(database, item.infoType, item.preset).value_or(0));
    case ItemForm::kYesNo:
      return Value::ofInteger(infoStartsWithOneOf(database, item.infoType, u"Y"));
    case ItemForm::kText: break;
  }
  return Value::ofText(infoText(database, item.infoType).value_or(u""));
}

int32_t connectionNumber(const BREMDBLOGON& database, int32_t key) {
  int64_t number = 0;
  database.warnUnless(ENGINE_CALL(database.environment, LFDS_get_connect_info, database.connection,
                                  key, nullptr, 0, nullptr, &number),
                      "LFDS_get_connect_info");
  return number;
}

Value currentCatalog(const BREMDBLOGON& database) {
  char16_t text[kMaxInfoText + 1];
  text[0] = text[kMaxInfoText] = 0;
  int32_t length;
  database.warnUnless(ENGINE_CALL(database.environment, LFDS_get_connect_info, database.connection,
                                  LFDS_CONN_INFO_CURRENT_QUALIFIER, text,
                                  kMaxInfoText * sizeof *text, &length, nullptr),
                      "LFDS_get_connect_info");
  return Value::ofText(text);
}

// The next three restate ODBC's answers in the bits of OLE DB.
int32_t sqlSupport(const BREMDBLOGON& database) {
  constexpr int32_t kMinimum = 0x1, kCore = 0x2, kExtended = 0x4;
  constexpr int32_t kIntegrity = 0x8, kSql92Entry = 0x10, kEscapeClauses = 0x100;
  // Each of ODBC's three grammars includes those below it.
  constexpr int32_t kByConformance[] = {kMinimum, kMinimum | kCore, kMinimum | kCore | kExtended};
  const size_t conformance = infoNumber<uint16_t>(database, kInfoOdbcSqlConformance, 2).value_or(2);
  return (conformance < std::size(kByConformance) ? kByConformance[conformance] : 0) |
         kEscapeClauses | kSql92Entry |
         (infoStartsWithOneOf(database, kInfoIntegrity, u"Y") ? kIntegrity : 0);
}

int32_t subquerySupport(const BREMDBLOGON& database) {
  const int32_t bits = infoNumber<int32_t>(database, kInfoSubqueries).value_or(0);
  // Both have the same five bits, but correlated subqueries are ODBC's highest and OLE DB's lowest.
  return (bits & 0xF) << 1 | (bits >> 4 & 1);
}

int32_t transactionSupport(const BREMDBLOGON& database) {
  // For ODBC's answers: none, only DML, all, DDL commits, DDL is ignored.
  constexpr int32_t kByCapability[] = {0, 1, 8, 2, 4};
  const size_t capability = infoNumber<uint16_t>(database, kInfoTxnCapable).value_or(0);
  return capability < std::size(kByCapability) ? kByCapability[capability] : 0;
}

// The items that are more than one question. Null leaves the item to the table.
Value specialItem(const BREMLOGON& logon, int32_t id) {
  const BREMDBLOGON& database = *logon.database;
  const Settings& dataSource = logon.dataSource;
  const bool onlySelects = logon.readOnly == ReadOnlyMode::Select;
  constexpr auto number = Value::ofInteger;
  switch (id) {
    case kRSRVC_PID_READ_ONLY: return onlySelects ? number(1) : Value();
    case kRSRVC_PID_NAME_SEPARATOR: return Value::ofText(u".");
    case kRSRVC_PID_QUERY_TIMEOUT_SUPPORTED:
      return number(dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_QUERYTIMEOUT) >= 0);
    case kRSRVC_PID_KEYSETNAME:
      return Value::ofBytes(Value::kNarrowText, dataSource.text(kBREM_ATTRIB_BREMSOC_KEYSETNAME));
    case kRSRVC_PID_KEYSETSIZE: return number(dataSource.number(kBREM_ATTRIB_BREMSOC_KEYSETSIZE));
    case kRSRVC_PID_KEYSETOPTIONS:
      return number(dataSource.number(kBREM_ATTRIB_BREMSOC_KEYSETOPTIONS));
    case kRSRVC_PID_AUTOCOMMIT:
      return number(connectionNumber(database, LFDS_CONN_INFO_AUTOCOMMIT));
    case kRSRVC_PID_CURRENT_CATALOG: return currentCatalog(database);
    case kRSRVC_PID_OUTER_JOINS:
      return number(infoStartsWithOneOf(database, kInfoOuterJoins, u"YF"));
    case kRSRVC_PID_TXN_CAPABLE:
      return dataSource.text(kBREM_ATTRIB_BREMLF_IPTYPE) == kBuiltInStore ? number(1) : Value();
    case kRSRVC_PID_TXN_ISOLATION:
      return number(onlySelects ? 0 : connectionNumber(database, LFDS_CONN_INFO_TXN_ISOLATION));
    case kRSRVC_PID_DESCRIBE_PARAMETER:
      return number(dataSource.number(kBREM_ATTRIB_BREMDATASOURCE_DESCRIBEPARAM));
    case kRSRVC_PID_DEFAULT_DESCRIBEPARAM_ENCODING: return Value::ofText(u"");
    case kRSRVC_PID_UNSIGNED_TYPES_MAP: return number(database.types->unsignedTypesMap());
    case kRSRVC_PID_SQL_SUPPORT: return number(sqlSupport(database));
    case kRSRVC_PID_SUBQUERY_SUPPORT: return number(subquerySupport(database));
    case kRSRVC_PID_TRANSACTION_SUPPORT: return number(transactionSupport(database));
    case kRSRVC_PID_INVALID_NAME_CHARACTERS:
      return Value::ofText({kInvalidCharacters, std::size(kInvalidCharacters)});
    case kRSRVC_PID_INVALID_FIRST_NAME_CHARACTERS:
      return Value::ofText({kInvalidFirstCharacters, std::size(kInvalidFirstCharacters)});
    case kRSRVC_PID_DBMS_MAJOR_VERSION: return number(database.majorVersion);
    case kRSRVC_PID_DBMS_MINOR_VERSION: return number(database.minorVersion);
  }
  return {};
}

}  // namespace

std::optional<std::u16string> infoText(const BREMDBLOGON& database, int16_t infoType) {
  char16_t text[kMaxInfoText + 1];
  text[0] = text[kMaxInfoText] = 0;
  int16_t length;
  if (!database.warnUnless(ENGINE_CALL(database.environment, LFDS_get_ds_info, database.connection,
                                       infoType, text, kMaxInfoText * sizeof *text, &length),
                           "LFDS_get_ds_info"))
    return std::nullopt;
  return text;
}

Value BREMDB_GetLogonInfo(BREMLOGON& logon, int32_t id) {
  const platform::ScopedValue asking(logon.database->askedItem, std::optional(id));
  if (Value special = specialItem(logon, id); !special.isNull()) return special;
  const InformationItem* item =
      std::ranges::lower_bound(kInformationItems, id, {}, &InformationItem::id);
  if (item != std::end(kInformationItems) && item->id == id) {
    if (item->fixed) return Value::ofInteger(*item->fixed);
    if (item->infoType != kNoInfoType) return ask(*logon.database, *item);
  }
  SERVICE_TRACE(logon.trace, kTraceWarning, "BREMDB_GetLogonInfo : PID %d not handled", id);
  return {};
}

void BREMDB_SetLogonInfo(BREMLOGON& logon, int32_t id, const Value& value) {
  TraceScope scope(logon.trace);
  BREMDBLOGON& database = *logon.database;
  const auto set = [&](int32_t key, const std::u16string& text, int64_t number) {
    database.warnUnless(ENGINE_CALL(database.environment, LFDS_set_connect_info,
                                    database.connection, key, text.c_str(), text.size(), number),
                        "LFDS_set_connect_info");
  };
  const int64_t number = value.integer;
  switch (id) {
    case kRSRVC_PID_AUTOCOMMIT: return set(LFDS_CONN_INFO_AUTOCOMMIT, {}, number != 0);
    case kRSRVC_PID_CURRENT_CATALOG:
      return set(LFDS_CONN_INFO_CURRENT_QUALIFIER, value.wideText(), 0);
    case kRSRVC_PID_TXN_ISOLATION:
      return set(LFDS_CONN_INFO_TXN_ISOLATION, {},
                 number == 1 || number == 2 || number == 4 || number == 8 ? number : 0);
  }
  SERVICE_TRACE(logon.trace, kTraceWarning, "BREMDB_SetLogonInfo : PID %d not handled", id);
}

}  // namespace svclayer
