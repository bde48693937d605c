// The engine's questions about tables and columns.
#pragma once

#include "providers/datafiles/folder.h"
#include "providers/datafiles/support.h"

namespace datafiles {

struct SchemaRequest {
  XM_TREE tree;
  int kind;
  DAM_OBJ_LIST list;
  DAM_OBJ search;  // null for all
};

// A statement asks for its table by name, and fails if that cannot be read. A listing asks by
// pattern, and passes over the columns of such a table.
void answer(const SchemaRequest& request, Folder& folder);

}  // namespace datafiles
