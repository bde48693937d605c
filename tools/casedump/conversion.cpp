/*
 * Reports on standard error what a conversion drops or changes, which keeps the messages apart
 * from the JSON on standard output. The library's warnings arrive through one shared monitor, and
 * the other functions compare dictionaries or are told a variable's name. Only a file that ends
 * early or was changed throws an ErrorText; everything else prints a line and lets the caller go
 * on.
 */
#include "tools/casedump/conversion.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>

#include "casebook/casebook.h"
#include "filestream/system_file_exception.h"
#include "hostlayer/hostlayer.h"

namespace {

void warn(const std::string& text) {
  std::fprintf(stderr, "casedump: warning: %s\n", text.c_str());
}

// Only the rule is of use here, but the call fills three values as well, so they need a place.
int missingRuleOf(const DORV_Variable& variable) {
  OBS values[3];
  return variable.GetMissingValues(values[0], values[1], values[2]);
}

}  // namespace

ErrorMonitor& warnings() {
  static struct : ErrorMonitor {
    void Report(ErrorText warning) override {
      // Thrown from inside the call that reported it, this passes through the reading code up to
      // the caller's handler and so ends the run.
      if (warning._number == SystemFileException::kEndsEarly) throw warning;
      warn(warning._text);
    }
  } monitor;
  return monitor;
}

void requireUnchanged(const SystemFileDataSource& file) {
  constexpr int kNotAllowed = 1209;
  if (file.HasChanged())
    throw ErrorText("The file was changed while it was being read.", ErrorText::kError,
                    kNotAllowed);
}

void warnOfLostMissingValues(const DORV_DataSource& file, const DORV_DataSource& view) {
  for (unsigned index = 0; index < view.ColumnCount(); ++index) {
    const DORV_Variable& shown = view.GetVariable(index);
    // Both sources are asked by the same index, so the view must keep the file's order of
    // variables. A value that is left out shows in the rule alone.
    if (missingRuleOf(shown) == missingRuleOf(file.GetVariable(index))) continue;
    warn(std::string("A missing value of \"") + shown.GetName() +
         "\" is longer than 8 bytes in UTF-8, and is left out. Cases that have it count as valid.");
  }
}

void warnOfCutLabels(const DORV_DataSource& source) {
  constexpr std::size_t kLongestFileLabel = 64, kLongestValueLabel = 255;
  // The limits count bytes, not characters: 32 letters of two bytes each just fit into 64, and 33
  // make 66 and are reported.
  if (source.GetLabel() && std::strlen(source.GetLabel()) > kLongestFileLabel)
    warn("The file label is longer than 64 bytes in UTF-8, and is cut.");
  for (unsigned index = 0; index < source.ColumnCount(); ++index) {
    const DORV_Variable& variable = source.GetVariable(index);
    if (variable.GetType() > static_cast<int>(sizeof(OBS))) continue;  // any length will do there
    DORV_ValueLabelMap labels(variable.GetValueLabels());
    const OBS* value = nullptr;
    const char* label = nullptr;
    bool isCut = false;
    // The search ends at the first label that is too long, so a variable is named once however
    // many of its labels are cut.
    for (labels.Reset(); !isCut && labels.GetNextPair(value, label);)
      isCut = std::strlen(label) > kLongestValueLabel;
    if (isCut)
      warn(std::string("A value label of \"") + variable.GetName() +
           "\" is longer than 255 bytes in UTF-8, and is cut.");
  }
}

void warnOfMissingVariable(const std::string& name) {
  warn("The variable \"" + name + "\" is missing in the new cases.");
}

void warnOfOtherLabels(const std::string& name) {
  warn("Values of \"" + name +
       "\" have other labels, or none, in the extended file, which keeps its own.");
}

void warnOfOtherMeaning(const std::string& name) {
  warn("The variable \"" + name +
       "\" is a date or a time in only one of the files, or another kind of it. Its numbers stay.");
}
