// The table of texts, and the forms of values.
#include "admin/snapin/shell/texts.h"

#include <QDateTime>
#include <QLocale>

#include "svclayer/config/attribute_list.h"

namespace snapin {
namespace {

const char* patternOf(Text text) {
  switch (text) {
#define TEXT(number, name, text) \
  case Text::name:               \
    return text;
#include "admin/snapin/shell/texts.inc"
#undef TEXT
  }
  return "";
}

QString fromBinary(const BREM_Attr* value) {
  constexpr uint32_t kMostBytes = 40;
  uint32_t length = 0;
  const auto* bytes = static_cast<const uint8_t*>(BREM_Attr_GetBinary(value, &length));
  QString text;
  for (uint32_t i = 0; i < std::min(length, kMostBytes); ++i)
    text += QString::asprintf("%02X ", bytes[i]);
  return length > kMostBytes ? text + "..." : text;
}

}  // namespace

QString textOf(Text text, std::initializer_list<Insert> inserts) {
  return withInserts(patternOf(text), inserts);
}

QString withInserts(const QString& pattern, std::initializer_list<Insert> inserts) {
  QString text;
  for (qsizetype at = 0; at < pattern.size(); ++at) {
    const QChar next = pattern[at] == '%' && at + 1 < pattern.size() ? pattern[at + 1] : QChar();
    if (next == '%') {
      text += pattern[++at];
    } else if (next.digitValue() > 0) {
      const size_t place = pattern[++at].digitValue();
      if (place <= inserts.size()) text += inserts.begin()[place - 1].text;
    } else {
      text += pattern[at];
    }
  }
  return text;
}

QString attrValueToString(const BREM_Attr* value) {
  switch (BREM_Attr_GetType(value)) {
    case kBREM_TYPE_INTEGER: return QString::number(BREM_Attr_GetInteger(value));
    case kBREM_TYPE_STRING: return BREM_Attr_GetString(value);
    case kBREM_TYPE_BINARY: return fromBinary(value);
    case kBREM_TYPE_DOUBLE: return QString::asprintf("%e", BREM_Attr_GetDouble(value));
    case kBREM_TYPE_BOOLEAN:
      return textOf(BREM_Attr_GetBoolean(value) ? Text::kTrue : Text::kFalse);
    case kBREM_TYPE_TIME: return fromTime(BREM_Attr_GetInteger(value));
    default: return {};
  }
}

// The locale's long form of a time has the seconds, and a zone that only takes room.
QString fromTime(int32_t secondsSince1970) {
  const QDateTime moment = QDateTime::fromSecsSinceEpoch(secondsSince1970);
  const QLocale locale;
  return locale.toString(moment.date(), QLocale::LongFormat) + ' ' +
         locale.toString(moment.time(), locale.timeFormat().remove("(t)").remove('t').trimmed());
}

QString attrTypeName(uint32_t type) {
  switch (type) {
    case kBREM_TYPE_INTEGER: return textOf(Text::kInteger);
    case kBREM_TYPE_STRING: return textOf(Text::kString);
    case kBREM_TYPE_BOOLEAN: return textOf(Text::kBoolean);
    default: return {};
  }
}

std::string getLastPathComponent(std::string_view dotted) {
  return std::string(dotted.substr(dotted.rfind('.') + 1));
}

}  // namespace snapin
