// SQLSetConnectAttr and SQLGetConnectAttr. Every attribute that is set is also remembered, and a
// connect applies the remembered ones: that is how they can be set beforehand. Statement attributes
// set here become the defaults of new statements and reach the existing ones.
#include <algorithm>

#include "odbc/framework/connection/translation_library.h"
#include "odbc/framework/statement/statement.h"
#include "odbc/framework/transactions/enlistment.h"
#include "platform/text.h"

namespace odbc {
namespace {

// The protocol counts the sets of an array in 32 bits.
constexpr SQLULEN kMaxParameterRows = INT32_MAX;
// Numbers below this count as statement attributes; isStatementAttribute adds the one exception
// above it.
constexpr SQLINTEGER kFirstConnectionAttribute = 100;
// The values of kAttrWideEncoding; any other stands for the application's code page.
constexpr SQLULEN kWideIsUtf16 = 1;
constexpr SQLULEN kWideIsUtf8 = 2;

// One attribute that is kept as a plain 32-bit number. A null needs means that it depends on no
// capability of the driver.
struct NumberAttribute {
  SQLINTEGER attribute;
  SQLUINTEGER ConnectionAttributes::*field;
  bool DriverCapabilities::*needs = nullptr;
};
// Setting and getting both go through this table, so a row is enough to make a number settable and
// readable, provided that no earlier test or case in setConnectAttrValue and getConnectAttrValue
// claims the attribute.
constexpr NumberAttribute kNumberAttributes[] = {
    {SQL_ATTR_ACCESS_MODE, &ConnectionAttributes::accessMode},
    {SQL_ATTR_TXN_ISOLATION, &ConnectionAttributes::isolation},
    {SQL_ATTR_PACKET_SIZE, &ConnectionAttributes::packetSize},
    {SQL_ATTR_LOGIN_TIMEOUT, &ConnectionAttributes::loginTimeout,
     &DriverCapabilities::loginTimeoutSupported},
    {SQL_ATTR_CONNECTION_TIMEOUT, &ConnectionAttributes::connectionTimeout,
     &DriverCapabilities::connectionTimeoutSupported},
};

// Null, with HYC00, for any other attribute and for one that the driver lacks.
SQLUINTEGER* numberAttribute(BaseConnection& connection, SQLINTEGER attribute) {
  for (const NumberAttribute& known : kNumberAttributes) {
    // A row whose capability is missing is passed over like an unknown attribute, which is why
    // both end in the same HYC00.
    if (known.attribute == attribute && (!known.needs || connection.*known.needs)) {
      return &(connection.attributes.*known.field);
    }
  }
  basePostError(SqlState::kHYC00);
  return nullptr;
}

// SQL_ATTR_METADATA_ID is numbered far above the limit but belongs to statements as well. Some
// descriptor attributes are below the limit too, so callers have to ask isDescriptorAttribute
// first.
bool isStatementAttribute(SQLINTEGER attribute) {
  return attribute < kFirstConnectionAttribute || attribute == SQL_ATTR_METADATA_ID;
}

// These live in descriptors, of which a connection has none.
bool isDescriptorAttribute(SQLINTEGER attribute) {
  // The range takes in the pointers and sizes of both arrays, SQL_ATTR_PARAMSET_SIZE among them.
  // SQL_ROWSET_SIZE lies outside it and so can be set on a connection.
  return attribute == SQL_ATTR_ROW_BIND_TYPE || attribute == SQL_ATTR_APP_ROW_DESC ||
         attribute == SQL_ATTR_APP_PARAM_DESC ||
         (attribute >= SQL_ATTR_PARAM_BIND_OFFSET_PTR && attribute <= SQL_ATTR_ROW_ARRAY_SIZE);
}

// The connecting itself uses these, so setConnectAttr refuses them once connected, and
// applyBufferedNow picks them for the pass before the driver connects.
bool isSetBeforeConnecting(SQLINTEGER attribute) {
  return attribute == SQL_ATTR_LOGIN_TIMEOUT || attribute == SQL_ATTR_PACKET_SIZE;
}

// A choice and the bits of an information type that offer it.
struct Offer {
  SQLULEN value;
  uint32_t bits;
};

// The order of the choices is the order of preference. One common bit is enough for a choice that
// lists several.
SQLULEN firstOffered(uint32_t offered, std::initializer_list<Offer> choices, SQLULEN fallback) {
  for (const Offer& choice : choices) {
    if (offered & choice.bits) return choice.value;
  }
  return fallback;
}

// Replaces a concurrency that is not offered by the next best one. Locks give way to row versions
// and then to values, while the two optimistic kinds stand in for each other and do not turn into
// locks. With nothing suitable the cursor becomes read-only.
SQLULEN nearestConcurrency(SQLULEN wanted, uint32_t offered) {
  constexpr Offer kLock{SQL_CONCUR_LOCK, SQL_SCCO_LOCK};
  constexpr Offer kVersions{SQL_CONCUR_ROWVER, SQL_SCCO_OPT_ROWVER};
  constexpr Offer kValues{SQL_CONCUR_VALUES, SQL_SCCO_OPT_VALUES};
  switch (wanted) {
    case SQL_CONCUR_LOCK:
      return firstOffered(offered, {kLock, kVersions, kValues}, SQL_CONCUR_READ_ONLY);
    case SQL_CONCUR_ROWVER:
      return firstOffered(offered, {kVersions, kValues}, SQL_CONCUR_READ_ONLY);
    case SQL_CONCUR_VALUES:
      return firstOffered(offered, {kValues, kVersions}, SQL_CONCUR_READ_ONLY);
    default: return wanted;
  }
}

// Steps down from dynamic to keyset to static to forward-only until the data source offers the
// type. If offered is 3, which is forward-only and keyset, a dynamic cursor becomes a keyset one,
// but a static one becomes forward-only unless staticToKeyset is set.
SQLULEN nearestCursorType(SQLULEN wanted, uint32_t offered, bool staticToKeyset) {
  constexpr Offer kDynamic{SQL_CURSOR_DYNAMIC, SQL_SO_DYNAMIC | SQL_SO_MIXED};
  constexpr Offer kKeyset{SQL_CURSOR_KEYSET_DRIVEN, SQL_SO_KEYSET_DRIVEN};
  constexpr Offer kStatic{SQL_CURSOR_STATIC, SQL_SO_STATIC};
  constexpr SQLULEN kForward = SQL_CURSOR_FORWARD_ONLY;
  switch (wanted) {
    case SQL_CURSOR_DYNAMIC: return firstOffered(offered, {kDynamic, kKeyset, kStatic}, kForward);
    case SQL_CURSOR_KEYSET_DRIVEN: return firstOffered(offered, {kKeyset, kStatic}, kForward);
    case SQL_CURSOR_STATIC:
      // Without staticToKeyset the second choice repeats the first, so it changes nothing.
      return firstOffered(offered, {kStatic, staticToKeyset ? kKeyset : kStatic}, kForward);
    default: return kForward;
  }
}

}  // namespace

// Checks what depends on being connected, then applies the value at once if there is a connection,
// and finally remembers it. Before connecting, the value itself is hardly checked: one that the
// driver lacks shows up only as a warning of the connect.
ReturnCode BaseConnection::setConnectAttr(SQLINTEGER attribute, SQLPOINTER value,
                                          SQLINTEGER length) {
  return call(SQL_API_SQLSETCONNECTOPTION, [&] {
    const bool translation =
        attribute == SQL_ATTR_TRANSLATE_LIB || attribute == SQL_ATTR_TRANSLATE_OPTION;
    // Connected, this refuses what only the connecting can use; unconnected, it refuses the
    // translation attributes.
    if (connected ? isSetBeforeConnecting(attribute) : translation) {
      return postFailure(SqlState::kHY011);
    }
    // This returns before the remembering below, so the attribute is not applied again by a
    // connect. It takes effect although the call reports an error.
    if (attribute == SQL_ATTR_ANSI_APP) {
      attributes.narrowResultTypes = attributeNumber(value) == SQL_AA_TRUE;
      if (!uses(Workaround::kNarrowForWide))
        attributes.narrowForWide = attributes.narrowResultTypes;
      // The refusal tells the driver manager that both kinds of application may share connections.
      return postFailure(SqlState::kHYC00);
    }

    BaseBufferedAttr setting{attribute, value, length};
    if (attribute == SQL_ATTR_TRANSLATE_LIB || attribute == SQL_ATTR_CURRENT_CATALOG) {
      // The length is in bytes but the text is counted in 16-bit units: 10 bytes are 5 units.
      // SQL_NTS is negative too and has to be let through.
      if (length < 0 && length != SQL_NTS) return postFailure(SqlState::kHY090);
      setting.text = BaseInStringW(value, length == SQL_NTS ? SQL_NTS : length / 2);
    }
    // Applying comes before remembering, so a refused value leaves the one remembered earlier in
    // place for the next connect.
    if (connected && !applyConnectAttr(setting)) return false;
    // A transaction is not one to be joined again by a later connect.
    if (connected && (attribute == SQL_ATTR_ENLIST_IN_DTC || attribute == SQL_ATTR_ENLIST_IN_XA)) {
      return true;
    }
    // An attribute is remembered once, at the place of its latest setting: A, B and then A again
    // leaves B, A. The order matters at a connect, because the check of SQL_ATTR_USE_BOOKMARKS
    // looks at the cursor type set so far.
    std::erase_if(bufferedAttributes_, [&](auto& old) { return old.attribute == attribute; });
    bufferedAttributes_.push_back(std::move(setting));
    return true;
  });
}

// A connect applies the remembered attributes twice: before the driver connects, those that affect
// the connecting, and afterwards the others. The encodings apply both times.
bool BaseConnection::applyBufferedNow(bool isConnected, SQLINTEGER attribute) {
  if (attribute == kAttrWideEncoding || attribute == kAttrNarrowEncoding) return true;
  // Before the driver connects, isConnected is false and only the attributes of
  // isSetBeforeConnecting pass; afterwards it is true and only the others do.
  return isSetBeforeConnecting(attribute) != isConnected;
}

// The predicate does the work: it applies each setting that is due and asks for the removal of
// those that fail. Settings that are not due or that succeed stay for the next connect. Nothing
// called from here may change bufferedAttributes_ while it is being walked.
void BaseConnection::applyBufferedAttributes() {
  std::erase_if(bufferedAttributes_, [&](const BaseBufferedAttr& setting) {
    if (!applyBufferedNow(connected, setting.attribute)) return false;
    // Marks where the records of this setting begin, so that those of earlier settings are left
    // alone.
    const size_t watermark = diagnostics.size();
    if (applyConnectAttr(setting)) return false;
    // A setting that fails must not fail the connect, so its errors become warnings, with IM006
    // added to say that setting an attribute failed.
    diagnostics.demoteSince(watermark);
    basePostWarning(SqlState::kIM006);
    diagnostics.moveLastTo(watermark);
    return true;
  });
}

// Makes the checks that need the state of the transaction before setConnectAttrValue stores
// anything. Both setConnectAttr, when connected, and applyBufferedAttributes come through here.
bool BaseConnection::applyConnectAttr(const BaseBufferedAttr& setting) {
  const SQLULEN number = attributeNumber(setting.value);
  if (setting.attribute == SQL_ATTR_AUTOCOMMIT) {
    // Held until the new mode is stored, so that the commit and the change are one step for
    // whoever takes the same lock.
    const std::lock_guard held(transactionLock_);
    // Any value but SQL_AUTOCOMMIT_OFF counts as on. Setting the present mode again neither
    // commits nor asks the driver.
    if ((number != SQL_AUTOCOMMIT_OFF) == autocommit) return true;
    const auto capable = infoNumber(SQL_TXN_CAPABLE);
    if (!capable) return false;
    if (capable == SQL_TC_NONE) return postFailure(SqlState::kHYC00);
    if (transactionOpen) {
      // The open transaction has to end before the mode changes. If the commit fails, the mode and
      // transactionOpen stay as they are.
      if (!driverEndTran(SQL_COMMIT)) return false;
      transactionOpen = false;
      basePostWarning(SqlState::k01000, message::kCommittedForAutocommit);
    }
    return setConnectAttrValue(setting.attribute, setting.value, setting.length);
  }
  if (setting.attribute == SQL_ATTR_TXN_ISOLATION) {
    // The test for one bit clears the lowest: 8 & 7 is 0, so serializable passes, whereas 6 & 5
    // leaves 4 and is refused. Zero shares no bit with the offer and fails as well.
    const auto offered = infoNumber(SQL_TXN_ISOLATION_OPTION);
    if (!offered) return false;
    // A level is exactly one of the bits that are offered.
    if (!(number & *offered) || (number & (number - 1))) return postFailure(SqlState::kHYC00);
    // The level cannot change under a transaction that is open or whose outcome an enlistment
    // still awaits.
    if (transactionOpen || enlistment_->awaitsOutcome()) return postFailure(SqlState::kHY011);
  }
  if (!setting.text) return setConnectAttrValue(setting.attribute, setting.value, setting.length);
  // The value is passed on as a writable pointer, so it gets a copy, and the remembered text stays
  // intact for later connects. The copy ends in a null, hence SQL_NTS.
  std::u16string text = *setting.text;
  return setConnectAttrValue(setting.attribute, text.data(), SQL_NTS);
}

// Stores one value or hands it to the part that owns it. The descriptor test comes first because
// SQL_ATTR_ROW_ARRAY_SIZE, for one, would also pass as a statement attribute. The length is not
// needed, as text arrives null-terminated.
bool BaseConnection::setConnectAttrValue(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER) {
  const SQLULEN number = attributeNumber(value);
  if (isDescriptorAttribute(attribute)) return postFailure(SqlState::kHY092);
  if (isStatementAttribute(attribute)) return setStatementDefault(attribute, number);
  switch (attribute) {
    case SQL_ATTR_AUTOCOMMIT: autocommit = number != SQL_AUTOCOMMIT_OFF; return true;
    case SQL_ATTR_TRANSLATE_LIB: return loadTranslationLibrary(BaseInStringW(value, SQL_NTS));
    case SQL_ATTR_TRANSLATE_OPTION: translationOption_ = number; return true;
    case SQL_ATTR_QUIET_MODE:
      // Null is a setting of its own, so noQuietWindow records it; a later window clears the flag
      // again.
      attributes.quietWindow = value;
      attributes.noQuietWindow = !value;
      return true;
    case kAttrModifySql: settings.modifySql = number != 0; return true;
    case kAttrWideEncoding:
    case kAttrNarrowEncoding: return setEncoding(attribute, number);
    case SQL_ATTR_ENLIST_IN_DTC:
      return enlistment_->setTransaction(static_cast<platform::Transaction*>(value));
    // Only whether the pointer is null counts here.
    case SQL_ATTR_ENLIST_IN_XA: return enlistment_->setXa(value != nullptr);
  }
  // What has neither a case above nor a usable row in the table, SQL_ATTR_CURRENT_CATALOG among
  // them, ends here with HYC00.
  SQLUINTEGER* field = numberAttribute(*this, attribute);
  if (field) *field = number;
  return field != nullptr;
}

bool BaseConnection::setEncoding(SQLINTEGER attribute, SQLULEN value) {
  if (!wideResultTypes) return postFailure(SqlState::kHYC00);
  if (attribute == kAttrNarrowEncoding) {
    constexpr SQLULEN kHighestMode = 4;
    // A number above 4 selects the code page, and getConnectAttr then returns that mode, not the
    // number that was set.
    encodings.unicodeMode = value <= kHighestMode ? UnicodeMode(value) : UnicodeMode::kCodePage;
  } else if (value == kWideIsUtf16) {
    // The variant and the encoding describe the same choice and have to change together.
    encodings.unicodeVariant = UnicodeMode::kUtf16;
    encodings.wideEncoding = kCodePageUtf16Le;
  } else if (value == kWideIsUtf8) {
    encodings.unicodeVariant = UnicodeMode::kUtf8;
    encodings.wideEncoding = kCodePageUtf8;
  } else {
    encodings.unicodeVariant = UnicodeMode::kCodePage;
    encodings.wideEncoding = encodings.appCodePage;
  }
  // Statements that exist already have to follow the change, not just new ones.
  for (const auto& statement : statements()) statement->refreshEncodings();
  return true;
}

ReturnCode BaseConnection::getConnectAttr(SQLINTEGER attribute, BaseOutString output) {
  return call(SQL_API_SQLGETCONNECTATTR, [&]() -> ReturnCode {
    // Even an attribute that is remembered for the next connect cannot be read before it.
    if (!connected) return ReturnCode::kNoData;
    constexpr SQLINTEGER kScratchBytes = 1024;
    // With no buffer, the value goes to scratch space, so that the code below can store without
    // testing for null.
    std::vector<char> scratch(output.buffer ? 0 : kScratchBytes);
    if (!output.buffer) {
      output.buffer = scratch.data();
      output.bufferLength = kScratchBytes;
    }
    // A data source without catalogs answers with an empty name instead of an error. If the lookup
    // fails, the result is empty, which does not equal 0, and the normal path goes on.
    if (attribute == SQL_ATTR_CURRENT_CATALOG && uses(Workaround::kEmptyCatalogName) &&
        infoNumber(SQL_MAX_CATALOG_NAME_LEN) == 0u) {
      output.setTextBytes(u"");
      return ReturnCode::kSuccess;
    }
    return successIf(getConnectAttrValue(attribute, output));
  });
}

bool BaseConnection::getConnectAttrValue(SQLINTEGER attribute, BaseOutString& output) {
  const auto give = [&](SQLUINTEGER number) {
    storeValue(output.buffer, number);
    return true;
  };
  // The number is worked out by the caller even if supported is false, so its expression must be
  // valid in that case too.
  const auto giveIf = [&](bool supported, SQLUINTEGER number) {
    return supported ? give(number) : postFailure(SqlState::kHYC00);
  };
  if (isDescriptorAttribute(attribute)) return postFailure(SqlState::kHY092);
  if (isStatementAttribute(attribute)) {
    // A limit of 0 still counts as supported; only the absence of one gives HYC00.
    return giveIf(stmtOptionLimit(attribute).has_value(), statementDefaults().get(attribute));
  }
  switch (attribute) {
    case SQL_ATTR_AUTOCOMMIT: return give(autocommit);
    case SQL_ATTR_TRANSLATE_LIB:
      output.setTextBytes(translation_ ? platform::toUtf16(translation_->path()) : u"");
      return true;
    case SQL_ATTR_TRANSLATE_OPTION: return give(translationOption_);
    case SQL_ATTR_QUIET_MODE: storeValue(output.buffer, attributes.quietWindow); return true;
    case kAttrModifySql: return give(settings.modifySql);
    case kAttrWideEncoding:
      // UnicodeMode counts from 1; this attribute's values are 0, kWideIsUtf16 and kWideIsUtf8.
      return giveIf(wideResultTypes, static_cast<SQLUINTEGER>(encodings.unicodeVariant) - 1);
    case kAttrNarrowEncoding:
      return giveIf(wideResultTypes, static_cast<SQLUINTEGER>(encodings.unicodeMode));
    // Either way of enlisting is enough for the question to be answered.
    case SQL_ATTR_ENLIST_IN_DTC:
      if (!driverEnlistsInDtc && !xaEnlistment) return postFailure(SqlState::kHYC00);
      storeValue(output.buffer, enlistment_->outstandingTransaction());
      return true;
    case SQL_ATTR_ENLIST_IN_XA: return giveIf(xaEnlistment, enlistment_->kind() == Enlistment::kXa);
    case SQL_ATTR_CONNECTION_DEAD: return give(SQL_CD_FALSE);
  }
  const SQLUINTEGER* field = numberAttribute(*this, attribute);
  return field && give(*field);
}

// Returns a copy, so that callers can work with the defaults after the lock is released.
StatementAttributes BaseConnection::statementDefaults() const {
  const std::lock_guard held(listLock_);
  return statementDefaults_;
}

// The value is adjusted first, so the default and the statements get what the data source can do,
// not what was asked for.
bool BaseConnection::setStatementDefault(SQLINTEGER attribute, SQLULEN value) {
  if (!adjustStmtOption(attribute, value, statementDefaults(), message::kMaxLengthLowered)) {
    return false;
  }
  // adjustStmtOption has turned the value into a cursor type, so it must be stored as one.
  if (attribute == SQL_ATTR_CURSOR_SCROLLABLE) attribute = SQL_ATTR_CURSOR_TYPE;
  {
    // The scope ends before the statements are visited, so listLock_ is not held here while one of
    // their own locks is taken.
    const std::lock_guard held(listLock_);
    statementDefaults_.set(attribute, value);
  }
  // Stops at the first statement that refuses. The default and the statements before it keep the
  // new value.
  return std::ranges::all_of(statements(), [&](const auto& statement) {
    const HandleLock held = statement->lock();
    return statement->setStmtOption(attribute, attributePointer(value), 0);
  });
}

// No value means that the attribute is not supported, 0 that it has no upper limit, and any other
// number is the highest value allowed.
std::optional<SQLULEN> BaseConnection::stmtOptionLimit(SQLINTEGER attribute) const {
  const auto supportedIf = [](bool supported, SQLULEN limit = 0) {
    return supported ? std::optional(limit) : std::nullopt;
  };
  switch (attribute) {
    case SQL_ATTR_QUERY_TIMEOUT:
      return supportedIf(queryTimeoutSupported, statementLimits.queryTimeout);
    case SQL_ATTR_MAX_ROWS: return statementLimits.maxRows;
    case SQL_ATTR_MAX_LENGTH: return statementLimits.maxLength;
    case SQL_ATTR_ASYNC_ENABLE: return supportedIf(asyncSupported);
    case SQL_ROWSET_SIZE:
    case SQL_ATTR_ROW_ARRAY_SIZE: return statementLimits.rowsetSize;
    case SQL_ATTR_PARAMSET_SIZE: return kMaxParameterRows;
    // There is something to simulate only if the driver lacks positioned updates or deletes.
    case SQL_ATTR_SIMULATE_CURSOR: return supportedIf(!positionedUpdate || !positionedDelete);
    case SQL_ATTR_CURSOR_SCROLLABLE:
    case SQL_ATTR_USE_BOOKMARKS:
    case SQL_GET_BOOKMARK:
    case SQL_ATTR_FETCH_BOOKMARK_PTR: return supportedIf(hasScrollableCursors());
    case SQL_ATTR_NOSCAN:
    case SQL_ATTR_CURSOR_TYPE:
    case SQL_ATTR_CONCURRENCY:
    case SQL_ATTR_KEYSET_SIZE:
    case SQL_ATTR_RETRIEVE_DATA:
    case SQL_ATTR_IMP_ROW_DESC:
    case SQL_ATTR_IMP_PARAM_DESC:
    case SQL_ATTR_METADATA_ID: return 0;
    // Lets the remaining descriptor attributes through for statements; the connection's own
    // functions have refused them before they ask.
    default: return supportedIf(isDescriptorAttribute(attribute));
  }
}

// Replaces the value by the nearest possible one and warns with 01S02 if that differs. It returns
// false only where the attribute is not supported or the driver's answer cannot be had.
bool BaseConnection::adjustStmtOption(SQLINTEGER attribute, SQLULEN& value,
                                      const StatementAttributes& current, MessageId aboveLimit) {
  const std::optional<SQLULEN> limit = stmtOptionLimit(attribute);
  if (!limit) return postFailure(SqlState::kHYC00);
  // With a limit of 10000, a rowset size of 20000 becomes 10000. The zero test keeps "no limit"
  // from lowering everything to 0.
  if (*limit && value > *limit) {
    basePostWarning(SqlState::k01S02, aboveLimit);
    value = *limit;
  }
  // Returns true even when it warns, so it can end a condition.
  const auto settleOn = [&](SQLULEN possible) {
    if (possible != value) basePostWarning(SqlState::k01S02);
    value = possible;
    return true;
  };
  switch (attribute) {
    case SQL_ATTR_CONCURRENCY: {
      const auto offered = infoNumber(SQL_SCROLL_CONCURRENCY);
      return offered && settleOn(nearestConcurrency(value, *offered));
    }
    case SQL_ATTR_CURSOR_TYPE: {
      const auto offered = infoNumber(SQL_SCROLL_OPTIONS);
      return offered && settleOn(nearestCursorType(value, *offered, settings.staticToKeyset));
    }
    case SQL_ATTR_CURSOR_SCROLLABLE: {
      // The value leaves here as a cursor type: the present one if that scrolls, else the best
      // there is.
      if (value == SQL_NONSCROLLABLE) return true;  // which is SQL_CURSOR_FORWARD_ONLY too
      value = current.cursorType;
      if (value != SQL_CURSOR_FORWARD_ONLY) return true;
      const auto offered = infoNumber(SQL_SCROLL_OPTIONS);
      if (!offered) return false;
      // The last argument matters only when a static cursor is asked for, so it has no effect
      // here. An offer of 3 gives a keyset cursor, and an offer of 1 leaves forward-only with the
      // warning.
      value = nearestCursorType(SQL_CURSOR_DYNAMIC, *offered, false);
      if (value == SQL_CURSOR_FORWARD_ONLY) basePostWarning(SqlState::k01S02);
      return true;
    }
    case SQL_ATTR_USE_BOOKMARKS:
      // An unknown value keeps the present setting. A known one stays only if the current cursor
      // type offers bookmarks, so the cursor type has to be set first.
      if (value > SQL_UB_VARIABLE) return settleOn(current.useBookmarks);
      return cursorCapabilities(current.cursorType).offers(CursorCapabilities::kBookmarks) ||
             settleOn(SQL_UB_OFF);
    case SQL_ATTR_KEYSET_SIZE:
    // Zero is the one value possible for both, so any other is replaced with a warning.
    case SQL_ATTR_SIMULATE_CURSOR: return settleOn(0);
    default: return true;
  }
}

}  // namespace odbc
