// Writes the demo's invented survey as labelled data files, which `./run files` then queries.
//
//     survey_files FOLDER
#include <casebook/casebook.h>
#include <errtexts/errtexts.h>
#include <hostlayer/hostlayer.h>

#include <cstdio>
#include <variant>

namespace {

using Value = std::variant<double, const char*>;
using Rows = std::vector<std::vector<Value>>;

// Builds two files that belong together: the respondent numbers 1 to 8 in the answers are the ids
// of the first file. For each, the variables are added first, and write() then fills the cases and
// closes the file. Values are matched to variables by position alone, so the order of the add()
// and addQuestion() calls must be that of the values in each row.
constexpr double kNone = kSystemMissing;
constexpr double kRefused = 99;

DORV_Variable& add(SaveFile& file, const char* name, const char* label, DORV_Format format) {
  // The width decides the type: {FMT_A, 40, 0} makes a string of 40, {FMT_F, 4, 0} gives 0, which
  // is a number.
  DORV_Variable& variable = file.MakeVariable(format.IsString() ? format.GetWidth() : 0);
  variable.SetName(name);
  variable.SetLabel(label);
  variable.SetFormat(format);
  return variable;
}

// A question whose answers have the codes 1, 2 and so on. A refusal counts as missing.
void addQuestion(SaveFile& file, const char* name, const char* label,
                 std::initializer_list<const char*> answers) {
  DORV_ValueLabelMap labels(0);
  // The size before each insertion gives the code: "Bicycle" finds two labels and gets 3. The
  // refusal must be added after the loop, or the answers would start at 2.
  for (const char* answer : answers) labels.AddPair(labels.Size() + 1.0, answer);
  labels.AddPair(kRefused, "Refused");
  DORV_Variable& variable = add(file, name, label, {FMT_F, 2, 0});
  variable.SetValueLabels(labels);
  variable.SetMissingValues(&kRefused);
}

void write(SaveFile& file, const char* label, const Rows& rows) {
  file.SetLabel(label);
  file.SetCompression(true);
  DORV_Case row(file);
  for (const std::vector<Value>& values : rows) {
    // The visit picks the overload for a number or a text. One row serves all cases, so each list
    // gives a value for every column.
    for (int column = 0; column < std::ssize(values); ++column)
      std::visit([&](auto value) { row.SetColumnValue(column, value); }, values[column]);
    file.AddCase(row);
  }
  file.Close();
}

// Dates are stored in seconds, so march(5) is kSecondsPerDay more than march(4). The cast comes
// first, so that the product is formed in floating point and not in integers.
double march(int day) { return static_cast<double>(DayNumber(day, 3, 2024)) * kSecondsPerDay; }

void writeRespondents(const std::string& path) {
  SaveFile file(path.c_str(), nullptr, false);
  add(file, "id", "Respondent", {FMT_F, 4, 0});
  add(file, "name", "Full name", {FMT_A, 40, 0});
  add(file, "region", "Region of residence", {FMT_A, 10, 0});
  add(file, "age", "Age in years", {FMT_F, 2, 0}).SetMissingValues(&kRefused);
  add(file, "income", "Yearly income", {FMT_COMMA, 10, 2});
  add(file, "weight", "Sampling weight", {FMT_F, 4, 2});
  add(file, "interviewed", "Day of the interview", {FMT_SDATE, 10, 0});
  // The weight is looked up by name, so it must have been added before.
  file.SetWeightVar(file.FindVarIndex("weight"));
  // The numbers need their points: a plain 1 is an int, which the variant takes neither as a
  // double, since that narrows, nor as a text.
  write(file, "Who was asked",
        {{1., "Amara Okafor", "North", 34., 41200.00, 1.05, march(4)},
         {2., "Søren Bjørnstad", "North", 58., 56750.50, 0.85, march(4)},
         {3., "Inès Lefèvre", "West", 27., kNone, 1.25, march(5)},
         {4., "Łukasz Wójcik", "East", 45., 38900.00, 0.95, march(5)},
         {5., "佐藤 美咲", "East", 31., 47300.25, 1.1, march(6)},
         {6., "José Núñez", "South", kRefused, 29800.00, 1.0, march(7)},
         {7., "Ελένη Παππά", "South", 62., 33150.75, 0.8, march(7)},
         {8., "Tom O'Neill", "West", 39., 61000.00, 1.0, march(8)}});
}

void writeAnswers(const std::string& path) {
  SaveFile file(path.c_str(), nullptr, false);
  add(file, "respondent", "Respondent", {FMT_F, 4, 0});
  addQuestion(file, "transport", "How do you get to work?",
              {"On foot", "Bus or train", "Bicycle", "Car"});
  addQuestion(file, "satisfaction", "How do you like it?",
              {"Dissatisfied", "Neither", "Satisfied"});
  // Respondent 7 has no answers at all, while respondent 5 refused one; only the refusal has a
  // label.
  write(file, "How people get to work",
        {{1., 2., 3.},
         {2., 3., 3.},
         {3., 1., 2.},
         {4., 4., 1.},
         {5., 2., kRefused},
         {6., 4., 2.},
         {7., kNone, kNone},
         {8., 3., 3.}});
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 2) {
    std::fputs("usage: survey_files FOLDER\n", stderr);
    return 2;
  }
  // Comes before the files are made, as their names and labels are in UTF-8.
  SetUTF8mode(1);
  writeRespondents(std::string(arguments[1]) + "/respondents.sav");
  writeAnswers(std::string(arguments[1]) + "/answers.sav");
} catch (const ErrorText& error) {
  std::fprintf(stderr, "%s\n", error._text.c_str());
  return 1;
}
