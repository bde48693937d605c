// The requests of an internal handle, on lists of entities in memory. The store takes what it is
// given: values are checked when the same requests reach a file or a manager.
#pragma once

#include "admin/client/administration.h"

namespace admin {

// A type without a list answers Failed.
BRADMCLT_Result BRADMCLT_AdminSubVerb_DoInternal(EntityStore& store,
                                                 odbc::middleware::CCAdminRecord& record);

}  // namespace admin
