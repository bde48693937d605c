/*
 * Reads the DEFAULT that is kept in a column's user data and makes a value of it. hasDefault
 * builds on isDefault, and defaultOf on hasDefault, so defaultOf can be given any user data: what
 * can't be filled in becomes a NULL of the column's type.
 */
#include "engine/catalog/column_defaults.h"

#include <algorithm>

#include "engine/base/memory_tree.h"
#include "engine/types/conversion.h"
#include "engine/types/date_time.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr std::u16string_view kWord = u"DEFAULT ", kCall = u"()";
constexpr std::u16string_view kClocks[] = {
    u"NOW()",          u"CURTIMESTAMP()", u"CURRENT_TIMESTAMP()", u"CURDATE()",
    u"CURRENT_DATE()", u"CURTIME()",      u"CURRENT_TIME()",      u"LOCALTIMESTAMP()"};

bool isClock(std::u16string_view text) {
  return std::ranges::any_of(kClocks,
                             [&](auto name) { return platform::equalsIgnoreCase(name, text); });
}

}  // namespace

bool isDefault(std::u16string_view userData) { return userData.starts_with(kWord); }

bool hasDefault(std::u16string_view userData, XoType type) {
  if (!isDefault(userData)) return false;
  const std::u16string_view text = userData.substr(kWord.size());
  // Text that ends in "()" counts as a call. So "DEFAULT new" passes for any type, "DEFAULT NOW()"
  // only for dates and times, and "DEFAULT f()" for none.
  return !text.ends_with(kCall) || (isDateTime(type) && isClock(text));
}

Value defaultOf(std::u16string_view userData, XoType type, XmTree& tree) {
  if (!hasDefault(userData, type)) return Value::null(type);
  const std::u16string_view text = userData.substr(kWord.size());
  return text.ends_with(kCall) ? copyDateTime(currentDateTime(), SQL_TIMESTAMP, tree)
                               : copyText(text, SQL_WVARCHAR, tree);
}

}  // namespace engine
