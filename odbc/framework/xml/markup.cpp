// Names, column definitions and value texts. The schema is that of the 1999 draft of XML Schema.
#include "odbc/framework/xml/markup.h"

#include <algorithm>
#include <cmath>

#include "odbc/base/numbers.h"
#include "odbc/framework/conversion/date_time.h"
#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/transcoding.h"
#include "odbc/framework/conversion/type_rules.h"
#include "platform/text.h"

namespace odbc {
namespace {

// Turns column descriptions and raw values into pieces of XML, appended to a UTF-8 string that the
// caller owns. One table gives each SQL type both the C type its values are read in and the schema
// type it is declared as, so the reading, the schema and the text agree. A caller asks for the C
// type, reads the value in it and passes the bytes on with the same column. A type outside the
// table yields C type 0 and has to be refused before anything is written for it.
constexpr size_t kIndentStep = 4;
constexpr ConversionRules kRules{Purpose::kResultText, /*odbc2=*/false};

// How a type is read and declared. With a facet or as binary data it is a "simpleType" of that
// base.
struct XmlType {
  SQLSMALLINT sqlType;
  SQLSMALLINT cType;
  std::string_view name;
  // Empty if the size is not declared; unless the type is binary, the element then needs no
  // "simpleType".
  std::string_view sizeFacet;
  // Zero for a type without an unsigned variant, whose unsigned flag is then ignored.
  SQLSMALLINT unsignedCType;
  std::string_view unsignedName;
};
// Members left out of a row are zero or empty. Decimals are read as text, which keeps digits that
// a double would round away.
constexpr XmlType kTypes[] = {
    {SQL_CHAR, SQL_C_WCHAR, "string", "length"},
    {SQL_WCHAR, SQL_C_WCHAR, "string", "length"},
    {SQL_VARCHAR, SQL_C_WCHAR, "string", "maxLength"},
    {SQL_WVARCHAR, SQL_C_WCHAR, "string", "maxLength"},
    {SQL_LONGVARCHAR, SQL_C_WCHAR, "string"},
    {SQL_WLONGVARCHAR, SQL_C_WCHAR, "string"},
    {SQL_DECIMAL, SQL_C_WCHAR, "decimal", "precision"},
    {SQL_NUMERIC, SQL_C_WCHAR, "decimal", "precision"},
    {SQL_BIT, SQL_C_BIT, "boolean"},
    {SQL_TINYINT, SQL_C_STINYINT, "byte", {}, SQL_C_UTINYINT, "unsignedByte"},
    {SQL_SMALLINT, SQL_C_SSHORT, "short", {}, SQL_C_USHORT, "unsignedShort"},
    {SQL_INTEGER, SQL_C_SLONG, "int", {}, SQL_C_ULONG, "unsignedInt"},
    {SQL_BIGINT, SQL_C_SBIGINT, "long", {}, SQL_C_UBIGINT, "unsignedLong"},
    {SQL_REAL, SQL_C_FLOAT, "float"},
    {SQL_FLOAT, SQL_C_DOUBLE, "double"},
    {SQL_DOUBLE, SQL_C_DOUBLE, "double"},
    {SQL_BINARY, SQL_C_BINARY, "binary", "length"},
    {SQL_VARBINARY, SQL_C_BINARY, "binary", "maxLength"},
    {SQL_LONGVARBINARY, SQL_C_BINARY, "binary"},
    {SQL_TYPE_DATE, SQL_C_TYPE_DATE, "date"},
    {SQL_TYPE_TIME, SQL_C_TYPE_TIME, "time"},
    {SQL_TYPE_TIMESTAMP, SQL_C_TYPE_TIMESTAMP, "timeInstant"},
};

XmlType xmlTypeOf(SQLSMALLINT sqlType, bool isUnsigned) {
  for (const XmlType& type : kTypes) {
    if (type.sqlType != sqlType) continue;
    // An unsigned TINYINT is read as SQL_C_UTINYINT and declared "unsignedByte"; read as signed, a
    // value of 200 would not fit. The size facet stays empty.
    if (isUnsigned && type.unsignedCType) return {sqlType, type.unsignedCType, type.unsignedName};
    return type;
  }
  return {};
}

// The characters of names in XML 1.0, without the colon, which would name a namespace.
using Range = std::pair<char32_t, char32_t>;
// Both ends of a range belong to it. The gaps matter too: 0xD7 and 0xF7, the signs for
// multiplication and division, are no letters.
constexpr Range kNameStarts[] = {
    {'A', 'Z'},       {'_', '_'},       {'a', 'z'},       {0xC0, 0xD6},     {0xD8, 0xF6},
    {0xF8, 0x2FF},    {0x370, 0x37D},   {0x37F, 0x1FFF},  {0x200C, 0x200D}, {0x2070, 0x218F},
    {0x2C00, 0x2FEF}, {0x3001, 0xD7FF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}, {0x10000, 0xEFFFF}};
// Allowed only after the first character of a name.
constexpr Range kNameContinuations[] = {
    {'-', '.'}, {'0', '9'}, {0xB7, 0xB7}, {0x300, 0x36F}, {0x203F, 0x2040}};

bool holds(std::span<const Range> ranges, char32_t code) {
  return std::any_of(ranges.begin(), ranges.end(),
                     [code](Range range) { return code >= range.first && code <= range.second; });
}

void appendHexadecimal(std::string& document, std::string_view bytes) {
  const size_t start = document.size();
  // Makes room for two digits a byte and fills it in place. For an empty value the address is that
  // of the string's terminator, which is still valid to take.
  document.resize(start + 2 * bytes.size());
  kvHexify(&document[start], bytes.data(), bytes.size());
}

// The plain form while that is at most two characters longer than the digits that the type has.
void appendFloatingPoint(std::string& document, double value, int digits) {
  // Schema has its own spellings for these, and the digits below exist only for finite numbers.
  if (!std::isfinite(value)) {
    document += std::isnan(value) ? "NaN" : value < 0 ? "-INF" : "INF";
    return;
  }
  // Rounding to the type's own digits hides what widening a float adds: 0.1f is about 0.100000001
  // as a double, but .1 in seven digits.
  const BaseDigitRecord number = digitsOfDouble(value, digits);
  char text[400];  // holds any double in the plain form
  size_t length = writeNumberText(number, {BaseValueKind::kChar, text}, kRules)->length;
  // A double has 15 digits here, so up to 17 characters stay plain: 1e16 is written out with its
  // 16 zeros, while -1e16 would take 18 and becomes -1E16.
  if (length > digits + 2u) length = writeScientificForm(number, number.digitCount, text);
  document.append(text, length);
}

}  // namespace

SQLSMALLINT baseXmlCType(SQLSMALLINT sqlType, bool isUnsigned) {
  return xmlTypeOf(sqlType, isUnsigned).cType;
}

// A character that a name cannot hold is spelled by its code: "unit price" is "unit_x0020_price".
std::string xmlElementName(std::u16string_view name, int number) {
  if (name.empty()) return "C" + std::to_string(number);
  std::string element;
  for (size_t start = 0, end = 0; start < name.size(); start = end) {
    // Moves end past one character, which may be two units; the loop goes on from there.
    const char32_t code = platform::nextCharacter(name, end);
    const std::u16string_view units = name.substr(start, end - start);
    // Half of a surrogate pair is decoded as U+FFFD, which the ranges would accept as a letter.
    // Comparing the unit itself tells it from a real U+FFFD, so that the half is spelled by its
    // code instead.
    const bool isWhole = code != platform::kReplacementCharacter || units[0] == code;
    // A digit, hyphen or dot may not come first: "1a" becomes "_x0031_a", but "a1" stays.
    if (isWhole && (holds(kNameStarts, code) || (start > 0 && holds(kNameContinuations, code)))) {
      platform::appendUtf8(element, units);
      continue;
    }
    // Goes by units, so a character above U+FFFF that is not allowed gives two escapes, one for
    // each surrogate.
    for (const char16_t unit : units) {
      // The high byte comes first whatever the machine's byte order, so the digits read as the
      // code: a space gives 0020.
      const char bytes[] = {static_cast<char>(unit >> 8), static_cast<char>(unit)};
      appendHexadecimal(element += "_x", {bytes, sizeof bytes});
      element += '_';
    }
  }
  return element;
}

bool appendEscaped(std::string& document, std::string_view text) {
  constexpr std::string_view kReplacement = "\xEF\xBF\xBD";
  bool replaced = false;
  for (size_t start = 0, end = 0; start < text.size(); start = end) {
    const char32_t character = platform::nextCharacter(text, end);
    switch (character) {
      case '"': document += "&quot;"; break;
      case '&': document += "&amp;"; break;
      case '\'': document += "&apos;"; break;
      case '<': document += "&lt;"; break;
      case '>': document += "&gt;"; break;
      case '\r': document += "&#13;"; break;  // a reader would take it for a line feed
      default: {
        // Tab and line feed are the control characters that pass here; the carriage return has its
        // own case above. Allowed characters are copied byte for byte, so the text must be UTF-8
        // already.
        const bool isForbidden = (character < ' ' && character != '\t' && character != '\n') ||
                                 character == 0xFFFE || character == 0xFFFF;
        document += isForbidden ? kReplacement : text.substr(start, end - start);
        replaced |= isForbidden;
      }
    }
  }
  return replaced;
}

void appendLine(std::string& document, size_t indent, std::string_view text) {
  document.append(indent, ' ').append(text).append("\r\n");
}

void appendColumnDefinition(std::string& document, size_t indent, std::string_view elementName,
                            const XPstColumn& column) {
  // Nothing is escaped here, so elementName must already have gone through xmlElementName.
  const auto attribute = [](std::string_view name, std::string_view value) {
    return std::string(" ").append(name).append("=\"").append(value).append("\"");
  };
  const auto facet = [&](std::string_view name, std::string_view value) {
    appendLine(document, indent + 2 * kIndentStep,
               std::string("<").append(name) + attribute("value", value) + "/>");
  };
  const XmlType type = xmlTypeOf(column.sqlType, column.isUnsigned);
  const std::string element = "<element" + attribute("name", elementName) +
                              attribute("minOccurs", column.nullable ? "0" : "1");
  // A binary type without a size still needs the long form, because its encoding has to be
  // declared.
  if (type.sizeFacet.empty() && !isBinaryType(column.sqlType)) {
    appendLine(document, indent, element + attribute("type", type.name) + "/>");
    return;
  }
  appendLine(document, indent, element + ">");
  appendLine(document, indent + kIndentStep, "<simpleType" + attribute("base", type.name) + ">");
  if (isBinaryType(column.sqlType)) facet("encoding", "hex");
  // For DECIMAL(5,2) this writes a precision of 5 and the next line a scale of 2; for VARCHAR(20)
  // it writes a maxLength of 20 and no scale follows.
  if (!type.sizeFacet.empty()) facet(type.sizeFacet, std::to_string(column.size));
  if (isDecimalType(column.sqlType)) facet("scale", std::to_string(column.scale));
  appendLine(document, indent + kIndentStep, "</simpleType>");
  appendLine(document, indent, "</element>");
}

// Each failure returns before anything is appended, so on false the document is as it was.
bool appendValueText(std::string& document, const XPstColumn& column, std::string_view bytes,
                     bool& replaced) {
  const SQLSMALLINT cType = baseXmlCType(column.sqlType, column.isUnsigned);
  const SourceValue value{baseCTypeKind(cType, false), bytes};
  const bool isPadded =
      column.sqlType == SQL_CHAR || column.sqlType == SQL_WCHAR || column.sqlType == SQL_BINARY;
  // Fixed-length types are filled up to the column's size. The comparison comes first because the
  // subtraction is unsigned and would wrap around for a longer value.
  const auto padding = [&](size_t used) {
    return isPadded && used < column.size ? column.size - used : 0;
  };
  switch (cType) {
    case SQL_C_WCHAR: {
      std::string text;
      if (!baseTranscodeAll(kCodePageUtf16Le, bytes, kCodePageUtf8, text, nullptr)) return false;
      replaced |= appendEscaped(document, text);
      // Counts the UTF-8 bytes before escaping, so entities do not shorten the padding: é<'" has
      // five bytes and gets one space in a column of size 6.
      document.append(padding(text.size()), ' ');
      break;
    }
    case SQL_C_BINARY:
      appendHexadecimal(document, bytes);
      // Two zeros stand for each missing byte: 0A0B in a BINARY(4) becomes 0A0B0000.
      document.append(2 * padding(bytes.size()), '0');
      break;
    case SQL_C_BIT: document += value.as<uint8_t>() ? "true" : "false"; break;
    case SQL_C_FLOAT: appendFloatingPoint(document, value.as<float>(), kFloatDigits); break;
    case SQL_C_DOUBLE: appendFloatingPoint(document, value.as<double>(), kDoubleDigits); break;
    // Integers, dates, times and timestamps, whose texts are all short. A type that cannot be
    // saved would end up here as well, with C type 0, which is why callers have to rule it out.
    default: {
      char text[32];
      const auto written = baseConvertValue(value, {BaseValueKind::kChar, text}, kRules);
      if (!written) return false;
      std::replace(text, text + written->length, ' ', 'T');  // between a date and its time
      document.append(text, written->length);
    }
  }
  return true;
}

}  // namespace odbc
