// What most programs on data files do: keeps some cases, sorts them, recodes a variable and saves
// the result. docs/casebook.md says what to know for that. It builds as survey.cpp does.
#include <casebook/casebook.h>
#include <hostlayer/hostlayer.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <vector>

using Source = std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)>;
using Cases = std::unique_ptr<DORV_InputCaseIterator>;

enum Column { kName, kAge };
constexpr int kNumeric = 0;
constexpr int kNameWidth = 8;
constexpr double kRefused = 99;

void writeSurvey(const char* file) {
  SaveFile survey(file, nullptr, false);
  survey.MakeVariable(kNameWidth).SetName("name");
  survey.MakeVariable(kNumeric).SetName("age");
  survey.GetVariable(kAge).SetMissingValues(&kRefused);
  DORV_Case row(survey);
  for (const auto& [name, age] : {std::pair("Chiara", 44.0),
                                  {"Ben", 12},
                                  {"Ada", 71},
                                  {"Émile", 17},
                                  {"Zoe", kRefused},
                                  {"Élodie", 25}}) {
    row.SetColumnValue(kName, name);
    row.SetColumnValue(kAge, age);
    survey.AddCase(row);
  }
  survey.Close();
}

// Also a file from before UTF-8.
Source open(const char* file) {
  return {SystemFileDataSource::GetAnySystemFile(file, "", nullptr), DeleteLine};
}

void saveAdults(const DORV_DataSource& survey, const char* file) {
  const int name = survey.FindVarIndex("name"), age = survey.FindVarIndex("age");

  std::vector<DORV_Case> adults;
  const Cases cases(survey.MakeIterator(nullptr));
  const CaseValue answer(*cases, age);
  while (cases->NextCase()) {
    if (answer.IsMissing()) continue;  // A refusal has a number, too, such as 99.
    if (cases->GetNumericValue(age) >= 18) adults.push_back(cases->GetCase());
  }

  const int width = survey.GetVariable(name).GetType();
  std::sort(adults.begin(), adults.end(), [&](const DORV_Case& left, const DORV_Case& right) {
    return ObsValue(width, left.GetObsPointer(name)) < ObsValue(width, right.GetObsPointer(name));
  });

  TempFileDataStore result(&survey);  // with the survey's dictionary, and the cases that we add
  DORV_ValueLabelMap groups(kNumeric);
  groups.AddPair(1.0, "under 30");
  groups.AddPair(2.0, "30 and over");
  result.GetVariable(age).SetValueLabels(groups);
  for (DORV_Case& row : adults) {
    row.SetColumnValue(age, row.GetNumericValue(age) < 30 ? 1 : 2);
    result.AddCase(row);
  }
  result.Close();  // One without cases would else be filled from the survey.
  SaveSystemFile(file, result, /*compress=*/1);
}

int main() try {
  SetUTF8mode(1);
  writeSurvey("survey.sav");
  saveAdults(*open("survey.sav"), "adults.sav");

  const Source adults = open("adults.sav");
  const DORV_ValueLabelMap groups(adults->GetVariable(kAge).GetValueLabels());
  for (const Cases cases(adults->MakeIterator(nullptr)); cases->NextCase();)
    std::printf("%.*s %s\n", kNameWidth, cases->GetStringValue(kName),
                groups.GetLabel(cases->GetNumericValue(kAge)));
} catch (const ErrorText& error) {
  std::fprintf(stderr, "%d: %s\n", error._number, error._text.c_str());
  return 1;
}
