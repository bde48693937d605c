// Makes the table of definitions from attributes.inc, and describes it in entities.
#include "svclayer/config/attribute_definitions.h"

#include <algorithm>

#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/mechanisms.h"

namespace svclayer {
namespace {

constexpr Choice kSwitch[] = {{"Enable", 1}, {"Disable", 0}};
constexpr Choice kConnectionModels[] = {
    {"ThreadPool", 0}, {"Process/Connection", 1}, {"Thread/Connection", 2}};
constexpr Choice kLogOptions[] = {{"Disable All Tracing", 0},
                                  {"Enable Error Tracing", 1},
                                  {"Enable Major Events Tracing", 2},
                                  {"Enable Full Tracing", 3},
                                  {"Enable Verbose Tracing", 4}};
constexpr Choice kIsolations[] = {{"Not supported", 0},
                                  {"Uncommitted", 1},
                                  {"Committed", 2},
                                  {"RepeatableRead", 4},
                                  {"Serializable", 8}};
constexpr Choice kReadOnlyModes[] = {
    {"No", 0}, {"Select", 1}, {"Select and batches", 2}, {"DBMS", 3}};
constexpr Choice kLogonMethods[] = {{"DBMSLogon(UID,PWD)", 1},
                                    {"DBMSLogon(DBUID,DBPWD)", 2},
                                    {"OSIntegrated", 3},
                                    {"Anonymous", 4}};
constexpr Choice kLogoffBehaviours[] = {{"COMMIT", 1}, {"ROLLBACK", 2}};
constexpr Choice kDescribeModes[] = {{"Disabled", 0}, {"Enabled", 1}, {"Deferred", 2}};
constexpr Choice kBatchModes[] = {{"Emulated", 0}, {"Native", 1}};
constexpr Choice kGlobalIds[] = {{"KOSGlobal", 0}};
constexpr Choice kAccessRules[] = {{"DENY", 0}, {"PERMIT", 1}};
constexpr const char* kTraceBits[] = {"Fatal errors", "Errors",      "Warnings",   "Informational",
                                      "Debugging",    "CVP Packets", "CVP Request"};

// The words of attributes.inc.
constexpr uint32_t kService = 1 << kBREM_ENTITY_SERVICE;
constexpr uint32_t kProfile = 1 << kBREM_ENTITY_PROFILE;
constexpr uint32_t kProfileEntry = 1 << kBREM_ENTITY_PROFILEENTRY;
constexpr uint32_t kDataSource = 1 << kBREM_ENTITY_DATASOURCE;
constexpr uint32_t kGlobal = 1 << kBREM_ENTITY_KOSGLOBAL;
constexpr uint32_t kInterface = 1 << kBREM_ENTITY_RDXINTERFACE;
constexpr uint32_t kUserMap = 1 << kBREM_ENTITY_UIDMAP;
constexpr uint32_t kMechanism = 1 << kBREM_ENTITY_MECHANISM;
constexpr char kGeneral[] = "General", kLogging[] = "Logging", kSecurity[] = "Security",
               kProvider[] = "Provider", kEngine[] = "Engine", kJava[] = "Java";
constexpr const char* kDriver = kDriverGroup;

bool anyValue(std::string_view) { return true; }
bool noValue(std::string_view) { return false; }

// A name without a folder never means another library here; see Settings::text.
bool ownLibrary(std::string_view value) {
  const std::string folder(platform::folderOf(value));
  return value.empty() || ((value.find('/') == value.npos ||
                            platform::canonicalPath(folder) == platform::ownLibraryFolder()) &&
                           platform::isFile(ownLibraryNamed(value)));
}

// Our libraries also have functions that would load another, or overwrite a file.
bool ownMechanism(std::string_view value) {
  return value == kAnonymousRoutine || value == kKerberosRoutine || value == kPasswordRoutine;
}

// A distributed data source reaches into the user's other ones.
bool storeOrDataFiles(std::string_view value) {
  return value.empty() || platform::equalsIgnoreCase(value, kBuiltInStore) ||
         platform::equalsIgnoreCase(value, kModuleProvider);
}

// Of the trace's bits, those for failures. The others would send the user's statements to the
// system's log.
bool failuresOnly(std::string_view value) {
  return value.empty() || (value.size() == 1 && value[0] >= '0' && value[0] <= '7');
}

bool anyButJava(std::string_view value) { return value != kJavaIdentification; }

using enum AttributeDefinition::Kind;
using Range = AttributeDefinition::Range;

constexpr AttributeDefinition kAttributes[] = {
#define ATTRIBUTE(constant, number, itsOwners, harmless, itsName, itsKind, itsGroup, ...) \
  {.id = constant,                                                                        \
   .owners = itsOwners,                                                                   \
   .isHarmless = harmless,                                                                \
   .name = itsName,                                                                       \
   .kind = itsKind,                                                                       \
   .group = itsGroup,                                                                     \
   __VA_ARGS__},
#include "svclayer/config/attributes.inc"
#undef ATTRIBUTE
};

constexpr uint32_t kServiceKeys[] = {kBREM_ATTRIB_BREMSERVICE_NAME};
constexpr uint32_t kProfileKeys[] = {kBREM_ATTRIB_PROFILEID};
constexpr uint32_t kProfileEntryKeys[] = {kBREM_ATTRIB_PROFILEID, kBREM_ATTRIB_PROFILEENTRYEVENTID,
                                          kBREM_ATTRIB_PROFILEENTRYDESTINATION};
constexpr uint32_t kTemplateKeys[] = {kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION};
constexpr uint32_t kDataSourceKeys[] = {kBREM_ATTRIB_BREMSERVICE_NAME,
                                        kBREM_ATTRIB_BREMDATASOURCE_NAME};
constexpr uint32_t kGlobalKeys[] = {kBREM_ATTRIB_KOS_GLOBALID};
constexpr uint32_t kInterfaceKeys[] = {kBREM_ATTRIB_KOS_SERVICERDXINTERFACEID};
constexpr uint32_t kUserMapKeys[] = {kBREM_ATTRIB_KOS_SERVICEUIDMAP};
constexpr uint32_t kMechanismKeys[] = {kBREM_ATTRIB_BREMVGSSMECH_NAME};

constexpr EntityDefinition kEntities[] = {
    {kBREM_ENTITY_SERVICE, "Service", kServiceKeys},
    {kBREM_ENTITY_PROFILE, "Profile", kProfileKeys},
    {kBREM_ENTITY_PROFILEENTRY, "ProfileEntry", kProfileEntryKeys},
    {kBREM_ENTITY_SERVICETEMPLATE, "ServiceTemplate", kTemplateKeys},
    {kBREM_ENTITY_DATASOURCE, "DataSource", kDataSourceKeys},
    {kBREM_ENTITY_KOSGLOBAL, "KOSGlobal", kGlobalKeys},
    {kBREM_ENTITY_RDXINTERFACE, "RDXInterface", kInterfaceKeys},
    {kBREM_ENTITY_UIDMAP, "UIDMap", kUserMapKeys},
    {kBREM_ENTITY_MECHANISM, "Mechanism", kMechanismKeys},
};

// What only the service that is made from a template has.
constexpr uint32_t kNotInTemplates[] = {kBREM_ATTRIB_BREMSERVICE_NAME,
                                        kBREM_ATTRIB_BREMSERVICE_CONNECTINFO,
                                        kBREM_ATTRIB_BREMDATASOURCE_NAME};

constexpr int32_t kLongestName = 64;
constexpr int32_t kLongestText = 4096;

template <typename Row, size_t count, typename Test>
const Row* findRow(const Row (&rows)[count], Test test) {
  const Row* found = std::ranges::find_if(rows, test);
  return found == std::end(rows) ? nullptr : found;
}

auto named(std::string_view name) {
  return [name](const auto& row) { return platform::equalsIgnoreCase(row.name, name); };
}

int32_t sizeOf(const AttributeDefinition& attribute) {
  if (attribute.type() != kBREM_TYPE_STRING) return sizeof(int32_t);
  return attribute.kind == kName || attribute.kind == kUpperCaseName ? kLongestName : kLongestText;
}

void describeValidation(const AttributeDefinition& attribute,
                        const std::vector<std::string>& mechanisms, AttributeList& list) {
  const auto allow = [&](const std::string& text) {
    list.add(kBREM_ATTRIB_ATTRIBUTEALLOWEDTEXT, text);
  };
  if (attribute.range) {
    list.add(kBREM_ATTRIB_ATTRIBUTEVALIDATION, kBREM_VALIDATION_RANGE)
        .add(kBREM_ATTRIB_ATTRIBUTEALLOWEDINTEGER, attribute.range->lowest)
        .add(kBREM_ATTRIB_ATTRIBUTEALLOWEDINTEGER, attribute.range->highest);
  } else if (!attribute.bitNames.empty()) {
    list.add(kBREM_ATTRIB_ATTRIBUTEVALIDATION, kBREM_VALIDATION_BITS);
    std::ranges::for_each(attribute.bitNames, allow);
  } else if (attribute.kind == kChoice) {
    list.add(kBREM_ATTRIB_ATTRIBUTEVALIDATION, kBREM_VALIDATION_LIST);
    std::ranges::for_each(attribute.choices, allow, &Choice::text);
  } else if (attribute.kind == kMechanismName) {
    list.add(kBREM_ATTRIB_ATTRIBUTEVALIDATION, kBREM_VALIDATION_LIST);
    std::ranges::for_each(mechanisms, allow);
  } else if (attribute.kind == kUpperCaseName) {
    list.add(kBREM_ATTRIB_ATTRIBUTEVALIDATION, kBREM_VALIDATION_UPPERCASE);
  }
}

}  // namespace

const Choice* AttributeDefinition::choice(std::string_view text) const {
  for (const Choice& each : choices)
    if (platform::equalsIgnoreCase(text, each.text)) return &each;
  return nullptr;
}

bool EntityDefinition::holds(const AttributeDefinition& attribute) const {
  if (type != kBREM_ENTITY_SERVICETEMPLATE) return attribute.owners >> type & 1;
  return (attribute.owners & (kService | kDataSource)) &&
         std::ranges::count(kNotInTemplates, attribute.id) == 0;
}

std::string ownLibraryNamed(std::string_view path) {
  return platform::joinPath(platform::ownLibraryFolder(),
                            platform::sharedLibraryName(platform::fileNameOf(path)));
}

const AttributeDefinition* findAttributeDefinition(uint32_t id) {
  return findRow(kAttributes, [id](const auto& row) { return row.id == id; });
}

const AttributeDefinition* findAttributeDefinition(std::string_view name) {
  return findRow(kAttributes, named(name));
}

const EntityDefinition* findEntityDefinition(int32_t type) {
  return findRow(kEntities, [type](const auto& row) { return row.type == type; });
}

const EntityDefinition* findEntityDefinition(std::string_view name) {
  return findRow(kEntities, named(name));
}

std::vector<BRADM_Entity> describeDefinitions(std::vector<std::string> mechanisms) {
  if (mechanisms.empty()) {
    mechanisms = {kAnonymousMechanism, kKerberosMechanism};
    mechanisms.insert(mechanisms.end(), std::begin(kPasswordMechanisms),
                      std::end(kPasswordMechanisms));
  }
  mechanisms.emplace_back(kIntegratedMechanism);

  std::vector<BRADM_Entity> entities;
  for (const AttributeDefinition& attribute : kAttributes) {
    AttributeList list;
    list.add(kBREM_ATTRIB_ATTRIBUTEID, attribute.id)
        .add(kBREM_ATTRIB_ATTRIBUTENAME, attribute.name)
        .add(kBREM_ATTRIB_ATTRIBUTETYPE, attribute.type())
        .add(kBREM_ATTRIB_ATTRIBUTESIZE, sizeOf(attribute))
        .add(kBREM_ATTRIB_ATTRIBUTECARDINALITY, attribute.isRepeated ? "*" : "?")
        .add(kBREM_ATTRIB_ATTRIBUTEGROUP, attribute.group);
    describeValidation(attribute, mechanisms, list);
    entities.push_back({kBREM_ENTITY_ATTRIBUTEDEFINITION, std::move(list)});
  }
  for (const EntityDefinition& entity : kEntities) {
    AttributeList list;
    list.add(kBREM_ATTRIB_ENTITYTYPE, entity.type).add(kBREM_ATTRIB_ENTITYNAME, entity.name);
    for (uint32_t key : entity.keys) list.add(kBREM_ATTRIB_ENTITYATTRIBUTES, key);
    for (const AttributeDefinition& attribute : kAttributes)
      if (entity.holds(attribute) && std::ranges::count(entity.keys, attribute.id) == 0)
        list.add(kBREM_ATTRIB_ENTITYATTRIBUTES, attribute.id);
    for (uint32_t key : entity.keys) list.add(kBREM_ATTRIB_ENTITYPKATTRIBUTES, key);
    entities.push_back({kBREM_ENTITY_TYPEDEFINITION, std::move(list)});
  }
  return entities;
}

}  // namespace svclayer
