// The real engine behind a function table that tests can watch and make fail. A service gets it
// with the line WATCHED_ENGINE. For one thread at a time.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "sqlengine.h"

struct EngineWatch {
  // The calls so far, with their texts and numbers: "LFDS_init_param(0, 12, 'abc')".
  std::vector<std::string> calls;
  // An entry named here lets that many calls pass, and fails the next one without a reason.
  std::map<std::string, int> failAfter;
  // That many fetches only say that a block has ended.
  int emptyBlocks = 0;
  // Runs before the next call of the entry.
  std::map<std::string, std::function<void()>> before;
  // Not 0: results seem to have at most that many columns.
  int32_t mostColumns = 0;
  // Its result stands in for the next type information.
  std::u16string typesQuery;
  SqlEngineConfig config;
};

extern "C" LFDS_API EngineWatch* engineWatch();

#define WATCHED_ENGINE "ServiceIPSQLEngine=" LIBRARY_FOLDER "/libwatched_engine.so\n"
