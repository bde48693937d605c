/*
 * Connects a table of a statement with its record file: where the file is, how many fields its
 * lines have, and which field belongs to which column. Readers get their files from the
 * statement's StoreView if it has them, else from the memory of the environment if what it knows
 * is still current, and else by opening them under a read lock. The definition of a table is
 * compared with the statement's before its file is handed out for the first time.
 */
#include "engine/csv/data_table.h"

#include "engine/base/statement.h"
#include "engine/catalog/schema_database.h"
#include "engine/catalog/table_file.h"
#include "engine/csv/connection.h"
#include "engine/storage/store_access.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

// No line has as many fields, since each takes three bytes.
constexpr uint32_t kFieldBeyondAnyLine = kMaxRecordBytes / 3 + 1;

// The order matters: only with the built-in store is the handle a CsvConnection, so the cast must
// not be reached for another provider.
bool takesFieldsFromUserData(const DamConn& connection) {
  return connection.usesBuiltInStore() &&
         static_cast<const CsvConnection*>(connection.provider.hdbc)
             ->environment.validateSchemaObjects;
}

}  // namespace

DataTable::DataTable(DamStmt& statement, const SqlTableNode& table)
    : statement_(statement),
      table_(table),
      fieldsByUserData_(takesFieldsFromUserData(statement.connection)) {
  file_.folder = folder();
  file_.path = csv_build_data_file_name(folder(), table_.owner, table_.name, table_.path);
  fieldCount_ = file_.fieldCount = table_.columns.size();
  if (!fieldsByUserData_) return;
  // User data may point behind the last column: with two columns, one of them at field 5,
  // fieldCount_ becomes 6 while file_.fieldCount stays 2.
  for (const SqlColNode* column : table_.columns)
    fieldCount_ = std::max<size_t>(fieldCount_, describe(*column).field + 1);
}

const std::string& DataTable::folder() const { return statement_.connection.schemaPath; }

// The lock isn't used, but asking for it makes the caller hold one while the definition is
// compared.
const RecordFile& DataTable::file(const FolderLock&) const {
  requireSameDefinition(statement_, table_.name);
  return file_;
}

// While the file is open for appending the lock has been held, so the definition is still the same.
RecordAppender& DataTable::appenderIn(FileChanges& changes) const {
  RecordAppender* open = changes.appenderOf(file_.path);
  return open ? *open : changes.appendTo(file(changes.lock()));
}

RecordReader DataTable::open() const {
  RecordReader reader(openRecords());
  reader.stopWith(&statement_);
  return reader;
}

// The first table of a query opens them all, since the lock keeps writers out only for that moment.
// A change holds it throughout.
std::shared_ptr<const OpenRecords> DataTable::openRecords() const {
  StoreView* const view = statement_.storeView;
  if (!view) {
    // Held only until the file is open; the records returned outlive it.
    const FolderLock lock(folder(), FolderLock::kRead, &statement_);
    return std::make_shared<OpenRecords>(lock, file(lock));
  }
  if (!view->files.contains(file_.path)) {
    // Keyed by path, so a table that a query names twice is opened once. This table goes in first
    // and is thus there even if the loop doesn't meet it.
    std::map<std::string, DataTable> tables{{file_.path, *this}};
    if (view->files.empty()) {
      for (const SqlStmtNode* query : nodesOf<SqlStmtNode>(statement_.query)) {
        for (const SqlTableNode* each : query->tables) {
          // Tables made by a query and system tables are left out, as they aren't read from record
          // files here.
          if (each->query || each->flags & kTableSystem) continue;
          const DataTable table(statement_, *each);
          tables.emplace(table.file_.path, table);
        }
      }
    }
    openAll(tables, *view);
  }
  return view->files.at(file_.path);
}

// All or nothing: if one file is unknown or outdated, all of them are opened anew under a single
// lock, so that the tables of a query fit together.
void DataTable::openAll(const std::map<std::string, DataTable>& tables, StoreView& view) const {
  RecordMemory& memory =
      static_cast<const CsvConnection*>(statement_.connection.provider.hdbc)->environment.memory;
  RecordMemory::Files files;
  // Makes an empty entry for each path; these keys are what `find` is asked to fill.
  for (const auto& [path, table] : tables) files[path];
  if (memory.find(files) && std::ranges::all_of(tables, [&](const auto& each) {
        const auto& [path, table] = each;
        const OpenRecords& known = *files[path];
        return requireSameDefinition(statement_, table.table_.name, known.columns) ==
                   known.columns &&
               known.file.fieldCount == table.file_.fieldCount && known.isCurrent();
      })) {
    view.files.merge(files);
    return;
  }
  const FolderLock lock(folder(), FolderLock::kRead, &statement_);
  for (const auto& [path, table] : tables) {
    requireSameDefinition(statement_, table.table_.name);
    const auto records = std::make_shared<OpenRecords>(lock, table.file_);
    // Once more, since a reader's lock doesn't keep other machines out.
    records->columns = requireSameDefinition(statement_, table.table_.name);
    // Only after the second comparison, which throws if the definition has changed, so that no
    // outdated records are remembered.
    memory.remember(records);
    view.files[path] = records;
  }
}

// The field is the column's own number unless its user data starts with another one.
CsvColumnInfo DataTable::describe(const SqlColNode& column, int slot) const {
  uint32_t field = column.columnNumber;
  if (fieldsByUserData_) {
    char16_t* end;
    const uint32_t given = lfwcstol(column.userData.c_str(), &end, 10);
    // Without digits `end` stays at the start and the column number holds. A negative number such
    // as -1 becomes 4294967295 and is cut to the limit, which also keeps the constructor's + 1
    // from wrapping around to 0.
    if (end != column.userData.c_str()) field = std::min(given, kFieldBeyondAnyLine);
  }
  using enum CsvColumnInfo::Reading;
  const XoType type = column.type.code;
  // Long narrow text is not kText but falls to kOther, together with wide text and the remaining
  // types.
  const auto reading = isInteger(type)                       ? kInteger
                       : isFloating(type)                    ? kDouble
                       : isNarrowText(type) && !isLong(type) ? kText
                                                             : kOther;
  return {&column, field, slot, type, reading};
}

}  // namespace engine
