// Whom TLS trusts and what it agrees on, between our two sides and with OpenSSL's own programs.
#include "svclayer/runtime/tls.h"

#include <gmock/gmock.h>
#include <openssl/pem.h>

#include "admin/net/session_attributes.h"
#include "admin/net/session_io.h"
#include "admin/net/tls_session_cache.h"
#include "admin/net/trust_manager.h"
#include "tests/admin/net/authority.h"
#include "tests/admin/net/network.h"

namespace network {
namespace {

using namespace net;
using enum TlsMode;
using testing::HasSubstr;
using Names = std::vector<const char*>;

// A null pointer or an empty list means that the setting isn't made at all. The tests fill this by
// position, as in mode, own, trusted, versions, suites, so the order of the members matters.
struct Settings {
  TlsMode mode;
  const Identity *own = nullptr, *trusted = nullptr;
  Names versions, suites;
  std::shared_ptr<TlsSessionCache> cache;
};

// Applies what is given and calls init() last, because an initialized context takes no further
// changes. Failures of the setters and of init() pass through to the caller, which the test of
// refused settings relies on.
TlsContext contextOf(const Settings& settings) {
  TlsContext context;
  context.setMode(settings.mode);
  if (settings.own)
    context.setKeyManager(std::make_shared<KeyManager>(settings.own->file, settings.own->keyFile));
  if (settings.trusted)
    context.setTrustManager(TrustManager::fromFiles({&settings.trusted->file, 1}));
  if (!settings.versions.empty()) context.setProtocolVersions(settings.versions);
  if (!settings.suites.empty()) context.setCipherSuites(settings.suites);
  if (settings.cache) context.setSessionCache(settings.cache);
  context.init();
  return context;
}

// Two addresses, so that a test can reach the same server under a host its certificate doesn't
// name, or under a second one that it does.
ListenerSettings listening(const Settings& settings) {
  return {.hosts = {"127.0.0.1", "127.0.0.2"}, .tls = contextOf(settings)};
}

// The attribute holds a pointer, so this refers to the session's own information and is no copy.
// Callers read it while the client is connected.
const TlsConnectionInfo& infoOf(Client& client) {
  return *client.attribute<const TlsConnectionInfo*>(kSESMGR_ATTR_TLS_INFO);
}

class Tls : public testing::Test {
 protected:
  Authority authority;
  const Identity root = authority.issue({.name = "root", .maySign = true});
  const Identity server = authority.issue({"server", &root});
};

TEST_F(Tls, OnlyASoundWayToATrustedCertificateCounts) {
  // The client is given just the root or just the middle one. For the way from below to the root,
  // the server therefore has to show the middle certificate along with its own.
  const Identity middle = authority.issue({.name = "middle", .issuer = &root, .maySign = true});
  const Identity below = authority.issue({"below", &middle});
  // Days count from today: -9 to -1 has run out, and 1 to 9 has yet to begin.
  const Identity oldRoot =
      authority.issue({.name = "old", .maySign = true, .firstDay = -9, .lastDay = -1});
  const Identity oldSelf = authority.issue({.name = "self", .firstDay = -9, .lastDay = -1});
  // Has the name of the real root but a key of its own. A certificate it signs names the right
  // issuer, and the signature alone gives it away.
  const Identity falseRoot = authority.issue({.name = "root", .maySign = true});
  const Identity stranger = authority.issue({"a/b"});
  const struct {
    // Held by value because several rows issue their certificate on the spot. The trusted one is a
    // reference, since those identities are named above and outlive the table.
    Identity shown;
    const Identity& trusted;
    const char* reason;
    const char* host = "localhost";
  } cases[] = {
      {server, root, ""},
      {server, root, "", "127.0.0.1"},
      {below, root, ""},
      {below, middle, ""},
      {server, server, ""},
      {server, root, "not issued for the host '127.0.0.2'", "127.0.0.2"},
      {authority.issue({"other", &root, "DNS:other"}), root, "not issued for the host 'localhost'"},
      {authority.issue({.name = "late", .issuer = &root, .firstDay = -9, .lastDay = -1}), root,
       "'O=Acme, CN=late' is expired"},
      {authority.issue({.name = "early", .issuer = &root, .firstDay = 1, .lastDay = 9}), root,
       "CN=early' is not valid yet"},
      {authority.issue({"young", &oldRoot}), oldRoot, "CN=old' is expired"},
      {oldSelf, oldSelf, "CN=self' is expired"},
      {stranger, root, "has no trusted signer"},
      {authority.issue({"by a leaf", &server}), root, "invalid CA certificate"},
      {authority.issue({"by a trusted leaf", &server}), server, "invalid CA certificate"},
      {authority.issue({"forged", &falseRoot}), root, "Signature of certificate"},
      {authority.issue({"server"}), server, "different from certificate in trust manager"},
  };
  for (const auto& test : cases) {
    EchoService service(listening({kServer, &test.shown}));
    Client client(service.address(test.host), nullptr, contextOf({kClient, {}, &test.trusted}));
    // An empty reason stands for success. The check below then matches whatever text there is, as
    // an empty string is part of any other.
    EXPECT_EQ(client.connect(), *test.reason ? 319 : 0) << test.shown.file << client.reasons;
    EXPECT_THAT(client.reasons, HasSubstr(test.reason));
  }
}

TEST_F(Tls, ServersAskForOrRequireAClientsCertificate) {
  const Identity known = authority.issue({"known", &root}), unknown = authority.issue({"unknown"});
  // The listener trusts the root, which signed the known certificate but not the unknown one. A
  // plain server doesn't ask and so doesn't mind the unknown one. One that asks accepts silence
  // but not a bad answer, and one that requires accepts neither.
  const std::tuple<TlsMode, const Identity*, int> cases[] = {
      {kServer, &unknown, 0},
      {kServerAskingForCertificate, nullptr, 0},
      {kServerAskingForCertificate, &unknown, 319},
      {kServerRequiringCertificate, nullptr, 319},
      {kServerRequiringCertificate, &unknown, 319},
      {kServerRequiringCertificate, &known, 0},
  };
  // In TLS 1.3 the client finishes its handshake before the server has judged its certificate, so
  // a refusal arrives later than in TLS 1.2. The connect has to report 319 in both. The spelling
  // in small letters shows that case doesn't matter.
  for (const char* version : {"TLS 1.2", "tls 1.3"}) {
    for (const auto& [mode, own, diagnostic] : cases) {
      EchoService service(listening({mode, &server, &root}));
      Client client(service.address(), nullptr, contextOf({kClient, own, &root, {version}}));
      for (int round = 0; round < 2; ++round) {  // the second resumes
        EXPECT_EQ(client.connect(), diagnostic) << version << static_cast<int>(mode);
        client.disconnect();
      }
      // A refused client must not reach the service at all, while an accepted one does so in both
      // rounds.
      EXPECT_EQ(service.connects, diagnostic ? 0 : 2);
    }
  }
}

TEST_F(Tls, ASessionIsResumedOnlyWithTheSameSettingsAddressAndName) {
  // Names all the hosts used below, so that a full handshake succeeds wherever a session isn't
  // resumed.
  const Identity twoHosts =
      authority.issue({"two", &root, "DNS:localhost,IP:127.0.0.1,IP:127.0.0.2"});
  for (const char* version : {"TLS 1.2", "TLS 1.3"}) {
    const ListenerSettings shared = listening({kServer, &twoHosts});
    // Both listeners are built from the same settings, so for the client they differ in nothing
    // but the port.
    EchoService service(shared), otherPort(shared);
    const auto cache = std::make_shared<TlsSessionCache>();
    // Builds a new context and client for each call. The cache is the one thing carried over, so a
    // resumed session can have come from nowhere else. A failed connect throws, as false would
    // read as a full handshake.
    const auto isResumed = [&](const std::string& address, const Identity& trusted) {
      Client client(address, nullptr, contextOf({kClient, {}, &trusted, {version}, {}, cache}));
      if (client.connect() != 0) throw std::runtime_error(client.reasons);
      EXPECT_EQ(infoOf(client).version, version);
      // Holds for resumed sessions too. The server sends no certificate in those, so the chain has
      // to have been kept with the session.
      EXPECT_EQ(CERT_GetSubjectDN(infoOf(client).peerChain.at(0).get()), "O=Acme, CN=two");
      return infoOf(client).isResumed;
    };
    // The first call fills the cache and the second finds the entry. The next four change the
    // address, the name, the port or the trusted certificate and must each shake hands in full.
    // The last shows that they haven't pushed out the first entry.
    EXPECT_FALSE(isResumed(service.address(), root));
    EXPECT_TRUE(isResumed(service.address(), root));
    EXPECT_FALSE(isResumed(service.address("127.0.0.2"), root));
    EXPECT_FALSE(isResumed(service.address("localhost"), root));
    EXPECT_FALSE(isResumed(otherPort.address(), root));
    EXPECT_FALSE(isResumed(service.address(), twoHosts));
    EXPECT_TRUE(isResumed(service.address(), root));
  }
}

TEST_F(Tls, OldVersionsAndSuitesAreUsedOnlyWhenNamed) {
  // The suites named below need an RSA key on the server, so this test has a server identity of
  // its own.
  const Identity rsa = authority.issue({.name = "rsa", .issuer = &root, .isRsa = true});
  const Names aes = {"tls_rsa_with_aes_128_cbc_sha"}, unencrypted = {"SSL_RSA_WITH_NULL_SHA"};
  const struct {
    Settings server, client;
    // Version number, suite number and suite name of the connection, or empty where the handshake
    // has to fail.
    std::string agreed;
  } cases[] = {
      {{kServer, &rsa}, {kClient, {}, &root}, "5 0 TLS_AES_256_GCM_SHA384"},
      {{kServer, &rsa, {}, {}, aes},
       {kClient, {}, &root, {}, aes},
       "4 31 TLS_RSA_WITH_AES_128_CBC_SHA"},
      {{kServer, &rsa, {}, {"TLS 1.0"}, aes},
       {kClient, {}, &root, {"SSL 3.0", "TLS 1.0"}, aes},
       "3 31 TLS_RSA_WITH_AES_128_CBC_SHA"},
      {{kServer, &rsa}, {kClient, {}, &root, {"TLS 1.0", "TLS 1.3"}}, "5 0 TLS_AES_256_GCM_SHA384"},
      {{kServer, &rsa, {}, {}, unencrypted},
       {kClient, {}, &root, {}, unencrypted},
       "4 2 SSL_RSA_WITH_NULL_SHA"},
      {{kServer, &rsa}, {kClient, {}, &root, {}, aes}, ""},
      {{kServer, &rsa, {}, {"TLS 1.2"}}, {kClient, {}, &root, {"TLS 1.0", "TLS 1.3"}}, ""},
      {{kServer, &rsa, {}, {"TLS 1.0"}}, {kClient, {}, &root}, ""},
      {{kServer, &rsa}, {kClient, {}, &root, {"TLS 1.0"}}, ""},
      {{kServer, &rsa, {}, {}, unencrypted}, {kClient, {}, &root}, ""},
  };
  // The rows show that a list of versions isn't a range: TLS 1.0 and TLS 1.3 on the client don't
  // meet a server with TLS 1.2 alone. An old suite or version needs naming on both sides, as the
  // rows that name it on one side fail.
  for (const auto& test : cases) {
    EchoService service(listening(test.server));
    Client client(service.address(), nullptr, contextOf(test.client));
    ASSERT_EQ(client.connect(), test.agreed.empty() ? 319 : 0) << &test - cases;
    if (test.agreed.empty()) continue;
    const TlsConnectionInfo& info = infoOf(client);
    EXPECT_EQ(std::to_string(info.versionId) + " " + std::to_string(info.cipherSuiteId) + " " +
                  info.cipherSuite,
              test.agreed);
  }
}

TEST_F(Tls, SettingsThatDontFitAreRefused) {
  // Two files that are fine by themselves but don't belong together: the server's certificate and
  // the root's key.
  const Identity mismatched{.file = server.file, .keyFile = root.keyFile};
  const Identity keyless{.file = server.file, .keyFile = server.file};
  const Identity missing{.file = authority.folder.pathOf("none")};
  // One whole certificate followed by the first 99 characters of another. The file is refused
  // altogether, although its beginning could be used.
  const Identity torn{
      .file = authority.folder.write("torn", server.chain + server.chain.substr(0, 99))};
  const char *rsa = "TLS_RSA_WITH_AES_128_CBC_SHA", *dsa = "TLS_DHE_DSS_WITH_AES_128_CBC_SHA";
  // Beside wrong names and files there are settings that are missing, such as a client without
  // trusted certificates, and ones that don't go together, such as TLS 1.3 with a suite that it
  // doesn't have.
  const std::pair<Settings, uint32_t> cases[] = {
      {{kUnset}, 8},
      {{kClient}, 14},
      {{kServer}, 13},
      {{kServerAskingForCertificate, {}, &root}, 15},
      {{kServerRequiringCertificate, &server}, 14},
      {{kServer, &server, {}, {}, {rsa, dsa}}, 12},
      {{kServer, &mismatched}, 19},
      {{kServer, &keyless}, 13},
      {{kClient, {}, &missing}, 58},
      {{kClient, {}, &torn}, 58},
      {{kClient, {}, &root, {"TLSv1.2"}}, 47},
      {{kClient, {}, &root, {"SSL 2.0", "SSL 3.0"}}, 16},
      {{kClient, {}, &root, {}, {"HIGH"}}, 46},
      {{kClient, {}, &root, {}, {"SSL_DH_DSS_WITH_DES_CBC_SHA"}}, 6},
      {{kClient, {}, &root, {}, {"SSL_RSA_EXPORT_WITH_RC4_40_MD5"}}, 30},
      {{kClient, {}, &root, {"TLS 1.3"}, {rsa}}, 30},
  };
  for (const auto& test : cases)
    EXPECT_EQ(failureOf([&] { contextOf(test.first); }), test.second) << &test - cases;

  // Called directly, because contextOf() skips an empty list and would not get this far.
  EXPECT_EQ(failureOf([] { TlsContext().setProtocolVersions({}); }), 4u);
  // forClient() hands out a context that is already initialized, so both a change of mode and a
  // second init() come too late.
  TlsContext ready = TlsContext::forClient(root.file);
  EXPECT_EQ(failureOf([&] { ready.setMode(kServer); }), 2u);
  EXPECT_EQ(failureOf([&] { ready.init(); }), 29u);
}

TEST_F(Tls, AKeyWithAPassPhraseIsRefusedByNameAndNobodyIsAsked) {
  const std::string locked = authority.folder.pathOf("locked.key");
  BIO* const file = BIO_new_file(locked.c_str(), "w");
  // With neither a key string nor a callback given, OpenSSL takes the last argument as the pass
  // phrase. The temporary string lives until the call is over.
  PEM_write_bio_PrivateKey(file, server.key.get(), EVP_aes_128_cbc(), nullptr, 0, nullptr,
                           std::string("phrase").data());
  // Closes the file, so that the key is completely written when the KeyManager reads it.
  BIO_free(file);
  // OpenSSL by default asks for the phrase at the terminal, where a test would hang. The failure
  // names the file instead, so that whoever runs the service can find it.
  EXPECT_THAT([&] { KeyManager(server.file, locked); },
              testing::ThrowsMessage<Failure>(HasSubstr(locked)));
}

TEST_F(Tls, TheDoorsTrustTheListedFilesOrElseTheMachines) {
  EchoService service(listening({kServer, &server}));
  const Identity other = authority.issue({"other"});
  const std::string list = authority.folder.pathOf("certs.ini");
  constexpr int kNoTrustManager = -1;
  // Goes through the C functions as an outside caller would. The trust manager is destroyed once
  // the context has it, and the context once the client has it, both before the connect. A success
  // therefore shows that neither depends on the caller's handle.
  const auto connect = [&] {
    CVSSL_TrustMgr* trust;
    if (CVSSL_TrustMgr_Create(list.c_str(), &trust, nullptr) != 0) return kNoTrustManager;
    CVSSL_Context* context;
    EXPECT_EQ(CVSSL_Init(nullptr) + CVSSL_Context_Create(&context, nullptr), 0u);
    CVSSL_Context_SetMode(context, CVSSL_MODE_CLIENT, nullptr);
    CVSSL_Context_SetTrustMgr(context, trust, nullptr);
    CVSSL_TrustMgr_Destroy(trust, nullptr);
    EXPECT_EQ(CVSSL_Context_Init(context, nullptr), 0u);
    Client client(service.address());
    EXPECT_EQ(client.set(kSESMGR_ATTR_TLS_CONTEXT, bytesOf(context)), 0);
    CVSSL_Context_Destroy(context, nullptr);
    return client.connect();
  };
  // The list doesn't exist yet during this loop, so trust comes from the file in SSL_CERT_FILE: a
  // stranger's, one that isn't there, and the root's.
  for (const auto& [file, result] :
       {std::pair{other.file, 319}, {root.file + "-not", kNoTrustManager}, {root.file, 0}}) {
    setenv("SSL_CERT_FILE", file.c_str(), true);
    EXPECT_EQ(connect(), result) << file;
  }
  // Now the machine trusts the root, which is 1.pem.
  for (const auto& [entries, result] : {std::pair<std::string, int>{"A=" + other.file, 319},
                                        {"A=" + other.file + "\nB=1.pem", 0},
                                        {"A=1.pem\nB=none.pem", kNoTrustManager},
                                        {"", kNoTrustManager}}) {
    // A list replaces the machine's certificates and doesn't add to them, so the first entry fails
    // although the machine trusts the root. 1.pem has no folder and is found beside the list. One
    // file that can't be read, or a list without entries, gives no trust manager at all.
    authority.folder.write("certs.ini", "[Certificates]\n" + entries);
    EXPECT_EQ(connect(), result) << entries;
  }
  // The environment belongs to the whole process, and later tests would otherwise go on trusting
  // this root.
  unsetenv("SSL_CERT_FILE");
}

TEST_F(Tls, TheDoorsNarrowVersionsAndSuitesByName) {
  const Identity rsa = authority.issue({.name = "rsa", .isRsa = true});
  const char *version = "TLS 1.2", *suite = "TLS_RSA_WITH_AES_256_CBC_SHA";
  EchoService service(listening({kServer, &rsa, {}, {}, {suite}}));
  CVSSL_Context* context;
  CVSSL_Context_Create(&context, nullptr);
  CVSSL_Context_SetMode(context, CVSSL_MODE_CLIENT, nullptr);
  const std::string list = authority.folder.write("certs.ini", "[Certificates]\nA=" + rsa.file);
  CVSSL_TrustMgr* trust;
  ASSERT_EQ(CVSSL_TrustMgr_Create(list.c_str(), &trust, nullptr), 0u);
  CVSSL_Context_SetTrustMgr(context, trust, nullptr);
  CVSSL_TrustMgr_Destroy(trust, nullptr);
  // A suite isn't a version, so the call is refused. The context must come out of it usable, as
  // the right calls follow on the same one.
  EXPECT_NE(CVSSL_Context_SetProtocolVersionsByDesc(context, &suite, 1, nullptr), 0u);
  EXPECT_EQ(CVSSL_Context_SetProtocolVersionsByDesc(context, &version, 1, nullptr), 0u);
  EXPECT_EQ(CVSSL_Context_SetCipherSuitesByDesc(context, &suite, 1, nullptr), 0u);
  CVSSL_Context_Init(context, nullptr);
  Client client(service.address());
  client.set(kSESMGR_ATTR_TLS_CONTEXT, bytesOf(context));
  CVSSL_Context_Destroy(context, nullptr);
  ASSERT_EQ(client.connect(), 0);
  EXPECT_EQ(infoOf(client).cipherSuite, suite);
}

TEST_F(Tls, OpenSslsProgramsShakeHandsWithUs) {
  EchoService service(listening({kServer, &server}));
  for (const std::string version : {" -tls1_2", " -tls1_3"}) {
    // Without input s_client ends right after the handshake, and the option to return on errors
    // turns a failed check into a failed exit.
    EXPECT_THAT(
        outputOf("openssl s_client -verify_return_error -verify_hostname localhost -CAfile " +
                 root.file + " -connect " + service.address() + version + " </dev/null"),
        testing::AllOf(HasSubstr("Verification: OK"), testing::EndsWith("status 0")));

    // It answers each line with the same one backwards.
    Program peer("openssl s_server -rev -client_renegotiation -accept 127.0.0.1:0 -cert " +
                 server.file + " -key " + server.keyFile + version);
    const SocketAddress address =
        resolve(TrEndPoint_ServiceUrl_Check(peer.lineAfter("ACCEPT "))).front();
    Socket socket = Socket::create(AF_INET);
    ASSERT_EQ(connect(socket.descriptor(), address.get(), address.length), 0);
    TlsConnection connection(TlsContext::forClient(root.file), socket, address, "localhost");
    const Deadline deadline = Deadline::in(kPatience);
    // Under TLS 1.2 the second handshake is a renegotiation, which s_server accepts from a client
    // because of its option -client_renegotiation. TLS 1.3 has none, so there the same call has to
    // get by with other means.
    for (int round = 0; round < 2; ++round) {  // the second handshake renews the keys
      ASSERT_TRUE(connection.handshake(deadline));
      char answer[10];
      // A ticket is no data.
      EXPECT_EQ(connection.receive(answer, Deadline::in(std::chrono::milliseconds(50))).outcome,
                Transfer::kTimedOut);
      ASSERT_TRUE(connection.send("abc\n", deadline));
      // Four bytes come back, with the line end still last, and the count keeps the unused rest of
      // the array out of the comparison.
      EXPECT_EQ(std::string(answer, connection.receive(answer, deadline).count), "cba\n");
    }
  }
}

TEST_F(Tls, APeerThatIsGoneGivesADiagnosticAndNoSignal) {
  Program peer(PROGRAM_FOLDER "/sessionecho serve 0 " + server.file + " " + server.keyFile);
  const std::string address = "localhost:" + peer.lineAfter("listening on ");
  // A client without TLS at a listener that expects it. Which diagnostic comes depends on how far
  // the client got before the other side closed.
  EXPECT_THAT(Client(address).connect(), testing::AnyOf(300, 310, 315));
  // Connected while the peer is still alive and kept for the end of the test, where the peer is
  // long dead.
  const auto endpoint =
      SESSION_TrEndPoint_Connect(std::make_shared<TransportManager>(nullptr), address,
                                 TlsContext::forClient(root.file), Deadline::never());
  Client client(address, nullptr, TlsContext::forClient(root.file));
  ASSERT_EQ(client.connect(), 0);
  peer.kill(SIGKILL);
  // The peer may still answer for a moment before the signal takes effect, so this asks until the
  // first failure.
  int diagnostic = 0;
  while (diagnostic == 0) diagnostic = client.exchange("anybody?");
  EXPECT_THAT(diagnostic, testing::AnyOf(310, 318));

  // Writing on after the peer's reset is what would raise SIGPIPE.
  shutdown(endpoint->id(), SHUT_WR);
  // The shutdown makes the write fail for certain, whenever the peer's reset arrives. An unguarded
  // write would then end the whole test program by the signal's default action, so returning with
  // a failure is itself the proof.
  EXPECT_THAT(failureOf([&] { endpoint->send("x", {}, Deadline::never()); }),
              testing::AnyOf(49u, 61u));
}

}  // namespace
}  // namespace network
