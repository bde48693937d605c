// The pieces of an XML record set as UTF-8 text: names, column definitions and values.
#pragma once

#include <string>
#include <string_view>

#include "odbc/framework/odbc_api.h"

namespace odbc {

struct XPstColumn {
  std::u16string name;
  SQLSMALLINT sqlType = 0;
  SQLULEN size = 0;  // the length of character and binary types, else the precision
  SQLSMALLINT scale = 0;
  bool nullable = true;
  bool isUnsigned = false;
};

// The C type in which a column's values are to be read; 0 for a type that cannot be saved.
SQLSMALLINT baseXmlCType(SQLSMALLINT sqlType, bool isUnsigned);

// A column's name as that of an element: what may not stand at its place becomes _xHHHH_, and a
// column without a name is "C" and its number.
std::string xmlElementName(std::u16string_view name, int number);
// Appends text with the characters of the markup as entities. U+FFFD stands in for one that XML
// cannot hold, such as most control characters; the answer is whether there was any.
bool appendEscaped(std::string& document, std::string_view text);
void appendLine(std::string& document, size_t indent, std::string_view text);

// For both, the column's type can be saved. `bytes` is a value in its C type; `replaced` is set if
// U+FFFD had to stand in for a character of it.
void appendColumnDefinition(std::string& document, size_t indent, std::string_view elementName,
                            const XPstColumn& column);
[[nodiscard]] bool appendValueText(std::string& document, const XPstColumn& column,
                                   std::string_view bytes, bool& replaced);

}  // namespace odbc
