// Gives client.py and amounts.py data sources on the three databases and on our own store, made of
// the files that a user writes.
#include <gtest/gtest.h>

#include <filesystem>

#include "tests/support/databases/database_servers.h"

// Runs two Python programs against ODBC data sources that exist only in a temporary folder. The
// tables are made on the servers first, then the lists of databases, then one configuration for
// each source and the two files that the driver manager reads. The programs come last, since they
// find all of this through the files. Their exit codes are the only result that is checked here.
TEST(DistributedClients, IsqlAndPyodbcUseThreeDatabases) {
  const support::DatabaseServers servers;
  servers.execute(
      "pg",
      {"CREATE TABLE regions (code CHAR(1) PRIMARY KEY)", "INSERT INTO regions VALUES ('N'), ('S')",
       "CREATE TABLE orders (id INTEGER PRIMARY KEY, customer INTEGER, total NUMERIC(9, 2), "
       "region CHAR(3) REFERENCES regions, note TEXT)",
       "INSERT INTO orders VALUES (1, 1, 250.5, 'N', repeat('é', 70000)), (2, 2, 120, 'S', "
       "repeat('é', 60000)), "
       "(3, 1, 5, 'N', NULL)",
       "CREATE TABLE events (id UUID, at TIMESTAMP)",
       "INSERT INTO events VALUES ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', '2024-02-29 "
       "13:05:09.123456')",
       "CREATE VIEW slow AS SELECT 1 AS a FROM pg_sleep(600)",
       "CREATE FUNCTION twice(k INTEGER) RETURNS INTEGER LANGUAGE sql AS 'SELECT 2 * k'",
       "CREATE FUNCTION upto(k INTEGER) RETURNS SETOF INTEGER LANGUAGE sql AS "
       "'SELECT generate_series(1, k)'",
       "CREATE TYPE kind AS ENUM ('12-14')",
       "ALTER TABLE regions ADD kind kind, ADD id UUID, ADD host INET"});
  servers.execute("maria", {"CREATE TABLE customers (id INTEGER PRIMARY KEY, name VARCHAR(20))",
                            "INSERT INTO customers VALUES (1, 'Søren'), (2, '佐藤')",
                            "CREATE TABLE visits (id UUID, at DATETIME(6), day DATETIME)",
                            "INSERT INTO visits VALUES ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', "
                            "'2024-02-29 13:05:09.123456', '2024-02-29')"});
  // Here are the things that SQLite allows and others don't: a view whose table is gone, a column
  // without a type, and a table with a name that isn't ASCII. The table must be there when the
  // view is made, and is dropped after it.
  servers.execute("lite",
                  {"CREATE TABLE marks (id TEXT, at TIMESTAMP)",
                   "INSERT INTO marks VALUES ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', "
                   "'2024-02-29 13:05:09.123456')",
                   "CREATE TABLE calls (customer INTEGER, topic TEXT)",
                   "INSERT INTO calls VALUES (2, 'größer 佐')", "CREATE TABLE 佐 (k INTEGER)",
                   "CREATE TABLE gone (a INTEGER)", "CREATE VIEW broken AS SELECT a FROM gone",
                   "DROP TABLE gone", "CREATE TABLE settings (value)",
                   "CREATE VIEW kinds AS SELECT quote(value) AS kind FROM settings"});

  const platform::TemporaryFolder folder;
  folder.write(
      "databases.ini",
      servers.sections() +
          "[Database notes]\nConnect=DSN=notes\n[Codes pg.orders.region]\nN=North\nS=South\n"
          "[View large]\nQuery=SELECT id, customer, region FROM pg.orders WHERE total > 100\n");
  std::filesystem::create_directory(folder.pathOf("loop"));
  // This list names as its database the very data source that reads it, so the source called loop
  // leads back to itself.
  folder.write("loop/databases.ini", "[Database loop]\nConnect=DSN=loop\n");
  std::filesystem::create_directory(folder.pathOf("schemas"));
  std::string schemas;
  for (const auto& [name, table] : {std::pair<std::string, std::string>{"pg", "orders"},
                                    std::pair<std::string, std::string>{"maria", "customers"}}) {
    // Each server is listed twice, once plainly and once with Schema=other, where a table of the
    // same name has only an id. A mix-up of the two would show in the columns.
    servers.execute(name, {"CREATE SCHEMA other", "CREATE TABLE other." + table + " (id INTEGER)"});
    const std::string connect = "Connect=" + servers.connectString(name) + "\n";
    schemas += "[Database " + name + "]\n" + connect + "[Database other_" + name + "]\n" + connect +
               "Schema=other\n";
  }
  folder.write("schemas/databases.ini", schemas);
  folder.write("odbcinst.ini", "[ODBC]\nPooling=Yes\n");
  std::string sources;
  // Each source gets its own .ini file, and a section in odbc.ini whose Host is the path of that
  // file. Three use LFDQP with different folders for their databases.ini. The source notes uses
  // LFCSV, and is itself a database of the first list.
  for (const auto& [name, type, tables] : {std::array<std::string, 3>{"all", "LFDQP", "."},
                                           {"notes", "LFCSV", "."},
                                           {"loop", "LFDQP", "loop"},
                                           {"schemas", "LFDQP", "schemas"}}) {
    const std::string configuration = folder.write(
        name + ".ini",
        "[DataModel]\nVersion=1536\n"
        "[Service_0]\nServiceName=Local\nServiceType=10\nServiceEngineVerboseMode=80\n"
        "[DataSource_0]\nServiceName=Local\nDataSourceName=Default\nDataSourceIPSchemaPath=" +
            tables +
            "\n"
            "DataSourceLogonMethod=Anonymous\nDataSourceIPType=" +
            type + "\n");
    sources += "[" + name +
               "]\nWorkArounds=536870912\nDriver=" LIBRARY_FOLDER
               "/libodbcdriver.so\nPort=Local\nHost=" +
               configuration + "\n";
  }
  folder.write("odbc.ini", sources);
  for (const std::string program : {"client.py", "amounts.py"}) {
    // The command changes to the folder first, because ODBCINI and ODBCSYSINI are relative to it.
    // With these two, the programs see the files written above. Each program must end with 0, and
    // the second runs even if the first has failed.
    const std::string command = "cd " + folder.path() +
                                " && LC_ALL=C.UTF-8 ODBCINI=odbc.ini ODBCSYSINI=."
                                " /usr/bin/python3 " SOURCE_FOLDER
                                "/tests/engine/distributed/clients/" +
                                program;
    EXPECT_EQ(std::system(command.c_str()), 0);
  }
}
