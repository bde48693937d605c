// Edits and Save: the file gets what the window shows, or nothing.
#include <sys/stat.h>

#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <random>

#include "admin/client/profile_generator.h"
#include "platform/paths.h"
#include "tests/admin/console/fixture.h"
#include "tests/support/full_disk.h"

namespace snapin {
namespace {

constexpr int32_t kService = kBREM_ENTITY_SERVICE, kSource = kBREM_ENTITY_DATASOURCE,
                  kProfile = kBREM_ENTITY_PROFILE, kEntry = kBREM_ENTITY_PROFILEENTRY;
constexpr uint32_t kUsers = kBREM_ATTRIB_BREMSERVICE_USERACL,
                   kConnectInfo = kBREM_ATTRIB_BREMSERVICE_CONNECTINFO;

// The key of the template that new services are made from; some tests also delete the template by
// it.
const AttributeList kTemplate =
    AttributeList().add(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION, "DataFiles");

// Copies the lists, so that the result stays as it was while the engine is edited or saved
// further.
admin::EntityStore workingCopyOf(const AdminEngine& engine) {
  admin::EntityStore store;
  // The first constant is converted because a braced list in a loop needs elements of one type;
  // the other four are int32_t already.
  for (const int32_t type :
       {int32_t{kBREM_ENTITY_TYPEDEFINITION}, kService, kSource, kProfile, kEntry})
    store[type] = *engine.getInstanceList(type);
  return store;
}

// Few names, so that keys meet; many of these edits are refused.
void editAtRandom(AdminEngine& engine, std::mt19937& chance) {
  const auto pick = [&](std::vector<std::string> names) { return names[chance() % names.size()]; };
  // "Sales" and "sales" differ in case alone, "B" and " B " in blanks alone, so that near-equal
  // keys come up often.
  const auto sourceName = [&] { return pick({"Default", "Sales", "sales", "A", "B", " B "}); };
  const std::string name = pick({"Local", "One", "Two"});
  const AttributeList service = keyOfService(name), source = keyOfSource(name, sourceName());
  const AttributeList profile = AttributeList().add(kBREM_ATTRIB_PROFILEID, chance() % 2);
  const AttributeList person = AttributeList().add(kUsers, pick({"anna", " bo", "cy\t "}));
  // One draw from 0 to 2 with several uses: the place of a value, the value of an attribute, a
  // chance of one in three, and the number of a monitoring descriptor.
  const int32_t index = chance() % 3;
  admin::PROFGEN_Generator generator;
  // Renaming a source and adding a user have two labels each, hence twice the chance of the
  // others.
  switch (chance() % 13) {
    case 0:
      if (!engine.findInstance(kService, service))
        engine.createServiceFromTemplate(kTemplate, service);
      break;
    case 1:
      // The extra condition brings the chance down to one in 39. Otherwise services, and what
      // belongs to them, would vanish too fast for the other edits to find anything.
      if (index == 0) engine.deleteInstance(kService, service);
      break;
    case 2:
      // Adds a source only to a service that exists, and neither with a leading blank in its name,
      // as in " B ", nor when a similar key is there already.
      if (engine.findInstance(kService, service) &&
          *source.text(kBREM_ATTRIB_BREMDATASOURCE_NAME) != ' ' &&
          !findLikeKey(*engine.getInstanceList(kSource), source))
        engine.addInstance(
            kSource, AttributeList(source).add(kBREM_ATTRIB_BREMDATASOURCE_WORKAROUNDS, index));
      break;
    case 3: engine.deleteInstance(kSource, source); break;
    case 4:
    case 5:
      // The new name comes from a second draw, so it may equal the old one or meet another source.
      // The pointer from find points into a temporary list, which lives until the call has
      // returned.
      engine.replaceKeyValue(kSource, source,
                             keyOfSource(name, sourceName()).find(kBREM_ATTRIB_BREMDATASOURCE_NAME),
                             0);
      break;
    case 6:
    case 7: engine.addKeyValue(kService, service, *person.begin()); break;
    case 8: engine.deleteKeyValue(kService, service, kUsers, index); break;
    case 9: engine.replaceKeyValue(kService, service, *person.begin(), index); break;
    case 10:
      // Adds the profile if it is missing and deletes it if it is there, so both numbers, 0 and 1,
      // come and go.
      engine.findInstance(kProfile, profile) ? engine.deleteInstance(kProfile, profile)
                                             : engine.addInstance(kProfile, profile);
      break;
    case 11: engine.setServiceInProfile(profile, service, index > 0); break;
    case 12:
      PROFGEN_CounterSet_Apply(generator, admin::PROFGEN_MonitoringDescriptors()[index]);
      engine.saveProfile(profile, generator);
  }
}

// Runs a test twice, once on the file itself and once through a running agent. The agent has to be
// up before the remote manager is added.
struct EitherRoad : Shell, ::testing::WithParamInterface<bool> {
  void SetUp() override {
    if (GetParam()) startAgent();
    admin.add(GetParam() ? "remote" : "offline", GetParam() ? address : model);
  }
};
INSTANTIATE_TEST_SUITE_P(OfflineAndRemote, EitherRoad, ::testing::Bool());

TEST_P(EitherRoad, AfterRandomEditsSaveWritesTheWorkingCopy) {
  // The seed is 0 offline and 1 through the agent, and the generator's sequence is fixed by the
  // standard, so a failing round comes back on the next run.
  std::mt19937 chance(GetParam());
  for (int round = 0; round < 40; ++round) {
    for (int edit = 0; edit < 30; ++edit) editAtRandom(data(), chance);
    // Taken before Save, since Save may change the working copy: it gives new services a port.
    admin::EntityStore shown = workingCopyOf(data());
    ASSERT_TRUE(data().save()) << "round " << round;
    EXPECT_FALSE(data().isModified());

    // A fresh engine reads the file on its own, so the comparison doesn't lean on anything that
    // the saving engine remembers.
    AdminEngine reader;
    ASSERT_TRUE(reader.openFile(model));
    // The port of a new service is the one thing that Save adds.
    for (auto& [type, service] : shown[kService])
      if (!service.find(kConnectInfo))
        service.add(
            reader.getInstanceAttribute(kService, reader.getKey(kService, service), kConnectInfo));
    // Two comparisons: the file against what was shown before Save, and against the working copy
    // after it. The second would catch a copy that missed the port which went into the file.
    for (const int32_t type : {kService, kSource, kProfile, kEntry}) {
      ASSERT_TRUE(haveSameEntities(shown, workingCopyOf(reader), type))
          << round << ", type " << type;
      ASSERT_TRUE(haveSameEntities(workingCopyOf(data()), workingCopyOf(reader), type));
    }
  }
  // The command line tool is a further reader and must agree on which of the three services exist.
  const std::string listed = lfcla("ServiceList");
  for (const char* name : {"Local", "One", "Two"})
    EXPECT_EQ(listed.find(name) != listed.npos,
              bool(data().findInstance(kService, keyOfService(name))));
}

TEST_P(EitherRoad, ARefusedEditSavesNothingAndCanBeMended) {
  const std::string before = platform::readFile(model);
  // The line break is what makes the value unacceptable in a file where a setting takes one line.
  const AttributeList bad = AttributeList().add(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION, "two\nlines");
  data().deleteInstance(kSource, keyOfSource("Local", "Sales"));
  data().createServiceFromTemplate(kTemplate, keyOfService("New"));
  // The service has been made from this template, and the deletion waits for the same Save. The
  // service must get its port all the same, as the last checks show.
  data().deleteInstance(kBREM_ENTITY_SERVICETEMPLATE, kTemplate);
  data().registerService(keyOfService("New"));
  data().addKeyValue(kService, keyOfService("Local"), *bad.begin());
  answering([&] { admin.press("Save"); },
            {failure("ServiceDescription"), box("Save", "was not saved")});
  // The other edits were good, but one refusal keeps the whole set out of the file.
  EXPECT_EQ(platform::readFile(model), before);
  EXPECT_TRUE(data().isServiceChanged(keyOfService("Local")));
  EXPECT_FALSE(data().isServiceChanged(keyOfService("Agent")));

  // Taking back the bad value is enough: the other edits are still pending and go through with the
  // next Save.
  data().deleteKeyValue(kService, keyOfService("Local"), (*bad.begin())->id, 0);
  answering([&] { admin.press("Save"); }, {box("Save", "was saved")});
  EXPECT_THAT(lfcla("ServiceInfo New"), HasSubstr("tcp://localhost."));
  EXPECT_THAT(admin.rows(), ElementsAre("Agent|Folder", "Local|Folder", "New|Folder"));
}

TEST_F(Shell, ARenamedEntityKeepsItsPlaceAndComments) {
  admin.add("offline", model);
  admin.select({"", "Local", "Sales"});
  // "DEFAULT" meets the existing "Default" regardless of case, so that renaming is refused and
  // "Sales" stays. The other two succeed, one after the other, on the same entity.
  for (const char* name : {"DEFAULT", "Orders", "Invoices"}) {
    admin.choose({"Action", "Rename"});
    admin.typeName(name);
    EXPECT_EQ(admin.shownPath().back(), name[0] == 'D' ? "Sales" : name);
  }
  ASSERT_TRUE(data().save());
  // The end of the comment, the service and the new name must still follow each other directly. A
  // rename done as a deletion and an addition would lose that place.
  EXPECT_THAT(platform::readFile(model),
              HasSubstr("auditors.\nServiceName=Local\nDataSourceName=Invoices\n"));
}

TEST_F(Shell, SaveTakesANameThatIsStillBeingTyped) {
  admin.add("offline", model);
  admin.select({"", "Local", "Sales"});
  admin.choose({"Action", "Rename"});
  // The editor is still open, with its text neither confirmed nor dropped, when Save is pressed.
  admin.console().tree().findChild<QLineEdit*>()->setText("Orders");
  answering([&] { admin.press("Save"); }, {box("Save", "was saved")});
  EXPECT_THAT(platform::readFile(model), HasSubstr("DataSourceName=Orders\n"));
}

TEST_F(Shell, WhatOthersSavedMeanwhileIsKeptOrAskedAbout) {
  const AttributeList local = keyOfService("Local");
  // Joins the names without a separator, so "ab" stands for the users a and b in that order.
  const auto usersOf = [&](const AdminEngine& engine) {
    std::string names;
    for (const BREM_Attr* name : admin::valuesOf(*engine.findInstance(kService, local), kUsers))
      names += BREM_Attr_GetString(name);
    return names;
  };
  startAgent();
  admin.add("remote", address);
  // data() belongs to the manager added last, so this reference is taken before the second one is
  // added. From here on, two sessions edit the same file.
  DataInterface& mine = data();
  for (const char* name : {"a", "b", "c"})
    mine.addKeyValue(kService, local, *AttributeList().add(kUsers, name).begin());
  ASSERT_TRUE(mine.save());
  admin.add("remote", address);
  DataInterface& other = data();

  // The place of "c" is another by the time that it is deleted.
  mine.deleteKeyValue(kService, local, kUsers, 2);
  mine.deleteInstance(kSource, keyOfSource("Local", "Sales"));
  // Turns their list from a, b, c into b, c, d. Place 2, where we deleted "c", now holds "d", and
  // "c" has moved to place 1.
  other.deleteKeyValue(kService, local, kUsers, 0);
  other.addKeyValue(kService, local, *AttributeList().add(kUsers, "d").begin());
  other.addKeyValue(kService, local,
                    *AttributeList().add(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION, "Theirs").begin());
  other.addInstance(kSource, keyOfSource("Local", "Stock"));
  ASSERT_TRUE(other.save());
  const std::string theirs = platform::readFile(model);
  // "no" gives up the save and leaves their file as it is; our edits stay pending for the later
  // attempts.
  answering([&] { EXPECT_FALSE(mine.save()); }, {box("Save", "Local", "no")});
  EXPECT_EQ(platform::readFile(model), theirs);

  // Nor does a new session undo their other changes.
  agent.reset();
  answering([&] { EXPECT_FALSE(mine.save()); }, {failure("onnection")});
  startAgent();
  answering([&] { EXPECT_TRUE(mine.save()); }, {box("Save", "Local", "yes")});
  // The users were changed by both sides, so with "yes" our list wins as a whole: "a" is back and
  // "d" is gone. Their description and their new source clash with nothing of ours and are kept.
  EXPECT_EQ(usersOf(mine), "ab");
  EXPECT_THAT(platform::readFile(model),
              AllOf(HasSubstr("Theirs"), HasSubstr("Stock"), Not(HasSubstr("Sales"))));

  // A service that they have deleted comes back with its data sources.
  admin.add("remote", address);
  data().deleteInstance(kSource, keyOfSource("Local", "Stock"));
  data().deleteInstance(kService, local);
  ASSERT_TRUE(data().save());
  ASSERT_THAT(platform::readFile(model), Not(HasSubstr("Stock")));
  // We touch just a user, but the service is no longer in the file. The working copy still has
  // "Stock" from the merge before, so the source can be restored with it.
  mine.addKeyValue(kService, local, *AttributeList().add(kUsers, "e").begin());
  answering([&] { EXPECT_TRUE(mine.save()); }, {box("Save", "Local", "yes")});
  EXPECT_THAT(platform::readFile(model), HasSubstr("Stock"));

  // Nor does a new service lose its port with its template.
  mine.createServiceFromTemplate(kTemplate, keyOfService("New"));
  data().deleteInstance(kBREM_ENTITY_SERVICETEMPLATE, kTemplate);
  // Their save has to come first, so that the template is already gone from the file when ours
  // brings the service made from it.
  ASSERT_TRUE(data().save() && mine.save());
  EXPECT_THAT(lfcla("ServiceInfo New"), HasSubstr("tcp://localhost."));
}

TEST_F(Shell, WhatOthersSaveWhileSaveAsksIsAskedAboutToo) {
  const std::string users = "ServiceUserACL=a\nServiceUserACL=b\nServiceUserACL=c\n";
  std::string text = platform::readFile(model);
  // Puts the three users into the file by hand, right before the line that names the service, so
  // that both sides start from a, b, c.
  text.insert(text.find("ServiceName=Local"), users);
  platform::writeFile(model, text);
  startAgent();
  admin.add("remote", address);
  const AttributeList local = keyOfService("Local");
  data().addKeyValue(kService, local,
                     *AttributeList().add(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION, "Ours").begin());
  data().deleteKeyValue(kService, local, kUsers, 1);
  EXPECT_EQ(lfcla("saa Local ServiceDescription Theirs"), "");
  const user::ExpectedDialog question = box("Save", "Local", "yes");
  // Runs while the question is open. It turns their list into b, c, d, so place 1, where we
  // deleted "b", now holds "c". The answer comes last, since it closes the dialog.
  const auto answerLate = [&](QWidget& dialog) {
    EXPECT_EQ(lfcla("sad Local ServiceUserACL[0]"), "");
    EXPECT_EQ(lfcla("saa Local ServiceUserACL d"), "");
    question.answer(dialog);
  };
  // The first "yes" was given for a file that has changed since, so the same question must come a
  // second time.
  answering([&] { EXPECT_TRUE(data().save()); }, {{question.title, answerLate}, question});
  text = platform::readFile(model);
  // "c" is still there and "b" is gone: the deletion follows the value and not the place it once
  // had.
  EXPECT_THAT(text, AllOf(HasSubstr("Ours"), HasSubstr("ACL=c\n"), Not(HasSubstr("ACL=b\n"))));
}

TEST_F(Shell, WhatOthersSaveBeforeADeletedServiceIsStoppedIsKept) {
  // Gives a description to start from, since the edit below replaces the value at place 0.
  writeModel("ServiceDescription=Former");
  startAgent();
  support::ServiceProcess local(model, "Local");
  admin.add("remote", address);
  data().deleteInstance(kService, keyOfService("Local"));
  data().replaceKeyValue(kService, keyOfService("Agent"),
                         *AttributeList().add(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION, "Ours").begin(),
                         0);
  const user::ExpectedDialog question = box("Save", "is running", "yes");
  // They change the same description while we are asked about the running service, that is, after
  // Save has compared the files for the first time.
  const auto answerLate = [&](QWidget& dialog) {
    EXPECT_EQ(lfcla("sar Agent ServiceDescription Theirs"), "");
    question.answer(dialog);
  };
  // "yes" stops the service, but the change made in the meantime raises a second question. Its
  // "no" ends the save with nothing written.
  answering([&] { EXPECT_FALSE(data().save()); },
            {{question.title, answerLate}, box("Save", "Somebody else", "no")});
  // The service has ended in an orderly way although the save was given up afterwards; stopping
  // isn't undone.
  EXPECT_EQ(local.wait(), 0);
  EXPECT_THAT(platform::readFile(model), HasSubstr("Theirs"));

  // They may also be the ones who stop it.
  EXPECT_EQ(lfcla("ss Local"), "");
  // The service is stopped from outside before our "yes" arrives. Having nothing left to stop must
  // not count as a failure.
  const auto answerLater = [&](QWidget& dialog) {
    EXPECT_EQ(lfcla("sst Local"), "");
    question.answer(dialog);
  };
  // The order is reversed this time: their description is in the file from the start, so that
  // question comes before the one about the running service.
  answering([&] { EXPECT_TRUE(data().save()); },
            {box("Save", "Somebody else", "yes"), {question.title, answerLater}});
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("Local")));
}

TEST_F(Shell, AServiceThatOneSideHasDeletedIsRestoredOrGoesAsAWhole) {
  lfcla("ProfileMonitorCreate Local no");
  startAgent();
  admin.add("remote", address);
  // The new profile gets the number of the one that went with the service.
  EXPECT_EQ(lfcla("ServiceDelete Local"), "");
  EXPECT_EQ(lfcla("ServiceCreate Stores DataFiles 7999"), "");
  EXPECT_EQ(lfcla("ProfileMonitorCreate Stores no"), "");
  // A small edit to a source of the deleted service is enough to raise the question; "yes" then
  // has to bring back the service with its sources, profile and registration.
  data().deleteKeyValue(kSource, keyOfSource("Local", "Sales"),
                        kBREM_ATTRIB_BREMDATASOURCE_WORKAROUNDS, 0);
  answering([&] { EXPECT_TRUE(data().save()); }, {box("Save", "Local", "yes")});
  // Both services need their own profile afterwards, so the restored one can't simply take back
  // its old number, which "Stores" has now.
  for (const char* service : {"Local", "Stores"})
    EXPECT_THAT(lfcla("ProfileMonitorInfo " + std::string(service)), HasSubstr("(srvc)"))
        << service;
  const std::string sources = lfcla("DataSourceList");
  EXPECT_THAT(sources, ::testing::ContainsRegex("Local +Default(.|\n)*Local +Sales"));
  EXPECT_TRUE(platform::isFile(folder.pathOf("Local.registered")));

  // Now the roles are exchanged: we delete the service, while they add a source to it and enable
  // another service's profile for it.
  data().deleteInstance(kService, keyOfService("Local"));
  lfcla("DataSourceCreate Local Stock");
  std::string shared = platform::readFile(model);
  shared.insert(shared.find("ProfileEnableList=Stores"), "ProfileEnableList=Local\n");
  platform::writeFile(model, shared);
  answering([&] { EXPECT_TRUE(data().save()); }, {box("Save", "Local", "yes")});
  // Neither their new source nor the entry in the shared profile may be left behind, as either
  // would name a service that no longer exists.
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("=Local")));
}

TEST_F(Shell, WhatSaysSomethingOnlyTogetherIsOneSidesAsAWhole) {
  lfcla("ProfileEventTraceCreate Local");
  startAgent();
  admin.add("remote", address);
  const AttributeList certificate =
      AttributeList().add(kBREM_ATTRIB_BREMSERVICE_SSLCERTIFICATE, "mine.pem");
  // They filter one event, and we have dropped another.
  ASSERT_TRUE(data().deleteInstance(kEntry, data().getInstanceList(kEntry)->front().attributes));
  EXPECT_EQ(lfcla("pete Local network enable '${NumberOfBytes} > 10000'"), "");
  const std::string theirs = platform::readFile(model);
  // The two sides touched different events, yet the question is about the profile. A mixture of
  // both would be a selection of events that neither side had chosen.
  answering([&] { EXPECT_FALSE(data().save()); }, {box("Save", "profile of Local", "no")});
  EXPECT_EQ(platform::readFile(model), theirs);
  answering([&] { EXPECT_TRUE(data().save()); }, {box("Save", "profile of Local", "yes")});
  // With our profile taken as a whole, their filter goes too, although we never edited that event.
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("10000")));

  // The same rule for a certificate and its private key: ours with their key would be a pair that
  // doesn't fit, so "yes" drops their key.
  data().addKeyValue(kService, keyOfService("Local"), *certificate.begin());
  EXPECT_EQ(lfcla("saa Local ServiceSSLPrivateKey theirs.pem"), "");
  answering([&] { EXPECT_TRUE(data().save()); }, {box("Save", "Local", "yes")});
  EXPECT_THAT(platform::readFile(model), AllOf(HasSubstr("mine.pem"), Not(HasSubstr("theirs"))));

  // What we haven't touched is theirs.
  EXPECT_EQ(lfcla("pete Local network enable '${NumberOfBytes} > 10000'"), "");
  // Our edit is elsewhere, so no question is expected and their filter survives.
  data().deleteInstance(kSource, keyOfSource("Local", "Sales"));
  ASSERT_TRUE(data().save());
  EXPECT_THAT(platform::readFile(model), AllOf(HasSubstr("10000"), Not(HasSubstr("Sales"))));
}

TEST_F(Shell, NoCommandGoesOnAfterASaveThatFailed) {
  admin.add("offline", model);
  const std::string before = platform::readFile(model);
  data().deleteInstance(kSource, keyOfSource("Local", "Sales"));
  const auto question = [](const char* answer) { return box("", "save your changes?", answer); };
  {
    // The limit makes the write fail after "yes". Reload and closing would both throw the edits
    // away if they went on, so they must stop at the failure.
    const support::FullDisk full(100);
    answering([&] { admin.press("Reload"); }, {question("yes"), failure("too large")});
    answering([&] { admin.window().close(); }, {question("yes"), failure("too large")});
  }
  answering([&] { admin.window().close(); }, {question("cancel")});
  EXPECT_TRUE(admin.window().isVisible());
  EXPECT_TRUE(data().isModified());
  EXPECT_EQ(platform::readFile(model), before);

  // The edits have lasted through two failures and a cancel; with room on the disk, the same
  // answer saves them and the window closes.
  answering([&] { admin.window().close(); }, {question("yes")});
  EXPECT_FALSE(admin.window().isVisible());
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("Sales")));
}

TEST_F(Shell, EditsOutliveAKilledAgent) {
  startAgent();
  admin.add("remote", address);
  const std::string before = platform::readFile(model);
  data().deleteInstance(kSource, keyOfSource("Local", "Sales"));
  // The timer fires while Save waits for the frozen agent.
  agent->signal(SIGSTOP);
  QTimer::singleShot(0, [&] { agent.reset(); });
  // The first save loses its connection midway, and the second finds nobody to connect to. Neither
  // may touch the file or drop the edit.
  answering([&] { EXPECT_FALSE(data().save()); }, {failure("onnection")});
  answering([&] { EXPECT_FALSE(data().save()); }, {failure("Could not make a connection")});
  EXPECT_EQ(platform::readFile(model), before);
  startAgent();
  // Nothing is entered again: the save opens a new session and sends the edit that was kept.
  EXPECT_TRUE(data().save());
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("Sales")));
}

TEST_F(Shell, AFrozenAgentIsGivenUpAndTheEditsAreSavedLater) {
  startAgent();
  admin.add("local", model);
  data().deleteInstance(kSource, keyOfSource("Local", "Sales"));
  agent->signal(SIGSTOP);
  answering([&] { admin.press("Save"); }, {failure("no longer answers"), box("Save", "not saved")});
  EXPECT_TRUE(data().isSessionLost() && admin.window().isWindowModified());
  // A process held by SIGSTOP doesn't act on a request to end until it is continued, so this also
  // covers an agent that can't cooperate. The edits are still there afterwards.
  answering([&] { EXPECT_TRUE(data().stopAgent()); }, {box("Stop Agent", "", "yes")});
  EXPECT_TRUE(admin.window().isWindowModified());
  startAgent();
  const user::ExpectedDialog message = box("Save", "was saved");
  // The title must have lost its mark by the time that the message appears, not just once it is
  // closed.
  const auto answer = [&](QWidget& dialog) {
    EXPECT_FALSE(admin.window().isWindowModified());
    message.answer(dialog);
  };
  answering([&] { admin.press("Save"); }, {{message.title, answer}});
  EXPECT_FALSE(data().isSessionLost());
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("Sales")));

  // It is not to be stopped before it has saved that it goes itself.
  data().deleteInstance(kService, keyOfService("Agent"));
  answering([&] { admin.press("Save"); }, {message});
}

TEST_F(Shell, SaveAsHasThePendingEditsAndAsksBeforeItReplaces) {
  admin.enableSetting("EnableSaveAs");
  admin.add("offline", model);
  data().deleteInstance(kSource, keyOfSource("Local", "Sales"));
  const std::string copy = folder.write("copy.ini", "precious");
  // The name is given without its extension, and the existing file is copy.ini. The question about
  // replacing must therefore be asked for the completed name.
  answering(
      [&] {
        admin.choose({"Action", "All Tasks", "Save As"});
      },
      {fileChooser("Select Configuration File", folder.pathOf("copy")),
       {"", [](QWidget& box) {
          box.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Yes)->click();
        }}});
  // The copy has the pending deletion, while the model keeps the source and the edit stays
  // unsaved: Save As doesn't stand in for Save.
  EXPECT_THAT(platform::readFile(copy), AllOf(HasSubstr("Default"), Not(HasSubstr("Sales"))));
  EXPECT_THAT(platform::readFile(model), HasSubstr("Sales"));
  EXPECT_TRUE(data().isModified());

  // What is deleted in a copy still starts with the agent.
  const std::string registration = folder.write("Local.registered", "");
  // Nor is it an error that nobody can tell there whether it runs. Not even root can open a socket.
  EXPECT_EQ(mknod(folder.pathOf("Local.pid").c_str(), S_IFSOCK | 0600, 0), 0);
  // Opens the copy directly, next to the registration and the socket made above, which belong to
  // the service of the same name in the real model.
  AdminEngine engine;
  ASSERT_TRUE(engine.openFile(copy) && engine.deleteInstance(kService, keyOfService("Local")));
  EXPECT_TRUE(engine.save());
  EXPECT_TRUE(platform::isFile(registration));
}

}  // namespace
}  // namespace snapin
