// A connection to the test provider whose log can be read, for tests that run on both its widths.
#pragma once

#include <gmock/gmock.h>

#include <sstream>
#include <utility>

#include "tests/support/engine_client.h"

using Strings = std::vector<std::string>;
using support::Statement;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ProviderTest : public testing::TestWithParam<const char*> {
 protected:
  void connect(const std::string& script, const Strings& statements = {}) {
    database.reset();
    connectOptions.properties = "log " + logFile_ + ";" + script;
    database.emplace(options, connectOptions);
    for (const std::string& sql : statements) database->execute(sql);
    events();
  }

  // Another connection to the same tables.
  support::Connection connectAgain(const std::string& user = "") {
    return {database->engine(), {database->folder.path(), user, "", connectOptions.properties}};
  }

  void script(const std::string& text) { database->execute("{CALL SCRIPT('" + text + "')}"); }
  Strings rows(std::string_view sql) { return database->rows(sql); }
  std::string errorOf(std::string_view sql) { return database->errorOf(sql).what(); }

  // What has been logged since the last call, if it starts with one of `kinds`. Without any, all
  // but the questions about the schema and the modes.
  Strings events(const Strings& kinds = {}) {
    const std::string log = platform::readFile(logFile_);
    std::istringstream lines(log.substr(std::exchange(logRead_, log.size())));
    Strings found;
    for (std::string line; std::getline(lines, line);) {
      const auto starts = [&](const std::string& kind) { return line.starts_with(kind); };
      if (kinds.empty() ? !starts("schema") && !starts("by ") : std::ranges::any_of(kinds, starts))
        found.push_back(line);
    }
    return found;
  }

  // The errors of a call of the function table; empty if it succeeds.
  std::string failureOf(LFDS_STATUS status, const Statement* statement = nullptr) {
    try {
      database->engine().check(status, database->handle(),
                               statement ? statement->handle() : nullptr);
      return "";
    } catch (const support::EngineError& error) {
      return error.what();
    }
  }

  const LfdsFunctionTable& api() const { return database->engine().api(); }

 private:
  platform::TemporaryFolder logFolder_;
  std::string logFile_ = logFolder_.path() + "/log";
  size_t logRead_ = 0;

 protected:
  support::EngineOptions options{.providerModule = GetParam()};
  support::ConnectOptions connectOptions{.user = "joe"};
  std::optional<support::ScratchDatabase> database;
};

#define ON_BOTH_WIDTHS(Suite)                                                           \
  INSTANTIATE_TEST_SUITE_P(, Suite,                                                     \
                           testing::Values(LIBRARY_FOLDER "/libtest_provider.so",       \
                                           LIBRARY_FOLDER "/libtest_provider_wide.so"), \
                           [](const auto& each) { return each.index ? "wide" : "narrow"; })
