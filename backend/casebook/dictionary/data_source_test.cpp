// The dictionary: its look-ups against a plain model, its names, and what follows its variables.
#include "casebook/data_source.h"

#include <gmock/gmock.h>

#include <cstring>
#include <memory>
#include <optional>
#include <thread>

#include "backend/casebook/dictionary/testing/dictionaries.h"
#include "casebook/variable_names.h"
#include "casebook/variable_sets.h"
#include "hostlayer/strings.h"

namespace casebook::testing {
namespace {

using ::testing::ElementsAre;

// A dictionary that is changed at random, beside a list that is simply scanned.
class ModelledDictionary {
 public:
  explicit ModelledDictionary(std::vector<std::string> stems) : stems_(std::move(stems)) {}

  // Makes one random edit to the dictionary and the same edit to the model, so that check() can
  // compare them afterwards. An empty model forces choice 0, which adds a variable, because the
  // other choices need a position to work on.
  void change() {
    const int at = model_.empty() ? -1 : dice_.below(model_.size());
    const int choice = at < 0 ? 0 : dice_.below(16);
    const DORV_Variable fresh = newVariable();
    // Null for an empty model, which is harmless because choice 0 doesn't use it. The edits below
    // can move or replace the variables, so the pointer serves one call and isn't kept.
    DORV_Variable* stored = at < 0 ? nullptr : &source_->GetVariable(at);
    switch (choice) {
      // Takes 0, 14 and 15, the choices without a case of their own, so appending comes up more
      // often than a single case does.
      default: source_->MakeVariable(fresh), model_.push_back(entryOf(fresh)); break;
      case 1: source_->InsertVariable(at, fresh), insert(at, entryOf(fresh)); break;
      case 2:  // which gives the copy its own identity
        source_->InsertVariable(0, *stored);
        // The identity of the copy is made inside the dictionary, so the model has to read it back
        // instead of predicting it.
        insert(0, entryOf(source_->GetVariable(0)));
        break;
      // The last position is held inside the list: with five variables and at = 4, a throw of 2
      // gives 6, which becomes 4.
      case 3: erase(at, std::min(at + dice_.below(3), size() - 1)); break;
      case 4: erase(size() - 1, size() - 1); break;
      case 5:
      case 6: stored->SetName(fresh.GetName()), model_[at].name = fresh.GetName(); break;
      case 7: stored->NewID(), model_[at].id = stored->GetID(); break;
      case 8: {
        DORV_Variable copy = *stored;
        copy.SetType(fresh.GetType());
        copy.SetName(fresh.GetName());
        source_->SetVariable(at, copy);
        // The entry comes from the copy, not from the dictionary, so check() fails if SetVariable
        // stores another name, type or identity than it was given.
        model_[at] = entryOf(copy);
        break;
      }
      case 9: {
        // Built apart from the dictionary and then assigned over the stored variable. No
        // dictionary method is called, yet look-ups by name and by identity must follow.
        DORV_Variable other(fresh.GetType());
        other.SetName(fresh.GetName());
        *stored = other;
        model_[at] = entryOf(other);
        break;
      }
      case 10: {
        DORV_Variable copy = *stored;  // Doesn't know the dictionary.
        // The model stays as it is, so a rename that leaked from the copy into the dictionary
        // would fail the next check().
        copy.SetName("elsewhere");
        break;
      }
      case 11: {
        auto copy = std::make_unique<Dictionary>();
        // The copy takes over as the dictionary under test while the model stays. Names, types,
        // identities and order must therefore all survive copying.
        copy->CopyDictionary(*source_);
        source_ = std::move(copy);
        break;
      }
      case 13: stored->SetType(fresh.GetType()), model_[at] = entryOf(*stored); break;
      case 12:
        stored->SetRole(DORV_Variable::kDefaultRole);  // Now no other handle has it.
        // Renames through the implementation that a const variable hands out, so the variable's
        // own SetName isn't involved. The next look-up must still see the new name.
        std::as_const(*stored).Impl()->SetName(fresh.GetName());
        model_[at].name = fresh.GetName();
        break;
    }
  }

  // A failed ASSERT leaves just this function, so the caller wraps the call in
  // ASSERT_NO_FATAL_FAILURE to stop at the first bad step.
  void check() {
    ASSERT_EQ(source_->ColumnCount(), model_.size());
    int cell = 0;
    for (int index = 0; index < size(); ++index) {
      ASSERT_EQ(source_->ObsIndex(index), cell);
      ASSERT_EQ(source_->GetVariable(index).GetName(), model_[index].name);
      // A variable takes one cell for each eight bytes begun, and at least one: type 0 gives 1,
      // type 8 gives 1, type 9 gives 2 and type 39 gives 5.
      cell += std::max(1, (model_[index].type + 7) / 8);
    }
    ASSERT_EQ(source_->GetObsAreaSize(), static_cast<unsigned>(cell));
    for (int probe = 0; probe < 4 && size() > 0; ++probe) {
      const Entry& entry = model_[dice_.below(size())];
      // Odd probes ask for a name that is present, with two blanks added that must not matter.
      // Even probes ask for a stem, which may be missing and then has to give -1.
      const std::string name = probe % 2 ? entry.name + "  " : stem();
      // Runs from -2 to size() + 1, so starts before the first and after the last variable are
      // tried too.
      const int start = dice_.below(size() + 4) - 2;
      ASSERT_EQ(source_->FindVarIndex(name.c_str(), start), scan(name, start)) << name;
      ASSERT_EQ(source_->FindVarIndex(entry.id),
                std::ranges::find(model_, entry.id, &Entry::id) - model_.begin());
    }
    const std::string text = stem();
    ASSERT_EQ(source_->GoodVarName(text), unusedName(text));
  }

 private:
  struct Entry {
    std::string name;
    int type;
    LocallyUniqueID id;
  };

  static Entry entryOf(const DORV_Variable& variable) {
    return {variable.GetName(), variable.GetType(), variable.GetID()};
  }
  // Brings a name to the form in which two names are compared. For a name of nothing but blanks,
  // find_last_not_of gives npos, npos + 1 wraps to 0, and the whole text is erased.
  static std::string upperCase(std::string name) {
    name.erase(name.find_last_not_of(' ') + 1);
    return DORVMBstrupr_A(name.data());
  }

  int size() const { return static_cast<int>(model_.size()); }
  std::string stem() { return stems_[dice_.below(stems_.size())]; }
  void insert(int at, Entry entry) { model_.insert(model_.begin() + at, entry); }
  // Both positions are included, as in DeleteVariables, while the vector's erase stops before its
  // end; hence the + 1.
  void erase(int first, int last) {
    source_->DeleteVariables(first, last);
    model_.erase(model_.begin() + first, model_.begin() + last + 1);
  }

  DORV_Variable newVariable() {
    // The product is 0 whenever the first throw is 0, so type 0 is common; otherwise the type lies
    // between 0 and 39.
    DORV_Variable variable(dice_.below(2) * dice_.below(40));
    // A plain stem may repeat a name already in the list, which gives the look-ups duplicates to
    // choose from. The other branch asks for a name that is still free.
    variable.SetName((dice_.below(2) ? stem() : unusedName(stem())).c_str());
    return variable;
  }

  // The reference for FindVarIndex: it visits each entry once from the start and wraps round. With
  // five entries and start 3 the order is 3, 4, 0, 1, 2. A start outside the list counts as 0, and
  // an empty list gives -1 before any division by its size.
  int scan(const std::string& name, int start) const {
    if (start < 0 || start >= size()) start = 0;
    const std::string wanted = upperCase(name);
    for (int step = 0; step < size(); ++step)
      if (const int index = (start + step) % size(); upperCase(model_[index].name) == wanted)
        return index;
    return -1;
  }

  // The reference for GoodVarName: the same name generator, but asking scan() whether a candidate
  // is taken. The text must fit the buffer, at most 64 bytes and the closing zero, and the
  // generator rewrites it in place.
  std::string unusedName(const std::string& text) {
    char name[65];
    std::strcpy(name, text.c_str());
    // Captures nothing so that it can be passed as a plain function pointer; the model reaches it
    // through the self argument instead.
    auto taken = [](DORV_DataSource*, void* self, const char* candidate) -> int {
      return static_cast<ModelledDictionary*>(self)->scan(candidate, 0) >= 0;
    };
    GenerateDORVName(name, size(), taken, nullptr, this);
    return name;
  }

  std::vector<std::string> stems_;
  Dice dice_;
  std::unique_ptr<Dictionary> source_ = std::make_unique<Dictionary>();
  std::vector<Entry> model_;
};

void compareWithModel(const char* codePage, std::vector<std::string> stems) {
  // Has to be in force before the first name is made and stay so to the end, since both sides
  // compare names under it.
  const ActiveEncoding encoding(codePage);
  ModelledDictionary dictionary(std::move(stems));
  for (int step = 0; step < 900; ++step) {
    dictionary.change();
    // Checking after each edit names the very step that broke the agreement, not a later one.
    ASSERT_NO_FATAL_FAILURE(dictionary.check()) << "at step " << step;
  }
}

TEST(Dictionary, AgreesWithAScanInUtf8) {
  // Words that differ just in case must count as one name, also outside ASCII, so "größe" and
  // "GRÖßE" compete for the same look-up.
  compareWithModel(nullptr, {"", "age", "AGE", "größe", "GRÖßE", "年齢", "x"});
}

TEST(Dictionary, AgreesWithAScanInADoubleByteCodePage) {
  // The second bytes of the first two are "A" and "a"; the next two are a wide A and a.
  compareWithModel("932", {"\x83\x41", "\x83\x61", "\x82\x60", "\x82\x81", "", "age", "Age"});
}

TEST(Dictionary, FindsAVariableThatWasReplacedThroughItsPointer) {
  Dictionary source({{"a", 0}, {"b", 0}});
  const Dictionary other({{"c", 0}});
  // Looked up before the change on purpose: whatever the dictionary remembers from this search is
  // out of date by the next one.
  ASSERT_EQ(source.FindVarIndex("b"), 1);
  // Position 1 now shares the implementation of a variable in the other dictionary, and source
  // isn't told through any method of its own.
  source.GetVariable(1).Impl() = other.GetVariable(0).Impl();
  EXPECT_EQ(source.FindVarIndex("b"), -1);
  EXPECT_EQ(source.FindVarIndex(other.GetVariable(0).GetID()), 1);
  std::swap(source.GetVariable(0), source.GetVariable(1));
  EXPECT_EQ(source.FindVarIndex("c"), 0);
  // After the swap "a" stands at 1. This index expects the name in upper case already, so "A" is
  // found and "a" isn't.
  EXPECT_EQ(VariableNameIndex(source).Find("A"), 1);
  EXPECT_EQ(VariableNameIndex(source).Find("a"), -1);
}

TEST(Dictionary, WeightFilterAndSplitFollowTheirVariables) {
  Dictionary source({{"a", 0}, {"w", 0}, {"f", 0}, {"s", 24}});
  // Positions, not names: the split is first by s and then by a.
  const int split[] = {3, 0};
  source.SetWeightVar(1);
  source.SetFilterVar(2);
  source.SetSplit(2, split, true);
  // A new first variable moves the others up by one, so the weight goes from 1 to 2 and s from 3
  // to 4.
  source.InsertVariable(0, DORV_Variable(0));
  EXPECT_EQ(source.GetWeightVarIndex(), 2);
  EXPECT_EQ(source.GetSplitVarIndex(0), 4);

  const LocallyUniqueID weight = source.GetWeightVariableID();
  // Deletes the weight variable itself. Its index becomes -1 but its identity is still reported,
  // while the filter moves from 3 to 2.
  source.DeleteVariables(2, 2);
  EXPECT_EQ(source.GetWeightVarIndex(), -1);
  EXPECT_EQ(source.GetWeightVariableID(), weight);
  EXPECT_EQ(source.GetFilterVarIndex(), 2);
  EXPECT_EQ(source.GetNSplitVars(), 2U);
  // Deletes a, one of the two split variables. The whole split ends with it, and so does the
  // request for separate output.
  source.DeleteVariables(1, 1);
  EXPECT_EQ(source.GetNSplitVars(), 0U);
  EXPECT_FALSE(source.GetSplitqSeparate());

  // Position 2 now holds s, whose type is 24. Naming it three times makes 72, above the limit of
  // 64.
  const int tooWide[] = {2, 2, 2};
  EXPECT_DEATH(source.SetSplit(3, tooWide, false), "Check failed: totalSize <= 64");
}

TEST(Dictionary, ACopyBesideItsOriginalIsAnotherVariable) {
  Dictionary source({{"a", 0}, {"b", 0}});
  // The copy lands at position 2. Weight and filter are then set on the copy and on its original,
  // and neither may be mistaken for the other.
  source.MakeVariable(source.GetVariable(0)).SetName("copy");
  source.SetWeightVar(2);
  source.SetFilterVar(0);
  EXPECT_EQ(source.GetWeightVarIndex(), 2);
  EXPECT_EQ(source.GetFilterVarIndex(), 0);
  SaveVariableSets({VariableSet("set= copy")}, source, kVariableSets);
  EXPECT_THAT(VariableSets(source, kVariableSets)[0].GetVariableNames(), ElementsAre("copy"));

  // Now positions 0 and 1 carry the same description, so a search by description alone would
  // answer 0 for the weight.
  source.GetVariable(1) = source.GetVariable(0);
  source.SetWeightVar(1);
  EXPECT_EQ(source.GetWeightVarIndex(), 1);

  // The held copy keeps the link to the weight alive: once it is inserted again, the weight is
  // found at its new place.
  const DORV_Variable moved = source.GetVariable(1);
  source.DeleteVariables(1, 1);
  source.InsertVariable(0, moved);
  EXPECT_EQ(source.GetWeightVarIndex(), 0);
}

TEST(Dictionary, OnlyWhatIsSavedMakesItDirty) {
  using Change = void (*)(DORV_DataSource&);
  // Each row says whether the change should mark the dictionary as dirty. The last rows either
  // change nothing, such as a range that ends before it starts, or touch what the test's name
  // counts as not saved.
  const std::pair<bool, Change> changes[] = {
      {true, [](auto& s) { s.MakeVariable(0); }},
      {true, [](auto& s) { s.SetWeightVar(0); }},
      {true, [](auto& s) { s.SetLabel(nullptr); }},
      {true, [](auto& s) { s.SetExtension(5, 8, 0, nullptr); }},
      {true, [](auto& s) { s.SetMRSets({}); }},
      {true, [](auto& s) { s.SetDEFormattingInfo({}); }},
      {true, [](auto& s) { s.CopyDictionary(DataFreeDataSource()); }},
      {false, [](auto& s) { s.SetWeightVar(-5); }},
      {false, [](auto& s) { s.SetFilterVar(0); }},
      {false, [](auto& s) { s.DeleteVariables(1, 0); }},
      {false, [](auto& s) { s.GetVariable(0).SetName("b"); }},
      {false, [](auto& s) { s.SetFileSpec("a.data"); }},
      {false, [](auto& s) { s.SetSortIndexInfo({}); }},
  };
  for (const auto& change : changes) {
    Dictionary source({{"a", 0}});
    // Filling the dictionary may already have marked it, so the mark is cleared just before the
    // change under test.
    source.SetDirty(false);
    change.second(source);
    EXPECT_EQ(source.IsDirty(), change.first) << "change " << &change - changes;
  }
}

struct Derived : DORV_DataSource {
  Derived(const DORV_DataSource* parent, std::vector<int>& ended)
      : DORV_DataSource(parent), ended_(ended) {}
  // Records how many parents the object has at its end, which shows the order of deletion: a child
  // with one parent writes 1, the parent itself 0.
  ~Derived() override { ended_.push_back(NParents()); }
  DORV_InputCaseIterator* MakeIterator(OBS*) const override { return nullptr; }
  std::vector<int>& ended_;
};

TEST(Dictionary, ACopyKeepsItsOwnParentAndALineEndsChildFirst) {
  std::vector<int> ended;
  auto* parent = new Derived(nullptr, ended);
  parent->SetFileSpec("parent.data");
  auto* child = new Derived(parent, ended);
  // With no file name of its own, the child answers with its parent's.
  EXPECT_STREQ(child->GetFileSpec(), "parent.data");

  Dictionary other({{"a", 0}});
  other.SetFileSpec("other.data");
  other.SetLabel("");
  child->CopyDictionary(other);
  // Made after copying, so it must not show in the child, whose variable is still "a".
  other.GetVariable(0).SetName("changed");
  EXPECT_THAT(namesOf(*child), ElementsAre("a"));
  // Neither the parent's name nor the copied dictionary's: copying leaves the child with an empty
  // file name of its own.
  EXPECT_STREQ(child->GetFileSpec(), "");
  EXPECT_STREQ(child->GetLabel(), "");
  // Deletes the parent along with the child, so neither pointer may be used afterwards.
  DeleteLine(child);
  EXPECT_THAT(ended, ElementsAre(1, 0));
}

TEST(Dictionary, ExtensionBlocksAreSharedUntilOneGrows) {
  constexpr int kType = 2'000'000'000;
  Dictionary source;
  EXPECT_EQ(source.MaxExtensionType(), 25);
  source.SetExtension(kType, 2, 5, "aabbccddee");
  Dictionary copy;
  copy.CopyDictionary(source);
  DORV_DataSource::Extension reader(source, kType);
  // Adds two elements of two bytes. The block is shared with copy and reader at this moment, so
  // both must keep the old ten bytes.
  source.ExtendExtension(kType, 2, "\1\2\3\4");
  // The last four bytes are 1, 2, 3, 4; read as a little-endian number they give 0x04030201.
  EXPECT_EQ(source.ExtensionHash(kType), 0x04030201);
  EXPECT_TRUE(reader == DORV_DataSource::Extension(copy, kType));
  EXPECT_FALSE(reader == DORV_DataSource::Extension(source, kType));

  std::vector<std::string> pieces;
  // Five bytes hold two whole elements of two bytes. The reader therefore delivers 2, 2 and 1
  // elements, then 0, which ends the loop.
  char buffer[5];
  while (const long count = reader.GetNext(buffer, sizeof buffer))
    pieces.emplace_back(buffer, 2 * count);
  EXPECT_THAT(pieces, ElementsAre("aabb", "ccdd", "ee"));

  // Setting no elements removes the block, yet the highest type seen so far stays.
  source.SetExtension(kType, 8, 0, nullptr);
  EXPECT_FALSE(source.HasExtension(kType));
  EXPECT_EQ(source.MaxExtensionType(), kType);
  EXPECT_EQ(DORV_DataSource::Extension(source, kType).Type(), kType);
  source.SetExtension(reader);
  EXPECT_TRUE(DORV_DataSource::Extension(source, kType) == DORV_DataSource::Extension(copy, kType));
}

TEST(Names, AreChecked) {
  const ActiveEncoding utf8;
  // Pairs a name with the code expected from the stricter check. Codes from 7 up concern the last
  // character, and ValidateDORVName answers 0 for those.
  const std::pair<std::string, int> checks[] = {
      {"age  ", 0}, {"a.b", 0}, {"größe", 0}, {"#tmp", 1},   {"$rownum", 2},
      {"", 3},      {"a b", 4}, {"a\xC3", 4}, {"1-", 4},     {std::string(65, 'a'), 3},
      {"With", 5},  {"1st", 6}, {"_x", 6},    {"total.", 7}, {"total_ ", 100}};
  for (const auto& [name, check] : checks) {
    EXPECT_EQ(ValidateDORVNameCheckLastChar(name.c_str()), check) << name;
    EXPECT_EQ(ValidateDORVName(name.c_str()), check < 7 ? check : 0) << name;
  }
  // Room for "@", seven digits and the closing zero. Eight digits don't fit and "12a" isn't a
  // number, so neither is converted.
  char out[9] = "same";
  EXPECT_EQ(FormNumericDORVName(out, "12345678") + FormNumericDORVName(out, "12a"), 0);
  EXPECT_EQ(FormNumericDORVName(out, "1234567  "), 1);
  EXPECT_STREQ(out, "@1234567");

  const ActiveEncoding japanese("932");
  EXPECT_EQ(ValidateDORVNameCheckLastChar("\x83\x5F"), 0);  // Its second byte is "_".
}

TEST(Names, AreMadeFromAnyText) {
  const ActiveEncoding utf8;
  const std::string long61(61, 'a');
  Dictionary source({{"age", 0}, {"AGE_a", 0}, {(long61 + "ä").c_str(), 0}});
  // A name has at most 64 bytes and "ä" takes two. 61 + 2 bytes leave no room for "_A", so "ä"
  // goes; 61 + 2 + 2 is one too many, and "ä" is dropped whole, not cut in half. "age" becomes
  // "age_B" because "AGE_a" already takes the first suffix.
  const std::pair<std::string, std::string> names[] = {{"2009 sales", "@2009sales"},
                                                       {"by_", "@by"},
                                                       {"$x", "@$x"},
                                                       {"total._", "total"},
                                                       {"----", "V3"},
                                                       {"age", "age_B"},
                                                       {long61 + "ä", long61 + "_A"},
                                                       {long61 + "bbä", long61 + "bb"},
                                                       {"1" + long61 + "ä", "@1" + long61}};
  for (const auto& [text, name] : names) EXPECT_EQ(source.GoodVarName(text), name);

  // The suffixes B to Z use 25 rounds, AA to AZ another 26, and BA the last one, so the next is
  // BB.
  for (int made = 0; made < 52; ++made)
    source.MakeVariable(0).SetName(source.GoodVarName("age").c_str());
  EXPECT_EQ(source.GoodVarName("age"), "age_BB");
}

TEST(Dictionary, ServesEightThreadsAtOnce) {
  constexpr int kVariables = 200;
  Dictionary source;
  DORV_ValueLabelMap labels(0);
  for (int index = 0; index < kVariables; ++index) {
    // Added from 0 downwards, while the threads expect ascending order: index 0 must give -199,
    // which is 0 + 1 - 200.
    labels.AddPair(-1.0 * index, "label");
    source.MakeVariable(0).SetName(("v" + std::to_string(index)).c_str());
  }
  source.GetVariable(0).SetValueLabels(labels);
  source.SetFileSpec("größe.data");
  // The threads share the dictionary as const and change just their own copies. Searches that fill
  // tables behind a const method must therefore cope with each other.
  auto work = [&shared = std::as_const(source)] {
    for (int index = 0; index < kVariables; ++index) {
      const DORV_Variable& variable = shared.GetVariable(index);
      EXPECT_EQ(shared.FindVarIndex(variable.GetName()), index);
      EXPECT_EQ(shared.FindVarIndex(variable.GetID()), index);
      EXPECT_EQ(shared.GoodVarName(variable.GetName()), variable.GetName() + std::string("_A"));
      EXPECT_STREQ(shared.GetFileSpec(), "größe.data");
      EXPECT_EQ((*shared.GetVariable(0).GetValueLabels())[index].value[0].NUMBER,
                index + 1 - kVariables);
      if (index % 10 != 0) continue;
      Dictionary copy;
      copy.CopyDictionary(shared);
      copy.GetVariable(index).SetLabel("mine");
      copy.GetVariable(index).Impl()->SetName("mine");  // Puts all threads' tables in doubt.
    }
  };
  // Declared after the dictionary, so its threads are joined before the dictionary is destroyed.
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread) threads.emplace_back(work);
}

}  // namespace
}  // namespace casebook::testing
