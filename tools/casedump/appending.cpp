// The names are compared in UTF-8, as the files have them: a view gives new names to those that its
// encoding can't have, and these could be another variable's.
#include "tools/casedump/appending.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "errtexts/errtexts.h"
#include "hostlayer/hostlayer.h"
#include "platform/text.h"
#include "tools/casedump/conversion.h"

namespace {

constexpr int kNotAllowed = 1209;

[[noreturn]] void refuse(const std::string& variable, const std::string& reason) {
  throw ErrorText("The variable \"" + variable + "\" " + reason, ErrorText::kError, kNotAllowed);
}

// Only its names count.
class NamesOf : public DataFreeDataSource {
 public:
  explicit NamesOf(const SystemFileDataSource& file) {
    const std::unique_ptr<void, decltype(&DORVMBConverterDelete_A)> converter(
        DORVMBConverterNew_A(file.CharacterEncoding().c_str()), DORVMBConverterDelete_A);
    for (unsigned index = 0; index < file.ColumnCount(); ++index) {
      std::string name = file.GetVariable(index).GetName();
      if (!file.IsCompatibleEncoding())
        DORVMBCodePageToU8(converter.get(), name, std::string(name));
      MakeVariable(0).SetName(name.c_str());
    }
  }

  std::string operator[](int variable) const { return GetVariable(variable).GetName(); }
};

// A variable's place in both files.
struct Match {
  int from, to;
  int width;  // in the target; 0 for a number
};

std::vector<Match> matchByName(const SystemFileDataSource& file, const NamesOf& names,
                               const SystemFileDataSource& out) {
  const NamesOf targets(out);
  std::vector<Match> matches;
  std::vector<bool> isGiven(out.ColumnCount());
  for (int from = 0; from < static_cast<int>(file.ColumnCount()); ++from) {
    const int to = targets.FindVarIndex(names[from].c_str());
    if (to < 0) refuse(names[from], "is not in the file that is to be extended.");
    const int width = out.GetVariable(to).GetType(), needed = file.GetVariable(from).GetType();
    if ((width == 0) != (needed == 0))
      refuse(names[from], "is a number in one file and a string in the other.");
    if (width < needed)
      refuse(names[from], "has " + std::to_string(needed) + " bytes, and only " +
                              std::to_string(width) + " in the file that is to be extended.");
    matches.push_back({from, to, width});
    isGiven[to] = true;
  }
  for (int to = 0; to < std::ssize(isGiven); ++to)
    if (!isGiven[to]) warnOfMissingVariable(targets[to]);
  return matches;
}

std::string_view textOf(const DORV_Case& row, int variable) {
  const std::string_view text(row.GetStringValue(variable),
                              row.GetDataSource().GetVariable(variable).GetType());
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

// An old file may have another text, though it says that it is in UTF-8, or doesn't say what it is
// in. Once the files are joined, nobody could tell which cases those are.
void requireUtf8(const DORV_InputCaseIterator& cases, int variable, const std::string& name) {
  const std::string_view text = textOf(cases.GetCase(), variable);
  // One that fills its variable may have been cut within a character.
  const bool mayBeCut = std::ssize(text) == cases.GetDataSource().GetVariable(variable).GetType();
  if (!platform::isValidUtf8(mayBeCut ? text.substr(0, platform::completeLength(text)) : text))
    refuse(name, "has a text in case " + std::to_string(cases.Tell()) +
                     " that is not in UTF-8, as its file should be. Save that file in UTF-8 first: "
                     "docs/casebook.md says how, under \"Other encodings\".");
}

// A damaged input, too, must be found before the first of its cases is added.
void checkAll(const DORV_DataSource& source, const std::vector<Match>& matches,
              const NamesOf& names, const SystemFileDataSource& out) {
  struct : ErrorMonitor {
    void Report(ErrorText) override { hasLost = true; }
    bool hasLost = false;
  } conversion;
  const std::unique_ptr<DORV_InputCaseIterator> cases(source.MakeIterator(nullptr));
  cases->SetErrorMonitor(&conversion);
  while (cases->NextCase()) {
    if (conversion.hasLost)
      throw ErrorText("Case " + std::to_string(cases->Tell()) +
                          " has a text that cannot be converted into " + out.CharacterEncoding() +
                          ", the encoding of the file that is to be extended.",
                      ErrorText::kError, kNotAllowed);
    for (const auto& [from, to, width] : matches) {
      if (width > 0 && out.IsCompatibleEncoding()) requireUtf8(*cases, from, names[from]);
      if (width > 0 && std::ssize(textOf(cases->GetCase(), from)) > width)
        refuse(names[from], "is too narrow in the file that is to be extended: case " +
                                std::to_string(cases->Tell()) + " has a longer text there.");
      const OBS* const value = cases->GetObsPointer(from);
      if (source.GetVariable(from).IsMissing(value) != out.GetVariable(to).IsMissing(value))
        refuse(names[from], "has other missing values in the file that is to be extended: case " +
                                std::to_string(cases->Tell()) +
                                " has a value that is missing in only one of the two");
    }
  }
}

// An append corrects the number of cases, and so would hide that some have been lost.
void checkTarget(const SystemFileDataSource& file) {
  std::vector<unsigned> strings;
  for (unsigned index = 0; index < file.ColumnCount(); ++index)
    if (file.IsCompatibleEncoding() && file.GetVariable(index).GetType() > 0)
      strings.push_back(index);
  const std::unique_ptr<DORV_InputCaseIterator> cases(file.MakeIterator(nullptr));
  cases->SetErrorMonitor(&warnings());
  if (strings.empty()) cases->Seek(std::numeric_limits<std::int64_t>::max());
  while (cases->NextCase())
    for (const unsigned index : strings)
      requireUtf8(*cases, index, file.GetVariable(index).GetName());
}

// Whether a value would have another label in the other file, or none.
bool losesLabels(const DORV_Variable& from, const DORV_Variable& to) {
  DORV_ValueLabelMap labels(from.GetValueLabels());
  const DORV_ValueLabelMap others(to.GetValueLabels());
  const auto differs = [&](auto value) {
    const char* label = nullptr;
    for (labels.Reset(); labels.GetNextPair(value, label);) {
      const char* const other = others.GetLabel(value);
      if (!other || std::string_view(other) != label) return true;
    }
    return false;
  };
  return from.GetType() == 0 ? differs(0.0) : differs(std::string());
}

// What a number counts: by its format, seconds since day 0, seconds, days of the week, months, or
// anything else.
int meaningOf(const DORV_Variable& variable) {
  switch (variable.GetFormat().GetType()) {
    case FMT_DATE:
    case FMT_ADATE:
    case FMT_EDATE:
    case FMT_SDATE:
    case FMT_JDATE:
    case FMT_MOYR:
    case FMT_QYR:
    case FMT_WKYR:
    case FMT_DATETIME:
    case FMT_YMDHMS: return FMT_DATE;
    case FMT_TIME:
    case FMT_DTIME:
    case FMT_MTIME: return FMT_TIME;
    case FMT_WKDAY: return FMT_WKDAY;
    case FMT_MONTH: return FMT_MONTH;
    default: return FMT_F;
  }
}

}  // namespace

void appendCases(const SystemFileDataSource& file, const DORV_DataSource& shown,
                 SystemFileDataSource& out) {
  const std::string encoding = out.CharacterEncoding();
  std::unique_ptr<const DORV_DataSource> converted;
  const DORV_DataSource* source = &shown;
  if (DORVMBqSameCodePage(encoding, file.CharacterEncoding())) {
    source = &file;
  } else if (!out.IsCompatibleEncoding()) {
    converted = std::make_unique<CodePageDataSource>(shown, encoding, nullptr);
    source = converted.get();
  }
  if (source != &file) warnOfLostMissingValues(file, *source);
  const NamesOf names(file);
  const std::vector<Match> matches = matchByName(file, names, out);
  checkAll(*source, matches, names, out);
  checkTarget(out);
  for (const auto& [from, to, width] : matches) {
    const bool isAnother = [&] {
      const ThreadEncoding own(encoding);  // in which values are cut and padded
      return losesLabels(source->GetVariable(from), out.GetVariable(to));
    }();
    if (isAnother) warnOfOtherLabels(names[from]);
    if (meaningOf(source->GetVariable(from)) != meaningOf(out.GetVariable(to)))
      warnOfOtherMeaning(names[from]);
  }

  DORV_Case row(out);
  const std::unique_ptr<DORV_InputCaseIterator> cases(source->MakeIterator(nullptr));
  cases->SetErrorMonitor(&warnings());
  while (cases->NextCase()) {
    for (const auto& [from, to, width] : matches) {
      if (width == 0) {
        row.SetColumnValue(to, cases->GetNumericValue(from));
      } else {
        // Not by SetColumnValue, which ends a text at a zero byte.
        const std::string_view text = textOf(cases->GetCase(), from);
        char* const bytes = reinterpret_cast<char*>(row.GetObsPointer(to));
        std::fill(std::copy(text.begin(), text.end(), bytes), bytes + CellBytes(width), ' ');
      }
    }
    out.AddRow(row.GetObsPointer(0));  // the texts are in its encoding
  }
  out.Close();
}
