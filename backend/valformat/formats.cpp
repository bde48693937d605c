// A format is one row of the table below. A direction that its row leaves empty, and every code
// without a row, belongs to the extension object.
#include "backend/valformat/formats.h"

#include <cxxabi.h>

#include <array>

#include "backend/valformat/binary_formats.h"
#include "backend/valformat/date_input.h"
#include "backend/valformat/date_output.h"
#include "backend/valformat/number_input.h"
#include "backend/valformat/number_output.h"
#include "backend/valformat/settings.h"
#include "platform/bytes.h"
#include "valformat/extension.h"
#include "valformat/texts.h"

namespace valformat {
namespace {

constexpr int kLastType = FMT_END - 1;
constexpr size_t kNameLength = 8;
// So that sums of widths and decimals stay within an int.
constexpr int64_t kMaxCount = 1 << 29;

using Writer = int(const void* cells, Format format, Field field);
using Reader = int(std::string_view text, Format format, void* cells);

// Gives each `write` a function of the table's common form, so that it can stand next to writers
// such as writeString that take the cells themselves.
template <NumberWriter write>
int from(const void* cell, Format format, Field field) {
  return write(platform::loadUnaligned<double>(cell), format, field);
}

// The value is stored whatever the error, so a failed read puts the reader's replacement,
// system-missing by default, in the cell.
template <NumberReader read>
int into(std::string_view text, Format format, void* cell) {
  return read(text, format).store(cell);
}

struct Row {
  int type;
  std::string_view name;
  Writer* write = nullptr;
  Reader* read = nullptr;
};

// The order of rows is free, as kEntries files them by type. Each type has to lie within 0 to
// kLastType and each name within kNameLength, or the constant kEntries wouldn't compile.
constexpr Row kRows[] = {
    {FMT_A, "A", writeString, readString},
    {FMT_AHEX, "AHEX", writeStringInHex, readStringInHex},
    {FMT_COMMA, "COMMA", from<writeGrouped>, into<readNumber>},
    {FMT_DOLLAR, "DOLLAR", from<writeGrouped>, into<readNumber>},
    {FMT_F, "F", from<writePlain>, into<readNumber>},
    {FMT_IB, "IB", from<writeInteger>, into<readInteger>},
    {FMT_PIBHEX, "PIBHEX", from<writeIntegerInHex>, into<readIntegerInHex>},
    {FMT_P, "P", from<writePacked>, into<readPacked>},
    {FMT_PIB, "PIB", from<writeInteger>, into<readInteger>},
    {FMT_PK, "PK", from<writePacked>, into<readPacked>},
    {FMT_RB, "RB", from<writeReal>, into<readReal>},
    {FMT_RBHEX, "RBHEX", from<writeRealInHex>, readRealInHex},
    {FMT_T, "T"},
    {FMT_X, "X"},
    {FMT_Z, "Z", from<writeZoned>, into<readZoned>},
    {FMT_N, "N", from<writeZeroFilled>, into<readZeroFilled>},
    {FMT_E, "E", from<writeScientific>, into<readNumber>},
    {FMT_MULT_PUN, "MULT-PUN"},
    {FMT_UNAL_PIB, "UNAL-PIB"},
    {FMT_DATE, "DATE", from<writeDate>, into<readDateOrTime>},
    {FMT_TIME, "TIME", from<writeDuration>, into<readDateOrTime>},
    {FMT_DATETIME, "DATETIME", from<writeDateTime>, into<readDateOrTime>},
    {FMT_ADATE, "ADATE", from<writeDate>, into<readDateOrTime>},
    {FMT_JDATE, "JDATE", from<writeDate>, into<readDateOrTime>},
    {FMT_DTIME, "DTIME", from<writeDuration>, into<readDateOrTime>},
    {FMT_WKDAY, "WKDAY", from<writeName>, into<readDateOrTime>},
    {FMT_MONTH, "MONTH", from<writeName>, into<readDateOrTime>},
    {FMT_MOYR, "MOYR", from<writeDate>, into<readDateOrTime>},
    {FMT_QYR, "QYR", from<writeDate>, into<readDateOrTime>},
    {FMT_WKYR, "WKYR", from<writeDate>, into<readDateOrTime>},
    {FMT_PCT, "PCT", from<writePercent>, into<readNumber>},
    {FMT_DOT, "DOT", from<writeGrouped>, into<readNumber>},
    {FMT_CCA, "CCA", from<writeGrouped>},
    {FMT_CCB, "CCB", from<writeGrouped>},
    {FMT_CCC, "CCC", from<writeGrouped>},
    {FMT_CCD, "CCD", from<writeGrouped>},
    {FMT_CCE, "CCE", from<writeGrouped>},
    {FMT_EDATE, "EDATE", from<writeDate>, into<readDateOrTime>},
    {FMT_SDATE, "SDATE", from<writeDate>, into<readDateOrTime>},
    {FMT_UNUSED40, "UNUSED40", from<writePlain>},
    {46, {"\0\0\0\0\0\0\0", kNameLength}},
    {50, {"\0\0\0\0\0\0\0", kNameLength}},
    {51, {"\0\0\0\0\0\0\0", kNameLength}},
    {FMT_MTIME, "MTIME", from<writeMinutes>, into<readMinutes>},
    {FMT_YMDHMS, "YMDHMS", from<writeThroughJava>, into<readDateOrTime>},
};

struct Entry {
  char name[kNameLength];
  Writer* write;
  Reader* read;
};

// The rows by type code, with "UNUSED41" and so on between them.
constexpr auto kEntries = [] {
  std::array<Entry, kLastType + 1> entries{};
  // Placeholders come first, for the rows to replace: 41 gives '4' and '1', hence "UNUSED41". The
  // name has room for two digits, so codes must stay below 100.
  for (int type = 0; type <= kLastType; ++type)
    entries[type] = {{'U', 'N', 'U', 'S', 'E', 'D', char('0' + type / 10), char('0' + type % 10)},
                     nullptr,
                     nullptr};
  // A null function in a row is carried over, and sends that direction to the extension. Short
  // names are filled up with blanks: "F" is followed by seven.
  for (const Row& row : kRows) {
    Entry& entry = entries[row.type] = {{}, row.write, row.read};
    std::fill(std::ranges::copy(row.name, entry.name).out, std::end(entry.name), ' ');
  }
  return entries;
}();

// Compared as 64 bits before any narrowing, so 2^32 + 5 isn't taken for 5. Codes outside the table
// share entry 0.
const Entry& entryOf(int64_t type) { return kEntries[type >= 1 && type <= kLastType ? type : 0]; }

// Negative counts become 0, and those above 2^29 become 2^29; the sum of two such is 2^30, which
// an int holds.
int countOf(int64_t number) { return int(std::clamp<int64_t>(number, 0, kMaxCount)); }

IocvConverter* extensionFor(int64_t type, int width, int decimals) {
  IocvExtension* const extension = settings().extension;
  // A code that doesn't fit an int is refused, since narrowed it would name another format. Null
  // means that there is no extension or that its find() gave no converter.
  return extension && type == int(type) ? extension->find(int(type), width, decimals) : nullptr;
}

// The callers may be C. Only a thread's cancellation passes.
template <typename Convert>
int withoutExceptions(Convert convert) try {
  return convert();
} catch (const abi::__forced_unwind&) {
  // glibc cancels a thread by unwinding its stack with this exception, and ends the process if a
  // handler swallows it.
  throw;
} catch (...) {
  // Any other exception ends here, so callers can't tell it from a format without a converter.
  return IOCV_NO_CONVERTER;
}

}  // namespace

int writeValue(const void* value, int64_t type, int64_t width, int64_t decimals, char* text) {
  // A Field needs at least one character, so an empty one is left alone and counts as success,
  // even for an unknown type.
  if (width < 1) return IOCV_OK;
  const Format format{int(type), countOf(decimals)};
  const Field field{text, countOf(width)};
  return withoutExceptions([&]() -> int {
    if (Writer* const write = entryOf(type).write) return write(value, format, field);
    IocvConverter* const converter = extensionFor(type, field.width, format.decimals);
    if (!converter) return IOCV_NO_CONVERTER;
    // The converter gets an aligned copy, as the caller's value need not be aligned.
    const OBS cell = platform::loadUnaligned<OBS>(value);
    return converter->output(&cell, text, field.width, format.decimals);
  });
}

int readValue(const char* text, int64_t type, int64_t width, int64_t decimals, void* value) {
  const Format format{int(type), countOf(decimals)};
  const int length = countOf(width);
  if (Reader* const read = entryOf(type).read) return read({text, size_t(length)}, format, value);
  // This is what the caller gets when there is no converter, or when one throws before it has set
  // the cell.
  OBS cell{kSystemMissing};
  const int error = withoutExceptions([&]() -> int {
    IocvConverter* const converter = extensionFor(type, length, format.decimals);
    return converter ? converter->input(&cell, text, length, format.decimals) : IOCV_NO_CONVERTER;
  });
  std::memcpy(value, &cell, sizeof cell);
  return error;
}

}  // namespace valformat

std::string_view FormatTypeName(int type) {
  using namespace valformat;
  // The view has all kNameLength characters, padding included, and points into the static table,
  // so it stays valid. It isn't zero-terminated.
  return type >= 1 && type <= kLastType ? std::string_view(kEntries[type].name, kNameLength) : "";
}
