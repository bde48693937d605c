// The driver's own messages. The texts of those from 1201 on are in
// svclayer/messages/driver_client.txt, the others in the base library's table.
#pragma once

#include "odbc/base/messages.h"

namespace odbc::client {

inline constexpr std::u16string_view kDisplayName = u"Tabulon Data File Local";

enum DriverMessage : MessageId {
  kCannotSetUpRequest = 1201,
  kAdministrationFailed = 1202,
  kUnsupportedSqlType = 1203,
  kServiceTooOld = 1204,
  kNoDatabaseService = 1205,
  kKeysetBecameStatic = 1207,
  kCursorChanged = 1208,
  kLongValueCut = 1210,
  kNoHost = 1215,
  kNoPort = 1216,
  kUnrequestedAttribute = 1218,
  kAttributeOfWrongType = 1219,
  kNoDiagnostics = 1221,
  kCannotOpenConfiguration = 1222,
  kCannotReadConfiguration = 1223,
  kNoDialogLibrary = 1224,
  kNoDialog = 1225,
  kPasswordUnchanged = 1226,

  kDisplayNameId = 20101,
  kNumberedCaption = 20115,
  kPlainCaption = 20116,
  kDatabaseWord = 20117,
  kClientWord = 20118,
  kServiceWord = 20119,
  kEndOfVendorPrefix = 20121,
  kDataSourcesCaption = 20122,
  kServiceNamesCaption = 20123,
  kFirstTypeText = 20314,  // and upwards: the texts of a connection's type table
};

}  // namespace odbc::client
