// One rule serves profiles, entities and settings alike: what only one side has changed is that
// side's.
#include "admin/snapin/shell/merge.h"

#include <algorithm>
#include <array>
#include <iterator>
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

// Attributes that say something only together. Otherwise a service could get one administrator's
// certificate with the other's key, or admit everybody because each has emptied one of its lists.
constexpr std::array<uint32_t, 4> kSettings[] = {
    {kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS, kBREM_ATTRIB_BREMSERVICE_USERACL,
     kBREM_ATTRIB_BREMSERVICE_USERGROUPACL, kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL},
    {kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS, kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORACL,
     kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORGROUPACL,
     kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL},
    {kBREM_ATTRIB_BREMSERVICE_SSLENABLED, kBREM_ATTRIB_BREMSERVICE_SSLCERTIFICATE,
     kBREM_ATTRIB_BREMSERVICE_SSLPRIVATEKEY},
    // Three files, and the folder from which they count.
    {kBREM_ATTRIB_BREMLF_IPPATH, kBREM_ATTRIB_BREMLF_IPSQLENGINE, kBREM_ATTRIB_BREMLF_IPMODULE,
     kBREM_ATTRIB_BREMLF_IPCONFIGFILE},
    {kBREM_ATTRIB_BREMSERVICE_JVMLOCATION, kBREM_ATTRIB_BREMSERVICE_JVMCLASSPATH,
     kBREM_ATTRIB_BREMSERVICE_JVMOPTIONS},
    {kBREM_ATTRIB_BREMLF_IPTYPE, kBREM_ATTRIB_BREMLF_IPSCHEMAPATH, kBREM_ATTRIB_BREMLF_IPPROPERTIES,
     kBREM_ATTRIB_BREMDATASOURCE_IPCLASS},
    {kBREM_ATTRIB_BREMSOC_KEYSETNAME, kBREM_ATTRIB_BREMSOC_KEYSETSIZE,
     kBREM_ATTRIB_BREMSOC_KEYSETOPTIONS, kBREM_ATTRIB_BREMSOC_KEYSETDATATYPE},
    {kBREM_ATTRIB_BREMVGSSMECH_LOCATOR, kBREM_ATTRIB_BREMVGSSMECH_INITROUTINE},
};

std::vector<uint32_t> settingWith(uint32_t id) {
  for (const auto& ids : kSettings)
    if (std::ranges::count(ids, id) > 0) return {ids.begin(), ids.end()};
  return {id};
}

AttributeList valuesIn(const AttributeList* entity, const std::vector<uint32_t>& ids) {
  AttributeList values;
  if (entity)
    for (const uint32_t id : ids)
      for (const BREM_Attr* value : valuesOf(*entity, id)) values.add(value);
  return values;
}

// Of an entity that both sides have.
AttributeList mergeAttributes(const Versions& entity, bool& isContested) {
  AttributeList merged;
  std::set<uint32_t> done;
  for (const AttributeList* side : {entity.ours, entity.theirs})
    for (const BREM_Attr* first : *side) {
      if (done.contains(first->id)) continue;
      const std::vector<uint32_t> ids = settingWith(first->id);
      done.insert(ids.begin(), ids.end());
      const AttributeList read = valuesIn(entity.read, ids), ours = valuesIn(entity.ours, ids),
                          theirs = valuesIn(entity.theirs, ids);
      const Versions values{&read, &ours, &theirs};
      isContested |= values.isContested();
      for (const BREM_Attr* value : *values.chosen()) merged.add(value);
    }
  return merged;
}

// ---- Profiles that only share their number ----

std::set<std::string> servicesOf(const AttributeList& profile) {
  std::set<std::string> names;
  for (const BREM_Attr* name : valuesOf(profile, kBREM_ATTRIB_PROFILEENABLELIST))
    names.insert(BREM_Attr_GetString(name));
  return names;
}

bool areForDifferentServices(const AttributeList& first, const AttributeList& second) {
  const std::set<std::string> some = servicesOf(first), others = servicesOf(second);
  return !some.empty() && !others.empty() &&
         std::ranges::none_of(some, [&](const std::string& name) { return others.contains(name); });
}

AttributeList keyOfProfile(const AttributeList& profile) {
  return AttributeList().add(kBREM_ATTRIB_PROFILEID, profile.integer(kBREM_ATTRIB_PROFILEID));
}

void renumberProfile(EntityStore& store, const AttributeList& key, int32_t number) {
  const AttributeList renumbered = AttributeList().add(kBREM_ATTRIB_PROFILEID, number);
  for (const int32_t type : {kBREM_ENTITY_PROFILE, kBREM_ENTITY_PROFILEENTRY})
    for (BRADM_Entity& entity : store.at(type))
      if (BRADM_Entity_Matches(&entity, key.get()))
        BREM_AttrList_Replace(entity.attributes.address(),
                              entity.attributes.find(kBREM_ATTRIB_PROFILEID), *renumbered.begin());
}

// A new profile gets the number after the highest. So two of them may have the same, or one of
// theirs that of a profile that they have deleted. Ours then moves out of the way.
void partProfiles(EntityStore& read, EntityStore& ours, const EntityStore& theirs) {
  for (const BRADM_Entity& profile : theirs.at(kBREM_ENTITY_PROFILE)) {
    const AttributeList key = keyOfProfile(profile.attributes);
    const BRADM_Entity* known = findEntity(read.at(kBREM_ENTITY_PROFILE), key);
    if (!known) known = findEntity(ours.at(kBREM_ENTITY_PROFILE), key);
    if (!known || !areForDifferentServices(known->attributes, profile.attributes)) continue;
    int32_t next = 0;
    for (const EntityStore* store : {&std::as_const(read), &std::as_const(ours), &theirs})
      next = std::max(next, BRADMCLT_Entity_NextNumber(store->at(kBREM_ENTITY_PROFILE)));
    renumberProfile(read, key, next);
    renumberProfile(ours, key, next);
  }
}

// ---- Services that one side has deleted ----

// A service with what is of no use without it.
class WholeService {
 public:
  WholeService(const EntityStore& store, const std::string& name) : store_(store), name_(name) {
    for (const BRADM_Entity& profile : store.at(kBREM_ENTITY_PROFILE))
      if (servicesOf(profile.attributes) == std::set{name})
        profiles_.insert(profile.attributes.integer(kBREM_ATTRIB_PROFILEID));
  }

  bool contains(int32_t type, const BRADM_Entity& entity) const {
    switch (type) {
      case kBREM_ENTITY_SERVICE:
      case kBREM_ENTITY_DATASOURCE:
        return entity.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME) == name_;
      case kBREM_ENTITY_PROFILE:
      case kBREM_ENTITY_PROFILEENTRY:
        return profiles_.contains(entity.attributes.integer(kBREM_ATTRIB_PROFILEID));
    }
    return false;
  }

  bool isEmpty() const {
    for (const auto& [type, entities] : store_)
      for (const BRADM_Entity& entity : entities)
        if (contains(type, entity)) return false;
    return true;
  }

  // Whether anything has been added or changed since `read`.
  bool hasEdits(const EntityStore& read) const {
    for (const auto& [type, entities] : store_) {
      const std::vector<uint32_t> ids = keyAttributesOf(read, type);
      for (const BRADM_Entity& entity : entities) {
        if (!contains(type, entity)) continue;
        const BRADM_Entity* before = findEntity(read.at(type), keyOf(ids, entity.attributes));
        if (!before || !haveSameValues(before->attributes, entity.attributes)) return true;
      }
    }
    return false;
  }

 private:
  const EntityStore& store_;
  const std::string name_;
  std::set<int32_t> profiles_;
};

// Of what is new since `read`; the rest is merged like anything else.
void removeService(EntityStore& store, const EntityStore& read, const std::string& name) {
  const WholeService service(store, name);
  for (auto& [type, entities] : store) {
    const std::vector<uint32_t> ids = keyAttributesOf(read, type);
    std::erase_if(entities, [&, type = type](const BRADM_Entity& entity) {
      return service.contains(type, entity) &&
             !findEntity(read.at(type), keyOf(ids, entity.attributes));
    });
  }
}

// Puts back what has gone with the service since `read`.
void restoreService(EntityStore& store, const EntityStore& read, const std::string& name) {
  const WholeService service(read, name);
  for (auto& [type, entities] : store) {
    const std::vector<uint32_t> ids = keyAttributesOf(read, type);
    for (const BRADM_Entity& entity : read.at(type))
      if (service.contains(type, entity) && !findEntity(entities, keyOf(ids, entity.attributes)))
        entities.push_back(entity);
  }
  for (BRADM_Entity& profile : store.at(kBREM_ENTITY_PROFILE)) {
    const BRADM_Entity* before =
        findEntity(read.at(kBREM_ENTITY_PROFILE), keyOfProfile(profile.attributes));
    if (before && servicesOf(before->attributes).contains(name) &&
        !servicesOf(profile.attributes).contains(name))
      profile.attributes.add(kBREM_ATTRIB_PROFILEENABLELIST, name);
  }
}

void takeOffProfiles(EntityStore& store, const std::string& name) {
  for (BRADM_Entity& profile : store.at(kBREM_ENTITY_PROFILE)) {
    AttributeList kept;
    for (const BREM_Attr* value : profile.attributes)
      if (value->id != kBREM_ATTRIB_PROFILEENABLELIST || BREM_Attr_GetString(value) != name)
        kept.add(value);
    profile.attributes = std::move(kept);
  }
}

// Decides on the services that only one side still has, and brings the others into line: `theirs`
// loses what is new with one that we have deleted, and gets back a contested one that they have
// deleted. One that goes is on nobody's profiles, so those that others share aren't contested.
void settleDeletedServices(EntityStore& read, EntityStore& ours, EntityStore& theirs,
                           Merged& merged) {
  std::vector<std::pair<std::string, EntityStore*>> deleted;  // and by whom not
  for (const BRADM_Entity& each : read.at(kBREM_ENTITY_SERVICE)) {
    const std::string name = each.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME);
    const AttributeList key = ServiceNames{name}.keys();
    const bool isOurs = findEntity(ours.at(kBREM_ENTITY_SERVICE), key),
               isTheirs = findEntity(theirs.at(kBREM_ENTITY_SERVICE), key);
    // One that was only renamed has left the rest under its old name.
    if (isOurs == isTheirs || (isTheirs && !WholeService(ours, name).isEmpty())) continue;
    const bool isContested = WholeService(isOurs ? ours : theirs, name).hasEdits(read);
    if (isContested) merged.contested.push_back(key);
    if (isTheirs) removeService(theirs, read, name);
    if (isTheirs || !isContested) {
      deleted.emplace_back(name, isTheirs ? &theirs : &ours);
    } else {
      restoreService(theirs, read, name);
      merged.restoredServices.push_back(name);
    }
  }
  for (const auto& [name, store] : deleted) {
    takeOffProfiles(read, name);
    takeOffProfiles(*store, name);
  }
}

// Filters, actions and services of a profile mean something only with each other, so one side's
// are taken as a whole. `merged` has ours.
void mergeProfiles(const EntityStore& read, const EntityStore& ours, const EntityStore& theirs,
                   Merged& merged) {
  constexpr int32_t kTypes[] = {kBREM_ENTITY_PROFILE, kBREM_ENTITY_PROFILEENTRY};
  std::set<int32_t> numbers;
  for (const EntityStore* store : {&read, &theirs})
    for (const int32_t type : kTypes)
      for (const BRADM_Entity& each : store->at(type))
        numbers.insert(each.attributes.integer(kBREM_ATTRIB_PROFILEID));
  for (const int32_t number : numbers) {
    const AttributeList key = AttributeList().add(kBREM_ATTRIB_PROFILEID, number);
    const auto isSame = [&](const EntityStore& first, const EntityStore& second) {
      return std::ranges::all_of(
          kTypes, [&](int32_t type) { return haveSameEntities(first, second, type, key); });
    };
    if (isSame(read, theirs) || isSame(ours, theirs)) continue;
    if (!isSame(read, ours)) {
      merged.contested.push_back(key);
      continue;
    }
    const auto isOfProfile = [&](const BRADM_Entity& entity) {
      return BRADM_Entity_Matches(&entity, key.get());
    };
    for (const int32_t type : kTypes) {
      Entities& entities = merged.store[type];
      std::erase_if(entities, isOfProfile);
      std::ranges::copy_if(theirs.at(type), std::back_inserter(entities), isOfProfile);
    }
  }
}

// ---- The entities of one type ----

Entities mergeEntities(int32_t type, const EntityStore& read, const EntityStore& ours,
                       const EntityStore& theirs, std::vector<AttributeList>& contested) {
  const std::vector<uint32_t> ids = keyAttributesOf(read, type);
  Entities merged;
  for (const EntityStore* side : {&ours, &theirs})
    for (const BRADM_Entity& each : side->at(type)) {
      const AttributeList key = keyOf(ids, each.attributes);
      const auto findIn = [&](const EntityStore& store) {
        const BRADM_Entity* found = findEntity(store.at(type), key);
        return found ? &found->attributes : nullptr;
      };
      const Versions entity{findIn(read), findIn(ours), findIn(theirs)};
      if (side == &theirs && entity.ours) continue;
      bool isContested = false;
      if (entity.ours && entity.theirs) {
        merged.push_back({type, mergeAttributes(entity, isContested)});
      } else {
        isContested = entity.isContested();
        if (const AttributeList* chosen = entity.chosen()) merged.push_back({type, *chosen});
      }
      if (isContested) contested.push_back(key);
    }
  return merged;
}

}  // namespace

Merged merge(const EntityStore& asRead, const EntityStore& edited, const EntityStore& present) {
  EntityStore read = asRead, ours = edited, theirs = present;
  Merged merged;
  partProfiles(read, ours, theirs);
  settleDeletedServices(read, ours, theirs, merged);
  merged.store = ours;
  mergeProfiles(read, ours, theirs, merged);
  for (auto& [type, entities] : merged.store)
    if (type > kBREM_ENTITY_TYPEDEFINITION && type != kBREM_ENTITY_PROFILE &&
        type != kBREM_ENTITY_PROFILEENTRY && !haveSameEntities(read, theirs, type))
      entities = mergeEntities(type, read, ours, theirs, merged.contested);
  return merged;
}

}  // namespace snapin
