// Variables, their formats, missing values and value labels, and the dates that cells hold.
#include "casebook/variable.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "backend/casebook/dictionary/testing/dictionaries.h"
#include "casebook/dates.h"
#include "valformat/texts.h"

namespace casebook::testing {
namespace {

using ::testing::ElementsAre;
using Format = std::array<int, 3>;

// The order in a Format is type, width, decimals, and the expected triples below rely on it.
Format formatOf(const DORV_Variable& variable) {
  Format format;
  variable.GetFormat(format[0], format[1], format[2]);
  return format;
}

TEST(Variable, HasDefaultsThatFollowItsType) {
  DORV_Variable number(0);
  DORV_Variable text(300);
  // Serials are given out one after another, so this holds only while no other variable is made
  // between these two.
  EXPECT_EQ(text.GetID().Serial(), number.GetID().Serial() + 1);
  EXPECT_EQ(number.Impl()->GetFormat(), 0x00050802U);
  // Packed, the lowest byte has the decimals, the next the width and the third the type: 0x050802
  // is type 5, width 8, 2 decimals. A string's width may not fit into one byte: 300 = 256 + 44
  // leaves 0x2C in the width's byte and puts its 1 where a number has the decimals. GetFormat
  // joins them again to 300.
  EXPECT_EQ(text.Impl()->GetWriteFormat(), 0x00012C01U);
  EXPECT_EQ(formatOf(text), (Format{1, 300, 0}));
  EXPECT_EQ(std::tuple(text.GetDisplayWidth(), text.GetAlignment(), text.GetMeasurementLevel()),
            std::tuple(50, 0, 1));

  // 0x3C asks for a width of 60, which is cut to 40. The 01 in the highest byte has no effect on
  // the result.
  number.Impl()->SetFormat(0x01053C02);
  EXPECT_EQ(formatOf(number), (Format{5, 40, 2}));
  // Of 600 = 2 * 256 + 88, only 88 is left. The variable's type is still 300, yet isString is
  // false with this format.
  text.SetFormat(FMT_AHEX, 600, 0);
  EXPECT_EQ(formatOf(text), (Format{2, 600 % 256, 0}));
  EXPECT_FALSE(text.isString());
  // AHEX needs two digits for each byte, so its width follows the type: 2 * 100 = 200. For type
  // 127 the format goes back to A, with the type as its width.
  text.SetType(100);
  EXPECT_EQ(formatOf(text), (Format{2, 200, 0}));
  text.SetType(127);
  EXPECT_EQ(formatOf(text), (Format{1, 127, 0}));
  // SetType ends the process for a type out of range, while the constructor throws. EXPECT_DEATH
  // runs its statement in a child process, so this one goes on.
  EXPECT_DEATH(text.SetType(32768), "0 <= type && type <= MAX_STRING_TYPE");
  EXPECT_THROW(DORV_Variable(70'000), ErrorText);
}

TEST(Variable, TheTablesOfFormatsKnowAllOfThem) {
  const std::set<int> notForVariables = {
      FMT_A,        FMT_AHEX,     FMT_IB, FMT_PIBHEX, FMT_P, FMT_PIB,   FMT_PK,
      FMT_RB,       FMT_RBHEX,    FMT_T,  FMT_X,      FMT_Z, FMT_N,     FMT_MULT_PUN,
      FMT_UNAL_PIB, FMT_UNUSED40, 46,     50,         51,    FMT_MTIME, FMT_YMDHMS};
  // The last format must have a real name, or the table of names would end before FMT_END.
  EXPECT_FALSE(FormatTypeName(FMT_END - 1).starts_with("UNUSED"));
  for (int type = 1; type < FMT_END; ++type) {
    // Formats without a real name are passed over, except FMT_UNUSED40, which must be refused and
    // is in the set for that.
    if (type != FMT_UNUSED40 && FormatTypeName(type).starts_with("UNUSED")) continue;
    auto format = static_cast<FormatType>(type);
    int width = 40, decimals = 0;
    const bool fits = DORV_Variable::ValidateFormat(0, format, width, decimals, false) == 0;
    // Exactly one may be true: a format fits a number, or it is in the set. So a format that is
    // accepted or refused by mistake fails either way.
    EXPECT_NE(fits, notForVariables.contains(type)) << FormatTypeName(type);
  }
}

TEST(Variable, EverySetterLeavesCopiesAloneAndCountsForEquality) {
  using V = DORV_Variable;
  const double nine = 9;
  DatasourceAttributes attributes;
  attributes.Define("a", {"b"});
  // The flag tells whether the setter makes a variable dirty; the two for formats don't. Each
  // setter must give something that a new variable lacks, and an empty label or an empty map of
  // value labels counts as such.
  const std::pair<bool, std::function<void(V&)>> settersAndDirt[] = {
      {true, [](V& v) { v.SetName("A"); }},
      {true, [](V& v) { v.SetType(3); }},
      {true, [](V& v) { v.SetLabel(""); }},
      {true, [&](V& v) { v.SetMissingValues(&nine); }},
      {true, [](V& v) { v.SetMeasurementLevel(V::kScale); }},
      {true, [](V& v) { v.SetAlignment(V::kCenter); }},
      {true, [](V& v) { v.SetRole(V::Role{7}); }},
      {true, [](V& v) { v.SetDisplayWidth(3); }},
      {true, [&](V& v) { v.SetAttributes(attributes); }},
      {true, [](V& v) { v.SetValueLabels(DORV_ValueLabelMap(0)); }},
      {false, [](V& v) { v.SetFormat(FMT_DATE, 11, 0); }},
      {false, [](V& v) { v.SetWriteFormat(FMT_F, 8, 1); }},
  };
  for (const auto& [dirt, set] : settersAndDirt) {
    V original(0), twin(0);
    // Without this, dirt from before could be taken for the setter's. It doesn't count for
    // equality, since the original still equals a twin that wasn't wiped.
    original.Impl()->Wipe();
    V copy = original;
    set(copy);
    // The copy may share its contents with the original until it is changed, so the original must
    // still equal an untouched variable. The twin has another identity, which equality ignores.
    EXPECT_TRUE(original == twin && copy != twin);
    EXPECT_EQ(copy.Impl()->IsDirty(), dirt);
    set(twin);
    EXPECT_TRUE(copy == twin);
  }
}

TEST(Variable, CleansItsNameAndSharesEqualLabels) {
  const ActiveEncoding utf8;
  DORV_Variable first(0), second(0);
  // The byte-order mark and the blanks at the end go, while those at the start stay. Without a
  // label, the name serves as the preferred one.
  first.SetName("\xEF\xBB\xBF  äge  ");
  EXPECT_STREQ(first.GetUpperCaseName(), "  ÄGE");
  EXPECT_EQ(first.GetPreferredLabel(), "  äge");
  // The second argument is a length: only the first 3 bytes, "Age", are taken.
  first.SetLabel("Age in years", 3);
  second.SetLabel("Age");
  EXPECT_EQ(first.GetLabel(), second.GetLabel());
  EXPECT_EQ(first.GetPreferredLabel(), "Age");
}

TEST(Variable, KnowsItsMissingValues) {
  const double five = 5, nine = 9, zero = 0;
  DORV_Variable number(0);
  // The system-missing value is missing without any rule.
  EXPECT_TRUE(number.IsMissing(DORV_DataSource::SystemMissing()));
  EXPECT_FALSE(number.IsMissing(DORV_DataSource::LowNumber()));
  // It reads `number` anew at each call, and gives the missing ones of these samples in their
  // order. Both zeros are among them, so a rule that takes in 0 yields two zeros.
  auto missingOf = [&] {
    std::vector<double> missing;
    for (const double value : {-1e300, -0.0, 0.0, 5.0, 6.0, 9.0})
      if (number.IsMissing(value)) missing.push_back(value);
    return missing;
  };
  number.SetMissingValues(&zero, &nine);
  EXPECT_THAT(missingOf(), ElementsAre(0, 0, 9));
  // A null lower end leaves the range open below: all up to and including 5 are missing, and 9 as
  // a single value, but not 6.
  number.SetMissingRange(nullptr, &five, &nine);
  EXPECT_THAT(missingOf(), ElementsAre(-1e300, 0, 0, 5, 9));
  number.SetMissingRange(&five, nullptr);
  EXPECT_THAT(missingOf(), ElementsAre(5, 6, 9));

  const OBS value = cell(5);
  number.SetMissingValues(&value, nullptr, nullptr);
  EXPECT_THAT(missingOf(), ElementsAre(5));
  // Rules out of range leave no missing values. 257 would pass for 1 if it were cut to a byte.
  // `number` had a missing value before and the first twin had none, yet both end up equal, so
  // nothing of the former rule stays behind.
  for (const int rule : {-1, 4, -100, 257, INT_MIN}) {
    DORV_Variable twin(0);
    for (DORV_Variable* variable : {&number, &twin})
      variable->SetMissingValues(rule, &value, &value, &value);
    EXPECT_THAT(missingOf(), ElementsAre()) << rule;
    EXPECT_TRUE(number == twin);
  }

  DORV_Variable text(10);
  // Only the first 8 bytes of a missing string are kept, and blanks at the end don't count. A
  // longer C string doesn't match, but in cells the bytes after the eighth are ignored, so
  // "12345678yy" is missing below.
  text.SetMissingValues("ab", "12345678xx");
  EXPECT_TRUE(text.IsMissing("ab ") && text.IsMissing("12345678"));
  EXPECT_FALSE(text.IsMissing("abc") || text.IsMissing("12345678xx"));
  EXPECT_TRUE(text.IsMissing(CellArray(2, "12345678yy", 10).data()));
}

TEST(Variable, KeepsNothingThatWasSaidOfTheOtherKindOfValues) {
  DORV_Variable answer(0);
  DORV_ValueLabelMap ofNumbers(0), ofTexts(6);
  ofNumbers.AddPair(1, "male");
  ofTexts.AddPair("m", "male");
  const double refused = 5;  // whose bytes begin with zeros, like a blank text in a file
  answer.SetMissingValues(&refused);
  answer.SetValueLabels(ofNumbers);
  // The change from number to text drops both the missing values and the value labels.
  answer.SetType(6);
  OBS unused;
  EXPECT_EQ(answer.GetMissingValues(unused, unused, unused), 0);
  EXPECT_FALSE(answer.GetValueLabels().IsValid());

  answer.SetMissingValues("m");
  answer.SetValueLabels(ofTexts);
  // From one string width to another, the kind stays the same, and so do the missing values.
  answer.SetType(9);
  EXPECT_TRUE(answer.IsMissing("m"));
  answer.SetValueLabels(ofNumbers);  // for the type that follows
  // What is dropped depends on the labels' own kind, not on the variable's former type: these are
  // for numbers and stay, while the missing "m" goes.
  answer.SetType(0);
  EXPECT_EQ(answer.GetMissingValues(unused, unused, unused), 0);
  EXPECT_EQ(DORV_ValueLabelMap(answer.GetValueLabels()).Size(), 1U);
}

TEST(Variable, ValidatesFormats) {
  // Each row has the type, the given format, the result and the format after a fix. The result is
  // 1 for a format that doesn't suit the type, 2 for the width and 3 for the decimals. The first
  // fault counts, but a fix mends all: {5, 50, 20} gives 2 and becomes {5, 40, 16}. For type -1,
  // even format 99 passes.
  const std::tuple<int, Format, int, Format> checks[] = {{0, {5, 8, 2}, 0, {5, 8, 2}},
                                                         {0, {5, 50, 20}, 2, {5, 40, 16}},
                                                         {0, {20, 9, 2}, 3, {20, 9, 0}},
                                                         {0, {4, 1, 1}, 2, {4, 2, 0}},
                                                         {0, {21, 11, 3}, 3, {21, 11, 2}},
                                                         {0, {39, 10, 10}, 0, {39, 10, 10}},
                                                         {0, {5, 8, -1}, 3, {5, 8, 0}},
                                                         {0, {16, 4, 0}, 1, {5, 8, 2}},
                                                         {0, {1, 4, 0}, 1, {5, 8, 2}},
                                                         {8, {5, 8, 2}, 1, {1, 8, 0}},
                                                         {8, {2, 8, 1}, 2, {2, 16, 0}},
                                                         {8, {1, 8, 1}, 3, {1, 8, 0}},
                                                         {16384, {2, 32768, 0}, 1, {1, 16384, 0}},
                                                         {-1, {99, 0, 0}, 0, {99, 0, 0}}};
  for (const auto& [type, given, check, fixed] : checks)
    for (const bool fix : {false, true}) {
      // ValidateFormat writes to its arguments, so each call gets fresh ones. Without `fix` they
      // must come back unchanged.
      auto format = static_cast<FormatType>(given[0]);
      int width = given[1], decimals = given[2];
      EXPECT_EQ(DORV_Variable::ValidateFormat(type, format, width, decimals, fix), check);
      EXPECT_EQ((Format{format, width, decimals}), fix ? fixed : given);
    }

  const std::pair<int, Format> icons[] = {
      {1, {4, 3, 4}}, {2, {2, 1, 0}}, {26, {2, 1, 0}}, {38, {7, 6, 5}}, {22, {10, 9, 8}}};
  for (const auto& [format, byLevel] : icons)
    for (const int level : {1, 2, 3})
      EXPECT_EQ(DORV_Variable::GetImageIndex(static_cast<FormatType>(format),
                                             DORV_Variable::MeasurementLevel{level}),
                byLevel[level - 1]);
}

template <typename Value>
std::vector<std::pair<Value, std::string>> pairsOf(DORV_ValueLabelMap labels) {
  // `labels` is a copy with a cursor of its own, so the caller's cursor doesn't move.
  std::vector<std::pair<Value, std::string>> pairs;
  Value value;
  const char* label;
  for (labels.Reset(); labels.GetNextPair(value, label);) pairs.emplace_back(value, label);
  return pairs;
}

TEST(ValueLabels, AgreeWithAMapWhileCopiesStayAsTheyWere) {
  Dice dice;
  DORV_ValueLabelMap labels(0), copy(0);
  std::map<double, std::string> model, modelOfCopy;
  for (int step = 0; step < 3000; ++step) {
    // Quarters are exact in a double, so equal draws are equal keys. Values come up repeatedly,
    // which also tests the replacing of labels.
    const double value = dice.below(1000) / 4.0 - 100, sought = dice.below(1000) / 4.0 - 100;
    labels.AddPair(value, model[value] = std::to_string(step));
    // A value without a label must give null, and ASSERT_STREQ can compare that.
    ASSERT_STREQ(labels.GetLabel(sought), model.contains(sought) ? model[sought].c_str() : nullptr);
    if (dice.below(100) > 0) continue;
    using Pairs = decltype(pairsOf<double>(copy));
    // This comes before the next copy is taken, so it shows that all changes to `labels` since the
    // last one have left the copy alone. The model is sorted, so the order is compared, too.
    ASSERT_EQ(pairsOf<double>(copy), Pairs(modelOfCopy.begin(), modelOfCopy.end()));
    copy = labels;
    modelOfCopy = model;
  }
}

TEST(ValueLabels, AreFoundByTheirBits) {
  DORV_ValueLabelMap labels(0);
  const std::pair<double, const char*> pairs[] = {{-NAN, "-nan"},    {-0.0, "-0"}, {NAN, "nan"},
                                                  {INFINITY, "inf"}, {0.0, "+0"},  {-1, "-1"}};
  // Every value is added twice, and the second label must replace the first. By ==, the two zeros
  // would be one value and a NaN would never be found again.
  for (const auto& [value, label] : pairs) labels.AddPair(value, "old");
  for (const auto& [value, label] : pairs) labels.AddPair(value, label);
  for (const auto& [value, label] : pairs) EXPECT_STREQ(labels.GetLabel(value), label);
  std::string order;
  for (const auto& [value, label] : pairsOf<double>(labels)) order += label + " ";
  EXPECT_EQ(order, "-1 +0 -0 inf nan -nan ");
}

TEST(ValueLabels, OfStringsAreOrderedAsDoublesAndFollowANewWidth) {
  using ::testing::Pair;
  DORV_ValueLabelMap labels(9);
  for (const char* value : {"ab", "ba", "ba      2", "ba      1"}) labels.AddPair(value, value);
  // The first 8 bytes are compared as a double, whose last byte weighs most on a little-endian
  // machine. After the equal blanks, the second byte decides: "a" in "ba" is less than "b" in
  // "ab". The ninth byte then orders the three that begin with "ba".
  EXPECT_THAT(pairsOf<std::string>(labels),
              ElementsAre(Pair("ba       ", "ba"), Pair("ba      1", "ba      1"),
                          Pair("ba      2", "ba      2"), Pair("ab       ", "ab")));
  DORV_ValueLabelMap wider = labels;
  wider.Type(30);
  EXPECT_STREQ(wider.GetLabel("ba      1"), "ba      1");
  // Cut to 2 bytes, the three values that begin with "ba" become one, so two of four remain.
  labels.Type(2);
  EXPECT_EQ(labels.Size(), 2U);
  EXPECT_STREQ(labels.GetLabel("ab"), "ab");
}

TEST(ValueLabels, ACursorIsCopiedAndSurvivesChanges) {
  DORV_ValueLabelMap labels(0);
  double value = 0;
  const char* label = nullptr;
  EXPECT_DEATH(labels.GetNextPair(value, label), "Reset\\(\\) missing");
  for (const double added : {1, 2, 3}) labels.AddPair(added, "label");
  labels.Reset();
  labels.GetNextPair(value, label);
  {
    const DORV_ValueLabelMap copy = labels;
    // The label passed in is a pointer that the map itself gave out, and the map is changed while
    // a copy exists. Both cursors stood at 1, and each must go on to 2 by itself.
    labels.AddPair(4.0, label);
    EXPECT_TRUE(copy.GetNextPair(value, label) && value == 2);
  }
  EXPECT_TRUE(labels.GetNextPair(value, label) && value == 2);

  // With parentheses in place of the braces, this would declare a function. A map without contents
  // gives false here rather than dying for want of a Reset(). It differs from an empty map, while
  // empty maps of different types are equal.
  DORV_ValueLabelMap none{DORV_VLImplPointer()};
  EXPECT_FALSE(none.GetNextPair(value, label) || none.GetLabel(1.0));
  EXPECT_TRUE(none != DORV_ValueLabelMap(0) && DORV_ValueLabelMap(8) == DORV_ValueLabelMap(0));
}

TEST(ValueLabels, TheRegistryKeepsWhatOthersHold) {
  using Registry = DORV_VLMapRegistry;
  DORV_VariableImpl::SetOriginator(3);
  const DORV_ValueLabelMap held(0);
  // Only the registry holds this map once the statement ends. It is added before `held`, so `kept`
  // has the next serial.
  const DORV_VLMapID dropped = Registry::Add(DORV_ValueLabelMap(0));
  const DORV_VLMapID kept = Registry::Add(held);
  EXPECT_EQ(DORV_Variable(0).GetID().Originator(), 3U);
  // The originator applies to all identities made afterwards, so it is set back for the other
  // tests.
  DORV_VariableImpl::SetOriginator(0);
  EXPECT_EQ(kept, DORV_VLMapID(dropped.Serial() + 1, 3));
  EXPECT_TRUE(Registry::Add({}).IsEmpty());
  EXPECT_TRUE(Registry::GetMap(dropped).IsValid());

  // Maps that only the registry holds go now, and not before: `dropped` could still be looked up
  // above.
  Registry::CollectGarbage();
  EXPECT_FALSE(Registry::GetMap(dropped).IsValid());
  EXPECT_EQ(Registry::GetID(held), kept);
  // `held` moves to the identity that has become free, and its former one leads nowhere.
  Registry::SetID(held, dropped);
  EXPECT_FALSE(Registry::GetMap(kept).IsValid());
  EXPECT_TRUE(Registry::GetMap(dropped).IsValid());
}

TEST(Dates, GoBothWaysAndRefuseWhatIsOutOfRange) {
  using Time = std::array<long, 5>;
  // Day, month, year, hour and minute, with the seconds since the start of 14 October 1582.
  const std::pair<Time, double> dates[] = {{{14, 10, 1582, 0, 0}, 0},
                                           {{1, 1, 1970, 0, 0}, 12'219'379'200},
                                           {{29, 2, 2000, 12, 30}, 13'171'206'600},
                                           {{31, 12, 9999, 23, 59}, 265'621'679'940}};
  double value = 0, seconds = 0;
  Time t;
  for (const auto& [time, start] : dates) {
    EXPECT_TRUE(iDMY2Dorv(time[0], time[1], time[2], time[3], time[4], 59.5, &value));
    EXPECT_EQ(value, start + 59.5);
    EXPECT_TRUE(iDorv2DMY(value, &t[0], &t[1], &t[2], &t[3], &t[4], &seconds));
    EXPECT_EQ(std::pair(t, seconds), std::pair(time, 59.5));
  }
  // A day past the month's end runs on into the next: 31 February 2001 is 31 - 28 = 3 March. Null
  // can be given for parts that aren't wanted.
  iDMY2Dorv(31, 2, 2001, 0, 0, 0, &value);
  iDorv2DMY(value, &t[0], &t[1], nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(std::pair(t[0], t[1]), std::pair(3L, 3L));
  // 743 hours are 30 days and 23 hours, so the way back gives only the time of day, 23:59:59. The
  // value is one second less than 31 days, 744 * 3600 - 1.
  EXPECT_TRUE(iHMS2Dorv(743, 59, 59, &value) && iDorv2HMS(value, &t[0], &t[1], &seconds));
  EXPECT_EQ(std::tuple(value, t[0], t[1], seconds), std::tuple(2'678'399, 23, 59, 59));

  EXPECT_FALSE(iDMY2Dorv(13, 10, 1582, 0, 0, 0, &value) || iDMY2Dorv(1, 1, 10000, 0, 0, 0, &value));
  EXPECT_FALSE(iHMS2Dorv(744, 0, 0, &value) || iHMS2Dorv(0, 0, 60, &value));
  // The second value is the first second of the year 10000. NAN is a float, and the list needs a
  // single type, hence the conversion.
  for (const double outside : {-1.0, 265'621'680'000.0, double{NAN}})
    EXPECT_FALSE(iDorv2DMY(outside, &t[0], nullptr, nullptr, nullptr, nullptr, nullptr) ||
                 iDorv2HMS(outside, &t[0], nullptr, nullptr));
}

}  // namespace
}  // namespace casebook::testing
