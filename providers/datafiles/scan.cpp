// Only the columns in use are converted, and those outside the condition only for rows that pass.
#include "providers/datafiles/scan.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace datafiles {
namespace {

// A string without its trailing blanks, and whether it is surely all ASCII, with no zero byte. It
// is looked at cell by cell.
std::pair<std::string_view, bool> unpadded(const OBS* cells, std::size_t width) {
  // Needs a width of at least 1 and cells that are readable to their end. The first character lies
  // in a cell's lowest byte, so the highest bit that differs from a blank marks the end of the
  // text. With "AB" in a width of 13, the second cell is all blank, the first leaves 0x6261, which
  // is 15 bits wide, and (15 + 7) / 8 gives a length of 2.
  constexpr std::uint64_t kBlanks = 0x2020202020202020, kTopBits = 0x8080808080808080;
  constexpr std::uint64_t kOnes = 0x0101010101010101;
  const auto cellAt = [&](std::size_t index) { return std::bit_cast<std::uint64_t>(cells[index]); };
  std::size_t last = (width - 1) / sizeof(OBS);
  // Masks the bytes after the width in the last cell: a width of 13 fills two cells but for 3
  // bytes, so the shift is 24 bits.
  const std::uint64_t inWidth = ~std::uint64_t{0} >> 8 * ((last + 1) * sizeof(OBS) - width);
  std::uint64_t notBlank = (cellAt(last) ^ kBlanks) & inWidth;
  while (!notBlank && last > 0) notBlank = cellAt(--last) ^ kBlanks;

  // A zero byte borrows into its top bit.
  const auto oddBits = [](std::uint64_t cell) { return (cell | (cell - kOnes)) & kTopBits; };
  // Undoing the XOR gives back the cell, but with blanks for whatever lay beyond the width, so
  // stray bytes there don't count as odd.
  std::uint64_t odd = oddBits(notBlank ^ kBlanks);
  for (std::size_t index = 0; index < last; ++index) odd |= oddBits(cellAt(index));
  const std::size_t length = last * sizeof(OBS) + (std::bit_width(notBlank) + 7) / 8;
  return {{reinterpret_cast<const char*>(cells), length}, odd == 0};
}

// Well-formed UTF-8 of at most `width` bytes. U+FFFD also stands for a zero byte, at which the
// engine's texts would end. It is longer than most of what it replaces, so where it would push the
// end of the text out, "?" takes its place.
std::string repaired(std::string_view text, std::size_t width) {
  constexpr char kNeverInUtf8 = '\xFF';
  std::string whole(text);
  std::ranges::replace(whole, '\0', kNeverInUtf8);
  std::u16string characters = wide(whole);
  whole = narrow(characters);
  if (whole.size() <= width) return whole;
  // This also changes a U+FFFD that the text held from the start. Each "?" is one byte and
  // replaces at least one, so the result fits the width again.
  std::ranges::replace(characters, u'\uFFFD', u'?');
  return narrow(characters);
}

}  // namespace

int smallInfo(DAM_HSTMT hstmt, int item) {
  // The answer has room for 16 bits, so this suits only items of that size. DAM_INFO_TOP_ROWS is
  // read into 32 bits and is asked for separately.
  std::int16_t answer = 0;
  check(dam_getInfo(nullptr, hstmt, item, &answer, sizeof answer, nullptr));
  return answer;
}

Scan::Scan(DAM_HSTMT hstmt, std::shared_ptr<DataFile> file, std::optional<WantedNumber> wanted)
    : hstmt_(hstmt),
      file_(std::move(file)),
      wanted_(std::move(wanted)),
      cases_(file_->cases()),
      blockRows_(std::max(smallInfo(hstmt, DAM_INFO_FETCH_BLOCK_SIZE), 1)) {
  // No case is read in vain if the engine needs only the first ones.
  std::int32_t topRows = 0;
  check(dam_getInfo(nullptr, hstmt, DAM_INFO_TOP_ROWS, &topRows, sizeof topRows, nullptr));
  // With a block size of 500 and only 10 rows wanted, a block is full after 10 rows that pass.
  if (topRows > 0) blockRows_ = std::min(blockRows_, topRows);
  for (DAM_HCOL handle = dam_getFirstCol(hstmt, DAM_COL_IN_USE); handle;
       handle = dam_getNextCol(hstmt))
    bind(handle);
}

void Scan::bind(DAM_HCOL handle) {
  char name[DAM_NAME_SIZE];
  int number = 0, usage = 0;
  const DamTypeInfo* prepared = nullptr;
  dam_describeCol(handle, &number, name, nullptr, &usage);
  dam_describeColDetail(handle, &prepared, nullptr, nullptr, nullptr);

  const int index = file_->find(name);
  const DORV_Variable* variable = index < 0 ? nullptr : &file_->source().GetVariable(index);
  // A variable that is gone gets XO_TYPE_NONE, so the comparison with the prepared type refuses it
  // too. The code after that relies on this when it uses the variable without a check.
  const ColumnType type = variable ? columnTypeOf(*variable) : ColumnType{XO_TYPE_NONE};
  if (type.code != prepared->type || type.precision != prepared->precision) {
    throw Refusal{"HY000", "The variable " + std::string(name) + " of the file \"" + file_->path() +
                               "\" has changed since the statement was prepared. Prepare it again, "
                               "or use a new cursor."};
  }
  // A value that nobody looks at must not fail a count.
  if (number == 0 && smallInfo(hstmt_, DAM_INFO_FIRST_COLUMN_UNREAD)) {
    unread_ = handle;
    return;
  }
  Column& column = (usage & DAM_COL_IN_CONDITION ? tested_ : others_)
                       .emplace_back(Column{handle,
                                            type.code,
                                            index,
                                            variable->GetType(),
                                            variable,
                                            cases_->GetObsPointer(index),
                                            cases_->GetObsPointer(index),
                                            file_->hasMissingValues(index),
                                            {}});
  if (type.code != SQL_VARCHAR || !file_->isInCodePage()) return;
  column.text.resize((column.width + sizeof(OBS) - 1) / sizeof(OBS));
  // The pointer stays good when the vector of columns grows, because a moved vector keeps its
  // buffer. A copied Column would still point into the text of the old one.
  column.cell = column.text.data();
}

void Scan::start() {
  cases_->Seek(0);
  auto* const kept = dynamic_cast<KeptCases::Iterator*>(cases_.get());
  // Only a shortcut: the cases that are left still go through dam_isTargetRow, which tests the
  // whole condition.
  if (kept && wanted_) kept->seekOnly(file_->find(wanted_->column), wanted_->number);
}

bool Scan::addBlock() {
  using Row = std::unique_ptr<std::remove_pointer_t<DAM_HROW>, decltype(&dam_freeRow)>;
  // Only rows that pass are counted, so one block may read many cases. If the last case fills the
  // block, the answer is still true, and the next call adds nothing and returns false.
  for (int added = 0; added < blockRows_;) {
    if (!cases_->NextCase()) {
      file_->checkEnd(cases_->Tell());
      return false;
    }
    // The pointer frees the row when the condition rejects it or an exception leaves the loop.
    Row row(dam_allocRow(hstmt_), dam_freeRow);
    if (!row) throw CallbackFailed();
    addValues(row.get(), tested_);
    const int verdict = dam_isTargetRow(hstmt_, row.get());  // which also heeds a cancel
    if (verdict == DAM_ERROR) throw CallbackFailed();
    if (verdict == DAM_FALSE) continue;
    addValues(row.get(), others_);
    if (unread_)
      check(dam_addValToRow(hstmt_, row.get(), unread_, SQL_VARCHAR, nullptr, XO_NULL_DATA));
    const int status = dam_addRowToTable(hstmt_, row.get());
    // After any status but DAM_FAILURE the row is no longer ours to free. So it is released before
    // check, which may throw.
    if (status != DAM_FAILURE) static_cast<void>(row.release());
    check(status);
    ++added;
  }
  file_->checkContent();
  return true;
}

inline bool Scan::isNull(const Column& column) const {
  // Looks at the stored bytes, not at the cell: in a file in a code page, the cell still holds the
  // text of an earlier row at this point.
  if (column.type == SQL_VARCHAR)
    return column.hasMissingValues && file_->isMissingText(column.index, column.stored);
  return column.cell->NUMBER == kSystemMissing || std::isnan(column.cell->NUMBER) ||
         (column.hasMissingValues && column.variable->IsMissing(column.cell));
}

inline void Scan::addValues(DAM_HROW row, std::vector<Column>& columns) const {
  for (Column& column : columns) {
    if (isNull(column)) {
      check(dam_addValToRow(hstmt_, row, column.handle, column.type, nullptr, XO_NULL_DATA));
    } else if (column.type == SQL_DOUBLE) {
      check(dam_addValToRow(hstmt_, row, column.handle, SQL_DOUBLE, column.cell, sizeof(double)));
    } else if (column.type == SQL_VARCHAR) {
      if (!column.text.empty()) file_->convertText(column.index, column.stored, column.text.data());
      addText(row, column);
    } else {
      addDate(row, column);
    }
  }
}

void Scan::addText(DAM_HROW row, const Column& column) const {
  const std::size_t width = column.width;
  // Only a variable of the greatest width is asked whether its text was cut.
  if (width == MAX_STRING_TYPE && file_->isCutText(column.index, column.stored))
    refuseValue("22001", column, "holds a text of more than 32,767 bytes in UTF-8.");
  const auto add = [&](std::string_view text) {
    check(dam_addValToRow(hstmt_, row, column.handle, SQL_VARCHAR, text.data(),
                          static_cast<int>(text.size())));
  };
  const auto [text, isPlain] = unpadded(column.cell, width);
  // Plain text goes out straight from the cell, without a copy. A text of blanks only has length 0
  // and becomes an empty string, not NULL.
  isPlain ? add(text) : add(repaired(withoutPadding(text), width));
}

void Scan::addDate(DAM_HROW row, const Column& column) const {
  // The fraction is rounded on its own: a date is too large for a double to hold it a thousandfold.
  const double value = column.cell->NUMBER;
  double whole = std::floor(value);
  long milliseconds = 0;
  // For an infinite value the difference would be NaN, which lround can't turn into a number.
  if (column.type == SQL_TIMESTAMP && std::isfinite(value)) {
    milliseconds = std::lround((value - whole) * 1000);
    // The rounding may reach a full second: a fraction of 0.9996 gives 1000 milliseconds, so a
    // second is carried over and the fraction becomes 0.
    whole += static_cast<double>(milliseconds / 1000);
  }
  long day = 0, month = 0, year = 0, hour = 0, minute = 0;
  double second = 0;
  if (!iDorv2DMY(whole, &day, &month, &year, &hour, &minute, &second))
    refuseValue("22008", column, "holds no date from 14 October 1582 to the year 9999.");
  // The month is passed on counted from 0, so January is 0.
  SqlDateTime date{.day = int(day), .month = int(month - 1), .year = int(year)};
  if (column.type == SQL_TIMESTAMP) {
    date.hour = int(hour);
    date.minute = int(minute);
    date.second = int(std::lround(second));
    // In billionths of a second: 250 milliseconds become 250,000,000.
    date.fraction = int(milliseconds % 1000 * 1'000'000);
  }
  check(dam_addValToRow(hstmt_, row, column.handle, column.type, &date, sizeof date));
}

void Scan::refuseValue(const char* sqlState, const Column& column, const char* reason) const {
  throw Refusal{sqlState, "In case " + std::to_string(cases_->Tell()) + " of the file \"" +
                              file_->path() + "\", the variable " + column.variable->GetName() +
                              ' ' + reason};
}

}  // namespace datafiles
