// The developers' tool, run as a program.
#include <filesystem>

#include "backend/casebook/datafile/testing/fixture.h"

namespace samples {
namespace {

using namespace std::string_literals;

// Each test judges the tool by one string from `run`: all it printed, then its exit status. The
// files lie in the fixture's folder, so that tests can name them without a path.
class Casedump : public DataFileTest {
 protected:
  // Its output, its errors and its status.
  std::string run(const std::string& arguments, const std::string& environment = "") const {
    // The assignments in `environment` stand right before the program, so the shell sets them for
    // this one call and a password does not last into the next. Errors are sent to the same file
    // as the output and can be matched together.
    const std::string command = "cd " + folder.path() + "; " + environment +
                                " " PROGRAM_FOLDER "/casedump " + arguments + " >output 2>&1";
    const int status = WEXITSTATUS(std::system(command.c_str()));
    // The status follows the last byte of output with nothing between. A silent success is
    // therefore exactly "0", and a message that ends its line before status 1 ends in "\n1".
    return platform::readFile(folder.pathOf("output")) + std::to_string(status);
  }
};

TEST_F(Casedump, PrintsAFileAsJsonLines) {
  {
    // The block ends before the tool runs, so the file and the encoding are both let go by then.
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {2});
    DORV_ValueLabelMap labels(0);
    labels.AddPair(99., "say \"no\"\n");
    const double low = 97, high = 99;
    addVariable(*file, "age").SetMissingRange(&low, &high);
    file->GetVariable(0).SetValueLabels(labels);
    file->GetVariable(0).SetDisplayWidth(8);
    // Four bytes in the code page are shown as a width of 12, three for each, because the tool
    // shows the file in UTF-8. The display width stays 4.
    addVariable(*file, "town", 4).SetDisplayWidth(4);
    file->EyeCatcher("test");
    file->SetWeightVar(0);
    DORV_Case row(*file);
    row.SetColumnValue(1, active("Sète").c_str());
    // `--from 1` counts from 0 and skips the age 1, while "cases" still says 5. The others cover a
    // fraction, a missing number (null), an infinity, which JSON can only hold as a string, and a
    // large number that must not get an exponent.
    for (const double age : {1., 0.1, kSystemMissing, -HUGE_VAL, 100000.}) {
      row.SetColumnValue(0, age);
      file->AddCase(row);
    }
  }
  EXPECT_EQ(
      run("--from 1 survey.sav"),
      R"({"product":"test","label":null,"encoding":"windows-1252","compression":2,"reversed":false,"encrypted":false,"cases":5,"weight":"age","documents":[],"attributes":{}}
{"name":"age","width":0,"label":null,"print":[5,8,2],"write":[5,8,2],"level":0,"columns":8,"alignment":1,"role":0,"rule":-2,"missing":[97,99],"labels":[[99,"say \"no\"\n"]],"attributes":{}}
{"name":"town","width":12,"label":null,"print":[1,12,0],"write":[1,12,0],"level":1,"columns":4,"alignment":0,"role":0,"rule":0,"missing":[],"labels":[],"attributes":{}}
[0.1,"Sète"]
[null,"Sète"]
["-inf","Sète"]
[100000,"Sète"]
0)");
}

TEST_F(Casedump, CopiesAppendsAndSaysWhatIsWrong) {
  using testing::EndsWith, testing::HasSubstr, testing::MatchesRegex;
  writeNumbers({0}, {1, 2.5});
  // This password is for the file that is written; CASEDUMP_PASSWORD is for the one that is read.
  const std::string out = "CASEDUMP_OUT_PASSWORD=secret";
  EXPECT_EQ(run("--copy copy.sav survey.sav", out), "0");
  EXPECT_EQ(run("--append copy.sav survey.sav", out), "0");
  EXPECT_THAT(run("copy.sav", "CASEDUMP_PASSWORD=secret"), EndsWith("[1]\n[2.5]\n[1]\n[2.5]\n0"));
  // The expression must match the whole output: one line with the error, then status 1.
  EXPECT_THAT(run("copy.sav"), MatchesRegex("casedump: 1214: [^\n]*copy.sav[^\n]*\n1"));
  // Wrong arguments end with status 2, which tells them from a file that fails with 1.
  for (const char* arguments :
       {"", "a b", "--count x a", "--copy b --from 1 a", "--compression 1 a"})
    EXPECT_THAT(run(arguments), EndsWith("\n2")) << arguments;
}

TEST_F(Casedump, AFileThatWasCutBetweenTwoCasesOrNeverFinishedIsAnError) {
  {
    const InEncoding western("windows-1252");  // so that it is shown by a view
    writeNumbers({0}, {1, 2.5});
  }
  EXPECT_EQ(run("--copy other.sav survey.sav"), "0");
  // A case here is a single number, so this takes off exactly the second case and leaves no
  // partial one behind.
  std::filesystem::resize_file(path, std::filesystem::file_size(path) - sizeof(OBS));
  const std::string before = platform::readFile(folder.pathOf("other.sav"));
  // The cut file is tried as the source of a copy, as the source of an append and as its target.
  // The message has to name it each time, even when it comes first.
  for (const char* arguments : {"survey.sav", "--copy other.sav survey.sav",
                                "--append other.sav survey.sav", "--append survey.sav other.sav"})
    EXPECT_THAT(run(arguments),
                testing::HasSubstr("1205: The data file \"survey.sav\" ends after 1"))
        << arguments;
  EXPECT_EQ(platform::readFile(folder.pathOf("other.sav")), before);

  // What a killed writer leaves is on the disk before the first case.
  const auto unfinished = newFile(folder.pathOf("new.sav"), {});
  addVariable(*unfinished, "x");
  unfinished->CommitDictionary();
  std::filesystem::copy_file(folder.pathOf("new.sav"), folder.pathOf("killed.sav"));
  EXPECT_THAT(run("killed.sav"), testing::HasSubstr("1205: "));
}

TEST_F(Casedump, AppendsByName) {
  using testing::EndsWith, testing::HasSubstr;
  // Writes a file with one case: `town` in every string, 40 in "age" and 3000 in other numbers.
  // "Age" in two.sav gets its 40 too, as the lookup ignores case.
  const auto write = [&](const char* name, const char* encoding, casebook::testing::Columns columns,
                         const char* town) {
    const InEncoding own(encoding);
    const auto file = newFile(folder.pathOf(name), {});
    for (const auto& [variable, width] : columns) addVariable(*file, active(variable), width);
    DORV_Case row(*file);
    for (int index = 0; index < std::ssize(columns); ++index) {
      if (file->GetVariable(index).GetType() > 0)
        row.SetColumnValue(index, active(town).c_str());
      else
        row.SetColumnValue(index, index == file->FindVarIndex("age") ? 40 : 3000);
    }
    file->AddCase(row);
  };
  write("one.sav", "windows-1252", {{"age", 0}, {"stätte", 8}, {"income", 0}}, "Sète");
  // Order, case and encoding of the names differ from one.sav, so the append succeeds only if
  // variables are paired by name.
  write("two.sav", "UTF-8", {{"STÄTTE", 8}, {"Age", 0}}, "Köln");
  // A variable that the new cases lack is a warning and becomes null in them. The reverse,
  // "income" in the source but not in the target, is refused below, since its values would be
  // lost.
  EXPECT_EQ(run("--append one.sav two.sav"),
            "casedump: warning: The variable \"income\" is missing in the new cases.\n0");
  EXPECT_THAT(run("one.sav"), EndsWith("[40,\"Sète\",3000]\n[40,\"Köln\",null]\n0"));
  write("three.sav", "UTF-8", {{"income", 0}, {"age", 0}, {"stätte", 9}}, "Zürich");
  EXPECT_EQ(run("--append three.sav one.sav"), "0");
  EXPECT_THAT(run("three.sav"), EndsWith("[null,40,\"Köln\"]\n0"));

  const std::string before = platform::readFile(folder.pathOf("two.sav"));
  // Six letters take 6 bytes here but 12 in UTF-8, more than the 8 of two.sav. The declared widths
  // are both 8, so it is the converted value that has to be checked.
  write("narrow.sav", "windows-1252", {{"stätte", 8}}, "éééééé");
  const std::pair<const char*, const char*> refused[] = {
      {"one.sav", "\"income\" is not in"},
      {"three.sav", "\"income\" is not in"},
      {"narrow.sav", "\"stätte\" is too narrow"},
  };
  for (const auto& [name, reason] : refused)
    EXPECT_THAT(run("--append two.sav "s + name),
                testing::AllOf(HasSubstr("casedump: 1209: "), HasSubstr(reason), EndsWith("\n1")));
  write("text.sav", "UTF-8", {{"age", 3}}, "40");
  write("wide.sav", "UTF-8", {{"stätte", 9}}, "Ulm");
  // These are 7 bytes in UTF-8 and would fit into 8; the append fails because windows-1252 has no
  // "Ł" or "ź".
  write("polish.sav", "UTF-8", {{"stätte", 8}}, "Łódź");
  EXPECT_THAT(run("--append one.sav polish.sav"), HasSubstr("1209: Case 1 has a text that cannot"));
  EXPECT_THAT(run("--append two.sav text.sav"), HasSubstr("\"age\" is a number in one"));
  EXPECT_THAT(run("--append two.sav wide.sav"), HasSubstr("\"stätte\" has 9 bytes, and only 8"));
  // An old file that says it is in UTF-8.
  write("new.sav", "UTF-8", {{"town", 8}}, "Köln");
  write("old.sav", "windows-1252", {{"town", 8}}, "Café");
  std::string old = platform::readFile(folder.pathOf("old.sav"));
  const std::string_view said = "windows-1252";
  // Seven blanks bring the new name to the same 12 bytes, so nothing behind it moves. The "é"
  // stays the single byte of windows-1252, which is not valid UTF-8.
  old.replace(old.find(said), said.size(), "UTF-8       ");
  platform::writeFile(folder.pathOf("old.sav"), old);
  for (const char* files : {"new.sav old.sav", "old.sav new.sav"})
    EXPECT_THAT(run("--append "s + files), HasSubstr("is not in UTF-8")) << files;
  EXPECT_EQ(platform::readFile(folder.pathOf("two.sav")), before);
}

TEST_F(Casedump, SaysIfAppendedValuesWouldMeanSomethingElse) {
  writeNumbers({}, {1, 99});
  EXPECT_EQ(run("--copy other.sav survey.sav"), "0");
  // The changes to survey.sav add up: at the end its variable has labels, a date format and a
  // missing value, while that of other.sav has had none of them set.
  const auto change = [&](auto step) {
    const auto file = open();
    step(file->GetVariable(0));
    file->Close();
  };
  DORV_ValueLabelMap labels(0);
  labels.AddPair(1, "female");
  change([&](DORV_Variable& variable) { variable.SetValueLabels(labels); });
  // Labels that only the target has pass without a word; the other direction is reported.
  EXPECT_EQ(run("--append survey.sav other.sav"), "0");
  EXPECT_THAT(run("--append other.sav survey.sav"), testing::HasSubstr("have other labels"));
  change([](DORV_Variable& variable) { variable.SetFormat(FMT_DATE, 11, 0); });
  EXPECT_THAT(run("--append other.sav survey.sav"),
              testing::HasSubstr("is a date or a time in only"));
  const double refused = 99;
  change([&](DORV_Variable& variable) { variable.SetMissingValues(&refused); });
  // Case 2 is the 99 in both files, counted from 1. It is missing in one file and valid in the
  // other, so both directions must tell.
  for (const char* files : {"survey.sav other.sav", "other.sav survey.sav"})
    EXPECT_THAT(run("--append "s + files),
                testing::HasSubstr("case 2 has a value that is missing"));

  {
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {});
    // "café" fills the 4 bytes in the code page but needs 5 in UTF-8. Appending a file to its
    // exact twin must still find the same labels and stay silent.
    DORV_ValueLabelMap drinks(4);
    drinks.AddPair(active("café"), "coffee");
    addVariable(*file, "drink", 4).SetValueLabels(drinks);
    file->Close();
  }
  std::filesystem::copy_file(path, folder.pathOf("twin.sav"));
  EXPECT_EQ(run("--append twin.sav survey.sav"), "0");
}

TEST_F(Casedump, AFileThatNamesNoEncodingIsInWindows1252) {
  // The bytes are put together by hand, with no encoding named. The four blanks fill the value to
  // its 8 bytes and are not shown; the name comes out in lower case.
  platform::writeFile(path, header() + variable("GR\xDC\xDF", 8) + kEnd + "K\xF6ln    ");
  EXPECT_THAT(run("survey.sav"), testing::AllOf(testing::HasSubstr("\"name\":\"grüß\""),
                                                testing::EndsWith("[\"Köln\"]\n0")));
}

TEST_F(Casedump, ACopyOfAFileInACodePageLosesNothingWithoutAWord) {
  using testing::AllOf, testing::EndsWith, testing::HasSubstr;
  const auto repeated = [](int count, std::string_view piece) {
    std::string text;
    while (count-- > 0) text += piece;
    return text;
  };
  {
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {});
    addVariable(*file, "price", 8).SetMissingValues(active("€€€").c_str());  // 9 bytes in UTF-8
    addVariable(*file, "essay", 20'000);
    DORV_ValueLabelMap labels(0);
    // In UTF-8 this label grows from 128 to 256 bytes, and the file label below from 33 to 66.
    labels.AddPair(1, active(repeated(128, "é")));
    addVariable(*file, "verdict").SetValueLabels(labels);
    file->SetLabel(active(repeated(33, "é")).c_str());
    // Four lines of 80 bytes: "Sète", an empty one, 80 euro signs, and "à" with 40 letters after a
    // blank.
    const std::string lines = padded(active("Sète"), 160) + active(repeated(80, "€")) +
                              padded(active("à " + repeated(40, "é")), 80);
    file->SetExtension(DORV_DataSource::kDocumentsExtension, 80, 4, lines.data());
    DORV_Case row(*file);
    // The second becomes 32,768 bytes: as many as the cells have, and one more than the width.
    for (const int letters : {16'383, 16'384, 20'000}) {
      row.SetColumnValue(1, active(repeated(letters, "é")).c_str());
      file->AddCase(row);
    }
  }
  // Shortened texts are warnings, so the status stays 0. Both are also given when the file is
  // merely shown.
  const auto tellsAll = AllOf(HasSubstr("warning: A missing value of \"price\""),
                              HasSubstr("warning: A string of case 2 "), EndsWith("\n0"));
  EXPECT_THAT(run("--copy copy.sav survey.sav"),
              AllOf(tellsAll, HasSubstr("warning: The file label is longer"),
                    HasSubstr("warning: A value label of \"verdict\" is longer")));
  EXPECT_THAT(run("survey.sav"), tellsAll);
  EXPECT_THAT(run("--count 0 survey.sav"), HasSubstr(R"("documents":["Sète","",)"));

  // A line of the copy holds 80 bytes of UTF-8. 26 euro signs make 78 and a 27th would make 81, so
  // 80 of them become three full lines and one of two. "à " and 40 times "é" make 83 bytes and
  // break at the blank, which leaves exactly 80 for the second part.
  const std::string full = '"' + repeated(26, "€") + "\",";
  EXPECT_THAT(run("--count 0 copy.sav"),
              HasSubstr(R"("documents":["Sète","",)" + repeated(3, full) + R"("€€","à",")" +
                        repeated(40, "é") + "\"]"));
  // `--from 1` is the case that the warning calls case 2. Its 16,384 letters lose one whole
  // letter, not half of one: 16,383 letters are 32,766 bytes.
  EXPECT_THAT(run("--from 1 --count 1 copy.sav"),
              EndsWith('"' + repeated(16'383, "é") + "\",null]\n0"));
}

}  // namespace
}  // namespace samples
