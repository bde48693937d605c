// SQLite says of a view's column only the type that the first SELECT of a UNION gives it.
#pragma once

#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

// Whether the others may give other types, in the view that `text` creates.
bool joinsTypes(OdbcSession& session, std::u16string_view text);

// Of a name without quotes, or a keyword.
bool isOfWord(char16_t c);

}  // namespace engine
