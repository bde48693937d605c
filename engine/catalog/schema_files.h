// The six files of the schema database, row by row. Their fields are the columns of their system
// tables, so a row starts with the qualifier, owner and name of what it belongs to.
#pragma once

#include <functional>

#include "engine/storage/file_changes.h"
#include "engine/tree/schema/object_fields.h"
#include "engine/tree/schema/table_definition.h"

namespace engine {

// Fields that are asked for by their place.
inline constexpr size_t kTableTypeField = 3;
inline constexpr size_t kTablePathField = 4;
inline constexpr size_t kColumnNameField = 3;
inline constexpr size_t kIndexQualifierField = 4;
inline constexpr size_t kIndexNameField = 5;
inline constexpr size_t kReferringOwnerField = kReferringQualifierField + kOwnerField;
inline constexpr size_t kReferringNameField = kReferringQualifierField + kNameField;

// The file of the objects of kind 1 to 6.
RecordFile schemaFile(const std::string& folder, int kind);

// Writes the files that make an empty schema database, unless the folder has one.
void createSchemaFiles(const std::string& folder, bool withXa);

// A field that is missing, too long or no UTF-8 fails the statement when it is asked for.
class SchemaRow {
 public:
  explicit SchemaRow(const RecordFile& file) : file_(file), fields_(file.fieldCount) {}
  void start(std::string_view line) { fields_.start(line); }

  // Terminated, and valid until the next call.
  std::u16string_view text(size_t field);
  // Whether the field is this name.
  bool is(size_t field, std::u16string_view name);
  // Whether both are ASCII and differ by more than case. This is the quick answer for most rows.
  bool isClearlyNot(size_t field, std::u16string_view name);
  // Whether the row belongs to `name`, whose empty qualifier or owner stands for any.
  bool belongsTo(const ObjectName& name);
  // The same with an owner that must be met even when it is empty, and any qualifier.
  bool belongsTo(std::u16string_view owner, std::u16string_view name) {
    return is(kNameField, name) && is(kOwnerField, owner);
  }

  DamObj& toObject(XmTree& tree, int kind);

 private:
  const RecordFile& file_;
  RecordFields fields_;
  char16_t text_[DAMOBJ_MAX_TEXT + 1];
};

using RowTest = std::function<bool(SchemaRow&)>;

// Shows the rows to `test` until it says true, and returns whether it did.
bool findRow(const FolderLock& lock, const RecordFile& file, const RowTest& test);

// The same for removing rows, all of which have `name` in one of their fields. Others may not be
// shown. Returns whether there were any.
bool removeRows(FileChanges& changes, const RecordFile& file, std::u16string_view name,
                const RowTest& test);

}  // namespace engine
