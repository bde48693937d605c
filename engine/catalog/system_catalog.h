// The definitions of the nine system tables, which are compiled into the engine.
#pragma once

#include <span>
#include <string_view>

#include "engine/tree/schema/schema_objects.h"

namespace engine {

struct DamStmt;

inline constexpr char16_t kSystemQualifier[] = u"SCHEMA";
inline constexpr char16_t kSystemOwner[] = u"SYSTEM";
inline constexpr char16_t kSystemTableType[] = u"SYSTEM TABLE";
inline constexpr char16_t kTableType[] = u"TABLE";
inline constexpr char16_t kViewType[] = u"VIEW";

// Adds the system tables (kind 1) or their columns (kind 2) that match `search`; other kinds add
// nothing. A `qualifier` replaces "SCHEMA". Returns what addObject does.
int systemSchema(DamStmt& statement, XmTree& tree, int kind, DamObjList& list, const DamObj* search,
                 const char16_t* qualifier);

// The same without a connection. LF_XA_LOG exists only `withXa`.
struct SystemCatalogOptions {
  bool withXa = false;
  const char16_t* qualifier = kSystemQualifier;
};
int addSystemObjects(XmTree& tree, int kind, DamObjList& list, const DamObj* search,
                     const SystemCatalogOptions& options);

// Whether a search object asks for a system table.
bool isSchemaObject(int kind, const DamObj* search);

bool isSystemTableName(bool isPattern, std::u16string_view name);

// The ODBC 3 code of a date or time type; any other type stays.
int odbc3Type(int dataType);

}  // namespace engine
