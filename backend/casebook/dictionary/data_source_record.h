// All that a DORV_DataSource holds. Copying it copies the dictionary.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "backend/casebook/dictionary/variable_table.h"
#include "casebook/data_source.h"

namespace casebook {

// Asking an ExtNameStr for its text may change it, which the const calls of a dictionary must not.
class SharedFileName {
 public:
  SharedFileName() = default;
  SharedFileName(const SharedFileName& other) : name(other.name) {}

  // In the active encoding; valid until that or the name changes.
  const char* text() const;

  ExtNameStr name;

 private:
  mutable std::mutex mutex_;
  mutable std::string text_;
};

}  // namespace casebook

struct DORV_DataSource::DictionaryRecord {
  casebook::VariableTable fDictionary;
  LocallyUniqueID weight;
  LocallyUniqueID filter;
  std::vector<LocallyUniqueID> split;
  bool splitSeparate = false;

  double timestamp = 0;
  long long rowsPerImputation = 0;
  std::optional<std::string> label;
  std::string encoding;
  casebook::SharedFileName file;
  DatasourceAttributes attributes;
  std::vector<VariableSetImpl> variableSets;
  std::vector<VariableSetImpl> multipleResponseSets;
  DORV_TrendsInfo trends;
  SortIndexInfo sortIndex;
  DataEditorFormattingInfo formatting;
  bool dirty = true;
  bool indexValid = false;

  // Where the variables lay when the source's cases got their form; empty before.
  std::vector<casebook::CasePlace> casePlaces;

  std::map<int, RefCountPtr<DORV_ExtensionImpl>> extensions;  // By type.
  int highestExtensionType = 0;

  // Expires with the data source. It owns nothing.
  std::shared_ptr<const DORV_DataSource> self;
  const DORV_DataSource* parent = nullptr;
  std::vector<Observer*> observers;

  // Makes this the record of `source`.
  void belongTo(const DORV_DataSource& source);
  // After variables have gone.
  void dropBrokenSplit();
};
