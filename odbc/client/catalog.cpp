// Catalog functions are numbered requests, whose arguments travel as the parameters of the cursor.
// The framework knows their result columns, so the service is not asked to describe them.
#include <algorithm>
#include <variant>

#include "odbc/client/statement.h"
#include "odbc/framework/catalog/layouts.h"

namespace odbc::client {
namespace {

using Number = svclayer::protocol::CatalogRequest;
using Argument = std::variant<OptionalText, SQLUSMALLINT>;

// The arguments are positional: driverCatalog binds them as parameters in this order, so it must
// match what the service expects for the number.
struct Call {
  Number number;
  std::vector<Argument> arguments;
};

// The pattern wins when both forms are there. With neither, the result is null, which is sent as
// NULL and not as an empty text.
OptionalText textOf(const odbc::CatalogRequest::SearchName& name) {
  return name.pattern ? name.pattern : name.identifier;
}

// Catalog, schema, table and table types. As in ODBC, "%" in one place with the others empty asks
// for the list of all schemas, catalogs or table types.
std::vector<Argument> tablesArguments(const odbc::CatalogRequest& request) {
  // The empty text is not the same as an absent one: it goes out with length 0 and without the
  // null indicator.
  const OptionalText all = u"%", none = u"";
  switch (request.tablesMode) {
    case TablesMode::kSchemas: return {none, all, none, none};
    case TablesMode::kCatalogs: return {all, none, none, none};
    case TablesMode::kTableTypes: return {none, none, none, all};
    default:
      return {textOf(request.catalog), textOf(request.schema), textOf(request.object),
              request.tableTypes};
  }
}

// Chooses the request number and lines up its arguments. Texts and small integers may be mixed,
// and the variant's type later decides how each is bound.
Call callOf(const odbc::CatalogRequest& request) {
  using enum CatalogKind;
  const Argument catalog = textOf(request.catalog), schema = textOf(request.schema),
                 object = textOf(request.object), column = textOf(request.column);
  switch (request.kind) {
    case kColumnPrivileges: return {Number::ColumnPrivileges, {catalog, schema, object, column}};
    case kColumns: return {Number::Columns, {catalog, schema, object, column}};
    case kForeignKeys:
      return {Number::ForeignKeys,
              {catalog, schema, object, textOf(request.foreignCatalog),
               textOf(request.foreignSchema), textOf(request.foreignTable)}};
    case kPrimaryKeys: return {Number::PrimaryKeys, {catalog, schema, object}};
    case kProcedureColumns: return {Number::ProcedureColumns, {catalog, schema, object, column}};
    case kProcedures: return {Number::Procedures, {catalog, schema, object}};
    // The numbers stand on both sides of the names here: the identifier type comes first, scope
    // and nullability last.
    case kSpecialColumns:
      return {Number::SpecialColumns,
              {request.identifierType, catalog, schema, object, request.scope, request.nullable}};
    case kStatistics:
      return {Number::Statistics,
              {catalog, schema, object, request.unique, SQLUSMALLINT{SQL_QUICK}}};
    case kTablePrivileges: return {Number::TablePrivileges, {catalog, schema, object}};
    case kTables: return {Number::Tables, tablesArguments(request)};
    // Type information takes no names and is handled by the return below the switch.
    case kTypeInfo: break;
  }
  // The cast keeps the 16 bits, so a negative type survives: -9 becomes 65527, and its two bytes
  // read as Int16 are -9 again.
  return {Number::TypeInfo, {static_cast<SQLUSMALLINT>(request.sqlType)}};
}

}  // namespace

// Binds the arguments as input parameters, sets up the result columns from the framework's
// records, and then executes the request by number. Each step that fails ends the call with false.
bool CorvantisStatement::driverCatalog(odbc::CatalogRequest& asked) {
  const auto isGiven = [](const auto& name) {
    return name.identifier && !name.identifier->empty();
  };
  // This is checked before anything is released, so a refused call leaves the statement's earlier
  // parameters and columns alone.
  if (!owner_.server.catalogsSupported() &&
      (isGiven(asked.catalog) || isGiven(asked.foreignCatalog)))
    return postFailure(SqlState::kHYC00);
  // The loop below appends to the bindings, so the old parameter data is released first.
  if (!releaseParameterData(false) || !freeColumns()) return false;

  const Call call = callOf(asked);
  for (const Argument& argument : call.arguments) {
    const OptionalText* text = std::get_if<OptionalText>(&argument);
    // A number is copied as its two raw bytes. A text is converted for the data source, with null
    // converted as an empty text.
    if (!text)
      scratch_.assign(reinterpret_cast<const char*>(&std::get<SQLUSMALLINT>(argument)),
                      sizeof(SQLUSMALLINT));
    else if (!owner_.toDataSourceText(text->value_or(u""), scratch_))
      return false;
    // The size is taken from the converted bytes, which may differ from the count of UTF-16 units
    // in the argument.
    Binding& binding = bindings_.emplace_back(
        Binding{{text ? ValueType::Text : ValueType::Int16, static_cast<int32_t>(scratch_.size())},
                static_cast<SQLSMALLINT>(text ? SQL_VARCHAR : SQL_SMALLINT),
                VariableKind::Input});
    // The extra byte keeps the buffer from being empty when the text is.
    binding.reserve(1, scratch_.size() + 1);
    // The copy adds no terminator, so the length recorded here is what marks the end of the value.
    binding.lengths[0] = scratch_.copy(binding.data.data(), scratch_.size());
    // A null and an empty text both have length 0, and only the indicator tells them apart.
    binding.indicators[0] = text && !*text ? kNullIndicator : 0;
  }

  // An older service doesn't have DEFERRABILITY; getColumnData gives NULL for it.
  const bool lacksLastColumn =
      asked.kind == CatalogKind::kForeignKeys && session_.serverVersion < kVersion55;
  // The flag counts as 1 when it is true, so exactly one column is left off the end.
  columns_.assign(resultColumnCount() - lacksLastColumn, {});
  // Descriptor records count from 1, the vector from 0.
  for (size_t number = 1; number <= columns_.size(); ++number)
    columns_[number - 1].transfer = transferOf(ird->record(number)).value();
  prepared_ = Prepared::kNothing;
  hasResults_ = true;
  // Parameters and columns must be defined on the cursor before the request runs, and the chain
  // stops at the first failure.
  return defineParameters() && defineColumns() &&
         requestCancellable([&] { return CQExecRSN(cursor_, call.number); });
}

}  // namespace odbc::client
