/*
 * Checks that keys order and match as compareValues does, and that the index and the sort which
 * work on keys agree with standard containers and algorithms. expectOrderOfComparison takes each
 * pair from a list of values, ascending and descending, and the tests for numbers, texts, times
 * and mixed types just supply such lists. The last two tests feed random keys to KeyIndex beside a
 * std::map, and to KeySort beside std::stable_sort. Their generators have fixed seeds, so a
 * failure can be repeated.
 */
#include "engine/exec/keys.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "engine/exec/external_sort.h"
#include "engine/exec/key_index.h"
#include "engine/types/compare.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// Comparisons may return a number of any size, so only the signs can be matched.
int signOf(int order) { return (order > 0) - (order < 0); }

// Each value is followed by a second part, so that a value which runs into the next would show.
void expectOrderOfComparison(XoType type, unsigned flags, std::vector<Value> values) {
  values.push_back(Value::null(type));
  for (const bool descending : {false, true}) {
    KeyEncoder encoder({{0, type, flags, descending}, {1, SQL_INTEGER}});
    const auto keyOf = [&](const Value& value, int second) {
      encoder.begin();
      encoder.append(0, value);
      encoder.append(1, Value::ofInteger(second));
      // The copy is needed because the encoder's view ends with the next key, and two keys are
      // compared below.
      return std::string(encoder.key());
    };
    for (const Value& a : values) {
      // The index holds nothing but `a`, so finding number 0 for `b` means that their keys are
      // equal bytes or compare as equal.
      KeyIndex index(encoder);
      index.insert(keyOf(a, 0));
      for (const Value& b : values) {
        SCOPED_TRACE(displayText(a) + " against " + displayText(b));
        const int order =
            a.isNull() || b.isNull() ? b.isNull() - a.isNull() : signOf(compareValues(a, b, flags));
        // The second part is 1 against -1, so a tie in the first part must give 1. It stays 1 when
        // descending, because only the first part is inverted.
        EXPECT_EQ(signOf(encoder.compare(keyOf(a, 1), keyOf(b, -1))), order == 0   ? 1
                                                                      : descending ? -order
                                                                                   : order);
        EXPECT_EQ(index.find(keyOf(b, 0)) == 0, order == 0);
      }
    }
  }
}

template <class T, class Make>
std::vector<Value> valuesOf(std::initializer_list<T> items, Make make) {
  std::vector<Value> values;
  for (const T& item : items) values.push_back(make(item));
  return values;
}

TEST(Keys, OrderNumbersByValue) {
  expectOrderOfComparison(
      SQL_BIGINT, 0,
      valuesOf<int64_t>({INT64_MIN, -256, -1, 0, 255, 256, INT64_MAX},
                        [](int64_t n) { return Value::ofInteger(n, SQL_BIGINT); }));
  // -0.0 and 0 differ in their bits, and so may NAN and -NAN. orderedBits makes one pattern of
  // each pair, and puts NaN behind INFINITY.
  expectOrderOfComparison(
      SQL_DOUBLE, 0,
      valuesOf<double>({-INFINITY, -2, -1e-300, -0.0, 0, 1.5, INFINITY, NAN, -NAN},
                       [](double x) { return Value::ofDouble(x); }));
  // "1.2" and "1.20" are different texts of one number, as are "-0.0" and "0". "1E1" has to come
  // behind "9" although its first digit is smaller.
  expectOrderOfComparison(
      SQL_NUMERIC, 0,
      valuesOf(
          {"-100", "-12", "-1.25", "-1.2", "-0.0", "0", ".001", "1.2", "1.20", "1.25", "9", "1E1"},
          [](const char* text) { return Value::ofText(text, SQL_NUMERIC); }));
}

TEST(Keys, OrderTextsByTheirFlags) {
  for (const unsigned flags : {0u, kCompareIgnoresCase, kCompareIgnoresBlanks}) {
    expectOrderOfComparison(SQL_VARCHAR, flags,
                            valuesOf({"", " ", "a", "A", "a ", "a\x01", "ab", "_", "B", "é"},
                                     [](const char* text) { return Value::ofText(text); }));
    // U+0100 contains a zero byte that must not pass for a terminator, and the last item takes two
    // units.
    expectOrderOfComparison(
        SQL_WVARCHAR, flags,
        valuesOf({u"", u"a", u"a ", u"A", u"é", u"É", u"\u0100", u"\uFF21", u"😀"},
                 [](const char16_t* text) { return Value::ofText(text); }));
  }
  expectOrderOfComparison(SQL_VARBINARY, 0, valuesOf({"", "z", "aa", "ab"}, [](const char* bytes) {
                            return Value::ofText(bytes, SQL_VARBINARY);
                          }));
}

TEST(Keys, IgnoreTheFieldsThatADateOrTimeLacks) {
  // The first two differ in nothing but the fraction, which only SQL_TIMESTAMP encodes. As
  // SQL_DATE the first three are equal.
  const SqlDateTime times[] = {{.hour = 9, .day = 31, .month = 0, .year = 2024},
                               {.hour = 9, .day = 31, .month = 0, .year = 2024, .fraction = 1},
                               {.second = 59, .day = 31, .month = 0, .year = 2024},
                               {.hour = 9, .day = 1, .month = 1, .year = 2024},
                               {.minute = 1, .day = 31, .month = 11, .year = 2023}};
  for (const XoType type : {SQL_DATE, SQL_TIME, SQL_TIMESTAMP}) {
    std::vector<Value> values;
    for (const SqlDateTime& time : times) values.push_back(Value::ofDateTime(&time, type));
    expectOrderOfComparison(type, 0, values);
  }
}

TEST(Keys, OfMixedTypesCompareAsValues) {
  expectOrderOfComparison(
      XO_TYPE_ANY, 0,
      {Value::ofInteger(2), Value::ofDouble(2), Value::ofText("2.5", SQL_NUMERIC),
       Value::ofInteger(10), Value::ofText("a"), Value::ofText(u"a")});
}

// Keys come and are asked for in order, with gaps and repeats, until at some step they no longer
// do.
TEST(KeyIndex, AgreesWithAMapWheneverTheOrderEnds) {
  constexpr int kSteps = 600, kFirstNumber = 1000;
  KeyEncoder encoder({{0, SQL_VARCHAR}});
  KeyIndex index(encoder);
  std::mt19937 random(1);
  // First byte, padding, four digits and terminator make 8 bytes for padding 2, 9 for padding 3
  // and 16 for padding 10.
  for (const size_t padding : {0, 2, 3, 9, 10, 30}) {  // on both sides of one word and of two
    for (const int orderedSteps : {0, 1, 40, 301, kSteps}) {
      index.clear();
      std::map<std::string, uint32_t> numbers;
      int added = kFirstNumber, asked = kFirstNumber;
      for (int step = 0; step < kSteps; ++step) {
        const bool adds = random() % 3 > 0;
        int& number = adds ? added : asked;
        // A step of 0 repeats a number and a step of 2 leaves a gap. Afterwards any number from
        // 1000 to 1599 may come.
        number = step < orderedSteps ? number + random() % 3 : kFirstNumber + random() % kSteps;
        const std::string text = std::string(padding, 'x') + std::to_string(number);
        encoder.begin();
        encoder.append(0, Value::ofText(text));
        const std::string key(encoder.key());
        // The size is taken before the insertion, so the first key gets 0. A repeated key keeps
        // its number, as insert must return it.
        if (adds) numbers.emplace(key, numbers.size());
        ASSERT_EQ(adds ? index.insert(key) : index.find(key),
                  numbers.contains(key) ? numbers[key] : KeyIndex::kAbsent)
            << text << " at step " << step << " of " << orderedSteps << " in order";
      }
      for (const auto& [key, number] : numbers) ASSERT_EQ(index.keyAt(number), key);
    }
  }
}

// Few letters make many ties and long common beginnings.
TEST(Keys, AreSortedAsTheirBytesAndTiesKeepTheirOrder) {
  const KeyEncoder encoder({{0, SQL_VARCHAR}});
  std::mt19937 random(1);
  for (const size_t count : {2, 33, 500, 20'000}) {
    // With 16 common bytes the whole KeyPrefix is the same for all keys, and only the rest can
    // tell them apart.
    for (const size_t common : {0, 7, 12, 16}) {
      std::vector<std::string> keys(count, std::string(common, 'x'));
      std::vector<SortEntry> entries;
      for (std::string& key : keys) {
        for (int letters = random() % 7; letters > 0; --letters) key += "ab\xE9"[random() % 3];
        key += '\0';
        // The entry refers to the string's own bytes, so the key must be complete by now and
        // `keys` must not grow.
        entries.emplace_back(key.data(), key.size(), 0);
      }
      std::vector<SortEntry> expected = entries;
      std::ranges::stable_sort(expected, {}, &SortEntry::key);
      KeySort<SortEntry>(encoder).sort(entries);
      EXPECT_TRUE(std::ranges::equal(entries, expected, {}, &SortEntry::bytes, &SortEntry::bytes))
          << count << " keys that share " << common << " bytes";
    }
  }
}

}  // namespace
}  // namespace engine
