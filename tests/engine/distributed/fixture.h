// A distributed connection to the three private databases, emptied for each test.
#pragma once

#include <gmock/gmock.h>

#include "tests/support/databases/database_servers.h"
#include "tests/support/engine_client.h"

using Texts = std::vector<std::string>;

// The texts that the databases are sent during `work`, from the dump 0x80 on standard output. Each
// has the mode and the database before it, and its runs of blanks as one.
template <class Work>
Texts textsDuring(Work work) {
  testing::internal::CaptureStdout();
  std::exception_ptr failure;
  try {
    work();
  } catch (...) {
    failure = std::current_exception();
  }
  std::istringstream dump(testing::internal::GetCapturedStdout());
  if (failure) std::rethrow_exception(failure);
  Texts texts;
  for (std::string word; dump >> word;) {
    if (word.starts_with("Query("))
      texts.push_back(word);
    else if (!texts.empty())
      texts.back() += " " + word;
  }
  return texts;
}

class Distributed : public testing::Test {
 protected:
  static constexpr auto kNames = support::DatabaseServers::kNames;

  static support::DatabaseServers& servers() {
    static support::DatabaseServers shared;
    return shared;
  }

  void SetUp() override { servers().clear(); }

  void connect(const std::string& list, const std::string& configuration = "") {
    connection.reset();
    folder.write("databases.ini", list);
    options.configurationFile = folder.write("lfsql.ini", configuration);
    engine.emplace(options);
    connection.emplace(*engine,
                       support::ConnectOptions{.folder = folder.path(), .provider = "LFDQP"});
  }
  void connectWithDumps(const std::string& list, const std::string& configuration = "") {
    options.config.verboseMode = "80";
    connect(list, configuration);
  }

  Texts rows(const std::string& sql) { return connection->rows(sql); }
  std::string errorOf(const std::string& sql) { return connection->errorOf(sql).what(); }
  Texts textsOf(const std::string& sql) {
    return textsDuring([&] { connection->rows(sql); });
  }

  platform::TemporaryFolder folder;
  support::EngineOptions options;
  std::optional<support::Engine> engine;
  std::optional<support::Connection> connection;
};
