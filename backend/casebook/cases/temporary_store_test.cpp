// The temporary store with its pass and its failures, what it stands on, and the key search.
#include "casebook/temporary_store.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <functional>
#include <thread>

#include "backend/casebook/cases/testing/stores.h"
#include "casebook/case_values.h"
#include "casebook/encoding_views.h"
#include "casebook/group_coding.h"
#include "casebook/in_memory_file.h"
#include "casebook/projection.h"
#include "casebook/sparse_index.h"
#include "casebook/temporary_file.h"
#include "tests/support/full_disk.h"

namespace casebook::testing {
namespace {

// The row follows from its number alone, so a reader in any thread can work out what a case must
// hold. Row 47 is "47", seven x and "5". The text has 0 to 19 characters and so stays within the
// width of 20.
Row numberedRow(int number) {
  return {std::to_string(number), std::string(number % 20, 'x'), std::to_string(number % 7)};
}

struct NumberedStore : Store {
  explicit NumberedStore(int rows) : Store({{"id", 0}, {"text", 20}, {"small", 0}}) {
    for (int row = 0; row < rows; ++row) add(numberedRow(row));
  }
};

// The mode outlives a single test, so TearDown sets it back to 0; otherwise what runs next would
// inherit mode 1.
class EitherCompression : public ::testing::TestWithParam<std::int32_t> {
  void SetUp() override { compress(GetParam()); }
  void TearDown() override { compress(0); }
  static void compress(std::int32_t mode) {
    std::int64_t status = 0;
    SETZCOMPRESSION(&mode, &status);
  }
};
INSTANTIATE_TEST_SUITE_P(TemporaryStore, EitherCompression, ::testing::Values(0, 1));

TEST_P(EitherCompression, EightThreadsSeekAtRandom) {
  constexpr int kRows = 5000;
  NumberedStore store(kRows);
  store.Close();
  // The threads share the store but nothing else: each has its own dice and its own iterator. An
  // ASSERT leaves only this lambda, so one failing thread doesn't stop the others.
  auto read = [&](int stride) {
    Dice dice;
    const Cases cases(store.MakeIterator(nullptr));
    for (int step = 0, row = 0; step < 300; ++step, ++row) {
      // After the loop's ++row, `row` is the case that would come next. So the four targets are
      // reading on, reading the last case again, a jump by the thread's stride, and a random case.
      const int targets[] = {row, row - 1, row + stride, dice.below(kRows)};
      // Adding kRows first keeps the remainder from being negative: -1 becomes 4999, and 5000 + 64
      // wraps round to 64.
      row = (targets[dice.below(4)] + kRows) % kRows;
      ASSERT_TRUE(cases->Seek(row) && cases->NextCase());
      ASSERT_EQ(currentRow(*cases), numberedRow(row));
      ASSERT_EQ(cases->Tell(), row + 1);
    }
  };
  // Declared after the store and the lambda, the vector is destroyed before them, and a jthread
  // joins when destroyed. So no thread can outlive what it reads.
  std::vector<std::jthread> threads;
  for (int thread = 1; thread <= 8; ++thread) threads.emplace_back(read, thread * thread);
}

TEST_P(EitherCompression, AFullDiskIsNeverFewerRows) {
  constexpr int kRows = 1200;
  Dice dice;
  std::vector<OBS> noise(1000);  // So wide that the file's buffer fills twice.
  // A seventh plus 0.1 is never a whole number, so no value here is a small integer that could be
  // stored in fewer bytes.
  for (OBS& value : noise) value = cell(dice.below(INT_MAX) / 7.0 + 0.1);
  // A row is 1000 cells of 8 bytes, so all 1200 come to 9'600'000 bytes. The sizes run from no
  // room at all to about twice what is needed.
  for (const rlim_t room : {0, 1, 5000, 4'000'000, 4'190'208, 8'000'000, 9'600'000, 20'000'000}) {
    Store store({{"noise", 8000}});
    int error = 0;
    {
      // The limit holds for this block only. What follows runs with room again, so an error that
      // still appears there has been remembered by the store.
      const support::FullDisk disk(room);
      error = errorOf([&] {
        for (int row = 0; row < kRows; ++row) store.AddRow(noise.data());
        store.Close();
      });
    }
    if (error == 0) {
      // A room of up to 5000 must fail and one of 20'000'000 must do. Those between may go either
      // way, but without an error every row has to be there.
      EXPECT_GT(room, 5000U);
      EXPECT_EQ(std::ssize(rowsOf(store)), kRows);
      continue;
    }
    EXPECT_LT(room, 20'000'000U);
    EXPECT_EQ(error, 1002);
    EXPECT_EQ(errorOf([&] { store.Close(); }), 1002) << "although there is room again";
    EXPECT_EQ(errorOf([&] { rowsOf(store); }), 1002);
  }
}

TEST(TemporaryStore, APassThatFailsAtItsEndSaysSoLater) {
  NumberedStore parent(10);
  parent.Close();
  TempFileDataStore store(&parent);
  {
    const support::FullDisk disk(20);
    // The rows come from the parent, so the reader gets all ten though the file can't take them.
    // The failure is kept, and Close and later reads report it.
    EXPECT_EQ(errorOf([&] { rowsOf(store); }), 0);
  }
  EXPECT_EQ(errorOf([&] { store.Close(); }), 1002);
  EXPECT_EQ(errorOf([&] { rowsOf(store); }), 1002);
}

TEST(TemporaryStore, AShortFileIsAnErrorAndNoEnd) {
  for (const off_t length : {0, 3, 100}) {
    // Each length needs a new store, since a file once cut stays cut.
    NumberedStore store(100);
    store.Close();
    // Finds the store's file among the open descriptors of this process. The link's own name is
    // the descriptor's number, which ftruncate takes. Comparing only the beginning of the target
    // also works for a file that has been unlinked, where Linux puts " (deleted)" at the end.
    for (const auto& link : std::filesystem::directory_iterator("/proc/self/fd"))
      if (read_symlink(link).filename().string().starts_with("cache")) {
        ASSERT_EQ(ftruncate(std::stoi(link.path().filename()), length), 0);
      }
    EXPECT_EQ(errorOf([&] { rowsOf(store); }), 1003);
    const Cases cases(store.MakeIterator(nullptr));
    // Whether Seek or NextCase notices the missing bytes is left open; either may throw. What must
    // not happen is a plain false, which would look like the end of the data.
    EXPECT_EQ(errorOf([&] { cases->Seek(99), cases->NextCase(); }), 1003);
  }
}

TEST(TemporaryStore, EndsAtItsLastRowAndReadsItAgain) {
  NumberedStore store(5);
  // The iterator is made without a Close before it and finds the store loaded. From then on a
  // further row is refused.
  const Cases cases(store.MakeIterator(nullptr));
  EXPECT_TRUE(store.IsLoaded());
  EXPECT_EQ(errorOf([&] { store.add({}); }), 1209);
  // With five rows the valid targets are 0 to 4. The one just past the last is refused too, and
  // isn't taken for a place at the end.
  EXPECT_FALSE(cases->Seek(5) || cases->Seek(-1));
  for (int again = 0; again < 2; ++again) {
    ASSERT_TRUE(cases->Seek(4));
    // Seek alone doesn't change Tell; only the next NextCase does. So it is 0 in the first round,
    // and in the second still the 5 left from reading row 4.
    EXPECT_EQ(cases->Tell(), again * 5);
    ASSERT_TRUE(cases->NextCase());
    EXPECT_EQ(currentRow(*cases), numberedRow(4));
    EXPECT_FALSE(cases->NextCase());
  }
  EXPECT_EQ(rowsOf(NumberedStore(0)), Rows());
  // Rows without columns still count: three empty rows come back as three.
  EXPECT_EQ(rowsOf(Store({}, Rows(3))), Rows(3));
}

TEST(TemporaryStore, APassWritesEachCaseAsItsCallerAsks) {
  const Store parent({{"a", 0}}, {{"1"}, {"2"}, {"3"}, {"4"}, {"5"}});
  TempFileDataStore store(&parent);
  addColumns(store, {{"b", 0}});
  {
    const std::unique_ptr<ProcedureDataStorage> pass(store.MakeIterator(1, nullptr));
    // Changes the case just read, but only in the pass's own buffer. Whether the store gets the
    // change depends on the call that follows: after UpdateCase or InsertCase it does, and with
    // neither the parent's values are stored.
    auto readAndChange = [&](double value) {
      ASSERT_TRUE(pass->NextCase());
      pass->SetColumnValue(0, -value);
      pass->SetColumnValue(1, value);
    };
    readAndChange(10);
    readAndChange(20);
    pass->UpdateCase();
    readAndChange(30);
    pass->InsertCase();
    readAndChange(40);
    // Four cases have been read, but the current one isn't counted yet. In a store that is already
    // loaded, Tell counts a case as soon as it has been read.
    EXPECT_EQ(pass->Tell(), 3);
  }
  // The pass stopped before case 5, so the store ends with four rows. Having let go of its parent,
  // it can't fetch the fifth later.
  EXPECT_EQ(store.GetParentSource(), nullptr);
  EXPECT_EQ(rowsOf(store), (Rows{{"1", "."}, {"-20", "20"}, {"-30", "30"}, {"4", "."}}));

  // The first reading is the pass that fills the store, and the second must give the same rows
  // again.
  TempFileDataStore cache(&parent);
  EXPECT_EQ(rowsOf(cache), rowsOf(parent));
  EXPECT_EQ(rowsOf(cache), rowsOf(parent));
}

TEST(TemporaryStore, HasTheCasesItWasGivenAndNotItsParents) {
  const Store parent({{"a", 0}}, {{"1"}, {"2"}, {"3"}, {"4"}, {"5"}});
  // One store is given chosen cases, one is closed with none, and one is read only in part. None
  // of them may make up the rest from the parent afterwards.
  TempFileDataStore some(&parent), none(&parent), looking(&parent);
  for (Cases cases(parent.MakeIterator(nullptr)); cases->NextCase();)
    if (cases->GetNumericValue(0) > 3) some.AddCase(cases->GetCase());
  EXPECT_EQ(rowsOf(some), (Rows{{"4"}, {"5"}}));
  EXPECT_EQ(rowsOf(some), (Rows{{"4"}, {"5"}}));
  none.Close();
  EXPECT_EQ(rowsOf(none), Rows());

  {
    const Cases cases(looking.MakeIterator(nullptr));
    for (int row = 0; row < 3; ++row) EXPECT_TRUE(cases->NextCase());
    // While one pass is filling the store, a second reader is refused, since the rows aren't
    // complete. When the block ends the pass, the three cases read so far are the store's content.
    EXPECT_EQ(errorOf([&] { rowsOf(looking); }), 1209);
  }
  EXPECT_EQ(rowsOf(looking), (Rows{{"1"}, {"2"}, {"3"}}));

  TempFileDataStore interrupted(&parent);
  // Here the exception destroys the iterator, not an ordinary end of the block. The store must
  // tell the two apart: `looking` keeps its three rows, but this one reports an error instead of
  // offering one row as if that were all.
  const auto readAndThrow = [&] {
    const Cases cases(interrupted.MakeIterator(nullptr));
    cases->NextCase();
    throw std::runtime_error("the caller's");
  };
  // A pass reads the parent's cases, so it can't change those of the store.
  EXPECT_EQ(
      errorOf([&] { std::unique_ptr<ProcedureDataStorage>(looking.MakeIterator(0u, nullptr)); }),
      1209);

  TempFileDataStore refused(&parent);
  refused.DeleteVariables(0, 0);
  EXPECT_EQ(errorOf([&] { rowsOf(refused); }), 1209);
  // The refused reading isn't forgotten: Close reports it too, and doesn't leave a store that
  // seems to have been empty.
  EXPECT_EQ(errorOf([&] { refused.Close(); }), 1209);

  EXPECT_THROW(readAndThrow(), std::runtime_error);
  EXPECT_EQ(errorOf([&] { interrupted.Close(); }), 1209);
  EXPECT_EQ(errorOf([&] { rowsOf(interrupted); }), 1209);
}

TEST(DataSource, NeverShowsAVariableTheCellsOfAnother) {
  const Store parent({{"a", 0}, {"b", 0}, {"text", 8}}, {{"1", "2", "three"}});
  const Cases cases(parent.MakeIterator(nullptr));
  ASSERT_TRUE(cases->NextCase());
  // After each of these changes, a variable would find cells that belong to another or have
  // another form. A text of 8 fills one cell of 8 bytes. As type 0 or 1 it still would, so the
  // size of the row gives nothing away; with 9 it needs two, and what follows shifts.
  const std::function<void(DORV_DataSource&)> changes[] = {
      [](DORV_DataSource& source) {  // moves a variable
        const DORV_Variable moved = source.GetVariable(1);
        source.DeleteVariables(1, 1);
        source.InsertVariable(0, moved);
      },
      [](DORV_DataSource& source) {  // replaces one
        source.DeleteVariables(0, 0);
        source.MakeVariable(0);
      },
      [](DORV_DataSource& source) { source.DeleteVariables(0, 0); },
      [](DORV_DataSource& source) { source.GetVariable(2).SetType(0); },
      [](DORV_DataSource& source) { source.GetVariable(2).SetType(1); },
      [](DORV_DataSource& source) { source.GetVariable(2).SetType(9), source.MakeVariable(0); },
  };
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    // The three stand at different stages when the change comes: `filled` has a row of its own,
    // `passed` would still read its parent's, and `emptied` is offered a case only afterwards.
    TempFileDataStore filled(&parent), emptied(&parent), passed(&parent);
    filled.AddCase(cases->GetCase());
    DORV_CProjection projection(parent, std::array{0U, 1U, 2U}.data(), 3);
    CodePageDataSource view(parent, "windows-1252", nullptr);
    for (DORV_DataSource* source :
         std::initializer_list<DORV_DataSource*>{&filled, &passed, &projection, &view}) {
      change(*source);
      EXPECT_EQ(errorOf([&] { rowsOf(*source); }), 1209);
    }
    change(emptied);
    EXPECT_EQ(errorOf([&] { emptied.AddCase(cases->GetCase()); }), 1209);
  }

  // Variables put at the end are allowed both before and after the first case, because the cells
  // of the others stay where they are. They read as missing or blank.
  TempFileDataStore longer(&parent);
  addColumns(longer, {{"new", 0}, {"blank", 12}});
  longer.AddCase(cases->GetCase());
  longer.MakeVariable(0);
  EXPECT_EQ(rowsOf(longer), (Rows{{"1", "2", "three", ".", "", "."}}));
}

TEST(DataSource, AppendedVariablesAreMissingInEachCase) {
  Store store({{"a", 0}, {"text", 8}}, {{"1", "one"}, {"2", "two"}});
  UTF8DataSource view(store, "windows-1252", nullptr);
  // The arrays live only to the end of their statements, so this works only as long as the
  // projections don't keep the pointers.
  DORV_CProjection listed(store, std::array{1U, 0U}.data(), 2);
  DORV_CProjection moved(store, std::array{0, 1}.data());
  // The store comes last, so that each view is read while its parent still has two columns.
  for (DORV_DataSource* source :
       std::initializer_list<DORV_DataSource*>{&view, &listed, &moved, &store}) {
    SCOPED_TRACE(source->ColumnCount());
    addColumns(*source, {{"flag", 0}, {"note", 12}});
    // The iterator works in an area supplied by its caller. It has to be measured after the
    // columns were added, or there would be no room for them, and it must outlive the iterator.
    std::vector<OBS> area(source->GetObsAreaSize());
    const Cases cases(source->MakeIterator(area.data()));
    while (cases->NextCase()) {
      EXPECT_EQ(currentRow(*cases)[2], ".");
      EXPECT_EQ(currentRow(*cases)[3], "");
      // These values must not reach the next case: the second one is expected to show "." and ""
      // again.
      cases->SetColumnValue(2, 1);
      cases->SetColumnValue(3, "noted");
    }
  }
}

TEST(DataSource, MayDescribeAVariableAnewButShowsNoNewOneItsValues) {
  const Columns columns = {{"a", 0}, {"b", 0}, {"text", 8}};
  const Store parent(columns, {{"1", "2", "three"}});
  const Cases cases(parent.MakeIterator(nullptr));
  ASSERT_TRUE(cases->NextCase());
  // The new text takes the old one's place and width, so the cells fit as well as before. Only the
  // variable's identity shows that the values aren't its own, and with the name "text" not even
  // the name does.
  const auto replaceText = [](DORV_DataSource& source, const char* name) {
    source.DeleteVariables(2, 2);
    source.MakeVariable(8).SetName(name);
  };
  // Has the same names and forms, but its variables were made separately from those of the parent.
  const Store lastYears(columns);
  const struct {
    // With 0 the source must still give exactly the parent's rows, not merely avoid an error.
    int error;
    std::function<void(DORV_DataSource&)> run;
  } changes[] = {
      {0, [](auto& source) { source.GetVariable(0).NewID(); }},
      {0, [](auto& source) { source.GetVariable(1).SetID(LocallyUniqueID(1 << 20, 0)); }},
      {0, [](auto& source) { source.GetVariable(2).SetName("renamed"); }},
      {0, [](auto& source) { (source.GetVariable(1) = DORV_Variable(0)).SetName("B"); }},
      {0,
       [](auto& source) {
         // A variable made from a copy of the deleted one counts as that variable, even under
         // another name.
         const DORV_Variable copy = source.GetVariable(2);
         source.DeleteVariables(2, 2);
         source.MakeVariable(copy).SetName("copy");
       }},
      {0,
       [&](auto& source) {
         source.CopyDictionary(lastYears);
         source.GetVariable(2).SetName("renamed");
       }},
      {0,
       [&](auto& source) {
         // When all variables are replaced, those of the same names and forms may describe the
         // cases, like another file's dictionary. A single one replaced among the old ones, as
         // further down, may not.
         source.DeleteVariables(0, 2);
         addColumns(source, columns);
       }},
      {0,
       [&](auto& source) {
         // The dictionary saved in `before` still fits the cases. Putting it back undoes the
         // replacement made in between.
         source.GetVariable(2) = lastYears.GetVariable(2);
         DataFreeDataSource before;
         before.CopyDictionary(source);
         replaceText(source, "new");
         source.CopyDictionary(before);
       }},
      {0,
       [&](auto& source) {
         // This list never described the source's cases, so its new "text" is as good a match by
         // name as last year's. Below, the list is first copied from the source itself, and there
         // the same replacement is refused.
         DataFreeDataSource list;
         list.CopyDictionary(lastYears);
         replaceText(list, "text");
         source.CopyDictionary(list);
       }},
      {1209, [](auto& source) { source.GetVariable(1) = DORV_Variable(0); }},
      {1209,
       [&](auto& source) {
         // Swaps the names of the first two variables by way of "x". Last year's dictionary has
         // "a" first, but by now "a" is the name of the second cell, so its descriptions would
         // land on the wrong values.
         source.GetVariable(0).SetName("x");
         source.GetVariable(1).SetName("a");
         source.GetVariable(0).SetName("b");
         source.CopyDictionary(lastYears);
       }},
      {1209, [&](auto& source) { replaceText(source, "new"); }},
      {1209, [&](auto& source) { replaceText(source, "text"); }},
      {1209,
       [&](auto& source) {
         // Another dictionary with the right names doesn't turn the new text into the one the
         // cases were written with.
         replaceText(source, "text");
         source.CopyDictionary(lastYears);
       }},
      {1209,
       [&](auto& source) {
         source.GetVariable(2) = lastYears.GetVariable(2);
         replaceText(source, "text");
       }},
      {1209,
       [&](auto& source) {
         // The new variable looks like the deleted one, but is made from last year's, not from a
         // copy of the source's own as above.
         source.GetVariable(2) = lastYears.GetVariable(2);
         source.DeleteVariables(2, 2);
         source.MakeVariable(lastYears.GetVariable(2));
       }},
      {1209,
       [&](auto& source) {
         // In the end the names and forms are again a, b and text, and two of the variables are
         // the old ones described anew. The first is new all the same and must not show the old
         // values.
         source.DeleteVariables(0, 0);
         for (int index : {0, 1}) source.GetVariable(index) = lastYears.GetVariable(index + 1);
         DORV_Variable anew(0);
         anew.SetName("a");
         source.InsertVariable(0, anew);
       }},
      {1209,
       [&](auto& source) {
         Store changed(columns);
         changed.CopyDictionary(source);
         replaceText(changed, "text");
         source.CopyDictionary(changed);
       }},
      {1209,
       [](auto& source) {
         // With descriptions and names both replaced, only the order and the types are left, and
         // these aren't enough.
         for (int index = 0; index < 3; ++index) {
           source.GetVariable(index) = DORV_Variable(source.GetVariable(index).GetType());
           source.GetVariable(index).SetName(("v" + std::to_string(index)).c_str());
         }
       }},
  };
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    Store filled(columns, rowsOf(parent));
    // The change isn't made to this one itself; it has to notice what happened to the store below
    // it.
    DORV_CProjection above(filled, std::array{0U, 1U, 2U}.data(), 3);
    DORV_CProjection projection(parent, std::array{0U, 1U, 2U}.data(), 3);
    TempFileDataStore added(&parent), passed(&parent);
    for (DORV_DataSource* source :
         std::initializer_list<DORV_DataSource*>{&filled, &projection, &added, &passed})
      change.run(*source);
    EXPECT_EQ(errorOf([&] { added.AddCase(cases->GetCase()); }), change.error);
    for (const DORV_DataSource* source :
         std::initializer_list<const DORV_DataSource*>{&filled, &above, &projection, &passed})
      EXPECT_EQ(errorOf([&] { EXPECT_EQ(rowsOf(*source), rowsOf(parent)); }), change.error);
  }
}

TEST(DataSource, TakesCasesOfAnotherOriginOnlyIfEverythingAgrees) {
  const Store other({{"Age", 0}, {"town", 10}}, {{"1", "Sète"}});
  const Cases cases(other.MakeIterator(nullptr));
  ASSERT_TRUE(cases->NextCase());
  // The offered case has "Age" and a "town" of width 10. Names are compared without regard to
  // case, and further variables at the end do no harm, but order and width must agree for adding.
  // Describing is less strict: a town of 11 can be put over values of 10, one of 9 can't.
  const struct {
    Columns columns;
    const char* named;  // in the refusal; null if there is none
    bool canDescribe;   // its cases, when put over them
  } table[] = {
      {{{"AGE", 0}, {"town", 10}}, nullptr, true},
      {{{"age", 0}, {"town", 10}, {"more", 3}}, nullptr, true},
      {{{"town", 10}, {"age", 0}}, "\"Age\"", false},
      {{{"income", 0}, {"town", 10}}, "\"Age\"", false},
      {{{"age", 0}, {"town", 9}}, "\"town\"", false},
      {{{"age", 0}, {"town", 11}}, "\"town\"", true},
      {{{"age", 0}}, "\"town\"", false},
      {{}, "\"Age\"", false},
  };
  for (const auto& [columns, named, canDescribe] : table) {
    SCOPED_TRACE(columns.size());
    Store store(columns);
    std::string refusal;
    try {
      store.AddCase(cases->GetCase());
    } catch (const ErrorText& error) {
      EXPECT_EQ(error._number, 1209);
      refusal = error._text;
    }
    // An empty pattern matches any text, so for the accepted cases it is the row count below that
    // decides.
    EXPECT_THAT(refusal, ::testing::HasSubstr(named ? named : ""));
    EXPECT_EQ(store.RowCount(), named ? 0 : 1);
    Store relabelled({{"Age", 0}, {"town", 10}}, {{"1", "Sète"}});
    relabelled.CopyDictionary(store);
    EXPECT_EQ(errorOf([&] { rowsOf(relabelled); }), canDescribe ? 0 : 1209);
  }

  const ActiveEncoding western("windows-1252");
  // Both stores are seen through a UTF-8 view, and the cells lie alike in view and store. A case
  // with text is still refused, while one that has only numbers is taken.
  Store store({{"code", 2}}), numbers({{"age", 0}});  // which fit in a cell, in UTF-8 too
  const UTF8DataSource view(store, "windows-1252", nullptr);
  const DORV_Case row(view);
  EXPECT_EQ(errorOf([&] { store.AddCase(row); }), 1209);
  const UTF8DataSource numbersView(numbers, "windows-1252", nullptr);
  numbers.AddCase(DORV_Case(numbersView));
}

TEST(DataSource, IsNotFilledByAPassThatBeganWithOtherVariables) {
  const Store survey({{"id", 0}, {"age", 0}, {"income", 0}}, {{"1", "40", "2500"}});
  TempFileDataStore result(&survey);
  const std::unique_ptr<ProcedureDataStorage> pass(result.MakeIterator(0, nullptr));
  // Moves age to the end, so that the order is id, income, age, while the pass still holds 1, 40,
  // 2500. Writing that row as it stands would make 40 the income.
  const DORV_Variable age = result.GetVariable(1);
  result.DeleteVariables(1, 1);
  result.MakeVariable(age);
  ASSERT_TRUE(pass->NextCase());
  EXPECT_EQ(errorOf([&] { pass->UpdateCase(); }), 1209);
}

TEST(DataSource, TakesNoCaseThatWasKeptWhileItsVariablesMoved) {
  Store survey({{"id", 0}, {"age", 0}, {"income", 0}}, {{"1", "40", "2500"}});
  const Cases cases(survey.MakeIterator(nullptr));
  ASSERT_TRUE(cases->NextCase());
  const DORV_Case kept = cases->GetCase();
  survey.GetVariable(1).SetName("years");
  // A new name leaves the cells alone, so the kept case still fits. After the deletion its second
  // cell, the age of 40, would stand where the income is now.
  TempFileDataStore(&survey).AddCase(kept);
  survey.DeleteVariables(1, 1);
  EXPECT_EQ(errorOf([&] { TempFileDataStore(&survey).AddCase(kept); }), 1209);
}

TEST(DataSource, TakesACaseByWhereItsOwnVariablesLie) {
  const Columns columns = {{"id", 0}, {"age", 0}, {"income", 0}};
  Store survey(columns, {{"1", "40", "2500"}});
  const auto deleteAge = [](DORV_DataSource& source) { source.DeleteVariables(1, 1); };

  Store early(columns);
  const DORV_Case madeBefore(early);
  deleteAge(early);
  EXPECT_EQ(errorOf([&] { early.AddCase(madeBefore); }), 1209);

  // Has id, income and monthly: three numbers, as in the survey, but in other roles. The number of
  // cells therefore can't show that a case tied to the survey's iterator doesn't fit.
  TempFileDataStore another(&survey);
  deleteAge(another);
  another.MakeVariable(0).SetName("monthly");
  const DORV_Case filled(another);
  const Cases cases(filled.MakeIterator(&survey));
  EXPECT_EQ(errorOf([&] { another.AddCase(filled); }), 1209);

  // But a dictionary that has lost a variable can still describe new cases, and find the others in
  // the old ones.
  const Cases own(survey.MakeIterator(nullptr));
  ASSERT_TRUE(own->NextCase());
  deleteAge(survey);
  // The iterator is older than the deletion. Variable 1 is now the income, and it must be found in
  // the third cell of the old row, not in the second, which holds 40.
  EXPECT_EQ(own->GetNumericValue(1), 2500);
  TempFileDataStore result(&survey);
  result.AddCase(DORV_Case(survey));
  EXPECT_EQ(rowsOf(result), (Rows{{".", "."}}));
}

TEST(DataSource, TakesAnotherSurveysCasesByNameHoweverItsDescriptionsAreUsed) {
  const Store lastYears({{"id", 0}, {"income", 0}, {"age", 0}}, {{"1", "2500", "40"}}),
      sameOrder({{"id", 0}, {"age", 0}, {"income", 0}}, {{"2", "41", "2600"}});
  // Gives a variable the description of another but leaves it its name, and returns the identity
  // it had before, so that the caller can restore it.
  const auto describe = [](DORV_DataSource& survey, int index, const DORV_Variable& other) {
    const std::string name = survey.GetVariable(index).GetName();
    const LocallyUniqueID own = survey.GetVariable(index).GetID();
    survey.GetVariable(index) = other;
    survey.GetVariable(index).SetName(name.c_str());
    return own;
  };
  const auto errorOfCases = [](IndependentDataStore& result, const Store& from) {
    const Cases cases(from.MakeIterator(nullptr));
    EXPECT_TRUE(cases->NextCase());
    return errorOf([&] { result.AddCase(cases->GetCase()); });
  };
  for (const bool hasOwnIdentities : {false, true}) {
    Store survey({{"id", 0}, {"age", 0}, {"income", 0}});
    for (int index : {1, 2}) {
      // Age now has the description of last year's income, and income that of its age. Going by
      // descriptions, last year's rows would seem to fit place by place, with 2500 as the age. The
      // names forbid it, with or without identities of their own.
      const LocallyUniqueID own = describe(survey, index, lastYears.GetVariable(index));
      if (hasOwnIdentities) survey.GetVariable(index).SetID(own);
    }
    EXPECT_EQ(errorOfCases(survey, lastYears), 1209);
    EXPECT_EQ(errorOfCases(survey, sameOrder), 0);
  }
  Store survey({{"id", 0}, {"age", 0}, {"income", 0}});
  describe(survey, 2, sameOrder.GetVariable(1));
  EXPECT_EQ(errorOfCases(survey, sameOrder), 0);

  // A common description doesn't make one variable of two.
  survey.CopyDictionary(sameOrder);
  survey.GetVariable(2).SetName("net");
  EXPECT_EQ(errorOfCases(survey, sameOrder), 1209);

  // Nor does one that was made like another.
  Store nextYears({{"id", 0}, {"age", 0}}), lastYearsNames({});
  // Rent is made from the income, so by its description its 650 could pass for an income. Its own
  // name keeps it out.
  nextYears.MakeVariable(sameOrder.GetVariable(2)).SetName("rent");
  nextYears.add({"1", "42", "650"});
  lastYearsNames.CopyDictionary(sameOrder);
  EXPECT_EQ(errorOfCases(lastYearsNames, nextYears), 1209);

  // Both views have the same names in the same places.
  DORV_CProjection men(sameOrder, std::array{0U, 1U, 2U}.data(), 3),
      women(sameOrder, std::array{0U, 2U, 1U}.data(), 3);
  for (DORV_DataSource* view : std::initializer_list<DORV_DataSource*>{&men, &women}) {
    view->GetVariable(1).SetName("own");
    view->GetVariable(2).SetName("partners");
  }
  // Own and partners go by the view's names. Traced back to the variables beneath, the women's
  // values would be swapped and the row would read 2, 41, 2600.
  TempFileDataStore persons(&men);
  const Cases ofWomen(women.MakeIterator(nullptr));
  ASSERT_TRUE(ofWomen->NextCase());
  persons.AddCase(ofWomen->GetCase());
  EXPECT_EQ(rowsOf(persons), (Rows{{"2", "2600", "41"}}));

  // A pass groups the ages, and keeps the exact ones under another name.
  TempFileDataStore grouped(&sameOrder);
  // Now the old variable is called age_exact and a new one has the name age. A store that expects
  // age can't know which is meant, so it refuses the case.
  grouped.GetVariable(1).SetName("age_exact");
  grouped.MakeVariable(0).SetName("age");
  const Cases cases(grouped.MakeIterator(nullptr));
  ASSERT_TRUE(cases->NextCase());
  Store asBefore({});
  asBefore.CopyDictionary(sameOrder);
  EXPECT_EQ(errorOf([&] { asBefore.AddCase(cases->GetCase()); }), 1209);

  // Another year's dictionary has an income more, which is made like the age beside it.
  const Store ages({{"id", 0}, {"age", 0}}, {{"1", "47"}});
  TempFileDataStore withIncome(&ages);
  withIncome.CopyDictionary(Store({{"id", 0}, {"income", 0}, {"age", 0}}));
  // The second cell of a case from `ages` is 47, an age. Income now has the description of age,
  // but must not receive it.
  describe(withIncome, 1, withIncome.GetVariable(2));
  EXPECT_EQ(errorOfCases(withIncome, ages), 1209);
}

TEST(DataSource, KnowsVariablesWhoseDescriptionsAndNamesAreUsedAgain) {
  Store survey({{"t1", 0}, {"t2", 0}}, {{"1", "2"}});
  const auto rename = [](DORV_DataSource& source, std::initializer_list<const char*> names) {
    int index = 0;
    for (const char* name : names) source.GetVariable(index++).SetName(name);
  };
  TempFileDataStore later(&survey);
  // Each name moves on by one, so "t2" now means the first variable here and the second in the
  // parent. The values must stay with their places, also through a second store built on this one.
  rename(later, {"t2", "t3"});
  EXPECT_EQ(rowsOf(later), (Rows{{"1", "2"}}));
  TempFileDataStore latest(&later);
  rename(latest, {"t3", "t4"});
  EXPECT_EQ(rowsOf(latest), (Rows{{"1", "2"}}));

  // The second has the first one's properties, and a view renames it.
  survey.GetVariable(1) = survey.GetVariable(0);
  survey.GetVariable(1).SetName("t2");
  DORV_CProjection view(survey, std::array{1U, 0U}.data(), 2);
  rename(view, {"second"});
  EXPECT_EQ(rowsOf(view), (Rows{{"2", "1"}}));

  // So has a new one that takes the old one's name.
  const Cases cases(survey.MakeIterator(nullptr));
  ASSERT_TRUE(cases->NextCase());
  const DORV_Variable first = survey.GetVariable(0);
  // The third variable has the description of the first and then takes its name as well. The open
  // iterator's case has no cell for it, so writing there is refused, and reading the survey shows
  // it as missing.
  survey.MakeVariable(0) = first;
  rename(survey, {"t1_old", "t2", "t1"});
  EXPECT_EQ(cases->GetNumericValue(0), 1);
  EXPECT_EQ(errorOf([&] { cases->SetColumnValue(2, 9); }), 1209);
  EXPECT_EQ(rowsOf(survey), (Rows{{"1", "2", "."}}));

  TempFileDataStore shorter(&survey);
  shorter.DeleteVariables(1, 2);
  shorter.GetVariable(0).SetName("t1");  // which the last one had
  shorter.AddCase(cases->GetCase());
  TempFileDataStore onlyFirst(&survey);
  onlyFirst.DeleteVariables(1, 2);
  onlyFirst.GetVariable(0).SetName("t2");
  // This view has a variable called t2 as well, but it is the survey's second. `onlyFirst` has the
  // survey's first under that name, so an equal name isn't enough here.
  const DORV_CProjection otherTwo(survey, std::array{1U, 2U}.data(), 2);
  const Cases others(otherTwo.MakeIterator(nullptr));
  ASSERT_TRUE(others->NextCase());
  EXPECT_EQ(errorOf([&] { onlyFirst.AddCase(others->GetCase()); }), 1209);
  Store another({{"t1_old", 0}});
  EXPECT_EQ(errorOf([&] { another.AddCase(cases->GetCase()); }), 1209);
}

TEST(DataSource, AViewNoticesThatItsParentsVariablesHaveMoved) {
  Store parent({{"a", 0}, {"b", 0}});
  const unsigned second = 1;
  const DORV_CProjection projection(parent, &second, 1);
  const CodePageDataSource view(parent, "windows-1252", nullptr);
  // The projection was made for index 1, which was b. With a variable inserted in front, index 1
  // is a, so reading on by number would show the wrong column.
  parent.InsertVariable(0, DORV_Variable(0));
  parent.add({"0", "1", "2"});
  EXPECT_EQ(errorOf([&] { rowsOf(projection); }), 1209);
  EXPECT_EQ(errorOf([&] { rowsOf(view); }), 1209);

  // One that was made while the parent was described wrongly still is.
  Store survey({{"a", 0}, {"b", 0}}, {{"1", "2"}});
  survey.GetVariable(0) = survey.GetVariable(1);
  const CodePageDataSource wrong(survey, "windows-1252", nullptr);
  survey.GetVariable(0).SetName("a");
  EXPECT_EQ(rowsOf(survey), (Rows{{"1", "2"}}));
  EXPECT_EQ(errorOf([&] { rowsOf(wrong); }), 1209);
}

TEST(DataSource, SaysThatItsParentHasEnded) {
  // Held by pointer so that it can end before the sources built on it. Those that still need its
  // cases must report that; `filled` has a row of its own and goes on.
  auto parent = std::make_unique<Store>(Columns{{"a", 0}}, Rows{{"1"}});
  const DORV_CProjection projection(*parent, nullptr, 0);
  const CodePageDataSource view(*parent, "windows-1252", nullptr);
  TempFileDataStore empty(parent.get()), filled(parent.get());
  filled.AddRow(std::array{cell(7)}.data());
  parent.reset();
  for (const DORV_DataSource* source :
       std::initializer_list<const DORV_DataSource*>{&projection, &view, &empty})
    EXPECT_EQ(errorOf([&] { rowsOf(*source); }), 1209);
  EXPECT_EQ(rowsOf(filled), Rows{{"7"}});
}

TEST(TemporaryStore, RefusesRowsOfAnotherFormThanTheFirst) {
  Store store({{"a", 0}, {"b", 0}}, {{"1", "2"}});
  // The first row fixed the form as two numbers, a and b. A new name doesn't touch that, but
  // another order does.
  store.GetVariable(0).SetName("renamed");
  store.add({"3", "4"});
  const DORV_Variable moved = store.GetVariable(1);
  store.DeleteVariables(1, 1);
  store.InsertVariable(0, moved);
  EXPECT_EQ(errorOf([&] { store.add({"6", "5"}); }), 1209);
  // Leaves a, then puts b back from its copy, so the old rows can be read again. The third
  // variable still makes a new row longer than the first, while the stored rows show it as
  // missing.
  store.DeleteVariables(0, 0);
  store.MakeVariable(moved);
  store.MakeVariable(0);
  EXPECT_EQ(errorOf([&] { store.add({"5", "6", "7"}); }), 1209);
  EXPECT_EQ(rowsOf(store), (Rows{{"1", "2", "."}, {"3", "4", "."}}));
}

TEST(Case, IsNeverWrittenOutsideItsArea) {
  Store store({{"text", 8}, {"number", 0}});
  // Made while the text had 8 characters, so its area is too small for the 300 set afterwards.
  // Writing them has to end the program before it overruns the area.
  DORV_Case early(store);
  store.GetVariable(0).SetType(300);
  const std::string text(300, 'x');
  DORV_Case row(store);
  row.SetColumnValue(0, text.c_str());
  EXPECT_EQ(row.GetNumericValue(1), store.SystemMissing());
  EXPECT_DEATH(early.SetColumnValue(0, text.c_str()), "Check failed");
  // EXPECT_DEATH runs the statement in a child process, so `row` is unchanged here and can be used
  // again below.
  EXPECT_DEATH(row.SetColumnValue(store.FindVarIndex("nobody"), 1.0), "Check failed");
  EXPECT_DEATH(row.SetColumnValue(2, 1.0), "Check failed");
  EXPECT_EQ(errorOf([&] { row.SetColumnValue(0, 1.0); }), 1209);
}

// Leaves the file at its start, whatever the position was before. Callers rely on that and read on
// from there.
std::string contentOf(DORV_InMemoryFile& file) {
  file.Seek(0, SeekFromEnd);
  std::string bytes(file.Tell(), '\0');
  file.Seek(0, SeekFromStart);
  file.Read(bytes.data(), bytes.size());
  file.Seek(0, SeekFromStart);
  return bytes;
}

TEST(GroupCoding, WritesTheBytesOfItsFormat) {
  auto raw = [](double number) { return bytesAt(&number, sizeof number); };
  const double missing = DORV_DataSource::SystemMissing();
  // Whole numbers from -99 to 151 take one byte, the number plus 100, so 1 is \x65. The values
  // just outside, -100 and 152, are written in full. So is -0.0, since as the byte for 0 it would
  // lose its sign. The 17 zeros are split into 15 and 2.
  const std::pair<std::vector<double>, std::string> codings[] = {
      {{}, std::string(1, '\0')},
      {{1, 2, 3.5, 1}, "\x21\x65\x66" + raw(3.5) + "\x10\x65"},
      {{-99, 151, missing, CellArray()[0].NUMBER}, "\x40\x01\xFB\xFF\xFE"},
      {{-100, 152, -0.0}, "\x03" + raw(-100) + raw(152) + raw(-0.0)},
      {std::vector(17, 0.0), "\xF0" + std::string(15, 100) + "\x20\x64\x64"}};
  for (const auto& [numbers, bytes] : codings) {
    std::vector<OBS> cells;
    for (const double number : numbers) cells.push_back(cell(number));
    DORV_InMemoryFile file;
    WriteCompressed(file, cells.data(), cells.size());
    EXPECT_EQ(contentOf(file), bytes);
  }
}

TEST(GroupCoding, ReadsSkipsAndCopiesRowsAndNoticesACut) {
  constexpr std::size_t kCells = 2000;
  Dice dice;
  // Filled with runs of up to 19 equal numbers below 300, so that cells written as one byte and
  // cells written in full both occur, in stretches of varying length.
  std::vector<OBS> row, read(kCells);
  while (row.size() < kCells) row.insert(row.end(), dice.below(20), cell(dice.below(300)));
  DORV_InMemoryFile file, copy, cut;
  WriteCompressed(file, &row[1], 3);
  WriteCompressed(file, nullptr, 0);
  WriteCompressed(file, row.data(), kCells);
  file.Seek(0, SeekFromStart);
  // Between the two rows lies the empty one, which is a single zero byte. It must not be taken for
  // the end or upset the copy.
  EXPECT_TRUE(SkipCompressed(file, 3) && CopyPrecompressed(file, copy, kCells));
  // At the end of the file the answer is false. Data that breaks off inside a row is an exception
  // instead, as the copy without its last byte shows.
  EXPECT_FALSE(ReadCompressed(file, read.data(), 1) || SkipCompressed(file, 1));
  const std::string bytes = contentOf(copy);
  EXPECT_TRUE(ReadCompressed(copy, read.data(), kCells));
  EXPECT_EQ(bytesAt(read.data(), 8 * kCells), bytesAt(row.data(), 8 * kCells));

  cut.Write(bytes.data(), bytes.size() - 1);
  cut.Seek(0, SeekFromStart);
  EXPECT_THROW(SkipCompressed(cut, kCells), CompressedStreamError);
  file.Seek(0, SeekFromStart);
  // Asks for one cell although the first row was written with three. The target is the buffer's
  // last cell, so anything written beyond the one asked for would leave the buffer.
  EXPECT_THROW(ReadCompressed(file, &read.back(), 1), CompressedStreamError);
}

TEST(SparseIndex, ThinsItsSamples) {
  DORV_SparseFileIndex index;
  auto nearest = [&](std::int64_t row) {
    std::pair<std::int64_t, std::int64_t> sample;
    index.GetPos(row, sample.first, sample.second);
    return sample;
  };
  EXPECT_EQ(nearest(7), std::pair(0L, 0L));
  for (int row = 0; row < 255 * 4; ++row) index.Add(row, row * 1024);
  // The position lies behind those already given, and no sample is kept: the size stays 255, and
  // the last check still finds row 1016 for 5000.
  index.Add(5000, 1024);
  EXPECT_EQ(index.Size(), 255);
  // Of the 1020 rows every fourth is kept, 0 to 1016, which makes 255. For row 7 the nearest at or
  // before it is 4, at 4 * 1024.
  EXPECT_EQ(nearest(7), std::pair(4L, 4096L));
  // One sample more than 255 makes the index drop every second one. Rows 0, 8 and so on to 1016
  // remain, 128 in all; 1020 isn't among them.
  index.Add(255 * 4, 255 * 4096);
  EXPECT_EQ(index.Size(), 128);
  EXPECT_EQ(nearest(15), std::pair(8L, 8192L));
  EXPECT_EQ(nearest(5000).first, 254 * 4);
}

TEST(InMemoryFile, WritesAcrossBlocksAndSeeksOnlyInside) {
  constexpr int kBlock = 1'048'512;
  std::string expected(kBlock + 10, 'a');
  DORV_InMemoryFile file;
  file.Write(expected.data(), expected.size());
  // The file is at its end, so one byte further is outside. A refused Seek leaves the position
  // where it was, which EndOfFile confirms.
  EXPECT_EQ(file.Seek(1, SeekFromCurrent), -1);
  EXPECT_EQ(file.Seek(INT64_MIN, SeekFromEnd), -1);
  EXPECT_EQ(file.Seek(0, SeekDirection{3}), -2);
  EXPECT_TRUE(file.EndOfFile());
  // Goes to kBlock - 2, so that two of the three bytes fall before the boundary and one after it.
  // Of the last 12 bytes 9 are then left, and Read returns that number although 20 were asked for.
  EXPECT_EQ(file.Seek(-12, SeekFromEnd), 0);
  file.Write("xyz", 3);
  char rest[20];
  EXPECT_EQ(file.Read(rest, sizeof rest), 9U);
  EXPECT_TRUE(contentOf(file) == expected.replace(kBlock - 2, 3, "xyz"));
}

// Can act as a source that doesn't know its number of rows and says -1. The search has to find the
// same cases without it.
struct UncountedStore : Store {
  using Store::Store;
  std::int64_t RowCount() const override { return counted ? Store::RowCount() : -1; }
  bool counted = true;
};

TEST(SortIndex, FindsWhatAScanFinds) {
  const ActiveEncoding utf8;
  UncountedStore store({{"other", 0}, {"n", 0}, {"s", 3}}), all({{"other", 0}, {"n", 0}, {"s", 3}});
  SortIndexInfo index;
  index.SetIndexKeys({{1, 0, 0}, {2, 0, 3}});
  index.SetDataSource(&store);
  Dice dice;
  std::vector<std::int64_t> rows;  // For each case of `all`, its row in the store.
  // Numbers and texts both ascend, so the cases are sorted by the key, which the search relies on.
  // About a third are left out of the store, to have keys that must not be found.
  for (const char* number : {"-1e30", "-100", "-9", "-0.5", "0", "0.25", "9", "10", "1e30"})
    for (const char* text : {"a", "B", "ç", "d"}) {
      all.add({"0", number, text});
      const bool present = dice.below(3) > 0;
      if (present) store.add({"0", number, text});
      rows.push_back(present ? store.RowCount() : -1);
    }
  std::vector<std::string> keys;
  for (Cases cases(all.MakeIterator(nullptr)); cases->NextCase();)
    keys.push_back(index.BuildKeyValuesFromCase(cases.get()));
  EXPECT_EQ(keys[8], "-00000000000000000000009.0000000000000000a  ");
  // Without an index the answer is -1, whether or not the store has the case.
  EXPECT_EQ(index.FindRecordFromKeyValues(keys[8]), -1);

  // The index gets row 3 and then every `distance`-th row; the others must be found from these.
  // Rows 1 and 2 lie before the first entry, and with 100 row 3 is the only entry.
  for (const int distance : {1, 2, 5, 12, 100}) {
    std::vector<SortIndexInfo::SortIndexKeyRowPair> pairs;
    for (std::size_t key = 0; key < keys.size(); ++key)
      if (rows[key] >= 3 && (rows[key] - 3) % distance == 0)
        pairs.emplace_back(keys[key], rows[key]);
    index.SetIndex(pairs);
    for (const bool counted : {true, false}) {
      store.counted = counted;
      for (std::size_t key = 0; key < keys.size(); ++key)
        EXPECT_EQ(index.FindRecordFromKeyValues(keys[key]), rows[key]) << keys[key] << distance;
    }
  }

  store.SetSortIndexInfo(index);
  store.GetSortIndexInfo()->SetDataSource(nullptr);
  EXPECT_EQ(store.GetSortIndexInfo()->FindRecordFromKeyValues(keys[20]), rows[20]) << "in itself";

  constexpr std::int64_t kFarRow = 5'000'000'000;
  // The first entry has an impossible row, and the last has one that doesn't fit in 32 bits. An
  // exact match returns its row as it is, and a key between the two must still be found in the
  // store.
  index.SetIndex({{keys[0], -7}, {keys.back(), kFarRow}});
  EXPECT_EQ(index.FindRecordFromKeyValues(keys.back()), kFarRow);
  EXPECT_EQ(index.FindRecordFromKeyValues(keys[20]), rows[20]);
  EXPECT_THROW(std::ignore = index.FindRecordFromKeyValues(keys.back().substr(0, 35)),
               std::out_of_range);
  // A column beyond the last, a width greater than the variable's, a negative column and a
  // negative width: each gives "not found" and no access outside the case.
  for (const FileSort::SortKey outside :
       {FileSort::SortKey{3, 0, 0}, {2, 0, 9}, {-1, 0, 0}, {0, 0, -4}}) {
    index.SetIndexKeys({outside});
    EXPECT_EQ(index.FindRecordFromKeyValues(keys[20]), -1);
  }
}

TEST(SortIndex, FindsCasesInTheOrderOfTheirValues) {
  const ActiveEncoding outsideUtf8Mode("UTF-8");
  std::vector<ObsValue> values;
  for (const char* text : {"André", "Andre", "Andrea", "José", "Jose", "Josef", "eß", "éSs"})
    values.emplace_back(8) = text;
  // The rows are stored in the order of ObsValue's own comparison, which the search has to share.
  // Only row 1 is in the index, so a search that compared in another way, such as by bytes, could
  // stop too early at an accented name.
  std::sort(values.begin(), values.end());
  Store store({{"name", 8}});
  for (const ObsValue& value : values) store.AddRow(value.Obs());
  SortIndexInfo index;
  index.SetIndexKeys({{0, 0, 8}});
  index.SetIndex({{values[0].String(), 1}});
  index.SetDataSource(&store);
  for (int row = 0; row < std::ssize(values); ++row)
    EXPECT_EQ(index.FindRecordFromKeyValues(values[row].String()), row + 1) << values[row].Char();
}

}  // namespace
}  // namespace casebook::testing
