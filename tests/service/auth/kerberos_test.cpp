// Logging on with a ticket from an MIT KDC, which runs in a temporary folder for these tests.
#include <gssapi/gssapi.h>
#include <sanitizer/lsan_interface.h>

#include "platform/paths.h"
#include "tests/service/auth/clients.h"
#include "tests/support/kerberos_realm.h"

namespace support {
namespace {

// GSSAPI keeps the mechanisms that it has once found, so it must find none from the start.
[[maybe_unused]] const int kNoFurtherMechanisms = setenv("GSS_MECH_CONFIG", "/dev/null", 1);

// Gives the completed name or, if there is none, the text of the reason, so a comparison that
// fails shows why.
std::string completed(const char* principal, const char* mechanism = "Kerberos") {
  Peer peer(mechanism);
  svclayer::Owned<char> result;
  const uint32_t status =
      VGSS_CompletePrincipal(peer, principal, svclayer::into(result), &peer.minor);
  return result ? result.get() : peer.textOf(status);
}

class Kerberos : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(realm.getTicket()) << realm.output(); }
  void dropTicket() { platform::removeFile(realm.folder.pathOf("tickets")); }

  // A lambda, because the default for the mechanism would be lost if completed itself were passed.
  Realm realm{[](const char* name) { return completed(name); }};
};

class KerberosLogon : public Kerberos, public testing::WithParamInterface<Road> {
 protected:
  std::string logOn(const std::string& principal, const std::string& keywords = "") {
    const Site site("ServiceAuthMethods=Kerberos\nServiceKerberosPrincipal=" + principal);
    return support::logOn(GetParam(), site, keywords);
  }
  // The site has to describe a package that is not among the standard mechanisms, whereas the
  // client already has it from kMechanisms. Both must use the same name.
  std::string logOnWithPackage(const std::string& name) {
    const Site site(
        "ServiceAuthMethods=" + name, "",
        "[Mechanism_0]\nMechanismName=" + name + "\nMechanismProviderMechanism=" + name +
            "\nMechanismLocator=libauthsspi.so\nMechanismInitRoutine=CVGSS_Sspi_Init\n");
    return support::logOn(GetParam(), site, "");
  }
};
INSTANTIATE_TEST_SUITE_P(, KerberosLogon, kBothRoads, testing::PrintToStringParamName());

TEST_P(KerberosLogon, ATicketLogsOnAndWhatIsMissingIsNamed) {
  constexpr char kNoCredentials[] = "SEC_E_NO_CREDENTIALS : No credentials are available";
  EXPECT_EQ(logOn(""), "ok");
  EXPECT_EQ(logOn("survey"), "ok");
  // A ticket needs no password, so the logon succeeds and the new password goes unused. The driver
  // reports that; on the session's road there is no such message.
  EXPECT_THAT(logOn("", "UID=ada;PWD=analytic;NPWD=difference"),
              testing::MatchesRegex(GetParam() == Road::kSession ? "ok" : "ok .* unchanged .*"));
  EXPECT_EQ(logOnWithPackage("Negotiate"), "ok");
  EXPECT_THAT(logOn("unheard"), refusedWith("SEC_E_TARGET_UNKNOWN"));
  {
#ifdef __SANITIZE_ADDRESS__
    // MIT Kerberos 1.20 loses its copy of a principal for which it finds no key.
    const __lsan::ScopedDisabler knownLeak;
#endif
    EXPECT_THAT(logOn("keyless"),
                AllOf(refusedWith("Authentication failed"), HasSubstr(kNoCredentials)));
  }

  // The logons above have left service tickets in the cache, and with those a logon could succeed
  // without the KDC. The new ticket has to be fetched before the KDC stops.
  realm.getTicket();  // without those for the services
  realm.stopKdc();
  EXPECT_THAT(logOn(""), refusedWith("SEC_E_NO_AUTHENTICATING_AUTHORITY"));
  dropTicket();
  EXPECT_THAT(logOn(""), refusedWith(kNoCredentials));
  EXPECT_THAT(logOnWithPackage("Negotiate"), refusedWith(kNoCredentials));
}

TEST_F(Kerberos, BothSidesProveThemselvesAndNoTokenCountsTwice) {
  const std::string principal = completed("survey");
  Peer client("Kerberos"), service("Kerberos");
  std::string token;
  ASSERT_EQ(client.initiate(token, principal.c_str()), VGSS_S_CONTINUE_NEEDED);
  // Kept because accept overwrites token. It is tried on the wrong acceptor first and repeated
  // after the real exchange.
  const std::string request = token;
  const auto refusalOf = [](std::string bad, const std::string& acceptor) {
    Peer other("Kerberos");
    return other.textOf(other.accept(bad, acceptor.c_str()));
  };
  // Comes before the real accept, so that the refusal is for the principal and not for a repeated
  // token.
  EXPECT_THAT(refusalOf(request, completed("host")), StartsWith("SEC_E_WRONG_PRINCIPAL"));
  for (const char* noToken : {"", "nonsense"})
    EXPECT_THAT(refusalOf(noToken, principal), StartsWith("SEC_E_"));

  ASSERT_EQ(service.accept(token, principal.c_str()), VGSS_S_COMPLETE);
  const std::string proof = token;
  EXPECT_EQ(client.initiate(token), VGSS_S_COMPLETE);
  EXPECT_EQ(token, "");
  EXPECT_EQ(service.userName(), std::string("nobody@") + kRealm);
  expectImpersonation(service, "nobody", "SEC_E_NO_IMPERSONATION");

  // The request that has just been accepted, now given to another context: the refusal does not
  // depend on the peer that took it first.
  EXPECT_THAT(refusalOf(request, principal), StartsWith("SEC_E_OUT_OF_SEQUENCE"));
  Peer deceived("Kerberos");
  deceived.initiate(token, principal.c_str());
  // The proof answers the first client's request, so it cannot complete a client that has sent
  // another.
  EXPECT_EQ(deceived.initiate(token = proof), VGSS_S_FAILURE);
}

TEST_F(Kerberos, TheClientDelegatesItsTicket) {
  std::string token;
  Peer("Kerberos").initiate(token);
  gss_buffer_desc input{token.size(), token.data()}, output{};
  gss_ctx_id_t context = GSS_C_NO_CONTEXT;
  OM_uint32 minor, flags = 0;
  // GSSAPI is called directly because Peer gives no access to the flags, which tell whether a
  // ticket came along.
  EXPECT_EQ(gss_accept_sec_context(&minor, &context, GSS_C_NO_CREDENTIAL, &input, nullptr, nullptr,
                                   nullptr, &output, &flags, nullptr, nullptr),
            GSS_S_COMPLETE);
  EXPECT_TRUE(flags & GSS_C_DELEG_FLAG);
  gss_release_buffer(&minor, &output);
  gss_delete_sec_context(&minor, &context, nullptr);
}

TEST_F(Kerberos, APrincipalIsCompletedWithTheTicketsRealmElseTheDefaultOne) {
  realm.folder.write("other.conf", "[libdefaults]\ndefault_realm = OTHER.TEST\n");
  // The ticket was fetched under the realm's own settings, so its realm and the default one now
  // differ. That is what lets the two results below show which of them was used.
  setenv("KRB5_CONFIG", realm.folder.pathOf("other.conf").c_str(), 1);
  EXPECT_THAT(completed(""), testing::MatchesRegex("host/[a-z0-9._-]+@TABULON\\.TEST"));
  dropTicket();
  EXPECT_THAT(completed("survey"), testing::MatchesRegex("survey/[a-z0-9._-]+@OTHER\\.TEST"));
  EXPECT_EQ(completed("a/b@C"), "a/b@C");
  EXPECT_EQ(completed("survey", "NTLM"), "");
}

TEST(IntegratedLogon, APackageThatIsNotInstalledIsNotFound) {
  // The name is in the mechanism table, so the context can be made, and it is the first step that
  // fails.
  Peer client("NTLM");
  std::string token;
  EXPECT_THAT(client.textOf(client.initiate(token)), StartsWith("SEC_E_SECPKG_NOT_FOUND"));
}

TEST(IntegratedLogon, AStatusWithoutATextIsShownInDigitsIfTheyFit) {
  Peer peer("Kerberos");
  peer.minor = 0x1234ABCD;
  // Ten characters and the terminating null need 11. With 10 the number is left out whole, while
  // the known text further down is cut to nine characters.
  EXPECT_EQ(peer.textOf(VGSS_S_FAILURE, 11), "0x1234ABCD");
  EXPECT_EQ(peer.textOf(VGSS_S_FAILURE, 10), "");
  peer.minor = 0x80090324;
  EXPECT_EQ(peer.textOf(VGSS_S_FAILURE, 10), "SEC_E_TIM");
}

}  // namespace
}  // namespace support
