// The date variables, periodicity and ranges of a time series.
#include "casebook/trends.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>
#include <tuple>
#include <utility>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/messages.h"
#include "casebook/data_source.h"
#include "hostlayer/contract.h"
#include "hostlayer/serialization.h"

using namespace casebook;

namespace {

// By DateType.
constexpr std::string_view kVariableNames[] = {"",        "CYCLE_",  "YEAR_", "QUARTER_",
                                               "MONTH_",  "WEEK_",   "DAY_",  "HOUR_",
                                               "MINUTE_", "SECOND_", "OBS_",  "DATE_"};

// A date variable must bear exactly the name listed for its type, and must be numeric unless the
// type is e_DATKEY, which needs a string. Type 2, for example, demands a numeric YEAR_.
bool suits(const DORV_Variable& variable, int dateType) {
  return dateType > 0 && dateType < std::ssize(kVariableNames) &&
         variable.GetUpperCaseName() == kVariableNames[dateType] &&
         (variable.GetType() != 0) == (dateType == DORV_TrendsInfo::e_DATKEY);
}

// A null source and an index out of range both give null, so callers may pass a stored index
// unchecked.
const DORV_Variable* variableAt(const DORV_DataSource* source, int index) {
  const bool exists = source && index >= 0 && index < static_cast<int>(source->ColumnCount());
  return exists ? &source->GetVariable(index) : nullptr;
}

LocallyUniqueID identityAt(const DORV_DataSource* source, int index) {
  const DORV_Variable* variable = variableAt(source, index);
  return variable ? variable->GetID() : LocallyUniqueID();
}

// The fold over the comma runs from left to right, so the order of the arguments is the order in
// the stream.
template <typename... Values>
void transferAll(VStream& stream, Values&... values) {
  (stream.Transfer(values), ...);
}

}  // namespace

DORV_TrendsInfo::DateVariable::DateVariable() { values.fill({missingCell(), missingCell()}); }

// Only fData is taken over; fpDataSource stays, so the target remains with its own data source.
DORV_TrendsInfo& DORV_TrendsInfo::operator=(const DORV_TrendsInfo& other) {
  fData = other.fData;
  return *this;
}

DORV_TrendsInfo& DORV_TrendsInfo::operator=(DORV_TrendsInfo&& other) noexcept {
  fData = std::move(other.fData);
  return *this;
}

DORV_TrendsInfo::~DORV_TrendsInfo() = default;

void DORV_TrendsInfo::SetNDateVars(int nDateVars) {
  REQUIRE(nDateVars < eMaxDateVars);
  Reset(true);
  // There is one entry more than the count, and the last one is kept for the e_DATKEY variable: 3
  // date variables make 4 entries, and GetNDateVars() takes the extra one off again. A count of
  // zero or less leaves no entries at all.
  if (nDateVars > 0) fData.fVars.resize(nDateVars + 1);
}

int DORV_TrendsInfo::GetNDateVars() const {
  return fData.fVars.empty() ? 0 : static_cast<int>(fData.fVars.size()) - 1;
}

void DORV_TrendsInfo::SetDateVar(int iDateVar, int varIndex, int iType, int value) {
  REQUIRE_AS(iDateVar >= 0 && !fData.fVars.empty(), "iDateVar >= 0 && fData.fVars != 0");
  const int count = GetNDateVars();
  REQUIRE_AS(iDateVar < count || (iDateVar == count && (iType == e_DATKEY || iType == e_NONE)),
             "iDateVar < fData.fnDateVars || (iDateVar == fData.fnDateVars && "
             "(iType == e_DATKEY || iType == e_NONE))");
  DateVariable& entry = fData.fVars[iDateVar];
  entry.type = iType;
  // With e_NONE only the type changes; the index, value and id stay as they were.
  if (iType == e_NONE) return;
  entry.index = varIndex;
  entry.value = value;
  // The identity is kept beside the index so that Validate() can find the variable again after it
  // has moved.
  entry.id = identityAt(fpDataSource, varIndex);
}

void DORV_TrendsInfo::GetDateVar(int iDateVar, int& varIndex, int& iType, int& value) const {
  // Unlike the range values below, this also accepts the closing entry, whose number equals
  // GetNDateVars().
  REQUIRE_AS(iDateVar >= 0 && iDateVar < std::ssize(fData.fVars),
             "iDateVar >= 0 && iDateVar <= fData.fnDateVars && fData.fVars != 0");
  const DateVariable& entry = fData.fVars[iDateVar];
  varIndex = entry.index;
  iType = entry.type;
  value = entry.value;
}

void DORV_TrendsInfo::SetStart(int first, int second) { fData.start = {first, second}; }

void DORV_TrendsInfo::GetStart(int& first, int& second) const {
  first = fData.start[0];
  second = fData.start[1];
}

void DORV_TrendsInfo::SetPeriod(bool hasPeriod, int period) {
  fData.hasPeriod = hasPeriod;
  fData.period = period;
}

void DORV_TrendsInfo::GetPeriod(bool& hasPeriod, int& period) const {
  hasPeriod = fData.hasPeriod;
  period = fData.period;
}

void DORV_TrendsInfo::setRange(RangeKind kind, Range range) {
  for (End& end : range) {
    // Ends are brought to one form, so that settings with the same meaning compare equal. An end
    // that is off but given as by date with case 7 becomes off, not by date, case 0.
    end.byDate = end.on && end.byDate;
    if (!end.on || end.byDate) end.caseNumber = 0;
  }
  fData.ranges[kind] = range;
  // The date values belonged to the old range, so they go. Callers must therefore set the range
  // first and its values afterwards. The closing entry is left out, as it holds no range values.
  for (int entry = 0; entry < GetNDateVars(); ++entry)
    fData.fVars[entry].values[kind].fill(missingCell());
}

void DORV_TrendsInfo::SetUse(bool on1, bool byDate1, long case1, bool on2, bool byDate2,
                             long case2) {
  setRange(kUse, {End{on1, byDate1, case1}, End{on2, byDate2, case2}});
}

void DORV_TrendsInfo::SetPred(bool on1, bool byDate1, long case1, bool on2, bool byDate2,
                              long case2) {
  setRange(kPrediction, {End{on1, byDate1, case1}, End{on2, byDate2, case2}});
}

void DORV_TrendsInfo::getEnd(RangeKind kind, int end, bool& on, bool& byDate,
                             long& caseNumber) const {
  const End& own = fData.ranges[kind][end];
  on = own.on;
  byDate = own.byDate;
  caseNumber = own.caseNumber;
}

void DORV_TrendsInfo::GetUse(bool& on1, bool& byDate1, long& case1, bool& on2, bool& byDate2,
                             long& case2) const {
  getEnd(kUse, 0, on1, byDate1, case1);
  getEnd(kUse, 1, on2, byDate2, case2);
}

void DORV_TrendsInfo::GetPred(bool& on1, bool& byDate1, long& case1, bool& on2, bool& byDate2,
                              long& case2) const {
  getEnd(kPrediction, 0, on1, byDate1, case1);
  getEnd(kPrediction, 1, on2, byDate2, case2);
}

// Range values exist for the entries before the closing one only, hence the stricter bound than in
// GetDateVar().
void DORV_TrendsInfo::requireNumericEntry(int iDateVar) const {
  REQUIRE_AS(iDateVar >= 0 && iDateVar < GetNDateVars(),
             "iDateVar >= 0 && iDateVar < fData.fnDateVars");
}

void DORV_TrendsInfo::setValues(RangeKind kind, int iDateVar, const RangeValues& values) {
  requireNumericEntry(iDateVar);
  for (std::size_t end = 0; end < values.size(); ++end) {
    const End& given = fData.ranges[kind][end];
    // A value is kept only for an end that is on and given by date; for another end it is silently
    // replaced by missing.
    fData.fVars[iDateVar].values[kind][end] =
        given.on && given.byDate ? values[end] : missingCell();
  }
}

void DORV_TrendsInfo::SetUseVar(int iDateVar, OBS first, OBS last) {
  setValues(kUse, iDateVar, {first, last});
}

void DORV_TrendsInfo::SetPredVar(int iDateVar, OBS first, OBS last) {
  setValues(kPrediction, iDateVar, {first, last});
}

void DORV_TrendsInfo::getValues(RangeKind kind, int iDateVar, OBS& first, OBS& last) const {
  requireNumericEntry(iDateVar);
  first = fData.fVars[iDateVar].values[kind][0];
  last = fData.fVars[iDateVar].values[kind][1];
}

void DORV_TrendsInfo::GetUseVar(int iDateVar, OBS& first, OBS& last) const {
  getValues(kUse, iDateVar, first, last);
}

void DORV_TrendsInfo::GetPredVar(int iDateVar, OBS& first, OBS& last) const {
  getValues(kPrediction, iDateVar, first, last);
}

// The date variables and the start go in either case. With `keep`, a period that is in force
// survives, and so do range ends given by case number. Ends given by date cannot survive, because
// their values lived in the entries just cleared.
void DORV_TrendsInfo::Reset(bool keep) {
  fData.fVars.clear();
  fData.start = Data().start;
  if (!keep || !fData.hasPeriod) fData.period = 1;
  for (Range& range : fData.ranges)
    for (End& end : range)
      if (!keep || !end.on || end.byDate) end = End();
}

// Checks the entries against the data source, which must be set, and returns false as soon as it
// had to drop something. An entry whose variable has merely moved gets its new index and still
// counts as valid.
bool DORV_TrendsInfo::Validate() {
  REQUIRE(fpDataSource);
  for (DateVariable& entry : fData.fVars) {
    if (entry.type == e_NONE) continue;
    const DORV_Variable* variable = variableAt(fpDataSource, entry.index);
    // The index is tried first; the search by identity is needed only when another variable, or
    // none, is now at that place.
    if (!variable || variable->GetID() != entry.id) {
      entry.index = fpDataSource->FindVarIndex(entry.id);
      variable = variableAt(fpDataSource, entry.index);
    }
    if (variable && suits(*variable, entry.type)) continue;
    // A vanished variable of the closing entry costs that entry alone. A vanished numeric one, or
    // a variable whose name or type no longer suits, makes the whole set useless.
    if (!variable && &entry == &fData.fVars.back())
      entry = DateVariable();
    else
      Reset(true);
    // Reset() may have cleared the vector under the loop, so the loop must not go on.
    return false;
  }
  return true;
}

bool DORV_TrendsInfo::UpdateVarIDs(const DORV_DataSource* source) {
  if (!source) return true;
  bool allFound = true;
  for (DateVariable& entry : fData.fVars) {
    // Here the index is believed and the identity renewed, the reverse of Validate().
    if (entry.index >= 0) entry.id = identityAt(source, entry.index);
    // An index of -1 is in order for e_NONE but counts as not found for another type. The loop
    // still goes on, so that the remaining entries get their identities.
    if (entry.index >= 0 ? entry.id.IsEmpty() : entry.type != e_NONE) allFound = false;
  }
  return allFound;
}

void DORV_TrendsInfo::Serialize(VStream& stream) {
  // Both directions work on a copy, so a load that is broken off by an exception leaves fData as
  // it was.
  Data data = fData;
  int count = GetNDateVars();
  transferAll(stream, count);
  // The count is checked before it decides how many entries are made below.
  if (count < 0 || count >= eMaxDateVars) refuseContent(kDamagedTrends, {std::to_string(count)});
  transferAll(stream, data.start[0], data.start[1], data.hasPeriod, data.period);
  for (Range& range : data.ranges)
    for (End& end : range) {
      // The stream carries an int, whatever the width of long on the platform.
      int caseNumber = static_cast<int>(end.caseNumber);
      transferAll(stream, end.on, end.byDate, caseNumber);
      end.caseNumber = caseNumber;
    }
  if (stream.IsLoading()) data.fVars.assign(count > 0 ? count + 1 : 0, DateVariable());
  for (DateVariable& entry : data.fVars) {
    transferAll(stream, entry.index, entry.type, entry.value);
    for (RangeValues& values : entry.values)
      transferAll(stream, values[0].NUMBER, values[1].NUMBER);
  }
  // The identities are not in the stream. Loaded entries have default ones until UpdateVarIDs()
  // derives them from the indexes.
  if (stream.IsLoading()) fData = std::move(data);
}

bool DORV_TrendsInfo::operator==(const DORV_TrendsInfo& other) const {
  auto settings = [](const Data& of) {
    return std::tie(of.start, of.hasPeriod, of.period, of.ranges);
  };
  auto sameEntry = [&](const DateVariable& own, const DateVariable& its) {
    if (own.id != its.id || own.index != its.index || own.type != its.type) return false;
    // The closing entry is recognised by its address, so this object's entries must be the first
    // range given to equal(). For that entry the value and range values do not count. For the
    // others the range values are compared by their bits, under which even a NaN equals itself.
    return &own == &fData.fVars.back() ||
           (own.value == its.value &&
            std::memcmp(&own.values, &its.values, sizeof own.values) == 0);
  };
  return settings(fData) == settings(other.fData) &&
         std::ranges::equal(fData.fVars, other.fData.fVars, sameEntry);
}
