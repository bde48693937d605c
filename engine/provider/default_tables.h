// The engine's own LF_TYPES and LF_INFO, for a module that brings none. Each function has the
// contract of the LFIP_*_system_table_* entry that it stands in for.
#pragma once

#include "sqlengine_provider.h"

namespace engine {

int executeDefaultTypes(DAM_HSTMT hstmt, int type, int64_t* rows);
const char* mapDefaultTypes(int16_t dataType);
int executeDefaultInfo(DAM_HSTMT hstmt, int type, int64_t* rows);
int getDefaultInfo(DAM_HDBC hdbc, int16_t number, void* buffer, int16_t size, int16_t* length);

}  // namespace engine
