// The requests that turn the configuration as it was read into the working copy.
//
// Entities are paired by their keys, and values by their attribute and place. With
//   read:  A {x=1, y=1, y=2}   B {x=1}         now:  A {x=2, y=1}   C {x=3}
// the requests are: delete B; replace x of A; delete the second y of A; add C. A value that was
// typed and then mended never reaches the manager, which might refuse it.
#pragma once

#include <map>

#include "admin/client/administration.h"

namespace snapin {

// What the difference doesn't show.
struct EditHistory {
  struct Rename {
    int32_t type;
    svclayer::AttributeList from, to;
  };
  // So that the entity keeps its place and its comments in the file.
  std::vector<Rename> renames;
  // By a service's name: the key of its template, since only the manager can give it a port.
  std::map<std::string, svclayer::AttributeList> newServices;
  // By a service's name: whether it is to be registered.
  std::map<std::string, bool> registrations;
};

// The identifiers of a type's keys, by the definitions in `store`, and the key of an entity.
std::vector<uint32_t> keyAttributesOf(const admin::EntityStore& store, int32_t type);
svclayer::AttributeList keyOf(const std::vector<uint32_t>& ids,
                              const svclayer::AttributeList& entity);
// The entity that the manager would take for the one with this key: case doesn't count. Or null.
const BRADM_Entity* findLikeKey(const admin::Entities& entities,
                                const svclayer::AttributeList& key);

// Whether two entities have the same values; only the order within one attribute counts.
bool haveSameValues(const svclayer::AttributeList& first, const svclayer::AttributeList& second);
// The same for the entities of a type, in any order: all, or those that match `filter`.
bool haveSameEntities(const admin::EntityStore& first, const admin::EntityStore& second,
                      int32_t type, const svclayer::AttributeList& filter = {});

// Appends the requests to `list`. Both stores have the same types.
admin::BRADMCLT_Result queueChanges(const admin::EntityStore& read, const admin::EntityStore& now,
                                    const EditHistory& history, admin::BRADMCLT_AdminList& list);

}  // namespace snapin
