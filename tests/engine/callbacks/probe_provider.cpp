/*
 * Answers the engine's calls to a plug-in from one shared Probe: an entry point looks its answer
 * up there or hands the call to a function stored in it. A test fills the Probe and connects, and
 * the engine's calls then come back through support, information, schema and run. Transactions and
 * disconnecting just succeed. Of the stored functions only registerFunctions may stay empty;
 * schema and run are called unchecked, and an empty std::function throws.
 */
#include "tests/engine/callbacks/probe_provider.h"

Probe& probe() {
  static Probe instance;
  return instance;
}

void DllEnsureInit() { probe().lifeCycle += "loaded "; }
int LFIP_init(int, XM_TREE, IP_HENV*) {
  probe().lifeCycle += "init ";
  return probe().initStatus;
}
int LFIP_exit(IP_HENV) {
  probe().lifeCycle += "exit ";
  return DAM_SUCCESS;
}
int LFIP_disconnect(DAM_HDBC, IP_HDBC) { return DAM_SUCCESS; }
int LFIP_startTransaction(DAM_HDBC, IP_HDBC) { return DAM_SUCCESS; }
int LFIP_endTransaction(DAM_HDBC, IP_HDBC, int) { return DAM_SUCCESS; }

int LFIP_connect(DAM_HDBC hdbc, IP_HENV, XM_TREE, const char*, const char*, const char*,
                 const char*, const char*, const char*, IP_HDBC* ipHdbc) {
  // Kept so that a test can pass the engine's own handle to functions that want a connection.
  probe().connection = hdbc;
  *ipHdbc = &probe();
  return DAM_SUCCESS;
}

int LFIP_getSupport(IP_HDBC, int question, int* answer) {
  *answer = probe().support.contains(question);
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV, IP_HDBC, void*, int item, void* buffer, int, int* length) {
  const auto found = probe().information.find(item);
  // An item the test left out is not available, and the buffer stays as it was; the others are
  // 16-bit numbers.
  if (found == probe().information.end()) return DAM_NOT_AVAILABLE;
  *static_cast<int16_t*>(buffer) = found->second;
  *length = sizeof(int16_t);
  return DAM_SUCCESS;
}

int LFIP_init_scalar(IP_HDBC, XM_TREE tree, DAM_HSCALARLIST functions) {
  if (probe().registerFunctions) probe().registerFunctions(tree, functions);
  return DAM_SUCCESS;
}

int LFIP_schema(DAM_HDBC, IP_HDBC, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  probe().schema(tree, kind, list, search);
  return DAM_SUCCESS;
}

int LFIP_execute(IP_HDBC, DAM_HSTMT hstmt, int type, DAM_HCOL, int64_t*) {
  return probe().run(hstmt, type);
}
int LFIP_procedure(IP_HDBC, DAM_HSTMT hstmt, int type, int64_t*) {
  return probe().run(hstmt, type);
}
int LFIP_procedure_dynamic(IP_HDBC, DAM_HSTMT hstmt, int type, int64_t*) {
  return probe().run(hstmt, type);
}
int LFIP_schemaEx(DAM_HSTMT, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  probe().schema(tree, kind, list, search);
  return DAM_SUCCESS;
}
int LFIP_dcl(IP_HDBC, DAM_HSTMT hstmt, int type, int64_t*) { return probe().run(hstmt, type); }
