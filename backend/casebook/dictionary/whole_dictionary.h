// Operations on a whole dictionary, for the library's own views, projections and file code.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "backend/casebook/dictionary/known_variable.h"
#include "casebook/data_source.h"

namespace casebook {

// From `first` up to but not including `end`.
struct CellRange {
  int first, end;
};

// A dictionary as it was, to be compared with what has become of it. It shares nothing that callers
// can change through a reference.
struct PastDictionary {
  std::vector<DORV_Variable> variables;
  DORV_TrendsInfo trends;
  DataEditorFormattingInfo formatting;
  std::uint64_t changes = 0;  // that were made through the source itself
};

struct WholeDictionary {
  // A variable's place in a case. The number of variables gives an empty one at the end.
  static CellRange cellsOf(const DORV_DataSource& source, int variable);
  // The same in a case that was made when the source's variables lay so. Error 1209 if this one has
  // no place there.
  static CellRange cellsOf(const DORV_DataSource& source, int variable, const CasePlaces& cases);

  // Where the variables lie in a case that is made now.
  static std::shared_ptr<const CasePlaces> placesOf(const DORV_DataSource& source);
  // For a dictionary that has just been read.
  static void fixNames(const DORV_DataSource& source);
  // Notes that the source's cases have the form that its dictionary says.
  static void fixCases(const DORV_DataSource& source);
  // The same for the cases of its parent, through which a view finds its own.
  static void fixParentsCases(DORV_DataSource& view);
  // Raises error 1209, which names a variable, if variables have since been moved, removed or
  // changed in their cells, so that they would show each other's values. Variables may have been
  // appended.
  static void checkCases(const DORV_DataSource& source);
  // The same for each case that is added, and quick.
  static void checkEachCase(DORV_DataSource& source);
  // The same for cases of `other` that are to become the source's. If the two have no variable in
  // common, those of `other` must be the source's first by name and type, too. Texts must be in the
  // same encoding.
  static void checkCases(const DORV_DataSource& source, const DORV_DataSource& other);
  // The same for those that were made while the variables of `other` lay so.
  static void checkCases(const DORV_DataSource& source, const DORV_DataSource& other,
                         const CasePlaces& cases);
  static void checkEachCase(DORV_DataSource& source, const DORV_DataSource& other,
                            const std::shared_ptr<const CasePlaces>& cases);

  // Raises the same error, which names the variable at this place.
  [[noreturn]] static void refuseCasesOf(const DORV_DataSource& source, unsigned place);

  // The end of each case: the cells, missing or blank, of the variables that were appended after
  // the cases got their form. The first `known` cells belong to none.
  static std::vector<OBS> appendedCells(const DORV_DataSource& source, unsigned known);

  // The source's parent, if it has one. Error 1209 if that has ended.
  static const DORV_DataSource* parentOf(const DORV_DataSource& source);

  // The variable's identity. If it was assigned from another of the source, it gets its own first.
  static LocallyUniqueID ownIdentity(DORV_DataSource& source, int variable);

  // From now on CopyDictionary doesn't clear it.
  static void keepFileName(DORV_DataSource& source);

  // To be added to. GetMRSets gives a copy.
  static std::vector<VariableSetImpl>& responseSets(DORV_DataSource& source);

  // For a view in which the index's keys would lie elsewhere, or be other texts.
  static void dropSortIndex(DORV_DataSource& source);

  static PastDictionary present(const DORV_DataSource& source);
  // Whether anything has changed that a data file keeps, and whether only that: each variable is
  // still of its type.
  static bool hasChanged(const DORV_DataSource& source, const PastDictionary& past);
  static bool hasSameTypes(const DORV_DataSource& source, const PastDictionary& past);

  // Copies of all handles, to be changed and given back.
  static std::vector<DORV_Variable> variables(const DORV_DataSource& source);

  // Puts `variables` in place of all that the source has, in one pass, whatever their widths and
  // identities. Otherwise it is like deleting and appending: the source becomes dirty, and a split
  // goes if one of its variables is no longer there.
  static void replaceVariables(DORV_DataSource& source,
                               const std::vector<DORV_Variable>& variables);

  // Of the texts, which is the active one until another is set. One that was chosen by a caller
  // survives CopyDictionary.
  static std::string encodingInUse(const DORV_DataSource& source);
  static void setEncoding(DORV_DataSource& source, const std::string& name, bool isChosen = false);
  // Whether that is another than the active one.
  static bool isForeign(const DORV_DataSource& source);
  // Fills the cells of a string of this width with the text up to a NUL, cut at a whole character
  // and padded with blanks. The text is in the source's encoding: if that isn't the active one, a
  // text that plainly is in another raises error 1209.
  static void storeText(const DORV_DataSource& source, OBS* cells, int width,
                        std::string_view text);
  // The same error for a case of `other` whose texts are plainly in that one's encoding, and not in
  // the source's, which a caller may have named wrongly; and for a dictionary's own texts.
  static void checkTexts(const DORV_DataSource& source, const DORV_DataSource& other,
                         const CasePlaces& cases, const OBS* cells);
  static void checkTexts(const DORV_DataSource& source);
  // The same error for a case of the source with a text that isn't plain ASCII, if the dictionary
  // came from a source in another encoding, and the cases didn't.
  static void checkTexts(const DORV_DataSource& source, const OBS* cells);

  // The types that have an extension block, ascending. They may lie far apart.
  static std::vector<int> extensionTypes(const DORV_DataSource& source);
};

// What texts tell of whether they are in UTF-8, where nobody names their encoding.
struct TextsSeen {
  void add(std::string_view text);
  // All of a dictionary's; those of a case.
  void add(const DORV_DataSource& source);
  void add(const DORV_DataSource& source, const OBS* cells);
  // Some go beyond ASCII, and all are valid, up to where they may have been cut.
  bool areUtf8() const { return hasUtf8 && !hasOther; }

  bool hasUtf8 = false, hasOther = false;
};

std::string activeEncodingName();

// Gives the names "v1", "v2" and so on to the variables whose names are empty, too long, made of
// the wrong characters or used before, as the active encoding has it. Returns whether there are
// any.
bool repairVariableNames(DORV_DataSource& source);

}  // namespace casebook
