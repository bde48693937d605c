// Edits are the client's own requests, run on an internal handle.
#include "admin/snapin/shell/admin_engine.h"

#include <QStringList>
#include <algorithm>

#include "admin/client/profile_generator.h"
#include "admin/client/service_control.h"
#include "admin/management/attributes.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/merge.h"
#include "admin/snapin/shell/service_engines.h"
#include "admin/snapin/shell/texts.h"
#include "platform/text.h"
#include "svclayer/config/administration.h"
#include "widgets/waiting.h"

namespace snapin {

using namespace admin;

namespace {

constexpr uint32_t kServiceName = kBREM_ATTRIB_BREMSERVICE_NAME;

bool isDone(BRADMCLT_Result result) { return result == BRADMCLT_Result::Success; }

// The places of the engine's internal errors in the trace.
enum class Step {
  kAddInstance = 162,
  kDeleteInstance = 180,
  kAddValue = 209,
  kDeleteValue = 234,
  kReplaceValue = 265,
  kQueueChanges = 1079,
  kSaveProfile = 1186,
  kCreateService = 2220,
};

BRADMCLT_Result traced(Step step, BRADMCLT_Result result) {
  if (!isDone(result)) traceInternalError("AdminEngine", int(step));
  return result;
}

// The file cannot hold blanks around a text, so the working copy doesn't either.
AttributeList trimmed(const BREM_Attr* value) {
  if (value->type != kBREM_TYPE_STRING) return AttributeList().add(value);
  return AttributeList().add(value->id, std::string(platform::trim(BREM_Attr_GetString(value))));
}

AttributeList trimmed(const AttributeList& values) {
  AttributeList all;
  for (const BREM_Attr* value : values) all.add(*trimmed(value).begin());
  return all;
}

bool contains(const AttributeList& list, uint32_t id, int32_t value) {
  return std::ranges::count(valuesOf(list, id), value, BREM_Attr_GetInteger) > 0;
}

// The place of a service in a profile's list, or -1.
int32_t placeInProfile(const AttributeList* profile, const AttributeList& service) {
  if (!profile || !service.find(kServiceName)) return -1;
  const auto names = valuesOf(*profile, kBREM_ATTRIB_PROFILEENABLELIST);
  const auto found =
      std::ranges::find(names, std::string_view(service.text(kServiceName)), BREM_Attr_GetString);
  return found == names.end() ? -1 : found - names.begin();
}

// The manager would refuse the whole save.
bool hasEmptyText(const AttributeList& key) {
  for (const BREM_Attr* value : key)
    if (value->type == kBREM_TYPE_STRING && !*BREM_Attr_GetString(value)) return true;
  return false;
}

bool refuseKey() {
  showMessage(textOf(Text::kAddInstance), textOf(Text::kPrimaryKeyViolation), Sign::kStop);
  return false;
}

// The numbers of a profile and its entries say nothing to people, so that shows with its services.
// One that we have deleted is still among theirs.
QString nameForPeople(const AttributeList& key, const EntityStore& ours,
                      const EntityStore& theirs) {
  QStringList parts;
  if (key.find(kBREM_ATTRIB_PROFILEID)) {
    for (const EntityStore* store : {&ours, &theirs}) {
      const BRADM_Entity* profile = findEntity(store->at(kBREM_ENTITY_PROFILE), key);
      if (!profile) continue;
      for (const BREM_Attr* name : valuesOf(profile->attributes, kBREM_ATTRIB_PROFILEENABLELIST))
        parts << attrValueToString(name);
      return fromUtf8(profile->attributes.text(kBREM_ATTRIB_PROFILEDESCRIPTION)) + " profile of " +
             parts.join(", ");
    }
  }
  for (const BREM_Attr* value : key) parts << attrValueToString(value);
  return parts.join(", ");
}

bool areSameStores(const EntityStore& first, const EntityStore& second) {
  return std::ranges::all_of(
      first, [&](const auto& each) { return haveSameEntities(first, second, each.first); });
}

bool mayReplace(const std::vector<AttributeList>& contested, const EntityStore& ours,
                const EntityStore& theirs) {
  constexpr qsizetype kMostNamed = 10;
  QStringList lines;
  for (const AttributeList& key : contested) lines << "    " + nameForPeople(key, ours, theirs);
  lines.removeDuplicates();
  if (lines.size() > kMostNamed) lines = lines.first(kMostNamed) << "    and others";
  return confirm(textOf(Text::kSaveConfiguration),
                 "Somebody else has meanwhile changed what you have changed too:\n\n" +
                     lines.join('\n') + "\n\nDo you want your changes to replace theirs?",
                 Answer::kNo);
}

}  // namespace

// ---- Attributes ----

const BRADMCLT_AttrInfo* AttributeInformation::getAttributeDefinition(uint32_t id) const {
  return BRADMCLT_AttrInfo_Get(definitions_, id);
}

QString AttributeInformation::getAttributeDisplayName(uint32_t id) const {
  const BRADMCLT_AttrInfo* definition = getAttributeDefinition(id);
  if (definition && !definition->name.empty()) return fromUtf8(definition->name);
  constexpr uint32_t kFirstOfACounter = 2000;
  static constexpr const char* kOfACounter[] = {
      "Value", "Value", "Average", "Sum",    "Population",
      "Min",   "Max",   "Index",   "Offset", "Reference count"};
  if (id - kFirstOfACounter < std::size(kOfACounter)) return kOfACounter[id - kFirstOfACounter];
  const std::string name = displayNameOfAttribute(ModuleEnvironment::get().messages, id);
  if (name.empty()) writeDebugOutput("Unknown BREM_KEY");
  return fromUtf8(name);
}

QString AttributeInformation::getAttributeLabel(uint32_t id) const {
  const QString name = getAttributeDisplayName(id);
  return name.isEmpty() ? QString::number(id) : name;
}

bool AttributeInformation::attributeDescriptionEquals(const QString& category, uint32_t id) const {
  const BRADMCLT_AttrInfo* definition = getAttributeDefinition(id);
  return definition && fromUtf8(definition->displayGroup) == category;
}

// ---- Opening ----

bool AdminEngine::openFile(const std::string& path) {
  reset();
  Diagnostics diagnostics;
  report(Progress::kOpening);
  return finishOpening(manager_.openConfigFile(path, diagnostics), Progress::kOpening, diagnostics);
}

bool AdminEngine::openRemote(const AgentAddress& address, AttributeList& logon) {
  reset();
  Diagnostics diagnostics;
  report(Progress::kConnecting);
  return finishOpening(manager_.connectRemote(address, logon, diagnostics), Progress::kConnecting,
                       diagnostics);
}

bool AdminEngine::finishOpening(bool isOpen, Progress state, Diagnostics& diagnostics) {
  report(state, 100);
  if (!isOpen || !load(diagnostics)) reset();
  report(Progress::kDone);
  diagnostics.doModal();
  return isLoaded_;
}

bool AdminEngine::load(Diagnostics& diagnostics) {
  report(Progress::kLoading, 25);
  if (manager_.connection().isConnected()) {
    BRADMCLT_AdminList list;
    AttributeList answer;
    BRADMCLT_Admin_GetServicePort(manager_.getHandle(), &list, nullptr,
                                  AttributeList().add(kBREM_ATTRIB_ATTRIBUTEID, kServiceName),
                                  answer);
    BRADMCLT_Admin_GetOSInfo(manager_.getHandle(), &list, AdminVerb::GetOsType, {}, answer);
    if (!execute(list, diagnostics)) return false;
    agentName_ = answer.text(kServiceName);
    agentSystem_ = answer.integer(kBREM_OSATTRIB_TYPE);
  }
  std::optional<EntityStore> store =
      read({kBREM_ENTITY_ATTRIBUTEDEFINITION, kBREM_ENTITY_TYPEDEFINITION, kBREM_ENTITY_SERVICE,
            kBREM_ENTITY_SERVICETEMPLATE, kBREM_ENTITY_PROFILE, kBREM_ENTITY_PROFILEENTRY,
            kBREM_ENTITY_DATASOURCE, kBREM_ENTITY_KOSGLOBAL},
           diagnostics);
  if (!store) return false;
  if (!store->at(kBREM_ENTITY_KOSGLOBAL).empty()) {
    report(Progress::kLoading, 75);
    // Those of the mainframe. Not every manager defines them all.
    std::vector<int32_t> types;
    for (int32_t type = kBREM_ENTITY_RDXINTERFACE; type <= kBREM_ENTITY_UIDMAP; ++type)
      if (!keyAttributesOf(*store, type).empty()) types.push_back(type);
    std::optional<EntityStore> further = read(types, diagnostics);
    if (!further) return false;
    store->merge(*further);
  }
  if (!diagnostics.check(
          BRADMCLT_AttrInfoMap_Build(store->at(kBREM_ENTITY_ATTRIBUTEDEFINITION), definitions_),
          manager_.getHandle()))
    return false;
  for (const BRADM_Entity& definition : store->at(kBREM_ENTITY_TYPEDEFINITION))
    if (!definition.attributes.find(kBREM_ATTRIB_ENTITYTYPE))
      TraceStream(TraceStream::kError) << textOf(Text::kNoEntityType);
  BRADMCLT_Admin_CreateInternal(working_);
  working_.store = saved_ = std::move(*store);
  report(Progress::kLoading, 100);
  return isLoaded_ = true;
}

std::optional<EntityStore> AdminEngine::read(const std::vector<int32_t>& types,
                                             Diagnostics& diagnostics) {
  EntityStore store;
  BRADMCLT_AdminList list;
  for (const int32_t type : types)
    BRADMCLT_Admin_FindEntities(manager_.getHandle(), &list, type, store[type], true);
  if (!execute(list, diagnostics)) return std::nullopt;
  return store;
}

bool AdminEngine::execute(BRADMCLT_AdminList& list, Diagnostics& diagnostics) {
  const widgets::WaitCursor waiting;
  BRADMCLT_Admin& handle = manager_.getHandle();
  BRADMCLT_Result result;
  runInBackground([&] { result = BRADMCLT_Admin_Execute(handle, list); });
  return manager_.check(result, diagnostics);
}

bool AdminEngine::loadEntityType(int32_t type) {
  if (!isLoaded_ || saved_.contains(type)) return isLoaded_;
  Diagnostics diagnostics;
  const std::optional<EntityStore> store = read({type}, diagnostics);
  if (store) working_.store[type] = saved_[type] = store->at(type);
  diagnostics.doModal();
  return store.has_value();
}

void AdminEngine::reset() {
  manager_.close();
  isLoaded_ = false;
  agentName_.clear();
  agentSystem_.reset();
  definitions_.clear();
  saved_.clear();
  BRADMCLT_Admin_Destroy(working_);
  history_ = {};
}

bool AdminEngine::hasGlobalSettings() const {
  return isLoaded_ && !saved_.at(kBREM_ENTITY_KOSGLOBAL).empty();
}

BRADMCLT_Result AdminEngine::executeSubVerb(AdminVerb subVerb, const AttributeList& request,
                                            AttributeList& result) {
  return BRADMCLT_Admin_GetOSInfo(manager_.getHandle(), nullptr, subVerb, request, result);
}

// ---- Saving ----

std::vector<int32_t> AdminEngine::loadedTypes() const {
  std::vector<int32_t> types;
  for (const auto& [type, entities] : saved_) types.push_back(type);
  return types;
}

bool AdminEngine::isSessionLost() const {
  const AgentConnection& connection = manager_.connection();
  return isLoaded_ && agentSystem_ && (!connection.isConnected() || connection.isBroken());
}

// One may have been started since it was deleted here.
std::optional<std::string> AdminEngine::findRunningDeleted(const EntityStore& present,
                                                           const EntityStore& wanted,
                                                           const std::set<std::string>& mayRun) {
  for (const BRADM_Entity& service : present.at(kBREM_ENTITY_SERVICE)) {
    std::string name = service.attributes.text(kServiceName);
    if (mayRun.contains(name) ||
        findEntity(wanted.at(kBREM_ENTITY_SERVICE), ServiceNames{name}.keys()))
      continue;
    bool runs = false;
    BRADMCLT_Result result;
    runInBackground([&] {
      result = BRADMCLT_Manag_IsServiceActive(manager_.getHandle(), nullptr, {name}, runs);
    });
    // Whoever edits a copy may not be allowed to read the files that tell.
    if (isDone(result) && runs) return name;
  }
  return std::nullopt;
}

bool AdminEngine::stopOrLeave(const std::string& name, std::set<std::string>& mayRun) {
  const Answer answer =
      showMessage(textOf(Text::kSaveConfiguration),
                  withInserts("The Service \"%1\" is running, and your changes remove it.\n"
                              "Afterwards no tool could stop it. Do you want to stop it now?",
                              {name}),
                  Sign::kWarning, Buttons::kYesNoCancel, Answer::kCancel);
  if (answer != Answer::kYes) return answer == Answer::kNo && mayRun.insert(name).second;
  // It may have ended while the question stood.
  return !ManagementEngine::hasProcess(manager_, name) ||
         ManagementEngine::stopService(manager_, ServiceNames{name}.keys());
}

// Requests name a value by its place, so they are planned on what the manager has now. Others may
// have changed that, and a save whose session was lost may have taken effect.
bool AdminEngine::save() {
  if (!isLoaded_) return false;
  Diagnostics diagnostics;
  const auto send = [&] {
    if (isSessionLost() && !manager_.connection().reconnect(diagnostics)) return false;
    std::optional<EntityStore> present, asked;
    Merged merged;
    // The agent has yet to make the changes. In a copy of the file, others may well run on, too.
    std::set<std::string> mayRun{agentName_};
    // Others may save, and start services, while a question stands. So each is followed by a new
    // look.
    while (true) {
      present = read(loadedTypes(), diagnostics);
      if (!present) return false;
      merged = merge(saved_, working_.store, *present);
      if (!merged.contested.empty() && !(asked && areSameStores(*asked, *present))) {
        if (!mayReplace(merged.contested, merged.store, *present)) return false;
        asked = std::move(present);
      } else if (const auto running = findRunningDeleted(*present, merged.store, mayRun)) {
        if (!stopOrLeave(*running, mayRun)) return false;
      } else {
        break;
      }
    }
    // Whoever deleted a service has also unregistered it. It comes back as a new one.
    EditHistory history = history_;
    for (const std::string& name : merged.restoredServices)
      if (agentSystem_) history.registrations.try_emplace(name, true);
    BRADMCLT_AdminList list;
    return diagnostics.check(
               traced(Step::kQueueChanges, queueChanges(*present, merged.store, history, list)),
               {}) &&
           diagnostics.check(BRADMCLT_Admin_Save(working_, &list), {}) &&
           execute(list, diagnostics);
  };
  const bool isSaved = send();
  if (isSaved) {
    history_ = {};
    if (auto store = read(loadedTypes(), diagnostics)) working_.store = std::move(*store);
    saved_ = working_.store;
    // The logon methods that may be chosen depend on the mechanisms.
    BRADMCLT_AttrInfoMap definitions;
    if (isDone(BRADMCLT_AttrInfoMap_Build(saved_[kBREM_ENTITY_ATTRIBUTEDEFINITION], definitions)))
      definitions_ = std::move(definitions);
  }
  diagnostics.doModal();
  return isSaved;
}

bool AdminEngine::saveAs(const std::string& path) {
  const BRADMCLT_Admin& file = manager_.getHandle();
  if (!file.model) return false;
  BRADMCLT_Admin copy{.kind = BRADMCLT_Admin::Kind::kLocal};
  copy.model.reset(new BREMDM_Handle(*file.model));
  EditHistory history = history_;
  history.registrations.clear();  // they belong to the manager's own file

  Diagnostics diagnostics;
  BRADMCLT_AdminList list;
  const auto errors = svclayer::makeErrorStack();
  BREMDM_File* target = nullptr;
  bool isSaved = diagnostics.check(queueChanges(saved_, working_.store, history, list), {}) &&
                 diagnostics.check(BRADMCLT_Admin_Execute(copy, list), copy) &&
                 BREMDM_OpenHandle(path.c_str(), true, &target, errors.get()) == 0;
  if (isSaved) {
    isSaved = BREMDM_INI_SaveFromHandle(copy.model.get(), target, errors.get()) == 0;
    isSaved &= BREMDM_CloseHandle(target, errors.get()) == 0;
  }
  diagnostics.addErrorStack(errors.get());
  diagnostics.doModal();
  return isSaved;
}

// ---- The working copy ----

const Entities* AdminEngine::getInstanceList(int32_t type) const {
  const auto found = working_.store.find(type);
  if (found != working_.store.end()) return &found->second;
  TraceStream(TraceStream::kError) << "Failure to get Instance list for type " << type << '.';
  return nullptr;
}

const AttributeList* AdminEngine::findInstance(int32_t type, const AttributeList& key) const {
  const Entities* entities = getInstanceList(type);
  const BRADM_Entity* entity = entities ? findEntity(*entities, key) : nullptr;
  return entity ? &entity->attributes : nullptr;
}

const BREM_Attr* AdminEngine::getInstanceAttribute(int32_t type, const AttributeList& key,
                                                   uint32_t id, int32_t index) const {
  const AttributeList* instance = findInstance(type, key);
  return instance ? BREM_AttrList_FindNth(instance->get(), id, index) : nullptr;
}

const AttributeList* AdminEngine::getTypeDefinition(int32_t type) const {
  return findInstance(kBREM_ENTITY_TYPEDEFINITION,
                      AttributeList().add(kBREM_ATTRIB_ENTITYTYPE, type));
}

std::vector<uint32_t> AdminEngine::getKeyAttributes(int32_t type) const {
  return keyAttributesOf(saved_, type);
}

bool AdminEngine::isKeyAttribute(int32_t type, uint32_t id) const {
  return std::ranges::count(getKeyAttributes(type), id) > 0;
}

bool AdminEngine::isAttributeAllowed(int32_t type, uint32_t id) const {
  const AttributeList* definition = getTypeDefinition(type);
  return definition && contains(*definition, kBREM_ATTRIB_ENTITYATTRIBUTES, id);
}

AttributeList AdminEngine::getKey(int32_t type, const AttributeList& attributes) const {
  return keyOf(getKeyAttributes(type), attributes);
}

// ---- Edits ----

// The definitions are built into the manager.
bool AdminEngine::isEditable(int32_t type) const {
  return type > kBREM_ENTITY_TYPEDEFINITION && saved_.contains(type);
}

bool AdminEngine::addInstance(int32_t type, const AttributeList& given) {
  const AttributeList attributes = trimmed(given);
  if (!isEditable(type)) {
    showMessage(textOf(Text::kAddInstance), "Instances of this type cannot be added.", Sign::kStop);
    return false;
  }
  const AttributeList key = getKey(type, attributes);
  if (BREM_AttrList_GetCount(key.get()) != std::ssize(getKeyAttributes(type)) ||
      hasEmptyText(key) || findLikeKey(working_.store[type], key))
    return refuseKey();
  return isDone(
      traced(Step::kAddInstance, BRADMCLT_Admin_Entity_Add(working_, nullptr, type, attributes)));
}

bool AdminEngine::createServiceFromTemplate(const AttributeList& templateKey,
                                            const AttributeList& given) {
  if (!isLoaded_) return false;
  const AttributeList values = trimmed(given);
  if (findLikeKey(working_.store[kBREM_ENTITY_SERVICE], getKey(kBREM_ENTITY_SERVICE, values)))
    return refuseKey();
  Diagnostics diagnostics;
  if (diagnostics.check(traced(Step::kCreateService, BRADMCLT_Admin_SrvcTemplate_CreateService(
                                                         working_, nullptr, templateKey, values)),
                        working_))
    history_.newServices[values.text(kServiceName)] = templateKey;
  diagnostics.doModal();
  return diagnostics.isEmpty();
}

bool AdminEngine::deleteInstance(int32_t type, const AttributeList& givenKey) {
  const AttributeList* instance = isEditable(type) ? findInstance(type, givenKey) : nullptr;
  if (!instance) return false;
  const AttributeList key = getKey(type, *instance);
  if (!isDone(traced(Step::kDeleteInstance,
                     BRADMCLT_Admin_Entity_Delete(working_, nullptr, type, key))))
    return false;
  if (type == kBREM_ENTITY_PROFILE)
    BRADMCLT_Admin_Entity_DeleteAll(working_, nullptr, kBREM_ENTITY_PROFILEENTRY, key);
  if (type == kBREM_ENTITY_SERVICE) {
    BRADMCLT_Admin_Entity_DeleteAll(working_, nullptr, kBREM_ENTITY_DATASOURCE, key);
    for (const BRADM_Entity& profile : working_.store[kBREM_ENTITY_PROFILE])
      setServiceInProfile(getKey(kBREM_ENTITY_PROFILE, profile.attributes), key, false);
    history_.newServices.erase(key.text(kServiceName));
    // A file alone may be a copy, and the registration belongs to the original's service.
    if (agentSystem_) unregisterService(key);
  }
  return true;
}

bool AdminEngine::addKeyValue(int32_t type, const AttributeList& key, const BREM_Attr* value) {
  if (!isEditable(type) || !value || !isAttributeAllowed(type, value->id)) return false;
  const BRADMCLT_AttrInfo* definition = getAttributeDefinition(value->id);
  if (definition && definition->cardinality != BRADMCLT_AttrInfo::kAnyNumber &&
      getInstanceAttribute(type, key, value->id))
    return false;
  return isDone(traced(
      Step::kAddValue,
      BRADMCLT_Admin_Entity_AddKeyValues(working_, nullptr, type, key, *trimmed(value).begin())));
}

bool AdminEngine::deleteKeyValue(int32_t type, const AttributeList& key, uint32_t id,
                                 int32_t index) {
  return isEditable(type) && !isKeyAttribute(type, id) &&
         isDone(traced(Step::kDeleteValue, BRADMCLT_Admin_Entity_DeleteKeyValues(
                                               working_, nullptr, type, key, id, index)));
}

bool AdminEngine::replaceKeyValue(int32_t type, const AttributeList& key, const BREM_Attr* given,
                                  int32_t index) {
  const AttributeList* instance = isEditable(type) && given ? findInstance(type, key) : nullptr;
  if (!instance) return false;
  const AttributeList kept = trimmed(given);
  const BREM_Attr* value = *kept.begin();
  const bool isKey = isKeyAttribute(type, value->id);
  const AttributeList from = getKey(type, *instance);
  AttributeList to = from;
  if (isKey) {
    BREM_AttrList_Replace(to.address(), to.find(value->id), value);
    const BRADM_Entity* other = findLikeKey(working_.store[type], to);
    if (hasEmptyText(to) || (other && &other->attributes != instance)) return false;
  }
  if (!isDone(traced(Step::kReplaceValue, BRADMCLT_Admin_Entity_ReplaceKeyValues(
                                              working_, nullptr, type, from, value, index))))
    return false;
  if (!isKey) return true;
  const auto earlier = std::ranges::find_if(history_.renames, [&](const auto& rename) {
    return rename.type == type && haveSameValues(rename.to, from);
  });
  if (earlier == history_.renames.end())
    history_.renames.push_back({type, from, to});
  else
    earlier->to = to;
  if (type != kBREM_ENTITY_SERVICE) return true;
  if (auto created = history_.newServices.extract(from.text(kServiceName)))
    history_.newServices[to.text(kServiceName)] = created.mapped();
  return true;
}

bool AdminEngine::saveProfile(const AttributeList& profile, const PROFGEN_Generator& generator) {
  if (!profile.find(kBREM_ATTRIB_PROFILEID)) {
    TraceStream(TraceStream::kError) << textOf(Text::kNoProfileId);
    return false;
  }
  if (!findInstance(kBREM_ENTITY_PROFILE, getKey(kBREM_ENTITY_PROFILE, profile))) return false;
  BRADMCLT_AdminList list;
  BRADMCLT_Result result =
      PROFGEN_Profile_Write(generator, profile.integer(kBREM_ATTRIB_PROFILEID), working_, list);
  if (isDone(result)) result = BRADMCLT_Admin_Execute(working_, list);
  return isDone(traced(Step::kSaveProfile, result));
}

bool AdminEngine::isServiceInProfile(const AttributeList& profileKey,
                                     const AttributeList& service) const {
  return placeInProfile(findInstance(kBREM_ENTITY_PROFILE, profileKey), service) >= 0;
}

bool AdminEngine::setServiceInProfile(const AttributeList& profileKey, const AttributeList& service,
                                      bool add) {
  constexpr uint32_t kList = kBREM_ATTRIB_PROFILEENABLELIST;
  const int32_t place = placeInProfile(findInstance(kBREM_ENTITY_PROFILE, profileKey), service);
  if (add == (place >= 0)) return true;
  if (!add) return deleteKeyValue(kBREM_ENTITY_PROFILE, profileKey, kList, place);
  return addKeyValue(kBREM_ENTITY_PROFILE, profileKey,
                     AttributeList().add(kList, service.text(kServiceName)).find(kList));
}

bool AdminEngine::registerService(const AttributeList& serviceKey, bool now) {
  return setRegistered(serviceKey, true, now);
}

bool AdminEngine::unregisterService(const AttributeList& serviceKey, bool now) {
  return setRegistered(serviceKey, false, now);
}

bool AdminEngine::setRegistered(const AttributeList& serviceKey, bool isWanted, bool now) {
  if (!isLoaded_) return false;
  const ServiceNames service{serviceKey.text(kServiceName)};
  history_.registrations.erase(service.name);
  if (!now) {
    if (isWanted || isSaved(kBREM_ENTITY_SERVICE, service.keys()))
      history_.registrations[service.name] = isWanted;
    return true;
  }
  Diagnostics diagnostics;
  BRADMCLT_AdminList list;
  BRADMCLT_Admin_OSService_Delete(working_, &list, service.keys());
  if (isWanted) BRADMCLT_Admin_OSService_Create(working_, &list, service.keys());
  execute(list, diagnostics);
  diagnostics.doModal();
  return diagnostics.isEmpty();
}

// ---- What differs from the manager ----

bool AdminEngine::isModified() const {
  return !history_.registrations.empty() || !history_.newServices.empty() ||
         std::ranges::any_of(loadedTypes(), [&](int32_t type) { return hasTypeChanges(type); });
}

bool AdminEngine::isSaved(int32_t type, const AttributeList& key) const {
  return saved_.contains(type) && findEntity(saved_.at(type), key);
}

bool AdminEngine::hasTypeChanges(int32_t type) const { return isInstanceChanged(type, {}); }

bool AdminEngine::isInstanceChanged(int32_t type, const AttributeList& key) const {
  return isEditable(type) && !haveSameEntities(saved_, working_.store, type, key);
}

bool AdminEngine::isServiceChanged(const AttributeList& serviceKey) const {
  if (!isLoaded_) return false;
  const AttributeList key = getKey(kBREM_ENTITY_SERVICE, serviceKey);
  for (const EntityStore* store : {&saved_, &working_.store})
    for (const auto& [type, profile] : store->at(kBREM_ENTITY_PROFILE)) {
      const AttributeList number = getKey(kBREM_ENTITY_PROFILE, profile);
      if (placeInProfile(&profile, key) >= 0 &&
          (isInstanceChanged(kBREM_ENTITY_PROFILE, number) ||
           isInstanceChanged(kBREM_ENTITY_PROFILEENTRY, number)))
        return true;
    }
  return isInstanceChanged(kBREM_ENTITY_SERVICE, key) ||
         isInstanceChanged(kBREM_ENTITY_DATASOURCE, key);
}

}  // namespace snapin
