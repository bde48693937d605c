#include "engine/csv/schema_guard.h"

#include <filesystem>

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/catalog/schema_files.h"
#include "engine/catalog/system_catalog.h"
#include "engine/csv/connection.h"
#include "engine/tree/factory.h"
#include "platform/text.h"

namespace engine {
namespace {

using Path = std::filesystem::path;

// Empty without a record. Like the names and paths that are made of it, it ends at a zero
// character.
std::u16string fieldOf(const SqlTableNode& table, std::string_view record, size_t field) {
  if (record.empty()) return {};
  RecordFields fields(table.columns.size());
  fields.start(record);
  const RawField* found = fields.find(field);
  char buffer[kMaxRecordBytes];
  const std::string_view text = found ? found->unquoted(buffer) : "";
  return platform::toUtf16(text.substr(0, text.find('\0')));
}

bool climbs(const Path& path) { return std::ranges::count(path, Path("..")) > 0; }

bool isSchemaFile(const Path& name) {
  return isSystemTableName(false, platform::toUtf16(name.string()));
}

// The store takes a table's path from its folder, and adds ".csv". What a plug-in makes of an
// absolute one is the plug-in's business.
bool isAllowedTablePath(const DamConn& connection, const Path& path) {
  return !climbs(path) && !isSchemaFile(path.filename()) &&
         !(path.is_absolute() && connection.usesBuiltInStore());
}

// The sample procedure opens its user data as it is, so a relative path starts anywhere.
bool isAllowedProcedurePath(const DamConn& connection, const Path& path) {
  const Path folder = std::filesystem::absolute(Path(connection.schemaPath) / ".");
  return path.empty() || (path.is_absolute() && !climbs(path) && !isSchemaFile(path.stem()) &&
                          !climbs(path.lexically_relative(folder.lexically_normal())));
}

[[noreturn]] void refuse(std::string_view pattern, std::u16string_view what) {
  failWithState("42000", formatted(pattern, what));
}

}  // namespace

void checkSchemaChange(const SqlStmtNode& node, std::string_view before, std::string_view after) {
  const SqlTableNode& table = *node.tables.front();
  const DamConn& connection = node.hstmt->connection;
  const auto is = [&](std::u16string_view name) { return sameName(table.name, name); };
  const auto changes = [&](size_t field) {
    return fieldOf(table, before, field) != fieldOf(table, after, field);
  };

  if (is(u"LF_TABLES") || is(u"LF_COLUMNS") || is(u"LF_STATISTICS")) {
    for (const std::string_view record : {before, after}) {
      const std::u16string name = fieldOf(table, record, kNameField);
      if (isSystemTableName(false, name))
        refuse("The definition of system table <%ls> cannot be changed.", name);
    }
  }

  constexpr std::string_view kOutside = "The path <%ls> does not name a data file in the folder.";
  if (is(u"LF_TABLES") && changes(kTablePathField)) {
    const std::u16string path = fieldOf(table, after, kTablePathField);
    if (!isAllowedTablePath(connection, platform::toUtf8(path))) refuse(kOutside, path);
  }
  if (is(u"LF_PROC") && sameName(fieldOf(table, after, kNameField), kSampleProcedure)) {
    const size_t field = findColumnByName(u"LF_USERDATA", table.columns)->columnNumber;
    const std::u16string path = fieldOf(table, after, field);
    if (connection.usesBuiltInStore() && (changes(field) || changes(kNameField)) &&
        !isAllowedProcedurePath(connection, platform::toUtf8(path))) {
      refuse(kOutside, path);
    }
  }
}

}  // namespace engine
