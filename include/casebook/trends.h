// What time-series work knows of a data set: which variables carry each case's date, the
// periodicity, and the ranges of cases for estimation ("use") and for prediction.
#pragma once

#include <array>
#include <vector>

#include "casebook/cells.h"
#include "casebook/identity.h"

#pragma GCC visibility push(default)

class DORV_DataSource;
class VStream;

// With n date variables there are n + 1 entries. The last is for the string DATE_, or for nothing.
class DORV_TrendsInfo {
 public:
  enum : int { eMaxDateVars = 11 };

  // Each type belongs to the variable of its name: e_YEAR to YEAR_, and e_DATKEY to DATE_.
  enum DateType : int {
    e_NONE,
    e_CYCLE,
    e_YEAR,
    e_QUARTER,
    e_MONTH,
    e_WEEK,
    e_DAY,
    e_HOUR,
    e_MINUTE,
    e_SECOND,
    e_OBS,
    e_DATKEY,
  };

  DORV_TrendsInfo() = default;
  DORV_TrendsInfo(const DORV_TrendsInfo&) = default;
  DORV_TrendsInfo(DORV_TrendsInfo&&) noexcept = default;
  // Assignment leaves this object with its own data source.
  DORV_TrendsInfo& operator=(const DORV_TrendsInfo& other);
  DORV_TrendsInfo& operator=(DORV_TrendsInfo&& other) noexcept;
  virtual ~DORV_TrendsInfo();

  // The source whose variables are meant; not owned.
  void SetDataSource(const DORV_DataSource* source) { fpDataSource = source; }

  // Reset(true), and then room for 0 to 10 date variables.
  void SetNDateVars(int nDateVars);
  [[nodiscard]] int GetNDateVars() const;
  void SetDateVar(int iDateVar, int varIndex, int iType, int value);
  void GetDateVar(int iDateVar, int& varIndex, int& iType, int& value) const;

  void SetStart(int first, int second);
  void GetStart(int& first, int& second) const;
  void SetPeriod(bool hasPeriod, int period);
  void GetPeriod(bool& hasPeriod, int& period) const;

  // The two ends of a range. Each is off, a case number, or given by date: then SetUseVar or
  // SetPredVar gives each date variable's value there. Setting a range clears those values.
  void SetUse(bool on1, bool byDate1, long case1, bool on2, bool byDate2, long case2);
  void SetPred(bool on1, bool byDate1, long case1, bool on2, bool byDate2, long case2);
  void GetUse(bool& on1, bool& byDate1, long& case1, bool& on2, bool& byDate2, long& case2) const;
  void GetPred(bool& on1, bool& byDate1, long& case1, bool& on2, bool& byDate2, long& case2) const;
  // An end that is not given by date has the system-missing value.
  void SetUseVar(int iDateVar, OBS first, OBS last);
  void SetPredVar(int iDateVar, OBS first, OBS last);
  void GetUseVar(int iDateVar, OBS& first, OBS& last) const;
  void GetPredVar(int iDateVar, OBS& first, OBS& last) const;

  // Drops the date variables. With `keep`, the period and the ends at case numbers stay.
  void Reset(bool keep);
  // Checks the entries against the data source, and follows variables that have moved. False when
  // DATE_ is gone, which drops its entry, or when anything else is wrong, which is Reset(true).
  bool Validate();
  // Takes each entry's identity from the variable at its index. False when one has none.
  bool UpdateVarIDs(const DORV_DataSource* source);
  // Stores or loads all but the identities; call UpdateVarIDs after loading. A load that fails
  // changes nothing: a count outside 0 to 10 raises error 1204.
  void Serialize(VStream& stream);

  [[nodiscard]] bool operator==(const DORV_TrendsInfo& other) const;

 private:
  enum RangeKind { kUse, kPrediction };

  struct End {
    bool on = false;
    bool byDate = false;
    long caseNumber = 0;
    bool operator==(const End&) const = default;
  };
  using Range = std::array<End, 2>;
  using RangeValues = std::array<OBS, 2>;

  struct DateVariable {
    DateVariable();
    std::array<RangeValues, 2> values;  // By RangeKind.
    LocallyUniqueID id;
    int index = -1;
    int type = e_NONE;
    int value = 1;
  };

  struct Data {
    std::vector<DateVariable> fVars;
    std::array<int, 2> start = {1, 1};
    bool hasPeriod = false;
    int period = 1;
    std::array<Range, 2> ranges;  // By RangeKind.
  };

  void requireNumericEntry(int iDateVar) const;
  void setRange(RangeKind kind, Range range);
  void getEnd(RangeKind kind, int end, bool& on, bool& byDate, long& caseNumber) const;
  void setValues(RangeKind kind, int iDateVar, const RangeValues& values);
  void getValues(RangeKind kind, int iDateVar, OBS& first, OBS& last) const;

  const DORV_DataSource* fpDataSource = nullptr;
  Data fData;
};

#pragma GCC visibility pop
