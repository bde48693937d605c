// Describes a small survey, stores its cases, computes a variable and prints some of the columns.
// docs/casebook.md walks through it. Against a tree installed in PREFIX it builds with
//
//     g++ -std=c++20 survey.cpp -IPREFIX/include -LPREFIX/lib -Wl,-rpath,PREFIX/lib
//         -lcasebook -lstashroom -lfilestream -lerrtexts -lhostlayer
#include <casebook/casebook.h>

#include <cstdio>
#include <memory>

// Goes from a description to a printed table through two stores: the first takes the described
// variables and three cases and is closed, the second is built on it, gets a computed variable and
// is read back by print(). The enumerators are the positions of the variables, so describe() must
// make name, region and income in this order, and kMonthly holds only once computeMonthlyIncome()
// has added the fourth. What is thrown as ErrorText on the way ends in main's handler.
enum Column { kName, kRegion, kIncome, kMonthly };
constexpr int kNumeric = 0;
constexpr int kNameWidth = 8;
constexpr double kRefused = -1;

void describe(DORV_DataSource& survey) {
  survey.MakeVariable(kNameWidth).SetName("name");

  DORV_ValueLabelMap regions(kNumeric);
  regions.AddPair(1.0, "north");
  regions.AddPair(2.0, "south");
  DORV_Variable region(kNumeric);
  region.SetName("region");
  region.SetValueLabels(regions);
  survey.MakeVariable(region);

  DORV_Variable& income = survey.MakeVariable(kNumeric);
  income.SetName("income");
  income.SetLabel("Income per year");
  income.SetMissingValues(&kRefused);
}

void addRespondent(TempFileDataStore& survey, const char* name, double region, double income) {
  DORV_Case row(survey);
  row.SetColumnValue(kName, name);
  row.SetColumnValue(kRegion, region);
  row.SetColumnValue(kIncome, income);
  survey.AddCase(row);
}

void computeMonthlyIncome(TempFileDataStore& store) {
  store.MakeVariable(kNumeric).SetName("monthly");
  std::unique_ptr<ProcedureDataStorage> pass(store.MakeIterator(/*added=*/1, nullptr));
  const CaseValue income(*pass, kIncome);
  while (pass->NextCase()) {
    const double monthly = pass->GetNumericValue(kIncome) / 12;
    // A refusal would give -1 / 12, so that quotient is dropped for the system-missing value. Ada
    // gets 42000 / 12 = 3500, Ben a missing value.
    pass->SetColumnValue(kMonthly, income.IsMissing() ? store.SystemMissing() : monthly);
    pass->UpdateCase();
  }
  // Ends the pass before the store is closed; left to its scope, it would outlive Close().
  pass.reset();
  store.Close();
}

void print(const DORV_DataSource& source) {
  // The view numbers its columns by their place here: 0 is the region, 1 the name, 2 the monthly
  // income. The enumerators don't fit it.
  const unsigned columns[] = {kRegion, kName, kMonthly};
  const DORV_CProjection view(source, columns, 3);
  const DORV_ValueLabelMap regions(view.GetVariable(0).GetValueLabels());
  const std::unique_ptr<DORV_InputCaseIterator> cases(view.MakeIterator(nullptr));
  while (cases->NextCase()) {
    std::printf("%s %.*s ", regions.GetLabel(cases->GetNumericValue(0)), kNameWidth,
                cases->GetStringValue(1));
    if (CaseValue(*cases, 2).IsMissing())
      std::puts("      .");
    else
      std::printf("%7.2f\n", cases->GetNumericValue(2));
  }
}

int main() try {
  TempFileDataStore survey;
  describe(survey);
  addRespondent(survey, "Ada", 1, 42000);
  addRespondent(survey, "Ben", 2, kRefused);
  addRespondent(survey, "Chiara", 2, 31500);
  survey.Close();

  TempFileDataStore extended(&survey);
  computeMonthlyIncome(extended);
  print(extended);
} catch (const ErrorText& error) {
  std::fprintf(stderr, "%d: %s\n", error._number, error._text.c_str());
  return 1;
}
