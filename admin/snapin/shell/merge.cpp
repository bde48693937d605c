// One rule serves entities and attributes alike: what only one side has changed is that side's.
#include "admin/snapin/shell/merge.h"

#include <set>

#include "admin/snapin/shell/changes.h"

namespace snapin {

using namespace admin;

namespace {

// Null stands for an entity that isn't there.
bool isSame(const AttributeList* first, const AttributeList* second) {
  return first && second ? haveSameValues(*first, *second) : first == second;
}

struct Versions {
  const AttributeList *read, *ours, *theirs;

  const AttributeList* chosen() const { return isSame(read, ours) ? theirs : ours; }
  bool isContested() const {
    return !isSame(read, ours) && !isSame(read, theirs) && !isSame(ours, theirs);
  }
};

AttributeList valuesIn(const AttributeList* entity, uint32_t id) {
  AttributeList values;
  if (entity)
    for (const BREM_Attr* value : valuesOf(*entity, id)) values.add(value);
  return values;
}

// Of an entity that both sides have.
AttributeList mergeAttributes(const Versions& entity, bool& isContested) {
  AttributeList merged;
  std::set<uint32_t> done;
  for (const AttributeList* side : {entity.ours, entity.theirs})
    for (const BREM_Attr* first : *side) {
      if (!done.insert(first->id).second) continue;
      const AttributeList read = valuesIn(entity.read, first->id),
                          ours = valuesIn(entity.ours, first->id),
                          theirs = valuesIn(entity.theirs, first->id);
      const Versions values{&read, &ours, &theirs};
      isContested |= values.isContested();
      for (const BREM_Attr* value : *values.chosen()) merged.add(value);
    }
  return merged;
}

// Whether the data source's service is ours alone, since we have changed what they have deleted. It
// would be of no use without its data sources, which went with it.
bool belongsToRestoredService(const AttributeList& dataSource, const EntityStore& read,
                              const EntityStore& ours, const EntityStore& theirs) {
  const AttributeList key = ServiceNames{dataSource.text(kBREM_ATTRIB_BREMSERVICE_NAME)}.keys();
  const auto findIn = [&key](const EntityStore& store) {
    const BRADM_Entity* found = findEntity(store.at(kBREM_ENTITY_SERVICE), key);
    return found ? &found->attributes : nullptr;
  };
  const Versions service{findIn(read), findIn(ours), findIn(theirs)};
  return !service.theirs && service.chosen();
}

}  // namespace

Merged merge(const EntityStore& read, const EntityStore& ours, const EntityStore& theirs) {
  Merged merged{ours, {}};
  for (auto& [type, entities] : merged.store) {
    if (type <= kBREM_ENTITY_TYPEDEFINITION || haveSameEntities(read, theirs, type)) continue;
    const std::vector<uint32_t> ids = keyAttributesOf(read, type);
    entities.clear();
    for (const EntityStore* side : {&ours, &theirs})
      for (const BRADM_Entity& each : side->at(type)) {
        const AttributeList key = keyOf(ids, each.attributes);
        const auto findIn = [&key, type = type](const EntityStore& store) {
          const BRADM_Entity* found = findEntity(store.at(type), key);
          return found ? &found->attributes : nullptr;
        };
        const Versions entity{findIn(read), findIn(ours), findIn(theirs)};
        if (side == &theirs && entity.ours) continue;
        bool isContested = false;
        if (entity.ours && entity.theirs) {
          entities.push_back({type, mergeAttributes(entity, isContested)});
        } else {
          isContested = entity.isContested();
          const bool isRestored = type == kBREM_ENTITY_DATASOURCE && entity.ours &&
                                  belongsToRestoredService(key, read, ours, theirs);
          if (const AttributeList* chosen = isRestored ? entity.ours : entity.chosen())
            entities.push_back({type, *chosen});
        }
        if (isContested) merged.contested.push_back(key);
      }
  }
  return merged;
}

}  // namespace snapin
