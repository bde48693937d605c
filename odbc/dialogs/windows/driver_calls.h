// What the windows ask of the driver: the lists to choose from, and the test of a connection. These
// may take long and touch no widget, so they run off the window's thread.
#pragma once

#include <string>
#include <vector>

#include "odbc/dialogs/channel.h"

namespace odbc::dialogs {

struct Complaint {
  std::u16string caption, text;
};

// A list that could not be had has complaints instead of names.
struct Listing {
  std::vector<std::u16string> names;
  std::vector<Complaint> complaints;
};
Listing listServices(const std::u16string& configurationFile);
// `driver` may be empty.
Listing listServerDataSources(const std::u16string& configurationFile,
                              const std::u16string& service, const std::u16string& driver);

// The string with which the driver gets what it would read from odbc.ini, had the sheet's values
// been written; but it never fails over or tries again.
std::string buildTestConnectString(const std::string& driver, const Message& values);

// Connects and disconnects. The driver may prompt; if the user cancels there, the test has failed
// without complaints.
struct TestResult {
  bool succeeded = false;
  std::vector<Complaint> complaints;
};
TestResult runTestConnection(const std::string& connectString);

}  // namespace odbc::dialogs
