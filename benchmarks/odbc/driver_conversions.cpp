// What one value costs on its way into the application's buffer, for the common pairs of types. The
// rows named "bare" are the yardsticks: to_chars for numbers as text, ICU and memcpy for ASCII
// text.
#include <benchmark/benchmark.h>
#include <unicode/ustring.h>

#include <charconv>

#include "odbc/framework/conversion/results.h"

namespace odbc {
namespace {

using enum BaseValueKind;

// Registers one benchmark for each pair of stored type and application type, with bare library
// calls beside them, and then runs those the command line selects. Each conversion is a closure
// around a converter made beforehand, so only the conversion itself is timed. All of them write to
// one static buffer, one after another. Registration must come after the library's initialisation
// and before the run.
constexpr double kSecondsEach = 0.2;
constexpr int32_t kInteger = 123456789;
constexpr double kReal = 12345.678;
// Aligned because ICU writes it as UTF-16 units; the 4,000 characters take 8,000 bytes there and
// fit.
alignas(8) char buffer[1 << 14];

// The work is copied into the benchmark, since it runs only after registerAll has returned.
template <class Work>
void measure(const std::string& name, Work work) {
  benchmark::RegisterBenchmark(name.c_str(), [work](benchmark::State& state) {
    for (auto _ : state) {
      benchmark::DoNotOptimize(work());
      // Makes the compiler treat the buffer as read, so that the writes to it are not dropped.
      benchmark::ClobberMemory();
    }
  })->MinTime(kSecondsEach);
}

// The value's bytes as they lie in memory, which suits only types that can be copied bytewise.
template <class Value>
std::string bytesOfValue(const Value& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

void measurePair(const std::string& name, SqlTypeDescription type, BaseValueKind kind,
                 std::string value, SQLSMALLINT cType, ConversionContext context = {}) {
  measure(name, [converter = ResultConverter(context, type, kind, cType), value] {
    SQLLEN length;
    BaseOutString output(buffer, sizeof buffer, &length);
    // A failed conversion ends the program, so that it cannot pass for a fast one.
    if (!converter.convert(value.data(), value.size(), output)) std::abort();
    return length;
  });
}

template <class Number>
void measureBare(const std::string& name, Number number) {
  measure(name, [number] {
    // Hides the constant from the compiler, which could otherwise work out the digits in advance.
    Number opaque = number;
    benchmark::DoNotOptimize(opaque);
    return std::to_chars(buffer, std::end(buffer), opaque).ptr;
  });
}

void registerAll() {
  measurePair("integer/own", {SQL_INTEGER}, kSInt32, bytesOfValue(kInteger), SQL_C_SLONG);
  measurePair("integer/text", {SQL_INTEGER}, kSInt32, bytesOfValue(kInteger), SQL_C_CHAR);
  measureBare("integer/bare", kInteger);
  measurePair("double/own", {SQL_DOUBLE}, kDouble, bytesOfValue(kReal), SQL_C_DOUBLE);
  measurePair("double/text", {SQL_DOUBLE}, kDouble, bytesOfValue(kReal), SQL_C_CHAR);
  measureBare("double/bare", kReal);

  // The length is given because the first zero byte would otherwise end the string.
  const std::string packed("\0\0\0\0\0\0\x12\x34\x56\x78\x9C", 11);
  measurePair("packed bigint/own", {SQL_BIGINT, 20}, kPackedDecimal, packed, SQL_C_SBIGINT);
  measurePair("packed decimal/text", {SQL_DECIMAL, 20, 2}, kPackedDecimal, packed, SQL_C_CHAR);
  // The form in which the middleware driver delivers its decimals.
  const std::string digits = bytesOfValue(BaseDigitRecord{7, 9, false, false, "123456789"});
  measurePair("decimal/numeric", {SQL_DECIMAL, 20, 2}, kDigitRecord, digits, SQL_C_NUMERIC);
  measurePair("decimal/double", {SQL_DECIMAL, 20, 2}, kDigitRecord, digits, SQL_C_DOUBLE);
  measurePair("decimal/text", {SQL_DECIMAL, 20, 2}, kDigitRecord, digits, SQL_C_CHAR);

  // The fraction is in nanoseconds, so this is .123 seconds, which fits the scale of 3.
  const std::string moment = bytesOfValue(SQL_TIMESTAMP_STRUCT{2024, 5, 6, 7, 8, 9, 123000000});
  measurePair("timestamp/own", {SQL_TYPE_TIMESTAMP, 23, 3}, kTimestamp, moment,
              SQL_C_TYPE_TIMESTAMP);
  measurePair("timestamp/text", {SQL_TYPE_TIMESTAMP, 23, 3}, kTimestamp, moment, SQL_C_CHAR);

  // Static, because the converters keep its address and run after this function has ended.
  static KvIcuCache converters;
  // The short text shows the fixed cost of a call, the long one the cost per character.
  for (const size_t size : {24, 4000}) {
    const std::string text(size, 'x'), name = "ascii " + std::to_string(size);
    measurePair(name + "/own", {SQL_VARCHAR}, kChar, text, SQL_C_CHAR);
    measurePair(name + "/windows-1252", {SQL_VARCHAR}, kChar, text, SQL_C_CHAR,
                {.narrowEncoding = 2252, .converters = &converters});
    measure(name + "/bare memcpy",
            [text] { return std::memcpy(buffer, text.data(), text.size()); });
    measurePair(name + "/wide", {SQL_VARCHAR}, kChar, text, SQL_C_WCHAR);
    measure(name + "/bare ICU", [text] {
      // Reset for each call, as ICU does nothing when handed an earlier failure.
      UErrorCode status = U_ZERO_ERROR;
      return u_strFromUTF8(reinterpret_cast<UChar*>(buffer), sizeof buffer / 2, nullptr,
                           text.data(), text.size(), &status);
    });
  }
}

}  // namespace
}  // namespace odbc

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  odbc::registerAll();
  benchmark::RunSpecifiedBenchmarks();
}
