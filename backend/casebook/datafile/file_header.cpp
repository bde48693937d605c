// The header record, field by field; docs/data-files.md has the table.
#include "backend/casebook/datafile/file_header.h"

#include <strings.h>

#include <cstdio>
#include <ctime>
#include <limits>

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/dictionary/calendar.h"
#include "casebook/dates.h"

namespace casebook {
namespace {

// Reads and writes the fixed header at the start of a data file, and recognizes the wrapper of an
// enciphered one. ReadHeader and WriteHeader go through the same fields in the same order, so a
// change to one needs its match in the other. The header is written before the cases, and
// writeCaseCount later puts the final count in its place. Two further checks add up, in the header
// object, the work that a dictionary asks for, and refuse it beyond a limit.
constexpr std::string_view kPlainMagic = "$FL2";
constexpr std::string_view kZlibMagic = "$FL3";
constexpr std::string_view kEncryptedMagic = "ENCRYPTEDSAV";
constexpr std::size_t kEyeCatcherBytes = 60;
constexpr std::size_t kTimeBytes = 17;  // "26 Dec 2614:58:51"
constexpr std::size_t kPaddingBytes = 3;
constexpr std::int32_t kLayoutCode = 2;
// The fields before it take 4 + 60 + 4 + 4 + 4 + 4 bytes: the magic, the eye catcher, the layout
// code, the case size, the compression and the weight.
constexpr std::int64_t kCaseCountOffset = 80;

// Which of the two it is doesn't matter: the compression code says how the cases lie.
void ReadMagic(Cursor& in) {
  const std::string_view magic = in.take(kPlainMagic.size());
  if (magic == kPlainMagic || magic == kZlibMagic) return;
  // An enciphered file begins with an eight-byte number, of which four bytes were taken as the
  // magic. The other four are skipped to reach the text behind it.
  in.take(sizeof(std::int64_t) - kPlainMagic.size());
  expect(in.take(kEncryptedMagic.size()) == kEncryptedMagic, "the file begins with a magic");
  fail(kPasswordNeeded, "type != kENCRYPTED");
}

// 0 for a date that is none.
double timestampOf(std::string_view text) {
  // Reads two digits, with a blank allowed for the first: " 5" is 5, and "1x" is -1.
  const auto pair = [&](std::size_t at) {
    const char tens = text[at] == ' ' ? '0' : text[at];
    return isDigit(tens) && isDigit(text[at + 1]) ? (tens - '0') * 10 + (text[at + 1] - '0') : -1;
  };
  const auto month = std::ranges::find_if(kMonthNames, [&](std::string_view name) {
    return strncasecmp(name.data(), &text[3], name.size()) == 0;
  });
  const int year = pair(7);
  double date = 0;
  // An unreadable year must stop here, for -1 would become 1999 below. Two digits below 70 belong
  // to this century: 26 is 2026 and 85 is 1985.
  if (year >= 0) {
    iDMY2Dorv(pair(0), month - kMonthNames.begin() + 1, year + (year < 70 ? 2000 : 1900), pair(9),
              pair(12), pair(15), &date);
  }
  return date;
}

std::string currentTime() {
  constexpr std::time_t kOneDay = 86400;  // no time zone takes this back to 1969
  const std::time_t now = std::max(std::time(nullptr), kOneDay);
  std::tm local{};
  localtime_r(&now, &local);
  char text[80];
  // The result has to fill kTimeBytes exactly, since timestampOf reads its parts at fixed places.
  // That is why the year and the hour touch.
  std::snprintf(text, sizeof text, "%02d %-3.3s %02d%02d:%02d:%02d", local.tm_mday,
                kMonthNames[local.tm_mon].data(), local.tm_year % 100, local.tm_hour, local.tm_min,
                local.tm_sec);
  return text;
}

// A count that doesn't fit is given as unknown instead of being cut: 3,000,000,000 becomes
// kUnknownCount. The largest 32-bit value itself counts as too large, too.
std::int32_t narrowCount(std::int64_t count) {
  const bool fits = count >= 0 && count < std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(fits ? count : kUnknownCount);
}

}  // namespace

void ReadHeader(Cursor& in, SystemFileHeader& header, DORV_DataSource& source) {
  CaseLayout& cases = header.cases;
  ReadMagic(in);
  header.eyeCatcher = withoutTrailingBlanks(in.take(kEyeCatcherBytes));
  const std::int32_t layoutCode = in.number();
  // The code is read before the byte order is known. A 2 from a machine of the other order appears
  // as 33554432, which is out of range, so all later numbers are reversed. The cursor must be told
  // before the next one is read.
  cases.reversed = layoutCode < 1 || layoutCode > 255;
  in.setReversed(cases.reversed);
  in.number();  // the size of a case, which the variables tell more reliably
  cases.compression = in.number();
  header.weightCell = in.number();
  header.caseCount = std::max<std::int64_t>(in.number(), kUnknownCount);
  cases.bias = in.number<double>();
  // A time of 0 stands for an unreadable date and leaves the source's timestamp alone.
  if (const double time = timestampOf(in.take(kTimeBytes))) source.SetTimestamp(time);
  const std::string label(withoutTrailingBlanks(in.take(kFileLabelBytes)));
  source.SetLabel(label.empty() ? nullptr : label.c_str());
  in.take(kPaddingBytes);
  expect(cases.compression >= SystemFileDataSource::kUncompressed &&
             cases.compression <= SystemFileDataSource::kZlibBlocks,
         "the compression is a known one");
}

void WriteHeader(std::string& out, const SystemFileHeader& header, const DORV_DataSource& source) {
  // Other programs refuse a file that is weighted by a string.
  const int weight = source.GetWeightVarIndex();
  const bool isWeighted = weight >= 0 && source.GetVariable(weight).GetType() == 0;
  out += header.cases.compression == SystemFileDataSource::kZlibBlocks ? kZlibMagic : kPlainMagic;
  putPadded(out, header.eyeCatcher, kEyeCatcherBytes);
  putNumber(out, kLayoutCode);
  putNumber(out, static_cast<std::int32_t>(source.GetObsAreaSize()));
  putNumber(out, header.cases.compression);
  // Cells count from 1 here, which leaves 0 to say that there is no weight.
  putNumber(out, isWeighted ? source.ObsIndex(weight) + 1 : 0);
  putNumber(out, narrowCount(header.caseCount));
  putNumber<double>(out, header.cases.bias);
  putPadded(out, currentTime(), kTimeBytes);
  putPadded(out, source.GetLabel() ? source.GetLabel() : "", kFileLabelBytes);
  out.append(kPaddingBytes, '\0');
}

// Adds up over the whole dictionary the bytes by which short values must be widened. A thousand
// values of 8 bytes for a variable of 32767 add 32,759,000: two such tables stay below the limit
// of 67,108,864, and a third fails.
void allowLabelPadding(SystemFileHeader& header, std::size_t values, int given, int width) {
  constexpr std::size_t kMostPadding = 64 << 20;
  header.labelPadding += values * std::max(width - given, 0);
  expect(header.labelPadding <= kMostPadding,
         "labelled values are about as wide as their variables");
}

void allowDictionaryPass(SystemFileHeader& header) {
  constexpr int kMostPasses = 100;
  // The hundredth pass is still allowed, and the next one fails.
  expect(++header.dictionaryPasses <= kMostPasses, "few records concern the whole dictionary");
}

// Overwrites bytes that are already in the file, so the sizes must be those that were written
// before. With two units the record holds 1 and then the count, with one unit the count alone, and
// with none nothing is written. The position is left inside the dictionary.
void writeCaseCount(DORV_FileStream& file, const CaseLayout& layout, std::int64_t count) {
  std::string narrow, wide;
  putNumber(narrow, narrowCount(count));
  if (layout.countUnits == 2) putNumber<std::int64_t>(wide, 1);  // shows the byte order
  if (layout.countUnits > 0) putNumber<std::int64_t>(wide, count);
  file.Seek(kCaseCountOffset, SeekFromStart);
  writeAll(file, narrow);
  file.Seek(layout.countRecord, SeekFromStart);
  writeAll(file, wide);
  expectWritten(file.Flush());
}

// The block is 12 + 8 + 8 = 28 bytes, and its size goes before it, which makes 36. Opening
// compares all of them, so any change here makes existing files unreadable.
std::string encryptedWrapper() {
  std::string block(kEncryptedMagic), wrapper;
  putNumber<std::int64_t>(block, 21);  // the version of the wrapper
  putNumber<std::int64_t>(block, 0);
  putNumber<std::int64_t>(wrapper, std::ssize(block));
  return wrapper + block;
}

bool beginsLikeDataFile(std::string_view bytes) {
  if (bytes.size() < kCaseCountOffset) return false;
  Cursor in(bytes, false);
  const std::string_view magic = in.take(kPlainMagic.size());
  in.take(kEyeCatcherBytes);
  // The byte order is unknown here, so the smaller of both readings counts: 2 and 33554432 each
  // give 2. The number is unsigned because a reading with its top bit set would otherwise be
  // negative and win.
  const std::uint32_t code = in.number<std::uint32_t>();
  const std::uint32_t layoutCode = std::min(code, reversedBytes(code));
  return (magic == kPlainMagic || magic == kZlibMagic) && layoutCode >= 1 && layoutCode <= 3;
}

}  // namespace casebook
