// DORV_VariableImpl: the properties that the handles of one variable share.
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <tuple>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/name_rules.h"
#include "backend/casebook/dictionary/packed_format.h"
#include "backend/casebook/dictionary/position_index.h"
#include "backend/casebook/dictionary/variable_table.h"
#include "casebook/variable.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"

using namespace casebook;

namespace {

// Stores the properties of a variable in one record, my_, and tells others when it changes.
// Setters finish with SetDirty, while changes of name or identity also call
// VariableTable::doubtAll, because look-up tables are keyed by these. Label texts live in one pool
// for the whole process, and the record holds a pointer into it. Missing values are a rule and
// three slots, and the rule tells IsMissing and the comparison which slots count.
constexpr int kMostMissingValues = 3;
constexpr short kNumberDisplayWidth = 8;
// The setters for level and alignment keep just these low bits, so 0x12 as a level would be stored
// as 2.
constexpr int kLevelBits = 0xF;
constexpr int kAlignmentBits = 0x3;

// Being atomic, it gives threads that make variables at the same time different serials, until 32
// bits run over.
std::atomic<std::uint32_t> nextSerial = 0;
std::atomic<std::uint32_t> originator = 0;

// Files bring rules of any value.
int valuesOfRule(int rule) { return std::min(std::abs(rule), kMostMissingValues); }

// Keeps one label for each distinct text and never takes a finished one out, so the pointers it
// hands out stay valid. A label has the same position in the deque and in the index.
class LabelPool {
 public:
  DORV_VarLabel* insert(std::string_view text) {
    const std::uint32_t hash = hashBytes(text);
    // Held over both the search and the insertion. Otherwise two threads could each miss the text
    // and add it twice.
    std::lock_guard lock(mutex_);
    const int found = index_.find(hash, [&](int label) { return labels_[label].Text() == text; });
    if (found >= 0) return &labels_[found];
    // A deque doesn't move its elements when it grows at the end, which the pointers already
    // handed out depend on.
    labels_.emplace_back(text);
    try {
      index_.append(hash);
    } catch (...) {
      // If the index can't grow, the label must go too, or the positions of later labels would be
      // off by one.
      labels_.pop_back();
      throw;
    }
    return &labels_.back();
  }

 private:
  std::mutex mutex_;
  std::deque<DORV_VarLabel> labels_;
  PositionIndex index_;
};

}  // namespace

// Type 0 is a number and a positive type is the width of a text. A text of width 12 starts
// nominal, left-aligned and 12 wide; a number starts with unknown level, right-aligned and 8 wide.
DORV_VariableImpl::DORV_VariableImpl(int type) {
  if (type > MAX_STRING_TYPE) refuse(kNotAllowedNow, kNoSuchWidth, {std::to_string(type)});
  my_.type = static_cast<short>(type);
  my_.printFormat = my_.writeFormat = defaultFormat(type);
  my_.displayWidth = type > 0 ? my_.type : kNumberDisplayWidth;
  my_.level = type > 0 ? kNominal : kUnknownLevel;
  my_.alignment = type > 0 ? kLeft : kRight;
  my_.id = newIdentity();
}

// The copy keeps the identity too. NewID makes it a variable of its own.
DORV_VariableImpl::DORV_VariableImpl(const DORV_VariableImpl& other) = default;

DORV_VariableImpl& DORV_VariableImpl::operator=(const DORV_VariableImpl& other) {
  my_ = other.my_;
  // Name and identity may both have changed under handles that some table has already indexed.
  VariableTable::doubtAll();
  return *this;
}

DORV_VariableImpl::~DORV_VariableImpl() = default;

LocallyUniqueID DORV_VariableImpl::newIdentity() { return {nextSerial++, originator}; }

DORV_VarLabel* DORV_VariableImpl::InsertLabel(const char* text, unsigned length) {
  static auto& pool = *new LabelPool;  // Never destroyed: labels outlive all static objects.
  return pool.insert({text, length});
}

// Goes into identities made from now on; those already given keep their old tag.
void DORV_VariableImpl::SetOriginator(int tag) {
  originator = tag;
  DORV_VLMapRegistry::SetOriginator(tag);
}

// Goes by the print format and not by the stored type. SetType keeps the two in step by converting
// the formats.
bool DORV_VariableImpl::isString() const { return unpackFormat(my_.printFormat).TYPE == FMT_A; }

const char* DORV_VariableImpl::GetLabel() const {
  return my_.label ? my_.label->Text().c_str() : nullptr;
}

// The label is tested first, since GetLabel returns null without one and a std::string can't be
// made from that.
std::string DORV_VariableImpl::GetPreferredLabel() const {
  return my_.label ? GetLabel() : GetName();
}

// Hands out all three slots whatever the rule is. Those that the rule doesn't use may hold values
// of an earlier rule.
DORV_VariableImpl::Rule DORV_VariableImpl::GetMissingValues(OBS& v1, OBS& v2, OBS& v3) const {
  v1 = my_.missing[0];
  v2 = my_.missing[1];
  v3 = my_.missing[2];
  return my_.rule;
}

bool DORV_VariableImpl::IsMissing(const OBS* value) const {
  auto isValue = [&](const OBS& missing) {
    const bool isZero = my_.type == 0 && missing.NUMBER == 0 && value->NUMBER == 0;
    return isZero || bitsOf(missing) == bitsOf(*value);  // -0.0 has other bits than 0
  };
  if (my_.type == 0) {
    // The system-missing number is missing under every rule, even when no values are set.
    if (value->NUMBER == kSystemMissing) return true;
    const auto& [low, high, extra] = my_.missing;
    if (my_.rule == kRangeAndValue && isValue(extra)) return true;
    // Both ends belong to the range. With 1 to 5 and the extra value 99, the numbers 3, 5 and 99
    // are missing and 6 isn't.
    if (my_.rule == kRangeAndValue || my_.rule == kRange)
      return low.NUMBER <= value->NUMBER && value->NUMBER <= high.NUMBER;
  }
  // Here the rule is itself the number of values to compare. A text with a range rule, or any rule
  // outside these, has no missing values.
  return my_.rule >= kOneValue && my_.rule <= kThreeValues &&
         std::any_of(my_.missing, my_.missing + my_.rule, isValue);
}

// Leaves telling the tables to its caller, as SetName does right after it.
void DORV_VariableImpl::storeName(std::string_view name) {
  if (name.starts_with(platform::kByteOrderMark) && qUTF8mode())
    name.remove_prefix(platform::kByteOrderMark.size());
  name = withoutTrailingBlanks(name);
  const UpperCaseName upperCase(name);  // First, since `name` may lie in either string.
  my_.name = name;
  my_.upperCaseName = upperCase.text();
  SetDirty();
}

void DORV_VariableImpl::SetName(const char* name) { SetName(name, std::strlen(name)); }

void DORV_VariableImpl::SetName(const char* name, unsigned length) {
  storeName({name, length});
  VariableTable::doubtAll();
}

void DORV_VariableImpl::SetType(int type) {
  REQUIRE(0 <= type && type <= MAX_STRING_TYPE);
  if (type != my_.type) {
    // The formats are converted while my_.type is still the old type; the new one is stored last
    // because the tests below compare with it.
    my_.printFormat = formatForNewType(my_.printFormat, type);
    my_.writeFormat = formatForNewType(my_.writeFormat, type);
    const bool isNumber = type == 0;
    // Only a change between number and text clears the rule. A text that goes from width 8 to 20
    // keeps its missing values.
    if (isNumber != (my_.type == 0)) {
      // A number's bytes would be taken for texts: 5.0 would make blanks missing.
      my_.rule = kNoValues;
      if (my_.valueLabels.IsValid() &&
          isNumber != (DORV_ValueLabelMap(my_.valueLabels).Type() == 0))
        my_.valueLabels = {};
    }
    my_.type = static_cast<short>(type);
  }
  SetDirty();
}

void DORV_VariableImpl::SetLabel(const char* text) { SetLabel(text, text ? std::strlen(text) : 0); }

void DORV_VariableImpl::SetLabel(const char* text, unsigned length) {
  // A null text removes the label, whereas an empty one is stored as a label without characters.
  SetLabel(text ? InsertLabel(text, length) : nullptr);
}

// Keeps the pointer and doesn't own the label, so the label must outlive the variable, as those of
// the pool do.
void DORV_VariableImpl::SetLabel(const DORV_VarLabel* label) {
  my_.label = label;
  SetDirty();
}

void DORV_VariableImpl::SetMissingValues(int rule, const OBS* v1, const OBS* v2, const OBS* v3) {
  // A number that is no rule must not become one by losing its high bits.
  my_.rule = static_cast<Rule>(std::clamp(rule, INT8_MIN, INT8_MAX));
  // The count is the rule without its sign, at most three: -2 needs two values, 127 needs three.
  // Slots beyond the count keep their old contents.
  const int count = valuesOfRule(my_.rule);
  REQUIRE_AS(count < 1 || v1, "v1");
  REQUIRE_AS(count < 2 || v2, "v2");
  REQUIRE_AS(count < 3 || v3, "v3");
  const OBS* const values[] = {v1, v2, v3};
  for (int value = 0; value < count; ++value) my_.missing[value] = *values[value];
  SetDirty();
}

void DORV_VariableImpl::SetMeasurementLevel(MeasurementLevel level) {
  my_.level = level & kLevelBits;
  SetDirty();
}

void DORV_VariableImpl::SetAlignment(Alignment alignment) {
  my_.alignment = alignment & kAlignmentBits;
  SetDirty();
}

void DORV_VariableImpl::SetRole(Role role) {
  my_.role = role;
  SetDirty();
}

void DORV_VariableImpl::SetDisplayWidth(short width) {
  my_.displayWidth = width;
  SetDirty();
}

void DORV_VariableImpl::SetAttributes(const DatasourceAttributes& attributes) {
  my_.attributes = attributes;
  SetDirty();
}

void DORV_VariableImpl::SetValueLabels(const DORV_VLImplPointer& labels) {
  my_.valueLabels = labels;
  SetDirty();
}

void DORV_VariableImpl::MakeObsolete() {
  my_.obsolete = true;
  SetDirty();
}

void DORV_VariableImpl::SetID(LocallyUniqueID id) {
  my_.id = id;
  // Tables find variables by identity as well, so they must check their entries before the next
  // look-up.
  VariableTable::doubtAll();
}

void DORV_VariableImpl::NewID() { SetID(newIdentity()); }

// Compares descriptions, not identities: two variables with different IDs can be equal.
bool DORV_VariableImpl::operator==(const DORV_VariableImpl& other) const {
  auto plain = [](const Properties& of) {
    return std::tie(of.name, of.type, of.rule, of.printFormat, of.writeFormat, of.displayWidth,
                    of.level, of.alignment, of.role, of.attributes);
  };
  const Properties& its = other.my_;
  // Two labels are compared by text. If one is absent, the pointers are equal only when both are
  // null.
  const bool sameLabel =
      my_.label && its.label ? my_.label->Text() == its.label->Text() : my_.label == its.label;
  // The rules are known to be equal before the slots are compared, so one count serves both sides.
  // Unused slots are left out, as they may hold old values.
  return sameLabel && plain(my_) == plain(its) &&
         std::memcmp(my_.missing, its.missing, valuesOfRule(my_.rule) * sizeof(OBS)) == 0 &&
         DORV_ValueLabelMap(my_.valueLabels) == DORV_ValueLabelMap(its.valueLabels);
}
