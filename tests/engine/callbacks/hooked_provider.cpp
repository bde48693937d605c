// The four entry points with which a plug-in replaces the engine's LF_TYPES and LF_INFO.
#include <cstring>

#include "tests/engine/callbacks/probe_provider.h"

// Like LFIP_execute, these two also hear of the start and the end of a query.
int LFIP_execute_system_table_lf_types(DAM_HSTMT hstmt, int type, int64_t*) {
  return type == DAM_SELECT ? probe().run(hstmt, type) : DAM_SUCCESS;
}
int LFIP_execute_system_table_lf_info(DAM_HSTMT hstmt, int type, int64_t*) {
  return type == DAM_SELECT ? probe().run(hstmt, type) : DAM_SUCCESS;
}

const char* LFIP_map_system_table_lf_types(int16_t dataType) {
  return dataType == SQL_INTEGER ? "WHOLE" : nullptr;
}

// Knows one number, 17: the name of the database system.
int LFIP_get_system_table_lf_info(DAM_HDBC, int16_t number, void* buffer, int16_t size,
                                  int16_t* length) {
  constexpr char16_t kName[] = u"Probe";
  if (number != 17) return DAM_NOT_AVAILABLE;
  if (size < static_cast<int>(sizeof kName)) return DAM_FAILURE;
  std::memcpy(buffer, kName, sizeof kName);
  *length = sizeof kName - sizeof *kName;
  return DAM_SUCCESS;
}
