// The engine's questions about tables and columns.
#pragma once

#include "providers/datafiles/folder.h"
#include "providers/datafiles/support.h"

namespace datafiles {

struct SchemaRequest {
  XM_TREE tree;
  int kind;
  DAM_OBJ_LIST list;
  DAM_OBJ search;            // null for all
  std::int32_t preparation;  // that it is for, or 0
};

// Whoever asks for the columns of one table by its name is told why it cannot be read. A listing
// of several passes over the columns of such a table.
void answer(const SchemaRequest& request, Folder& folder);

}  // namespace datafiles
