// Documents, and the block of 80-byte lines in which a dictionary holds them.
#include "casebook/documents.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string_view>
#include <tuple>

#include "backend/casebook/dictionary/calendar.h"
#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/name_list.h"
#include "casebook/data_source.h"
#include "hostlayer/contract.h"

using namespace casebook;

namespace {

constexpr std::size_t kLineBytes = 80;
constexpr std::string_view kDateLineStart = "   (Entered ";
constexpr int kBlock = DORV_DataSource::kDocumentsExtension;

// The fields stand from year to day because the generated comparison goes through them in that
// order, which sorts dates by time. The defaults also stand for a date that couldn't be read.
struct Date {
  int year = 0;
  int month = 1;
  int day = 1;
  auto operator<=>(const Date&) const = default;
};

// Two-digit years are spread over two centuries: 63 becomes 2063, 64 becomes 1964, and 100 or more
// stays as it is.
int fullYear(int year) {
  constexpr int kFirstOfLastCentury = 64;
  if (year >= 100) return year;
  return year + (year < kFirstOfLastCentury ? 2000 : 1900);
}

// The text must not be empty, since stoi would throw; parseDate passes two or four characters, so
// the number can't overflow either.
std::optional<int> wholeNumberIn(std::string_view digits) {
  if (!std::ranges::all_of(digits, isDigit)) return std::nullopt;
  return std::stoi(std::string(digits));
}

// "05-Mar-2021" from a date line: its letters and digits, with a hyphen for each blank or hyphen.
std::string dateTextOf(std::string_view line) {
  // Relies on the caller having checked that the line starts this way.
  line.remove_prefix(kDateLineStart.size());
  std::string text;
  // Reads up to the last closing bracket, or to the end of the line if there is none, since substr
  // then gets npos.
  for (const char byte : withoutTrailingBlanks(line.substr(0, line.rfind(')'))))
    if (isLetter(byte) || isDigit(byte))
      text += byte;
    else if (byte == ' ' || byte == '-')
      text += '-';
  return text;
}

// Reads fixed places taken from the pattern: the day at 0, the month at 3, the year at 7. Just a
// text of exactly 11 characters has a four-digit year; "05-Mar-21" goes through fullYear and gives
// 2021.
std::optional<Date> parseDate(std::string_view text) {
  constexpr std::string_view kShortForm = "DD-Mon-YY";
  constexpr std::string_view kLongForm = "DD-Mon-YYYY";
  if (text.size() < kShortForm.size()) return std::nullopt;
  const bool isLong = text.size() == kLongForm.size();
  const auto day = wholeNumberIn(text.substr(0, 2));
  const auto year = wholeNumberIn(text.substr(kShortForm.find('Y'), isLong ? 4 : 2));
  const auto month = std::ranges::find_if(kMonthNames, [&](std::string_view name) {
    return sameName(name, text.substr(kShortForm.find('M'), name.size()));
  });
  if (!day || *day < 1 || *day > 31 || !year || month == kMonthNames.end()) return std::nullopt;
  return Date{isLong ? *year : fullYear(*year), static_cast<int>(month - kMonthNames.begin()) + 1,
              *day};
}

// What other programs may write, and GetDocuments passes over: the text after the last date line.
std::string undatedLinesOf(const DORV_DataSource& source) {
  const DORV_DataSource::Extension extension(source, kBlock);
  const std::string& block = extension.Impl()->Elements();
  // Ends up just behind the last date line, or stays 0 if there is none, so that the whole block
  // counts as undated.
  std::size_t start = 0;
  for (std::size_t line = 0; line + kLineBytes <= block.size(); line += kLineBytes)
    if (block.compare(line, kDateLineStart.size(), kDateLineStart) == 0) start = line + kLineBytes;
  const std::size_t text = block.find_first_not_of(' ', start);
  // Goes back from the first printed character to the start of its line, which keeps the
  // indentation. With start 160 and text 245, 85 % 80 is 5, so the result begins at 240.
  return text == block.npos ? "" : block.substr(text - (text - start) % kLineBytes);
}

void appendLine(std::string& block, std::string_view line) {
  // Taken before the line is added, so that resize pads it with blanks to exactly 80 bytes.
  const std::size_t end = block.size() + kLineBytes;
  block += line;
  block.resize(end, ' ');
}

}  // namespace

// Copies of a document share one of these. Setters go through Unshared() first, so that a change
// doesn't reach the other copies.
struct DSDocument::Impl : DORV_RefCntObject {
  Date date;
  std::vector<std::string> _lines;
};

DSDocument::DSDocument() : _my(new Impl) {}
DSDocument::DSDocument(const DSDocument& other) noexcept = default;
DSDocument& DSDocument::operator=(const DSDocument& other) noexcept = default;
DSDocument::~DSDocument() = default;

int DSDocument::Year() const { return _my->date.year; }

void DSDocument::Year(int year) { _my.Unshared()->date.year = fullYear(year); }

int DSDocument::Month() const { return _my->date.month; }

void DSDocument::Month(int mo) {
  REQUIRE(0 < mo && mo < 13);
  _my.Unshared()->date.month = mo;
}

int DSDocument::Day() const { return _my->date.day; }

void DSDocument::Day(int da) {
  REQUIRE(0 < da && da < 32);
  _my.Unshared()->date.day = da;
}

int DSDocument::Size() const { return static_cast<int>(_my->_lines.size()); }

void DSDocument::AddLine(const std::string& line) {
  REQUIRE_AS(line.size() <= kLineBytes, "line.size() < 81");
  _my.Unshared()->_lines.push_back(line);
}

std::string& DSDocument::operator[](int which) {
  // The caller may write through the result, so the lines must stop being shared before the
  // reference is taken.
  _my.Unshared();
  return const_cast<std::string&>(std::as_const(*this)[which]);
}

const std::string& DSDocument::operator[](int which) const {
  REQUIRE_AS(0 <= which && which < Size(), "0 <= which && which < _my->_lines.size()");
  return _my->_lines[which];
}

bool DSDocument::operator==(const DSDocument& other) const {
  return _my->date == other._my->date && _my->_lines == other._my->_lines;
}

// Orders by date and then by lines, the same parts that == compares, which lets DeDup rely on
// equal documents being neighbours once sorted.
bool DSDocument::operator<(const DSDocument& other) const {
  return std::tie(_my->date, _my->_lines) < std::tie(other._my->date, other._my->_lines);
}

void AddDateLine(DSDocument& document) {
  char date[kLineBytes];
  // The remainder keeps the year to four digits, as parseDate expects. For 5 March 2021 the line
  // reads "   (Entered 05-Mar-2021)".
  std::snprintf(date, sizeof date, "%02d-%.3s-%04d)", document.Day(),
                kMonthNames[document.Month() - 1].data(), std::abs(document.Year() % 10000));
  document.AddLine(std::string(kDateLineStart) + date);
}

void DeDup(std::vector<DSDocument>& documents) {
  // Needed because unique removes equal neighbours only; the documents come out in date order, not
  // in the order given.
  std::sort(documents.begin(), documents.end());
  documents.erase(std::unique(documents.begin(), documents.end()), documents.end());
}

// Collects lines until a date line closes the document; the date line belongs to it. Lines after
// the last date line are not returned, and a final piece shorter than 80 bytes is ignored.
std::vector<DSDocument> GetDocuments(const DORV_DataSource& source) {
  const DORV_DataSource::Extension extension(source, kBlock);
  const std::string& block = extension.Impl()->Elements();
  std::vector<DSDocument> documents;
  DSDocument document;
  for (std::size_t start = 0; start + kLineBytes <= block.size(); start += kLineBytes) {
    const std::string line = block.substr(start, kLineBytes);
    document.AddLine(line);
    if (!line.starts_with(kDateLineStart)) continue;
    // May write without Unshared(), because AddLine has just made this document the sole holder.
    // An unreadable date becomes the default one.
    document._my->date = parseDate(dateTextOf(line)).value_or(Date());
    documents.push_back(std::exchange(document, DSDocument()));
    start += kLineBytes;  // The line between two documents.
  }
  return documents;
}

void SaveDocuments(const std::vector<DSDocument>& documents, DORV_DataSource& source) {
  // Has to be read first, since SetExtension replaces the block it comes from.
  const std::string undated = undatedLinesOf(source);
  std::string block;
  for (const DSDocument& document : documents) {
    // Puts a blank line before each document but the first, the line that GetDocuments skips.
    if (&document != &documents.front()) appendLine(block, "");
    for (int line = 0; line < document.Size(); ++line) appendLine(block, document[line]);
  }
  if (!block.empty() && !undated.empty()) appendLine(block, "");
  block += undated;
  // If there is nothing to store, the size is 0 and SetExtension removes the block.
  source.SetExtension(kBlock, 1, static_cast<long>(block.size()), block.data());
}
