/* A whole provider in one file: it serves the table MOONS from an array. docs/providers.md walks
 * through it. */
#include <string.h>

#include "sqlengine_provider.h"

typedef struct Moon {
  int32_t id;
  const char* name;
  const char* planet;
  double radius;      /* kilometres */
  int32_t discovered; /* 0: nobody knows */
} Moon;

static const Moon moons[] = {
    {1, "Moon", "Earth", 1737.4, 0},        {2, "Phobos", "Mars", 11.1, 1877},
    {3, "Deimos", "Mars", 6.2, 1877},       {4, "Io", "Jupiter", 1821.6, 1610},
    {5, "Europa", "Jupiter", 1560.8, 1610}, {6, "Ganymede", "Jupiter", 2634.1, 1610},
    {7, "Titan", "Saturn", 2574.7, 1655},   {8, "Triton", "Neptune", 1353.4, 1846}};
enum { MOON_COUNT = sizeof moons / sizeof *moons };

static const struct {
  const char* name;
  int type;
  const char* typeName;
  int length, precision, nullable;
} columns[] = {{"ID", SQL_INTEGER, "INTEGER", 4, 10, 0},
               {"NAME", SQL_VARCHAR, "VARCHAR", 20, 20, 0},
               {"PLANET", SQL_VARCHAR, "VARCHAR", 20, 20, 0},
               {"RADIUS", SQL_DOUBLE, "DOUBLE", 8, 15, 0},
               {"DISCOVERED", SQL_INTEGER, "INTEGER", 4, 10, 1}};
enum { COLUMN_COUNT = sizeof columns / sizeof *columns };

/* ---- What every provider must have. This one keeps no state and changes nothing. */

int LFIP_init(int traceModule, XM_TREE tree, IP_HENV* henv) { return DAM_SUCCESS; }
int LFIP_exit(IP_HENV henv) { return DAM_SUCCESS; }
int LFIP_disconnect(DAM_HDBC hdbc, IP_HDBC self) { return DAM_SUCCESS; }
int LFIP_startTransaction(DAM_HDBC hdbc, IP_HDBC self) { return DAM_SUCCESS; }
int LFIP_endTransaction(DAM_HDBC hdbc, IP_HDBC self, int kind) { return DAM_SUCCESS; }

int LFIP_connect(DAM_HDBC hdbc, IP_HENV henv, XM_TREE tree, const char* dataSource,
                 const char* user, const char* password, const char* catalog,
                 const char* properties, const char* customProperties, IP_HDBC* self) {
  return DAM_SUCCESS;
}

/* ---- What it can do, and what it has */

/* Who claims both of what is said on joins here, and no IP_SUPPORT_OP_*, is asked for a joined
 * table once, and not for each row of the other. */
int LFIP_getSupport(IP_HDBC self, int question, int* answer) {
  *answer = question == IP_TABLE_SUPPORT_SELECT || question == IP_SUPPORT_DYNAMIC_SCHEMA ||
            question == IP_SUPPORT_BLOCK_JOIN;
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV henv, IP_HDBC self, void* unused, int item, void* buffer, int size,
                 int* length) {
  const int16_t yes = 1;
  if (item != IP_INFO_ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND) return DAM_NOT_AVAILABLE;
  memcpy(buffer, &yes, sizeof yes);
  return DAM_SUCCESS;
}

/* The engine drops what doesn't match `search`, so a small schema can simply be listed. */
int LFIP_schema(DAM_HDBC hdbc, IP_HDBC self, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                DAM_OBJ search) {
  int status = DAM_SUCCESS;
  if (kind == DAMOBJ_TYPE_TABLE) {
    status = dam_add_damobj_table(tree, list, search, "SCHEMA", "LFUSER", "MOONS", "TABLE", NULL,
                                  NULL, NULL, "Some moons of the solar system");
  } else if (kind == DAMOBJ_TYPE_COLUMN) {
    for (int i = 0; i < COLUMN_COUNT && status == DAM_SUCCESS; ++i) {
      status = dam_add_damobj_column(tree, list, search, "SCHEMA", "LFUSER", "MOONS",
                                     columns[i].name, columns[i].type, columns[i].typeName,
                                     columns[i].length, columns[i].precision, 10, 0,
                                     columns[i].nullable, DAMOBJ_NULL, NULL, NULL, 0, 0, NULL);
    }
  }
  return status;
}

/* ---- Rows */

/* Builds a row, lets the engine test it, and hands it over or frees it. */
static int offer(DAM_HSTMT hstmt, const DAM_HCOL* hcols, const Moon* moon) {
  const struct {
    const void* data;
    int length;
  } values[COLUMN_COUNT] = {{&moon->id, sizeof moon->id},
                            {moon->name, XO_NTS},
                            {moon->planet, XO_NTS},
                            {&moon->radius, sizeof moon->radius},
                            {&moon->discovered, moon->discovered ? 4 : XO_NULL_DATA}};
  DAM_HROW row = dam_allocRow(hstmt);
  int status = row ? DAM_SUCCESS : DAM_FAILURE;
  for (int i = 0; i < COLUMN_COUNT && status == DAM_SUCCESS; ++i)
    status =
        dam_addValToRow(hstmt, row, hcols[i], columns[i].type, values[i].data, values[i].length);
  if (status != DAM_SUCCESS) return status;

  const int wanted = dam_isTargetRow(hstmt, row);
  if (wanted == DAM_TRUE) return dam_addRowToTable(hstmt, row);
  dam_freeRow(row);
  return wanted == DAM_FALSE ? DAM_SUCCESS : DAM_FAILURE;
}

int LFIP_execute(IP_HDBC self, DAM_HSTMT hstmt, int type, DAM_HCOL searchColumn, int64_t* rows) {
  DAM_HCOL hcols[COLUMN_COUNT];
  for (int i = 0; i < COLUMN_COUNT; ++i) hcols[i] = dam_getCol(hstmt, columns[i].name);
  for (int i = 0; i < MOON_COUNT; ++i) {
    if (offer(hstmt, hcols, &moons[i]) != DAM_SUCCESS) return DAM_FAILURE;
  }
  return DAM_SUCCESS;
}
