// A plug-in without a mind of its own: a test says what it supports and what it does when it is
// called. Its tables are defined with CREATE TABLE, in the engine's schema database.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>

#include "sqlengine_provider.h"

struct Probe {
  // Set before connecting.
  std::set<int> support;
  std::map<int, int16_t> information;
  std::function<void(XM_TREE, DAM_HSCALARLIST)> registerFunctions;
  std::function<void(XM_TREE, int kind, DAM_OBJ_LIST, DAM_OBJ search)> schema;

  // For queries, changes of data, procedures and access control.
  std::function<int(DAM_HSTMT, int type)> run;
  DAM_HDBC connection = nullptr;
  int initStatus = DAM_SUCCESS;
  std::string lifeCycle;  // the calls that start and end the plug-in
};

DAM_API Probe& probe();
