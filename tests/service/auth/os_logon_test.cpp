// Logging on with an account of the machine. PAM is the real one; pam_wrapper makes it read the
// tests' own service file, which names the module of pam_test_accounts.cpp.
#include <pwd.h>
#include <security/pam_appl.h>

#include "platform/paths.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "tests/service/auth/clients.h"
#include "tests/service/auth/terminal_user.h"
#include "tests/support/driver/application.h"

namespace support {
namespace {

constexpr char kPlain[] = "OSLogon(Uid,Pwd)";
constexpr char kChanging[] = "OSLogon(Uid,Pwd,Npwd)";
constexpr char kWrongPassword[] = "The user name or the password is wrong.";
constexpr char kChanged[] = "The password of ada has been changed.";

// Each account is a file in folder(), named after the user and holding a state and a password, as
// in "good:analytic". The service file tells the PAM module of that folder, and a changed password
// shows up in the same file, where entryOf reads it.
class Accounts : public testing::Test {
 protected:
  // pam_wrapper starts with its first call, reads the service files once, and tidies up at the exit
  // of the process that made that call.
  static void SetUpTestSuite() {
    // This folder may go at the end of the method because pam_start below has by then made
    // pam_wrapper read it. The variables must be set before that call for the same reason.
    const platform::TemporaryFolder services;
    std::string lines;
    for (const std::string kind : {"auth", "account", "password"})
      lines +=
          kind + " required " LIBRARY_FOLDER "/libpam_test_accounts.so " + folder().path() + "\n";
    services.write("authoslogon", lines);
    services.write("other", "");
    setenv("PAM_WRAPPER", "1", 1);
    setenv("PAM_WRAPPER_SERVICE_DIR", services.path().c_str(), 1);
    setenv("PAM_WRAPPER_DISABLE_DEEPBIND", "1", 1);  // which the sanitizers cannot work with
    setenv("UID_WRAPPER_DISABLE_DEEPBIND", "1", 1);  // its name in some versions
    const pam_conv silent{};
    pam_handle_t* pam;
    ASSERT_EQ(pam_start("authoslogon", "", &silent, &pam), PAM_SUCCESS);
    pam_end(pam, PAM_SUCCESS);
  }

  Accounts() { set("ada", "good:analytic"); }

  // Static, as the service file that pam_wrapper reads once holds this path, which must stay right
  // for the tests that follow.
  static const platform::TemporaryFolder& folder() {
    static const platform::TemporaryFolder accounts;
    return accounts;
  }
  static void set(const std::string& user, const std::string& entry) {
    folder().write(user, entry);
  }
  static std::string entryOf(const char* user) { return platform::readFile(folder().pathOf(user)); }
};

class OsLogon : public Accounts, public testing::WithParamInterface<Road> {
 protected:
  static Site siteWith(const std::string& mechanism) {
    return Site("ServiceAuthMethods=" + mechanism);
  }
  std::string logOn(const Site& site, const std::string& keywords,
                    VGSS_Prompt prompt = VGSS_PROMPT_NEVER) {
    return support::logOn(GetParam(), site, keywords, prompt);
  }
  // The logon runs in a child with a terminal. The result is what the terminal showed, followed by
  // what logOn returned, as in "Host Password: \nok".
  std::string typing(const Site& site, const std::string& keywords,
                     const std::vector<std::string>& keys) {
    return atTerminal([&] { return logOn(site, keywords, VGSS_PROMPT_IF_NEEDED); }, keys);
  }
};
INSTANTIATE_TEST_SUITE_P(, OsLogon, kBothRoads, testing::PrintToStringParamName());

TEST_P(OsLogon, AdmitsTheRightPasswordOfAUsableAccountAndNothingElse) {
  // After 300 ASCII letters come characters of two, three and four bytes in UTF-8, the last of
  // them a surrogate pair in UTF-16. The password thus has 309 bytes but 304 UTF-16 units, which
  // brings out a length counted in the wrong unit.
  const std::string longPassword = std::string(300, 'x') + "é€𝄞";
  const std::string longestDomain(15, 'D');
  set("zoë", "good:" + longPassword);
  set(longestDomain + "\\ada", "good:in the domain");
  set("blank", "good:");
  set("gone", "expired:analytic");
  set("barred", "barred:analytic");
  set("denied", "denied:analytic");
  set("stale", "stale:analytic");
  const Site site = siteWith(kPlain);

  for (const std::string& keywords :
       {std::string("UID=ada;PWD=analytic"), std::string("UID=\\ada;PWD=analytic"),
        "UID=zoë;PWD=" + longPassword, "UID=" + longestDomain + "\\ada;PWD=in the domain"})
    EXPECT_EQ(logOn(site, keywords), "ok") << keywords;

  // An empty text matches any refusal, as for blank. That an account has expired is told only
  // after the right password: gone with "guess" gets the message for a wrong one. Lengths are
  // tried at their limits: a domain of 15 characters passes above and one of 16 fails here; a user
  // name of 512 goes on to the lookup and one of 513 does not.
  const std::pair<std::string, const char*> refusals[] = {
      {"UID=ada;PWD=Analytic", kWrongPassword},
      {"UID=zoë;PWD=" + longPassword.substr(0, 300), kWrongPassword},
      {"UID=blank;PWD=", ""},
      {"UID=ada", "No credentials were supplied."},
      {"HUID=ada;HPWD=analytic", "No credentials were supplied."},
      {"UID=bob;PWD=analytic", "There is no such user."},
      {"UID=gone;PWD=analytic", "The account has expired."},
      {"UID=gone;PWD=guess", kWrongPassword},
      {"UID=denied;PWD=analytic", "The system refused the logon"},
      {"UID=barred;PWD=analytic", "Permission denied: Barred until Monday."},
      {"UID=stale;PWD=analytic", "The referenced credentials have expired."},
      {"UID=D" + longestDomain + "\\ada;PWD=x", "longer than 15 characters"},
      {"UID=" + std::string(512, 'u') + ";PWD=x", "There is no such user."},
      {"UID=" + std::string(513, 'u') + ";PWD=x", "longer than 512 characters"},
  };
  for (const auto& [keywords, text] : refusals)
    EXPECT_THAT(logOn(site, keywords), refusedWith(text)) << keywords;
}

TEST_P(OsLogon, TheHostVariantsTakeTheHostCredentials) {
  // The method is matched without regard to case, and bob, who has no account, would be refused if
  // his credentials were the ones used.
  EXPECT_EQ(logOn(siteWith("oslogon(huid,hpwd)"), "UID=bob;PWD=other;HUID=ada;HPWD=analytic"),
            "ok");
  EXPECT_THAT(logOn(siteWith("OSLogon(Huid,Hpwd,Npwd)"), "HUID=ada;HPWD=analytic;NPWD=difference"),
              AllOf(StartsWith("ok"), HasSubstr(kChanged)));
  EXPECT_EQ(entryOf("ada"), "good:difference");
}

TEST_P(OsLogon, ChangesAPasswordOnlyForWhoKnowsTheOldOne) {
  const Site site = siteWith(kChanging);
  EXPECT_THAT(logOn(site, "UID=ada;PWD=guess;NPWD=difference"), refusedWith(kWrongPassword));
  EXPECT_THAT(logOn(site, "UID=ada;PWD=analytic;NPWD=tiny"),
              refusedWith("error: It is shorter than 6 characters."));
  // An empty NPWD means no change: no message about one follows the "ok".
  EXPECT_EQ(logOn(site, "UID=ada;PWD=analytic;NPWD="), "ok");
  // When prompts are allowed, the empty NPWD opens the dialog all the same. Four bare Enters keep
  // the name and password in brackets and leave the new password empty, so again nothing changes.
  EXPECT_EQ(typing(site, "UID=ada;PWD=analytic;NPWD=", {"\n", "\n", "\n", "\n"}),
            "Logon to Lumenforge Service\nHost User Name [ada]: \nHost Password [****]: \n"
            "New Password: \nConfirm Password: \nok");
  // A session's own client sees for itself whether the password is still among its attributes.
  EXPECT_THAT(logOn(siteWith(kPlain), "UID=ada;PWD=analytic;NPWD=difference"),
              testing::MatchesRegex(GetParam() == Road::kSession ? "ok" : "ok .* unchanged .*"));
  EXPECT_EQ(entryOf("ada"), "good:analytic");

  set("gone", "expired:analytic");
  EXPECT_THAT(logOn(site, "UID=gone;PWD=analytic;NPWD=difference"), refusedWith("has expired"));
  EXPECT_EQ(entryOf("gone"), "expired:analytic");

  for (const char* before : {"good:analytic", "stale:analytic"}) {
    set("ada", before);
    EXPECT_THAT(logOn(site, "UID=ada;PWD=analytic;NPWD=difference"),
                AllOf(StartsWith("ok"), HasSubstr(kChanged)));
    EXPECT_EQ(entryOf("ada"), "good:difference");
  }
}

TEST_P(OsLogon, WhoeverIsNotAdmittedChangesNothingAndALaterFailureHidesNoChange) {
  const std::string service = "ServiceAuthMethods=" + std::string(kChanging);
  // The list names bob, so ada can prove her password and still not be admitted.
  const Site excluding(service + "\nServiceUserACL=bob");
  const std::string keywords = "UID=ada;PWD=analytic";
  for (const char* before : {"good:analytic", "stale:analytic"}) {
    set("ada", before);
    EXPECT_THAT(logOn(excluding, keywords + ";NPWD=difference"), refusedWith("does not admit"));
    EXPECT_THAT(logOn(excluding, "UID=ada;PWD=guess;NPWD=difference"), refusedWith(kWrongPassword));
    // No keys are supplied, so the refusal has to come without a dialog, also for the expired
    // password that would otherwise bring one up.
    EXPECT_THAT(typing(excluding, keywords, {}), refusedWith("does not admit"));
    EXPECT_EQ(entryOf("ada"), before);
  }
  // The schema path fails only after the password has been changed, so the refusal must still
  // carry the message about the change; otherwise the user would go on trying the old password.
  EXPECT_THAT(logOn(Site(service, "DataSourceIPSchemaPath=nowhere"), keywords + ";NPWD=difference"),
              AllOf(refusedWith(kChanged), HasSubstr("is not a folder")));
  EXPECT_EQ(entryOf("ada"), "good:difference");
}

TEST_P(OsLogon, AMechanismWithoutCredentialsIsPassedOver) {
  // Kerberos comes first in these sites and finds no tickets here, so it has to be skipped before
  // a password can have its turn.
  setenv("KRB5CCNAME", "/no/tickets", 1);
  const std::string both = "ServiceAuthMethods=Kerberos\nServiceAuthMethods=";
  const Site site(both + kPlain);
  EXPECT_EQ(logOn(site, "UID=ada;PWD=analytic"), "ok");
  EXPECT_EQ(logOn(Site(both + "OSLogon(Huid,Hpwd)\nServiceAuthMethods=" + kPlain),
                  "HUID=ada;HPWD=analytic"),
            "ok");
  EXPECT_EQ(typing(site, "UID=ada", {"\n", "analytic\n"}),
            "Logon to Service\nHost User Name [ada]: \nHost Password: \nok");
  EXPECT_THAT(logOn(site, ""), AllOf(refusedWith("SEC_E_NO_CREDENTIALS"),
                                     HasSubstr("No credentials were supplied.")));
  // A method that the service does not know is an error that names it, not one to pass over.
  EXPECT_THAT(logOn(Site(both + "OSLogon(Uid,Pw)"), "UID=ada;PWD=analytic"),
              refusedWith("OSLogon(Uid,Pw)"));
}

TEST_P(OsLogon, AnExpiredPasswordIsChangedThroughThePrompt) {
  const std::string fresh = std::string(150, 'n') + "ew";
  const std::string keywords = "UID=ada;PWD=analytic";
  const Site site = siteWith(kChanging);
  set("ada", "stale:analytic");
  EXPECT_THAT(logOn(site, keywords), refusedWith("credentials have expired"));
  // kPlain cannot change a password, so no dialog appears although prompts are allowed.
  EXPECT_THAT(typing(siteWith(kPlain), keywords, {}), refusedWith("credentials have expired"));
  // Two empty entries give up the change; they do not set an empty password.
  EXPECT_THAT(typing(site, keywords, {"\n", "\n"}), HasSubstr("Password: \nrefused"));
  EXPECT_EQ(entryOf("ada"), "stale:analytic");

  // The first pair differs, so the dialog says so and asks again in the same run. The second pair,
  // 152 characters long, is taken.
  EXPECT_THAT(typing(site, keywords, {"one thing\n", "another\n", fresh + "\n", fresh + "\n"}),
              AllOf(StartsWith("Password expired. Please specify new password.\n"
                               "Host User Name: ada\n"
                               "New Password: \n"
                               "Confirm Password: \n"
                               "Error: New and confirmed password fields do not match\n"
                               "New Password: \n"
                               "Confirm Password: \n"
                               "ok"),
                    HasSubstr(kChanged)));
  EXPECT_EQ(entryOf("ada"), "good:" + fresh);
}

TEST_P(OsLogon, AsksAtTheTerminalForWhatIsMissing) {
  const Site site = siteWith(kChanging);
  EXPECT_EQ(typing(site, "UID=ada;PWD=analytic", {}), "ok");
  // With the keys that erase a character and a line.
  EXPECT_EQ(typing(site, "", {"adé\177a\n", "wrong\25analytic\n"}),
            "Logon to Service\nHost User Name: adé\b \ba\nHost Password: \nok");
  EXPECT_EQ(typing(site, "UID=ada", {"\n", "analytic\n"}),
            "Logon to Service\nHost User Name [ada]: \nHost Password: \nok");
  for (const char* cancel : {"ana\3", "\4"})
    EXPECT_THAT(typing(site, "UID=ada", {"\n", cancel}), EndsWith("aborted by user."));
  EXPECT_THAT(withoutTerminal([&] { return logOn(site, "UID=ada", VGSS_PROMPT_IF_NEEDED); }),
              refusedWith("The logon dialog cannot be shown"));

  EXPECT_THAT(typing(site, "UID=ada;NPWD=difference", {"\n", "analytic\n", "\n", "\n"}),
              StartsWith("Logon to Lumenforge Service\nHost User Name [ada]: \nHost Password: \n"
                         "New Password [****]: \nConfirm Password [****]: \nok"));
  EXPECT_EQ(entryOf("ada"), "good:difference");
}

TEST_P(OsLogon, NoLogOrMessageHoldsAPassword) {
  const Site site(
      "ServiceAuthMethods=OSLogon(Uid,Pwd,Npwd)\nServiceLogging=127\nServiceLoggingPath=logs\n"
      "ServiceIPLogOption=Enable Verbose Tracing\nServiceIPSQLEngineVerboseLogLevel=255",
      "DataSourceLogonMethod=DBMSLogon(UID,PWD)");
  const std::string logs = site.folder.pathOf("logs");
  platform::createFolders(logs);
  set("ada", "good:Secret1");
  // All in the child, as the engine's level of tracing stays with its process.
  const auto program = [&] {
    // The program covers three ways in which a password travels: a wrong one, a change by keyword,
    // and a change through the dialog after expiry. The passwords all begin with "Secret", so one
    // search finds each of them.
    std::string messages = logOn(site, "UID=ada;PWD=Secret0");
    messages += logOn(site, "UID=ada;PWD=Secret1;NPWD=Secret2");
    set("ada", "stale:Secret2");
    return messages + logOn(site, "UID=ada", VGSS_PROMPT_IF_NEEDED);
  };
  std::string seen = atTerminal(program, {"\n", "Secret2\n", "Secret3\n", "Secret3\n"});
  // ASSERT, because the search below would prove little if the last change had not happened.
  ASSERT_EQ(entryOf("ada"), "good:Secret3");

  seen += clientLogs();
  for (const std::string& name : platform::listFolder(logs))
    seen += platform::readFile(platform::joinPath(logs, name));
  EXPECT_THAT(seen, AllOf(HasSubstr("User ada is authenticated"), HasSubstr("CREATE TABLE"),
                          HasSubstr("SQLDRV"), HasSubstr("CORE: ")));
  // In UTF-16 and in the hexadecimal of a packet's dump too.
  std::erase_if(seen, [](char byte) { return byte == '\0' || byte == ' '; });
  // The text itself, its UTF-16 form with dots for the null bytes, and the hexadecimal of both.
  // Nulls and blanks have been removed, so "53 65 63" is found as 536563.
  for (const char* form : {"secret", "s.e.c.r.e.t", "536563726574", "530065006300720065007400"})
    EXPECT_EQ(platform::toLower(seen).find(form), seen.npos) << form;
}

TEST_F(Accounts, TheCompletedStringConnectsWithTheChangedPasswordAlsoAfterAFailover) {
  using testdriver::Connection;
  for (const std::string prefix : {"", "H"}) {
    const std::string service =
        "ServiceAuthMethods=OSLogon(" + prefix + "uid," + prefix + "pwd,Npwd)";
    const Site site(service);
    // Its database turns out to be out of reach when the password has already been changed.
    const Site cutOff(service + "\nServiceIPModule=" LIBRARY_FOLDER "/libtest_provider.so",
                      "DataSourceIPType=DAMIP\nDataSourceIPProperties=at connect, error 08S01");
    const std::string cutOffFile = cutOff.folder.pathOf("bremdm.ini");
    // Also puts the old password back, so that each connection made with these keywords has a
    // change to make.
    const auto keywords = [&](const std::string& host) {
      set("ada", "good:analytic");
      return "DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so;Port=Local;ConnectionRetryDelay=0;" +
             prefix + "UID=ada;" + prefix + "PWD=analytic;NPWD=difference;Host=" + host;
    };
    // The first host fails before any logon, the second after the password has been changed. In
    // the second case the alternate server has to be given the new password, as the old one no
    // longer works.
    for (const std::string& host : {std::string("/no/such.ini"), cutOffFile}) {
      Connection first{Connection::Later()}, second{Connection::Later()};
      EXPECT_EQ(first.connectTo(keywords(host) + ";AlternateServers=(Host=\"" +
                                site.folder.pathOf("bremdm.ini") + "\":Port=Local)"),
                "info 01000 01000")
          << host;
      EXPECT_EQ(entryOf("ada"), "good:difference");
      // Nothing resets ada in between, so this succeeds only if the completed string carries the
      // new password.
      EXPECT_EQ(second.connectTo(first.completed), "info 01000") << first.completed;
    }
    // Here the retries go to the same unreachable database, so the connection fails, but the
    // message about the change still follows as the second record.
    Connection repeated{Connection::Later()};
    EXPECT_EQ(repeated.connectTo(keywords(cutOffFile) + ";ConnectionRetryCount=2"),
              "error 08S01 01000");
    EXPECT_THAT(repeated.message(2), HasSubstr(kChanged));
  }
}

TEST_F(Accounts, TheDriversCaptionReplacesTheDialogsAndPromptingCanBeForced) {
  const Site site("ServiceAuthMethods=OSLogon(Uid,Pwd)");
  const auto program = [&] {
    setenv("TABULON_REGISTRY", site.folder.path().c_str(), 1);
    platform::RegistryKey(platform::RegistryRoot::kLocalMachine,
                          "SOFTWARE\\ODBC\\ODBCINST.INI\\Survey\\Customization")
        .setText("CaptionLogonHost", "Survey data");
    // On the session's road, as the other one turns a forced prompt into SQL_DRIVER_COMPLETE. All
    // credentials are there, so the dialog appears only because it is forced.
    return logOn(Road::kSession, site, "DRIVER=Survey;UID=ada;PWD=analytic", VGSS_PROMPT_ALWAYS);
  };
  EXPECT_EQ(atTerminal(program, {"\n", "\n"}),
            "Survey data\nHost User Name [ada]: \nHost Password [****]: \nok");
}

// ---- Tokens ----

std::string tokenOf(const AttributeList& first, const AttributeList& second = {}) {
  // A token is two attribute lists, each copied byte for byte over its allocated length. A second
  // list without attributes still contributes its header.
  std::string token;
  for (const BREM_AttrList* list : {first.get(), second.get()})
    token.append(reinterpret_cast<const char*>(list), list->allocated);
  return token;
}

// Attributes 2 and 3 are the range of versions that the client offers, 4 is the user and 5 the
// password.
AttributeList firstRequest(int32_t lowest = 1, int32_t highest = 1, const char* user = "ada",
                           const char* password = "analytic") {
  return AttributeList().add(2, lowest).add(3, highest).add(4, user).add(5, password);
}

AttributeList credentials() {
  return AttributeList().add(kBRSEC_ATTRIB_UID, "ada").add(kBRSEC_ATTRIB_PWD, "analytic");
}

TEST_F(Accounts, TheServiceTakesOnlyAWellFormedRequest) {
  const std::string good = tokenOf(firstRequest());
  // Overwrites four bytes in a copy and leaves the rest of the request as it was, so a refusal is
  // due to that one field.
  const auto withWord = [&](size_t offset, uint32_t value) {
    return std::string(good).replace(offset, sizeof value, reinterpret_cast<char*>(&value),
                                     sizeof value);
  };
  const size_t second = firstRequest().get()->allocated;
  set("blank", "good:");
  // Version 1 must lie in the offered range: 0 to 7 passes, 2 to 2 and 0 to 0 do not. Most other
  // cases spoil one thing: an attribute that is unknown or out of place, a wrong type, surplus
  // bytes, or a size or count beyond the data. 0xFFFFFFF8 is so near the top of 32 bits that
  // adding 8 wraps round to 0.
  const std::pair<std::string, uint32_t> cases[] = {
      {good, VGSS_S_COMPLETE},
      {tokenOf(firstRequest(0, 7)), VGSS_S_COMPLETE},
      {tokenOf(firstRequest(2, 2)), VGSS_S_BAD_VERSION},
      {tokenOf(firstRequest(0, 0)), VGSS_S_BAD_VERSION},
      {tokenOf(firstRequest(1, 1, "blank", "")), VGSS_S_FAILURE},
      {tokenOf(firstRequest().add(99, 1)), VGSS_S_DEFECTIVE_TOKEN},
      {tokenOf(firstRequest().add(10, "difference")), VGSS_S_DEFECTIVE_TOKEN},
      {tokenOf(AttributeList().add(2, 1).add(3, 1).add(4, "ada").add(5, 0)),
       VGSS_S_DEFECTIVE_TOKEN},
      {good + "more", VGSS_S_DEFECTIVE_TOKEN},
      {withWord(offsetof(BREM_AttrList, used), 1 << 20), VGSS_S_DEFECTIVE_TOKEN},
      {withWord(offsetof(BREM_AttrList, allocated), 0xFFFFFFF8), VGSS_S_DEFECTIVE_TOKEN},
      {withWord(offsetof(BREM_AttrList, count), 40), VGSS_S_DEFECTIVE_TOKEN},
      {withWord(sizeof(BREM_AttrList) + offsetof(BREM_Attr, size), 4096), VGSS_S_DEFECTIVE_TOKEN},
      {withWord(second + offsetof(BREM_AttrList, count), 1), VGSS_S_DEFECTIVE_TOKEN},
  };
  for (size_t i = 0; auto [token, status] : cases)
    EXPECT_EQ(Peer(kPlain).accept(token), status) << "case " << i++;
  // Each proper prefix of a good token, from the empty one on, must be refused as defective.
  for (size_t size = 0; size < good.size(); ++size) {
    std::string token = good.substr(0, size);
    EXPECT_EQ(Peer(kPlain).accept(token), VGSS_S_DEFECTIVE_TOKEN) << size;
  }
  EXPECT_EQ(entryOf("ada"), "good:analytic");

  svclayer::Owned<VGSS_Context> context;
  uint32_t minor;
  // The table has a row for this name, so the refusal comes from the module itself.
  EXPECT_EQ(VGSS_Create(mechanismTable(), "OSLogon(Other)", svclayer::into(context), &minor),
            VGSS_S_BAD_MECH);
}

TEST_F(Accounts, BeingAskedForANewPasswordIsNoLicenceToChangeAnothers) {
  set("stale", "stale:analytic");
  AttributeList request = firstRequest(1, 1, "stale");
  BREM_AttrList_AddBoolean(request.address(), 11, true);
  std::string token = tokenOf(request);
  Peer service(kChanging);
  ASSERT_EQ(service.accept(token), VGSS_S_CONTINUE_NEEDED);
  // The exchange was opened for stale, but the second token names ada, with a wrong password. The
  // service must check the old password of the account in this token and not rely on the first
  // step.
  token = tokenOf(AttributeList().add(1, 1).add(4, "ada").add(5, "guess").add(10, "difference"));
  EXPECT_EQ(service.textOf(service.accept(token)), kWrongPassword);
  EXPECT_EQ(entryOf("ada"), "good:analytic");
}

TEST_F(Accounts, TheClientTakesOnlyAWellFormedReply) {
  // A reply needs version 1, attributes 4 and 5, which may be empty, and a result in 9. Result 6
  // completes the client and 5 reports expired credentials; 7 is not accepted and makes the token
  // defective.
  const auto reply = [](int32_t version, int32_t result) {
    return tokenOf(AttributeList().add(1, version).add(4, "").add(5, "").add(9, result));
  };
  const std::pair<std::string, uint32_t> cases[] = {
      {reply(1, 6), VGSS_S_COMPLETE},
      {reply(1, 5), VGSS_S_CREDENTIALS_EXPIRED},
      {reply(1, 7), VGSS_S_DEFECTIVE_TOKEN},
      {reply(2, 6), VGSS_S_DEFECTIVE_TOKEN},
      {tokenOf(AttributeList().add(1, 1).add(9, 6)), VGSS_S_DEFECTIVE_TOKEN},
      {"", VGSS_S_DEFECTIVE_TOKEN},
  };
  for (size_t i = 0; auto [token, status] : cases) {
    Peer client(kChanging, credentials());
    std::string request;
    ASSERT_EQ(client.initiate(request), VGSS_S_CONTINUE_NEEDED);
    EXPECT_EQ(client.initiate(token), status) << "case " << i++;
  }
}

TEST_F(Accounts, AnAttributeThatCannotBeTheServicesAdmissionIsRefused) {
  Peer client(kPlain);
  for (AttributeList offer : {credentials().add(kBRSEC_ATTRIB_ADMISSION, 1),
                              credentials().add(kBRSEC_ATTRIB_ADMISSION, "short")})
    EXPECT_EQ(VGSS_SetContextAttributes(client, offer.get(), &client.minor),
              VGSS_S_CALL_BAD_STRUCTURE);
}

TEST_F(Accounts, NoPasswordCanBeReadOnTheWire) {
  Peer client(kPlain, credentials());
  std::string token;
  client.initiate(token);
  Body wire;
  ASSERT_EQ(VGSS_WrapToStream(client, wire.stream.get(), token.data(), token.size(), &client.minor),
            VGSS_S_COMPLETE);
  // Without this check the next one would also pass for a token that had no password in it.
  EXPECT_THAT(token, HasSubstr("analytic"));
  EXPECT_THAT(wire.bytes(), testing::Not(HasSubstr("analytic")));
}

TEST_F(Accounts, AFailureHasItsReasonAsMinorStatusAndAsNarrowText) {
  IVGSS* module;
  void *context, *output;
  uint32_t minor, length;
  ASSERT_EQ(VGSS_GetMechanism(mechanismTable(), kPlain, &module, nullptr, &minor), VGSS_S_COMPLETE);
  module->CreateContext(module, kPlain, &context, &minor);
  set("ada", "barred:analytic");
  const std::string token = tokenOf(firstRequest());
  EXPECT_EQ(module->AcceptSecContext(module, &context, nullptr, token.size(), token.data(), &length,
                                     &output, &minor),
            VGSS_S_FAILURE);
  EXPECT_EQ(minor, 9u);

  MSGMGR_Handle* messages;
  MSGMGR_Create(&messages, svclayer::kMessageLibrary, nullptr);
  char text[200];
  length = sizeof text;
  module->DisplayStatusSB(module, context, messages, 0, VGSS_S_FAILURE, minor, text, &length);
  // length goes in as the size of the buffer and comes back as that of the text with its null,
  // hence the subtraction.
  EXPECT_THAT(std::string(text, length - 1),
              EndsWith("password: Permission denied: Barred until Monday."));
  MSGMGR_Destroy(messages, nullptr);
  module->DeleteContext(module, &context, &minor);
}

TEST_F(Accounts, TheServiceKnowsItsUserAndCanActAsThatUser) {
  set("nobody", "good:analytic");
  std::string token = tokenOf(firstRequest(1, 1, "nobody"));
  Peer service(kPlain);
  ASSERT_EQ(service.accept(token), VGSS_S_COMPLETE);
  EXPECT_EQ(service.userName(), "nobody");
  uint32_t id = 0;
  VGSS_InquireContext(service, &id, sizeof id, VGSS_USER_ID, &service.minor);
  EXPECT_EQ(id, getpwnam("nobody")->pw_uid);
  expectImpersonation(service, "nobody", "not permitted");

  // One whom only PAM knows.
  set("no-such-account", "good:analytic");
  // PAM admits this user, but the system has no account of that name and so no id to give or to
  // act as. The logon itself must still complete.
  token = tokenOf(firstRequest(1, 1, "no-such-account"));
  Peer other(kPlain);
  ASSERT_EQ(other.accept(token), VGSS_S_COMPLETE);
  EXPECT_EQ(VGSS_InquireContext(other, &id, sizeof id, VGSS_USER_ID, &other.minor), VGSS_S_FAILURE);
  EXPECT_EQ(VGSS_ImpersonateUser(other, &other.minor), VGSS_S_FAILURE);
}

}  // namespace
}  // namespace support
