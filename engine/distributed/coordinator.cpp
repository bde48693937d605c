/*
 * Answers the engine's questions about databases, tables, functions, codes and views. The list is
 * read once, when the coordinator is made, and stays const, so a later edit of the file has no
 * effect on it. Calls about tables and procedures go on to the schema; the others look into the
 * list. Those that take the name of a database or view dereference what the list finds, so the
 * name has to be a listed one.
 */
#include "engine/distributed/coordinator.h"

#include "engine/distributed/distributed_connection.h"
#include "engine/distributed/global_schema.h"
#include "engine/distributed/translation.h"
#include "engine/tree/rebuild.h"
#include "engine/tree/schema/schema_objects.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"
#include "platform/text.h"

namespace engine {
namespace {

class Coordinator final : public DamDqpIpInterface {
 public:
  explicit Coordinator(DistributedConnection& connection)
      : list_(DatabaseList::read(connection.connection().schemaPath + "databases.ini")),
        schema_(connection, list_) {}

  std::vector<ListedDatabase> databases() override {
    return {list_.databases.begin(), list_.databases.end()};
  }

  DatabaseSettings get_db_info(std::u16string_view name) override {
    return list_.database(name)->settings;
  }

  void connect_db(ConnectionInformation& information, std::u16string_view name) override {
    information = {list_.database(name)->connectString, list_.database(name)->schema};
  }

  void schemaW(const SchemaRequest& request) override { schema_.describe(request); }

  // Writes `sales.orders` as `sales.public.orders`. The schema knows both spellings, so the text
  // can stay as it is for a change, which can't be rebuilt, and for a query that would grow too
  // long.
  std::u16string query_translator(SqlStmtNode& query) override {
    const DamStmt& statement = *query.hstmt;
    if (!query.isQuery()) return statement.text;
    for (SqlTableNode* table : nodesOf<SqlTableNode>(&query)) {
      if (!table->location) continue;
      const auto& [database, owner, name] = static_cast<const Location&>(*table->location);
      // Without an owner the database's name takes the owner's place, so that `sales` and `orders`
      // give `sales.orders`, with no empty part between them.
      table->qualifier = owner.empty() ? u"" : database.c_str();
      table->owner = (owner.empty() ? database : owner).c_str();
    }
    std::u16string text = rebuildSelectStatement(query, true);
    // Even if the original text is returned, the tree keeps the names set above.
    return text.size() > maxTranslatedQueryLength(statement.connection) ? statement.text : text;
  }

  std::u16string view_translator(const QualifiedName& view) override {
    return list_.view(view.name)->query;
  }

  Location get_table_db(const QualifiedName& table) override { return schema_.locateTable(table); }
  int definition_of(const Location& table) override { return schema_.definitionOf(table); }
  bool keeps_definition(const Location& table, int definition) override {
    return schema_.keepsDefinition(table, definition);
  }
  void forget_definition(const Location& table) override { schema_.forgetDefinition(table); }

  Location get_proc_db(const QualifiedName& procedure) override {
    return schema_.locateProcedure(procedure);
  }

  FunctionSupport check_scalar_func(std::string_view function, std::u16string_view name) override {
    const auto& functions = list_.database(name)->functions;
    // The list's keys are in upper case. A function that isn't among them gets the default
    // FunctionSupport.
    const auto found = functions.find(platform::toUpper(function));
    return found == functions.end() ? FunctionSupport{} : found->second;
  }

  // `columnData` is as GlobalSchema::addColumn writes it: "10,3" has the codes at place 3 of the
  // list.
  Value translate_value(Direction direction, std::u16string_view columnData, const Value& value,
                        Arena& arena) override {
    // In "10,3" the comma is at 2, so the number starts at 3. Such places stay right because list_
    // doesn't change once it is read.
    const DatabaseList::Codes& codes =
        list_.codes[csv_wtoi(columnData.substr(columnData.find(',') + 1))];
    const auto& table = direction == Direction::kToGlobal ? codes.toGlobal : codes.toDatabase;
    std::u16string_view text = convert(value, SQL_WVARCHAR, arena).wideText();
    // A CHAR column pads its codes.
    if (direction == Direction::kToGlobal) text = platform::withoutTrailingBlanks(text);
    // A value that has no code goes through as it came, in its own type and with its blanks; a
    // translated one is a text.
    const auto found = table.find(text);
    return found == table.end() ? value : Value::ofText(found->second);
  }

 private:
  // Has to stay before schema_, which is built from it: members are initialized in the order of
  // their declaration.
  const DatabaseList list_;
  GlobalSchema schema_;
};

}  // namespace

std::unique_ptr<DamDqpIpInterface> makeCoordinator(DistributedConnection& connection) {
  return std::make_unique<Coordinator>(connection);
}

}  // namespace engine
