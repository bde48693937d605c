// Names, first content and rows of the schema files.
#include "engine/catalog/schema_files.h"

#include <algorithm>
#include <cstdlib>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/system_catalog.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// By object kind.
constexpr const char* kSystemTables[] = {"LF_TABLES", "LF_COLUMNS", "LF_STATISTICS",
                                         "LF_FKEYS",  "LF_PROC",    "LF_PROCCOLUMNS"};
// Only LF_PROC has its columns in another order than its object has the fields.
constexpr uint8_t kColumnOfProcField[] = {0, 1, 2, 3, 4, 5, 7, 8, 6};

// The rows come from the same compiled-in definitions that systemSchema hands out. Values are
// added in the order of the object's fields, which is the column order for the two kinds written
// here, tables and columns. For other kinds addSystemObjects adds nothing, so the result is empty.
std::vector<std::string> systemRecords(int kind, bool withXa) {
  XmTree tree;
  DamObjList objects;
  addSystemObjects(tree, kind, objects, nullptr, {.withXa = withXa});
  std::vector<std::string> records;
  for (const DamObj& object : objectsOf(objects)) {
    RecordBuilder record;
    for (const ObjectField& field : layoutOf(kind)->fields) {
      const FieldValue value = getField(object, field);
      value.hasNumber ? record.add(value.number) : record.add(textOf(value.wide));
    }
    records.emplace_back(record.line());
  }
  return records;
}

// The file's name is taken only after all records are added and finished, so the order of the last
// two calls matters.
void writeSchemaFile(const RecordFile& file, const std::vector<std::string>& records) {
  Replacement content(file, nullptr);
  for (const std::string& record : records) content.add(record);
  content.finish();
  content.putInPlace();
}

// For lf_nullable, "NO" and "0" give 0, while "YES", "1" and an empty field give 1. Other numeric
// columns are read as decimal.
FieldValue numberIn(const ObjectField& field, std::u16string_view text) {
  // Nullable unless it begins with N or 0.
  if (std::string_view(field.column) == "lf_nullable")
    return int{text.empty() || textOf(u"Nn0").find(text[0]) == std::u16string_view::npos};
  // The number is read up to a terminator, not to the length of the view. SchemaRow::text puts
  // that zero behind its result.
  return lfwcstol(text.data(), nullptr, 10);
}

}  // namespace

// Kinds count from 1 and the array from 0, so kind 2 gives LF_COLUMNS and "lf_columns.csv". The
// folder must end in a slash, as none is added here.
RecordFile schemaFile(const std::string& folder, int kind) {
  const char* table = kSystemTables[kind - 1];
  return {.path = folder + platform::toLower(table) + ".csv",
          .fieldCount = layoutOf(kind)->fields.size(),
          .systemTable = table,
          .folder = folder};
}

void createSchemaFiles(const std::string& folder, bool withXa) {
  FileChanges changes(folder, nullptr);
  const RecordFile tables = schemaFile(folder, DAMOBJ_TYPE_TABLE);
  const auto lookUpAnew = [&](const std::string& path) {
    changes.lock().lookUpAnew(path, !platform::pathExists(path));
  };
  lookUpAnew(tables.path);
  // This is asked while `changes` holds the folder's lock, so that two processes can't both find
  // the file missing and fill the folder.
  if (platform::pathExists(tables.path)) return;
  for (int kind = DAMOBJ_TYPE_COLUMN; kind <= DAMOBJ_TYPE_PROC_COLUMN; ++kind) {
    const RecordFile file = schemaFile(folder, kind);
    lookUpAnew(file.path);
    // The result of opening is not looked at. What counts is whether the file is there afterwards,
    // and one that was there before keeps its content.
    if (!platform::pathExists(file.path)) platform::tryOpenShared(file.path, O_WRONLY | O_CREAT);
    if (!platform::pathExists(file.path)) file.failToOpen();
  }

  // An attempt that was killed, or somebody's own hand, may have put rows here already.
  RecordEditor& columns = changes.edit(schemaFile(folder, DAMOBJ_TYPE_COLUMN));
  SchemaRow row(columns.file());
  // Only rows with the name of a system table go, whatever their owner. Rows of other tables stay,
  // and the fresh set appended below is then the only one.
  for (std::string_view line; columns.next(line);) {
    row.start(line);
    if (isSystemTableName(false, row.text(kNameField))) columns.remove();
  }
  for (const std::string& record : systemRecords(DAMOBJ_TYPE_COLUMN, withXa))
    columns.append(record);
  // The columns must be in place before LF_TABLES appears. After a stop between the two steps, the
  // next call finds no LF_TABLES, removes these rows and writes them again.
  changes.commit();

  // Last, since this file is what says that the folder has a schema database.
  writeSchemaFile(tables, systemRecords(DAMOBJ_TYPE_TABLE, withXa));
}

// The size is checked before unquoting because the buffer holds no more than kMaxFieldBytes. If
// the conversion stops before the last byte, the text is longer than DAMOBJ_MAX_TEXT units or
// malformed, and the statement fails instead of using a shortened name.
std::u16string_view SchemaRow::text(size_t field) {
  const RawField* found = fields_.find(field);
  if (!found || found->size > kMaxFieldBytes) file_.failToRead();
  char buffer[kMaxFieldBytes];
  const std::string_view bytes = found->unquoted(buffer);
  const auto [read, written] = platform::toUtf16(bytes, {text_, DAMOBJ_MAX_TEXT});
  if (read != bytes.size() || !platform::isValidUtf8(bytes)) file_.failToRead();
  text_[written] = 0;
  return {text_, written};
}

bool SchemaRow::is(size_t field, std::u16string_view name) {
  return !isClearlyNot(field, name) && sameName(text(field), name);
}

// False means "perhaps", and `is` then decides with the full comparison. DEPT against EMP is true;
// emp against EMP is false, and so is any field with a quote, which has to be unquoted first.
bool SchemaRow::isClearlyNot(size_t field, std::u16string_view name) {
  const RawField* const found = fields_.find(field);
  if (!found || found->size > DAMOBJ_MAX_TEXT || stringFunctionsReplaced()) return false;
  const std::string_view raw = found->raw();
  // Bytes from 0x80 are negative where char is signed and too large where it isn't, so both bounds
  // are needed.
  const auto isPlain = [](auto unit) { return unit > 0 && unit < 0x80 && unit != '"'; };
  const auto isSame = [](char a, char16_t b) {
    return platform::asciiLower<char16_t>(a) == platform::asciiLower(b);
  };
  return std::ranges::all_of(raw, isPlain) && std::ranges::all_of(name, isPlain) &&
         !std::equal(raw.begin(), raw.end(), name.begin(), name.end(), isSame);
}

bool SchemaRow::belongsTo(const ObjectName& name) {
  return is(kNameField, name.name) && (name.owner.empty() || is(kOwnerField, name.owner)) &&
         (name.qualifier.empty() || is(kQualifierField, name.qualifier));
}

// The object stays owned until the last field is read, since a bad field fails the statement
// halfway. Of a procedure, field 6 comes from column 7, field 7 from column 8 and field 8 from
// column 6.
DamObj& SchemaRow::toObject(XmTree& tree, int kind) {
  OwnedObject object(&newObject(tree, kind));
  const auto fields = layoutOf(kind)->fields;
  for (size_t i = 0; i < fields.size(); ++i) {
    const std::u16string_view value = text(kind == DAMOBJ_TYPE_PROC ? kColumnOfProcField[i] : i);
    if (fields[i].isNumber()) {
      putField(*object, fields[i], numberIn(fields[i], value));
    } else if (!value.empty() || kind != DAMOBJ_TYPE_FKEY) {
      // An empty text in a foreign key is skipped, leaving the field as newObject made it; other
      // kinds get the empty text.
      putField(*object, fields[i], value.data());
    }
  }
  return *object.release();
}

bool findRow(const FolderLock& lock, const RecordFile& file, const RowTest& test) {
  RecordReader reader(lock, file);
  SchemaRow row(file);
  for (std::string_view line; reader.next(line);) {
    TRACE(TM_DETAIL, "ip_schema_read_data_record_single() Read line:[%s]", line);
    row.start(line);
    if (test(row)) return true;
  }
  TRACE(TM_INFORMATION, "ip_schema_read_data_record_single() Reached end of data file.");
  return false;
}

// The search lets the editor pass over lines without the name, but `test` still decides, as the
// name may stand in another field. Unlike findRow, this goes on to the end of the file. The
// removals belong to `changes` and need its commit.
bool removeRows(FileChanges& changes, const RecordFile& file, std::u16string_view name,
                const RowTest& test) {
  RecordEditor& editor = changes.edit(file);
  const NameSearch search(name);
  SchemaRow row(file);
  bool any = false;
  for (std::string_view line; editor.next(line, &search);) {
    row.start(line);
    if (!test(row)) continue;
    editor.remove();
    any = true;
  }
  return any;
}

}  // namespace engine
