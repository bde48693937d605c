// What of the administration client no command of lfcla reaches: internal handles, the rules of
// lists, and profiles as they are stored.
#include <gmock/gmock.h>

#include "admin/client/attribute_information.h"
#include "admin/client/event_trace.h"
#include "admin/client/monitoring.h"
#include "admin/client/profile_generator.h"
#include "admin/client/service_control.h"
#include "platform/file.h"

namespace admin {
namespace {

using enum BRADMCLT_Result;
using testing::ElementsAre;

constexpr uint32_t kName = kBREM_ATTRIB_BREMSERVICE_NAME, kUsers = kBREM_ATTRIB_BREMSERVICE_USERACL;

// In one order, whatever theirs.
std::multiset<std::string> contentOf(const Entities& entities) {
  std::multiset<std::string> lines;
  for (const BRADM_Entity& entity : entities) {
    std::map<uint32_t, std::string> values;
    for (const BREM_Attr* value : entity.attributes)
      values[value->id] += BREM_Attr_GetString(value) + std::to_string(BREM_Attr_GetInteger(value));
    lines.insert(testing::PrintToString(values));
  }
  return lines;
}

class Client : public testing::Test {
 protected:
  Client() {
    const std::string text = platform::readFile(SOURCE_FOLDER "/admin/manager/bremdm.ini");
    EXPECT_EQ(BRADMCLT_Admin_OpenConfigFile(file, folder.write("bremdm.ini", text)), Success);
    BRADMCLT_Admin_CreateInternal(copy);
    for (int32_t type = 0; type <= kBREM_ENTITY_DATASOURCE; ++type)
      BRADMCLT_Admin_Internal_SetList(copy, type, all(file, type));
  }

  static Entities all(BRADMCLT_Admin& admin, int32_t type) {
    Entities found;
    EXPECT_EQ(BRADMCLT_Admin_FindEntities(admin, nullptr, type, found, true), Success);
    return found;
  }

  // Writes the set as profile 0 of the file, and gives its entries.
  Entities store(const PROFGEN_CounterSet& set) {
    PROFGEN_Generator generator;
    PROFGEN_CounterSet_Apply(generator, set);
    BRADMCLT_AdminList list;
    PROFGEN_Profile_Write(generator, 0, file, list);
    EXPECT_EQ(BRADMCLT_Admin_Execute(file, list), Success);
    return all(file, kBREM_ENTITY_PROFILEENTRY);
  }
  static std::string enabledIn(const Entities& entries, const PROFGEN_CounterSet& set) {
    PROFGEN_Generator generator;
    PROFGEN_Profile_Load(generator, 0, entries);
    std::string flags = flagsOf(PROFGEN_CounterSet_FromProfile(generator, set));
    PROFGEN_Clear(generator);
    EXPECT_TRUE(generator.actions.empty());
    return flags;
  }
  static std::string flagsOf(const PROFGEN_CounterSet& set) {
    std::string flags;
    for (const PROFGEN_Entry& entry : set.entries) flags += "01"[entry.enabled];
    return flags;
  }
  static std::vector<std::string> actionsAt(const Entities& entries, int32_t event) {
    const BRADM_Entity* entry =
        findEntity(entries, AttributeList().add(kBREM_ATTRIB_PROFILEENTRYEVENTID, event));
    std::vector<std::string> texts;
    for (const BREM_Attr* text : valuesOf(entry->attributes, kBREM_ATTRIB_PROFILEEVENTACTION))
      texts.push_back(BREM_Attr_GetString(text));
    return texts;
  }

  const platform::TemporaryFolder folder;
  BRADMCLT_Admin file, copy;
};

TEST_F(Client, OneListDoesTheSameToAWorkingCopyAsToTheFile) {
  const AttributeList one = ServiceNames{"One"}.keys(), two = ServiceNames{"Two"}.keys();
  const AttributeList users = AttributeList().add(kUsers, "anna").add(kUsers, "ben");
  BRADMCLT_AdminList list;
  for (const auto& [service, source] : {std::pair(&one, "DataFiles"), {&two, "DataFiles"}})
    BRADMCLT_Admin_SrvcTemplate_CreateService(
        copy, &list, AttributeList().add(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION, source),
        AttributeList(*service)
            .add(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO, "tcp://a.2000")
            .add(kBREM_ATTRIB_BREMLF_IPTYPE, "Other"));
  for (const BREM_Attr* user : users)
    BRADMCLT_Admin_Entity_AddKeyValues(copy, &list, kBREM_ENTITY_SERVICE, one, user);
  BRADMCLT_Admin_Entity_ReplaceKeyValues(copy, &list, kBREM_ENTITY_SERVICE, one,
                                         *AttributeList().add(kUsers, "cleo").begin(), 1);
  BRADMCLT_Admin_Entity_DeleteKeyValues(copy, &list, kBREM_ENTITY_SERVICE, one, kUsers, 0);
  BRADMCLT_Admin_Entity_DeleteAll(copy, &list, kBREM_ENTITY_DATASOURCE, two);
  BRADMCLT_Admin_Entity_Delete(copy, &list, kBREM_ENTITY_SERVICE, two);
  BRADMCLT_Admin_Entity_Add(copy, &list, kBREM_ENTITY_SERVICE, AttributeList().add(kName, "Three"));
  ASSERT_EQ(BRADMCLT_Admin_Execute(copy, list), Success);
  ASSERT_EQ(BRADMCLT_Admin_Execute(file, list), Success);
  for (const int32_t type : {kBREM_ENTITY_SERVICE, kBREM_ENTITY_DATASOURCE})
    EXPECT_EQ(contentOf(all(copy, type)), contentOf(all(file, type)));
  EXPECT_STREQ(all(copy, kBREM_ENTITY_SERVICE).at(0).attributes.text(kUsers), "cleo");
  AttributeList found;
  EXPECT_EQ(BRADMCLT_Admin_Entity_FindKeyValues(file, nullptr, kBREM_ENTITY_SERVICE, one, found),
            Success);
  EXPECT_STREQ(found.text(kUsers), "cleo");

  Entities* none;
  EXPECT_EQ(BRADMCLT_Admin_Internal_GetList(copy, kBREM_ENTITY_UIDMAP, none), Failed);
  EXPECT_EQ(BRADMCLT_Admin_Entity_Delete(copy, nullptr, kBREM_ENTITY_SERVICE, two), EntityNotFound);
  EXPECT_EQ(
      BRADMCLT_Admin_Entity_DeleteKeyValues(copy, nullptr, kBREM_ENTITY_SERVICE, one, kUsers, 1),
      AttributeNotFound);
}

TEST_F(Client, AListThatFailsHalfwayChangesAndDeliversNothing) {
  BRADMCLT_AdminList list;
  Entities found;
  BRADMCLT_Admin_Entity_Add(file, &list, kBREM_ENTITY_SERVICE, ServiceNames{"One"}.keys());
  BRADMCLT_Admin_FindEntities(file, &list, kBREM_ENTITY_SERVICE, found, true);
  BRADMCLT_Admin_Entity_Delete(file, &list, kBREM_ENTITY_SERVICE, ServiceNames{"Two"}.keys());
  EXPECT_EQ(BRADMCLT_Admin_Execute(file, list), EntityNotFound);
  EXPECT_EQ(list.records()[2].resultCode, int32_t(EntityNotFound));
  EXPECT_THAT(BRADMCLT_Admin_GetErrors(file).at(0).parameter, testing::HasSubstr("Two"));
  EXPECT_TRUE(found.empty() && all(file, kBREM_ENTITY_SERVICE).empty());
}

TEST_F(Client, AMonitorTreeIsWalkedDownToAStatement) {
  const svclayer::TreePointer tree = svclayer::makeTree();
  TREE_Node* node = BRADMCLT_Tree_GetRoot(tree.get());
  for (const char* name : {"Services", "One", "Sessions", "3", "Statements", "7", "Text"})
    ASSERT_EQ(TREE_Node_Add(tree.get(), node, nullptr, name, &node), kTREE_OK);
  EXPECT_EQ(BRADMCLT_Tree_FindStatement(tree.get(), {"One"}, 3, 7), node->parent);
  EXPECT_EQ(BRADMCLT_Tree_FindStatementChild(tree.get(), {"One"}, 3, 7, "Text"), node);
  EXPECT_EQ(BRADMCLT_Tree_FindStatementChild(tree.get(), {"One"}, 3, 8, "Text"), nullptr);

  BRADMCLT_MonitorList list;
  EXPECT_EQ(BRADMCLT_Monitor_QueryObject(file, &list, tree.get(), node), Success);
  EXPECT_EQ(list.records().size(), 1u);
}

TEST_F(Client, HandlesRefuseWhatIsNotTheirs) {
  const svclayer::TreePointer tree = svclayer::makeTree();
  BRADMCLT_Admin closed;
  BRADMCLT_EvLog trace;
  AttributeList answer;
  bool isActive;
  EXPECT_EQ(BRADMCLT_Admin_Save(closed, nullptr), InvalidHandle);
  EXPECT_EQ(BRADMCLT_Admin_Save(copy, nullptr), InvalidArgument);
  EXPECT_EQ(BRADMCLT_Manag_ServicePing(copy, nullptr, {"One"}, isActive), InvalidArgument);
  EXPECT_EQ(BRADMCLT_Monitor_QueryRoot(file, nullptr, tree.get(), true), InvalidArgument);
  EXPECT_EQ(BRADMCLT_Monitor_QueryServices(file, nullptr, tree.get(), true), NoSuchNode);
  EXPECT_EQ(BRADMCLT_Admin_GetServicePortDefault(file, nullptr, nullptr, answer), InvalidArgument);
  EXPECT_EQ(BRADMCLT_EvLog_OpenFile(trace, folder.pathOf("none")), CannotOpenTrace);
  EXPECT_EQ(BRADMCLT_EvLog_Rewind(trace, nullptr), InvalidEventLog);
  EXPECT_EQ(
      BRADMCLT_Admin_OpenConfigFile(closed, folder.write("old", "[DataModel]\nVersion=1535\n")),
      WrongVersion);
  EXPECT_EQ(BRADMCLT_Admin_GetOSInfo(file, nullptr, AdminVerb::ListGroups, {}, answer), Success);
  EXPECT_FALSE(answer.empty());
  EXPECT_EQ(BRADMCLT_Admin_GetOSInfo(file, nullptr, AdminVerb::ListUsers, {}, answer), Success);
  EXPECT_EQ(answer.text(kBREM_OSATTRIB_USER), std::string_view("root"));

  BRADMCLT_MonitorList list;
  while (BRADMCLT_Monitor_QueryRoot(file, &list, tree.get(), false) == Success) continue;
  EXPECT_EQ(list.records().size(), 32767u);
}

TEST(RemoteLists, TheFirstFailingRecordCountsWhateverTheVerbSays) {
  using odbc::middleware::Status;
  struct Record {
    int32_t resultCode;
  };
  const auto outcome = [](Status status, std::vector<int32_t> codes) {
    Record records[3];
    const auto verb = [&] {
      for (size_t i = 0; i < codes.size(); ++i) records[i] = {codes[i]};
      return status;
    };
    return sendRecords<Record>(records, RequestFailed, verb,
                               [](const Record& record) { return record.resultCode == 1; });
  };
  EXPECT_EQ(outcome(Status::Success, {0, 1, 0}), Success);
  EXPECT_EQ(outcome(Status::Success, {1, 49, 31}), FileChanged);
  EXPECT_EQ(outcome(Status::Error, {0, 31}), EntityNotFound);
  EXPECT_EQ(outcome(Status::Error, {0, 0, 0}), RequestFailed);
  EXPECT_EQ(outcome(Status::Success, {0, 0}), RequestFailed);
}

TEST_F(Client, EveryCounterSetReadsBackAsItWasWritten) {
  std::vector<size_t> sizes;
  for (const auto sets : {PROFGEN_MonitoringDescriptors(), PROFGEN_EventTraceDescriptors()}) {
    for (PROFGEN_CounterSet set : sets) {
      sizes.push_back(set.entries.size());
      for (const size_t step : {1, 2, 3, 100}) {
        for (size_t i = 0; i < set.entries.size(); ++i)
          set.entries[i].enabled = (i + 1) % step == 0;
        EXPECT_EQ(enabledIn(store(set), set), flagsOf(set)) << set.name;
      }
    }
  }
  EXPECT_THAT(sizes, ElementsAre(38, 38, 39, 0, 28, 28));
}

TEST_F(Client, ActionsAreStoredInTheirFormAndOrder) {
  PROFGEN_CounterSet set = PROFGEN_MonitoringDescriptors()[1];
  for (size_t i = 0; i < set.entries.size(); ++i) set.entries[i].enabled = i < 5 || i == 12;
  Entities entries = store(set);
  const std::string service = "root.Services.${ServiceName}";
  EXPECT_THAT(
      actionsAt(entries, 11),
      ElementsAre("CreateShObject (root.Services, ${ServiceName}, \"1\")",
                  "CreateObject (" + service + ", \"Parameters\")",
                  "CreateObject (" + service + ", \"Sessions\")",
                  "CreateShStatistic (" + service + ", \"received packet size (avg)\", \"4\")",
                  "CreateShCounter (" + service + ", \"transactions\", \"6\")"));
  EXPECT_EQ(actionsAt(entries, 12).back(), "DestroyShObject (\"" + service + "\")");
  EXPECT_EQ(actionsAt(entries, 19).at(0), "IncreaseShCounter ( \"" + service + ".transactions\" )");
  EXPECT_EQ(actionsAt(entries, 22).at(0),
            "SetAttribute (\"" + service + ".Parameters\", ${Attributes})");
  EXPECT_THAT(actionsAt(store(PROFGEN_EventTraceDescriptors()[0]), 11),
              ElementsAre("CorvantisLog ( )", "SystemLog ( )"));

  // An item that lacks one of its actions is off, even if another event has the same text.
  std::erase_if(entries, [](const BRADM_Entity& entry) {
    return entry.attributes.integer(kBREM_ATTRIB_PROFILEENTRYEVENTID) == kBREV_TRANSACTION_ROLLBACK;
  });
  set.entries[12].enabled = false;
  EXPECT_EQ(enabledIn(entries, set), flagsOf(set));
}

}  // namespace
}  // namespace admin
