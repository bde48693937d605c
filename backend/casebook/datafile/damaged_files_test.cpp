// Files that are damaged or hostile. Each is refused with its error, or read as far as it makes
// sense.
#include <filesystem>
#include <random>

#include "backend/casebook/datafile/testing/fixture.h"

namespace samples {
namespace {

using namespace std::string_literals;
using DamagedFile = DataFileTest;

constexpr int kHuge = INT32_MAX;

// A count of zero or less gives an empty string.
std::string repeated(const std::string& bytes, int times) {
  std::string all;
  while (times-- > 0) all += bytes;
  return all;
}

// Each row is a whole file and the outcome expected from it. In general 1205 stands for a file
// that ends before what it promises, and 1204 for contents that break a rule. A number of cases
// means that the oddity was passed over and the cases could be read.
TEST_F(DamagedFile, IsRefusedOrReadAsFarAsItMakesSense) {
  const std::string x = header() + variable("X"), coded = header(1) + variable("X") + variable("Y");
  const std::string text = header() + variable("S", 12);
  // Each segment but the last stands for 252 bytes of the joined string, so the width of 32760
  // takes exactly 130 of them.
  const std::string segments = header() + repeated(variable("S", 255), 130);
  const std::string joined = extension(13, 1, "S=s") + extension(14, 1, "S=32760\0\t"s);
  // The record's type and its number of labels.
  std::string labels = numbers({3, 3000});
  // A label takes 16 bytes here: 8 for the value, then a length byte of 0 with its 7 bytes of
  // padding. The file stays small, but once the values are padded to a string of 32760 bytes, 3000
  // of them need about 98 million bytes. The rows that combine these labels with the joined string
  // expect a refusal.
  for (int value = 0; value < 3000; ++value) labels += numbers({value, 0, 0, 0});
  // The record that must follow the labels: type 4, one variable, and the cell where it begins,
  // counted from 1.
  labels += numbers({4, 1, 1});
  const struct {
    const char* what;
    std::string bytes;
    const char* outcome;
  } table[] = {
      {"empty", "", "1205"},
      {"another kind of file", std::string(200, 'x'), "1204"},
      {"an unknown compression", header(3) + kEnd, "1204"},
      {"zlib without blocks", header(2) + variable("X") + kEnd, "1205"},
      {"no variables", header(1, 5) + kEnd + "eeeeeeee", "0 cases"},
      {"too wide", header() + variable("S", 256) + kEnd, "1204"},
      {"a type below -1", header() + variable("S", -2) + kEnd, "1204"},
      {"four missing values", header() + numbers({2, 0, 0, 4, 0, 0}) + std::string(99, ' '),
       "1204"},
      {"a huge label", header() + numbers({2, 0, 1, 0, 0, 0, 0, 0, kHuge}), "1205"},
      {"a negative label", header() + numbers({2, 0, 1, 0, 0, 0, 0, 0, -1}), "1204"},
      {"a late variable", x + numbers({6, 0}) + variable("Y") + kEnd, "1204"},
      {"an unknown record", x + numbers({5}) + kEnd, "1204"},
      {"countless labels", x + numbers({3, kHuge}), "1205"},
      {"labels for nobody", x + numbers({3, 0, 4, 0}) + kEnd, "1204"},
      {"labels inside a string", text + numbers({3, 0, 4, 1, 2}) + kEnd, "1204"},
      {"countless lines", x + numbers({6, kHuge}), "1205"},
      {"a huge extension", x + numbers({7, 99, kHuge, kHuge}), "1205"},
      {"an empty extension", x + numbers({7, 99, 1, 0}) + kEnd, "1204"},
      {"a negative subtype", x + extension(-1, 1, "x") + kEnd, "1204"},
      {"a count of 4 bytes", x + extension(16, 4, numbers({1, 1})) + kEnd, "1204"},
      {"display of another file", x + extension(11, 4, numbers({1, 1})) + kEnd, "1204"},
      {"a name with two =", x + extension(13, 1, "X=a=b") + kEnd, "1204"},
      {"an empty name", x + extension(13, 1, "X=") + kEnd, "0 cases"},
      {"eleven date variables",
       x + extension(6, 4, numbers({0, 0, 11}) + std::string(144, '\0')) + kEnd, "1204"},
      {"a date variable too many", x + extension(6, 4, numbers({0, 0, 0, 0, 0, 0, 1, 2, 1})) + kEnd,
       "1204"},
      {"a date of no known type", x + extension(6, 4, numbers({0, 0, 1, 0, 0, 0, 1, 99, 1})) + kEnd,
       "0 cases"},
      {"labels of a huge width",
       text + extension(21, 1, counted("s") + numbers({kHuge, 1}) + counted("a") + counted("b")) +
           kEnd,
       "0 cases"},
      {"a value beyond its width",
       text + extension(21, 1, counted("s") + numbers({1, 1}) + counted("ab") + counted("b")) +
           kEnd,
       "1204"},
      {"the widest string", segments + joined + kEnd, "0 cases"},
      {"labels that joining blows up", segments + labels + joined + kEnd, "1204"},
      {"narrow labels on the widest string", segments + joined + labels + kEnd, "1204"},
      {"empty values of the widest string",
       segments + joined +
           extension(
               21, 1,
               counted("s") + numbers({32760, 3000}) + repeated(counted("") + counted(""), 3000)) +
           kEnd,
       "1204"},
      {"names over and over", x + repeated(extension(13, 1, "X=x"), 1000) + kEnd, "1204"},
      {"sets over and over", x + repeated(extension(19, 1, "$a=E 1 1 1 0  x\n"), 1000) + kEnd,
       "0 cases"},
      {"nine missing strings",
       text + extension(22, 1, counted("s") + "\x09" + counted("x") + "12345678") + kEnd, "1204"},
      {"an unknown encoding", x + extension(20, 1, "no such") + kEnd, "1204"},
      {"half a case", x + kEnd + "1234", "1205"},
      {"half a block", coded + kEnd + "eeee", "1205"},
      {"a missing raw cell", coded + kEnd + "e\xFD\0\0\0\0\0\0"s, "1205"},
      {"an end inside a case", coded + kEnd + "eee\xFC\0\0\0\0"s, "1205"},
      {"blocks of fillers", coded + kEnd + "e"s + std::string(23, '\0') + "eee\xFC\xFD\xFD\xFD\xFD",
       "2 cases"},
  };
  for (const auto& [what, bytes, outcome] : table) {
    platform::writeFile(path, bytes);
    // An expectation, not an assertion, so one wrong row doesn't hide those after it. The text
    // added to the message tells which row it was.
    EXPECT_EQ(ordeal(path, folder.pathOf("copy.sav")), outcome) << what;
  }
}

// Its length costs its owner nothing, and whoever read it all would run out of memory.
TEST_F(DamagedFile, AHoleOfTerabytesIsNotRead) {
  // The record claims 2^20 units of 2^20 bytes, which is 2^40 bytes or one terabyte.
  platform::writeFile(path, header() + variable("X") + numbers({7, 99, 1 << 20, 1 << 20}));
  // The file grows to 2^41 bytes, so the claimed contents do lie within it. The end of the file
  // therefore can't stop the reader, and only its own limit can, which is why the error is 1204
  // and not 1205.
  std::filesystem::resize_file(path, std::uintmax_t{2} << 40);
  EXPECT_EQ(ordeal(path, folder.pathOf("copy.sav")), "1204");
}

TEST_F(DamagedFile, SegmentsStayApartUnlessTheirRecordIsSound) {
  // Two strings with a second segment each. B0 gets no long name, so it shows up in upper case
  // wherever it stays a variable of its own.
  const std::string dictionary = header() + variable("A", 255) + variable("A0", 8) +
                                 variable("B", 255) + variable("B0", 4) +
                                 extension(13, 1, "A=a\tB=b\tA0=a0");
  const auto record = [](std::string entries) {
    // A semicolon stands for the zero byte that ends an entry. A real zero in the literals below
    // would end the string when it is made from a character pointer.
    std::ranges::replace(entries, ';', '\0');
    return extension(14, 1, entries);
  };
  // A null pointer means that no segments are joined. A record counts as a whole: in
  // "A=256;C=256;" the first entry is sound, yet the unknown C keeps A apart as well. Entries out
  // of order, entries given twice, a width of six digits and a missing zero at the end have the
  // same effect.
  const std::pair<std::string, const char*> table[] = {
      {record("A=256;\tB=00256;\t"), "a 256 b 256 "},
      {record("A=256;") + record("B=256;"), "a 256 b 255 B0 4 "},
      {record("A=255;B=256;"), "a 255 a0 8 b 256 "},
      {record("A=99999;B=504;"), nullptr},
      {record("B=256;A=256;"), nullptr},
      {record("A=256;A=256;"), nullptr},
      {record("A=256;C=256;"), nullptr},
      {record("A=256;B=000256;"), nullptr},
      {record("A=256;;;"), nullptr},
      {record("A=256"), nullptr},
  };
  for (const auto& [records, expected] : table) {
    // One case takes 66 cells of 8 bytes: 32 for each string of 255 bytes, and one each for A0 and
    // B0.
    platform::writeFile(path, dictionary + records + kEnd + std::string(66 * 8, 'x'));
    const auto file = open();
    std::string found;
    for (unsigned index = 0; index < file->ColumnCount(); ++index) {
      const DORV_Variable& each = file->GetVariable(index);
      // Lists each variable as its name and width, so one comparison covers the names, the widths
      // and the order.
      found += each.GetName() + (' ' + std::to_string(each.GetType())) + ' ';
    }
    EXPECT_EQ(found, expected ? expected : "a 255 a0 8 b 255 B0 4 ")
        << testing::PrintToString(records);
    // Joining changes the variables but not the bytes of a case, so the same data must give one
    // case every time.
    EXPECT_EQ(casesOf(*file).size(), 1u);
  }

  // Other programs name the segments after the short name, and may list no full one.
  for (const std::string& names : {std::string(), extension(13, 1, "V2_A=remarks")}) {
    // The width of 600 is 252 + 252 + 96, so all three variables must become one column, with or
    // without a long name for the first.
    platform::writeFile(path, header() + variable("V2_A", 255) + variable("V2_A0", 255) +
                                  variable("V2_A1", 96) + names + record("V2_A=600;") + kEnd);
    EXPECT_EQ(open()->ColumnCount(), 1u);
  }
}

TEST_F(DamagedFile, NoCutAndNoChangedByteDoesHarm) {
  // The seed is fixed and the generator's sequence is set by the standard, so a round that fails
  // can be repeated.
  std::mt19937 random(1);
  for (const Form form : kPlainForms) {
    writeSurvey(path, form, 3);
    const std::string whole = platform::readFile(path);
    for (int round = 0; round < 300; ++round) {
      // Each round starts from the intact bytes, so damage doesn't add up.
      std::string bytes = whole;
      const std::size_t place = random() % bytes.size();
      // Every third round, beginning with round 0, cuts the file at the place, which can leave it
      // empty. The others put a random byte there. Both branches are made void because a
      // conditional expression needs them to agree in type.
      round % 3 ? void(bytes[place] = static_cast<char>(random())) : bytes.resize(place);
      platform::writeFile(path, bytes);
      // Which outcome a round has depends on the place it hits, so any number of cases will do,
      // but no other error.
      ASSERT_THAT(ordeal(path, folder.pathOf("copy.sav")),
                  testing::MatchesRegex("120[45]|[0-9]+ cases"))
          << form << ", round " << round;
    }
  }
}

}  // namespace
}  // namespace samples
