// The life of a connection: its handle, the address and TLS of its session, the handshake in which
// both sides agree on level, features, scrambling and code page, and its end.
#include <unistd.h>

#include <cstdlib>

#include "odbc/client/middleware/chain.h"
#include "odbc/client/middleware/directory.h"
#include "odbc/client/middleware/provide.h"
#include "platform/text.h"

namespace odbc::middleware {
namespace {

using svclayer::into;
using svclayer::kOk;

constexpr int32_t kOldestLevel = 7;                              // that this client speaks
constexpr char kTrustedCertificates[] = "../cacerts/certs.ini";  // from the client's folder
constexpr size_t kLongestAddress = 1024;
constexpr size_t kDesKeySize = 8, kSeedSize = 2;

// ---- The session ----

std::string findAddress(CCWorkArea& work) {
  CCConnContext& connection = work.connection();
  const bool isLookedUp = connection.usesDirectory == 1;
  const DirectoryEntry entry =
      isLookedUp ? readDirectoryEntry(work) : DirectoryEntry{connection.host, connection.port};
  if (entry.host.empty() || entry.port.empty()) {
    if (isLookedUp) work.post(Message::IncompleteEntry);
    work.fail(entry.host.empty() ? Message::NoHost : Message::NoPort);
  }
  if (!entry.dataSourceName.empty()) connection.dataSourceName = entry.dataSourceName;
  // The text has to begin with the number 1 to switch TLS on: "yes" becomes 0 in atoi and switches
  // it off. `prepareSession` calls this function before it reads `usesTls`, so that the entry can
  // still decide.
  if (!entry.encrypted.empty()) setTlsDefaults(connection, std::atoi(entry.encrypted.c_str()) == 1);
  return entry.host + ":" + entry.port;
}

// Cuts `text` into its trimmed items, which the result points to.
std::vector<const char*> CL_SplitList(std::string& text) {
  std::vector<const char*> items;
  // For "a, b,," the rounds end at 1, 4 and 5 and give "a" and "b"; the empty item between the
  // last two commas is skipped. Without a further comma `find` gives npos, which `min` cuts to the
  // text's size.
  for (size_t start = 0, end = 0; start < text.size(); start = end + 1) {
    end = std::min(text.find(',', start), text.size());
    const std::string_view item = platform::trim(std::string_view(text).substr(start, end - start));
    if (item.empty()) continue;
    // The zero lands on the comma or blank behind the item, or on the string's own terminator. The
    // next search starts beyond that place, so it isn't disturbed.
    text[item.end() - text.data()] = '\0';
    items.push_back(item.data());
  }
  return items;
}

// Prepares the context in a local owner and hands it to the connection only after
// CVSSL_Context_Init has succeeded; mode, suites, versions, cache and trust have to be set before
// that call. A failure part way destroys the unfinished context and leaves `connection.tls` empty.
void CL_CreateTlsContext(CCWorkArea& work) {
  CCConnContext& connection = work.connection();
  ERRLIB_ErrorStack* errors = connection.sessionErrors.get();
  const auto check = [&](uint32_t result) {
    if (result != kOk) work.failForSession(Message::TlsRefused);
  };
  connection.tls.reset();
  // The cache is shared by the connections. The guard lives to the end of the `if` statement, so
  // two threads can't both create it.
  if (const std::lock_guard lock(environment->tlsMutex); !environment->tlsCache) {
    check(CVSSL_Init(errors));
    check(CVSSL_Cache_Create(&environment->tlsCache, errors));
  }
  CVSSL_Context* context;
  check(CVSSL_Context_Create(&context, errors));
  std::shared_ptr<CVSSL_Context> owner(
      context, [](CVSSL_Context* ended) { CVSSL_Context_Destroy(ended, nullptr); });
  check(CVSSL_Context_SetMode(context, CVSSL_MODE_CLIENT, errors));

  // Copies, since CL_SplitList writes into its text. `suites` and `versions` point into them, so
  // they have to live until the calls below are done.
  std::string suiteText = connection.cipherSuites, versionText = connection.tlsProtocols;
  const std::vector suites = CL_SplitList(suiteText), versions = CL_SplitList(versionText);
  // An empty option leaves the choice to the library. A text such as " , " names nothing and is
  // refused, instead of being taken for an empty one.
  work.require(suiteText.empty() || !suites.empty(), Message::NoCipherSuites);
  if (!suites.empty())
    check(CVSSL_Context_SetCipherSuitesByDesc(context, suites.data(), suites.size(), errors));
  if (!versions.empty())
    check(
        CVSSL_Context_SetProtocolVersionsByDesc(context, versions.data(), versions.size(), errors));
  if (connection.usesTlsCache == 1)
    check(CVSSL_Context_SetSessionCache(context, environment->tlsCache, errors));
  const std::string trusted = environment->folder + kTrustedCertificates;
  CVSSL_TrustMgr* trust;
  check(CVSSL_TrustMgr_Create(trusted.c_str(), &trust, errors));
  // The result is kept for a moment because `check` throws: the trust manager has to be given back
  // first, whether it was attached or not.
  const uint32_t attached = CVSSL_Context_SetTrustMgr(context, trust, errors);
  CVSSL_TrustMgr_Destroy(trust, nullptr);
  check(attached);
  check(CVSSL_Context_Init(context, errors));
  connection.tls = std::move(owner);
}

void prepareSession(CCWorkArea& work) {
  CCConnContext& connection = work.connection();
  const auto set = [&](int32_t id, const void* value, size_t size) {
    work.require(size == 0 || SESMGR_Session_Attribute_Set(connection.session.get(), id, value,
                                                           size, nullptr, nullptr) == 0,
                 Message::NoMemory);
  };
  const auto setText = [&](int32_t id, const std::string& text) {
    set(id, text.c_str(), text.size());
  };
  const std::string address = findAddress(work);
  work.require(address.size() <= kLongestAddress, Message::AddressTooLong);
  set(kSESMGR_ATTR_PROTOCOL, &kSESMGR_PROTOCOL_TCP, sizeof kSESMGR_PROTOCOL_TCP);
  setText(kSESMGR_ATTR_CONNECT_ADDRESS, address);
  setText(kSESMGR_ATTR_IIOP_OBJECT_KEY, connection.objectKey);
  setText(kSESMGR_ATTR_IIOP_OPERATION_TARGET, connection.operationTarget);
  setText(kSESMGR_ATTR_CONVERSATION_TEXT, connection.conversation);
  if (connection.usesTls != 1) return;
  CL_CreateTlsContext(work);
  const CVSSL_Context* context = connection.tls.get();
  set(kSESMGR_ATTR_TLS_CONTEXT, &context, sizeof context);
}

// ---- The handshake ----

// After the signature and the count, each item is its tag, the length of its value, and the value.
// All these numbers take four bytes: LowestLevel 7 is 00000001 00000004 00000007.
void writeHandshake(const CCConnContext& connection, STRM_Stream& stream) {
  using enum HandshakeItem;
  const std::pair<HandshakeItem, int32_t> numbers[] = {{LowestLevel, kOldestLevel},
                                                       {HighestLevel, kHighestLevel},
                                                       {ClientType, connection.clientType},
                                                       {ClientVersion, connection.clientVersion},
                                                       {OfferedFeatures, connection.features},
                                                       {DataModelVersion, -1}};
  (connection.usesEngineSignature == 1 ? STRM_PutASCIILumenforge : STRM_PutASCIICorvantis)(&stream);
  // Six numbers and the locale make 7. The locale isn't in the table, so it is counted by hand.
  stream.putFixed<int32_t>(std::size(numbers) + 1);  // with the locale
  for (const auto& [tag, value] : numbers) {
    stream.putFixed(tag);
    stream.putFixed<int32_t>(sizeof value);
    stream.putFixed(value);
  }
  const std::string_view locale = MSGWICU_GetICULocale();
  stream.putFixed(Locale);
  // A text has a length of its own, inside that of its item.
  stream.putFixed<int32_t>(sizeof(int32_t) + locale.size());
  // For "en_US" the item's length is 9: four bytes that hold the inner length 5, then the five
  // characters.
  stream.putBinary(locale);
}

// An item that the reply leaves out keeps the value given here. For those that a service must send
// it is one that `accept` refuses.
struct HandshakeReply {
  int32_t level = 0, serverType = 0, serverVersion = 0, features = 0, dataModelVersion = -1;
  // -1 lies below Scrambling::None, so a service that names no mode is refused and isn't taken to
  // want plain text.
  Scrambling scrambling{-1};
  std::string codePage = "ASCII";
  uint8_t keyMaterial[kDesKeySize] = {};
};

// Expects the layout that `writeHandshake` uses, with the items in whatever order. Only the form
// is checked here; whether the values will do is for `accept` to say.
HandshakeReply readHandshake(CCWorkArea& work, STRM_Stream& stream) {
  (work.connection().usesEngineSignature == 1 ? STRM_GetASCIILumenforge
                                              : STRM_GetASCIICorvantis)(&stream);
  work.require(stream.error == STRM_Stream::kSound, Message::OtherProduct);
  const auto require = [&](bool holds) {
    work.require(holds && stream.error == STRM_Stream::kSound, Message::BadHandshake);
  };
  HandshakeReply reply;
  int32_t count = stream.getFixed<int32_t>();
  // A negative count is refused, not read as an empty list. One that is too high ends at the first
  // read that fails, because `require` looks at the stream's error in each round.
  for (require(count >= 0); count > 0; --count) {
    const auto tag = stream.getFixed<HandshakeItem>();
    const auto length = stream.getFixed<uint32_t>();
    const uint64_t end = stream.position + length;
    switch (tag) {
      case HandshakeItem::Level: reply.level = stream.getFixed<int32_t>(); break;
      case HandshakeItem::ServerType: reply.serverType = stream.getFixed<int32_t>(); break;
      case HandshakeItem::ServerVersion: reply.serverVersion = stream.getFixed<int32_t>(); break;
      case HandshakeItem::AgreedFeatures: reply.features = stream.getFixed<int32_t>(); break;
      case HandshakeItem::DataModelVersion:
        reply.dataModelVersion = stream.getFixed<int32_t>();
        break;
      case HandshakeItem::ScramblingMode: reply.scrambling = stream.getFixed<Scrambling>(); break;
      case HandshakeItem::CodePage: reply.codePage = stream.getBinary(); break;
      case HandshakeItem::ScramblingKey: {
        const std::string_view key = stream.getBinary();
        // Must stand before the copy: it keeps the size within the eight bytes of `keyMaterial`
        // and also rejects a key whose reading failed. A two-byte seed fills just the front.
        require(key.size() == kDesKeySize || key.size() == kSeedSize);
        std::memcpy(reply.keyMaterial, key.data(), key.size());
        break;
      }
      default: stream.take(length);  // an item of a newer service
    }
    // The reads have to use up exactly the stated length. A Level with length 8 fails, as four
    // bytes are read; an unknown item passes, as `take` skips what was stated.
    require(stream.position == end);
  }
  return reply;
}

bool createCiphers(CCConnContext& connection, const HandshakeReply& reply) {
  // Cleared first, so that a new attempt doesn't go on with an earlier one's ciphers when the
  // service now asks for another mode.
  connection.requestCipher = nullptr;
  connection.replyCipher = nullptr;
  connection.byteSwap = nullptr;
  if (reply.scrambling == Scrambling::None) return true;
  if (reply.scrambling == Scrambling::ByteSwap)
    return ByteSwap_CreateContext(reply.keyMaterial, into(connection.byteSwap), nullptr) == kOk;
  const bool isTriple = reply.scrambling == Scrambling::TripleDes;
  const auto key = isTriple ? environment->key("TripleDesKey", 3 * kDesKeySize)
                            : environment->key("DesKey", kDesKeySize);
  // The key comes from the settings; what the service sent only starts the chaining. Each direction
  // chains by itself, so each needs a cipher.
  const auto create = [&](Owned<DES_Context>& cipher) {
    return DES_CreateContext(isTriple ? DES_TRIPLE : DES_SINGLE, DES_MODE_CBC, DES_PAD_TO_BLOCKS,
                             key->data(), reply.keyMaterial, into(cipher), nullptr) == kOk;
  };
  // `key` has to be tested first, since `create` reads through it. Without a key in the settings
  // the result is false, as for a cipher that can't be made.
  return key && create(connection.requestCipher) && create(connection.replyCipher);
}

void accept(CCWorkArea& work, const HandshakeReply& reply) {
  CCConnContext& connection = work.connection();
  // The agreed features must be a subset of the offer: with 6 offered, 4 or 2 will do, but 8 or 12
  // leave a bit after the mask and fail.
  work.require(reply.level >= kOldestLevel && reply.level <= kHighestLevel &&
                   reply.serverType != 0 && reply.serverVersion >= 1 && reply.features != 0 &&
                   (reply.features & ~connection.features) == 0 &&
                   reply.scrambling >= Scrambling::None && reply.scrambling <= Scrambling::ByteSwap,
               Message::WrongVersion);
  work.require(createCiphers(connection, reply), Message::CannotCreateCipher);

  CodePages& pages = connection.codePages;
  if (pages.defaultServer.empty()) pages.defaultServer = environment->systemCodePage;
  pages.server = reply.codePage == "ASCII" ? pages.defaultServer : reply.codePage;
  selectTransliterator(work);

  // Nothing below can throw. A refused reply therefore leaves `connection.features` as the full
  // offer for the next attempt, while an accepted one narrows it to what was agreed.
  connection.level = reply.level;
  connection.serverType = reply.serverType;
  connection.serverVersion = reply.serverVersion;
  connection.features = reply.features;
  connection.dataModelVersion = reply.dataModelVersion;
}

// The packet written here goes out with the connect call, and the service's reply comes back in
// its place. `isConnected` is set only when that reply has been accepted, so after a failure the
// same handle may be tried again.
void CL_DoConnect(CCWorkArea& work) {
  CCConnContext& connection = work.connection();
  work.require(!connection.isConnected, Message::AlreadyConnected);
  prepareSession(work);
  STRM_Stream& stream = startPacket(work);
  writeHandshake(connection, stream);
  work.requireSound(stream);

  BUFMGR_Buffer* packet;
  STRM_GetBuffer(&stream, &packet);
  bool isOpen = false;
  work.unlocked([&] {
    isOpen =
        SESMGR_Session_Connect(connection.session.get(), &packet, connection.connectTimeout,
                               connection.localErrors.get(), connection.sessionErrors.get()) == 0;
  });
  // Comes before the result is judged, since failForSession throws: the stream gets its buffer
  // back in both cases.
  STRM_SetGetMode(&stream, packet);
  if (!isOpen) work.failForSession();
  // By now the session is open but `isConnected` is still false, and CQDisconnect would not close
  // it. A refused handshake must therefore close it here.
  try {
    accept(work, readHandshake(work, stream));
  } catch (...) {
    work.unlocked([&] { connection.closeSession(); });
    throw;
  }
  connection.isConnected = true;
  connection.isDead = false;
  // Lets a forked child be told from the process that opened the session.
  connection.process = getpid();
}

}  // namespace

Status CQAllocConnect(Handle* handle) {
  setIfWanted(handle, 0);
  return LAMBIC_Dispatch(Verb::AllocConnect, 0, [&](CCWorkArea& work) {
    // There is no connection yet that could hold messages, so the message's number itself becomes
    // the status. A context that CTXT_Alloc has accepted is released to its handle, and
    // CQDisconnect ends it.
    try {
      auto connection = std::make_unique<CCConnContext>();
      if (CTXT_Alloc(*connection))
        setIfWanted(handle, connection.release()->handle);
      else
        work.status = static_cast<Status>(Message::HandlesExhausted);
    } catch (const std::bad_alloc&) {
      work.status = static_cast<Status>(Message::NoMemory);
    }
  });
}

Status CQDoConnect(Handle connection) {
  return LAMBIC_Dispatch(Verb::DoConnect, connection, [](CCWorkArea& work) { CL_DoConnect(work); });
}

Status CQCancel(Handle connection) {
  return LAMBIC_Dispatch(Verb::Cancel, connection, [](CCWorkArea& work) {
    if (!work.connection().isConnected) return;
    // Once the lock is let go another thread may disconnect; this share keeps the session alive.
    std::shared_ptr session = work.connection().session;
    work.unlocked([&] {
      // A stack of its own, as the connection's may be in use by the request that is being
      // cancelled. A failure is just logged.
      const auto errors = svclayer::makeErrorStack();
      if (SESMGR_Session_Cancel(session.get(), INT32_MAX, errors.get(), errors.get()) != 0)
        CCU_DumpErrorStack(errors.get());
      session.reset();
    });
  });
}

Status CQDisconnect(Handle handle) {
  return LAMBIC_Dispatch(Verb::Disconnect, handle, [](CCWorkArea& work) {
    CCConnContext& connection = work.connection();
    // The flag falls before the lock is let go, so a CQCancel that arrives during the closing
    // finds nothing to do. A connection without a session is just freed.
    if (std::exchange(connection.isConnected, false))
      work.unlocked([&] { connection.closeSession(); });
    CTXT_Free(connection);
  });
}

}  // namespace odbc::middleware
