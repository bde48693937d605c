#include "odbc/client/stored_password.h"

#include <gtest/gtest.h>

namespace odbc::client {
namespace {

TEST(StoredPassword, OnlyTheMarkedFormIsDecoded) {
  const std::pair<const char*, const char*> cases[] = {
      {"plain", "plain"},
      {"x@01#$aa", "x@01#$aa"},
      {"@01#$qxqmqhlkfbmmfneboaadhaeofmhclaepbomcfglekqaqf", "Größe über alles"},
      {"@01#$dxda", "x"},
      {"@01#$", ""},
      {"@01#$za", ""},  // more filler than body
      {"@01#$ba", ""},
  };
  for (const auto& [stored, password] : cases)
    EXPECT_EQ(unscramblePassword(stored, "KEYWORD"), password) << stored;
}

}  // namespace
}  // namespace odbc::client
