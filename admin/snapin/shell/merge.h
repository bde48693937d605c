// Joins the window's edits with what others have changed at the manager since it was read.
//
// Entities are paired by their keys. Whoever changed an attribute decides on all its values. With
//   read:  A {x=1, y=1}  B       ours:  A {x=2, y=1}  B       theirs:  A {x=1, y=3}  C
// the result is A {x=2, y=3} and C. Had they set x=4, ours would hold, and A would be contested.
//
// What says something only together counts as one value: attributes such as a certificate and its
// key, and a profile with its entries.
//
// A service stands and falls with its data sources and its profiles. If one side has deleted it
// while the other changed any of them, it is contested, and as a whole it is as we have it.
#pragma once

#include "admin/client/administration.h"

namespace snapin {

struct Merged {
  admin::EntityStore store;
  // The keys of the entities in which our edits replace theirs.
  std::vector<svclayer::AttributeList> contested;
  // The names of the services that they have deleted, and that are there again.
  std::vector<std::string> restoredServices;
};

// All three have the same types.
Merged merge(const admin::EntityStore& read, const admin::EntityStore& ours,
             const admin::EntityStore& theirs);

}  // namespace snapin
