// Reading configuration files.
#include "svclayer/config/data_model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "platform/file.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {
namespace {

// Writes small configuration texts to a temporary file, opens them through the C functions, and
// checks either the entities that come out or the error that was recorded. The fixture owns the
// folder, the error stack and the model, so a test calls `open` first and then looks things up
// with `find` or in the model itself.
const std::string kHead = "[DataModel]\nVersion=1536\n";

// A test may open one file successfully: another success would overwrite `model`, and the
// destructor frees just the last.
struct DataModel : testing::Test {
  ~DataModel() override { BREMDM_Destroy(model, nullptr); }
  bool open(const std::string& text) {
    return BREMDM_INI_Open(&model, folder.write("m.ini", text).c_str(), errors.get()) == 0;
  }
  // Gives null when nothing matches and also when several entities do, so a test can check for
  // ambiguity. The reason is dropped, as no error stack is passed.
  const BRADM_Entity* find(int32_t type, const AttributeList& wanted) {
    const BRADM_Entity* entity = nullptr;
    BREMDM_FindUniqueEntity(model, type, wanted.get(), &entity, nullptr);
    return entity;
  }

  platform::TemporaryFolder folder;
  Owned<ERRLIB_ErrorStack> errors = makeErrorStack();
  BREMDM_Handle* model = nullptr;
};

TEST_F(DataModel, SectionsBecomeEntitiesBesideTheBuiltInDefinitions) {
  // Attributes are written here by name, in either case, or by number: 76 and ServiceAuthMethods
  // are one attribute, which gets the values A and B. The data sources share their header and
  // service, and differ in attribute 59.
  ASSERT_TRUE(
      open(kHead +
           "; a comment\n[service_7] ; too\nSERVICENAME = s\n76=A\n42=0x7F\nServiceAuthMethods=B\n"
           "[DataSource_0]\n20=s\n59=one\n35=yes\n[DataSource_0]\n20=s\n59=two\n"));
  EXPECT_EQ(BREMDM_GetDmVersion(model), 1536);
  const BRADM_Entity* service = find(kBREM_ENTITY_SERVICE, AttributeList().add(20, "s"));
  ASSERT_TRUE(service);
  EXPECT_STREQ(BREM_Attr_GetString(BRADM_Entity_FindAttr(service, 76, 1)), "B");
  EXPECT_EQ(service->attributes.integer(42), 127);
  // Both data sources have s as attribute 20, so this search isn't unique and finds nothing; the
  // next one adds 59 to its search instead and does.
  EXPECT_FALSE(find(kBREM_ENTITY_DATASOURCE, AttributeList().add(20, "s")));
  EXPECT_TRUE(BREM_Attr_GetBoolean(
      BRADM_Entity_FindAttr(find(kBREM_ENTITY_DATASOURCE, AttributeList().add(59, "one")), 35, 0)));

  // The built-in definitions are searched like other entities: attribute 1 holds the number, 2 the
  // name, and 6 the words allowed as a value, of which Select is the second.
  const BRADM_Entity* readOnly = find(kBREM_ENTITY_ATTRIBUTEDEFINITION, AttributeList().add(1, 39));
  EXPECT_STREQ(BREM_Attr_GetString(BRADM_Entity_FindAttr(readOnly, 2, 0)), "DataSourceReadOnly");
  EXPECT_STREQ(BREM_Attr_GetString(BRADM_Entity_FindAttr(readOnly, 6, 1)), "Select");
  const BRADM_Entity* type =
      find(kBREM_ENTITY_TYPEDEFINITION, AttributeList().add(7, kBREM_ENTITY_DATASOURCE));
  EXPECT_EQ(BREM_Attr_GetInteger(BRADM_Entity_FindAttr(type, 12, 1)), 59);
}

TEST_F(DataModel, AFaultNamesItsFileAndLine) {
  const std::string service = kHead + "[Service_0]\nServiceName=s\n";
  const struct {
    std::string text;
    uint32_t message;
    std::string detail;
  } cases[] = {
      {"", kBREMDM_ERR_VERSION, "1: the section [DataModel]"},
      {"[DataModel]\n\nVersion=1535", kBREMDM_ERR_VERSION, "3: Version is 1535"},
      {"Version=1536", kBREMDM_ERR_SYNTAX, "1: expected"},
      {service + "[Service_1", kBREMDM_ERR_SYNTAX, "5: expected"},
      {service + "[Template_0]", kBREMDM_ERR_SYNTAX, "5: unknown section [Template_0]"},
      {service + "[Service]", kBREMDM_ERR_SYNTAX, "5: unknown section"},
      {service + "ServiceAuthMethod=x", kBREMDM_ERR_UNKNOWN_ATTRIBUTE,
       "5: a Service has no attribute ServiceAuthMethod"},
      {service + "DataSourceReadOnly=Select", kBREMDM_ERR_UNKNOWN_ATTRIBUTE,
       "5: a Service has no attribute"},
      {service + "ServiceLogging=4294967296", kBREMDM_ERR_SYNTAX,
       "5: ServiceLogging must be an integer"},
      {service + "[DataSource_0]\n35=perhaps", kBREMDM_ERR_SYNTAX, "6: 35 must be 1 or 0"},
      {service + "[DataSource_0]\n39=Yes", kBREMDM_ERR_SYNTAX, "6: 39 must be one of No, Select, "},
      {service + "[DataSource_0]\n77=DBMSLogin", kBREMDM_ERR_SYNTAX, "6: 77 must be one of "},
      {service + "ServiceAuthMethods=", kBREMDM_ERR_SYNTAX, "5: ServiceAuthMethods must name"},
      {service + "76=" + '\0', kBREMDM_ERR_SYNTAX, "5: 76 must not hold a zero byte"},
      {service + "[Service_1] 76=A\n20=t", kBREMDM_ERR_SYNTAX, "5: only a comment may follow"},
      {service + "[DataSource_0]\n20=s", kBREMDM_ERR_MISSING_KEY,
       "5: [DataSource_0] needs a DataSourceName"},
      {service + "[Service_1]\n20=s", kBREMDM_ERR_DUPLICATE_ENTITY,
       "5: [Service_1] repeats the name s"},
  };
  for (const auto& each : cases) {
    ASSERT_FALSE(open(each.text)) << each.text;
    const auto error = takeFirstError(errors.get());
    EXPECT_EQ(error->Id, each.message) << each.text;
    EXPECT_THAT(error->Params,
                testing::StartsWith(folder.pathOf("m.ini") + ", line " + each.detail));
  }
  // 5 << 20 makes 5242880 empty lines, so the size is refused before the missing [DataModel] is,
  // and the message has no line number.
  EXPECT_FALSE(open(std::string(5 << 20, '\n')));
  EXPECT_EQ(takeFirstError(errors.get())->Params, folder.pathOf("m.ini") + ": File too large");
}

TEST_F(DataModel, EveryAttributeHasItsOwnNumberAndIsDocumented) {
  ASSERT_TRUE(open(kHead));
  std::set<int32_t> numbers;
  const std::string documentation = platform::readFile(SOURCE_FOLDER "/docs/settings.md");
  for (const BRADM_Entity& entity : model->definitions.get()) {
    if (entity.type != kBREM_ENTITY_ATTRIBUTEDEFINITION) continue;
    const std::string name = entity.attributes.text(kBREM_ATTRIB_ATTRIBUTENAME);
    const int32_t number = entity.attributes.integer(kBREM_ATTRIB_ATTRIBUTEID);
    EXPECT_TRUE(numbers.insert(number).second) << name << " has the number of another: " << number;
    // For number 39 the row starts with the number and then `DataSourceReadOnly`; an attribute
    // without a name is looked up by its number alone.
    const std::string row =
        "| " + std::to_string(number) + " | " + (name.empty() ? "" : "`" + name + "`");
    EXPECT_NE(documentation.find(row), std::string::npos) << row;
  }
}

}  // namespace
}  // namespace svclayer
