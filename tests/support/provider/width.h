// What differs between the narrow and the wide provider. width.cpp and entries.cpp are compiled
// once for each; everything else sees UTF-8.
#pragma once

#include "tests/support/provider/connection.h"

namespace provider {

extern const bool kIsWide;

Name tableNameOf(DAM_HSTMT hstmt);
Name tableNameOf(DAM_HTABLE table);
Name procedureNameOf(DAM_HSTMT hstmt);
std::string columnNameOf(DAM_HCOL column);
std::string aliasOf(DAM_HVALEXP item);
std::string indexNameOf(DAM_HINDEX index);
// The column's name, and whether the order is descending.
std::pair<std::string, bool> orderByColumn(DAM_HSTMT hstmt, int number);
std::string groupByColumn(DAM_HSTMT hstmt, int number);
void addError(DAM_HDBC hdbc, DAM_HSTMT hstmt, const Refusal& refusal);

// Where the objects of a schema call go.
struct SchemaRequest {
  XM_TREE tree;
  int kind;
  DAM_OBJ_LIST list;
  DAM_OBJ search;
};
void describeSchema(Connection& connection, const SchemaRequest& request);
void describeResult(const SchemaRequest& request, const Name& procedure, const Table& result);
void define(Connection& connection, DAM_HSTMT hstmt, int type);
// The user, role, privileges, objects and grantees of a statement, as a line for the log.
std::string describeAccessControl(DAM_HSTMT hstmt);

#ifdef WIDE_PROVIDER
using Unit = DAM_WCHAR;
#define W(name) name##W
static inline std::u16string own(std::string_view text) { return widen(text); }
#else
using Unit = char;
#define W(name) name
static inline std::string own(std::string_view text) { return std::string(text); }
#endif

}  // namespace provider
