// A provider as the engine holds it: a name and its entry points. The built-in store is one, a
// loaded module another. engine/provider/calls.h is the way to call them.
#pragma once

#include <string>

#include "sqlengine_provider.h"

namespace engine {

// Each entry is a member of the same name without "LFIP_", null where the provider lacks it.
// clang-format off
#define PROVIDER_ENTRIES(ENTRY)                                                                 \
  ENTRY(init) ENTRY(exit) ENTRY(getInfo) ENTRY(setInfo) ENTRY(getSupport) ENTRY(connect)        \
  ENTRY(connectW) ENTRY(disconnect) ENTRY(startTransaction) ENTRY(endTransaction) ENTRY(execute) \
  ENTRY(schema) ENTRY(schemaW) ENTRY(schemaEx) ENTRY(schemaExW) ENTRY(procedure)                \
  ENTRY(procedure_dynamic) ENTRY(ddl) ENTRY(dcl) ENTRY(privilege) ENTRY(privilegeW)             \
  ENTRY(native) ENTRY(nativeW) ENTRY(xa) ENTRY(init_scalar)
// Where a module lacks one of these, the engine's own takes its place, for both providers.
#define SYSTEM_TABLE_HOOKS(ENTRY)                                        \
  ENTRY(execute_system_table_lf_types) ENTRY(map_system_table_lf_types)  \
  ENTRY(execute_system_table_lf_info) ENTRY(get_system_table_lf_info)
// clang-format on

struct DamIpInterface {
  std::string name;
  IP_HENV henv = nullptr;
#define ENTRY(entry) decltype(&LFIP_##entry) entry = nullptr;
  PROVIDER_ENTRIES(ENTRY)
  SYSTEM_TABLE_HOOKS(ENTRY)
#undef ENTRY
};

inline constexpr char kBuiltInProvider[] = "LFCSV";

// Bits of a table-function mask.
enum : uint32_t {
  kSupportSelect = DAM_TABLE_SELECT,
  kSupportInsert = DAM_TABLE_INSERT,
  kSupportUpdate = DAM_TABLE_UPDATE,
  kSupportDelete = DAM_TABLE_DELETE,
  kSupportSelectForUpdate = DAM_TABLE_SELECT_FOR_UPDATE,
  kSupportStartQuery = DAM_TABLE_START_QUERY,
  kSupportEndQuery = DAM_TABLE_END_QUERY,
  kSupportUnionConditionLists = DAM_TABLE_UNION_CONDLIST,
  kSupportCreateTable = 0x100,
  kSupportDropTable = 0x200,
  kSupportCreateIndex = 0x400,
  kSupportDropIndex = 0x800,
  kSupportProcedure = 0x1000,
  kSupportCreateView = 0x2000,
  kSupportDropView = 0x4000,
  kSupportQueryView = DAM_TABLE_QUERY_VIEW,
  kSupportCreateUser = 0x10000,
  kSupportDropUser = 0x20000,
  kSupportCreateRole = 0x40000,
  kSupportDropRole = 0x80000,
  kSupportGrant = 0x1000000,
  kSupportRevoke = 0x2000000,
  kSupportPrivileges = 0x4000000,
  kSupportAlterTable = 0x8000000,
};

// A provider that is connected, and what it said it can do.
struct ProviderConnection {
  DamIpInterface entries;  // a copy: a connection puts entries of the engine's into it
  IP_HDBC hdbc = nullptr;
  uint32_t functionSupport = 0;
  uint32_t operatorSupport = 0;  // the operator bits of conditions
};

}  // namespace engine
