// The snap-in's numbered texts, and values as text. The model's text is UTF-8 in std::string, and
// what is shown is a QString.
#pragma once

#include <QString>
#include <initializer_list>
#include <string>

struct BREM_Attr;

namespace snapin {

enum class Text {
#define TEXT(number, name, text) name = number,
#include "admin/snapin/shell/texts.inc"
#undef TEXT
};

inline QString fromUtf8(std::string_view text) {
  return QString::fromUtf8(text.data(), text.size());
}

// A text or a number, for a place "%1".
struct Insert {
  Insert(QString text) : text(std::move(text)) {}
  Insert(const std::string& utf8) : text(fromUtf8(utf8)) {}
  Insert(const char* utf8) : text(utf8) {}
  Insert(std::integral auto number) : text(QString::number(number)) {}
  QString text;
};

// An insert is never searched for further places.
QString textOf(Text text, std::initializer_list<Insert> inserts = {});
QString withInserts(const QString& pattern, std::initializer_list<Insert> inserts);

// By its type: "12", the text, "0A FF " (40 bytes at most), "1.500000e+00", "True", or a date and
// time as the user's locale writes them. Empty for null and for any other type.
QString attrValueToString(const BREM_Attr* value);
QString fromTime(int32_t secondsSince1970);
// "Integer", "String", "Boolean", or empty.
QString attrTypeName(uint32_t type);

// What follows the last ".": of a path in the monitor its node, of a connect info its port.
std::string getLastPathComponent(std::string_view dotted);

}  // namespace snapin
