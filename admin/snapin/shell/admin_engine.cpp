// Edits are the client's own requests, run on an internal handle.
#include "admin/snapin/shell/admin_engine.h"

#include <QStringList>
#include <algorithm>

#include "admin/client/profile_generator.h"
#include "admin/management/attributes.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/merge.h"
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

bool refuseDuplicate() {
  showMessage(textOf(Text::kAddInstance), textOf(Text::kPrimaryKeyViolation), Sign::kStop);
  return false;
}

bool mayReplace(const std::vector<AttributeList>& contested) {
  constexpr size_t kMostNamed = 10;
  QStringList lines;
  for (const AttributeList& key : contested) {
    QStringList parts;
    for (const BREM_Attr* value : key) parts << AttrValueToString(value);
    if (size_t(lines.size()) < kMostNamed) lines << "    " + parts.join(", ");
  }
  if (contested.size() > kMostNamed) lines << "    and others";
  return contested.empty() ||
         confirm(textOf(Text::kSaveConfiguration),
                 "Somebody else has meanwhile changed what you have changed too:\n\n" +
                     lines.join('\n') + "\n\nDo you want your changes to replace theirs?",
                 Answer::kNo);
}

}  // namespace

// ---- Attributes ----

const BRADMCLT_AttrInfo* AttributeInformation::GetAttributeDefinition(uint32_t id) const {
  return BRADMCLT_AttrInfo_Get(definitions_, id);
}

QString AttributeInformation::GetAttributeDisplayName(uint32_t id) const {
  const BRADMCLT_AttrInfo* definition = GetAttributeDefinition(id);
  if (definition && !definition->name.empty()) return fromUtf8(definition->name);
  constexpr uint32_t kFirstOfACounter = 2000;
  static constexpr const char* kOfACounter[] = {
      "Value", "Value", "Average", "Sum",    "Population",
      "Min",   "Max",   "Index",   "Offset", "Reference count"};
  if (id - kFirstOfACounter < std::size(kOfACounter)) return kOfACounter[id - kFirstOfACounter];
  const std::string name = displayNameOfAttribute(ModuleEnvironment::Get().messages, id);
  if (name.empty()) writeDebugOutput("Unknown BREM_KEY");
  return fromUtf8(name);
}

QString AttributeInformation::GetAttributeLabel(uint32_t id) const {
  const QString name = GetAttributeDisplayName(id);
  return name.isEmpty() ? QString::number(id) : name;
}

bool AttributeInformation::AttributeDescriptionEquals(const QString& category, uint32_t id) const {
  const BRADMCLT_AttrInfo* definition = GetAttributeDefinition(id);
  return definition && fromUtf8(definition->displayGroup) == category;
}

// ---- Opening ----

bool AdminEngine::OpenFile(const std::string& path) {
  Reset();
  Diagnostics diagnostics;
  report(Progress::kOpening);
  return finishOpening(manager_.OpenConfigFile(path, diagnostics), Progress::kOpening, diagnostics);
}

bool AdminEngine::OpenRemote(const AgentAddress& address, AttributeList& logon) {
  Reset();
  Diagnostics diagnostics;
  report(Progress::kConnecting);
  return finishOpening(manager_.ConnectRemote(address, logon, diagnostics), Progress::kConnecting,
                       diagnostics);
}

bool AdminEngine::finishOpening(bool isOpen, Progress state, Diagnostics& diagnostics) {
  report(state, 100);
  if (!isOpen || !Load(diagnostics)) Reset();
  report(Progress::kDone);
  diagnostics.DoModal();
  return isLoaded_;
}

bool AdminEngine::Load(Diagnostics& diagnostics) {
  report(Progress::kLoading, 25);
  if (manager_.connection().IsConnected()) {
    BRADMCLT_AdminList list;
    AttributeList answer;
    BRADMCLT_Admin_GetServicePort(manager_.GetHandle(), &list, nullptr,
                                  AttributeList().add(kBREM_ATTRIB_ATTRIBUTEID, kServiceName),
                                  answer);
    BRADMCLT_Admin_GetOSInfo(manager_.GetHandle(), &list, AdminVerb::GetOsType, {}, answer);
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
  if (!diagnostics.Check(
          BRADMCLT_AttrInfoMap_Build(store->at(kBREM_ENTITY_ATTRIBUTEDEFINITION), definitions_),
          manager_.GetHandle()))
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
    BRADMCLT_Admin_FindEntities(manager_.GetHandle(), &list, type, store[type], true);
  if (!execute(list, diagnostics)) return std::nullopt;
  return store;
}

bool AdminEngine::execute(BRADMCLT_AdminList& list, Diagnostics& diagnostics) {
  const widgets::WaitCursor waiting;
  BRADMCLT_Admin& handle = manager_.GetHandle();
  BRADMCLT_Result result;
  runInBackground([&] { result = BRADMCLT_Admin_Execute(handle, list); });
  return manager_.Check(result, diagnostics);
}

bool AdminEngine::LoadEntityType(int32_t type) {
  if (!isLoaded_ || saved_.contains(type)) return isLoaded_;
  Diagnostics diagnostics;
  const std::optional<EntityStore> store = read({type}, diagnostics);
  if (store) working_.store[type] = saved_[type] = store->at(type);
  diagnostics.DoModal();
  return store.has_value();
}

void AdminEngine::Reset() {
  manager_.Close();
  isLoaded_ = false;
  agentName_.clear();
  agentSystem_.reset();
  definitions_.clear();
  saved_.clear();
  BRADMCLT_Admin_Destroy(working_);
  history_ = {};
}

bool AdminEngine::HasGlobalSettings() const {
  return isLoaded_ && !saved_.at(kBREM_ENTITY_KOSGLOBAL).empty();
}

BRADMCLT_Result AdminEngine::ExecuteSubVerb(AdminVerb subVerb, const AttributeList& request,
                                            AttributeList& result) {
  return BRADMCLT_Admin_GetOSInfo(manager_.GetHandle(), nullptr, subVerb, request, result);
}

// ---- Saving ----

std::vector<int32_t> AdminEngine::loadedTypes() const {
  std::vector<int32_t> types;
  for (const auto& [type, entities] : saved_) types.push_back(type);
  return types;
}

bool AdminEngine::IsSessionLost() const {
  const AgentConnection& connection = manager_.connection();
  return isLoaded_ && agentSystem_ && (!connection.IsConnected() || connection.IsBroken());
}

// Requests name a value by its place, so they are planned on what the manager has now. Others may
// have changed that, and a save whose session was lost may have taken effect.
bool AdminEngine::Save() {
  if (!isLoaded_) return false;
  Diagnostics diagnostics;
  const auto send = [&] {
    if (IsSessionLost() && !manager_.connection().Reconnect(diagnostics)) return false;
    const std::optional<EntityStore> present = read(loadedTypes(), diagnostics);
    if (!present) return false;
    const Merged merged = merge(saved_, working_.store, *present);
    // Whoever deleted a service has also unregistered it. It comes back as a new one.
    EditHistory history = history_;
    for (const std::string& name : merged.restoredServices)
      if (agentSystem_) history.registrations.try_emplace(name, true);
    BRADMCLT_AdminList list;
    return mayReplace(merged.contested) &&
           diagnostics.Check(
               traced(Step::kQueueChanges, queueChanges(*present, merged.store, history, list)),
               {}) &&
           diagnostics.Check(BRADMCLT_Admin_Save(working_, &list), {}) &&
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
  diagnostics.DoModal();
  return isSaved;
}

bool AdminEngine::SaveAs(const std::string& path) {
  const BRADMCLT_Admin& file = manager_.GetHandle();
  if (!file.model) return false;
  BRADMCLT_Admin copy{.kind = BRADMCLT_Admin::Kind::kLocal};
  copy.model.reset(new BREMDM_Handle(*file.model));
  EditHistory history = history_;
  history.registrations.clear();  // they belong to the manager's own file

  Diagnostics diagnostics;
  BRADMCLT_AdminList list;
  const auto errors = svclayer::makeErrorStack();
  BREMDM_File* target = nullptr;
  bool isSaved = diagnostics.Check(queueChanges(saved_, working_.store, history, list), {}) &&
                 diagnostics.Check(BRADMCLT_Admin_Execute(copy, list), copy) &&
                 BREMDM_OpenHandle(path.c_str(), true, &target, errors.get()) == 0;
  if (isSaved) {
    isSaved = BREMDM_INI_SaveFromHandle(copy.model.get(), target, errors.get()) == 0;
    isSaved &= BREMDM_CloseHandle(target, errors.get()) == 0;
  }
  diagnostics.AddErrorStack(errors.get());
  diagnostics.DoModal();
  return isSaved;
}

// ---- The working copy ----

const Entities* AdminEngine::GetInstanceList(int32_t type) const {
  const auto found = working_.store.find(type);
  if (found != working_.store.end()) return &found->second;
  TraceStream(TraceStream::kError) << "Failure to get Instance list for type " << type << '.';
  return nullptr;
}

const AttributeList* AdminEngine::FindInstance(int32_t type, const AttributeList& key) const {
  const Entities* entities = GetInstanceList(type);
  const BRADM_Entity* entity = entities ? findEntity(*entities, key) : nullptr;
  return entity ? &entity->attributes : nullptr;
}

const BREM_Attr* AdminEngine::GetInstanceAttribute(int32_t type, const AttributeList& key,
                                                   uint32_t id, int32_t index) const {
  const AttributeList* instance = FindInstance(type, key);
  return instance ? BREM_AttrList_FindNth(instance->get(), id, index) : nullptr;
}

const AttributeList* AdminEngine::GetTypeDefinition(int32_t type) const {
  return FindInstance(kBREM_ENTITY_TYPEDEFINITION,
                      AttributeList().add(kBREM_ATTRIB_ENTITYTYPE, type));
}

std::vector<uint32_t> AdminEngine::GetKeyAttributes(int32_t type) const {
  return keyAttributesOf(saved_, type);
}

bool AdminEngine::IsKeyAttribute(int32_t type, uint32_t id) const {
  return std::ranges::count(GetKeyAttributes(type), id) > 0;
}

bool AdminEngine::IsAttributeAllowed(int32_t type, uint32_t id) const {
  const AttributeList* definition = GetTypeDefinition(type);
  return definition && contains(*definition, kBREM_ATTRIB_ENTITYATTRIBUTES, id);
}

AttributeList AdminEngine::GetKey(int32_t type, const AttributeList& attributes) const {
  return keyOf(GetKeyAttributes(type), attributes);
}

// ---- Edits ----

// The definitions are built into the manager.
bool AdminEngine::isEditable(int32_t type) const {
  return type > kBREM_ENTITY_TYPEDEFINITION && saved_.contains(type);
}

bool AdminEngine::AddInstance(int32_t type, const AttributeList& given) {
  const AttributeList attributes = trimmed(given);
  if (!isEditable(type)) {
    showMessage(textOf(Text::kAddInstance), "Instances of this type cannot be added.", Sign::kStop);
    return false;
  }
  const AttributeList key = GetKey(type, attributes);
  if (BREM_AttrList_GetCount(key.get()) != std::ssize(GetKeyAttributes(type)) ||
      findLikeKey(working_.store[type], key))
    return refuseDuplicate();
  return isDone(
      traced(Step::kAddInstance, BRADMCLT_Admin_Entity_Add(working_, nullptr, type, attributes)));
}

bool AdminEngine::CreateServiceFromTemplate(const AttributeList& templateKey,
                                            const AttributeList& given) {
  if (!isLoaded_) return false;
  const AttributeList values = trimmed(given);
  if (findLikeKey(working_.store[kBREM_ENTITY_SERVICE], GetKey(kBREM_ENTITY_SERVICE, values)))
    return refuseDuplicate();
  Diagnostics diagnostics;
  if (diagnostics.Check(traced(Step::kCreateService, BRADMCLT_Admin_SrvcTemplate_CreateService(
                                                         working_, nullptr, templateKey, values)),
                        working_))
    history_.newServices[values.text(kServiceName)] = templateKey;
  diagnostics.DoModal();
  return diagnostics.IsEmpty();
}

bool AdminEngine::DeleteInstance(int32_t type, const AttributeList& givenKey) {
  const AttributeList* instance = isEditable(type) ? FindInstance(type, givenKey) : nullptr;
  if (!instance) return false;
  const AttributeList key = GetKey(type, *instance);
  if (!isDone(traced(Step::kDeleteInstance,
                     BRADMCLT_Admin_Entity_Delete(working_, nullptr, type, key))))
    return false;
  if (type == kBREM_ENTITY_PROFILE)
    BRADMCLT_Admin_Entity_DeleteAll(working_, nullptr, kBREM_ENTITY_PROFILEENTRY, key);
  if (type == kBREM_ENTITY_SERVICE) {
    BRADMCLT_Admin_Entity_DeleteAll(working_, nullptr, kBREM_ENTITY_DATASOURCE, key);
    for (const BRADM_Entity& profile : working_.store[kBREM_ENTITY_PROFILE])
      SetServiceInProfile(GetKey(kBREM_ENTITY_PROFILE, profile.attributes), key, false);
    history_.newServices.erase(key.text(kServiceName));
    UnregisterService(key);
  }
  return true;
}

bool AdminEngine::AddKeyValue(int32_t type, const AttributeList& key, const BREM_Attr* value) {
  if (!isEditable(type) || !value || !IsAttributeAllowed(type, value->id)) return false;
  const BRADMCLT_AttrInfo* definition = GetAttributeDefinition(value->id);
  if (definition && definition->cardinality != BRADMCLT_AttrInfo::kAnyNumber &&
      GetInstanceAttribute(type, key, value->id))
    return false;
  return isDone(traced(
      Step::kAddValue,
      BRADMCLT_Admin_Entity_AddKeyValues(working_, nullptr, type, key, *trimmed(value).begin())));
}

bool AdminEngine::DeleteKeyValue(int32_t type, const AttributeList& key, uint32_t id,
                                 int32_t index) {
  return isEditable(type) && !IsKeyAttribute(type, id) &&
         isDone(traced(Step::kDeleteValue, BRADMCLT_Admin_Entity_DeleteKeyValues(
                                               working_, nullptr, type, key, id, index)));
}

bool AdminEngine::ReplaceKeyValue(int32_t type, const AttributeList& key, const BREM_Attr* given,
                                  int32_t index) {
  const AttributeList* instance = isEditable(type) && given ? FindInstance(type, key) : nullptr;
  if (!instance) return false;
  const AttributeList kept = trimmed(given);
  const BREM_Attr* value = *kept.begin();
  const bool isKey = IsKeyAttribute(type, value->id);
  const AttributeList from = GetKey(type, *instance);
  AttributeList to = from;
  if (isKey) {
    BREM_AttrList_Replace(to.address(), to.find(value->id), value);
    const BRADM_Entity* other = findLikeKey(working_.store[type], to);
    if (other && &other->attributes != instance) return false;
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

bool AdminEngine::SaveProfile(const AttributeList& profile, const PROFGEN_Generator& generator) {
  if (!profile.find(kBREM_ATTRIB_PROFILEID)) {
    TraceStream(TraceStream::kError) << textOf(Text::kNoProfileId);
    return false;
  }
  if (!FindInstance(kBREM_ENTITY_PROFILE, GetKey(kBREM_ENTITY_PROFILE, profile))) return false;
  BRADMCLT_AdminList list;
  BRADMCLT_Result result =
      PROFGEN_Profile_Write(generator, profile.integer(kBREM_ATTRIB_PROFILEID), working_, list);
  if (isDone(result)) result = BRADMCLT_Admin_Execute(working_, list);
  return isDone(traced(Step::kSaveProfile, result));
}

bool AdminEngine::IsServiceInProfile(const AttributeList& profileKey,
                                     const AttributeList& service) const {
  return placeInProfile(FindInstance(kBREM_ENTITY_PROFILE, profileKey), service) >= 0;
}

bool AdminEngine::SetServiceInProfile(const AttributeList& profileKey, const AttributeList& service,
                                      bool add) {
  constexpr uint32_t kList = kBREM_ATTRIB_PROFILEENABLELIST;
  const int32_t place = placeInProfile(FindInstance(kBREM_ENTITY_PROFILE, profileKey), service);
  if (add == (place >= 0)) return true;
  if (!add) return DeleteKeyValue(kBREM_ENTITY_PROFILE, profileKey, kList, place);
  return AddKeyValue(kBREM_ENTITY_PROFILE, profileKey,
                     AttributeList().add(kList, service.text(kServiceName)).find(kList));
}

bool AdminEngine::RegisterService(const AttributeList& serviceKey, bool now) {
  return setRegistered(serviceKey, true, now);
}

bool AdminEngine::UnregisterService(const AttributeList& serviceKey, bool now) {
  return setRegistered(serviceKey, false, now);
}

bool AdminEngine::setRegistered(const AttributeList& serviceKey, bool isWanted, bool now) {
  if (!isLoaded_) return false;
  const ServiceNames service{serviceKey.text(kServiceName)};
  history_.registrations.erase(service.name);
  if (!now) {
    if (isWanted || IsSaved(kBREM_ENTITY_SERVICE, service.keys()))
      history_.registrations[service.name] = isWanted;
    return true;
  }
  Diagnostics diagnostics;
  BRADMCLT_AdminList list;
  BRADMCLT_Admin_OSService_Delete(working_, &list, service.keys());
  if (isWanted) BRADMCLT_Admin_OSService_Create(working_, &list, service.keys());
  execute(list, diagnostics);
  diagnostics.DoModal();
  return diagnostics.IsEmpty();
}

// ---- What differs from the manager ----

bool AdminEngine::IsModified() const {
  return !history_.registrations.empty() || !history_.newServices.empty() ||
         std::ranges::any_of(loadedTypes(), [&](int32_t type) { return HasTypeChanges(type); });
}

bool AdminEngine::IsSaved(int32_t type, const AttributeList& key) const {
  return saved_.contains(type) && findEntity(saved_.at(type), key);
}

bool AdminEngine::HasTypeChanges(int32_t type) const { return IsInstanceChanged(type, {}); }

bool AdminEngine::IsInstanceChanged(int32_t type, const AttributeList& key) const {
  return isEditable(type) && !haveSameEntities(saved_, working_.store, type, key);
}

bool AdminEngine::IsServiceChanged(const AttributeList& serviceKey) const {
  if (!isLoaded_) return false;
  const AttributeList key = GetKey(kBREM_ENTITY_SERVICE, serviceKey);
  for (const EntityStore* store : {&saved_, &working_.store})
    for (const auto& [type, profile] : store->at(kBREM_ENTITY_PROFILE)) {
      const AttributeList number = GetKey(kBREM_ENTITY_PROFILE, profile);
      if (placeInProfile(&profile, key) >= 0 &&
          (IsInstanceChanged(kBREM_ENTITY_PROFILE, number) ||
           IsInstanceChanged(kBREM_ENTITY_PROFILEENTRY, number)))
        return true;
    }
  return IsInstanceChanged(kBREM_ENTITY_SERVICE, key) ||
         IsInstanceChanged(kBREM_ENTITY_DATASOURCE, key);
}

}  // namespace snapin
