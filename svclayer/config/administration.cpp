// A list works on a copy of the model, which takes the model's place when all has gone well. Only
// registrations and the save reach beyond the copy: they come last, and the registrations are taken
// back if the save fails.
#include "svclayer/config/administration.h"

#include <sys/utsname.h>

#include <algorithm>

#include "platform/accounts.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"
#include "svclayer/config/editing.h"
#include "svclayer/config/service_places.h"

namespace svclayer {
namespace {

using protocol::AdminResult;
using protocol::AdminVerb;
using Record = BRADM_AdminRecord;

// The answer to GetOsType, whatever uname reports.
constexpr int32_t kUnixSystem = 2;
// Both this number and the version of the model must match in checkVersion. The sub-verb
// CheckVersion passes this constant itself, so there only the model's version can fail.
constexpr int32_t kAdministrationProtocol = 8;
constexpr char kOnlyDomain[] = "localhost";

// A change of registration that run has noted and commit carries out. In commit's undo list the
// same type holds the opposite `isWanted`. `record` points into the span given to
// executeAdminList, whose elements stay in place while the list runs.
struct Registration {
  Record* record;
  ServiceFiles files;
  bool isWanted;
};

// What one list gathers while it runs. `model` is the copy that the records edit, so each sees
// what those before it have done. `caller` is null offline.
struct Transaction {
  BREMDM_Handle model;
  const BRADM_Caller* caller;
  std::vector<Registration> registrations = {};
  // The Save record, or null if the list has none. A second Save replaces the first, so the file
  // is written once at most.
  Record* save = nullptr;
  // The record that a failure is put down to.
  Record* current = nullptr;
};

// Makes the registration file exist or not. The try block spans the whole function, so a failure
// of the folder, the opening or the removal reaches the client as the same CannotRegisterService,
// with the system's text.
void setRegistered(const ServiceFiles& files, bool isWanted) try {
  if (isWanted) {
    platform::createFolders(files.folder);
    // errno is read right after the failed open; a call in between could overwrite it.
    if (!platform::tryOpenTrusted(files.registration, O_WRONLY | O_CREAT, kServiceFileMode,
                                  files.accounts))
      throw std::system_error(errno, std::generic_category(), files.registration);
  } else {
    platform::removeFile(files.registration);
  }
} catch (const std::system_error& error) {
  throw AdminError(AdminResult::CannotRegisterService, error.what());
}

// Carries out the registrations in list order and then the save. The save is last because it has
// no undo here, while a registration can be reversed.
void commit(Transaction& list) {
  std::vector<Registration> undo;
  try {
    for (const auto& [record, files, isWanted] : list.registrations) {
      list.current = record;
      // A registration that is already as wanted is passed over and gets no undo entry. Otherwise
      // a failed list would remove a registration that was there before it.
      if (files.isRegistered() == isWanted) continue;
      // The entry is made before the change, so a change that fails halfway is reversed too. It
      // goes to the front so that the newest is undone first: registering and then unregistering
      // an absent service leaves {register, unregister}, which ends with the service absent again.
      undo.insert(undo.begin(), {record, files, !isWanted});
      setRegistered(files, isWanted);
    }
    // The assignment is meant: it puts a failure of the save down to the Save record, and skips
    // the save when there is none.
    if ((list.current = list.save)) saveDataModel(list.model);
  } catch (...) {
    // Each step back runs under its own handler, so one that fails neither stops the others nor
    // replaces the error that is thrown on.
    for (const Registration& each : undo)
      reportingAdminErrors(nullptr, [&] { setRegistered(each.files, each.isWanted); });
    throw;
  }
}

// Clients differ in which of the two lists they use.
AttributeList bothLists(const Record& record) {
  // Keys come first, then values.
  AttributeList both = record.keys;
  for (const BREM_Attr* value : record.values) both.add(value);
  return both;
}

// The answer follows the entity's order, not the request's. A repeated attribute gives all its
// values, and an identifier that the entity lacks is left out without an error.
void copyWanted(const BRADM_Entity& entity, const AttributeList& request, AttributeList& answer) {
  const std::vector<uint32_t> wanted = wantedAttributes(request);
  for (const BREM_Attr* value : entity.attributes)
    if (wanted.empty() || std::ranges::count(wanted, value->id) > 0) answer.add(value);
}

// A missing version is told apart from a wrong one, and is checked first so that integer() reads
// an attribute that exists.
void checkVersion(int32_t protocolVersion, const AttributeList& values) {
  if (!values.find(kBREM_ATTRIB_DATAMODELVERSION))
    throw AdminError(AdminResult::AttributeNotFound, "the version");
  const int32_t version = values.integer(kBREM_ATTRIB_DATAMODELVERSION);
  if (protocolVersion != kAdministrationProtocol || version != kBREMDM_VERSION)
    throw AdminError(AdminResult::WrongVersion, std::to_string(version));
}

// Being noreturn, it may end a function or a switch branch without a return after it.
[[noreturn]] void refuse(AdminResult code, AdminVerb subVerb) {
  throw AdminError(code, "sub-verb " + std::to_string(int32_t(subVerb)));
}

// Needs no model, so run and BRADM_Admin_GetOSInfoAttrs share it. Users and groups become one
// attribute each, all with the same identifier.
void describeMachine(AdminVerb subVerb, AttributeList& answer) {
  utsname system{};
  switch (subVerb) {
    case AdminVerb::GetOsType: answer.add(kBREM_OSATTRIB_TYPE, kUnixSystem); break;
    case AdminVerb::GetOsName:
      uname(&system);
      answer.add(kBREM_OSATTRIB_NAME, system.sysname);
      break;
    case AdminVerb::ListDomains: answer.add(kBREM_OSATTRIB_DOMAIN, kOnlyDomain); break;
    case AdminVerb::ListUsers:
      for (const std::string& name : platform::listAccounts())
        answer.add(kBREM_OSATTRIB_USER, name);
      break;
    case AdminVerb::ListGroups:
      for (const std::string& name : platform::listGroups()) answer.add(kBREM_OSATTRIB_GROUP, name);
      break;
    // Reached only through BRADM_Admin_GetOSInfoAttrs, which takes any sub-verb; run passes just
    // the five above.
    default: refuse(AdminResult::NotImplemented, subVerb);
  }
}

// The keys of the caller's service, or of its data source.
AttributeList keysOfCaller(const Transaction& list, const Record& record, int32_t type) {
  // Offline there is no service to speak of, so this is an invalid argument, whereas the version
  // sub-verbs answer NotImplemented.
  if (!list.caller) refuse(AdminResult::InvalidArgument, record.subVerb);
  AttributeList keys;
  // A data source is looked up by both names, since the name of its service is part of its key.
  keys.add(kBREM_ATTRIB_BREMSERVICE_NAME, list.caller->service);
  if (type == kBREM_ENTITY_DATASOURCE)
    keys.add(kBREM_ATTRIB_BREMDATASOURCE_NAME, list.caller->dataSource);
  return keys;
}

void describeCaller(const Transaction& list, Record& record, int32_t type,
                    const AttributeList& wanted) {
  // The lookup is in the working copy, so a caller sees the edits that its own list has made so
  // far.
  copyWanted(entityWithKeys(list.model, type, keysOfCaller(list, record, type)), wanted,
             record.attributes);
}

// Carries out one record on the copy, or notes it for commit. A branch that returns has served the
// record; one that breaks falls to the refusal at the end.
void run(Transaction& list, Record& record) {
  using enum AdminVerb;
  BREMDM_Handle& model = list.model;
  const int32_t type = record.entityType;
  const AttributeList &keys = record.keys, &values = record.values;
  switch (record.subVerb) {
    case ListKeys:
    case ListEntities:
      // The two sub-verbs share the filter and the search; the flag alone tells them apart.
      return listEntities(model, type, bothLists(record).get(), record.subVerb == ListEntities,
                          record.entities.get());
    case FindAttributes:
      return copyWanted(entityWithKeys(model, type, keys), values, record.attributes);

    case AddEntity:
      // An entity type among the values wins over the record's. With {0=2, 20=New} and a record
      // type of 0 the new entity is of type 2; without attribute 0 the record's type counts.
      return addEntity(
          model, values.find(kBREM_ATTRIB_ENTITYID) ? values.integer(kBREM_ATTRIB_ENTITYID) : type,
          values);
    case DeleteEntity: return deleteEntity(model, type, keys);
    case DeleteAllEntities: return deleteEntities(model, type, bothLists(record));
    case AddValues: return addValues(model, type, keys, values);
    case DeleteValues: return deleteValues(model, type, keys, values);
    case ReplaceValues: return replaceValues(model, type, keys, values);
    case CreateServiceFromTemplate: return createServiceFromTemplate(model, keys, values);

    // Only noted here. A Save in the middle of a list therefore also writes the edits of the
    // records after it, and writes nothing if one of them fails.
    case Save: list.save = &record; return;
    case RegisterService:
    case UnregisterService:
      // The service is looked up now, in the copy as it stands at this record. A list may thus add
      // a service and register it, but not in the reverse order.
      return list.registrations.push_back(
          {&record, ServiceFiles(model, entityWithKeys(model, kBREM_ENTITY_SERVICE, keys)),
           record.subVerb == RegisterService});

    case GetVersion:
      if (!list.caller) break;
      record.attributes.add(kBREM_ATTRIB_DATAMODELVERSION, model.version);
      return;
    case CheckVersion:
      if (!list.caller) break;
      return checkVersion(kAdministrationProtocol, values);
    case ListKeysOfThisService:
    case ListEntitiesOfThisService:
      return listEntities(model, type, keysOfCaller(list, record, kBREM_ENTITY_SERVICE).get(),
                          record.subVerb == ListEntitiesOfThisService, record.entities.get());
    // The empty list asks for all attributes.
    case GetAttributesOfThisService: return describeCaller(list, record, kBREM_ENTITY_SERVICE, {});
    case FindAttributesOfThisService:
      return describeCaller(list, record, kBREM_ENTITY_SERVICE, bothLists(record));
    case GetAttributesOfThisDataSource:
      return describeCaller(list, record, kBREM_ENTITY_DATASOURCE, {});
    case FindAttributesOfThisDataSource:
      return describeCaller(list, record, kBREM_ENTITY_DATASOURCE, bothLists(record));
    case FindAttributesOfThisConnection:
      // Checked here because `caller` is about to be dereferenced; the branches above leave that
      // check to keysOfCaller.
      if (!list.caller) refuse(AdminResult::InvalidArgument, record.subVerb);
      return list.caller->describeConnection(record);

    case GetOsType:
    case GetOsName:
    case ListUsers:
    case ListDomains:
    case ListGroups: return describeMachine(record.subVerb, record.attributes);
  }
  // Takes numbers outside the enumeration, which arrive as they are from clients, and the version
  // sub-verbs offline.
  refuse(AdminResult::NotImplemented, record.subVerb);
}

// Turns the list call's failure result into an exception, so that it is reported like any other
// lack of memory.
void append(const AttributeList& values, BREM_AttrList** result) {
  for (const BREM_Attr* value : values)
    if (!BREM_AttrList_AddAttribute(result, value)) throw std::bad_alloc();
}

// Runs a list of one record without a caller. `function` is evaluated where executeOne is called,
// so an error record names the exported function.
int executeOne(BREMDM_Handle* model, AdminVerb subVerb, int32_t type, const BREM_AttrList* keys,
               const BREM_AttrList* values, ERRLIB_ErrorStack* errors,
               BREM_AttrList** result = nullptr, const char* function = __builtin_FUNCTION()) {
  const auto body = [&] {
    Record record{subVerb, type, AttributeList(keys), AttributeList(values)};
    executeAdminList(model, {&record, 1}, nullptr);
    // Reached only if the list has succeeded, so a failed request adds nothing to the caller's
    // list.
    if (result) append(record.attributes, result);
  };
  // The system code is the default one, spelled out because `function` comes after it.
  return reportingAdminErrors(errors, body, kBREMDM_ERR_UNEXPECTED, function);
}

}  // namespace

// Copies the model, runs the records on the copy, commits, and moves the copy back. An exception
// on the way leaves `*model` untouched, because the move is the last step.
void executeAdminList(BREMDM_Handle* model, std::span<Record> records, const BRADM_Caller* caller) {
  requireArguments(model);
  Transaction list{*model, caller};
  // Writes the code into the record that was being worked on. `current` is null before the first
  // record and in a commit that has no Save.
  const auto blame = [&](int module, int message) {
    if (list.current) list.current->resultCode = BRADM_ResultCodeOf(module, message);
  };
  try {
    // All codes are cleared before the first record runs, so a list that is used again can't show
    // an old failure beside the new one.
    for (Record& record : records) record.resultCode = 0;
    // `current` is set before run is entered, so what run throws is put down to this record.
    for (Record& record : records) run(list, *(list.current = &record));
    commit(list);
  } catch (const AdminError& error) {
    blame(error.module, error.number);
    throw;
  } catch (const std::bad_alloc&) {
    blame(kBREMDM_MODULE, kBREMDM_ERR_NO_MEMORY);
    throw;
  }
  *model = std::move(list.model);
}

// {1=42} gives 42 from the value, and {42=0} gives 42 from the identifier. The two forms may be
// mixed in a list.
std::vector<uint32_t> wantedAttributes(const AttributeList& list) {
  std::vector<uint32_t> wanted;
  for (const BREM_Attr* attribute : list)
    wanted.push_back(attribute->id == kBREM_ATTRIB_ATTRIBUTEID ? BREM_Attr_GetInteger(attribute)
                                                               : attribute->id);
  return wanted;
}

}  // namespace svclayer

using namespace svclayer;

int BRADM_Admin_Execute(BREMDM_Handle* model, std::span<BRADM_AdminRecord> records,
                        const BRADM_Caller* caller, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] { executeAdminList(model, records, caller); });
}

int BRADM_Admin_Entity_Add(BREMDM_Handle* model, const BREM_AttrList* values,
                           ERRLIB_ErrorStack* errors) {
  // The type 0 is a placeholder: AddEntity takes the type from attribute 0 of `values`.
  return executeOne(model, AdminVerb::AddEntity, 0, nullptr, values, errors);
}

int BRADM_Admin_Entity_Delete(BREMDM_Handle* model, int32_t type, const BREM_AttrList* keys,
                              ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::DeleteEntity, type, keys, nullptr, errors);
}

int BRADM_Admin_Entity_DeleteAll(BREMDM_Handle* model, int32_t type, const BREM_AttrList* filter,
                                 ERRLIB_ErrorStack* errors) {
  // The filter travels as values; DeleteAllEntities joins both lists, so either place would do.
  return executeOne(model, AdminVerb::DeleteAllEntities, type, nullptr, filter, errors);
}

int BRADM_Admin_Entity_AddKeyValues(BREMDM_Handle* model, int32_t type, const BREM_AttrList* keys,
                                    const BREM_AttrList* values, ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::AddValues, type, keys, values, errors);
}

int BRADM_Admin_Entity_DeleteKeyValues(BREMDM_Handle* model, int32_t type,
                                       const BREM_AttrList* keys, const BREM_AttrList* values,
                                       ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::DeleteValues, type, keys, values, errors);
}

int BRADM_Admin_Entity_ReplaceKeyValues(BREMDM_Handle* model, int32_t type,
                                        const BREM_AttrList* keys, const BREM_AttrList* values,
                                        ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::ReplaceValues, type, keys, values, errors);
}

int BRADM_Admin_Entity_FindKeyValues(BREMDM_Handle* model, int32_t type, const BREM_AttrList* keys,
                                     const BREM_AttrList* wanted, BREM_AttrList** result,
                                     ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::FindAttributes, type, keys, wanted, errors, result);
}

int BRADM_Admin_SrvcTemplate_CreateService(BREMDM_Handle* model, const BREM_AttrList* keys,
                                           const BREM_AttrList* values, ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::CreateServiceFromTemplate, kBREM_ENTITY_SERVICETEMPLATE, keys,
                    values, errors);
}

int BRADM_Admin_Save(BREMDM_Handle* model, const char* path, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model);
    // The path is made canonical first, so another spelling of the model's own path still gets the
    // check for a changed file.
    if (path && platform::canonicalPath(path) != model->path) return saveDataModelAs(*model, path);
    saveDataModel(*model);
  });
}

int BRADM_Admin_OSService_Create(BREMDM_Handle* model, const BREM_AttrList* keys,
                                 ERRLIB_ErrorStack* errors) {
  // The list has no Save, so the registration takes effect at once while edits to the model stay
  // in memory.
  return executeOne(model, AdminVerb::RegisterService, kBREM_ENTITY_SERVICE, keys, nullptr, errors);
}

int BRADM_Admin_OSService_Delete(BREMDM_Handle* model, const BREM_AttrList* keys,
                                 ERRLIB_ErrorStack* errors) {
  return executeOne(model, AdminVerb::UnregisterService, kBREM_ENTITY_SERVICE, keys, nullptr,
                    errors);
}

// There is one domain, so `values`, which names the domains to list, doesn't matter.
int BRADM_Admin_GetOSInfoAttrs(AdminVerb subVerb, const BREM_AttrList*, BREM_AttrList** result,
                               ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(result);
    // Collected apart, so that a refused sub-verb leaves `*result` as it was.
    AttributeList answer;
    describeMachine(subVerb, answer);
    append(answer, result);
  });
}

int BRADM_Admin_CheckVersion(int32_t protocolVersion, const BREM_AttrList* values,
                             ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors,
                              [&] { checkVersion(protocolVersion, AttributeList(values)); });
}
