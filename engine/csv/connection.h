// The store's two handles, and its entries that have files of their own.
#pragma once

#include <cstdio>
#include <string>

#include "engine/base/format.h"
#include "engine/storage/record_memory.h"
#include "sqlengine_provider.h"

namespace engine {

// Behaviours that exercise the engine's side of the provider contract.
enum class TestMode {
  kNone = 0,
  kBlockJoin = 1,
  kTableRowSet = 2,
  kTestEachList = 3,
  kPrintLists = 4,
  kFailEndOfQuery = 5,
  kJoinOrder = 8,
  kComments = 9,
  kManyErrors = 10,
  kNoQualifierTerm = 11,
  kNoOwnerTerm = 12,
  kNoTerms = 13,
  kBlockJoinOnAnyOperator = 14,
  kLongError = 15,
  kTooLongError = 16,
  kUnknownFunctions = 17,
};

// The section "CSV" of the configuration file.
struct CsvEnvironment {
  bool joinsInBlocks() const {
    return testMode == TestMode::kBlockJoin || testMode == TestMode::kTableRowSet ||
           testMode == TestMode::kBlockJoinOnAnyOperator;
  }
  bool wantsUnionLists() const {
    return testMode == TestMode::kTestEachList || testMode == TestMode::kPrintLists;
  }

  bool verbose = false;
  int multipleSchema = 0;
  TestMode testMode = TestMode::kNone;
  bool validateSchemaObjects = false;
  mutable RecordMemory memory;
};

// It has no folder of its own: each statement brings that of its engine connection, so one of these
// can serve the schema databases of all plug-ins.
struct CsvConnection {
  const CsvEnvironment& environment;
  XmTree* tree;  // that holds it, and nothing else
  std::string qualifier;
  std::string user;
  uint32_t isolation = 1;
};

// To the standard output.
template <class... Arguments>
void printProgress(std::string_view pattern, const Arguments&... arguments) {
  std::fputs(formatted(pattern, arguments...).c_str(), stdout);
  std::fflush(stdout);
}

// The one procedure that does more than print. Its user data is the path of a file.
inline constexpr char16_t kSampleProcedure[] = u"UPDATE_EMP";

int csv_ip_execute(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, DAM_HCOL searchColumn, int64_t* rows);
int csv_ip_procedure(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows);
int csv_ip_init_scalar(IP_HDBC ipHdbc, XM_TREE tree, DAM_HSCALARLIST functions);

}  // namespace engine
