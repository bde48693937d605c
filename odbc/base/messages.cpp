// The built-in message table and the order in which texts are looked for.
#include "odbc/base/messages.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "odbc/base/numbers.h"
#include "platform/text.h"

namespace odbc {
namespace {

// Finds the text of a message id and the five characters of a SQLSTATE. storedText asks the
// translated catalogue, then searches the table, then makes up a text from the number;
// kvLookupMessage turns the marker for an empty text into one. The table must be sorted by id for
// that search, and its first rows must be the states in the order of SqlState.
struct MessageRow {
  MessageId id;
  std::string_view text;
};
constexpr MessageRow kTexts[] = {
#include "odbc/base/message_texts.inc"
};
static_assert(std::size(kTexts) == 673);

constexpr size_t kMaxMessageUnits = 511;
constexpr size_t kStateLength = 5;
constexpr size_t kStateCount = static_cast<size_t>(SqlState::kS1094);

// The states are the first rows of the table.
constexpr auto kStates = [] {
  // Entry 0 stays all zeros for kNone, and each other entry keeps a zero after its five
  // characters, which ends the view that kvSqlStateText makes.
  std::array<std::array<char16_t, kStateLength + 1>, kStateCount + 1> states{};
  for (size_t i = 0; i < kStateCount; ++i) {
    std::copy_n(kTexts[i].text.data(), kStateLength, states[i + 1].data());
  }
  return states;
}();

std::atomic<MessageCatalog> translatedCatalog;

std::u16string storedText(MessageId id) {
  // The pointer is read once, so a change by another thread can't make it null between test and
  // call.
  if (const MessageCatalog catalog = translatedCatalog) {
    if (const auto text = catalog(id)) {
      return std::u16string(platform::cutText(*text, kMaxMessageUnits));
    }
  }
  const MessageRow* row = std::partition_point(std::begin(kTexts), std::end(kTexts),
                                               [id](const MessageRow& row) { return row.id < id; });
  return row != std::end(kTexts) && row->id == id ? kvWiden(row->text) : u"E" + kvFormatNumberW(id);
}

}  // namespace

std::u16string_view kvSqlStateText(SqlState state) {
  const size_t index = static_cast<size_t>(state);
  // An index beyond the last state reads as the empty entry 0.
  return kStates[index <= kStateCount ? index : 0].data();
}

std::u16string kvLookupMessage(MessageId id) {
  std::u16string text = storedText(id);
  if (text == u"<empty>") text.clear();
  return text;
}

std::string kvLookupMessageA(MessageId id) { return platform::toUtf8(kvLookupMessage(id)); }

void kvSetMessageCatalog(MessageCatalog catalog) { translatedCatalog = catalog; }

}  // namespace odbc
