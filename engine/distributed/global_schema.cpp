#include "engine/distributed/global_schema.h"

#include <set>

#include "engine/distributed/distributed_connection.h"
#include "engine/distributed/remote_call.h"
#include "engine/distributed/translation.h"
#include "engine/tree/nodes.h"
#include "engine/tree/schema/object_fields.h"
#include "engine/tree/schema/schema_objects.h"
#include "platform/text.h"

namespace engine {
namespace {

using platform::equalsIgnoreCase;

constexpr int64_t kMillisecondsBelieved = 5000;
constexpr int kDecimalRadix = 10;
// Data sources that list each other, or one that lists itself, would ask for ever.
constexpr int kMostNestedSearches = 5;
thread_local int nestedSearches = 0;

struct NestedSearch {
  NestedSearch() {
    if (nestedSearches >= kMostNestedSearches)
      failWithText(Message::General, "The data sources that databases.ini names list each other.");
    ++nestedSearches;
  }
  NestedSearch(const NestedSearch&) = delete;
  ~NestedSearch() { --nestedSearches; }
};

// A topic beside the kinds of object.
constexpr int kReferringKeys = -1;

bool matches(std::u16string_view sought, bool isPattern, std::u16string_view name) {
  return sought.empty() ||
         (isPattern ? matchesSearchPattern(sought, name) : equalsIgnoreCase(sought, name));
}

FieldValue orNull(const std::u16string& text) { return text.empty() ? nullptr : text.c_str(); }

FieldValue radixOf(const CatalogColumn& column) {
  return isNumber(column.type) ? FieldValue(kDecimalRadix) : nullptr;
}

// Programs look up by this name, in the driver's list of types, how to write a value: a text whose
// type isn't there would go into their SQL without quotes, and 12-14 become -2. The quotes of a
// wide text may be plain ones, which more programs know.
std::u16string typeNameOf(const CatalogColumn& column) {
  return platform::toUtf16(getSqlTypeName(column.type == SQL_WVARCHAR ? SQL_VARCHAR : column.type));
}

void add(const GlobalSchema::Request& request, std::initializer_list<FieldValue> fields) {
  if (addObject(request.tree, request.kind, request.list, nullptr, fields) != DAM_SUCCESS)
    throw Failure{};
}

// The engine finds a name in any case, and would read or change the wrong one of two such columns.
void requireDistinctNames(const Location& table, const std::vector<CatalogColumn>& columns) {
  std::set<std::u16string> names;
  for (const CatalogColumn& column : columns) {
    if (names.insert(platform::toLower(column.name)).second) continue;
    const bool isOfTwoTables = std::ranges::count(columns, column.name, &CatalogColumn::name) > 1;
    failWithState("42000",
                  isOfTwoTables
                      ? formatted("Database %ls has several tables named %ls. Let its Schema say "
                                  "which is meant.",
                                  table.database, table.name)
                      : formatted("Table %ls.%ls has two columns named %ls but for their case.",
                                  table.database, table.name, column.name));
  }
}

// Otherwise a search for a meaning would just find nothing. Whether the table is spelled right
// can't be told, as it may be made later.
void requireCodedColumns(const DatabaseList& list, const Location& table,
                         const std::vector<CatalogColumn>& columns) {
  for (const DatabaseList::Codes& codes : list.codes) {
    if (equalsIgnoreCase(codes.database, table.database) &&
        equalsIgnoreCase(codes.table, table.name) &&
        std::ranges::none_of(columns, [&](const CatalogColumn& column) {
          return equalsIgnoreCase(column.name, codes.column);
        })) {
      failWithText(Message::General, formatted("%s: Table %ls.%ls has no column %ls.", codes.place,
                                               table.database, table.name, codes.column));
    }
  }
}

}  // namespace

const char16_t* GlobalSchema::qualifier() const {
  return connection_.connection().currentQualifier.c_str();
}

// ---- Finding names

template <class Ask>
const auto& GlobalSchema::remembered(int topic, const std::u16string& database,
                                     const std::u16string& name, Ask ask) {
  DamDbIpInterface& provider = *connection_.connectedDatabase(database).provider;
  Answer& answer = answers_[{topic, database, name}];
  if (!answer.value.has_value() || coarseMilliseconds() > answer.expiry)
    answer = {coarseMilliseconds() + kMillisecondsBelieved, ask(provider)};
  return *std::any_cast<decltype(ask(provider))>(&answer.value);
}

bool GlobalSchema::mayMean(const Sought& sought, const DatabaseList::Database& database) const {
  if (equalsIgnoreCase(sought.qualifier, database.name) && !database.schema.empty() &&
      equalsIgnoreCase(sought.owner, database.schema)) {
    return true;
  }
  return matches(sought.qualifier, sought.isPattern, qualifier()) &&
         matches(sought.owner, sought.isPattern, database.name);
}

std::vector<Location> GlobalSchema::find(const Sought& sought, Listing listing,
                                         ErrorList* unanswered) {
  const NestedSearch nested;
  const int topic = listing == &DamDbIpInterface::tables ? DAMOBJ_TYPE_TABLE : DAMOBJ_TYPE_PROC;
  std::vector<Location> found;
  // One that can't be asked doesn't hide the tables of the others. Its errors count only if these
  // have none.
  ErrorList& errors = currentErrors();
  const size_t knownErrors = errors.size();
  ErrorList failures;
  // A single name is first sought in the remembered listings, and in fresh ones only if it is
  // missing. A pattern goes to the databases at once.
  for (const bool afresh : {!sought.isOneName(), true}) {
    failures.clear();
    for (const DatabaseList::Database& database : list_.databases) {
      if (!mayMean(sought, database)) continue;
      Answer& known = answers_[{topic, database.name, {}}];
      if (afresh) known.expiry = 0;
      std::vector<std::u16string> names;
      if (!succeeds([&] {
            names = remembered(topic, database.name, {},
                               [&](auto& provider) { return (provider.*listing)(); });
          })) {
        // What it has said before still tells whose a name is.
        if (!afresh && known.value.has_value())
          names = std::any_cast<std::vector<std::u16string>>(known.value);
        else
          failures.assign(errors.begin() + knownErrors, errors.end());
        errors.resize(knownErrors);
        // A time-out or a cancel hides whether its table is meant, and not another's of that name.
        if (DamStmt* const asker = connection_.connection().describedFor)
          asker->checkCancelAndTimeout();
      }
      // Of names that differ only in case, the one that is spelled as it is sought is meant.
      if (sought.isOneName() && std::ranges::count(names, sought.name))
        names = {std::u16string(sought.name)};
      for (const std::u16string& name : names) {
        if (matches(sought.name, sought.isPattern, name))
          found.push_back({database.name, database.schema, name});
      }
    }
    if (afresh || !found.empty()) break;
  }
  if (found.empty() && !failures.empty()) {
    errors.insert(errors.end(), failures.begin(), failures.end());
    throw Failure{};
  }
  if (unanswered) *unanswered = std::move(failures);
  return found;
}

Location GlobalSchema::locate(const QualifiedName& name, Listing listing) {
  ErrorList failures;
  const std::vector<Location> found = find({name}, listing, &failures);
  if (found.empty()) fail(Message::TableNotFound, name.name);
  // A query may go on without the databases that are down. But a change or a call that is meant for
  // one of them must not reach another's table or procedure of that name.
  const DamStmt* const asker = connection_.connection().describedFor;
  const SqlStmtNode* const statement = asker ? asker->query : nullptr;
  if (!failures.empty() && statement && (statement->procedure || !statement->isQuery())) {
    failWithState(failures.front().sqlState,
                  formatted("Write %ls.%ls if that is meant: %ls may also be in a database "
                            "that can't be asked. %s",
                            found[0].database, found[0].name, name.name, failures[0].text));
  }
  if (found.size() == 1) return found.front();
  failWithState("42000",
                formatted("The name %ls is ambiguous: it may be %ls.%ls or %ls.%ls.", name.name,
                          found[0].database, found[0].name, found[1].database, found[1].name));
}

const std::vector<CatalogColumn>& GlobalSchema::columnsOf(const Location& table) {
  return remembered(DAMOBJ_TYPE_COLUMN, table.database, table.name, [&](auto& provider) {
    std::vector<CatalogColumn> columns = provider.columns(table.name);
    Definitions& known = definitions_[{table.database, table.name}];
    if (known.empty() || known.back() != columns) known.push_back(columns);
    return columns;
  });
}

int GlobalSchema::definitionOf(const Location& table) {
  columnsOf(table);
  return std::ssize(definitions_[{table.database, table.name}]) - 1;
}

bool GlobalSchema::keepsDefinition(const Location& table, int definition) {
  const std::vector<CatalogColumn>& columns = columnsOf(table);
  const Definitions& known = definitions_[{table.database, table.name}];
  return definition + 1 == std::ssize(known) ||
         std::ranges::all_of(known.at(definition), [&](const CatalogColumn& column) {
           return std::ranges::count(columns, column);
         });
}

void GlobalSchema::forgetDefinition(const Location& table) {
  answers_.erase({DAMOBJ_TYPE_COLUMN, table.database, table.name});
}

// ---- Objects

void GlobalSchema::describe(const Request& request) {
  const int kind = request.kind;
  if (kind == DAMOBJ_TYPE_CATALOG || kind == DAMOBJ_TYPE_SCHEMA || kind == DAMOBJ_TYPE_TABLETYPE)
    return addOwners(request);
  const auto soughtAt = [&](size_t first) {
    if (!request.search) return Sought{};
    const auto text = [&](size_t field) {
      return platform::viewOf(
          getField(*request.search, layoutOf(kind)->fields[first + field]).wide);
    };
    return Sought{{text(kQualifierField), text(kOwnerField), text(kNameField)},
                  isPatternObject(*request.search)};
  };
  Sought sought = soughtAt(0);
  const bool byReferringTable = kind == DAMOBJ_TYPE_FKEY && sought.name.empty();
  if (byReferringTable) sought = soughtAt(kReferringQualifierField);

  if (kind == DAMOBJ_TYPE_PROC || kind == DAMOBJ_TYPE_PROC_COLUMN) {
    for (const Location& procedure : find(sought, &DamDbIpInterface::procedures))
      addProcedure(request, procedure);
    return;
  }
  if (!addViews(request, sought)) return;
  for (const Location& table : find(sought, &DamDbIpInterface::tables)) {
    const size_t knownErrors = currentErrors().size();
    try {
      switch (kind) {
        case DAMOBJ_TYPE_TABLE: addTable(request, table.database, table.name, u"TABLE"); break;
        case DAMOBJ_TYPE_COLUMN:
          if (sought.isOneName()) {
            requireDistinctNames(table, columnsOf(table));
            requireCodedColumns(list_, table, columnsOf(table));
          }
          for (const CatalogColumn& column : columnsOf(table)) addColumn(request, table, column);
          break;
        case DAMOBJ_TYPE_STAT: addIndexes(request, table); break;
        default: addKeys(request, table, byReferringTable);
      }
    } catch (const BrokenView&) {
      // It hides no other table, and has no keys. Whoever wants its own columns is told the reason.
      if (kind == DAMOBJ_TYPE_COLUMN && sought.isOneName()) throw;
      currentErrors().resize(knownErrors);
    }
  }
}

void GlobalSchema::addOwners(const Request& request) {
  for (const DatabaseList::Database& database : list_.databases)
    addTable(request, database.name, {}, u"TABLE");
  if (!list_.views.empty()) addTable(request, connection_.connection().currentOwner, {}, u"VIEW");
}

bool GlobalSchema::addViews(const Request& request, const Sought& sought) {
  const std::u16string& owner = connection_.connection().currentOwner;
  if (!matches(sought.qualifier, sought.isPattern, qualifier()) ||
      !matches(sought.owner, sought.isPattern, owner)) {
    return true;
  }
  for (const auto& [name, text] : list_.views) {
    if (!matches(sought.name, sought.isPattern, name)) continue;
    if (request.kind == DAMOBJ_TYPE_TABLE) addTable(request, owner, name, u"VIEW");
    if (request.kind == DAMOBJ_TYPE_COLUMN) {
      const ViewQuery query(connection_.connection(), name, text);
      for (const SqlValExp* item : query.node().selectList) {
        const SqlTypeInfo& type = item->describedType();
        addColumn(request, {owner, {}, name},
                  {.name = std::u16string(item->name),
                   .type = type.code,
                   .size = type.precision,
                   .scale = type.scale,
                   .nullable = type.nullable != 0,
                   .traits = item->column() ? item->column()->traits & kColumnIsMoney : 0});
      }
    }
    if (sought.isOneName()) return false;
  }
  return true;
}

void GlobalSchema::addTable(const Request& request, const std::u16string& owner,
                            const std::u16string& name, const char16_t* type) {
  add(request,
      {qualifier(), owner.c_str(), orNull(name), type, nullptr, nullptr, nullptr, nullptr});
}

void GlobalSchema::addColumn(const Request& request, const Location& table,
                             const CatalogColumn& column) {
  const int codes = list_.codesOf(table.database, table.name, column.name);
  CatalogColumn shown = column;
  std::u16string userData;
  if (codes != kNotSet) {
    if (!isText(column.type)) {
      failWithText(Message::General,
                   formatted("Column %ls.%ls.%ls has codes, but is not of a text type.",
                             table.database, table.name, column.name));
    }
    // Its values grow, and need not fit the database's character set.
    shown.type = SQL_WVARCHAR;
    for (const auto& [meaning, code] : list_.codes[codes].toDatabase)
      shown.size = std::max<int>(shown.size, meaning.size());
    // Two flags, for "is translated" and for a name with " (UDC)", and then which codes it has.
    userData = platform::toUtf16(formatted("10,%d", codes));
  }
  // Whether an INSERT may leave a column out is its database's to say.
  const uint32_t support =
      DAM_COLUMN_HAS_DEFAULT | (column.hasUnknownType ? 0u : kOpEqual) | column.traits;
  add(request, {qualifier(), table.database.c_str(), table.name.c_str(), column.name.c_str(),
                shown.type, typeNameOf(shown).c_str(), lengthOf(shown), shown.size, radixOf(column),
                column.scale, int{column.nullable}, nullptr, orNull(userData),
                platform::toUtf16(formatted("%d", support)).c_str(), SqlColNode::kNotPseudo, 0,
                orNull(column.remarks)});
}

// An index on an expression has a column that the table hasn't, and is left out.
void GlobalSchema::addIndexes(const Request& request, const Location& table) {
  const std::vector<CatalogColumn> columns = columnsOf(table);
  const auto rows = remembered(DAMOBJ_TYPE_STAT, table.database, table.name,
                               [&](auto& provider) { return provider.indexes(table.name); });
  for (const CatalogIndexColumn& row : rows) {
    int position = 0;
    // The columns of this row's index come in order from 1, and are all the table's.
    const bool sound = std::ranges::all_of(rows, [&](const CatalogIndexColumn& other) {
      return !equalsIgnoreCase(other.index, row.index) ||
             (other.position == ++position &&
              std::ranges::count(columns, other.column, &CatalogColumn::name));
    });
    if (!sound) continue;
    add(request, {qualifier(), table.database.c_str(), table.name.c_str(), int{!row.unique},
                  nullptr, row.index.c_str(), row.type, row.position, row.column.c_str(), u"A",
                  nullptr, nullptr, nullptr});
  }
}

void GlobalSchema::addKeys(const Request& request, const Location& table, bool ofReferringTable) {
  const bool primary = request.kind == DAMOBJ_TYPE_PKEY;
  const auto keys = remembered(ofReferringTable ? kReferringKeys : request.kind, table.database,
                               table.name, [&](auto& provider) {
                                 return primary
                                            ? provider.primaryKey(table.name)
                                            : provider.foreignKeys(table.name, ofReferringTable);
                               });
  const char16_t* owner = table.database.c_str();
  for (const CatalogKeyColumn& key : keys) {
    add(request, {qualifier(), owner, key.table.c_str(), key.column.c_str(),
                  primary ? nullptr : qualifier(), primary ? nullptr : owner,
                  orNull(key.referringTable), orNull(key.referringColumn), key.position,
                  key.updateRule, key.deleteRule, orNull(key.referringName), orNull(key.name)});
  }
}

void GlobalSchema::addProcedure(const Request& request, const Location& procedure) {
  const char16_t *owner = procedure.database.c_str(), *name = procedure.name.c_str();
  if (request.kind == DAMOBJ_TYPE_PROC) {
    return add(request, {qualifier(), owner, name, nullptr, nullptr, 1, int{DAM_PROC_UNKNOWN},
                         nullptr, nullptr});
  }
  const auto columns =
      remembered(request.kind, procedure.database, procedure.name,
                 [&](auto& provider) { return provider.procedureColumns(procedure.name); });
  for (const CatalogColumn& column : columns) {
    add(request, {qualifier(), owner, name, column.name.c_str(), column.role, column.type,
                  typeNameOf(column).c_str(), column.size, lengthOf(column), column.scale,
                  radixOf(column), int{column.nullable}, nullptr, orNull(column.remarks)});
  }
}

}  // namespace engine
