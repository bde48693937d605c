// The three ways to connect, and what a connection learns about its data source once it is made.
#include <algorithm>

#include "odbc/base/numbers.h"
#include "odbc/framework/connection/connect_attempts.h"

namespace odbc {
namespace {

using Operation = CursorCapabilities::Operation;

// What the framework does for a scrollable cursor when the driver's attributes lack the bit.
constexpr std::pair<uint32_t, Operation> kEmulable[] = {
    {SQL_CA1_POS_UPDATE, Operation::kUpdate},   {SQL_CA1_POS_DELETE, Operation::kDelete},
    {SQL_CA1_POS_REFRESH, Operation::kRefresh}, {SQL_CA1_POS_POSITION, Operation::kPosition},
    {SQL_CA1_BULK_ADD, Operation::kAdd},        {SQL_CA1_LOCK_NO_CHANGE, Operation::kLockNoChange},
    {SQL_CA1_BOOKMARK, Operation::kBookmarks},
};

// The type is also the index into cursors_. The attributes are information types to ask the driver
// for, not bit masks.
struct CursorInformation {
  SQLULEN cursorType;
  SQLUSMALLINT attributes1, attributes2;
};
constexpr CursorInformation kScrollableCursors[] = {
    {SQL_CURSOR_DYNAMIC, SQL_DYNAMIC_CURSOR_ATTRIBUTES1, SQL_DYNAMIC_CURSOR_ATTRIBUTES2},
    {SQL_CURSOR_STATIC, SQL_STATIC_CURSOR_ATTRIBUTES1, SQL_STATIC_CURSOR_ATTRIBUTES2},
    {SQL_CURSOR_KEYSET_DRIVEN, SQL_KEYSET_CURSOR_ATTRIBUTES1, SQL_KEYSET_CURSOR_ATTRIBUTES2},
};

// Each operation of the table lands in exactly one of the two sets. If only SQL_CA1_POS_UPDATE is
// set, kUpdate is native and the other six are emulated; with no bits at all, all seven are
// emulated.
CursorCapabilities capabilitiesOf(uint32_t attributes) {
  CursorCapabilities cursor;
  for (const auto& [bit, operation] : kEmulable) {
    (attributes & bit ? cursor.native : cursor.emulated) |= operation;
  }
  // Exclusive locks and unlocking have no emulation, so they appear only when the driver has them.
  if (attributes & SQL_CA1_LOCK_EXCLUSIVE) cursor.native |= Operation::kLockExclusive;
  if (attributes & SQL_CA1_LOCK_UNLOCK) cursor.native |= Operation::kUnlock;
  return cursor;
}

// Keeps a null argument apart from an empty string: driverConnect writes an empty user or password
// into the completed string but skips one that is not set.
std::optional<std::u16string> copyOf(BaseInStringW text) {
  return text.isNull() ? std::nullopt : std::optional<std::u16string>(text);
}

// Unlike valueOf(), this leaves the keywords unmarked.
bool names(const KvValueParserW& dictionary, const BrowseAttribute& attribute) {
  return dictionary.contains(attribute.longName) || dictionary.contains(attribute.shortName);
}

// The short name wins when both are present.
std::optional<std::u16string_view> valueOf(KvValueParserW& dictionary,
                                           const BrowseAttribute& attribute) {
  const auto value = dictionary.find(attribute.shortName);
  return value ? value : dictionary.find(attribute.longName);
}

constexpr BrowseAttribute kPassword{u"PASSWORD", u"PWD"};

// Adds one answer of the application to those of the earlier browse steps.
void accumulate(KvValueParserW& answers, KvValueParserW& input,
                std::span<const BrowseAttribute> attributes, bool wantsPassword) {
  // Finding a keyword marks it, which keeps it out of the last loop.
  input.find(u"DSN");
  // The source keywords stay out of the answers; browseStep appends the data source name itself at
  // the end.
  input.find(u"DRV");
  const auto password = valueOf(input, kPassword);
  // A password that was not asked for at this level is dropped. The lookup has marked it, so the
  // last loop doesn't pick it up either.
  if (password && wantsPassword) answers.add(kPassword.shortName, *password);
  for (const BrowseAttribute& attribute : attributes) {
    // Storing under one key, whichever spelling was given, lets later steps find the answer by
    // either name.
    const auto key = attribute.shortName.empty() ? attribute.longName : attribute.shortName;
    if (const auto value = valueOf(input, attribute)) answers.add(key, *value);
  }
  for (const std::u16string_view other : input.unmarked()) answers.add(other, *input.find(other));
  answers.resetUsed();
}

}  // namespace

// The steps run in a fixed order and the first failure ends them: the preparing hook, the common
// attributes, the driver's own, the failover settings and then the attempts.
ReturnCode BaseConnection::connect(BaseInStringW dataSource, BaseInStringW user,
                                   BaseInStringW authentication) {
  const auto work = [&] {
    if (!dataSource.valid() || !user.valid() || !authentication.valid()) {
      return postFailure(SqlState::kHY090);
    }
    setDataSourceName(dataSource);
    userId = copyOf(user);
    password = copyOf(authentication);
    KvValueParserW named = KvValueParserW::forConnectString();
    named.add(u"DSN", dataSourceName);
    // The attempts keep a view of this text and parse it again for other servers, so it must live
    // as long as they do.
    const std::u16string text = named.toString();

    HookKeywords keywords(*this, nullptr);
    ConnectAttempts attempts(*this, text, nullptr, nullptr, SQL_DRIVER_NOPROMPT);
    bool cancelled = false;
    return keywords.prepareConnect(nullptr, SQL_DRIVER_NOPROMPT, cancelled) &&
           readCommonAttributes(text, nullptr, false) && keywords.readDriverAttributes() &&
           attempts.readFailoverSettings() && attempts.connectWithFailover();
  };
  return call(SQL_API_SQLCONNECT, [&]() -> ReturnCode {
    // A handle that shares its connection with others is connected already.
    return uses(Workaround::kShareCount) ? ReturnCode::kSuccess : connecting(work);
  });
}

ReturnCode BaseConnection::driverConnect(SQLHWND window, BaseInStringW text,
                                         BaseOutString completed, SQLUSMALLINT completion) {
  const auto work = [&]() -> ReturnCode {
    if (!text.valid()) return postError(SqlState::kHY090);
    KvValueParserW dictionary = KvValueParserW::forConnectString(text, true);
    if (!dictionary.parse()) return ReturnCode::kError;
    // A string with DRIVER but no DSN leaves the data source name alone; one with neither sets it
    // to an empty name.
    const auto named = dictionary.find(u"DSN");
    if (named || !dictionary.contains(u"DRIVER")) setDataSourceName(named.value_or(u""));

    FoundAttribute compatibility;
    if (!lookupAttribute(&dictionary, u"DCOMP", u"DRIVERCOMPATIBILITY", u"0", compatibility)) {
      return ReturnCode::kError;
    }
    const auto level = kvParseUInt16W(compatibility.value);
    if (!level) return ReturnCode::kError;
    // Must come before the attempts are constructed, because they copy the value.
    if (level == 1) completion = SQL_DRIVER_NOPROMPT;

    HookKeywords keywords(*this, &dictionary);
    ConnectAttempts attempts(*this, text, &dictionary, window, completion);
    bool cancelled = false;
    if (!keywords.prepareConnect(window, completion, cancelled)) return ReturnCode::kError;
    // A cancelled dialog is not an error, so the application gets SQL_NO_DATA.
    if (cancelled) return ReturnCode::kNoData;
    if (!readCommonAttributes(text, &dictionary, true) || !keywords.readDriverAttributes() ||
        !attempts.readFailoverSettings()) {
      return ReturnCode::kError;
    }
    // What is still unmarked here was wanted neither by the framework nor by the driver, so this
    // has to follow all the reading. It precedes connecting because the attempts keep earlier
    // records and may replace the dictionary.
    for (const std::u16string_view unknown : dictionary.unmarked()) {
      basePostWarning(SqlState::k01S00, message::kInvalidAttribute).addParam(unknown);
    }
    if (!attempts.connectWithFailover()) return ReturnCode::kError;
    // A hook that succeeds without connecting says that the user has cancelled its dialog.
    if (!connected) return ReturnCode::kNoData;

    if (!dataSourceName.empty()) dictionary.add(u"DSN", dataSourceName);
    for (const auto& [value, keyword, alternative] :
         {std::tuple{&userId, u"UID", u"LOGONID"}, std::tuple{&password, u"PWD", u"PASSWORD"}}) {
      if (!*value) continue;
      // Removing the other spelling first keeps the completed string from naming the user or the
      // password twice.
      dictionary.remove(alternative);
      dictionary.add(keyword, **value);
    }
    if (uses(Workaround2::kNameDefaultDataSource) && password && !dictionary.contains(u"DSN")) {
      dictionary.add(u"DSN", u"DEFAULT");
    }
    completed.setText(dictionary.toString());
    return ReturnCode::kSuccess;
  };
  return call(SQL_API_SQLDRIVERCONNECT, [&]() -> ReturnCode {
    if (!uses(Workaround::kShareCount)) return connecting(work);
    // The shared connection is made already, so the application gets its own string back
    // unchanged.
    completed.copyText(text);
    return ReturnCode::kSuccess;
  });
}

ReturnCode BaseConnection::browseConnect(BaseInStringW text, BaseOutString answer) {
  return call(SQL_API_SQLBROWSECONNECT,
              [&] { return connecting([&] { return browseStep(text, answer); }); });
}

// The driver's attributes have levels. Each call adds the application's answers to the earlier
// ones. When those of the next level are all there the driver takes a step, and the level after it
// is asked for; when none is left, the connection is made.
ReturnCode BaseConnection::browseStep(std::u16string_view text, BaseOutString& answer) {
  const auto ask = [&]() -> ReturnCode {
    answer.setText(browsePrompt());
    return ReturnCode::kNeedData;
  };
  // browse_ exists only while a browse is under way, so its absence marks the first call.
  const bool first = !browse_;
  if (first) browse_.emplace(BrowseState());
  auto& [level, answers] = *browse_;
  KvValueParserW input = KvValueParserW::forConnectString(text);
  if (!input.parse()) return ReturnCode::kError;
  if (first || input.contains(u"DSN")) setDataSourceName(input.find(u"DSN").value_or(u""));

  bool complete = true;
  for (const BrowseAttribute& attribute : browseAttributes) {
    const auto given = valueOf(input, attribute), earlier = valueOf(answers, attribute);
    // The driver has acted on the answers of earlier levels, so they cannot be changed.
    if (attribute.level <= level && given && earlier && given != earlier) {
      // Returns before accumulate(), so the changed value is not stored. Repeating an earlier
      // answer with the same value is allowed.
      basePostWarning(SqlState::k01S00);
      return ask();
    }
    // Missing optional attributes don't hold the step up.
    if (attribute.level == level + 1 && !attribute.optional && !given && !earlier) complete = false;
  }
  // Taken before the new answers go in, so that a refused step can return to it.
  const KvValueParserW snapshot = answers;
  accumulate(answers, input, browseAttributes, browsePasswordLevel == level + 1);
  if (!readCommonAttributes(text, &answers, true)) return ReturnCode::kError;
  // A first call with just DSN=x has one keyword and one source keyword, so it asks even if the
  // whole level is optional. Otherwise the application would never see what it could have set.
  const size_t sourceKeywords = input.contains(u"DSN") + input.contains(u"DRV");
  if (!complete || (first && input.size() == sourceKeywords)) return ask();

  // Raised before the driver's step, so that the prompt built afterwards is for the level that
  // follows. A refusal lowers it again.
  ++level;
  applyBufferedAttributes();
  if (!HookKeywords(*this, &answers)
           .call([&](auto* wide) { return browseConnectStep(*wide); },
                 [&](auto* narrow) { return browseConnectStepNarrow(*narrow); })) {
    return ReturnCode::kError;
  }
  // A step that succeeds but posts an error has refused the answers, and they are asked for again.
  if (diagnostics.hasError()) {
    --level;
    // The errors become warnings, because the call returns SQL_NEED_DATA and not a failure.
    diagnostics.demoteSince(0);
    answers = snapshot;
    return ask();
  }
  // Unanswered optional attributes also make a prompt, so the application must call once more,
  // even with nothing to add, before the connection is made.
  if (!browsePrompt().empty()) return ask();

  if (!completeConnect()) return ReturnCode::kError;
  answer.setText(answers.toString() + u";DSN=" + dataSourceName + u';');
  // The names level and answers refer into browse_, so it can go only after their last use.
  browse_.reset();
  return ReturnCode::kSuccess;
}

// What is still missing of the next level, as in "HST:Host=?;*DB:Database={a,b};". An asterisk
// marks what is optional.
std::u16string BaseConnection::browsePrompt() {
  const int level = browse_->level + 1;
  std::u16string prompt;
  for (const BrowseAttribute& attribute : browseAttributes) {
    if (attribute.level != level || names(browse_->answers, attribute)) continue;
    if (attribute.optional) prompt += u'*';
    if (!attribute.shortName.empty()) prompt.append(attribute.shortName) += u':';
    // Values found for this connection come first, then the attribute's fixed list in braces, then
    // a question mark for free text.
    std::u16string values = getBrowseValues(attribute.shortName);
    if (values.empty()) {
      values =
          attribute.valueList.empty() ? u"?" : u'{' + std::u16string(attribute.valueList) + u'}';
    }
    prompt.append(attribute.longName) += u'=' + values + u';';
  }
  if (browsePasswordLevel == level && !names(browse_->answers, kPassword)) {
    prompt += browsePasswordRequired ? u"PWD:Password=?;" : u"*PWD:Password=?;";
  }
  return prompt;
}

bool BaseConnection::completeConnect() {
  const auto isolation = infoNumber(SQL_DEFAULT_TXN_ISOLATION);
  if (!isolation) return false;
  attributes.isolation = *isolation;
  // Set before the remaining queries. If one of them fails, the flag tells a later attempt to
  // disconnect before it tries again.
  connected = true;

  if (odbc2()) {
    statementDefaults_.concurrency =
        positionedUpdate || positionedDelete ? SQL_CONCUR_LOCK : SQL_CONCUR_VALUES;
  } else if (wideResultTypes && encodings.unicodeVariant == UnicodeMode::kCodePage) {
    encodings.unicodeVariant = UnicodeMode::kUtf16;
  }

  InfoValue name, needsLength;
  if (!getInfoValue(SQL_DBMS_NAME, name) || !learnCursorCapabilities() ||
      !getInfoValue(SQL_NEED_LONG_DATA_LEN, needsLength)) {
    return false;
  }
  dbmsName = name.text;
  // Y in either case turns this on and N leaves it off; any other answer fails the connect.
  needLongDataLen = kvStrEqualNoCase(needsLength.text, u"Y");
  if (!needLongDataLen && needsLength.text != u"N") {
    basePostError(SqlState::kHY000)
        .appendText(u" SQL_NEED_LONG_DATA_LEN returned ")
        .appendText(needsLength.text);
    return false;
  }
  // Last, because attributes such as SQL_USE_BOOKMARKS are checked against the cursors.
  applyBufferedAttributes();
  return true;
}

// What the driver's attributes of a cursor type lack, the framework emulates. A type without any
// attributes doesn't exist, except a static cursor, which can be made of the row cache.
bool BaseConnection::learnCursorCapabilities() {
  for (const CursorInformation& information : kScrollableCursors) {
    const auto first = infoNumber(information.attributes1);
    const auto second = infoNumber(information.attributes2);
    if (!first || !second) return false;
    // A static cursor without driver attributes gets capabilitiesOf(0), which makes all seven
    // operations of the table emulated and none native.
    const bool cached =
        !*first && information.cursorType == SQL_CURSOR_STATIC && staticCursorEmulation;
    CursorCapabilities& cursor = cursors_[information.cursorType];
    cursor = *first || cached ? capabilitiesOf(*first) : CursorCapabilities();
    cursor.rowCache = cached;
    if (*second & (SQL_CA2_CRC_EXACT | SQL_CA2_CRC_APPROXIMATE))
      cursor.native |= Operation::kRowCount;
  }

  const auto forward = infoNumber(SQL_FORWARD_ONLY_CURSOR_ATTRIBUTES1);
  const auto readOnly = infoCharacter(SQL_DATA_SOURCE_READ_ONLY);
  if (!forward || !readOnly) return false;
  CursorCapabilities& cursor = cursors_[SQL_CURSOR_FORWARD_ONLY];
  cursor = *forward ? capabilitiesOf(*forward) : CursorCapabilities();
  // A forward-only cursor cannot go back to a row of its rowset.
  constexpr uint16_t kNeedRowset =
      Operation::kUpdate | Operation::kDelete | Operation::kRefresh | Operation::kPosition;
  // Both sets lose these four, so even a driver that claims them for this type doesn't get them
  // used. Adding rows, locks and bookmarks are left.
  cursor.native &= ~kNeedRowset;
  cursor.emulated &= ~kNeedRowset;
  // Depends on the loop above having filled in the scrollable types. Without any of them,
  // bookmarks are not emulated here.
  if (!hasScrollableCursors()) cursor.emulated &= ~Operation::kBookmarks;

  if (*readOnly == u'Y') {
    constexpr uint16_t kChanges = Operation::kUpdate | Operation::kDelete | Operation::kAdd;
    // Runs after every type has been filled in. Only emulated changes go; what the driver itself
    // reports as native stays.
    for (CursorCapabilities& any : cursors_) any.emulated &= ~kChanges;
  }
  return true;
}

const CursorCapabilities& BaseConnection::cursorCapabilities(SQLULEN cursorType) const {
  // A type beyond the array gets the forward-only entry, so the index stays in range for any value
  // an application passes.
  return cursors_[cursorType < std::size(cursors_) ? cursorType : SQL_CURSOR_FORWARD_ONLY];
}

// A type counts as existing when it has at least one capability, which is why
// learnCursorCapabilities() leaves the unsupported ones empty.
bool BaseConnection::hasScrollableCursors() const {
  return std::ranges::any_of(kScrollableCursors, [&](const CursorInformation& information) {
    return cursors_[information.cursorType].any();
  });
}

}  // namespace odbc
