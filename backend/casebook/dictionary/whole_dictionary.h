// Operations on a whole dictionary, for the library's own views, projections and file code.
#pragma once

#include <string>
#include <vector>

#include "casebook/data_source.h"

namespace casebook {

// From `first` up to but not including `end`.
struct CellRange {
  int first, end;
};

struct WholeDictionary {
  // A variable's place in a case. The number of variables gives an empty one at the end.
  static CellRange cellsOf(const DORV_DataSource& source, int variable);

  // Notes that the source's cases have the form that its dictionary says.
  static void fixCases(DORV_DataSource& source);
  // Raises error 1209 if variables have since been moved, removed or changed in their cells, so
  // that they would show each other's values. Variables may have been appended.
  static void checkCases(const DORV_DataSource& source);
  // The same for cases of `other` that are to become the source's.
  static void checkCases(DORV_DataSource& source, const DORV_DataSource& other);

  // Copies of all handles, to be changed and given back.
  static std::vector<DORV_Variable> variables(const DORV_DataSource& source);

  // Puts `variables` in place of all that the source has, in one pass, whatever their widths and
  // identities. Otherwise it is like deleting and appending: the source becomes dirty, and a split
  // goes if one of its variables is no longer there.
  static void replaceVariables(DORV_DataSource& source,
                               const std::vector<DORV_Variable>& variables);

  // Of the texts. Empty for the active one.
  static const std::string& encoding(const DORV_DataSource& source);
  static void setEncoding(DORV_DataSource& source, const std::string& name);

  // The types that have an extension block, ascending. They may lie far apart.
  static std::vector<int> extensionTypes(const DORV_DataSource& source);
};

// Gives the names "v1", "v2" and so on to the variables whose names are empty, too long, made of
// the wrong characters or used before, as the active encoding has it. Returns whether there are
// any.
bool repairVariableNames(DORV_DataSource& source);

}  // namespace casebook
