// Each request is also run on a copy of what was read. So every step sees what the manager will
// have by then, and the last one, which compares, mends whatever the history left undone.
#include "admin/snapin/shell/changes.h"

#include <algorithm>
#include <set>

#include "admin/snapin/shell/environment.h"
#include "platform/text.h"

namespace snapin {

using namespace admin;

namespace {

bool isSameValue(const BREM_Attr* first, const BREM_Attr* second) {
  return BREM_Attr_Compare(first, second) == 0;
}

std::set<uint32_t> idsOf(const AttributeList& first, const AttributeList& second) {
  std::set<uint32_t> ids;
  for (const AttributeList* list : {&first, &second})
    for (const BREM_Attr* value : *list) ids.insert(value->id);
  return ids;
}

// Keys are texts and integers.
std::string textOfKey(const AttributeList& key) {
  std::string text;
  for (const BREM_Attr* value : key)
    text += BREM_Attr_GetString(value) + ('\n' + std::to_string(BREM_Attr_GetInteger(value)));
  return text;
}

using Index = std::map<std::string, const AttributeList*>;

Index indexOf(const EntityStore& store, int32_t type, const AttributeList& filter = {}) {
  const std::vector<uint32_t> ids = keyAttributesOf(store, type);
  Index index;
  if (!store.contains(type)) return index;
  for (const BRADM_Entity& entity : store.at(type))
    if (filter.empty() || BRADM_Entity_Matches(&entity, filter.get()))
      index[textOfKey(keyOf(ids, entity.attributes))] = &entity.attributes;
  return index;
}

class Planner {
 public:
  Planner(const EntityStore& read, const EntityStore& now, BRADMCLT_AdminList& list)
      : now_(now), list_(list) {
    BRADMCLT_Admin_CreateInternal(plan_);
    plan_.store = read;
  }

  BRADMCLT_Result run(const EditHistory& history) {
    // The manager finds a service's registration through the service, so these come first and last.
    for (const auto& [name, isWanted] : history.registrations)
      if (const AttributeList key = ServiceNames{name}.keys(); !isWanted && hasService(key))
        send("ServiceUnRegister", BRADMCLT_Admin_OSService_Delete, key);
    for (const EditHistory::Rename& each : history.renames) rename(each);
    for (const auto& [name, templateKey] : history.newServices) clearTheWayFor(name);
    for (const int32_t type : editableTypes()) deleteMissing(type);
    for (const auto& [name, templateKey] : history.newServices) createService(name, templateKey);
    for (const int32_t type : editableTypes()) {
      deleteMissing(type);  // a new service may have lost its "Default"
      addAndChange(type);
    }
    for (const auto& [name, isWanted] : history.registrations)
      if (const AttributeList key = ServiceNames{name}.keys(); isWanted && hasService(key))
        send("ServiceRegister", BRADMCLT_Admin_OSService_Create, key);
    return result_;
  }

 private:
  template <typename Builder, typename... Arguments>
  void send(const char* operation, Builder builder, const Arguments&... arguments) {
    TraceStream trace(TraceStream::kInformation);
    const char* separator = "(";
    trace << operation;
    ((trace << std::exchange(separator, ", ") << arguments), ...);
    trace << ')';
    if (result_ == BRADMCLT_Result::Success) result_ = builder(plan_, &list_, arguments...);
    if (result_ == BRADMCLT_Result::Success) result_ = builder(plan_, nullptr, arguments...);
  }

  std::vector<int32_t> editableTypes() const {
    std::vector<int32_t> types;
    for (const auto& [type, entities] : now_)
      if (type > kBREM_ENTITY_TYPEDEFINITION) types.push_back(type);
    return types;
  }

  bool hasService(const AttributeList& key) {
    return findEntity(plan_.store[kBREM_ENTITY_SERVICE], key);
  }

  void rename(const EditHistory::Rename& rename) {
    const auto& [type, from, to] = rename;
    const BRADM_Entity* entity = findEntity(plan_.store[type], from);
    const BRADM_Entity* other = findLikeKey(plan_.store[type], to);
    if (!entity || (other && other != entity) || !findEntity(now_.at(type), to)) return;
    AttributeList pairs;
    for (const BREM_Attr* value : to) pairs.add(value->id, 0).add(value);
    const auto replaceAll = [](BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, int32_t type,
                               const AttributeList& key, const AttributeList& pairs) {
      return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::ReplaceValues, type, key, pairs);
    };
    send("InstanceReplaceKeyValue", replaceAll, type, from, pairs);
  }

  // An older service of the same name goes, with its data sources.
  void clearTheWayFor(const std::string& name) {
    const AttributeList key = ServiceNames{name}.keys();
    if (hasService(key))
      send("InstanceDelete", BRADMCLT_Admin_Entity_Delete, kBREM_ENTITY_SERVICE, key);
    if (findEntity(plan_.store[kBREM_ENTITY_DATASOURCE], key))
      send("InstanceDelete", BRADMCLT_Admin_Entity_DeleteAll, kBREM_ENTITY_DATASOURCE, key);
  }

  void createService(const std::string& name, const AttributeList& templateKey) {
    const BRADM_Entity* service =
        findEntity(now_.at(kBREM_ENTITY_SERVICE), ServiceNames{name}.keys());
    if (!service) return;
    // The template may be as new as the service. It may also have been renamed or deleted since,
    // but only through one does the service get its port.
    constexpr int32_t kType = kBREM_ENTITY_SERVICETEMPLATE;
    addAndChange(kType);
    const BRADM_Entity* found = findLikeKey(plan_.store[kType], templateKey);
    const AttributeList key =
        found ? keyOf(keyAttributesOf(now_, kType), found->attributes) : templateKey;
    if (!found) send("InstanceAdd", BRADMCLT_Admin_Entity_Add, kType, key);
    send("ServiceCreateFromTemplate", BRADMCLT_Admin_SrvcTemplate_CreateService, key,
         service->attributes);
  }

  void deleteMissing(int32_t type) {
    const Index wanted = indexOf(now_, type);
    const std::vector<uint32_t> ids = keyAttributesOf(now_, type);
    std::vector<AttributeList> keys;
    for (const auto& [text, entity] : indexOf(plan_.store, type))
      if (!wanted.contains(text)) keys.push_back(keyOf(ids, *entity));
    for (const AttributeList& key : keys)
      send("InstanceDelete", BRADMCLT_Admin_Entity_Delete, type, key);
  }

  void addAndChange(int32_t type) {
    const Index present = indexOf(plan_.store, type);
    const std::vector<uint32_t> ids = keyAttributesOf(now_, type);
    std::vector<const AttributeList*> added;
    for (const auto& [unused, entity] : now_.at(type)) {
      const AttributeList key = keyOf(ids, entity);
      const auto found = present.find(textOfKey(key));
      if (found == present.end())
        added.push_back(&entity);
      else if (!haveSameValues(*found->second, entity))
        changeValues(type, key, *found->second, entity);
    }
    // Last, since adding moves what the index points to.
    for (const AttributeList* entity : added)
      send("InstanceAdd", BRADMCLT_Admin_Entity_Add, type, *entity);
  }

  void changeValues(int32_t type, const AttributeList& key, const AttributeList before,
                    const AttributeList& after) {
    for (const uint32_t id : idsOf(before, after)) {
      const auto had = valuesOf(before, id), has = valuesOf(after, id);
      for (size_t place = had.size(); place-- > has.size();)
        send("InstanceDeleteKeyValue", BRADMCLT_Admin_Entity_DeleteKeyValues, type, key, id, place);
      for (size_t place = 0; place < has.size(); ++place) {
        if (place >= had.size())
          send("InstanceAddKeyValue", BRADMCLT_Admin_Entity_AddKeyValues, type, key, has[place]);
        else if (!isSameValue(had[place], has[place]))
          send("InstanceReplaceKeyValue", BRADMCLT_Admin_Entity_ReplaceKeyValues, type, key,
               has[place], place);
      }
    }
  }

  const EntityStore& now_;
  BRADMCLT_AdminList& list_;
  BRADMCLT_Admin plan_;
  BRADMCLT_Result result_ = BRADMCLT_Result::Success;
};

}  // namespace

std::vector<uint32_t> keyAttributesOf(const EntityStore& store, int32_t type) {
  std::vector<uint32_t> ids;
  const auto definitions = store.find(kBREM_ENTITY_TYPEDEFINITION);
  if (definitions == store.end()) return ids;
  if (const BRADM_Entity* definition =
          findEntity(definitions->second, AttributeList().add(kBREM_ATTRIB_ENTITYTYPE, type)))
    for (const BREM_Attr* id : valuesOf(definition->attributes, kBREM_ATTRIB_ENTITYPKATTRIBUTES))
      ids.push_back(BREM_Attr_GetInteger(id));
  return ids;
}

AttributeList keyOf(const std::vector<uint32_t>& ids, const AttributeList& entity) {
  AttributeList key;
  for (const uint32_t id : ids)
    if (const BREM_Attr* value = entity.find(id)) key.add(value);
  return key;
}

const BRADM_Entity* findLikeKey(const Entities& entities, const AttributeList& key) {
  std::vector<uint32_t> ids;
  for (const BREM_Attr* value : key) ids.push_back(value->id);
  const std::string wanted = platform::toLower(textOfKey(key));
  for (const BRADM_Entity& entity : entities)
    if (platform::toLower(textOfKey(keyOf(ids, entity.attributes))) == wanted) return &entity;
  return nullptr;
}

bool haveSameValues(const AttributeList& first, const AttributeList& second) {
  return std::ranges::all_of(idsOf(first, second), [&](uint32_t id) {
    return std::ranges::equal(valuesOf(first, id), valuesOf(second, id), isSameValue);
  });
}

bool haveSameEntities(const EntityStore& first, const EntityStore& second, int32_t type,
                      const AttributeList& filter) {
  // The window asks after every click, and mostly nothing has been touched.
  const auto isCopy = [](const BRADM_Entity& one, const BRADM_Entity& other) {
    auto next = other.attributes.begin();
    for (const BREM_Attr* value : one.attributes) {
      if (!*next || !isSameValue(value, *next)) return false;
      ++next;
    }
    return !*next;
  };
  if (filter.empty() && first.contains(type) && second.contains(type) &&
      std::ranges::equal(first.at(type), second.at(type), isCopy))
    return true;
  return std::ranges::equal(indexOf(first, type, filter), indexOf(second, type, filter),
                            [](const auto& one, const auto& other) {
                              return haveSameValues(*one.second, *other.second);
                            });
}

BRADMCLT_Result queueChanges(const EntityStore& read, const EntityStore& now,
                             const EditHistory& history, BRADMCLT_AdminList& list) {
  return Planner(read, now, list).run(history);
}

}  // namespace snapin
