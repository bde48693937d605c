// Every edit makes a new section and passes it through `store`, which has the checks that look at
// more than one value.
#include "svclayer/config/editing.h"

#include <algorithm>
#include <set>

#include "svclayer/config/section.h"
#include "svclayer/config/service_names.h"
#include "svclayer/config/service_places.h"

namespace svclayer {
namespace {

// Changes a model by building a new section and putting it in the list. The edits of values go
// through `edit`, which changes a copy, so one that throws leaves the old section in place; new
// entities are built in `addEntity`, and both end in `store`. Deletions go through `erase` and
// skip its checks. A pointer to an entity may end with the section that holds it, so lookups come
// before the swap and aren't kept beyond it.
constexpr char kDefaultDataSource[] = "Default";
constexpr uint16_t kFirstPort = 7430;

const EntityDefinition& editable(int32_t type) {
  const EntityDefinition* definition = findEntityDefinition(type);
  if (!definition)
    throw AdminError(kBREMDM_ERR_ENTITY_NOT_FOUND,
                     "entities of type " + std::to_string(type) + " cannot be changed");
  return *definition;
}

// Tools send the type along as attribute 0.
AttributeList withoutType(const AttributeList& values) {
  AttributeList rest;
  for (const BREM_Attr* value : values)
    if (value->id != kBREM_ATTRIB_ENTITYID) rest.add(value);
  return rest;
}

// Compares addresses, not contents: `entity` must be the one inside a section of this model. For a
// copy the result would be the size of the list, which `store` takes as a wish to append.
size_t placeOf(const BREMDM_Handle& model, const BRADM_Entity& entity) {
  return std::ranges::find(model.sections, &entity,
                           [](const auto& section) { return &section->entity(); }) -
         model.sections.begin();
}

bool isAgent(const BRADM_Entity& service) {
  const BREM_Attr* type = service.attributes.find(kBREM_ATTRIB_BREMSERVICE_TYPE);
  return type && BREM_Attr_GetInteger(type) == kBREM_SERVICETYPE_AGENT;
}

// The name is checked when it is new or changes, so a service with a name that is refused today
// can still be edited as long as it keeps that name.
void checkService(const BREMDM_Handle& model, const Section& service, const Section* old) {
  const std::string name = service.key();
  const bool isNew = !old || old->key() != name;
  if (isNew && hasForbiddenCharacter(name))
    throw AdminError(kBREMDM_ERR_SYNTAX,
                     "ServiceName must not hold / . , \" or a control character: " + name);
  if (isNew && isWordOfCommands(name))
    throw AdminError(kBREMDM_ERR_SYNTAX,
                     "ServiceName must not be what commands take for something else: " + name);
  // Looks for another agent just when this service becomes one. An agent that is merely edited
  // would find itself, as its old section is still in the model.
  if (isAgent(service.entity()) && !(old && isAgent(old->entity())) && findAgent(model))
    throw AdminError(kBREMDM_ERR_DUPLICATE_ENTITY, name + " would be a second agent");
}

void checkKeys(const BREMDM_Handle& model, const Section& section, const Section* old) {
  const EntityDefinition& definition = *section.definition();
  std::string key;
  try {
    key = section.key();
  } catch (const AdminError& error) {
    throw AdminError(kBREMDM_ERR_MISSING_KEY,
                     std::string("a ") + definition.name + ' ' + error.what());
  }
  // An unchanged key must stop here: the old section is still in the model, and the search below
  // would report it as a duplicate.
  if (old && old->key() == key) return;
  AttributeList keys;
  for (uint32_t id : definition.keys) keys.add(section.entity().attributes.find(id));
  std::ranges::replace(key, '\n', ' ');
  if (!findEntities(model, definition.type, keys.get()).empty())
    throw AdminError(kBREMDM_ERR_DUPLICATE_ENTITY, definition.name + (' ' + key));
}

// The definitions are renewed for a deleted mechanism too, since `erase` also ends here.
void noteChange(BREMDM_Handle& model, int32_t type) {
  model.hasUnsavedChanges = true;
  if (type == kBREM_ENTITY_MECHANISM) renewDefinitions(model);
}

// A place past the last section appends.
void store(BREMDM_Handle& model, size_t place, Section section) {
  const Section* old = place < model.sections.size() ? model.sections[place].get() : nullptr;
  // Read now, because the section is moved away before `noteChange` needs its type.
  const int32_t type = section.entity().type;
  checkKeys(model, section, old);
  if (type == kBREM_ENTITY_SERVICE) checkService(model, section, old);
  (old ? model.sections[place] : model.sections.emplace_back()) =
      std::make_shared<const Section>(std::move(section));
  noteChange(model, type);
}

// The keys are looked up before the change, so `change` may give the entity another name; `store`
// then checks that one against the rest of the model.
template <typename Change>
void edit(BREMDM_Handle& model, int32_t type, const AttributeList& keys, Change change) {
  editable(type);
  const size_t place = placeOf(model, entityWithKeys(model, type, keys));
  Section section = *model.sections[place];
  change(section);
  store(model, place, std::move(section));
}

void erase(BREMDM_Handle& model, const BRADM_Entity& entity) {
  // Copied first, because replacing the section may free `entity`.
  const int32_t type = entity.type;
  auto& section = model.sections[placeOf(model, entity)];
  section = std::make_shared<const Section>(section->remains());
  noteChange(model, type);
}

// One more than the highest number of this kind: after 0 and 7 comes 8, and gaps aren't filled.
// INT32_MAX is passed over, as adding 1 to it would overflow.
int32_t nextSectionNumber(const BREMDM_Handle& model, const EntityDefinition& definition) {
  int32_t next = 0;
  for (const auto& section : model.sections)
    if (section->definition() == &definition && section->number() < INT32_MAX)
      next = std::max(next, section->number() + 1);
  return next;
}

// Behind the highest, and if there is none, the lowest that is free.
uint16_t nextPort(const BREMDM_Handle& model) {
  // With 7430 and 7500 taken the result is 7501. If kHighestPort is taken, the search goes up from
  // 7430 instead: with 7430 and 7431 taken as well, it gives 7432.
  std::set<uint16_t> taken;
  for (const BRADM_Entity* service : findEntities(model, kBREM_ENTITY_SERVICE))
    if (const auto port =
            parseConnectInfo(service->attributes.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO)).port)
      taken.insert(*port);
  uint16_t next = kFirstPort;
  if (!taken.empty() && *taken.rbegin() < kHighestPort) next = *taken.rbegin() + 1;
  while (taken.contains(next)) ++next;
  return next;
}

}  // namespace

const BRADM_Entity& entityWithKeys(const BREMDM_Handle& model, int32_t type,
                                   const AttributeList& keys) {
  const AttributeList wanted = withoutType(keys);
  if (wanted.empty())
    throw AdminError(kBREMDM_ERR_MISSING_KEY, "entity type " + std::to_string(type));
  return findUniqueEntity(model, type, wanted.get());
}

void addEntity(BREMDM_Handle& model, int32_t type, const AttributeList& values) {
  const EntityDefinition& definition = editable(type);
  const std::string lineEnd(lineEndOf(model));
  Section section(definition, nextSectionNumber(model, definition));
  section.addOtherLine(lineEnd);
  section.addOtherLine('[' + (definition.name + ('_' + std::to_string(section.number()))) + ']' +
                       lineEnd);
  // The keys come first, where a reader of the file looks for the name.
  for (bool wantsKeys : {true, false})
    for (const BREM_Attr* value : withoutType(values))
      if ((std::ranges::count(definition.keys, value->id) > 0) == wantsKeys)
        section.add(value, lineEnd);
  store(model, model.sections.size(), std::move(section));
}

void deleteEntity(BREMDM_Handle& model, int32_t type, const AttributeList& keys) {
  editable(type);
  erase(model, entityWithKeys(model, type, keys));
}

void deleteEntities(BREMDM_Handle& model, int32_t type, const AttributeList& filter) {
  editable(type);
  const AttributeList wanted = withoutType(filter);
  // `findEntities` takes an empty filter to mean every entity of the type, so going on would
  // delete them all.
  if (wanted.empty()) return;
  // The matches are collected before the first is erased, and each erasure replaces just its own
  // section, so the pointers still to come stay valid.
  for (const BRADM_Entity* entity : findEntities(model, type, wanted.get())) erase(model, *entity);
}

void addValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
               const AttributeList& values) {
  edit(model, type, keys, [&](Section& section) {
    for (const BREM_Attr* value : values) section.add(value, lineEndOf(model));
  });
}

void deleteValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
                  const AttributeList& places) {
  edit(model, type, keys, [&](Section& section) {
    for (const BREM_Attr* place : places) {
      requireArguments(place->type == kBREM_TYPE_INTEGER);
      section.remove(place->id, BREM_Attr_GetInteger(place));
    }
  });
}

// Each pair is two attributes of one identifier: an integer that says which of its values is meant,
// from 0, and then the new value.
void replaceValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
                   const AttributeList& pairs) {
  edit(model, type, keys, [&](Section& section) {
    for (auto next = pairs.begin(); next != pairs.end(); ++next) {
      const BREM_Attr* place = *next;
      ++next;
      requireArguments(*next && (*next)->id == place->id && place->type == kBREM_TYPE_INTEGER);
      section.replace(*next, BREM_Attr_GetInteger(place));
    }
  });
}

void setValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
               const AttributeList& values) {
  edit(model, type, keys, [&](Section& section) {
    // Each value is looked up in the copy as changed so far: of two values for an attribute that
    // had none, the first is added and the second replaces it.
    for (const BREM_Attr* value : values) {
      if (section.entity().attributes.find(value->id))
        section.replace(value, 0);
      else
        section.add(value, lineEndOf(model));
    }
  });
}

// A template holds attributes of a service and of a data source in one section. They are dealt out
// to the new service and its data source "Default"; the caller's values go before the template's.
void createServiceFromTemplate(BREMDM_Handle& model, const AttributeList& keys,
                               const AttributeList& values) {
  AttributeList merged = withoutType(values);
  // Looks in `values` and not in `merged`, so an attribute with several values in the template
  // keeps them all, unless the caller gave it one.
  for (const BREM_Attr* value :
       entityWithKeys(model, kBREM_ENTITY_SERVICETEMPLATE, keys).attributes)
    if (!values.find(value->id)) merged.add(value);

  // The host comes from the connect info, else from the host attribute, else it is localhost. With
  // host db1, no connect info and 7430 as the highest port in use, the address gets db1 and 7431.
  ConnectInfo address = parseConnectInfo(merged.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  if (address.host.empty()) address.host = merged.text(kBREM_ATTRIB_BREMSERVICE_HOST);
  if (address.host.empty()) address.host = "localhost";
  if (!address.port) address.port = nextPort(model);

  AttributeList service, dataSource;
  service.add(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO, address.text());
  dataSource.add(kBREM_ATTRIB_BREMSERVICE_NAME, merged.text(kBREM_ATTRIB_BREMSERVICE_NAME))
      .add(kBREM_ATTRIB_BREMDATASOURCE_NAME, kDefaultDataSource);
  for (const BREM_Attr* value : merged) {
    // Both are set above: the address is complete by now, and the data source is called Default
    // whatever the template says.
    if (value->id == kBREM_ATTRIB_BREMSERVICE_CONNECTINFO ||
        value->id == kBREM_ATTRIB_BREMDATASOURCE_NAME)
      continue;
    // What neither holds goes to the service, which refuses it.
    const AttributeDefinition* attribute = findAttributeDefinition(value->id);
    // The name is kept from the data source, which got it above, because the service needs it as
    // its key.
    const bool isOfDataSource = attribute && value->id != kBREM_ATTRIB_BREMSERVICE_NAME &&
                                editable(kBREM_ENTITY_DATASOURCE).holds(*attribute);
    (isOfDataSource ? dataSource : service).add(value);
  }
  // The service goes first: it is then the last section, where the next line sees whether it is an
  // agent. For an agent, what was dealt to the data source isn't used.
  addEntity(model, kBREM_ENTITY_SERVICE, service);
  if (!isAgent(model.sections.back()->entity()))
    addEntity(model, kBREM_ENTITY_DATASOURCE, dataSource);
}

}  // namespace svclayer
