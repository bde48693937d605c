// SQLite says of a view's column only the type that the first SELECT of a UNION gives it.
#pragma once

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

// Whether the others may give other types, in `view` or in one that it reads.
bool mayJoinTypes(OdbcSession& session, std::u16string_view view);

}  // namespace engine
