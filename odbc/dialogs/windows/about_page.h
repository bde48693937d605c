// The sheet's second page: facts about the driver's file, notices, and the maker's moving logo.
#pragma once

#include "widgets/property_sheet.h"

namespace odbc::dialogs {

// For a sheet to own. `hasLogo` is false under a reseller's brand.
widgets::PropertyPage* makeAboutPage(const QString& driverFile, bool hasLogo);

}  // namespace odbc::dialogs
