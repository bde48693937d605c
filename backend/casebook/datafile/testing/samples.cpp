// The survey has a very long string before its weight and its date variables, so that their
// positions in the file differ from those in the dictionary.
#include "backend/casebook/datafile/testing/samples.h"

#include "hostlayer/hostlayer.h"

namespace samples {
namespace {

// Builds the survey in a fixed order: the variables are made first, then the sets, weight, dates
// and index refer to them by name or index, and writeSurvey() commits the dictionary before it
// adds cases. Column gives the dictionary index of each variable, so its order has to match that
// of the addVariable() calls; otherwise the weight, the dates and the values would go to other
// variables. Text outside ASCII goes through active(), so the encoding must stay the same while a
// survey is described and filled.
enum Column { kAge, kNotes, kIncome, kCity, kCode, kWeight, kYear, kDate, kStamp };

DatasourceAttributes attribute(const std::string& name, const std::vector<std::string>& values) {
  DatasourceAttributes attributes;
  attributes.Define(name, values);
  return attributes;
}

template <typename Value>
DORV_ValueLabelMap labelsOf(int width, const std::vector<std::pair<Value, std::string>>& pairs) {
  DORV_ValueLabelMap labels(width);
  for (const auto& [value, label] : pairs) labels.AddPair(value, active(label));
  return labels;
}

VariableSet setOf(const char* name, VariableSet::VariableSetType type,
                  std::initializer_list<const char*> members) {
  VariableSet set(name, type);
  for (const char* member : members) set.AddVariableName(member);
  return set;
}

void addVariables(DORV_DataSource& source) {
  const double low = 97, high = 99, other = -1;
  const DORV_ValueLabelMap refusals = labelsOf<double>(0, {{99, "無回答"}, {-1, "not asked"}});

  DORV_Variable& age = addVariable(source, "age");
  age.SetLabel(active("年齢 in years").c_str());
  age.SetMissingRange(&low, &high, &other);
  age.SetValueLabels(refusals);
  age.SetMeasurementLevel(DORV_Variable::kScale);
  age.SetAlignment(DORV_Variable::kRight);
  age.SetDisplayWidth(5);
  age.SetRole(DORV_Variable::Role{2});
  age.SetAttributes(attribute("Source", {"survey", active("調査")}));

  DORV_Variable& notes = addVariable(source, "interviewer_notes", 300);
  notes.SetLabel("What the interviewer wrote");
  notes.SetMissingValues("none");
  notes.SetValueLabels(labelsOf<std::string>(300, {{"none", "Nothing"}}));

  DORV_Variable& income = addVariable(source, "Income_Household");
  income.SetFormat(FMT_DOLLAR, 12, 2);
  income.SetWriteFormat(FMT_E, 10, 3);
  income.SetMissingValues(&high, &other);
  income.SetValueLabels(refusals);

  // At 12 bytes this string is wider than a cell, like the notes, so its labels and missing values
  // are a case for buildWideLabels() and buildWideMissing(); the 3 bytes of the code below are
  // not.
  DORV_Variable& city = addVariable(source, active("都市の名前"), 12);
  city.SetMissingValues("?", "unknown");
  city.SetValueLabels(labelsOf<std::string>(12, {{active("東京"), "Tokyo"}, {"?", "Unknown"}}));

  DORV_Variable& code = addVariable(source, "Income_Household_Code", 3);
  code.SetMissingValues("n/a");
  code.SetValueLabels(labelsOf<std::string>(3, {{"a", "First"}}));

  addVariable(source, "weight");
  addVariable(source, "YEAR_");
  addVariable(source, "DATE_", 4);
  addVariable(source, "stamp").SetFormat(FMT_YMDHMS, 22, 2);
}

void addSets(DORV_DataSource& source) {
  SaveVariableSets({setOf("money", VariableSet::kVariableSet, {"Income_Household", "weight"})},
                   source, kVariableSets);
  VariableSet categories = setOf("$kinds", VariableSet::kCategorySet, {"age", "Income_Household"});
  categories.SetLabel("Kinds");
  VariableSet enhanced = setOf("$asked", VariableSet::kDichotomySet, {"Income_Household", "age"});
  enhanced.SetValue("1");
  enhanced.UseVariableCategoryLabels(true);
  SaveVariableSets({categories, enhanced}, source, kMultipleResponseSets);
}

}  // namespace

std::string active(const std::string& text) {
  ExtNameStr converted;
  converted.SetU8(text);
  return converted.GetGeneric();
}

std::unique_ptr<SystemFileDataSource> newFile(const std::string& path, Form form) {
  auto file = std::make_unique<SystemFileDataSource>();
  ExtNameStr password;
  password.SetU8(form.password ? form.password : "");
  file->SetFileSpec(path.c_str());
  file->SetPassword(password);
  file->SetCompressionLevel(form.compression);
  return file;
}

DORV_Variable& addVariable(DORV_DataSource& source, const std::string& name, int width) {
  DORV_Variable& variable = source.MakeVariable(width);
  variable.SetName(name.c_str());
  return variable;
}

void describeSurvey(DORV_DataSource& source) {
  addVariables(source);
  addSets(source);
  source.SetLabel(active("調査 2024").c_str());
  source.SetWeightVar(kWeight);
  source.SetAttributes(attribute("Wave", {"3"}));
  source.GetDEFormattingInfo().SetInfo("<grid/>");
  const std::int16_t unknown[] = {0x0101, 0x0202, 0x0303};  // the same in either byte order
  // Turner passes over elements of 2 bytes without turning them, so numbers that read differently
  // backwards would end up in the wrong order.
  source.SetExtension(9, sizeof unknown[0], 3, unknown);
  source.SetExtension(2'000'000'000, 1, 3, "far");

  DSDocument document;
  document.Year(2024);
  document.AddLine("Asked in March.");
  AddDateLine(document);
  SaveDocuments({document}, source);

  DORV_TrendsInfo& trends = source.GetTrendsInfo();
  // The count leaves out DATE_: with one date variable, YEAR_ has entry 0 and the DATKEY entry
  // comes right after it, at 1.
  trends.SetNDateVars(1);
  trends.SetDateVar(0, kYear, DORV_TrendsInfo::e_YEAR, 1);
  trends.SetDateVar(1, kDate, DORV_TrendsInfo::e_DATKEY, 1);
  trends.SetPeriod(true, 12);
  trends.SetStart(2020, 3);

  SortIndexInfo index;
  // The key needs the position that ObsIndex() gives. kCode itself is the dictionary index, which
  // falls short of it because the notes and the city take several cells each.
  index.SetIndexKeys({{source.ObsIndex(kCode), -1, 3}});
  index.SetIndex({{"a  ", 1}, {"b  ", 5'000'000'000}});
  source.SetSortIndexInfo(index);
}

void fillSurveyCase(DORV_Case& row, std::int64_t number) {
  const auto counted = static_cast<double>(number);
  std::string notes(number % 3, 'x');
  // In UTF-8 the letter has 3 bytes, so the 0, 1 or 2 leading x move the places where cell borders
  // cut through letters. The text ends at 282, 280 or 281 bytes, within the width of 300.
  for (const std::string letter = active("語"); notes.size() < 280;) notes += letter;
  // writeSurvey() uses one row for all cases. Without this, case 3, which sets no notes, would
  // keep those of case 2.
  row.InitCase();
  // Case 0 gives -105 and case 259 gives 154; case 104 hits the missing value -1, and cases 202 to
  // 204 hit the range 97 to 99.
  row.SetColumnValue(kAge,
                     static_cast<double>(number % 260 - 105));  // beyond both ends of the codes
  if (number % 4 != 3) row.SetColumnValue(kNotes, notes.c_str());
  if (number % 5 != 2) row.SetColumnValue(kIncome, counted * 1000.25);
  row.SetColumnValue(kCity, active(number % 2 ? "東京" : "Lyon").c_str());
  row.SetColumnValue(kCode, "a");
  // -0.0 equals 0 but has its sign bit set, which would be lost if it were stored as a whole
  // number.
  row.SetColumnValue(kWeight, number % 2 ? -0.0 : 1.0);
  row.SetColumnValue(kYear, counted);
}

void writeSurvey(const std::string& path, Form form, std::int64_t cases) {
  const auto file = newFile(path, form);
  describeSurvey(*file);
  file->CommitDictionary();
  DORV_Case row(*file);
  for (std::int64_t number = 0; number < cases; ++number) {
    fillSurveyCase(row, number);
    file->AddCase(row);
  }
  file->Close();
}

}  // namespace samples
