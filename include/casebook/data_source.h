// A data set's dictionary, and the base of everything that has cases: files, stores and views. It
// holds the variables in their order, where each lies in a case, and all that belongs to the data
// set as a whole. A derived class adds the cases, through MakeIterator.
//
// One thread at a time changes a dictionary. Any number may copy it or make const calls on it,
// except Register and UnRegister.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "casebook/attributes.h"
#include "casebook/editor_formatting.h"
#include "casebook/extension_block.h"
#include "casebook/sort_index.h"
#include "casebook/stored_set.h"
#include "casebook/trends.h"
#include "casebook/variable.h"
#include "hostlayer/file_name.h"

namespace casebook {
struct WholeDictionary;
}

#pragma GCC visibility push(default)

class DORV_InputCaseIterator;

class DORV_DataSource {
 public:
  enum : unsigned { eMaxSplitVars = 8 };

  // Types of extension blocks and records that the dictionary's own classes know.
  enum ExtensionType : int {
    kDocumentsExtension = 0,
    kVariableSetsExtension = 5,
    kMultipleResponseExtension = 7,
    kEnhancedDichotomyExtension = 19,
  };

  // Hears of every iterator that is made over a source.
  class Observer {
   public:
    virtual ~Observer() = default;
    // The iterator is still being constructed: use only its address and its case.
    virtual void IteratorMade(DORV_InputCaseIterator* /*iterator*/) {}
  };

  // Reads one extension block. It shares the block, and never sees later changes to it.
  class Extension {
   public:
    // The source's block of this type, or else an empty one.
    Extension(const DORV_DataSource& source, int type);
    // `block` may be null.
    Extension(const RefCountPtr<DORV_ExtensionImpl>& block) : block_(block) {}

    [[nodiscard]] const RefCountPtr<DORV_ExtensionImpl>& Impl() const { return block_; }
    // -1 without a block.
    [[nodiscard]] int Type() const;
    [[nodiscard]] int ElementSize() const;
    // In elements.
    [[nodiscard]] long Length() const;
    // Needs a block.
    [[nodiscard]] std::string Elements() const;
    // Copies as many of the next elements as fit in `bytes`, and returns their number.
    long GetNext(void* buffer, long bytes);

   private:
    RefCountPtr<DORV_ExtensionImpl> block_;
    long position_ = 0;
  };

  // Empty, or a copy of the parent's dictionary. The parent is not owned and must outlive this.
  explicit DORV_DataSource(const DORV_DataSource* parent = nullptr);
  DORV_DataSource& operator=(const DORV_DataSource&) = delete;
  virtual ~DORV_DataSource();

  // Takes over all of the other's dictionary, but keeps its own parent and sort index and has no
  // file name.
  void CopyDictionary(const DORV_DataSource& other);

  // The value of a number that is absent, and the ends of the open ranges.
  [[nodiscard]] static double SystemMissing();
  [[nodiscard]] static double HighNumber();
  [[nodiscard]] static double LowNumber();

  // ---- Cases

  // An iterator before the first case, which the caller owns and deletes before this source. It
  // reads into `area`, of GetObsAreaSize() cells, or with null into an area of its own.
  [[nodiscard]] virtual DORV_InputCaseIterator* MakeIterator(OBS* area) const = 0;
  // -1 when it is not known.
  [[nodiscard]] virtual std::int64_t RowCount() const;
  [[nodiscard]] virtual bool IsLoaded() const;

  // ---- Variables. A reference to one is valid until variables are added or removed.

  [[nodiscard]] unsigned ColumnCount() const;
  // A change through the reference is the dictionary's, but does not make it dirty.
  [[nodiscard]] DORV_Variable& GetVariable(int index);
  [[nodiscard]] const DORV_Variable& GetVariable(int index) const;
  // Appends a variable; `index` gets its position. The type is 0 for a number, or a string's width
  // in bytes, at most 32767. A copy of one that stays in this dictionary gets an identity of its
  // own.
  DORV_Variable& MakeVariable(const DORV_Variable& var, unsigned* index = nullptr);
  DORV_Variable& MakeVariable(int type, unsigned* index = nullptr);
  // The new variable gets the position `index`, from 0 to ColumnCount().
  DORV_Variable& InsertVariable(long index, const DORV_Variable& var);
  // Replaces a variable by a changed copy of it: the identities must be the same.
  void SetVariable(long index, const DORV_Variable& var);
  // Removes `first` to `last`, inclusive. If one is a split variable, the whole split goes.
  void DeleteVariables(int first, int last);

  // The first variable from `start` on, and then from 0 on, with this name in any letter case, or
  // -1. Trailing blanks do not count.
  [[nodiscard]] int FindVarIndex(const char* name, int start = 0) const;
  [[nodiscard]] int FindVarIndex(LocallyUniqueID id) const;
  // A valid name that no variable has, made from `name` as by GenerateDORVName.
  [[nodiscard]] std::string GoodVarName(const std::string& name) const;

  // ---- Where the variables lie in a case

  // The cells of a case.
  [[nodiscard]] virtual unsigned GetObsAreaSize() const;
  // A variable's first cell. ColumnCount() gives the end of the case, and -1 gives -1.
  [[nodiscard]] int ObsIndex(int var) const;
  // Sets these variables in `area` to system-missing or to blanks.
  void InitCells(OBS* area, unsigned firstVar, unsigned nVars) const;

  // ---- Weight, filter and split. They follow their variables; an index is -1 when there is none.

  // An index that names no variable removes the weight or the filter.
  void SetWeightVar(int index);
  [[nodiscard]] int GetWeightVarIndex() const;
  [[nodiscard]] LocallyUniqueID GetWeightVariableID() const;
  void SetFilterVar(int index);
  [[nodiscard]] int GetFilterVarIndex() const;
  [[nodiscard]] LocallyUniqueID GetFilterVariableID() const;
  // The variables may have eight cells together. None removes the split.
  void SetSplit(unsigned nVars, const int* varIndexes, bool separate);
  [[nodiscard]] virtual unsigned GetNSplitVars() const;
  [[nodiscard]] virtual int GetSplitVarIndex(unsigned index) const;
  [[nodiscard]] virtual LocallyUniqueID GetSplitVarID(unsigned index) const;
  [[nodiscard]] virtual bool GetSplitqSeparate() const;

  // ---- Properties. Texts and references are valid until they are set again or CopyDictionary.

  // Null stands for no label.
  [[nodiscard]] const char* GetLabel() const;
  void SetLabel(const char* text);
  // The file's name; as a text, in the active encoding. Null clears it.
  [[nodiscard]] const char* GetFileSpec() const;
  [[nodiscard]] const ExtNameStr& GetFileSpecExt() const;
  void SetFileSpec(const ExtNameStr& name);
  void SetFileSpec(const char* name);
  // A date as in dates.h; without an argument the local time.
  [[nodiscard]] double GetTimestamp() const;
  void SetTimestamp(double date);
  void SetTimestamp();
  [[nodiscard]] long long RowsPerImputation() const;
  void RowsPerImputation(long long rows);
  [[nodiscard]] const DatasourceAttributes& GetAttributes() const;
  void SetAttributes(const DatasourceAttributes& attributes);
  [[nodiscard]] DataEditorFormattingInfo& GetDEFormattingInfo() const;
  void SetDEFormattingInfo(const DataEditorFormattingInfo& formatting);
  // The members are this dictionary's own variables. Another's sets are taken over by their names,
  // with VariableSets and SaveVariableSets (variable_sets.h); as they are they would have no
  // members.
  [[nodiscard]] std::vector<VariableSetImpl> GetVariableSets() const;
  void SetVariableSets(const std::vector<VariableSetImpl>& sets);
  [[nodiscard]] std::vector<VariableSetImpl> GetMRSets() const;
  void SetMRSets(const std::vector<VariableSetImpl>& sets);
  [[nodiscard]] DORV_TrendsInfo& GetTrendsInfo() const;
  // Never null.
  [[nodiscard]] SortIndexInfo* GetSortIndexInfo() const;
  // An index with keys counts as valid.
  void SetSortIndexInfo(const SortIndexInfo& index);
  [[nodiscard]] bool IsIndexValid() const;
  void SetIndexValid(bool valid);

  // Whether there is something to save. True at first, and after a change to the list of variables,
  // the weight, label, attributes, formatting, sets, sort keys or extension blocks.
  [[nodiscard]] bool IsDirty() const;
  // Either way the sort index no longer counts as valid.
  void SetDirty(bool dirty);

  // ---- Extension blocks. Types are not negative, and an empty block is no block.

  [[nodiscard]] bool HasExtension(int type) const;
  // Copies the elements. An element size below 1 counts as 1.
  void SetExtension(int type, int elementSize, long nElements, const void* content);
  // These share the reader's block.
  void SetExtension(int type, Extension extension);
  void SetExtension(const Extension& extension);
  // Appends to a block that exists.
  void ExtendExtension(int type, long nElements, const void* content);
  [[nodiscard]] long ExtensionHash(int type) const;
  // The highest type that ever had a block, and at least 25.
  [[nodiscard]] int MaxExtensionType() const;

  // ---- Parents and observers, none of which is owned

  [[nodiscard]] const DORV_DataSource* GetParentSource() const;
  void SetParentSource(const DORV_DataSource* parent);
  [[nodiscard]] virtual int NParents() const;
  // An observer that is registered twice is told twice. Copies of the dictionary keep it.
  void Register(Observer* observer) const;
  void UnRegister(Observer* observer) const;

 protected:
  // The copy has the same parent.
  DORV_DataSource(const DORV_DataSource& other);

 private:
  friend class DORV_InputCaseIterator;
  friend class VariableNameIndex;
  friend struct casebook::WholeDictionary;
  struct __attribute__((visibility("hidden"))) DictionaryRecord;

  void IteratorMade(DORV_InputCaseIterator* iterator) const;

  std::unique_ptr<DictionaryRecord> pData;
};

// The same type and bytes, or both without a block.
[[nodiscard]] bool operator==(const DORV_DataSource::Extension& left,
                              const DORV_DataSource::Extension& right);

// Deletes the source, then its parent, and so on. `source` may be null.
void DeleteLine(const DORV_DataSource* source);

// A dictionary and nothing else. It starts empty and not dirty.
class DataFreeDataSource : public DORV_DataSource {
 public:
  DataFreeDataSource();

  // There are no cases: this reports the mistake on standard error and returns null.
  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
};

#pragma GCC visibility pop
