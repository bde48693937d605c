// Extending files, passwords, and all that can go wrong while a file is written.
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <functional>
#include <numeric>

#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/datafile/testing/fixture.h"
#include "platform/late_crypto.h"
#include "platform/paths.h"
#include "platform/write_lock.h"
#include "stashroom/scrambler.h"
#include "stashroom/temporary_folders.h"
#include "tests/support/full_disk.h"

namespace {
// How many allocations of this thread still succeed before one fails; negative for all.
thread_local int allocationsLeft = -1;
}  // namespace

#pragma GCC visibility push(default)
// A count of 2 lets two allocations of this thread pass and fails the third. The failing call also
// takes the count from 0 to -1, so exactly one allocation fails and the ones after it succeed
// again. A size of 0 becomes 1, because malloc(0) may return null, which would be taken for a
// failure.
[[gnu::noinline]] void* operator new(std::size_t size) {
  void* const memory = allocationsLeft == 0 ? nullptr : std::malloc(std::max<std::size_t>(size, 1));
  if (allocationsLeft >= 0) --allocationsLeft;
  return memory ? memory : throw std::bad_alloc();
}
// Neither looks at the count nor lowers it, so a caller that can live with null is never made to
// fail.
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return std::malloc(std::max<std::size_t>(size, 1));
}
// Has to be replaced together with operator new: the memory comes from malloc and so must go back
// through free. The sized form below does the same for callers that know the size.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
#pragma GCC visibility pop

#ifdef __SANITIZE_ADDRESS__
// OpenSSL allocates in each of the 600,000 rounds that make a key of a password. The sanitizer's
// allocator needs seconds for that, so here it is left to casedump, which these tests run, too.
extern "C" {
// The names under which glibc offers its own allocator. The sanitizer takes over malloc, realloc
// and free, but not these.
void* __libc_malloc(std::size_t size);
void* __libc_realloc(void* memory, std::size_t size);
void __libc_free(void* memory);
}
namespace {
// The constant exists to make the call during static initialization, before a test can use the
// cipher. OpenSSL accepts other memory functions only as long as it has not allocated anything.
const int cipherAllocates = platform::late::Function<decltype(CRYPTO_set_mem_functions)>(
    "CRYPTO_set_mem_functions")(
    [](std::size_t size, const char*, int) { return __libc_malloc(size); },
    [](void* memory, std::size_t size, const char*, int) { return __libc_realloc(memory, size); },
    [](void* memory, const char*, int) { __libc_free(memory); });
}  // namespace
#endif

namespace samples {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using Writing = DataFileTest;

// The é takes two bytes in UTF-8, so the tests with a password also cover one that is not plain
// ASCII.
constexpr Form kSecret{1, "sésame"};

// Every other one has no code.
std::vector<double> halves(int count, double first = 0) {
  std::vector<double> numbers(count);
  // The exchange hands out the old value and leaves the next one in `first`: halves(4) is 0, 0.5,
  // 1, 1.5, and halves(2, 1.5) is 1.5, 2. A caller can thus continue a sequence by passing count /
  // 2.
  for (double& number : numbers) number = std::exchange(first, first + 0.5);
  return numbers;
}

// As another program has a file that it writes.
platform::File locked(const std::string& path) {
  platform::File file = platform::File::open(path, O_RDWR);
  // The lock covers a single byte at 2^62, far behind any data, so it says who may write without
  // touching the contents. Fields that are not named here are zero, which F_OFD_SETLK demands of
  // l_pid.
  struct flock rightToWrite = {
      .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = off_t{1} << 62, .l_len = 1};
  // A lock of the open file description conflicts with other descriptions even within one process.
  // An ordinary fcntl lock belongs to the process, so the test could not stand in for another
  // program with it.
  EXPECT_EQ(fcntl(file.descriptor(), F_OFD_SETLK, &rightToWrite), 0);
  return file;
}

// Cuts out bytes 92 to 108, where the header has the date and time of writing. Two files that are
// otherwise equal may differ there if the clock moved on between them.
std::string withoutTime(std::string file) { return file.erase(92, 17); }

// Compares bytes and not only values, so fillers, block boundaries and both case counts must also
// come out as if the file had been written in one go.
TEST_F(Writing, AppendingAtAnyPlaceOfABlockGivesTheFileThatOneWritingGives) {
  for (const Form form : kPlainForms) {
    writeNumbers(form, halves(20));
    const std::string whole = withoutTime(platform::readFile(path));
    // A block has eight codes, so 0 to 17 cases reach each place in a block at least twice,
    // including the empty file and blocks that are exactly full at 8 and 16.
    for (int first = 0; first <= 17; ++first) {
      writeNumbers(form, halves(first));
      const auto file = open();
      // With first = 3 the file has 0, 0.5 and 1. This adds 1.5, and the next call adds the 16
      // numbers from 2 on, which makes 20 again. The second append starts from a block that the
      // first has already rewritten.
      addNumbers(*file, halves(1, first / 2.));
      addNumbers(*file, halves(19 - first, first / 2. + 0.5));  // although RowCount is stale
      EXPECT_EQ(numbersOf(*file), halves(20));
      ASSERT_EQ(withoutTime(platform::readFile(path)), whole) << form << " after " << first;
    }
  }
}

TEST_F(Writing, AppendingStartsAtTheTrueEndAndCorrectsBothCounts) {
  // The number of cases stands in two places, in the header and as a 64-bit number in extension
  // record 16. Building both from one argument lets the test see that both are corrected.
  const auto dictionary = [](int count) {
    return header(1, count) + variable("X") + extension(16, 8, numbers<std::int64_t>({count})) +
           kEnd;
  };
  for (const int announced : {-1, 1, 9}) {
    // Small whole numbers are stored as their value plus 100, so 0x65 and 0x66 are the cases 1 and
    // 2. 0xFC ends the cases. The eight e's behind that block are also 0x65 and would read as
    // eight cases of 1 if the end code vanished and they stayed.
    platform::writeFile(path, dictionary(announced) + "\x65\x66\xFC\0\0\0\0\0"s + "eeeeeeee");
    addNumbers(*open(), {3});
    // The 3 becomes 0x67 in place of the end code. From the start of the block the file had 16
    // bytes and now needs 8, so CaseWriter::Finish has to cut off the e's. None of the three
    // announced counts may have any influence on where the new case goes.
    EXPECT_EQ(platform::readFile(path), dictionary(3) + "\x65\x66\x67\0\0\0\0\0"s);
  }
}

TEST_F(Writing, ACallerMayNameTheEncodingButCannotFalsifyTheCount) {
  for (const Form& form : kAllForms) {
    const auto file = newFile(path, form);
    addVariable(*file, "x");
    file->CharacterEncoding("windows-1252");
    // A wrong count from the caller is accepted here without complaint, but what gets stored is
    // the number of cases actually written, which the reopened file shows as 2.
    file->RowCount(99);
    addNumbers(*file, {1, 2});
    auto again = open(form);
    EXPECT_EQ(again->CharacterEncoding(), "windows-1252") << form;
    EXPECT_EQ(again->RowCount(), 2) << form;
    // The same for an extension: the append must neither start after the first case nor store 1 +
    // 1 = 2, but end with three cases.
    again->RowCount(1);
    addNumbers(*again, {3});
    again = open(form);
    EXPECT_EQ(again->RowCount(), 3) << form;
    EXPECT_THAT(numbersOf(*again), ElementsAre(1, 2, 3)) << form;

    again->CharacterEncoding("UTF-8");  // which the cases are not in
    // The label gives Close a reason to write the dictionary, and with it the encoding named
    // above.
    again->SetLabel("new");
    EXPECT_EQ(ERROR_OF(again->Close()), 1209) << form;
    again = open(form);
    // Taking over a whole dictionary doesn't get round the refusal either. The file is opened
    // afresh first, so that the error can't be left over from the attempt before.
    again->CopyDictionary(casebook::testing::Dictionary({{"x", 0}}));
    EXPECT_EQ(ERROR_OF(again->Close()), 1209) << form;
  }
}

TEST_F(Writing, AVariableWithoutANameCostsNobodyARole) {
  // Returns what CommitDictionary reports for a file of an unnamed variable and x, of which only
  // the one at `index` has a role.
  const auto saveWithRoleOf = [&](int index) {
    const auto file = newFile(path, {});
    addVariable(*file, "");
    addVariable(*file, "x");
    file->GetVariable(index).SetRole(DORV_Variable::Role{2});
    return ERROR_OF(file->CommitDictionary());
  };
  EXPECT_EQ(saveWithRoleOf(0), 1504);
  // The result is not compared here. What counts is the next line, which reads the role of x back
  // from the file although its neighbour has no name.
  saveWithRoleOf(1);
  EXPECT_EQ(open()->GetVariable(1).GetRole(), 2);
}

// Collects refusals of many kinds around a single file. `before` is compared only near the end, so
// a step added in between must not complete a write to `path`.
TEST_F(Writing, ARefusalLeavesTheFileAlone) {
  writeNumbers({}, {1, 2});
  const std::string before = platform::readFile(path);
  // Tries to put a new file with two numeric variables in the place of the existing one and
  // returns the error of its dictionary.
  const auto saveWith = [&](const char* first, const char* second) {
    const auto file = newFile(path, {});
    addVariable(*file, first);
    addVariable(*file, second);
    return ERROR_OF(file->CommitDictionary());
  };
  // Names that differ only in upper and lower case count as the same name, which has an error of
  // its own. The names below are refused for their form.
  EXPECT_EQ(saveWith("x", "X"), 1505);
  for (const std::string name : {"a=b", "a\tb", "a:b", "First name", "_x", "#x"})
    EXPECT_EQ(saveWith("x", name.c_str()), 1504);
  // One byte too long: a name may have 64.
  EXPECT_EQ(saveWith("x", std::string(65, 'x').c_str()), 1504);
  // 2^31 is the first count above 2,147,483,647, the largest that a signed 32-bit number can hold.
  EXPECT_THROW(casebook::unitCount(std::size_t{1} << 31, 1), SystemFileException);
  DatasourceAttributes attributes;
  // The blank makes the attribute's name invalid. It is tried on the file first, then taken off
  // again with an empty set and tried on a variable, so that each refusal has only one possible
  // cause.
  attributes.Define("Institute A", {"1"});
  const auto attributed = newFile(path, {});
  attributed->SetAttributes(attributes);
  EXPECT_EQ(ERROR_OF(attributed->CommitDictionary()), 1504);
  attributed->SetAttributes({});
  addVariable(*attributed, "x").SetAttributes(attributes);
  EXPECT_EQ(ERROR_OF(attributed->CommitDictionary()), 1504);
  const auto continuation = newFile(path, {});
  // In this format a width of -1 marks the continuation of a longer text, so it can't stand for a
  // variable by itself.
  addVariable(*continuation, "x", -1);
  EXPECT_EQ(ERROR_OF(continuation->CommitDictionary()), 1209);
  {
    // Made before the lock is taken and written to only while it is held, so the refusal has to
    // come at the first case and not when the object is made.
    const auto late = newFile(path, {});
    addVariable(*late, "x");
    {
      const auto file = open();
      // From here to the end of the block another holder has the right to write. Saving anew,
      // extending an opened file and starting a new one all fail with 1201, while reading goes on
      // as before.
      const platform::File writer = locked(path);
      EXPECT_EQ(saveWith("x", "y"), 1201);
      EXPECT_EQ(ERROR_OF(addNumbers(*file, {3})), 1201);
      EXPECT_EQ(ERROR_OF(addNumbers(*late, {3})), 1201);
      EXPECT_THAT(numbersOf(*file), ElementsAre(1, 2));
      EXPECT_EQ(ERROR_OF(file->CommitDictionary()), 1209);
    }
    // The lock is gone by now, but the object still reports the failure that it met under it.
    // Otherwise a caller who looks only at Close would take the file for written.
    EXPECT_EQ(ERROR_OF(late->Close()), 1201);
    const auto committed = newFile(path, {});
    addVariable(*committed, "x");
    // Settles the dictionary, so the variable inserted next comes too late. The file at `path`
    // still isn't replaced by this, as the comparison near the end shows.
    committed->CommitDictionary();
    committed->InsertVariable(0, DORV_Variable(0));
    EXPECT_EQ(ERROR_OF(addNumbers(*committed, {3})), 1209);
    EXPECT_EQ(ERROR_OF(committed->Close()), 1209);
    // No encoding has this name, and that has its own error, 1204. The failure under the lock
    // doesn't keep the object from getting this far.
    late->CharacterEncoding("windows-125");
    EXPECT_EQ(ERROR_OF(addNumbers(*late, {3})), 1204);
    const auto renamed = open();
    // The cases of an opened file are in its encoding already, so a different name would make new
    // cases disagree with old ones. Only a new file may still choose.
    renamed->CharacterEncoding("windows-1252");
    EXPECT_EQ(ERROR_OF(addNumbers(*renamed, {3})), 1209);
  }
  const auto file = open();
  {
    // The iterator lives until the end of the block and keeps the file in use, which is reason
    // enough to refuse an append through the same object.
    const Cases cases(file->MakeIterator(nullptr));
    EXPECT_EQ(ERROR_OF(addNumbers(*file, {3})), 1209);
    // The message has to tell the user which file it is and why it was refused, not just give a
    // number.
    EXPECT_THAT([&] { addNumbers(*file, {3}); },
                testing::Throws<ErrorText>(testing::Field(
                    &ErrorText::_text, testing::ContainsRegex("survey.sav.*is being read"))));
  }
  // With one more variable a row is longer than the cases in the file. The addition stays in
  // memory: reading through this object still gives what a freshly opened one gives.
  addVariable(*file, "more");
  EXPECT_EQ(ERROR_OF(addNumbers(*file, {3})), 1209);
  EXPECT_EQ(numbersOf(*file), numbersOf(*open()));
  EXPECT_EQ(platform::readFile(path), before);

  // The same file in the other byte order. It can be read, but CaseWriter puts cells down as they
  // are in memory, so an append would mix two orders in one file.
  platform::replaceFile(path, reversed(before));
  EXPECT_EQ(ERROR_OF(addNumbers(*open(), {3})), 1209);
  EXPECT_EQ(platform::readFile(path), reversed(before));
  EXPECT_EQ(ERROR_OF(numbersOf(SystemFileDataSource())), 1201);
}

// Both variables are numeric, so after the move a row has the same size and types as before. Only
// the order has changed, and going by it would show the values of b under a and the reverse.
TEST_F(Writing, AFileWhoseVariablesHaveMovedIsNeitherReadNorExtended) {
  const auto file = newFile(path, {});
  addVariable(*file, "a");
  addVariable(*file, "b");
  const OBS cells[] = {{1}, {2}};
  file->AddRow(cells);
  file->Close();
  const DORV_Variable moved = file->GetVariable(1);
  // First and last index are both included, so this removes b alone. The copy made above brings
  // its description back at the front.
  file->DeleteVariables(1, 1);
  file->InsertVariable(0, moved);
  EXPECT_EQ(ERROR_OF(numbersOf(*file)), 1209);
  EXPECT_EQ(ERROR_OF(file->AddRow(cells)), 1209);
  EXPECT_EQ(ERROR_OF(file->Close()), 1209);
  // The refused Close has left the dictionary on the disk in its old order.
  EXPECT_STREQ(open()->GetVariable(0).GetName(), "a");
}

TEST_F(Writing, AnOpenedFileTakesNeitherAnotherNameNorAnotherPassword) {
  for (const Form& form : {Form{}, kSecret}) {
    writeNumbers(form, {1, 2});
    const auto file = open(form);
    EXPECT_EQ(ERROR_OF(file->SetPassword({})), 1209);
    // An opened object stands for the file that it was opened from. Under another name there are
    // no cases to extend, so both the append and the saving of a label are refused, and the
    // original keeps its two cases without a label.
    file->SetFileSpec(folder.pathOf("copy.sav").c_str());
    EXPECT_EQ(ERROR_OF(addNumbers(*file, {3})), 1209);
    file->GetVariable(0).SetLabel("of the copy");
    EXPECT_EQ(ERROR_OF(file->Close()), 1209);
    EXPECT_EQ(open(form)->GetVariable(0).GetLabel(), nullptr);
    EXPECT_THAT(numbersOf(*open(form)), ElementsAre(1, 2));
  }
}

TEST_F(Writing, ChangesToTheDictionaryAreSavedUntilClose) {
  // A row takes 8 bytes for the number and 32,768 for the padded text, so 130 rows come to 130 ×
  // 32,776 = 4,260,880 bytes in memory.
  constexpr int kCases = 130;  // which fill two zlib blocks
  for (const Form form : kAllForms) {
    SCOPED_TRACE(form);
    auto file = newFile(path, form);
    addVariable(*file, "x");
    addVariable(*file, "essay", 32'767);
    DORV_Case row(*file);
    row.SetColumnValue(1, std::string(32'767, 'x').c_str());
    std::vector<std::string> written;
    for (int number = 0; number < kCases; ++number) {
      row.SetColumnValue(0, number + 0.5);
      file->AddCase(row);
      // The value of column 0 lies at the start of the row, so this copies all cells of the row as
      // raw bytes. Later comparisons then also notice a difference in the padding.
      written.emplace_back(row.GetStringValue(0), sizeof(OBS) * file->GetObsAreaSize());
    }
    // Set only after all cases have been added, so the dictionary grows by some 10,000 bytes while
    // cases already stand behind it.
    const std::string longLabel(10'000, 'x');
    DORV_ValueLabelMap labels(0);
    labels.AddPair(0, "no");
    file->GetVariable(0).SetLabel(longLabel.c_str());
    file->GetVariable(0).SetValueLabels(labels);
    file->SetLabel("late");
    // No Close has been called. Reading through the same object must complete the file first,
    // including the late labels, because the next line opens it while this object still exists.
    EXPECT_TRUE(casesOf(*file) == written);

    file = open(form);
    EXPECT_EQ(file->RowCount(), kCases);
    EXPECT_STREQ(file->GetLabel(), "late");
    EXPECT_EQ(file->GetVariable(0).GetLabel(), longLabel);
    EXPECT_STREQ(DORV_ValueLabelMap(file->GetVariable(0).GetValueLabels()).GetLabel(0), "no");
    // Now the dictionary shrinks by almost as much as it grew, and the cases must come through
    // that unchanged, too.
    file->GetVariable(0).SetLabel("short");
    file->Close();
    EXPECT_TRUE(casesOf(*file) == written);

    file = open(form);
    EXPECT_STREQ(file->GetVariable(0).GetLabel(), "short");
    file->GetVariable(1).SetName("remarks");
    // A new name and a new case in one session: Close has to save both, the case behind the old
    // ones and the name in the dictionary.
    file->AddRow(reinterpret_cast<const OBS*>(written[0].data()));
    file->Close();
    written.push_back(written[0]);
    file->SetLabel("later");
    file->Close();  // although RowCount is stale
    file = open(form);
    EXPECT_EQ(file->RowCount(), kCases + 1);
    EXPECT_STREQ(file->GetLabel(), "later");
    EXPECT_STREQ(file->GetVariable(1).GetName(), "remarks");
    EXPECT_TRUE(casesOf(*file) == written);
  }
}

TEST_F(Writing, EachChangeThroughAReferenceIsSaved) {
  // One file goes through all three changes, each with its own open and Close. The checks at the
  // end therefore also show that a later save keeps what an earlier one stored.
  writeNumbers({}, {1});
  // The plus turns each lambda into a plain function pointer. Without it the three would have
  // different types and could not form one list. None of these changes goes through a setter of
  // the file itself, so Close has to find them by other means.
  for (void (*const change)(DORV_DataSource&) : {
           +[](DORV_DataSource& file) { file.GetVariable(0).Impl()->SetLabel("late"); },
           +[](DORV_DataSource& file) { file.GetDEFormattingInfo().SetInfo("wide"); },
           +[](DORV_DataSource& file) { file.GetTrendsInfo().SetPeriod(true, 12); },
       }) {
    const auto file = open();
    change(*file);
    file->Close();
  }
  const auto file = open();
  bool hasPeriod = false;
  int period = 0;
  file->GetTrendsInfo().GetPeriod(hasPeriod, period);
  EXPECT_STREQ(file->GetVariable(0).GetLabel(), "late");
  EXPECT_EQ(file->GetDEFormattingInfo().GetInfo(), "wide");
  EXPECT_EQ(period, 12);
}

TEST_F(Writing, ADictionaryThatIsCopiedFromAnotherFileIsSaved) {
  const std::string lastYears = folder.pathOf("last.sav");
  // With an empty list only the dictionary is there to be saved, with {2} a case is added as well.
  // The copied dictionary must arrive in both situations.
  for (const std::vector<double>& added : {std::vector<double>{}, {2}}) {
    for (const auto& [name, label, row] : {std::tuple(path, "new", 0), {lastYears, "old", 7}}) {
      const auto file = newFile(name, {});
      addVariable(*file, "x");
      file->SetLabel(label);
      SortIndexInfo index;
      index.SetIndexKeys({{0, 0, 0}});
      // The two files have the same key but find it in different rows, 0 here and 7 in last year's
      // file. After the copy the 7 would point behind the one or two cases of the survey.
      index.SetIndex({{"1", row}});
      file->SetSortIndexInfo(index);
      addNumbers(*file, {1});
    }
    const auto file = open();
    file->CopyDictionary(SystemFileDataSource(lastYears, "", false));
    addNumbers(*file, added);
    EXPECT_STREQ(open()->GetLabel(), "old") << added.size();
    // But where a case is found is a matter of the cases.
    EXPECT_EQ(open()->GetSortIndexInfo()->GetIndex().at(0).GetRowIndex(), 0);
  }
}

TEST_F(Writing, ADescriptionGetsTheValuesOfTheVariableThatHadItsNameLast) {
  // Two numbers and a text, in the order in which the stored cases have them. The changes below
  // refer to the variables by these positions.
  const casebook::testing::Columns columns = {{"income", 0}, {"age", 0}, {"phone", 16}};
  casebook::testing::Dictionary lastYears(columns);
  lastYears.GetVariable(0).SetLabel("a month");
  using Change = std::function<void(SystemFileDataSource&)>;
  const Change close = [](auto& file) { file.Close(); };
  const Change copy = [&](auto& file) { file.CopyDictionary(lastYears); };
  // Assigns a single description from last year's dictionary, where `copy` replaces them all at
  // once.
  const auto describe = [&](int index) -> Change {
    return [&, index](auto& file) { file.GetVariable(index) = lastYears.GetVariable(index); };
  };
  const auto rename = [](int index, const char* name) -> Change {
    return [=](auto& file) { file.GetVariable(index).SetName(name); };
  };
  // Goes by way of a third name: income becomes x, age becomes income, x becomes age. Each name
  // then belongs to the other variable's values, so a later copy by name would describe the wrong
  // column.
  const Change swapNames = [&](auto& file) {
    for (const auto& step : {rename(0, "x"), rename(1, "income"), rename(0, "age")}) step(file);
  };
  // Same name, same width, same position, and yet a new variable: its values are not those that
  // the file has for the deleted one.
  const Change renewPhone = [](auto& file) {
    file.DeleteVariables(2, 2);
    addVariable(file, "phone", 16);
  };
  // Puts age before income. Both are numbers, so nothing but the names tells that the descriptions
  // no longer match the stored columns.
  const Change copyOfAnotherOrder = [](auto& file) {
    file.CopyDictionary(casebook::testing::Dictionary({{"age", 0}, {"income", 0}, {"phone", 16}}));
  };
  const Change describeAsTelephone = [](auto& file) {
    file.CopyDictionary(casebook::testing::Dictionary({{"income", 0}, {"age", 0}, {"tel", 16}}));
  };
  // Has one variable too many. Removing index 1 leaves income, age, phone, which fits the file.
  // Removing index 2 leaves income, more, phone, and `more` would get the ages.
  const Change copyWithMore = [](auto& file) {
    file.CopyDictionary(
        casebook::testing::Dictionary({{"income", 0}, {"more", 0}, {"age", 0}, {"phone", 16}}));
  };
  const auto remove = [](int index) -> Change {
    return [=](auto& file) { file.DeleteVariables(index, index); };
  };
  // Applied after `copyOfAnotherOrder` it turns age, income, phone back into income, age, phone.
  // That is why the row with this step ends without an error.
  const Change moveSecondToFront = [](auto& file) {
    const DORV_Variable moved = file.GetVariable(1);
    file.DeleteVariables(1, 1);
    file.InsertVariable(0, moved);
  };
  // Takes the description of phone, calls it remarks and gives it to a variable made after phone
  // is deleted. `make` decides whether the new one is built from the description or gets it by
  // assignment; neither may inherit the telephone numbers.
  const auto usePhoneForRemarks = [](auto make) -> Change {
    return [=](auto& file) {
      DORV_Variable remarks = file.GetVariable(2);
      remarks.SetName("remarks");
      file.DeleteVariables(2, 2);
      make(file, remarks);
    };
  };
  const auto insert = [](auto& file, auto& remarks) { file.MakeVariable(remarks); };
  const auto assign = [](auto& file, auto& remarks) { file.MakeVariable(16) = remarks; };
  const Change renewPhoneAsDescribed = [&](auto& file) {
    file.DeleteVariables(2, 2);
    file.MakeVariable(lastYears.GetVariable(2));
  };
  // Restores the deleted variable from a copy of the file's own dictionary. It counts as the same
  // one again, unlike a new variable that merely looks like it.
  const Change undoDeletion = [](auto& file) {
    DataFreeDataSource before;
    before.CopyDictionary(file);
    file.DeleteVariables(2, 2);
    file.CopyDictionary(before);
  };
  // Gives age everything that income has, its name included, so the names clash until a later step
  // renames the second. Only by way of its old name does it get back to its own values.
  const Change describeAsFirst = [](auto& file) { file.GetVariable(1) = file.GetVariable(0); };
  const Change renewIdentity = [](auto& file) { file.GetVariable(2).NewID(); };
  // An error of 0 means that Close succeeds. The steps run in the order given on one opened file,
  // and where `close` stands among them, the dictionary saved there is what later steps are
  // measured against.
  const struct {
    int error;
    std::vector<Change> changes;
  } table[] = {
      {0, {rename(0, "q1"), close, rename(0, "income"), close, copy}},
      {0, {rename(0, "q1"), close, rename(0, "income"), close, describe(0)}},
      {0, {copy, close, rename(0, "q1")}},
      {1209, {swapNames, close, copy}},
      {1209, {swapNames, close, describe(0)}},
      {1209, {copy, close, swapNames, close, copy}},
      {1209, {copy, close, renewPhone}},
      {1209, {copy, close, renewPhoneAsDescribed}},
      {0, {copy, undoDeletion, copy}},
      {1209, {describeAsTelephone, renewPhone}},
      {1209, {usePhoneForRemarks(insert)}},
      {1209, {usePhoneForRemarks(assign)}},
      {1209, {copyWithMore}},
      {0, {copyWithMore, remove(1)}},
      {1209, {copyWithMore, remove(2)}},
      {1209, {copyOfAnotherOrder}},
      {0, {copyOfAnotherOrder, moveSecondToFront, rename(1, "years")}},
      {0, {copyOfAnotherOrder, copy, rename(0, "q1")}},
      {0, {copyOfAnotherOrder, rename(0, "income"), rename(1, "age")}},
      {1209,
       {copyOfAnotherOrder, rename(0, "income"), rename(1, "age"), close, copyOfAnotherOrder}},
      // The same without a Close between.
      {0, {copy, rename(0, "q1"), rename(0, "Income"), copy}},
      {0, {copy, rename(0, "q1"), copy}},
      {0, {describe(0), rename(0, "q1")}},
      {0, {renewIdentity, rename(2, "mobile")}},
      {0, {describeAsFirst, rename(1, "age"), rename(1, "q2")}},
      {1209, {describeAsFirst, rename(1, "q2")}},
      {1209, {swapNames, copy}},
      {1209, {rename(0, "q1"), describe(0)}},
      {1209, {copy, renewPhone}},
      {1209, {describe(2), renewPhone}},
      {1209, {describe(2), close, renewPhone}},
      {1209, {renewIdentity, renewPhone}},
  };
  for (const auto& row : table) {
    // Names the row by its index in the table, as the changes themselves can't be printed.
    SCOPED_TRACE(&row - table);
    {
      // Every row begins with a fresh file. It needs a case, because without stored values there
      // would be nothing that a description could be wrong about.
      const auto file = newFile(path, {});
      casebook::testing::addColumns(*file, columns);
      file->AddCase(DORV_Case(*file));
      file->Close();
    }
    const auto file = open();
    for (const Change& change : row.changes) change(*file);
    EXPECT_EQ(ERROR_OF(file->Close()), row.error);
  }
}

TEST_F(Writing, AResultWithoutCasesReplacesAnOlderOne) {
  writeNumbers({}, {1, 2});
  const auto file = newFile(path, {});
  addVariable(*file, "y");
  file->Close();
  EXPECT_THAT(numbersOf(*open()), ElementsAre());
  EXPECT_STREQ(open()->GetVariable(0).GetName(), "y");
  // An object without a name that has nothing to save can be closed without an error.
  SystemFileDataSource().Close();
}

TEST_F(Writing, ADictionaryThatFindsNoRoomLeavesTheOldFile) {
  for (const Form form : kAllForms) {
    writeNumbers(form, halves(45));
    const std::string before = platform::readFile(path);
    const std::string label(5000, 'x');
    const auto file = open(form);
    file->GetVariable(0).SetLabel(label.c_str());
    // Goes through free space from nothing up to the old file plus the new label. The steps are
    // ten times as wide with a password, as a key then has to be made for each attempt.
    for (std::size_t room = 0; room < before.size() + label.size();
         room += form.password ? 4999 : 499) {
      {
        // The shortage ends with this block, so the comparisons after it run on a disk with room.
        const support::FullDisk disk(room);
        ASSERT_THAT(ERROR_OF(file->Close()), testing::AnyOf(1201, 1202)) << form << " at " << room;
      }
      ASSERT_EQ(platform::readFile(path), before) << form << " at " << room;
      ASSERT_EQ(numbersOf(*file), halves(45));
    }
    // The same object that has failed in all rounds before. It must still know its change and be
    // able to save it.
    file->Close();
    EXPECT_EQ(open(form)->GetVariable(0).GetLabel(), label);
    EXPECT_EQ(numbersOf(*open(form)), halves(45));
  }
}

TEST_F(Writing, ChangesToTheDictionaryThatComeTooLateAreRefused) {
  const auto closeAfter = [&](auto change) {
    const auto file = newFile(path, {});
    addVariable(*file, "x");
    addVariable(*file, "code", 3);
    file->AddCase(DORV_Case(*file));
    change(*file);
    // Once cases are written even the same password is refused, so it makes no difference what is
    // passed.
    EXPECT_EQ(ERROR_OF(file->SetPassword(file->GetPassword())), 1209);
    return ERROR_OF(file->Close());
  };
  EXPECT_EQ(closeAfter([](auto& file) { addVariable(file, "y"); }), 1209);
  // Widths of 3 and 5 both fit into one cell of eight bytes, so the row would keep its size. The
  // type is still fixed as soon as there is a case.
  EXPECT_EQ(closeAfter([](auto& file) { file.GetVariable(1).SetType(5); }), 1209);
  // The new variable has the same width and place as the old, and yet the stored codes are not its
  // remarks.
  const auto replaceCode = [](auto& file) {
    file.DeleteVariables(1, 1);
    addVariable(file, "remark", 3);
  };
  EXPECT_EQ(closeAfter(replaceCode), 1209);
  EXPECT_EQ(closeAfter([](auto& file) { file.GetVariable(0).SetName("code"); }), 1505);
  // The refused Close of the last attempt has completed the file all the same: it has its case,
  // under the dictionary from before the change.
  const auto file = open();
  EXPECT_EQ(file->RowCount(), 1);
  EXPECT_STREQ(file->GetVariable(0).GetName(), "x");

  file->AddCase(DORV_Case(*file));
  file->GetVariable(0).SetName("First name");
  try {
    file->Close();
    ADD_FAILURE();
  } catch (const ErrorText& error) {
    // The user has to learn that only the change to the dictionary is lost. The reopened file
    // confirms it with two cases, the old one and the new one.
    EXPECT_THAT(error._text, testing::EndsWith("Its cases are complete."));
  }
  EXPECT_EQ(open()->RowCount(), 2);
  file->GetVariable(0).SetName("x");

  file->GetVariable(0).SetLabel("label");
  // The cases are being read through this object for the rest of the test, so its label can't be
  // saved.
  const Cases cases(file->MakeIterator(nullptr));
  EXPECT_EQ(ERROR_OF(file->Close()), 1209);
  // Opened while the process works in another encoding than the file. A new label would then be in
  // the wrong encoding for the dictionary, so saving is refused.
  const InEncoding japanese("windows-932");
  const auto foreign = open();
  foreign->SetLabel("label");
  EXPECT_EQ(ERROR_OF(foreign->Close()), 1209);
}

TEST_F(Writing, ATextIsStoredAsItIsOrRefusedIfItIsPlainlyInAnotherEncoding) {
  // The columns are the encoding of the file, that of the process, the text, and whether it is
  // refused. Refusal depends on the bytes alone: "Köln" in UTF-8 doesn't go into a windows-1252
  // file, but with the single byte F6 it does, even from a UTF-8 process.
  const std::tuple<const char*, const char*, const char*, bool> table[] = {
      {"windows-1252", "UTF-8", "Köln", true},
      {"windows-1252", "UTF-8", "Москва", true},
      {"windows-1252", "UTF-8", "K\xF6ln", false},
      {"windows-1252", "UTF-8", "caf\xE9", false},  // ends like a longer character's beginning
      {"US-ASCII", "UTF-8", "Köln", true},
      {"windows-1252", "Shift_JIS", "Th\xE9 et caf\xE9", false},  // of which one blank remains
      {"gb18030", "UTF-8", "女", true},
      {"gb18030", "UTF-8", "\xC3\xA8", false},                       // a cat, or an "è"
      {"gb18030", "UTF-8", "\xEC\xB3\xBC\xC3", false},               // Fiji, or a "쳼" and more
      {"windows-1251", "UTF-8", "\xCD\xB3", false},                  // "no" in Ukrainian
      {"windows-1251", "UTF-8", "\xCB\xB2\xCC\xB2\xD2\xB2", false},  // "limit", too
      {"Shift_JIS", "UTF-8", "\xE4\xBB\x8E\x71", false},             // the name Riko
      {"Shift_JIS", "UTF-8", "\xCC\xBC\xDE\xB2 \xD5\xB7", false},    // Fujii Yuki
      {"UTF-8", "windows-1252", "Köln", false},
      {"UTF-8", "windows-1252", "K\xF6ln", true},
  };
  for (const auto& [ofFile, ofProcess, text, isRefused] : table) {
    SCOPED_TRACE(text + " in "s + ofFile);
    {
      const InEncoding writer(ofFile);
      const auto file = newFile(path, {});
      addVariable(*file, "town", 12);
      file->Close();
    }
    const InEncoding process(ofProcess);
    const auto file = open();
    TempFileDataStore store(file.get());  // has its encoding
    const std::unique_ptr<ProcedureDataStorage> pass(store.MakeIterator(0, nullptr));
    // The second form has 15 bytes for a field of 12. What is too much consists of blanks, so it
    // must be treated exactly like the text without them.
    for (const std::string& given : {text + ""s, padded(text, 15)}) {
      // Four ways to the same field. They have to agree, or the check could be passed by simply
      // choosing another one.
      const std::function<void()> setters[] = {
          [&] { pass->SetColumnValue(0, given.data(), std::ssize(given)); },
          [&] { CaseValue(*pass, 0).SetValue(given.c_str()); },
          [&] { DORV_DataCell(store, 0, *pass) = given.c_str(); },
          [&] { DORV_Case(*file, pass->GetObsPointer(0)).SetColumnValue(0, given.c_str()); }};
      for (const auto& set : setters) {
        // Clears the field, so that after a refusal it must be blank and can't show the text from
        // the way tried before.
        pass->InitCase();
        EXPECT_EQ(ERROR_OF(set()), isRefused ? 1209 : 0);
        EXPECT_EQ(std::string(pass->GetStringValue(0), 12), padded(isRefused ? "" : text, 12));
      }
    }
  }

  // A copied dictionary may name no encoding, and the default code page is not the active one.
  const InEncoding western("windows-1252"), process("UTF-8");
  SaveFile copy(path.c_str(), nullptr, false);
  copy.CopyDictionary(casebook::testing::Dictionary({{"town", 12}}));
  DORV_Case row(copy);
  row.SetColumnValue(0, "Köln");
  // The ö takes two bytes in UTF-8, so the word has five.
  EXPECT_EQ(std::string(row.GetStringValue(0), 5), "Köln");
}

TEST_F(Writing, AFileNamesNoEncodingThatItsTextsPlainlyAreNotIn) {
  const casebook::testing::Dictionary survey({{"town", 8}});
  DORV_Case row(survey);
  row.SetColumnValue(0, "Köln");
  // The encoding is named after the dictionary has been copied, as the copy would otherwise
  // replace it. The step then brings in the text, and a refusal may come from the step itself or
  // from Close.
  const auto save = [&](const char* encoding, const auto& step) {
    SaveFile file(path.c_str(), nullptr, false);
    file.CopyDictionary(survey);
    file.CharacterEncoding(encoding);
    step(file);
    file.Close();
  };
  // Each step puts UTF-8 text into a different part of the file: labels, names, missing values,
  // sets, attributes, documents, cases. The last one adds an empty case first, so the label comes
  // when cases are already written.
  const std::function<void(SystemFileDataSource&)> steps[] = {
      [](auto& file) { file.SetLabel("Köln"); },
      [](auto& file) { file.GetVariable(0).SetName("größe"); },
      [](auto& file) { file.GetVariable(0).SetLabel("größe"); },
      [](auto& file) { file.GetVariable(0).SetMissingValues("weiß n."); },
      [](auto& file) {
        DORV_ValueLabelMap labels(8);
        labels.AddPair("Koeln", "Köln");
        file.GetVariable(0).SetValueLabels(labels);
      },
      [](SystemFileDataSource& file) {
        VariableSet places("$größe", VariableSet::kCategorySet);
        places.AddVariableName("town");
        SaveVariableSets({places}, file, kMultipleResponseSets);
      },
      [](auto& file) {
        DatasourceAttributes attributes;
        attributes.Define("source", {"Köln"});
        file.GetVariable(0).SetAttributes(attributes);
      },
      [](auto& file) {
        DSDocument note;
        note.AddLine("Köln");
        SaveDocuments({note}, file);
      },
      [&](auto& file) { file.AddCase(row); },
      [&](auto& file) {
        file.AddCase(DORV_Case(survey));
        file.GetVariable(0).SetLabel("größe");
      },
  };
  for (const auto& step : steps) {
    EXPECT_EQ(ERROR_OF(save("windows-1252", step)), 1209) << &step - steps;
    // The same step under the right name must succeed. This shows that the refusal came from the
    // encoding and not from the step.
    save("UTF-8", step);
  }

  const std::string western = folder.pathOf("western.sav");
  SaveSystemFile(western.c_str(), CodePageDataSource(*open(), "windows-1252", nullptr), 1);
  SystemFileDataSource file(western, "", false);
  // The reverse of the situation above: texts in windows-1252 that claim to be UTF-8. Neither
  // saving the source nor copying its dictionary into a new file may pass that on.
  file.CharacterEncoding("UTF-8");
  EXPECT_EQ(ERROR_OF(SaveSystemFile(path.c_str(), file, 1)), 1209);
  EXPECT_EQ(ERROR_OF(save("UTF-8", [&](auto& other) { other.CopyDictionary(file); })), 1209);

  save("UTF-8", [](auto& file) {  // texts that their fields have cut within a character
    // Nine bytes in UTF-8, of which the field keeps eight, so the value ends with the first half
    // of the ü.
    file.GetVariable(0).SetMissingValues("Gartenbü");
    // 118 dashes and two bytes make 120, and E2 80 is the beginning of a character of three bytes.
    file.GetVariable(0).SetLabel((std::string(118, '-') + "\xE2\x80").c_str());
    DSDocument note;
    // The C3 is the 80th byte of its line and the BC opens the next, so an ü is split between two
    // lines. Checked line by line, both would look damaged.
    note.AddLine(std::string(79, '-') + "\xC3");
    note.AddLine("\xBC");
    SaveDocuments({note}, file);
  });
}

TEST_F(Writing, ADictionaryInAnotherEncodingIsOnlySavedWithCasesInPlainAscii) {
  const std::string copy = folder.pathOf("copy.sav");
  // "Koeln" has the same bytes in both encodings. "Köln" has five in UTF-8 and four in
  // windows-1252, so its cases would not fit a dictionary that names the other encoding.
  for (const auto& [text, error] : {std::pair("Koeln", 0), {"Köln", 1209}}) {
    TempFileDataStore utf8;
    addVariable(utf8, "town", 8);
    DORV_Case row(utf8);
    row.SetColumnValue(0, text);
    utf8.AddCase(row);
    utf8.Close();
    SaveSystemFile(path.c_str(), utf8, 1);
    // Shows the data of `utf8` in windows-1252, so the second file gets its texts in that
    // encoding.
    const CodePageDataSource western(utf8, "windows-1252", nullptr);
    SaveSystemFile(copy.c_str(), western, 1);
    const auto file = open(), other = std::make_unique<SystemFileDataSource>(copy, "", false);
    DORV_CProjection projection(*file, std::array{0U}.data(), 1);
    // In each pair the dictionary is in the other encoding than the cases. The sources are an
    // opened file, a projection of one, and a store in memory of its own.
    const std::pair<DORV_DataSource*, const DORV_DataSource*> table[] = {{other.get(), file.get()},
                                                                         {&projection, &western},
                                                                         {file.get(), &western},
                                                                         {&utf8, &western}};
    for (const auto& [source, dictionary] : table) {
      const std::string out = folder.pathOf("out.sav");
      SaveSystemFile(out.c_str(), *source, 1);
      const std::string before = platform::readFile(out);
      source->CopyDictionary(*dictionary);
      EXPECT_EQ(ERROR_OF(SaveSystemFile(out.c_str(), *source, 1)), error);
      // Works both ways: after a refusal the earlier output must be untouched, and after a success
      // it must have changed, as the new dictionary names another encoding.
      EXPECT_EQ(platform::readFile(out) == before, error != 0);
    }
  }
}

TEST_F(Writing, AVariableOfAFileInAnotherEncodingIsNotSavedWithItsTextsAsTheyAre) {
  const auto save = [&](const DORV_Variable& variable) {
    SaveFile file(folder.pathOf("copy.sav").c_str(), nullptr, false);
    file.MakeVariable(variable);
    return ERROR_OF(file.Close());
  };
  // Changes the display width of the copy, so it is no longer identical to the variable in its
  // file and must still be recognised as coming from there.
  const auto saveVariableOf = [&](const DORV_DataSource& source) {
    DORV_Variable copy(source.GetVariable(0));
    copy.SetDisplayWidth(20);
    return save(copy);
  };
  // Hands over nothing but the text. The new variable has no tie to the file, so only the bytes of
  // the label can give the encoding away.
  const auto saveLabelOf = [&](const DORV_DataSource& source) {
    DORV_Variable another(0);
    another.SetName("another");
    another.SetLabel(source.GetVariable(0).GetLabel());
    return save(another);
  };
  // Declared outside the block because it must outlive the western encoding of the process. The
  // same object is then asked under both encodings and gives 0 first and 1209 later.
  std::unique_ptr<SystemFileDataSource> old;
  {
    const InEncoding western("windows-1252");
    const auto file = newFile(path, {});
    addVariable(*file, "size").SetLabel(active("Größe").c_str());
    file->Close();
    old = open();
    EXPECT_EQ(saveVariableOf(*old), 0);
  }
  EXPECT_EQ(saveVariableOf(*old), 1209);
  EXPECT_EQ(saveVariableOf(*open()), 1209);
  EXPECT_EQ(saveLabelOf(*open()), 1209);
  {
    const InEncoding western("windows-1252");
    EXPECT_EQ(saveLabelOf(UTF8DataSource(*open(), "windows-1252", nullptr)), 1209);
  }
  // Here the source converts to UTF-8 and the process works in UTF-8, so the texts are already
  // what the new file needs.
  EXPECT_EQ(saveVariableOf(UTF8DataSource(*open(), "windows-1252", nullptr)), 0);
  // One that names no encoding, or a wrong one, has nothing better.
  platform::writeFile(path, header() + numbers({2, 0, 1, 0, 0x050802, 0x050802}) +
                                padded("SIZE", 8) + counted("Gr\xF6sse  ") + kEnd);
  EXPECT_EQ(saveVariableOf(*open()), 0);
}

TEST_F(Writing, TextsThatAFileHasInAnotherEncodingThanItNamesAreKept) {
  {
    const auto file = newFile(path, {});
    addVariable(*file, "größe", 8).SetLabel("Länge");
    DORV_Case row(*file);
    row.SetColumnValue(0, "Köln");
    file->AddCase(row);
    file->Close();
    // Makes a file that misstates its encoding by exchanging the record that names it. The texts
    // and the case stay in UTF-8 as they were written.
    std::string bytes = platform::readFile(path);
    const std::string named = extension(20, 1, "UTF-8");
    bytes.replace(bytes.find(named), named.size(), extension(20, 1, "windows-1252"));
    platform::writeFile(path, bytes);
  }
  const std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)> shown(
      SystemFileDataSource::GetSystemFile(path, "", false, nullptr), DeleteLine);
  // `shown` stands at the end of a line of sources, and its parent gives the texts without that
  // last step. The custom deleter is there to release the whole line.
  const DORV_DataSource& file = *shown->GetParentSource();
  const std::string copy = folder.pathOf("copy.sav");
  // Copies by hand what the other ways copy in one call, and adds a label of its own on top of the
  // file's texts.
  const auto copyWithLabel = [&](const char* label) {
    SaveFile out(copy.c_str(), nullptr, false);
    out.CopyDictionary(file);
    out.CharacterEncoding("windows-1252");
    out.SetLabel(label);
    for (const Cases cases(file.MakeIterator(nullptr)); cases->NextCase();)
      out.AddCase(cases->GetCase());
    out.Close();
  };
  // The ways lead through the file itself, a store, a view in another code page and a copy case by
  // case. The loop expects the same name, label and case from all of them.
  const std::function<void()> ways[] = {
      [&] { SaveSystemFile(copy.c_str(), file, 1); },
      [&] { SaveSystemFile(copy.c_str(), TempFileDataStore(&file), 1); },
      [&] { SaveSystemFile(copy.c_str(), CodePageDataSource(*shown, "windows-1252", nullptr), 1); },
      [&] { copyWithLabel("K\xF6ln"); },
  };
  for (const auto& save : ways) {
    SCOPED_TRACE(&save - ways);
    save();
    const SystemFileDataSource saved(copy, "", false);
    EXPECT_EQ(saved.CharacterEncoding(), "windows-1252");
    EXPECT_STREQ(saved.GetVariable(0).GetName(), "größe");
    EXPECT_STREQ(saved.GetVariable(0).GetLabel(), "Länge");
    EXPECT_THAT(casesOf(saved), ElementsAre(testing::StartsWith("Köln   ")));
  }
  // Old texts are carried along although they contradict the named encoding, but a new one in
  // UTF-8 is refused. In `ways` the same word passes because it is given as windows-1252.
  EXPECT_EQ(ERROR_OF(copyWithLabel("Köln")), 1209);
}

TEST_F(Writing, AnExceptionLeavesNoPartOfANewFile) {
  // Uncompressed, a number takes 8 bytes, so the cases alone need 800,000. Cut at 500,003 bytes
  // the file still yields tens of thousands of cases before reading fails, and the copy is well
  // under way by then.
  writeNumbers({0}, halves(100'000));
  platform::writeFile(path, platform::readFile(path).substr(0, 500'003));
  const std::string copy = folder.pathOf("copy.sav");
  EXPECT_EQ(ERROR_OF(SaveSystemFile(copy.c_str(), *open(), 1)), 1205);
  EXPECT_THAT(platform::listFolder(folder.path()), ElementsAre("survey.sav"));

  // This time something already exists under the name, if only an empty file. It must be neither
  // filled nor removed.
  platform::writeFile(copy, "");
  for (const Form form : kAllForms) {
    const auto save = [&] {
      const auto file = newFile(copy, form);
      addVariable(*file, "x");
      for (const double number : halves(100'000))
        file->AddRow(reinterpret_cast<const OBS*>(&number));
      // The exception destroys `file` without a Close. Its destructor must not complete the file
      // then, or a partial result would pass for a whole one.
      throw std::runtime_error("the caller's");
    };
    EXPECT_THROW(save(), std::runtime_error);
    EXPECT_EQ(platform::readFile(copy).size(), 0u) << form;
  }
}

TEST_F(Writing, AFailedSaveCostsTheStoreNoCases) {
  const auto save = [&](const DORV_DataSource& source) {
    return ERROR_OF(SaveSystemFile(path.c_str(), source, 1));
  };
  writeNumbers({0}, {1, 2, 3});
  const auto survey = open();
  const TempFileDataStore store(survey.get()), shown(survey.get());
  const CodePageDataSource view(shown, "UTF-8", nullptr);
  for (const DORV_DataSource* source :
       std::initializer_list<const DORV_DataSource*>{&store, &view}) {
    // Held for one attempt only. The second loop saves from the same sources, which must still
    // have all three cases after the failure.
    const platform::File writer = locked(path);
    EXPECT_EQ(save(*source), 1201);
  }
  for (const DORV_DataSource* source :
       std::initializer_list<const DORV_DataSource*>{&store, &view}) {
    EXPECT_EQ(save(*source), 0);
    EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 2, 3));
  }

  const std::string cut = folder.pathOf("cut.sav");
  // Two whole numbers followed by three bytes of a third, so the damage shows only after two good
  // cases.
  const std::string bytes = header() + variable("X") + kEnd + numbers<double>({1, 2}) + "\1\2\3";
  platform::writeFile(cut, bytes);
  const SystemFileDataSource damaged(cut, "", false);
  TempFileDataStore copy(&damaged);
  // Must fail the second time as well. If the store took the two cases it got for all there are, a
  // repeated save would succeed and replace the good file.
  for (int again = 0; again < 2; ++again) EXPECT_EQ(save(copy), 1205);
  EXPECT_EQ(ERROR_OF(copy.Close()), 1205);
  EXPECT_THAT(numbersOf(*open()), ElementsAre(1, 2, 3));
}

TEST_F(Writing, CasesAreNeverAddedToAFileThatHasBeenReplaced) {
  writeNumbers({}, {1, 2});
  const auto file = open();
  const std::string other = header() + variable("A") + variable("B") + kEnd;
  // Another file now has the name, while the object still knows the dictionary with X. A case of
  // one number would not fit the two variables found there.
  platform::replaceFile(path, other);
  EXPECT_EQ(ERROR_OF(addNumbers(*file, {3})), 1209);
  EXPECT_EQ(platform::readFile(path), other);

  // Nor is one undone that somebody else has written while cases were added, as by cp.
  const auto late = open();
  // Two cells, since `late` has been opened from the file with A and B.
  const OBS cells[2] = {};
  late->AddRow(cells);
  // Overwrites the contents while an added case is not completed yet. Restoring the old end of the
  // file now would damage what the other program has written, so Close gives up and leaves it.
  platform::writeFile(path, other + other);
  EXPECT_EQ(ERROR_OF(late->Close()), 1209);
  EXPECT_EQ(platform::readFile(path), other + other);
}

TEST_F(Writing, ADiskThatFillsAtAnyByteIsReportedAgainAndAgain) {
  for (const Form form : kPlainForms) {
    writeNumbers(form, halves(30));
    const std::size_t size = platform::readFile(path).size();
    // Tries every amount of space short of the full size, byte by byte, so the failure falls into
    // the header, the dictionary, the cases and the final steps in turn.
    for (std::size_t room = 0; room < size; ++room) {
      const auto file = newFile(path, form);
      addVariable(*file, "x");
      {
        const support::FullDisk disk(room);
        ASSERT_EQ(ERROR_OF(addNumbers(*file, halves(30))), 1202) << form << " at " << room;
      }
      // There is room again, but part of the data is lost. Both Close and a further append have to
      // go on reporting 1202 instead of completing a file with a gap.
      ASSERT_EQ(ERROR_OF(file->Close()), 1202);
      ASSERT_EQ(ERROR_OF(addNumbers(*file, {1})), 1202);
    }
  }
}

TEST_F(Writing, WhereverMemoryIsShortTheFileHasTheCasesThatWereToldOrIsTheOldOne) {
  const Form form{2};
  bool isShort = true;
  // Lets the first allocation fail, then the second, and so on, until a run needs fewer than it is
  // allowed.
  for (int allocations = 0; isShort; ++allocations) {
    writeNumbers(form, {-1});
    auto file = newFile(path, form);
    for (const char* name : {"x", "y"}) addVariable(*file, name);
    addVariable(*file, "text", 300);
    DORV_Case row(*file);
    std::vector<double> told;
    // Makes room beforehand, so that the push_back below doesn't allocate and the failure can only
    // fall on the code under test.
    told.reserve(3);
    const auto succeeds = [](auto step) {
      try {
        step();
        return true;
      } catch (...) {
        return false;
      }
    };
    allocationsLeft = allocations;
    for (const double number : {0.5, 1.5, 2.5}) {
      for (const int column : {0, 1}) row.SetColumnValue(column, number);
      // Only a case whose AddCase returned normally counts as told to the caller.
      if (succeeds([&] { file->AddCase(row); })) told.push_back(number);
    }
    // Only one allocation fails in each run, so a second Close has all the memory it needs. It may
    // succeed, but then with exactly the cases in `told`.
    const bool isClosed = succeeds([&] { file->Close(); }) || succeeds([&] { file->Close(); });
    // A negative count means that the failure has occurred, so there may be a later place to try.
    // If 5 are allowed and the run needs 3, the count is 2 and the loop ends. The exchange also
    // lifts the limit before the checks allocate.
    isShort = std::exchange(allocationsLeft, -1) < 0;
    file.reset();
    // There are just two permitted outcomes: the new file with the cases that were accepted, or
    // the old one with its single -1.
    ASSERT_EQ(numbersOf(*open()), isClosed ? told : std::vector<double>{-1}) << allocations;
  }
}

TEST_F(Writing, AnAppendThatFailsLeavesTheOldFile) {
  for (const Form form : kPlainForms) {
    writeNumbers(form, halves(45));
    // The size with all 45 numbers. Rooms from the old size up to one byte less than this make the
    // append fail at each byte that it adds.
    const std::size_t grown = platform::readFile(path).size();
    writeNumbers(form, halves(5));
    const std::string before = platform::readFile(path);
    for (std::size_t room = before.size(); room < grown; ++room) {
      const support::FullDisk disk(room);
      // Five halves end with 2, so the 40 new ones continue at 2.5.
      ASSERT_EQ(ERROR_OF(addNumbers(*open(), halves(40, 2.5))), 1202) << form << " at " << room;
      // By the time of the failure the last block may already be overwritten. The comparison holds
      // only if CaseWriter::takeBack has restored it, cut off the rest and put the old count back.
      ASSERT_EQ(platform::readFile(path), before) << form << " at " << room;
    }
  }
}

TEST_F(Writing, OnlyTheRightPasswordOpensAnUnchangedFile) {
  writeNumbers({2, kSecret.password}, {1, 2});
  chmod(path.c_str(), 0440);
  // The file was written with level 2 but reports 1 when it has a password. The read-only mode set
  // above must not hinder opening it.
  EXPECT_EQ(open(kSecret)->GetCompressionLevel(), 1);
  EXPECT_EQ(ERROR_OF(open()), 1214);
  EXPECT_EQ(ERROR_OF(open({1, "wrong"})), 1213);
  // A missing file is reported as such, even when a password is given that would be wrong anyway.
  EXPECT_EQ(ERROR_OF(SystemFileDataSource(path + "x", "wrong", false)), 1201);

  char scrambled[32];
  StringMerge_DORV(kSecret.password, scrambled, nullptr);
  // The third argument is false for the scrambled password and true for the plain one, but the
  // answer is right in both cases. It therefore doesn't simply repeat that argument.
  EXPECT_TRUE(SystemFileDataSource(path, scrambled, false).GetPasswordMangled());
  EXPECT_FALSE(SystemFileDataSource(path, kSecret.password, true).GetPasswordMangled());

  const std::string bytes = platform::readFile(path);
  // These fields stay readable, since the number of rounds is needed before there is a key. The
  // letters with which a plain file begins must not occur anywhere.
  EXPECT_TRUE(bytes.starts_with(numbers<std::int64_t>({28}) + "ENCRYPTEDSAV" +
                                numbers<std::int64_t>({21, 0}) + "TBC1" + numbers({600'000})));
  EXPECT_EQ(bytes.find("$FL2"), bytes.npos);
  chmod(path.c_str(), 0640);
  // Byte 20 is the lowest of the 21, as 8 + 12 bytes come before it. Byte 43 is the highest of the
  // 600,000, and flipping its lowest bit makes 17,377,216 rounds. The third place lies 40 bytes
  // before the end. A change at any of them gives the same error as a wrong password.
  for (const std::size_t place : {std::size_t{20}, std::size_t{43}, bytes.size() - 40}) {
    std::string changed = bytes;
    changed[place] ^= 1;
    platform::replaceFile(path, changed);
    EXPECT_EQ(ERROR_OF(open(kSecret)), 1213) << place;
  }
}

TEST_F(Writing, AnEncryptedFileIsTheOldOrTheNewOne) {
  writeNumbers(kSecret, {1, 2});
  const std::string before = platform::readFile(path), link = folder.pathOf("link.sav");
  chmod(path.c_str(), 0640);
  {
    const auto file = open(kSecret);
    const support::FullDisk disk(before.size() + 4);  // room for the working copy alone
    EXPECT_EQ(ERROR_OF(addNumbers(*file, {3.5})), 1202);
  }
  // The child adds a case and kills itself, so no destructor and no cleanup of its own can run.
  // The parent waits before it compares, or it might look too early.
  if (fork() == 0) {
    const auto file = open(kSecret);
    const OBS cell{3.5};
    file->AddRow(&cell);
    raise(SIGKILL);
  }
  wait(nullptr);
  EXPECT_EQ(platform::readFile(path), before);

  ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);
  // Saving through the link must replace the file that it points to. The link itself stays in the
  // folder, and the file keeps the permissions 0640 that were set above.
  SystemFileDataSource linked(link, kSecret.password, false);
  addNumbers(linked, {3.5});
  EXPECT_THAT(numbersOf(*open(kSecret)), ElementsAre(1, 2, 3.5));
  struct stat facts;
  stat(path.c_str(), &facts);
  EXPECT_EQ(facts.st_mode & 0777, 0640u);
  EXPECT_THAT(platform::listFolder(folder.path()), ElementsAre("link.sav", "survey.sav"));
  // The folder of a made-up temporary name is the one where working copies go. It must be empty
  // even after the disk that filled up and the child that was killed.
  const std::string workingFolder(platform::folderOf(FormTempName("any", nullptr)));
  EXPECT_THAT(platform::listFolder(workingFolder), ElementsAre());
}

TEST_F(Writing, TheEncryptedStreamServesCallersOfItsOwn) {
  ExtNameStr name, password;
  name.SetU8(path);
  password.SetU8("secret");
  const std::string start = header() + variable("X") + kEnd, more = numbers({7.});
  // The first round creates the file, the second opens it again and appends 7, the only case. The
  // streams are closed in between, so appending has to start from what is stored.
  for (const auto& [mode, bytes] : {std::pair{"wb", start}, {"ab", more}}) {
    CryptFileStream stream(name, password, mode);
    EXPECT_EQ(stream.Write(bytes.data(), bytes.size()), bytes.size());
    EXPECT_TRUE(stream.Good() && stream.Flush() && stream.EndOfFile() && stream.Close());
  }
  CryptFileStream stream(name, password, "rb");
  double last = 0;
  // Goes directly to the first byte that the second round added. Positions are those of the plain
  // text, as if there were no encryption.
  stream.Seek(std::ssize(start), SeekFromStart);
  EXPECT_EQ(stream.Read(&last, sizeof last), sizeof last);
  EXPECT_EQ(last, 7);
  // A stream opened for reading takes no bytes and says so by its count. It also refuses to be
  // opened a second time.
  EXPECT_EQ(stream.Write("x", 1), 0u);
  EXPECT_EQ(stream.GetNameStr().GetU8(), path);
  EXPECT_FALSE(stream.Open(path.c_str(), "rb"));

  platform::WriteLock another;
  ASSERT_TRUE(another.take(path, false));
  // While another has the right to write, appending is impossible but reading isn't. Only after
  // `keepReadersOut` does opening for reading fail as well.
  EXPECT_FALSE(CryptFileStream(name, password, "ab").Good());
  EXPECT_TRUE(CryptFileStream(name, password, "rb").Good());
  ASSERT_TRUE(another.keepReadersOut());
  EXPECT_FALSE(CryptFileStream(name, password, "rb").Good());
}

}  // namespace
}  // namespace samples
