/* The least that a plug-in with a static schema can be: its tables are all empty. It doesn't ask to
 * be told when a query starts. */
#include "sqlengine_provider.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

int LFIP_init(int traceModule, XM_TREE tree, IP_HENV* henv) { return DAM_SUCCESS; }
int LFIP_exit(IP_HENV henv) { return DAM_SUCCESS; }
int LFIP_disconnect(DAM_HDBC hdbc, IP_HDBC ipHdbc) { return DAM_SUCCESS; }
int LFIP_startTransaction(DAM_HDBC hdbc, IP_HDBC ipHdbc) { return DAM_SUCCESS; }
int LFIP_endTransaction(DAM_HDBC hdbc, IP_HDBC ipHdbc, int kind) { return DAM_SUCCESS; }

int LFIP_connect(DAM_HDBC hdbc, IP_HENV henv, XM_TREE tree, const char* dataSource,
                 const char* user, const char* password, const char* catalog,
                 const char* properties, const char* customProperties, IP_HDBC* ipHdbc) {
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV henv, IP_HDBC ipHdbc, void* unused, int item, void* buffer, int size,
                 int* length) {
  return DAM_NOT_AVAILABLE;
}

int LFIP_getSupport(IP_HDBC ipHdbc, int question, int* answer) {
  *answer = question <= IP_TABLE_SUPPORT_DELETE ||
            (question >= IP_TABLE_SUPPORT_CREATE_TABLE && question <= IP_TABLE_SUPPORT_DROP_INDEX);
  return DAM_SUCCESS;
}

int LFIP_execute(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, DAM_HCOL searchColumn, int64_t* rows) {
  *rows = 0;
  return DAM_SUCCESS;
}
