// The statement attributes that are not fields of a descriptor. A connection keeps one block of
// them as the defaults of its new statements.
#pragma once

#include <cstdint>

#include "odbc/framework/odbc_api.h"

namespace odbc {

struct StatementAttributes {
  SQLULEN maxLength = 0;
  SQLULEN queryTimeout = 0;
  SQLULEN maxRows = 0;
  SQLULEN cursorType = SQL_CURSOR_FORWARD_ONLY;
  SQLULEN concurrency = SQL_CONCUR_READ_ONLY;
  SQLULEN savedConcurrency = 0;  // what was asked for, while a result could only be read-only
  SQLULEN rowsetSize = 1;        // of SQLExtendedFetch
  SQLULEN keysetSize = 0;
  SQLULEN useBookmarks = SQL_UB_OFF;
  SQLPOINTER fetchBookmark = nullptr;
  bool asyncEnable = false;
  bool noScan = false;
  bool retrieveData = true;
  bool metadataId = false;

  // An attribute that the block doesn't hold reads as 0 and is not stored.
  SQLULEN get(SQLINTEGER attribute) const;
  void set(SQLINTEGER attribute, SQLULEN value);
};

// Upper limits; 0 for none.
struct StatementLimits {
  SQLULEN maxLength = 0;
  SQLULEN queryTimeout = 0;
  SQLULEN maxRows = 0;
  SQLULEN rowsetSize = 10000;
};

// What can be done with a cursor of one type, by the driver itself or by the framework for it.
class CursorCapabilities {
 public:
  enum Operation : uint16_t {
    kUpdate = 0x1,
    kDelete = 0x2,
    kRefresh = 0x4,
    kPosition = 0x8,
    kAdd = 0x10,
    kLockNoChange = 0x20,
    kBookmarks = 0x40,  // emulated: a bookmark is the row's number
    kLockExclusive = 0x80,
    kUnlock = 0x100,
    kRowCount = 0x200,
  };

  bool offers(Operation operation) const { return (native | emulated) & operation; }
  bool emulates(Operation operation) const { return emulated & operation; }
  bool any() const { return native || emulated || rowCache; }

  uint16_t native = 0;
  uint16_t emulated = 0;
  bool rowCache = false;  // the framework reads the whole result and scrolls over its copy
};

// ODBC passes numeric attributes in place of a pointer.
inline SQLULEN attributeNumber(SQLPOINTER value) { return reinterpret_cast<SQLULEN>(value); }
inline SQLPOINTER attributePointer(SQLULEN value) { return reinterpret_cast<SQLPOINTER>(value); }

}  // namespace odbc
