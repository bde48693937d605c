// Sets as the lines of text that data files hold; variable_sets.h shows the four kinds.
#include <algorithm>
#include <cstdlib>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "casebook/variable_sets.h"
#include "hostlayer/contract.h"
#include "hostlayer/strings.h"

namespace {

constexpr std::string_view kLineEnds = "\r\n";

// "6 Colour". A line end would cut the line, whatever the length says.
std::string counted(std::string text) {
  // One byte replaces one byte, so the length written in front is the same with or without line
  // ends.
  std::ranges::replace_if(
      text, [](char byte) { return kLineEnds.find(byte) != kLineEnds.npos; }, ' ');
  return std::to_string(text.size()) + ' ' + text;
}

// What stands between the "=" and the names of a multiple-response set.
std::string describeResponses(const VariableSet& vset) {
  REPORT(vset.GetName()[0] == '$');
  if (vset.GetType() == VariableSet::kCategorySet) return "C " + counted(vset.GetLabel());
  REPORT(vset.GetValue().size() > 0);
  // Value "1" and label "Colour" give "D1 1 6 Colour", and with the flags "1" they give "E 1 1 1 6
  // Colour". No blank follows the D, as takeResponses reads the value's length right after it. A
  // label that is set by a variable is written as an empty one, "0 ".
  return (vset.qIsEnhancedDichotomy() ? "E " + vset.GetFlags() + ' ' : "D") +
         counted(vset.GetValue()) + ' ' +
         counted(vset.qLabelSetByVariable() ? "" : vset.GetLabel());
}

int recordOf(const VariableSet& set) {
  // This comes before the switch, which would put an enhanced set with the other dichotomies,
  // since both have the type kDichotomySet.
  if (set.qIsEnhancedDichotomy()) return DORV_DataSource::kEnhancedDichotomyExtension;
  switch (set.GetType()) {
    case VariableSet::kVariableSet: return DORV_DataSource::kVariableSetsExtension;
    case VariableSet::kCategorySet:
    case VariableSet::kDichotomySet: return DORV_DataSource::kMultipleResponseExtension;
  }
  return -1;
}

// Each of these takes something off the front of `line`, or what is left of it.

std::string_view takeBytes(std::string_view& line, std::size_t count) {
  const std::string_view taken = line.substr(0, count);
  line.remove_prefix(taken.size());
  return taken;
}

char takeByte(std::string_view& line) { return line.empty() ? '\0' : takeBytes(line, 1).front(); }

// Without the delimiter, find gives npos and the whole rest is taken. So the last name on a line
// needs nothing after it.
std::string takeUpTo(std::string_view& line, char delimiter) {
  const std::string_view token = takeBytes(line, line.find(delimiter));
  takeByte(line);
  return std::string(token);
}

void takeSpace(std::string_view& line) {
  const char space = takeByte(line);
  REPORT(space == ' ');
}

// A length beyond the end of the line is reported, and then what is left is taken.
std::string takeCounted(std::string_view& line, std::size_t length) {
  REPORT(length <= line.size());
  return std::string(takeBytes(line, length));
}

std::size_t lengthIn(const std::string& digits) {
  return std::strtoul(digits.c_str(), nullptr, 10);
}

std::string takeCountedValue(std::string_view& line) {
  const std::size_t length = lengthIn(takeUpTo(line, ' '));
  REPORT(length != 0);
  return takeCounted(line, length);
}

std::string takeLabel(std::string_view& line) {
  takeSpace(line);
  const std::string strLabelLength = takeUpTo(line, ' ');
  const std::size_t length = lengthIn(strLabelLength);
  // strtoul gives 0 for "0" and also for text without digits. The first character tells an empty
  // label from a missing length.
  REPORT((length != 0) || (strLabelLength[0] == '0'));
  std::string label = takeCounted(line, length);
  takeSpace(line);
  return label;
}

VariableSet::VariableSetType typeOfLetter(char variableSetType) {
  // An unknown letter is reported and then read as a category set, which has no value in front of
  // its label.
  if (!REPORT((variableSetType == 'D') || (variableSetType == 'C') || (variableSetType == 'E')))
    return VariableSet::kCategorySet;
  return variableSetType == 'C' ? VariableSet::kCategorySet : VariableSet::kDichotomySet;
}

// Takes the parts in the order in which describeResponses writes them. From "D1 1 6 Colour a b" it
// takes the type, the value "1" and the label "Colour", and leaves "a b" for the names.
void takeResponses(std::string_view& line, VariableSet& set) {
  const char type = takeByte(line);
  REPORT((type == 'D') || (type == 'C') || (type == 'E'));
  if (type == 'E') {
    const char blank = takeByte(line);
    REPORT(blank == ' ');
    set.SetFlags(takeUpTo(line, ' '));
  }
  set.SetType(typeOfLetter(type));
  if (set.GetType() == VariableSet::kDichotomySet) set.SetValue(takeCountedValue(line));
  set.SetLabel(takeLabel(line));
}

// Adds the sets of one record to a list.
class RecordSets {
 public:
  explicit RecordSets(std::vector<VariableSet>& sets) : sets_(sets) {}

  // A name that is new to this record is appended, even if the list had it before. When the record
  // repeats a name, the later set takes the place of the list's first one with that name, whatever
  // its letter case.
  void add(VariableSet set) {
    if (namesInRecord_.insert(set.GetName()).second)
      sets_.push_back(std::move(set));
    else
      sets_[firstWithNameOf(set)] = set;
  }

 private:
  static std::string upperCaseNameOf(const VariableSet& set) {
    std::string name = set.GetName();
    DORVMBstrupr_A(name.data());
    return name;
  }

  // The index is brought up to date only when a name repeats. emplace leaves an earlier entry
  // alone, so the first set of a name stays the one that is found. The name is in the list by
  // then, so at() finds it.
  std::size_t firstWithNameOf(const VariableSet& set) {
    for (; indexed_ < sets_.size(); ++indexed_)
      firstByName_.emplace(upperCaseNameOf(sets_[indexed_]), indexed_);
    return firstByName_.at(upperCaseNameOf(set));
  }

  std::vector<VariableSet>& sets_;
  std::unordered_set<std::string> namesInRecord_;
  std::unordered_map<std::string, std::size_t> firstByName_;  // Of the first indexed_ sets.
  std::size_t indexed_ = 0;
};

}  // namespace

std::string VariableSet::ToExtension() const {
  if (!REPORT_AS(recordOf(*this) >= 0, "0 && \"Category not handled\"")) return "";
  std::string line = GetName() + '=';
  if (GetType() != kVariableSet) line += describeResponses(*this);
  // takeLabel expects a blank after the label, even if no names follow.
  if (names().empty()) line += ' ';
  for (const std::string& name : names()) line.append(1, ' ').append(name);
  return line += '\n';
}

void VariableSet::parse(std::string_view line) {
  line = line.substr(0, line.find_first_of(kLineEnds));
  // Asked before the name is taken off the line, because the "$" goes with it. Only a name that
  // begins so is followed by a type, a value and a label.
  const bool hasResponses = line.starts_with('$');
  SetName(takeUpTo(line, '='));
  if (hasResponses) takeResponses(line, *this);
  while (!line.empty()) AddVariableName(takeUpTo(line, ' '));
}

// Appends to the text and passes over sets that belong in another record, so one list can serve
// each kind in turn.
void MakeExtension(const std::vector<VariableSet>& sets, std::string& text,
                   DORV_DataSource::ExtensionType kind) {
  for (const VariableSet& set : sets)
    if (recordOf(set) == kind) text += set.ToExtension();
}

void ParseExtension(const char* content, unsigned length, int kind,
                    std::vector<VariableSet>& sets) {
  RecordSets record(sets);
  for (std::string_view text(content, length); !text.empty();) {
    std::string line = takeUpTo(text, '\n');
    if (line.ends_with('\r')) line.pop_back();
    if (line.size() < 2) continue;
    // parse knows a multiple-response set by its "$". Without one, the type, value and label would
    // be read as names of variables.
    if (kind == DORV_DataSource::kMultipleResponseExtension && line[0] != '$') line.insert(0, "$");
    record.add(VariableSet(line));
  }
}
