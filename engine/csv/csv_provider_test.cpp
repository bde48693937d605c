// The one entry of the store that no statement reaches.
#include "engine/csv/csv_provider.h"

#include <gtest/gtest.h>

#include "engine/base/connection.h"
#include "platform/file.h"

namespace engine {
namespace {

// Calls endTransaction through the provider's table with a connection built by hand. Only the two
// prepared transactions may leave a line in the log, the second behind the first, while commit and
// rollback leave none.
TEST(CsvProvider, OnlyAPreparedTransactionIsLogged) {
  const platform::TemporaryFolder folder;
  XmTree tree;
  DamConn connection(tree, threadContext());
  connection.schemaPath = folder.path() + "/";
  connection.transaction = {
      .guid = "t", .resourceManagerGuid = "r", .coordinatorGuid = "d", .prepareData = "i"};
  const auto endTransaction = csvProvider().endTransaction;
  for (const int kind : {DAM_PREPARE_TO_COMMIT, DAM_COMMIT, DAM_PREPARE_TO_COMMIT, DAM_ROLLBACK})
    EXPECT_EQ(endTransaction(&connection, nullptr, kind), DAM_SUCCESS);
  const std::string line = "TxnId = t,TxnInfo = i, RmGuid = r, DtcGuid = d\n";
  EXPECT_EQ(platform::readFile(folder.pathOf("lftxn.log")), line + line);

  // Opening the log creates a file but no folder, so writing must fail here, and the transaction
  // has to succeed nevertheless.
  connection.schemaPath += "missing/";
  EXPECT_EQ(endTransaction(&connection, nullptr, DAM_PREPARE_TO_COMMIT), DAM_SUCCESS);
}

}  // namespace
}  // namespace engine
