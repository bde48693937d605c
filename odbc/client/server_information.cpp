// All items come in one request. One that the service is too old for keeps a preset value, so that
// nobody else needs to look at its version.
#include "odbc/client/server_information.h"

#include <algorithm>
#include <array>

#include "odbc/client/wire_values.h"
#include "svclayer/protocol/information_items.h"

namespace odbc::client {
namespace {

using Item = svclayer::protocol::InformationItem;
using Form = svclayer::protocol::ItemForm;
using svclayer::protocol::kInformationItems;
using svclayer::protocol::kNoInfoType;

// Those that the driver asks for, ordered by their numbers.
constexpr auto kItems = [] {
  // The size of a constexpr array must be known before it is filled, so the table is counted first
  // and copied afterwards, both by the same test.
  std::array<Item, std::ranges::count_if(kInformationItems, &Item::isAsked)> items{};
  // `copy_if` keeps the order of the source, so the numbers ascend here only if they do in
  // `kInformationItems`. The binary searches below depend on that.
  std::ranges::copy_if(kInformationItems, items.begin(), &Item::isAsked);
  return items;
}();

constexpr auto kInformationTypes = [] {
  // Items without an information type get no row. The test in the loop must match this count, or
  // rows would stay empty or be written past the end.
  std::array<InfoRow, std::size(kItems) - std::ranges::count(kItems, kNoInfoType, &Item::infoType)>
      rows{};
  auto row = rows.begin();
  for (const Item& item : kItems) {
    if (item.infoType != kNoInfoType) *row++ = {item.infoType, InfoKind::kAskDriver};
  }
  return rows;
}();

// A field to ask for, the form of its value, and the lowest service version that is asked for it;
// 0 suits every service.
struct DescribedField {
  DescribeId id;
  Form form = Form::kLong;
  int32_t since = 0;
};

using enum DescribeId;
constexpr DescribedField kColumnFields[] = {{UniqueValue},
                                            {CaseSensitive},
                                            {CatalogName, Form::kText},
                                            {FixedPrecScale},
                                            {Label, Form::kText},
                                            {Length},
                                            {Name, Form::kText},
                                            {Nullable},
                                            {Scale},
                                            {SchemaName, Form::kText},
                                            {Searchable},
                                            {TableName, Form::kText},
                                            {Type},
                                            {TypeName, Form::kText},
                                            {Unsigned},
                                            {Updatable},
                                            {ColumnFlags},
                                            {Encoding, Form::kText, kVersion54},
                                            {LiteralPrefix, Form::kText, kVersion55},
                                            {LiteralSuffix, Form::kText, kVersion55},
                                            {MinimumScale, Form::kLong, kVersion55},
                                            {MaximumScale, Form::kLong, kVersion55}};
constexpr DescribedField kParameterFields[] = {{Type},
                                               {Unsigned},
                                               {Nullable},
                                               {Length},
                                               {Scale},
                                               {ColumnFlags},
                                               {Encoding, Form::kText, kVersion54}};

// Only `kText` travels as text. `kYesNo` and `kShort` arrive as plain integers, and `answer` gives
// them their final shape.
ValueType valueTypeOf(Form form) {
  return form == Form::kText ? ValueType::Text : ValueType::Int32;
}

// Drops the fields that are newer than the service, then sends the rest in one request. It needs
// the logon's handle and a `serverVersion` that is already set.
bool defineDescribe(Session& session, DescribeKind kind, std::span<const DescribedField> wanted) {
  constexpr int32_t kLongestText = 512;
  std::vector<CCDescribeField> fields;
  for (const DescribedField& field : wanted) {
    if (session.serverVersion >= field.since)
      fields.push_back({field.id, valueTypeOf(field.form), kLongestText});
  }
  return session.requestOnLogon([&] { return CQDefineDescribe(session.logonNo, kind, fields); });
}

}  // namespace

bool defineColumnDescribe(Session& session) {
  return defineDescribe(session, DescribeKind::Columns, kColumnFields);
}
bool defineParamDescribe(Session& session) {
  return defineDescribe(session, DescribeKind::Parameters, kParameterFields);
}

bool ServerInformation::fetchServerInfo(Session& session) {
  std::vector<CCProvideItem> asked, all;
  asked.reserve(kItems.size());
  all.reserve(kItems.size());
  for (const Item& item : kItems) {
    // `all` gets an entry for every item of `kItems`, in the same order, so a position found in
    // one is valid in the other. Whatever isn't asked for keeps its preset.
    all.push_back({item.id, valueTypeOf(item.form), item.preset});
    if (session.serverVersion >= item.since) asked.push_back(all.back());
  }
  if (!session.provide(ContextType::Logon, Direction::Get, asked)) return false;
  // The search result is used without a test for the end, because each asked item was copied from
  // `all` and its number is therefore found there.
  for (CCProvideItem& item : asked)
    *std::ranges::lower_bound(all, item.id, {}, &CCProvideItem::id) = std::move(item);
  // Stored only after the request has succeeded, so a failure leaves `items_`, and with it
  // `isLoaded`, as it was.
  items_ = std::move(all);
  return true;
}

const CCProvideItem& ServerInformation::serverInfoItem(int32_t id) const {
  // The search gives the first number not below `id`, so only an item of the table yields its own
  // value. Before loading, `at` throws.
  return items_.at(std::ranges::lower_bound(kItems, id, {}, &Item::id) - kItems.begin());
}

std::span<const InfoRow> ServerInformation::informationTypes() { return kInformationTypes; }

InfoValue ServerInformation::answer(SQLUSMALLINT type) const {
  // A linear search, since the table is ordered by item number and not by information type. A type
  // that isn't found gives the end position, for which `at` throws.
  const auto item = std::ranges::find(kItems, type, &Item::infoType);
  const CCProvideItem& value = items_.at(item - kItems.begin());
  if (item->form == Form::kText) return {InfoKind::kText, 0, utf8ToUtf16(value.bytes)};
  if (item->form == Form::kYesNo) return {InfoKind::kText, 0, value.integer == 1 ? u"Y" : u"N"};
  // The cast keeps the bits of a negative number: -1 becomes 4294967295.
  return {item->form == Form::kShort ? InfoKind::kSmallInt : InfoKind::kInteger,
          static_cast<uint32_t>(value.integer)};
}

}  // namespace odbc::client
