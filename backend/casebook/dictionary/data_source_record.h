// All that a DORV_DataSource holds. Copying it copies the dictionary.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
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
  std::string encoding;  // Of the texts. Empty for the active one.
  bool isEncodingChosen = false;
  // Texts that came with the file or view which named the encoding, and plainly are in another.
  // They are kept as they are.
  std::set<std::string> strangeTexts;
  casebook::SharedFileName file;
  bool keepsFileName = false;  // when another dictionary takes this one's place
  DatasourceAttributes attributes;
  std::vector<VariableSetImpl> variableSets;
  std::vector<VariableSetImpl> multipleResponseSets;
  DORV_TrendsInfo trends;
  SortIndexInfo sortIndex;
  DataEditorFormattingInfo formatting;
  bool dirty = true;
  std::uint64_t changes = 0;  // that have made it dirty
  bool indexValid = false;

  std::string caseEncoding;       // of the source's cases, if another dictionary was put over them
  std::uint64_t caseVersion = 0;  // of the dictionary, when it was last right for the cases
  // Of a view: where the parent's variables lay when it was made.
  std::shared_ptr<const casebook::CasePlaces> parentsCases;

  // Other sources' cases that were right for this dictionary, with the encodings of both.
  struct Suited {
    std::uint64_t versions[2];
    std::shared_ptr<const casebook::CasePlaces> cases;
    std::string encodings[2];
  };
  std::vector<Suited> suited;

  std::map<int, RefCountPtr<DORV_ExtensionImpl>> extensions;  // By type.
  int highestExtensionType = 0;

  // Expires with the data source. It owns nothing.
  std::shared_ptr<const DORV_DataSource> self;
  const DORV_DataSource* parent = nullptr;
  std::weak_ptr<const DORV_DataSource> parentsLife;
  std::vector<Observer*> observers;

  void noteChange() {
    dirty = true;
    ++changes;
  }
  // Makes this the record of `source`, which may have had another.
  void belongTo(const DORV_DataSource& source, std::shared_ptr<const DORV_DataSource> life = {});
  // After variables have gone.
  void dropBrokenSplit();
};
