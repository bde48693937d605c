// Writing a file and reading it back: its bytes, its dictionary, its cases in any order.
#include <random>

#include "backend/casebook/datafile/testing/fixture.h"
#include "casebook/encoding_views.h"
#include "hostlayer/hostlayer.h"
#include "platform/paths.h"

namespace samples {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using SystemFile = DataFileTest;

// Compares the file with a survey built afresh by describeSurvey, not with the object that wrote
// it. The file needs a sort index of at least two entries, since at(1) is read, and cases that
// follow fillSurveyCase from row 0 on.
void expectSurvey(const DORV_DataSource& file) {
  DataFreeDataSource survey;
  describeSurvey(survey);
  ASSERT_EQ(file.ColumnCount(), survey.ColumnCount());
  for (unsigned index = 0; index < file.ColumnCount(); ++index)
    EXPECT_TRUE(file.GetVariable(index) == survey.GetVariable(index)) << index;
  EXPECT_STREQ(file.GetLabel(), survey.GetLabel());
  EXPECT_EQ(file.GetWeightVarIndex(), survey.GetWeightVarIndex());
  EXPECT_TRUE(file.GetAttributes() == survey.GetAttributes());
  EXPECT_TRUE(file.GetDEFormattingInfo() == survey.GetDEFormattingInfo());
  DORV_TrendsInfo trends = file.GetTrendsInfo();
  EXPECT_TRUE(trends.UpdateVarIDs(&survey) && trends == survey.GetTrendsInfo());
  for (const VarSetsType kind : {kVariableSets, kMultipleResponseSets}) {
    // Two empty collections would also be equal, so the sets must be there before their equality
    // means anything.
    EXPECT_FALSE(VariableSets(file, kind).empty());
    EXPECT_TRUE(VariableSets(file, kind) == VariableSets(survey, kind));
  }
  for (const int type : {0, 9, 2'000'000'000})
    EXPECT_TRUE(DORV_DataSource::Extension(file, type) == DORV_DataSource::Extension(survey, type));
  EXPECT_EQ(file.GetSortIndexInfo()->GetIndexKeys(), survey.GetSortIndexInfo()->GetIndexKeys());
  EXPECT_EQ(file.GetSortIndexInfo()->GetIndex().at(1).GetRowIndex(), 5'000'000'000);
  EXPECT_EQ(file.GetSortIndexInfo()->GetDataSource(), &file);
  EXPECT_FALSE(file.IsDirty());

  DORV_Case expected(survey);
  const std::vector<std::string> cases = casesOf(file);
  EXPECT_EQ(std::ssize(cases), file.RowCount());
  for (int row = 0; row < std::ssize(cases); ++row) {
    fillSurveyCase(expected, row);
    // The whole buffer of the case is compared, since casesOf gives its raw bytes and the expected
    // ones are taken for the same length.
    ASSERT_EQ(cases[row], std::string(expected.GetStringValue(0), cases[row].size())) << row;
  }
}

TEST_F(SystemFile, EveryPropertySurvivesEveryFormEncodingAndByteOrder) {
  for (const char* encoding : {"UTF-8", "windows-932"}) {
    const InEncoding active(encoding);
    for (const Form form : kAllForms) {
      SCOPED_TRACE(testing::Message() << encoding << ", " << form);
      writeSurvey(path, form, 300);
      expectSurvey(*open(form));
      // With a password the bytes are not plain records whose numbers could be turned round.
      if (form.password) continue;
      platform::writeFile(path, reversed(platform::readFile(path)));
      expectSurvey(*open());
      EXPECT_TRUE(open()->bReversedByteOrder());
    }
  }
}

// Compares a file of two variables and two cases byte for byte with records spelled out by hand.
// Only the time of writing varies, so it is checked for its shape and put back into the
// expectation.
TEST_F(SystemFile, HasTheBytesThatTheFormatPrescribes) {
  SaveFile file(path.c_str(), nullptr, false);
  DORV_Variable& age = addVariable(file, "age_in_years");
  DORV_ValueLabelMap labels(0);
  labels.AddPair(99., "refused");
  age.SetValueLabels(labels);
  age.SetLabel("Age");
  const double refused = 99;
  age.SetMissingValues(&refused);
  addVariable(file, "town", 9).SetDisplayWidth(9);
  file.GetVariable(0).SetDisplayWidth(8);
  file.SetLabel("Two");
  file.SetWeightVar(0);
  file.SetCompression(true);
  DORV_Case row(file);
  // Added before any value is set, this case gives the codes FF FE FE below: system-missing for
  // the number and eight blanks for each of the two cells of the nine-byte string.
  file.AddCase(row);
  row.SetColumnValue(0, 34.);
  row.SetColumnValue(1, "Lyon");
  file.AddCase(row);
  file.Close();

  // Before the time stand 4 bytes of signature, 60 of product name, five 4-byte integers and an
  // 8-byte bias: 4 + 60 + 20 + 8 = 92. It has 17 characters because the two-digit year and the
  // hour run together.
  const std::string bytes = platform::readFile(path), time = bytes.substr(92, 17);
  EXPECT_THAT(time, testing::MatchesRegex("[0-9]{2} [A-Z][a-z]{2} [0-9]{4}:[0-9]{2}:[0-9]{2}"));
  // In the header, 3 counts the cells of a case, the next 1 is the compression, the other is
  // weight variable 0 counted from one, and 2 is the number of cases. In the last codes, 86 is
  // 134, which less the bias of 100 gives 34; FD announces the raw bytes of Lyon, FE blanks the
  // second cell and two zeros fill up the block of eight.
  EXPECT_EQ(bytes, "$FL2" + padded("@(#) QRM DORV TABULON 64-bit MS Windows 27.0.0.0", 60) +
                       numbers({2, 3, 1, 1, 2}) + numbers({100.}) + time + padded("Two", 64) +
                       "\0\0\0"s + numbers({2, 0, 1, 1, 0x050802, 0x050802}) + "AGE_IN_Y" +
                       counted("Age") + " " + numbers({99.}) + variable("TOWN", 9) +  //
                       numbers({3, 1}) + numbers({99.}) + "\7refused" + numbers({4, 1, 1}) +
                       extension(3, 4, numbers({27, 0, 0, 720, 1, 1, 2, 65001})) +
                       extension(4, 8, numbers({kSystemMissing, kHighest, kLowest})) +
                       extension(11, 4, numbers({0, 8, 1, 1, 9, 0})) +
                       extension(13, 1, "AGE_IN_Y=age_in_years\tTOWN=town") +
                       extension(16, 8, numbers<std::int64_t>({1, 2})) +
                       extension(18, 1, "age_in_years:$@Role('0'\n)/town:$@Role('0'\n)") +
                       extension(20, 1, "UTF-8") + kEnd + "\xFF\xFE\xFE\x86\xFD\xFE\0\0Lyon    "s);

  file.SetWeightVar(1);  // a string is none
  file.Close();
  EXPECT_EQ(open()->GetWeightVarIndex(), -1);
}

TEST_F(SystemFile, StringsOfAnyWidthKeepTheirCharactersAcrossSegments) {
  for (const auto& [encoding, letters] : {std::pair{"UTF-8", "é語😀"}, {"windows-932", "語a語"}}) {
    const InEncoding activeEncoding(encoding);
    const auto file = newFile(path, {1});
    for (int width = 1; width <= 1100; ++width)
      addVariable(*file, "s" + std::to_string(width), width);
    addVariable(*file, "widest", 32767);
    std::string text;
    while (text.size() < 32767) text += active(letters);
    DORV_Case row(*file);
    std::vector<std::string> written;
    // The letters are 2 + 3 + 4 = 9 bytes long in UTF-8 and 2 + 1 + 2 = 5 in windows-932. Each of
    // the nine rounds puts one more x in front, so that the end of a segment meets the pattern at
    // each of its offsets.
    for (int shift = 0; shift < 9; ++shift, text.insert(0, "x")) {
      for (unsigned index = 0; index < file->ColumnCount(); ++index)
        row.SetColumnValue(index, text.c_str());
      file->AddCase(row);
      written.emplace_back(row.GetStringValue(0), file->GetObsAreaSize() * sizeof(OBS));
    }
    EXPECT_TRUE(casesOf(*file) == written);
    EXPECT_TRUE(casesOf(*open()) == written);
    EXPECT_EQ(open()->GetVariable(1100).GetType(), 32767);
  }
}

// The first segment has 255 bytes. After 253 times x only two are left, too few for the three
// bytes of the character, so they become zeros and the character opens the next segment whole. One
// blank then pads the 255 bytes to 32 cells of eight.
TEST_F(SystemFile, ASegmentEndsWithAWholeCharacter) {
  const auto file = newFile(path, {0});
  addVariable(*file, "notes", 300);
  DORV_Case row(*file);
  row.SetColumnValue(0, (std::string(253, 'x') + "語!").c_str());
  file->AddCase(row);
  file->Close();
  const std::string bytes = platform::readFile(path);
  EXPECT_TRUE(bytes.ends_with(std::string(253, 'x') + "\0\0 "s + padded("語!", 48)));
  EXPECT_THAT(bytes, testing::HasSubstr(variable("NOTES", 255) + variable("NOTES0", 48)));
  EXPECT_THAT(bytes, testing::HasSubstr(extension(14, 1, "NOTES=300\0\t"s)));
}

// Writes compressed blocks by hand and keeps in all the values that a reader should find. The
// header announces -1 cases, so the end must be found from the codes themselves.
TEST_F(SystemFile, FillersAndTheEndCodeMayStandAnywhereInManyBlocks) {
  std::mt19937 random(1);
  for (const int fillersAmong : {3, 700}) {
    std::string cases;
    std::vector<double> all;
    for (int block = 0; block < 400; ++block) {
      std::string raw;
      for (int place = 0; place < 8; ++place) {
        // A code is a filler (0), the announcement of a raw number (253) or a number plus the
        // bias: 101 + place, less 100, gives 1 to 8. The raw numbers end in .5, which such a code
        // cannot express.
        const int code = random() % fillersAmong == 0 ? 0 : random() % 2 ? 253 : 101 + place;
        cases += static_cast<char>(code);
        if (code != 0) all.push_back(code == 253 ? block + 0.5 : code - 100);
        if (code == 253) raw += numbers({all.back()});
      }
      cases += raw;
    }
    all.push_back(0.25);
    // The first FD takes 0.25, the zero is skipped and FC ends the cases. A reader that went on
    // into the codes and letters after it would return more than all holds.
    cases += "\xFD\0\xFC\xFD\x65\xFC\xFD\xFD"s + numbers({0.25}) + std::string(99, 'e');
    platform::writeFile(path, header(1) + variable("X") + kEnd + cases);

    const auto file = open();
    ASSERT_EQ(numbersOf(*file), all);
    {
      const Cases backwards(file->MakeIterator(nullptr));
      for (int row = std::ssize(all) - 1; row >= 0; row -= 7) {
        ASSERT_TRUE(backwards->Seek(row) && backwards->NextCase());
        ASSERT_EQ(backwards->GetNumericValue(0), all[row]) << row;
      }
    }
    // emplace_back returns the new element, so the same value is written and expected. It is found
    // only if the new case is not left behind the old end code.
    addNumbers(*file, {all.emplace_back(0.75)});
    EXPECT_EQ(numbersOf(*file), all);
  }
}

TEST_F(SystemFile, TwoIteratorsSeekOnTheirOwn) {
  std::vector<double> all(520'000);  // two zlib blocks
  // A 7 fits in a byte code while the other numbers need eight raw bytes, so compressed cases
  // differ in length and a seek cannot multiply.
  for (std::size_t row = 0; row < all.size(); ++row) all[row] = row % 50 ? row + 0.5 : 7;
  for (const Form form : kAllForms) {
    SCOPED_TRACE(form);
    writeNumbers(form, all);
    const auto file = open(form);
    const Cases both[] = {Cases(file->MakeIterator(nullptr)), Cases(file->MakeIterator(nullptr))};
    std::mt19937 random(1);
    for (int step = 0; step < 80; ++step) {
      DORV_InputCaseIterator& cases = *both[step % 2];
      // A failed NextCase leaves Tell at the row sought, so after -1 the third choice is -2, and
      // after INT64_MAX it is INT64_MAX - 1. Positions far outside the file are thus tried as
      // starting points too.
      const std::int64_t choices[] = {std::int64_t(random() % all.size()),
                                      cases.Tell(),
                                      cases.Tell() - 1,
                                      -1,
                                      std::ssize(all) - 1,
                                      INT64_MAX};
      const std::int64_t row = choices[random() % std::size(choices)];
      cases.Seek(row);
      const bool exists = row >= 0 && row < std::ssize(all);
      ASSERT_EQ(cases.NextCase(), exists) << row;
      ASSERT_EQ(cases.Tell(), row + exists);
      ASSERT_TRUE(!exists || cases.GetNumericValue(0) == all[row]) << row;
    }
    EXPECT_EQ(file->RowCount(), std::ssize(all));
    EXPECT_TRUE(numbersOf(*file) == all);
  }
}

// A rename leaves the contents alone, so the open file goes on giving its own cases while another
// takes its path. Writing into the renamed file changes them, and then a reader without a password
// must raise an error, even one that is under way.
TEST_F(SystemFile, OnlyAFileThatSomebodyWritesIntoIsNoLongerRead) {
  const std::string renamed = folder.pathOf("renamed.sav");
  for (const Form form : kAllForms) {
    SCOPED_TRACE(form);
    writeNumbers(form, std::vector<double>(50, 0.5));
    const std::string other = platform::readFile(path);
    writeNumbers(form, {1, 2});
    const auto file = open(form);
    const Cases underWay(file->MakeIterator(nullptr));
    EXPECT_TRUE(underWay->NextCase());
    EXPECT_THAT(numbersOf(*open(form)), ElementsAre(1, 2));
    platform::renameFile(path, renamed);
    platform::writeFile(path, other);
    EXPECT_THAT(numbersOf(*file), ElementsAre(1, 2));

    platform::writeFile(renamed, other);
    EXPECT_EQ(ERROR_OF(numbersOf(*file)), form.password ? 0 : 1209);
    EXPECT_EQ(ERROR_OF(while (underWay->NextCase()) continue) != 0, !form.password);
  }
}

// Joins the texts without a separator, so an empty string means that nothing was reported and a
// repeated message shows as a longer text.
struct Monitor : ErrorMonitor {
  void Report(ErrorText error) override { texts += error._text; }
  std::string texts;
};

// The files hold the cases 1 and 2, raw or as the codes 101 and 102, while the headers announce
// -1, 9 or 1. Once a read beyond the end has failed, -1 and 9 have become 2, whereas 1 stays,
// though both cases can be read.
TEST_F(SystemFile, TheCountOnlyEverBecomesTheTrueOneAndAMonitorHearsOfLostCases) {
  const std::string cases[] = {numbers({1., 2.}), "\x65\x66\0\0\0\0\0\0"s};
  for (const int compression : {0, 1}) {
    for (const auto& [announced, afterwards] : {std::pair{-1, 2}, {9, 2}, {1, 1}}) {
      platform::writeFile(
          path, header(compression, announced) + variable("X") + kEnd + cases[compression]);
      const auto file = open();
      EXPECT_EQ(file->RowCount(), announced);
      Monitor monitor;
      const Cases beyond(file->MakeIterator(nullptr));
      beyond->SetErrorMonitor(&monitor);
      beyond->Seek(5);
      // Both calls run, as the first returns false. The message is expected once, so the second
      // attempt must not report the loss again.
      EXPECT_FALSE(beyond->NextCase() || beyond->NextCase());
      EXPECT_EQ(monitor.texts,
                announced < 9 ? ""
                              : "The data file \"" + path +
                                    "\" ends after 2 of its 9 cases. It may have been cut off.");
      EXPECT_EQ(file->RowCount(), afterwards);
      EXPECT_THAT(numbersOf(*file), ElementsAre(1, 2));
    }
  }
}

// With a bias of 50 the codes 33, 34 and 35, which are 51, 52 and 53, give 1, 2 and 3: one case of
// three variables. The zero among them is skipped, and FC ends the cases before the rest.
TEST_F(SystemFile, AnOldFileHasLowerCaseNamesAndMayHaveAnotherBias) {
  platform::writeFile(path, header(1, -1, 50) + variable("AGE") + variable("age") + variable("_X") +
                                kEnd + "\x33\0\x34\x35\xFC\x33\x33\x33"s + "junk");
  const auto file = open();
  EXPECT_THAT(numbersOf(*file), ElementsAre(1));
  EXPECT_STREQ(file->GetVariable(0).GetName(), "age");
  EXPECT_STREQ(file->GetVariable(2).GetName(), "v2");
  EXPECT_EQ(file->EyeCatcher(), "by hand");
  EXPECT_EQ(file->GetTimestamp(), DayNumber(29, 5, 2069) * 86400. + 13 * 3600 + 14 * 60 + 15);
  int release[3];
  EXPECT_FALSE(file->GetReleaseInfo(release) || file->bExtensionFound(13) ||
               file->bExtensionFound(-1));
  EXPECT_THAT(release, ElementsAre(27, 0, 0));
  EXPECT_EQ(file->GetFileSysMissing(), kSystemMissing);
  EXPECT_EQ(ERROR_OF(addNumbers(*file, {1})), 1209);
}

// A short name is the upper-case name cut to eight bytes, without a split character or a final
// underscore, if that is free. LongName_A1 would be LONGNAME, but another variable bears just that
// name, so its position makes it V1_A. The fifth variable finds 語語 taken by the fourth and V5_A by
// the sixth, and becomes V5_B.
TEST_F(SystemFile, ShortNamesAreUnique) {
  const std::pair<const char*, const char*> names[] = {
      {"LongName_A1", "V1_A"}, {"longname", "LONGNAME"}, {"ABCDEFG_XYZ", "ABCDEFG"},
      {"語語語", "語語"},      {"語語語2", "V5_B"},      {"v5_a", "V5_A"}};
  const auto file = newFile(path, {});
  for (const auto& [name, shortName] : names) addVariable(*file, name);
  file->CommitDictionary();
  file->Close();
  const auto read = open();
  char written[65], found[65];
  for (const auto& [name, shortName] : names) {
    file->GetCompatName(name, written);
    read->GetInputFileCompatName(name, found);
    EXPECT_STREQ(written, shortName);
    EXPECT_STREQ(found, shortName);
  }
  EXPECT_EQ(ERROR_OF(file->GetCompatName("AGE", written)), 1507);
}

// Level 5 and role 6 come back as 1 and 3, with the real numbers in attributes. Texts are cut
// between characters: 254 + 3 bytes exceed the 255 of a value label and leave 254, and 63 + 2
// exceed the 64 of the file label and leave 63.
TEST_F(SystemFile, WhatOlderRecordsCannotHoldComesBackAsAnAttributeOrCut) {
  const auto file = newFile(path, {});
  DORV_Variable& answer = addVariable(*file, "answer");
  answer.SetMeasurementLevel(DORV_Variable::MeasurementLevel{5});
  answer.SetRole(DORV_Variable::Role{6});
  DORV_ValueLabelMap labels(0), narrow(4);
  labels.AddPair(1., std::string(254, 'x') + "語");
  answer.SetValueLabels(labels);
  narrow.AddPair("a"s, "from before it was widened");
  addVariable(*file, "widened", 300).SetValueLabels(narrow);
  file->SetLabel((std::string(63, 'x') + "é").c_str());
  file->CommitDictionary();
  file->Close();

  const auto read = open();
  const DORV_Variable& found = read->GetVariable(0);
  EXPECT_EQ(found.GetMeasurementLevel(), 1);
  EXPECT_EQ(found.GetRole(), 3);
  EXPECT_EQ(found.GetAttributes().MakeString(), "$@MeasurementLevel('5'\n)$@ExtendRole('6'\n)");
  EXPECT_EQ(DORV_ValueLabelMap(found.GetValueLabels()).GetLabel(1.), std::string(254, 'x'));
  EXPECT_TRUE(DORV_ValueLabelMap(read->GetVariable(1).GetValueLabels()).GetLabel("a"s));
  EXPECT_EQ(read->GetLabel(), std::string(63, 'x'));
}

TEST_F(SystemFile, GetSystemFileShowsAFileInTheActiveEncodingOrWarns) {
  const std::tuple<const char*, const char*, bool> table[] = {
      {"UTF-8", "UTF-8", false},
      {"windows-932", "UTF-8", true},
      {"UTF-8", "windows-932", true},
      {"windows-932", "windows-1252", false}};
  // A view, known by its parent source, is expected where the texts can be converted. Japanese
  // does not fit into windows-1252, so the last row expects the file itself and a warning that
  // names its encoding.
  for (const auto& [ofFile, ofProcess, isView] : table) {
    SCOPED_TRACE(ofFile + " in "s + ofProcess);
    {
      const InEncoding writer(ofFile);
      writeSurvey(path, {}, 2);
      std::string bytes = platform::readFile(path);
      // Two bytes replace two, so the record keeps its length and only the name in it becomes
      // invalid. The reader must rename the variable and say so.
      bytes.replace(bytes.find("=Income_Household_Code"), 2, "=!");  // no name has that
      platform::writeFile(path, bytes);
    }
    const InEncoding process(ofProcess);
    const std::string codePage = DORVMBDefaultCodePage();
    Monitor monitor;
    // Only DeleteLine below releases this bare pointer, so the checks in between are EXPECTs: a
    // failing ASSERT would return and skip it.
    DORV_DataSource* shown = SystemFileDataSource::GetSystemFile(path, "", false, &monitor);
    EXPECT_EQ(shown->GetParentSource() != nullptr, isView);
    EXPECT_EQ(shown->GetFileSpec(), path);
    EXPECT_EQ(DORVMBDefaultCodePage(), codePage);
    EXPECT_TRUE(SystemFileDataSource::IsOpen(path.c_str()));
    EXPECT_GE(shown->FindVarIndex("v1"), 0);
    EXPECT_THAT(monitor.texts, testing::HasSubstr("renamed v1"));
    if (ofProcess == "windows-1252"s) {
      EXPECT_THAT(monitor.texts, testing::HasSubstr("windows-31j"));
    } else {
      EXPECT_EQ(shown->GetVariable(3).GetName(), active("都市の名前"));
      EXPECT_THAT(casesOf(*shown).at(1), testing::HasSubstr(active("東京")));
    }
    DeleteLine(shown);
    EXPECT_FALSE(SystemFileDataSource::IsOpen(path.c_str()));
  }
}

TEST_F(SystemFile, InAnotherEncodingADictionaryIsReadAsItIs) {
  const std::string copy = folder.pathOf("copy.sav");
  {
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {});
    for (const int width : {0, 20, 300})
      addVariable(*file, active("größe") + std::to_string(width), width).SetLabel("label");
    DORV_ValueLabelMap labels(20);
    labels.AddPair(active("Orléans"), "city");
    file->GetVariable(1).SetValueLabels(labels);
    file->AddCase(DORV_Case(*file));
  }
  // UTF-8 is active again here, so the dictionary is copied under an encoding in which its
  // windows-1252 bytes are not valid text. They must pass through unconverted.
  SaveSystemFile(copy.c_str(), *open(), 0);
  const InEncoding western("windows-1252");
  const SystemFileDataSource read(copy, "", false);
  ASSERT_EQ(read.ColumnCount(), 3);
  EXPECT_EQ(read.GetVariable(2).GetName(), active("größe300"));
  EXPECT_TRUE(DORV_ValueLabelMap(read.GetVariable(1).GetValueLabels()).GetLabel(active("Orléans")));
  const InEncoding process("UTF-8");
  const auto raw = open();
  EXPECT_EQ(raw->FindVarIndex(read.GetVariable(1).GetName()), 1);
}

// A letter is one byte in windows-1252 and two in UTF-8, where a name may have 64. The 32 é just
// fit. The 40 é would be cut to the same 32, which are taken, so the attribute with 2 is dropped,
// while the 40 è become 32 è, which are free.
TEST_F(SystemFile, AnAttributeWhoseNameOutgrowsItsBytesIsSavedUnderAShorterOneIfThatIsFree) {
  const auto name = [](int letters, const char* letter) {
    std::string text;
    while (letters-- > 0) text += letter;
    return text;
  };
  {
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {});
    DatasourceAttributes attributes;
    attributes.Define(active(name(32, "é")), {"1"});
    attributes.Define(active(name(40, "é")), {"2"});
    attributes.Define(active(name(40, "è")), {"3"});
    file->SetAttributes(attributes);
    addVariable(*file, "x");
    file->Close();
  }
  Monitor monitor;
  const std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)> shown(
      SystemFileDataSource::GetSystemFile(path, "", false, &monitor), DeleteLine);
  EXPECT_THAT(monitor.texts, testing::HasSubstr("could not be converted"));
  const std::string copy = folder.pathOf("copy.sav");
  SaveSystemFile(copy.c_str(), *shown, 1);
  EXPECT_EQ(SystemFileDataSource(copy, "", false).GetAttributes().MakeString(),
            name(32, "é") + "('1'\n)" + name(32, "è") + "('3'\n)");
}

// The first letters are the bytes A3 and BC, which windows-1251 reads as the capital and small
// form of one letter. A lookup ignoring case in that encoding would find index 0 for both.
TEST_F(SystemFile, InAnotherEncodingAVariableIsNotTakenForAnother) {
  {
    const InEncoding central("windows-1250");
    const auto file = newFile(path, {});
    for (const char* name : {"Łan", "Ľan"}) addVariable(*file, active(name));
    file->Close();
  }
  const InEncoding cyrillic("windows-1251");  // in which these are "Јan" and "јan"
  const auto file = open();
  for (const int index : {0, 1})
    EXPECT_EQ(file->FindVarIndex(file->GetVariable(index).GetName()), index);
}

// F6 cannot begin a character in UTF-8, the active encoding, so a name read that way could break
// off after gr and be taken for the second variable.
TEST_F(SystemFile, ANameInTheFilesEncodingIsWholeToTheFileWhicheverIsActive) {
  const auto file = newFile(path, {});
  file->CharacterEncoding("windows-1252");
  // The e is written as \x65 because a plain e after \xDF would count as another digit of that
  // escape.
  addVariable(*file, "gr\xF6\xDF\x65", 700);  // of several segments, which its name joins
  addVariable(*file, "gr");
  EXPECT_EQ(file->FindVarIndex("gr"), 1);
  file->Close();
  EXPECT_EQ(open()->ColumnCount(), 2u);
}

// The index names only rows 1 and 5, counted from one, yet the lookup must return the row of each
// case. É is C9 in windows-1252 and would follow Z in byte order, so keys cannot be compared as
// plain bytes.
TEST_F(SystemFile, ASortIndexFindsItsCasesInAnyEncodingOrIsNotThere) {
  const std::string names[] = {"Emil", "Émile", "Emily", "Zoé", "Zoe1"};  // in their order
  {
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {});
    addVariable(*file, "name", 6);
    SortIndexInfo index;
    index.SetIndexKeys({{0, 0, 6}});
    index.SetIndex({{"Emil  ", 1}, {"Zoe1  ", 5}});
    file->SetSortIndexInfo(index);
    DORV_Case row(*file);
    for (const std::string& name : names) {
      row.SetColumnValue(0, active(name).c_str());
      file->AddCase(row);
    }
  }
  const std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)> shown(
      SystemFileDataSource::GetSystemFile(path, "", false, nullptr), DeleteLine);
  EXPECT_TRUE(shown->GetSortIndexInfo()->GetIndexKeys().empty());
  const DORV_DataSource& file = *shown->GetParentSource();
  const SortIndexInfo& index = *file.GetSortIndexInfo();
  const Cases cases(file.MakeIterator(nullptr));
  for (int row = 1; cases->NextCase(); ++row)
    EXPECT_EQ(index.FindRecordFromKeyValues(index.BuildKeyValuesFromCase(cases.get())), row);
}

TEST_F(SystemFile, ANewSetOfCasesHasNoTextsOfTheOldOnesSortIndex) {
  {
    const auto file = newFile(path, {0});
    addVariable(*file, "name", 8);
    SortIndexInfo index;
    index.SetIndexKeys({{0, 0, 8}});
    index.SetIndex({{"Adelaide", 1}});
    file->SetSortIndexInfo(index);
    DORV_Case row(*file);
    row.SetColumnValue(0, "Adelaide");
    file->AddCase(row);
  }
  const auto survey = open();
  const std::string copy = folder.pathOf("copy.sav");
  // One occurrence comes from the case and one from the index, and 2 stands for two or more. The
  // text fills its eight-byte cell, so it is unbroken even in a compressed copy.
  const auto timesInCopy = [&] {
    const std::string bytes = platform::readFile(copy);
    const std::size_t first = bytes.find("Adelaide");
    return first == bytes.npos ? 0 : bytes.find("Adelaide", first + 1) == bytes.npos ? 1 : 2;
  };
  SaveSystemFile(copy.c_str(), *survey, 1);
  EXPECT_EQ(timesInCopy(), 2) << "the same cases keep it";

  // This store and the file below start from the survey's dictionary but get one blank case each,
  // so an Adelaide in the copy could come only from the old index.
  TempFileDataStore anonymous(survey.get());
  anonymous.AddCase(DORV_Case(anonymous));
  anonymous.Close();
  SaveSystemFile(copy.c_str(), anonymous, 1);
  EXPECT_EQ(timesInCopy(), 0);
  SaveFile part(copy.c_str(), nullptr, false);
  part.CopyDictionary(*survey);
  part.AddCase(DORV_Case(part));
  part.Close();
  EXPECT_EQ(timesInCopy(), 0);
}

TEST_F(SystemFile, SaveSystemFileCopiesASourceInByteCodes) {
  writeSurvey(path, {0}, 20);
  const std::string copy = folder.pathOf("copy.sav");
  SaveSystemFile(copy.c_str(), *open(), 2);
  const SystemFileDataSource saved(copy, "", false);
  expectSurvey(saved);
  EXPECT_EQ(saved.GetCompressionLevel(), 1);
  EXPECT_EQ(saved.RowCount(), 20);

  const auto source = open();
  const std::string japanese = folder.pathOf("japanese.sav");
  SaveSystemFile(japanese.c_str(), CodePageDataSource(*source, "932", nullptr), 2);
  const std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)> shown(
      SystemFileDataSource::GetSystemFile(japanese, "", false, nullptr), DeleteLine);
  for (unsigned index = 0; index < source->ColumnCount(); ++index)
    EXPECT_STREQ(shown->GetVariable(index).GetName(), source->GetVariable(index).GetName());
  EXPECT_THAT(casesOf(*shown).at(1), testing::HasSubstr("東京"));

  Monitor monitor;
  SaveSystemFile(folder.pathOf("western.sav").c_str(), CodePageDataSource(*source, "1252", nullptr),
                 1, &monitor);
  EXPECT_THAT(monitor.texts, testing::HasSubstr("could not be converted"));

  DORV_ValueLabelMap labels(0);
  // A label of 255 bytes passes in silence and one of 256 is reported. The texts are cleared each
  // round because the monitor keeps adding to them.
  for (const int length : {255, 256}) {
    monitor.texts.clear();
    DORV_Variable answer(0);
    answer.SetName("answer");
    labels.AddPair(1, std::string(length, 'x'));
    answer.SetValueLabels(labels);
    TempFileDataStore store;
    store.MakeVariable(answer);
    SaveSystemFile(folder.pathOf("long.sav").c_str(), store, 1, &monitor);
    EXPECT_EQ(monitor.texts.empty(), length == 255);
  }
}

}  // namespace
}  // namespace samples
