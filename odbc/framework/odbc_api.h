// The ODBC types and constants, and the numbers that this driver adds to them.
#pragma once

#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

namespace odbc {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t), "wide ODBC text must be UTF-16");

// Environment attribute that always reads 1.
constexpr SQLINTEGER kAttrUnicodeDriver = 1065;

// Connection attributes.
constexpr SQLINTEGER kAttrModifySql = 1043;
constexpr SQLINTEGER kAttrWideEncoding = 1061;
constexpr SQLINTEGER kAttrNarrowEncoding = 1062;

// Statement attributes.
constexpr SQLINTEGER kAttrResultRowCount = 1047;
constexpr SQLINTEGER SQL_ATTR_XML_SAVE_FILE = 1053;
constexpr SQLINTEGER SQL_ATTR_XML_SAVE_LAYOUT = 1054;

// Descriptor field: whether a column may serve to find its row again.
constexpr SQLSMALLINT SQL_DESC_ROW_IDENTIFYING = 1902;

}  // namespace odbc
