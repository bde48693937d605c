// What a client can ask a logon about its database. Most items are one question to the engine in
// the terms of SQLGetInfo, which is also how the ODBC driver passes the answer on.
#pragma once

#include <algorithm>
#include <optional>

#include "svclayer/protocol/protocol.h"

namespace svclayer::protocol {

// The form of the answer in SQLGetInfo. All but a text travel as a number, "Y" as 1.
enum class ItemForm { kShort, kLong, kYesNo, kText };

constexpr uint16_t kNoInfoType = UINT16_MAX;
constexpr int32_t kNeverAsked = INT32_MAX;

struct InformationItem {
  ItemId id;
  ItemForm form;
  uint16_t infoType = kNoInfoType;
  // The service's answer, where it doesn't ask the engine.
  std::optional<int32_t> fixed = {};
  // The first version of the service that the ODBC driver asks.
  int32_t since = 0;
  // What holds for an older service, and for a short answer that the engine doesn't write.
  int32_t preset = 0;

  constexpr bool isAsked() const { return since != kNeverAsked; }
};

constexpr InformationItem kInformationItems[] = {
#define ITEM(constant, number, itemForm, ...) \
  {.id = constant, .form = ItemForm::itemForm, __VA_ARGS__},
#include "svclayer/protocol/information_items.inc"
#undef ITEM
};
static_assert(std::ranges::is_sorted(kInformationItems, {}, &InformationItem::id));

}  // namespace svclayer::protocol
