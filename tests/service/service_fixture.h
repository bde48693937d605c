// What the tests of the service share.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/service/session_client.h"
#include "tests/service/watched_engine.h"

namespace support {

using svclayer::AttributeList;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

#define REFUSAL_OF(...) refusalOf([&] { __VA_ARGS__; })

// Lines of a service, and of a data source, for the test provider.
#define PROVIDER_MODULE(name) "ServiceIPModule=" LIBRARY_FOLDER "/lib" name ".so\n"
#define ON_PROVIDER "DataSourceIPType=DAMIP\n"

constexpr Variable kInteger{ValueType::Int32, LFDS_TYPE_INTEGER, 4};
constexpr Variable kText{ValueType::Text, LFDS_TYPE_VARCHAR, 255};

// The calls of one entry since the last time that anyone asked; needs WATCHED_ENGINE.
inline std::vector<std::string> takeCalls(std::string_view entry) {
  std::vector<std::string> calls = std::exchange(engineWatch()->calls, {});
  std::erase_if(calls, [&](const std::string& call) { return !call.starts_with(entry); });
  return calls;
}

// Makes the table t (id INTEGER, s VARCHAR(255)) with the ids from 1 to `rows`.
inline void fillTable(Session& session, int rows, const std::string& text = "x") {
  session.execute("CREATE TABLE t (id INTEGER, s VARCHAR(255))");
  Cursor insert(session);
  insert.prepare("INSERT INTO t VALUES (?, ?)");
  insert.defineParameters({kInteger, kText});
  Body request = insert.body();
  request.numbers(rows);
  for (int id = 1; id <= rows; ++id) insert.putParameters(request, {std::to_string(id), text});
  ASSERT_EQ(session.call(Verb::ExecArray, request).number(), rows);
}

}  // namespace support
