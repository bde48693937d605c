// What a dictionary carries beside its variables, and reads from texts and streams that come from
// outside: attributes, sets, documents and trends. Also the small support classes.
#include <gmock/gmock.h>

#include "backend/casebook/dictionary/testing/dictionaries.h"
#include "casebook/base_string.h"
#include "casebook/documents.h"
#include "casebook/variable_sets.h"
#include "hostlayer/serialization.h"

namespace casebook::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;
using namespace std::string_literals;

// Checks the attachments in a few recurring ways: an exact text or record is written and read
// back, the dictionary is changed to see whether names and indexes follow, and damagedCopies()
// supplies broken input that may be refused but must not stop the work. Attribute and set texts
// are parsed from a vector of their exact length, with no zero behind them, so that a parser can't
// lean on a terminator. Steps within a test build on each other, so their order matters.
TEST(Attributes, AreFoundInAnyLetterCaseAndCountTheirChanges) {
  const ActiveEncoding utf8;
  DatasourceAttributes set;
  for (int k = 0; k < 40; ++k) set.Define("größe" + std::to_string(k), {"old"});
  const DatasourceAttributes copy = set;
  set.Define("GRÖßE30", {"new"});
  EXPECT_TRUE(set.Delete("Größe5") && !set.Delete("Größe5"));
  // Deleting place 5 moves the later names down by one, so 30 is now at 29 and 39 at 38. The
  // redefinition kept its place and took the new spelling.
  EXPECT_EQ(set.Name(29), "GRÖßE30");
  EXPECT_EQ(set.Index("größe39"), 38);
  EXPECT_THAT(copy.Values("GRÖßE30"), ElementsAre("old"));
  EXPECT_EQ(std::pair(set.Version(), copy.Version()), std::pair(42UL, 41UL));

  // The first merge puts back the deleted größe5 and so reports a change; the second finds nothing
  // to add. Without the overwrite flag, existing values stay.
  EXPECT_TRUE(set.Merge(copy, false) && !set.Merge(copy, false));
  EXPECT_THAT(set.Values(29), ElementsAre("new"));
  EXPECT_TRUE(set.Merge(copy, true));
  EXPECT_THAT(set.Values(29), ElementsAre("old"));
  {
    const ActiveEncoding later("1252");
    EXPECT_EQ(set.Index("größe39"), 38);
  }
  while (set.Size() > 0) set.Delete(0);
  EXPECT_TRUE(set == DatasourceAttributes());
  set.Change();
  EXPECT_FALSE(set == DatasourceAttributes());
}

TEST(Attributes, HaveATextForm) {
  DatasourceAttributes set;
  set.Define("Colour", {"red", "dark\n 'blue'", ""});
  set.Define("Empty", {});
  set.Define("$@Role", {"0"});
  // A value ends at a quote followed by a newline, so inner quotes need no escape, but a newline
  // inside a value is dropped. An attribute with no values, such as Empty, is left out.
  const std::string text = "Colour('red'\n'dark 'blue''\n''\n)$@Role('0'\n)";
  EXPECT_EQ(set.MakeString(), text);
  DatasourceAttributes odd;
  for (const char* name : {"", "a(b", "/a", "ok"}) odd.Define(name, {std::string("x\0y", 3)});
  EXPECT_EQ(odd.MakeString(), "ok('xy'\n)");

  // What the set holds afterwards, or nothing if the text is malformed.
  const std::tuple<std::string, const char*, std::size_t> parses[] = {
      {text, text.c_str(), text.size()},
      {"", "", 0},
      {"a('1'\n)/b('2'\n)", "a('1'\n)", 7},
      {"BY('1'\n)#x('1'\n)c()a('1'\n)A('2'\n)", "A('2'\n)", 33},
      {"a('1'\n)('2'\n)", nullptr, 7},
      {"a(", nullptr, 0},
      {"a(1\n'2'\n)", nullptr, 4},
      {"a('\n)", nullptr, 4},
      {"a('1'\n", nullptr, 6},
      {"a('\0'\n)"s, nullptr, 7}};
  for (const auto& [input, held, stop] : parses) {
    DatasourceAttributes target = set;
    // The 99 shows that Parse() sets the stop even when it fails. On success the old contents are
    // replaced: in the fourth text BY, #x and c() are dropped and A replaces a, which leaves one
    // attribute after all 33 characters. On failure the target keeps what it had.
    std::size_t end = 99;
    EXPECT_EQ(DatasourceAttributes::Parse(input, target, &end), held != nullptr) << input;
    EXPECT_EQ(target.MakeString(), held ? held : text);
    EXPECT_EQ(end, stop) << input;
  }
  for (const std::string& damaged : damagedCopies(text)) {
    const std::vector<char> exact(damaged.begin(), damaged.end());
    DatasourceAttributes read, again;
    if (!DatasourceAttributes::Parse(exact.data(), exact.size(), read)) continue;
    EXPECT_TRUE(DatasourceAttributes::Parse(read.MakeString(), again) && again == read);
  }

  // The numbers are the results for a file and for a variable. Reserved names differ: $@role gives
  // 3 and 2, $VariableView2 gives 2 and 3.
  const std::tuple<const char*, int, int> names[] = {
      {"Colour", 1, 1}, {"$@role", 3, 2}, {"$VariableView2", 2, 3}, {"$Mine", 3, 3}, {"a.", 0, 0}};
  for (const auto& [name, ofFile, ofVariable] : names) {
    EXPECT_EQ(DatasourceAttributes::ValidateFileAttrName(name), ofFile) << name;
    EXPECT_EQ(DatasourceAttributes::ValidateVarAttrName(name), ofVariable) << name;
  }
}

// Labels and values carry their length, so they may contain spaces and equals signs: 7 covers
// "Col= ur", and in $own 3 covers "a b" and 0 stands for an empty label before the names.
constexpr std::string_view kSetLines =
    "fruit= apple pear\n$colour=C 7 Col= ur red blue\n$buy=D1 1 6 Bought milk eggs\n"
    "$own=E 11 3 a b 0  milk eggs\n$none=C 0  \n";

std::vector<VariableSet> parsed(std::string_view text, int kind = 19) {
  const std::vector<char> exact(text.begin(), text.end());
  std::vector<VariableSet> sets;
  ParseExtension(exact.data(), exact.size(), kind, sets);
  return sets;
}

std::string linesOf(const std::vector<VariableSet>& sets) {
  std::string text;
  for (const VariableSet& set : sets) text += set.ToExtension();
  return text;
}

TEST(Sets, AreWrittenAndParsedAsLines) {
  std::vector<VariableSet> sets = parsed(kSetLines);
  ASSERT_EQ(linesOf(sets), kSetLines);
  EXPECT_EQ(sets[1].GetLabel(), "Col= ur");
  EXPECT_EQ(sets[3].GetValue(), "a b");
  EXPECT_TRUE(sets[3].qIsEnhancedDichotomy() && sets[3].qLabelSetByVariable());
  EXPECT_THAT(sets[2].GetVariableNames(VariableSet::kUpperCase), ElementsAre("MILK", "EGGS"));
  std::string record;
  MakeExtension(sets, record, DORV_DataSource::kMultipleResponseExtension);
  EXPECT_EQ(record, linesOf({sets[1], sets[2], sets[4]}));

  sets[2].SetLabel("two\r\nlines");
  sets[2].SetValue("\n");
  // Each line break character turns into one space, so the label has 10 characters, the value is a
  // single space and the set stays on one line.
  EXPECT_EQ(linesOf(parsed(sets[2].ToExtension())), "$buy=D1   10 two  lines milk eggs\n");

  // A later set of the same name replaces the earlier one in its place, but A and a are two sets.
  // Members are compared without regard to case, so Y after y is dropped.
  EXPECT_EQ(linesOf(parsed("A= x\r\n\nb=  y  Y z\nA= w\na= v", 5)), "A= w\nb= y z\na= v\n");
  EXPECT_EQ(linesOf(parsed("old=C 0  x\n", 7)), "$old=C 0  x\n");
}

TEST(Sets, BadLinesAreReportedAndNeverStopTheWork) {
  CaptureStderr();
  EXPECT_EQ(parsed("$a=C 99 short x").at(0).GetLabel(), "short x");
  EXPECT_THAT(GetCapturedStderr(), HasSubstr("Check failed: length <= line.size()"));
  CaptureStderr();
  for (const std::string& damaged : damagedCopies(std::string(kSetLines))) {
    const std::string written = linesOf(parsed(damaged, 7));
    EXPECT_LE(std::ranges::count(written, '\n'), std::ranges::count(damaged, '\n') + 1);
  }
  GetCapturedStderr();
}

TEST(Sets, FollowTheirVariablesInADictionary) {
  Dictionary source({{"Milk", 0}, {"eggs", 0}, {"apple", 0}});
  const std::vector<VariableSet> sets = parsed(kSetLines);
  // $own takes its label from its variables. None has one yet, so the name of the first member is
  // used, as the set spells it.
  EXPECT_EQ(sets[3].GetLabel(source), "milk");
  source.GetVariable(1).SetLabel("Hens' eggs");
  EXPECT_EQ(sets[3].GetLabel(source), "Hens' eggs");

  SaveVariableSets(sets, source, kMultipleResponseSets);
  EXPECT_TRUE(VariableSets(source, kMultipleResponseSets) == std::vector({sets[2], sets[3]}));
  EXPECT_EQ(FindVarSet("$OWN", source.GetMRSets()), 1);
  SaveVariableSets(sets, source, kVariableSets);
  source.GetVariable(1).SetName("ova");
  source.DeleteVariables(0, 0);
  EXPECT_EQ(linesOf(VariableSets(source, kVariableSets)), "fruit= apple\n");
  EXPECT_EQ(VariableSets(source, kMultipleResponseSets)[0].ToExtension(),
            "$buy=D1 1 6 Bought ova\n");

  EXPECT_EQ(sets[1].Validate(), 0);
  EXPECT_EQ(sets[4].Validate(), 50003);
  EXPECT_EQ(VariableSet("plain", VariableSet::kCategorySet).Validate(), 50004);
  EXPECT_EQ(VariableSet(std::string(65, '-'), VariableSet::kVariableSet).Validate(), 50000);
}

// The line must not be longer than 80, or the unsigned difference would wrap round.
std::string padded(std::string line) { return line.append(80 - line.size(), ' '); }

TEST(Documents, ComeBackWithTheirDates) {
  DSDocument first;
  first.AddLine("Wave one");
  DSDocument second = first;
  second.AddLine("and two");
  first.Year(1950);
  first.Month(3);
  first.Day(5);
  second.Year(63);
  AddDateLine(first);
  AddDateLine(second);
  std::vector documents = {second, first, second};
  DeDup(documents);
  Dictionary source;
  SaveDocuments(documents, source);
  EXPECT_EQ(DORV_DataSource::Extension(source, 0).Elements(),
            padded("Wave one") + padded("   (Entered 05-Mar-1950)") + padded("") +
                padded("Wave one") + padded("and two") + padded("   (Entered 01-Jan-2063)"));
  // These 160 bytes are two lines with no date line after them. They make no third document, yet
  // SaveDocuments() keeps their text behind the new documents.
  source.ExtendExtension(0, 160, (padded("") + padded("no date")).data());
  documents = GetDocuments(source);
  ASSERT_EQ(documents.size(), 2U);
  EXPECT_EQ(std::tuple(documents[0].Year(), documents[0].Size()), std::tuple(1950, 2));
  EXPECT_EQ(documents[1][1], padded("and two"));
  SaveDocuments({first}, source);
  EXPECT_EQ(
      DORV_DataSource::Extension(source, 0).Elements(),
      padded("Wave one") + padded("   (Entered 05-Mar-1950)") + padded("") + padded("no date"));

  // A date that can't be read gives year 0, January 1. The two digits 99 are read as 1999, while
  // the setter above made 2063 of 63.
  const std::pair<std::string, std::array<int, 3>> dates[] = {
      {"07 DEC 99)", {1999, 12, 7}}, {"07-dec-1963", {1963, 12, 7}}, {"01-Jan-0000)", {0, 1, 1}},
      {"32-Dec-2001)", {0, 1, 1}},   {"07-Dez-2001)", {0, 1, 1}},    {")", {0, 1, 1}}};
  for (const auto& [text, date] : dates) {
    source.SetExtension(0, 80, 1, padded("   (Entered " + text).data());
    const DSDocument read = GetDocuments(source).at(0);
    EXPECT_EQ((std::array{read.Year(), read.Month(), read.Day()}), date) << text;
  }
  for (const std::string& damaged : damagedCopies(padded("   (Entered 05-Mar-1950)"))) {
    source.SetExtension(0, 1, std::ssize(damaged), damaged.data());
    for (DSDocument& read : GetDocuments(source)) AddDateLine(read);
  }
}

struct Trends : ::testing::Test {
  Trends() {
    trends.SetNDateVars(2);
    trends.SetDateVar(0, 1, DORV_TrendsInfo::e_YEAR, 1990);
    trends.SetDateVar(1, 2, DORV_TrendsInfo::e_MONTH, 12);
    // Entry 2 lies just past the count of 2, as the DATKEY entry isn't counted.
    trends.SetDateVar(2, 3, DORV_TrendsInfo::e_DATKEY, 1);
    trends.SetPeriod(true, 12);
    // The use starts at case 5 and ends at a date, so the 9 here and the 1991 below have no
    // effect.
    trends.SetUse(true, false, 5, true, true, 9);
    trends.SetUseVar(0, cell(1991), cell(1999));
  }

  // This has to be declared before trends, since the reference is taken from it.
  Dictionary source{{{"x", 0}, {"year_", 0}, {"MONTH_", 0}, {"DATE_", 8}}};
  DORV_TrendsInfo& trends = source.GetTrendsInfo();
  int index = 0, type = 0, value = 0;
};

TEST_F(Trends, FollowTheirVariablesUntilOneIsWrong) {
  Dictionary copy;
  copy.CopyDictionary(source);
  source.DeleteVariables(0, 0);
  EXPECT_TRUE(trends.Validate());
  trends.GetDateVar(1, index, type, value);
  EXPECT_EQ(std::tuple(index, type, value), std::tuple(1, 4, 12));
  EXPECT_TRUE(copy.GetTrendsInfo().Validate() && copy.GetTrendsInfo() != trends);

  source.DeleteVariables(2, 2);
  // The first call reports the missing DATE_ and repairs the trends, so the second finds nothing
  // wrong.
  EXPECT_FALSE(trends.Validate());
  EXPECT_TRUE(trends.Validate());
  OBS first, last;
  trends.GetUseVar(0, first, last);
  EXPECT_EQ(std::pair(first.NUMBER, last.NUMBER), std::pair(source.SystemMissing(), 1999.0));

  source.GetVariable(0).SetName("other");
  EXPECT_FALSE(trends.Validate());
  DORV_TrendsInfo left;
  left.SetPeriod(true, 12);
  left.SetUse(true, false, 5, false, false, 0);
  // With year_ renamed, the date variables are gone and so is the end of use that was a date; the
  // period and the start at case 5 stay.
  EXPECT_TRUE(trends == left);
}

TEST_F(Trends, KeepTheRangesOfUseAndOfPredictionApart) {
  // The start is by date, so its 10 comes back as 0. The end is by case number, so its 2005 comes
  // back as system-missing.
  trends.SetPred(true, true, 10, true, false, 20);
  trends.SetPredVar(0, cell(2000), cell(2005));
  const auto rangeOf = [&](auto getEnds, auto getValues) {
    bool on[2], byDate[2];
    long number[2];
    OBS first, last;
    (trends.*getEnds)(on[0], byDate[0], number[0], on[1], byDate[1], number[1]);
    (trends.*getValues)(0, first, last);
    return std::tuple(on[0], byDate[0], number[0], on[1], byDate[1], number[1], first.NUMBER,
                      last.NUMBER);
  };
  // An end has a case number or a date, never both.
  const double none = source.SystemMissing();
  EXPECT_EQ(rangeOf(&DORV_TrendsInfo::GetUse, &DORV_TrendsInfo::GetUseVar),
            std::tuple(true, false, 5, true, true, 0, none, 1999));
  EXPECT_EQ(rangeOf(&DORV_TrendsInfo::GetPred, &DORV_TrendsInfo::GetPredVar),
            std::tuple(true, true, 0, true, false, 20, 2000, none));
}

TEST_F(Trends, RefuseNumbersThatReachBeyondTheirTables) {
  EXPECT_FALSE(trends.UpdateVarIDs(std::make_unique<Dictionary>().get()));
  for (const int outside : {-1, 12}) {
    trends.SetNDateVars(1);
    trends.SetDateVar(0, 1, outside, 1);
    EXPECT_FALSE(trends.Validate());
  }
}

TEST_F(Trends, GoThroughAStreamOrStayAsTheyWere) {
  VStream out;
  trends.Serialize(out);
  const DORV_TrendsInfo saved = trends;
  auto load = [&](const std::string& bytes) {
    VStream in(bytes);
    trends.Serialize(in);
  };
  trends.Reset(false);
  load(out.Bytes());
  EXPECT_TRUE(trends.UpdateVarIDs(&source) && trends == saved);
  EXPECT_EQ(errorOf([&] { load("\x0B" + out.Bytes().substr(1)); }), 1204);

  const QuietErrors quiet;
  for (const std::string& damaged : damagedCopies(out.Bytes())) {
    // Each round starts from the saved state, since a load that throws must leave the object as it
    // was before.
    trends = saved;
    try {
      load(damaged);
    } catch (...) {
      EXPECT_TRUE(trends == saved);
    }
    trends.UpdateVarIDs(&source);
    trends.Validate();
  }
}

TEST(BaseCString, KeepsItsOddities) {
  BaseCString text = "a;b" + BaseCString(",c \t\n");
  text.TrimRight();
  EXPECT_TRUE(text == "a;b,c" && text.CompareNoCase("A;B,C") != 0);
  // Find() looks for any one of the characters given, so the semicolon at 1 is a match.
  // SpanExcluding() below keeps the character it stops at.
  EXPECT_EQ(std::tuple(text.Find(",;"), text.Find(""), text.ReverseFind('b')),
            std::tuple(1, -1, 2));
  EXPECT_STREQ(text.SpanExcluding(","), "a;b,");
  EXPECT_STREQ(text.Left(9) + text.Mid(2, 1) + text.Right(2), "a;b,cb,c");
  EXPECT_THROW(std::ignore = text.Right(6), std::out_of_range);
  text.GetBufferSetLength(3);
  // The cut to 3 removed ",c", and growing to 30 must not bring it back.
  text.GetBufferSetLength(30);
  text.MakeUpper();
  EXPECT_STREQ(text, "A;B");
  text = BaseCString('-', 2) + "x";
  (text += BaseCString("abc", 2)) += '!';
  EXPECT_STREQ(text, "--xab!");
}

TEST(ReadLine, TakesEveryLineEnd) {
  std::string input = "ab\r\nc\0d\r\rlonger\nef"s;
  std::FILE* file = fmemopen(input.data(), input.size(), "r");
  std::vector<std::string> lines;
  for (char buffer[5]; ReadLine(buffer, sizeof buffer, file);) lines.emplace_back(buffer);
  std::fclose(file);
  // The buffer holds 4 characters and a zero, so "longer" comes in two pieces. The zero byte
  // between c and d is dropped, a carriage return alone ends a line, and the last piece gets no
  // newline.
  EXPECT_THAT(lines, ElementsAre("ab\n", "cd\n", "\n", "long", "er\n", "ef"));
}

}  // namespace
}  // namespace casebook::testing
