// Looks the address of a service up in an LDAP directory, anonymously. The LDAP library is loaded
// only then.
#pragma once

#include "odbc/client/middleware/work_area.h"

namespace odbc::middleware {

// What the entry doesn't have stays empty.
struct DirectoryEntry {
  std::string host, port, dataSourceName, encrypted;
};

// The connection's host and port are those of the directory.
DirectoryEntry readDirectoryEntry(CCWorkArea& work);

}  // namespace odbc::middleware
