// The ways of looking at cases: single values, projections, other encodings, cell positions.
#include <gmock/gmock.h>

#include <cmath>

#include "backend/casebook/cases/testing/stores.h"
#include "casebook/case_cache.h"
#include "casebook/case_values.h"
#include "casebook/encoding_views.h"
#include "casebook/fortran_dictionary.h"
#include "casebook/projection.h"
#include "casebook/variable_sets.h"
#include "errtexts/error_monitor.h"

namespace casebook::testing {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::HasSubstr;
using ::testing::Throws;

// Tests the views through which cases are read and written. A test fills a small store, lays one
// or more views over it and reads rows back with currentRow or rowsOf; where padding or the bounds
// of cells matter, bytesAt compares raw bytes instead. Where the encoding of texts counts, an
// ActiveEncoding is made before the store is filled, and replaced before texts of the other
// encoding are compared. Warnings keeps the messages of a view in order, so a test can also check
// that there were none.
struct Warnings : ErrorMonitor {
  void Report(ErrorText error) override { texts.push_back(error._text); }
  std::vector<std::string> texts;
};

TEST(Case, StoresTextsCutAtWholeCharactersAndCopiesItsOwnArea) {
  const ActiveEncoding utf8;
  const Dictionary source({{"n", 0}, {"s", 10}});
  DORV_Case row(source);
  const DORV_Case fresh = row;
  // Width 10 takes two cells, 16 bytes. The digits fill nine bytes and ä needs two, which would
  // make 11, so the text ends before ä and blanks fill the rest.
  row.SetColumnValue(1, "123456789äxx");
  EXPECT_EQ(bytesAt(row.GetStringValue(1), 16), "123456789       ");
  EXPECT_EQ(bytesAt(fresh.GetStringValue(1), 16), std::string(16, ' '));
  EXPECT_EQ(fresh.GetNumericValue(0), source.SystemMissing());
  DORV_DataCell(source, 1, row.GetObsPointer(0)) = "abcdefghijkl";
  EXPECT_EQ(bytesAt(row.GetStringValue(1), 16), "abcdefghij      ");
  row.SetColumnValue(0, -0.0);
  EXPECT_FALSE(std::signbit(row.GetNumericValue(0)));
  EXPECT_DEATH(row.SetColumnValue(0, "text"), "tgtlen > 0");
}

TEST(Case, ValuesFollowTheirIterator) {
  Store store({{"n", 0}, {"s", 3}}, {{"9", "no"}, {"1", ""}});
  store.GetVariable(1).SetMissingValues("no");
  const Cases cases(store.MakeIterator(nullptr));
  CaseValue number(*cases, 0), text(1);
  text.SetIterator(*cases);
  // Before the first NextCase a number reads as system-missing. IsMissing(false) leaves out the
  // user's missing values, so it holds here, but not for the text "no" below.
  EXPECT_TRUE(number.IsNull() && number.IsMissing(false));
  cases->NextCase();
  EXPECT_TRUE(text.IsMissing() && !text.IsMissing(false) && !text.IsNull());
  cases->NextCase();
  EXPECT_TRUE(text.IsNull() && !number.IsMissing());
  number.SetValue(-0.0);
  EXPECT_FALSE(std::signbit(cases->GetNumericValue(0)));
  text.SetValue(CellArray(1, "12345678", 8)[0]);
  EXPECT_EQ(bytesAt(&text.Value(), 8), "123     ");
  text.SetValue("a");
  EXPECT_EQ(bytesAt(&text.Value(), 8), "a       ");
}

TEST(Case, ALongTextIsCopiedWithAllItsCellsAndNoMore) {
  Store store({{"from", 12}, {"to", 12}, {"n", 0}}, {{"hello, world", "x", "1"}});
  const Cases cases(store.MakeIterator(nullptr));
  cases->NextCase();
  DORV_DataCell from(store, 0, *cases), to(store, 1, *cases), number(store, 2, *cases);
  number = 2.0;
  ObsValue kept(12);
  kept = cases->GetObsPointer(0);
  from = "hello, moon";
  EXPECT_FALSE(kept == cases->GetObsPointer(0));
  // Just the first cell is handed over, yet 12 characters span two, so the assignment reads on for
  // the width of the variable. One cell more would overwrite n, whose 2 is checked at the end.
  to = *kept.Obs();
  EXPECT_TRUE(kept == cases->GetObsPointer(1));
  EXPECT_EQ(currentRow(*cases), (Row{"hello, moon", "hello, world", "2"}));
}

TEST(Case, AValueOfItsOwnKeepsItsWidth) {
  const ActiveEncoding utf8;
  ObsValue narrow(4), wide(12), other(12);
  narrow = "abcdef";
  wide = narrow;
  EXPECT_EQ(bytesAt(wide.Obs(), 16), "abcd            ");
  EXPECT_TRUE(wide == ObsValue(12, narrow.Obs(), 4) && wide != narrow);
  other = std::string("Bä");
  // By bytes, a (0x61) comes after B (0x42), which FastCompare reports; the operator puts a before
  // B, as an alphabet does.
  EXPECT_TRUE(wide < other && wide.FastCompare(other) > 0);
  std::swap(wide, other);
  EXPECT_EQ(wide.String() + other.String(), "Bä         abcd        ");
  narrow = wide;
  // Made for width 4, the value has one cell, so a width of 100 gives it no more than eight bytes:
  // three for Bä and five blanks.
  narrow.SetType(100);
  EXPECT_EQ(narrow.String(), "Bä     ");
  EXPECT_EQ(ObsValue(1.0).Compare(ObsValue(2.0)), -1);
  EXPECT_DEATH(wide = ObsValue(1.0), "rhs._type==0");
}

TEST(Iterator, TellsObserversAndPassesItsMonitorDown) {
  struct Counter : DORV_DataSource::Observer {
    void IteratorMade(DORV_InputCaseIterator*) override { ++made; }
    int made = 0;
  } counter;
  const Store store({{"a", 0}});
  const unsigned first[] = {0};
  const DORV_CProjection middle(store, first, 1), outer(middle, first, 1);
  store.Register(&counter);
  // Registered twice, the observer is told twice of the one iterator that the view makes on the
  // store. A single UnRegister ends both, or rowsOf would raise the count further.
  store.Register(&counter);
  const UTF8DataSource view(outer, "windows-1252", nullptr);
  const Cases cases(view.MakeIterator(nullptr));
  store.UnRegister(&counter);
  rowsOf(store);
  EXPECT_EQ(counter.made, 2);
  Warnings monitor;
  cases->SetErrorMonitor(&monitor);
  EXPECT_EQ(cases->GetParent()->GetParent()->GetParent()->GetErrorMonitor(), &monitor);
}

TEST(CaseCache, IgnoresSettingsOutOfRange) {
  EXPECT_EQ(std::pair(GETHCACHEBUFFERSIZE(), GETHCACHECOMPRESSIONMETHOD()),
            std::pair(8388608L, 2L));
  for (const std::int64_t value : {3, 16, 0, -5}) {
    SETHCACHEBUFFERSIZE(&value);
    SETHCACHECOMPRESSIONMETHOD(&value);
    SETHCACHE(&value);
  }
  // As a buffer size, 16 becomes 16 * 1024 = 16384, and the later 0 and -5 are ignored. As a
  // compression method, 3 stays, since 16, 0 and -5 are refused. The third setting takes the last
  // value, -5.
  EXPECT_EQ(std::tuple(GETHCACHEBUFFERSIZE(), GETHCACHECOMPRESSIONMETHOD(), GETHCACHE()),
            std::tuple(16384, 3, -5));
}

TEST(Projection, MovesCellsBothWays) {
  auto project = [](const ObsProjector& projector) {
    std::array<OBS, 5> from = {cell(1), cell(2), cell(3), cell(4), cell(5)}, to{}, back{};
    projector.Copy(from.data(), to.data());
    projector.InverseCopy(to.data(), back.data());
    std::string digits;
    for (const auto& cells : {to, back})
      for (const OBS& value : cells) digits += std::to_string(int(value.NUMBER));
    return digits;
  };
  ObsProjector projector;
  projector.FromTargetIndexes(5, std::array{1, 2, -1, -1, 0}.data());
  const ObsProjector copy = projector;
  EXPECT_EQ(projector.FromSourceIndexes(4, std::array{2, 0, -1, 0}.data()), 4U);
  // Entry i says where source cell i goes: the 1 to place 1, the 2 to place 2 and the 5 to place
  // 0, which gives 51200. The way back gives 12005, since the 3 and the 4 went nowhere.
  EXPECT_EQ(project(copy), "5120012005");
  // Here entry i names the source of target cell i. Source 0 is listed for places 1 and 3, and the
  // later one wins: 30010, and 10300 on the way back.
  EXPECT_EQ(project(projector), "3001010300");
}

TEST(Projection, ShowsTheListedVariablesEvenTwice) {
  Store store({{"a", 0}, {"b", 12}, {"c", 0}}, {{"1", "hello, world", "3"}, {"4", "x", "6"}});
  store.SetWeightVar(2);
  const unsigned listed[] = {1, 2, 1, 0};
  const DORV_CProjection view = *std::make_unique<DORV_CProjection>(store, listed, 4);
  EXPECT_THAT(namesOf(view), ElementsAre("b", "c", "b", "a"));
  EXPECT_EQ(view.GetWeightVarIndex(), 1);
  EXPECT_EQ(view.RowCount(), 2);
  EXPECT_EQ(rowsOf(view), (Rows{{"hello, world", "3", "hello, world", "1"}, {"x", "6", "x", "4"}}));

  // The numbers are cell positions: b starts at cell 1 and fills 2 as well, a goes to 3, and c is
  // left out. Nothing fills cell 0, which appears as a system-missing number.
  const DORV_CProjection moved(store, std::array{3, 1, -1}.data());
  const Cases cases(moved.MakeIterator(nullptr));
  EXPECT_TRUE(cases->IsSeekOK() && cases->Seek(0) && cases->NextCase());
  EXPECT_EQ(currentRow(*cases), (Row{".", "hello, world", "1"}));

  PassThroughIter straight(moved, nullptr), orphan(store, nullptr);
  EXPECT_TRUE(straight.Seek(1) && straight.NextCase());
  EXPECT_EQ(currentRow(straight), (Row{"4", "x", "6"}));
  EXPECT_FALSE(orphan.NextCase() || orphan.Seek(0) || orphan.Tell());
}

TEST(EncodingViews, ConvertTheWholeDictionaryAndItsCasesAndBack) {
  std::optional<ActiveEncoding> encoding("1252");
  Store store({{"n", 0},
               {"m", 0},
               {"gr\xF6\xDF"
                "e",
                10},
               {"k", 0}},
              {{"1", "2", std::string(10, '\x80'), "3"}, {"4", "5", "plain", "6"}});
  DatasourceAttributes attributes;
  attributes.Define("\xE4", {"\xF6"});
  DORV_ValueLabelMap labels(10);
  labels.AddPair("\xE4", "\xC4");
  DORV_Variable& text = store.GetVariable(2);
  text.SetLabel("\xDC");
  text.SetMissingValues("\xE4", "");
  text.SetValueLabels(labels);
  text.SetAttributes(attributes);
  store.SetAttributes(attributes);
  store.SetLabel("\xA7");
  store.SetExtension(0, 1, 1, "\xE4");
  SaveVariableSets({VariableSet("$\xE4=D1 \xF6 1 \xFC gr\xF6\xDF"
                                "e")},
                   store, kMultipleResponseSets);

  Warnings warnings;
  encoding.emplace();
  const UTF8DataSource view(store, "windows-1252", &warnings);
  const DORV_Variable& shown = view.GetVariable(view.FindVarIndex("GRÖßE"));
  // A single byte of the code page can become three in UTF-8, as the euro sign does, so width 10
  // grows to 3 * 10 = 30.
  EXPECT_EQ(shown.GetType(), 30);
  EXPECT_EQ(shown.GetLabel() + shown.GetAttributes().MakeString() + view.GetLabel(), "Üä('ö'\n)§");
  EXPECT_TRUE(shown.IsMissing("ä") && shown.IsMissing(""));
  EXPECT_STREQ(DORV_ValueLabelMap(shown.GetValueLabels()).GetLabel("ä"), "Ä");
  // D1 and the 1 before ü count the bytes of the texts that follow. In UTF-8, ö and ü take two
  // bytes, so both counts must become 2.
  EXPECT_EQ(VariableSets(view, kMultipleResponseSets)[0].ToExtension(), "$ä=D2 ö 2 ü größe\n");
  EXPECT_EQ(DORV_DataSource::Extension(view, 0).Elements(), "ä" + std::string(78, ' '));
  EXPECT_EQ(rowsOf(view), (Rows{{"1", "2", "€€€€€€€€€€", "3"}, {"4", "5", "plain", "6"}}));

  encoding.emplace("1252");
  const CodePageDataSource back(view, "windows-1252", &warnings);
  EXPECT_EQ(namesOf(back), namesOf(store));
  EXPECT_TRUE(back.GetAttributes() == attributes && back.GetMRSets() == store.GetMRSets());
  EXPECT_EQ(rowsOf(back), rowsOf(store));
  EXPECT_EQ(back.RowCount(), 2);
  EXPECT_THAT(warnings.texts, ElementsAre());
}

TEST(EncodingViews, ConvertASharedTableOnceForEachWidth) {
  const ActiveEncoding utf8;
  Dictionary source({{"a", 4}, {"b", 4}, {"c", 40}});
  DORV_ValueLabelMap labels(4);
  labels.AddPair("abcd", "label");
  for (const int index : {0, 1, 2}) source.GetVariable(index).SetValueLabels(labels);
  const UTF8DataSource view(source, "1252", nullptr);
  // Variables a and b have the same width and share one converted table. Variable c is 40 wide, so
  // it needs a table of its own, with type 3 * 40 = 120.
  EXPECT_EQ(view.GetVariable(0).GetValueLabels().get(), view.GetVariable(1).GetValueLabels().get());
  const DORV_ValueLabelMap wide(view.GetVariable(2).GetValueLabels());
  EXPECT_EQ(wide.Type(), 120);
  EXPECT_STREQ(wide.GetLabel("abcd"), "label");
}

TEST(EncodingViews, WarnOnceOfLossesAndOfNewNames) {
  const ActiveEncoding utf8;
  Warnings warnings;
  auto message = [](int number) {
    return DorvServerErrorText("casebook.err", number).Format({"1252"});
  };
  Dictionary source({{"a", 8}, {"A", 0}, {"v1", 0}, {"", 0}, {"_x", 0}, {"1st", 0}});
  source.GetVariable(0).SetMissingValues("a", "\x80\x80\x80", "b");
  const UTF8DataSource view(source, "1252", &warnings);
  // Names are compared without regard to case, so A clashes with a; the empty name and _x are
  // replaced too. The new names skip v1, which a later variable already has.
  EXPECT_THAT(namesOf(view), ElementsAre("a", "v2", "v1", "v3", "v4", "1st"));
  OBS values[3];
  // Read as 1252, the three bytes become three euro signs of three bytes each. Nine bytes don't
  // fit into a cell of eight, so this missing value is dropped with a warning and b moves up.
  EXPECT_EQ(view.GetVariable(0).GetMissingValues(values[0], values[1], values[2]), 2);
  EXPECT_EQ(bytesAt(values, 16), "a       b       ");
  EXPECT_THAT(warnings.texts,
              ElementsAre(HasSubstr("renamed"), AllOf(message(1701), HasSubstr("1252"))));

  warnings.texts.clear();
  Store japanese({{"a", 6}}, {{"年齢"}});
  japanese.SetLabel("年齢");
  japanese.GetVariable(0).SetLabel("年齢");
  for (const bool saving : {false, true})
    EXPECT_EQ(rowsOf(CodePageDataSource(japanese, "1252", &warnings, saving)), Rows{{"??"}});
  EXPECT_THAT(warnings.texts, ElementsAre(message(1711), message(1712)));

  warnings.texts.clear();
  Dictionary names({{"größe", 0}, {"grün", 0}, {"年齢", 0}});
  DataEditorFormattingInfo formatting;
  formatting.SetInfo("é");
  names.SetDEFormattingInfo(formatting);
  const CodePageDataSource western(names, "1252", &warnings);
  EXPECT_THAT(namesOf(western), ElementsAre("gr\xF6\xDF\x65", "gr\xFCn", "v1"));
  EXPECT_THAT(warnings.texts, ElementsAre(HasSubstr("renamed"), message(1711)));
  EXPECT_EQ(western.GetDEFormattingInfo().GetInfo(), "\xE9");
  EXPECT_THAT([&] { UTF8DataSource(source, "no-such-page", nullptr); },
              Throws<ErrorText>(AllOf(Field(&ErrorText::_number, 1204),
                                      Field(&ErrorText::_text, HasSubstr("no-such-page")))));
}

TEST(EncodingViews, CopyAsciiOnlyWhereItIsAscii) {
  const ActiveEncoding latin("1252");  // Takes any bytes as a text.
  const std::string full(20000, '\x80');
  // In ibm-37 the byte 0x4B, an ASCII K, is a full stop, so a plain copy would show K. In 932 and
  // ISO-2022-JP, ASCII bytes can be parts of a character. In the last row two cells are ASCII and
  // the third isn't.
  const std::tuple<const char*, int, std::string, std::string> values[] = {
      {"ibm-37", 3, "\xC1\x4B\x40", "A."},
      {"ibm-37", 1, "K", "."},
      {"932", 4, "\x94N\x97\xEE", "年齢"},
      {"ISO-2022-JP", 8, "\x1B$BG/\x1B(B", "年"},
      {"1252", 17, "0123456789abcdef\xE4", "0123456789abcdefä"}};
  for (const auto& [codePage, width, stored, shown] : values)
    EXPECT_EQ(rowsOf(UTF8DataSource(Store({{"s", width}}, {{stored}}), codePage, nullptr)),
              Rows{{shown}});
  const Store widest({{"s", 20000}}, {{full}});
  // Three times 20000 would be 60000 bytes, but the view stops at 32766, which are 10922 whole
  // euro signs.
  EXPECT_EQ(rowsOf(UTF8DataSource(widest, "1252", nullptr))[0][0].size(), 32766U);
}

TEST(FortranDictionary, NumbersCellsAndReadsWhatItWrote) {
  Store store({{"a", 0}, {"s", 20}});
  DORV_FortranDictionary view(store);
  view.MakeVariable(0);
  view.MakeVariable(9);
  std::vector<int> entries;
  for (int position = 0; position <= 8; ++position) entries.push_back(view.GetIndex(position));
  // Positions count cells from 1: a is 1, s with its 20 bytes covers 2 to 4, the new number is 5,
  // and the new string of width 9 covers 6 and 7. Continued cells and positions outside give -1.
  EXPECT_THAT(entries, ElementsAre(-1, 0, 1, -1, -1, 2, 3, -1, -1));
  EXPECT_EQ(std::as_const(view).GetVariable(3).GetType(), -1);
  EXPECT_DEATH(view.Truncate(2), "0 <= mark");
  view.Truncate(1);
  EXPECT_THAT(namesOf(store), ElementsAre("a"));

  OBS value = cell(7);
  int end = 0;
  view.WriteCase(&value);
  EXPECT_DEATH(view.ReadCase(&value, end), "fIOStatus != kWrite");
  view.Quiesce();
  view.SetGuard(new SvrDMInputDataSource);
  for (DORV_FortranDictionary* reader : {&view, &view}) reader->ReadCase(&value, end);
  EXPECT_EQ(end, 1);
  // The copy takes over neither the reading position nor the guard. It starts again at the first
  // case, so 7 replaces the 0 set below and end returns to 0.
  DORV_FortranDictionary copy = view;
  value = cell(0);
  copy.ReadCase(&value, end);
  EXPECT_EQ(std::tuple(value.NUMBER, end, copy.GetGuard()), std::tuple(7, 0, nullptr));

  // An assignment ends the pass, and a position beyond the case gets nothing.
  view = copy;
  EXPECT_EQ(view.AddIndex(0), 2);
  EXPECT_EQ(&view.GetVariable(2), &store.GetVariable(0));
  OBS two[] = {cell(0), cell(-1)};
  view.ReadCase(two, end);
  EXPECT_EQ(std::tuple(two[0].NUMBER, two[1].NUMBER, view.GetGuard()), std::tuple(7, -1, nullptr));
}

}  // namespace
}  // namespace casebook::testing
