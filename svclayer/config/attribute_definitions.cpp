// The built-in table of attributes. docs/service.md explains each row to administrators.
#include "svclayer/config/attribute_definitions.h"

#include <algorithm>

#include "platform/text.h"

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

constexpr auto kService = kBREM_ENTITY_SERVICE;
constexpr auto kDataSource = kBREM_ENTITY_DATASOURCE;
constexpr auto kMechanism = kBREM_ENTITY_MECHANISM;
using enum AttributeDefinition::Kind;

constexpr AttributeDefinition kAttributes[] = {
    {20, kService, "ServiceName", kText},
    {23, kService, "ServiceIdentification", kText},
    {30, kService, "ServiceDescription", kText},
    {41, kService, "ServiceLoggingPath", kPath},
    {42, kService, "ServiceLogging", kInteger, "1"},
    {53, kService, "ServiceConnectionModel", kChoice, "ThreadPool", kConnectionModels},
    {54, kService, "ServiceMessageFile", kPath},
    {76, kService, "ServiceAuthMethods", kList},
    {146, kService, "ServiceAdminAuthMethods", kList},
    {275, kService, "ServiceAdminKerberosPrincipal", kText},
    {276, kService, "ServiceKerberosPrincipal", kText},
    {280, kService, "ServiceIPPath", kPath},
    {281, kService, "ServiceIPSQLEngine", kText},
    {282, kService, "ServiceIPModule", kText},
    {286, kService, "ServiceIPLogOption", kChoice, "Disable All Tracing", kLogOptions},
    {287, kService, "ServiceIPLogJVM", kChoice, "Disable", kSwitch},
    {288, kService, "ServiceIPLogCLR", kChoice, "Disable", kSwitch},
    {289, kService, "ServiceIPConfigFile", kText},
    {297, kService, "ServiceIPSQLEngineVerboseLogLevel", kInteger, "0"},
    {298, kService, "ServiceJVMLocation", kPath},
    {300, kService, "ServiceJVMClassPath", kText},
    {301, kService, "ServiceJVMOptions", kText},

    // The engine's settings.
    {303, kService, nullptr, kInteger, "10000"},
    {304, kService, nullptr, kInteger, "32768"},
    {305, kService, nullptr, kPath},
    {306, kService, nullptr, kInteger, "10"},
    {307, kService, nullptr, kInteger, "5"},
    {308, kService, nullptr, kInteger, "50"},
    {309, kService, nullptr, kInteger, "64"},
    {310, kService, nullptr, kInteger, "0"},
    {311, kService, nullptr, kText, "lferror.bin"},
    {312, kService, nullptr, kInteger, "100"},
    {313, kService, nullptr, kText, "[Lumenforge IP]"},
    {314, kService, nullptr, kInteger, "10"},
    {315, kService, nullptr, kInteger, "0"},
    {316, kService, nullptr, kChoice, "Enable", kSwitch},
    {317, kService, nullptr, kInteger, "-1"},
    {318, kService, nullptr, kInteger, "-1"},
    {319, kService, nullptr, kInteger, "0"},
    {320, kService, nullptr, kInteger, "32768"},
    {321, kService, nullptr, kInteger, "0"},
    {322, kService, nullptr, kInteger, "0"},
    {323, kService, nullptr, kInteger, "4"},
    {324, kService, nullptr, kChoice, "Enable", kSwitch},
    {325, kService, nullptr, kText},
    {326, kService, nullptr, kText, "[Lumenforge SDK SQL Engine]"},
    {327, kService, nullptr, kText},
    {328, kService, nullptr, kInteger, "-1"},
    {329, kService, nullptr, kChoice, "Enable", kSwitch},
    {330, kService, nullptr, kChoice, "Disable", kSwitch},
    {331, kService, nullptr, kChoice, "Enable", kSwitch},
    {332, kService, nullptr, kInteger, "32768"},
    {333, kService, nullptr, kChoice, "Enable", kSwitch},
    {334, kService, nullptr, kInteger, "-1"},
    {335, kService, nullptr, kChoice, "Disable", kSwitch},

    // The settings of providers that are written in Java.
    {336, kService, nullptr, kInteger, "1000"},
    {337, kService, nullptr, kText, "LF_"},
    {338, kService, nullptr, kText},
    {339, kService, nullptr, kChoice, "Enable", kSwitch},
    {340, kService, nullptr, kInteger, "1000"},
    {341, kService, nullptr, kChoice, "Disable", kSwitch},
    {342, kService, nullptr, kChoice, "Disable", kSwitch},
    {343, kService, nullptr, kChoice, "Disable", kSwitch},

    {59, kDataSource, "DataSourceName", kText},
    {35, kDataSource, "DataSourceTSAsString", kBoolean, "0"},
    {37, kDataSource, "DataSourceTransactionIsolation", kChoice, "Not supported", kIsolations},
    {39, kDataSource, "DataSourceReadOnly", kChoice, "No", kReadOnlyModes},
    {65, kDataSource, "DataSourceSchemaFilter", kText},
    {66, kDataSource, "DataSourceTableTypeFilter", kText},
    {77, kDataSource, "DataSourceLogonMethod", kChoice, "OSIntegrated", kLogonMethods},
    {219, kDataSource, "DataSourceProviderTypesFile", kPath},
    {220, kDataSource, "DataSourceProviderTypesSection", kText, "Default"},
    {224, kDataSource, "DataSourceLogoffBehaviour", kChoice, "", kLogoffBehaviours},
    {236, kDataSource, "DataSourceDescribeParam", kChoice, "Enabled", kDescribeModes},
    {244, kDataSource, "DataSourceBatchProcessing", kChoice, "Emulated", kBatchModes},
    {253, kDataSource, "DataSourceKeysetName", kText},
    {254, kDataSource, "DataSourceKeysetSize", kInteger, "0"},
    {255, kDataSource, "DataSourceKeysetOptions", kInteger, "0"},
    {260, kDataSource, "DataSourceKeysetDataType", kText, "SQL_VARCHAR"},
    {283, kDataSource, "DataSourceIPType", kText, "DAMIP"},
    {284, kDataSource, "DataSourceIPSchemaPath", kPath},
    {290, kDataSource, "DataSourceIPProperties", kText},
    {292, kDataSource, "DataSourceQueryTimeout", kInteger, "0"},
    {294, kDataSource, "DataSourceIPClass", kText},

    // Read by the ODBC driver, which has its own defaults.
    {29, kDataSource, "DataSourceWorkArounds", kInteger},
    {36, kDataSource, "DataSourceCurrentCatalog", kText},
    {69, kDataSource, "DataSourceWorkArounds2", kInteger},
    {70, kDataSource, "DataSourceCvkStaticCursorLongColBuffLen", kInteger},
    {71, kDataSource, "DataSourceFetchNextOnly", kInteger},
    {72, kDataSource, "DataSourceBlockFetchForUpdate", kInteger},
    {142, kDataSource, "DataSourceFixCharTrim", kInteger},
    {175, kDataSource, "DataSourceLimitCursorColumnsize", kInteger},
    {195, kDataSource, "DataSourceGetOutputParams", kInteger},
    {196, kDataSource, "DataSourceEnableDescribeParam", kInteger},
    {237, kDataSource, "DataSourceTransliterationWorkaroundServer", kInteger},
    {238, kDataSource, "DataSourceLimitParameterBindSize", kInteger},
    {239, kDataSource, "DataSourceWABadParamDescribe54", kInteger},
    {271, kDataSource, "DataSourceMSAccessWorkaroundCreateParams", kInteger},
    {272, kDataSource, "DataSourcePadBlanksUpToColumnSizeInBytes", kInteger},
    {291, kDataSource, "DataSourceCustomProperties", kText},
    {299, kDataSource, "DataSourceDisableStaticCursor", kInteger},

    {166, kMechanism, "MechanismName", kText},
    {167, kMechanism, "MechanismProviderName", kText},
    {168, kMechanism, "MechanismProviderMechanism", kText},
    {169, kMechanism, "MechanismLoadType", kInteger, "1"},
    {170, kMechanism, "MechanismLocator", kText},
    {171, kMechanism, "MechanismInitRoutine", kText},
};

constexpr uint32_t kServiceKeys[] = {kBREM_ATTRIB_BREMSERVICE_NAME};
constexpr uint32_t kDataSourceKeys[] = {kBREM_ATTRIB_BREMSERVICE_NAME,
                                        kBREM_ATTRIB_BREMDATASOURCE_NAME};
constexpr uint32_t kMechanismKeys[] = {kBREM_ATTRIB_BREMVGSSMECH_NAME};

constexpr EntityDefinition kEntities[] = {
    {kService, "Service", kServiceKeys},
    {kDataSource, "DataSource", kDataSourceKeys},
    {kMechanism, "Mechanism", kMechanismKeys},
};

template <typename Row, size_t count, typename Test>
const Row* findRow(const Row (&rows)[count], Test test) {
  const Row* found = std::ranges::find_if(rows, test);
  return found == std::end(rows) ? nullptr : found;
}

auto named(std::string_view name) {
  return [name](const auto& row) { return row.name && platform::equalsIgnoreCase(row.name, name); };
}

}  // namespace

const Choice* AttributeDefinition::choice(std::string_view text) const {
  for (const Choice& each : choices)
    if (platform::equalsIgnoreCase(text, each.text)) return &each;
  return nullptr;
}

bool EntityDefinition::holds(const AttributeDefinition& attribute) const {
  return attribute.owner == type || std::ranges::count(keys, attribute.id) > 0;
}

std::span<const AttributeDefinition> attributeDefinitions() { return kAttributes; }
std::span<const EntityDefinition> entityDefinitions() { return kEntities; }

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

}  // namespace svclayer
