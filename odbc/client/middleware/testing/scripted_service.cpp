// The session interface over a script.
#include "odbc/client/middleware/testing/scripted_service.h"

#include "odbc/client/middleware/environment.h"
#include "platform/ini_file.h"
#include "svclayer/runtime/strings.h"

using namespace odbc::middleware;
using namespace svclayer;

// Stands in for the network: the session calls are answered in memory from the Script of the
// running test. Connect replies with the scripted handshake; Send reads a chain of requests,
// builds the reply and keeps it in the session until Recv hands it over. The session also holds
// the transliterator and the cipher, which both directions share and which Connect resets. The
// MiddlewareTest constructor has to set script before any session call, as the calls use it
// unchecked.
struct SESMGR_Session {
  // Empty until a successful logon, so text before that travels untranslated.
  Owned<TransliterationHandle> wire;
  // Set during the handshake, and only if the script asks for scrambling mode 3; while empty,
  // packets pass as they are.
  Owned<ByteSwap_Context> cipher;
  Owned<BUFMGR_Buffer> reply;
};

namespace {

constexpr uint32_t kHeaderSize = 5;
constexpr char kSeed[] = "ab";

// The stream starts with 64 bytes and grows as needed. It only borrows the transliterator, so
// later text must not be written to it once session.wire has been replaced.
Owned<STRM_Stream> newWriter(SESMGR_Session& session) {
  auto stream = makeStream();
  STRM_SetPutMode(stream.get(), makeBuffer(environment->buffers, 64).release());
  STRM_SetGrowSize(stream.get(), 64);
  STRM_SetTransliterator(stream.get(), session.wire.get());
  return stream;
}

std::string bytesOf(const STRM_Stream& stream) {
  return {stream.payload, stream.payload + stream.position};
}

// The block ends with the payload, so a sanitizer sees any step beyond it.
BUFMGR_Buffer* packetOf(std::string bytes) {
  // Damage comes before the buffer is allocated, so a shortened reply also gets a shorter block.
  // It sees the bytes without the packet header.
  if (script->damage) script->damage(bytes);
  BUFMGR_Buffer* packet = makeBuffer(environment->buffers, kHeaderSize + bytes.size()).release();
  packet->dataOffset = kHeaderSize;
  packet->length = bytes.copy(reinterpret_cast<char*>(packet->data) + kHeaderSize, bytes.size());
  return packet;
}

// The reply for a verb without a script: the numbers 3 for a logon and 300 for a cursor, no
// descriptions, and no output values after an execution. Verbs not named here get an empty body.
void answerPlainly(Verb verb, int32_t level, STRM_Stream& reply) {
  if (verb == Verb::Logon || verb == Verb::Open) reply.putUnsigned(verb == Verb::Logon ? 3 : 300);
  if (verb == Verb::Logon && level >= kLogonCodePageLevel) reply.putRawString(kWideCodePage);
  if (verb == Verb::GetDescribe || verb == Verb::GetDescribeParam) reply.putSigned(0);
  if (verb == Verb::Exec || verb == Verb::ExecDirect)
    for (const int32_t number : {5, 1, 0}) reply.putSigned(number);
  if (verb == Verb::Exec || verb == Verb::ExecDirect || verb == Verb::ExecRSN)
    reply.putFixed<int32_t>(0);
}

// Each part of a chain is the verb, the body with its length in front, and an end mark.
void putSubReply(STRM_Stream& chain, Verb verb, const STRM_Stream& body) {
  chain.putUnsigned(static_cast<uint32_t>(verb));
  chain.putBinary(bytesOf(body));
  chain.putSigned(kSubRequestEndMark);
}

std::string answerChain(SESMGR_Session& session, STRM_Stream& request) {
  const auto level = request.getFixed<int32_t>();
  EXPECT_EQ(request.getFixed<Verb>(), Verb::Chain);
  const auto subReplies = newWriter(session);
  int32_t count = 0, failingPosition = 0;
  std::string verbs;
  // Stops after the first refused verb, so what follows it in the chain is neither answered nor
  // recorded in the traffic.
  for (const auto asked = request.getFixed<int32_t>(); count < asked && failingPosition == 0;) {
    const auto verb = static_cast<Verb>(request.getUnsigned());
    // The sum is formed in 64 bits, so a large length can't wrap around to a small end.
    const uint64_t length = request.getFixed<uint32_t>(), end = request.position + length;
    verbs.append(count++ ? "+" : "")
        .append(CVPASSTR_cvpVerbAsString(static_cast<uint32_t>(verb), "?"));
    const auto body = newWriter(session);
    const auto failure = script->failures.find(verb);
    // A scripted answer is used even for a verb that is to fail, so a test can send values and an
    // error together. Without one, a failing verb has an empty body.
    if (const auto answer = script->answers.find(verb); answer != script->answers.end())
      answer->second(request, *body);
    else if (failure == script->failures.end())
      answerPlainly(verb, level, *body);
    putSubReply(*subReplies, verb, *body);
    if (failure != script->failures.end()) {
      // count already includes the failing verb, so the position counts from 1; the increment then
      // adds the diagnostic part. If the second verb of a chain is refused, the position is 2 and
      // the count 3.
      failingPosition = count++;
      const auto diagnostics = newWriter(session);
      diagnostics->putSigned(1);
      diagnostics->putString(failure->second);
      for (const int32_t number : {42, 2, 6, static_cast<int32_t>(verb), 0, 0})
        diagnostics->putSigned(number);
      putSubReply(*subReplies, Verb::GetDiagnostic, *diagnostics);
    }
    // An answer may leave part of its request unread, but must not read into the next one. The
    // next line moves on to the end, where the mark has to be.
    EXPECT_LE(request.position, end) << verbs;
    request.readWithin(end, request.readLimit);
    EXPECT_EQ(request.getSigned(), kSubRequestEndMark) << verbs;
  }
  const TranslitCodePages wide{"UTF-8", kWideCodePage};
  // The new code page applies from the next request on. The body of the logon reply has been
  // written by now, still without translation.
  if (verbs.ends_with("Logon") && failingPosition == 0 && level >= kLogonCodePageLevel)
    session.wire.reset(AllocTransliterationHandleIcu(&wide, nullptr));

  const auto header = newWriter(session);
  for (const int32_t number : {level, failingPosition ? 2 : 0, count, failingPosition})
    header->putFixed(number);
  // Guards the traffic, which a test may read while another thread is sending.
  const std::lock_guard lock(script->mutex);
  script->traffic.append(script->traffic.empty() ? "" : " ").append(verbs);
  return bytesOf(*header) + bytesOf(*subReplies);
}

int refuse(ERRLIB_ErrorStack* errors) {
  return pushError(errors, kSESMGR_MODULE, kSESMGR_ERR_CONNECT_FAILED,
                   {.description = "unreachable"});
}

}  // namespace

// Leaves the manager pointer untouched, as none of the session calls here looks at the manager.
int SESMGR_Create(CNTXT_Context*, SESMGR_Manager**, ERRLIB_ErrorStack*) { return 0; }
int SESMGR_Destroy(SESMGR_Manager*, ERRLIB_ErrorStack*) { return 0; }

// The caller owns the session until it passes it to SESMGR_Session_Destroy.
int SESMGR_Session_Create(SESMGR_Manager*, SESMGR_Session** session, ERRLIB_ErrorStack*) {
  *session = new SESMGR_Session;
  return 0;
}

int SESMGR_Session_Destroy(SESMGR_Session* session, ERRLIB_ErrorStack*) {
  delete session;
  return 0;
}

// Keeps the connect address for the tests to look at; other attributes are accepted and ignored.
int SESMGR_Session_Attribute_Set(SESMGR_Session*, int32_t id, const void* value, uint32_t length,
                                 ERRLIB_ErrorStack*, ERRLIB_ErrorStack*) {
  const std::lock_guard lock(script->mutex);
  if (id == kSESMGR_ATTR_CONNECT_ADDRESS)
    script->address.assign(static_cast<const char*>(value), length);
  return 0;
}

// Answers each attribute with the header size, so value must have room for four bytes.
int SESMGR_Session_Attribute_Get(SESMGR_Session*, int32_t, void* value, uint32_t, uint32_t*,
                                 ERRLIB_ErrorStack*, ERRLIB_ErrorStack*) {
  *static_cast<uint32_t*>(value) = kHeaderSize;
  return 0;
}

int SESMGR_Session_Connect(SESMGR_Session* session, BUFMGR_Buffer** packet, int32_t,
                           ERRLIB_ErrorStack*, ERRLIB_ErrorStack* errors) {
  if (!script->isReachable) return refuse(errors);
  *session = {};
  // The session has just been reset, so the handshake is written without a transliterator, and a
  // new connect on a used session starts clean.
  const auto reply = newWriter(*session);
  STRM_PutASCIICorvantis(reply.get());
  // The two text items below are added to the numeric ones.
  reply->putFixed<int32_t>(script->handshake.size() + 2);
  for (const auto& [tag, value] : script->handshake) {
    // Each item is a tag, the length of its value and the value, here always four bytes.
    for (const int32_t number : {static_cast<int32_t>(tag), 4, value}) reply->putFixed(number);
    if (tag == HandshakeItem::ScramblingMode && value == 3)
      ByteSwap_CreateContext(reinterpret_cast<const uint8_t*>(kSeed), into(session->cipher),
                             nullptr);
  }
  for (const auto& [tag, text] : {std::pair{HandshakeItem::CodePage, script->codePage},
                                  {HandshakeItem::ScramblingKey, kSeed}}) {
    reply->putFixed(tag);
    // The length covers the four bytes that putBinary puts in front of the text: a text of two
    // bytes gives 6.
    reply->putFixed<int32_t>(4 + text.size());
    reply->putBinary(text);
  }
  // The caller's packet is freed and replaced by the reply. It goes out unscrambled, since the
  // client learns mode and key from it.
  BUFMGR_Buf_Free(std::exchange(*packet, packetOf(bytesOf(*reply))), nullptr);
  return 0;
}

int SESMGR_Session_Send(SESMGR_Session* session, BUFMGR_Buffer* packet, int32_t, ERRLIB_ErrorStack*,
                        ERRLIB_ErrorStack* errors) {
  EXPECT_EQ(packet->dataOffset, kHeaderSize);
  // Unscrambles in place, before the stream starts to read the packet.
  if (session->cipher) ByteSwap_DecryptData(session->cipher.get(), packet, packet, nullptr);
  const auto request = makeStream();
  STRM_SetGetMode(request.get(), packet);
  STRM_SetTransliterator(request.get(), session->wire.get());
  if (!script->isReachable) return refuse(errors);
  // The script's damage is done inside packetOf, before scrambling, so a changed place means the
  // same byte with and without a cipher.
  session->reply.reset(packetOf(answerChain(*session, *request)));
  if (session->cipher)
    ByteSwap_EncryptData(session->cipher.get(), session->reply.get(), session->reply.get(),
                         nullptr);
  return 0;
}

// Ownership of the reply passes to the caller. A second call without a Send in between gives null.
int SESMGR_Session_Recv(SESMGR_Session* session, BUFMGR_Buffer** reply, ERRLIB_ErrorStack*,
                        ERRLIB_ErrorStack*) {
  *reply = session->reply.release();
  return 0;
}

int SESMGR_Session_Cancel(SESMGR_Session* session, int32_t, ERRLIB_ErrorStack*,
                          ERRLIB_ErrorStack*) {
  // Runs before the session is looked at, so a test can let other calls happen in the middle of a
  // cancel.
  if (script->onCancel) script->onCancel();
  return session->reply != nullptr;  // touches the session, which must still be there
}

int SESMGR_Session_Disconnect(SESMGR_Session*, ERRLIB_ErrorStack*, ERRLIB_ErrorStack*) { return 0; }

namespace odbc::middleware {

// Points at the service of the latest MiddlewareTest, so only one such fixture can be in use at a
// time.
Script* script = nullptr;

MiddlewareTest::MiddlewareTest(const std::string& moreSettings) {
  script = &service;
  // Takes the LDAP library from the driver's own settings, as the generated file replaces them.
  // The additional settings fall under VGSS unless they open a section themselves.
  const auto driver = platform::IniFile::read(LIBRARY_FOLDER "/libodbcdriver.ini");
  EXPECT_EQ(start("[LDAP]\nSharedObject=" + driver.value().value("LDAP", "SharedObject") +
                  "\n[VGSS]\n" + moreSettings),
            Status::Success);
}

// Shuts the client down while service still exists, because members are destroyed only after this
// body and closing sessions may still use the script.
MiddlewareTest::~MiddlewareTest() { CQTerm(); }

// Ends a running client first, so a test can start again with other settings.
Status MiddlewareTest::start(const std::string& settings) {
  CQTerm();
  return CQInit({kMessageLibrary, folder.path(), folder.write("client.ini", settings)});
}

Handle MiddlewareTest::allocate() {
  Handle handle;
  CQAllocConnect(&handle);
  set(handle, CCProvideItem::ofText(kCVP_PID_HOST, "/a b/c:é.ini"));
  set(handle, CCProvideItem::ofText(kCVP_PID_PORT, "Local"));
  return handle;
}

// Returns nothing because the ASSERT macros need a void function; a failed step leaves the later
// handles unset. The traffic so far is dropped, but CQOpen is deferred, so its Open shows up in
// the first chain of the test.
void MiddlewareTest::logOn(Handle& newConnection, Handle& newLogon, Handle& newCursor) {
  ASSERT_EQ(CQDoConnect(newConnection = allocate()), Status::Success);
  ASSERT_EQ(CQLogon(newConnection, {}, &newLogon), Status::Success);
  ASSERT_EQ(CQOpen(newLogon, &newCursor), Status::Success);
  const std::lock_guard lock(service.mutex);
  takeTraffic();
}

Status MiddlewareTest::set(Handle handle, CCProvideItem item, ContextType kind, bool defer) {
  return CQProvide(handle, kind, Direction::Set, {&item, 1}, defer);
}

int32_t MiddlewareTest::option(int32_t id) {
  auto item = CCProvideItem::ofInteger(id);
  EXPECT_EQ(CQProvide(connection, ContextType::Connection, Direction::Get, {&item, 1}),
            Status::Success);
  return item.integer;
}

// Joins the diagnostics of a handle with a bar. An error of the client itself appears as its
// message number, anything else as its text, so a refusal by the script reads as the words given
// in failures.
std::string MiddlewareTest::errorsOf(Handle handle, ContextType kind) {
  std::string list;
  CCDiagOf<std::string> record;
  for (uint32_t number = 1;
       CQGetDiagnostic(handle, kind, number, &record, nullptr) == Status::Success; ++number) {
    uint32_t module = 0;
    int32_t message;
    MSGMGR_ModuleId_Extract(record.nativeCode, &module, nullptr);
    MSGMGR_ModuleMsgNr_Extract(record.nativeCode, &message, nullptr);
    EXPECT_THAT(record.text, testing::Not(testing::StartsWith("No message")));
    list.append(list.empty() ? "" : "|")
        .append(module == kClientCoreModule ? std::to_string(message) : record.text);
  }
  return list;
}

Answer rowsInBlocks(int rows, int blockSize, std::function<void(STRM_Stream&, int)> putRow) {
  // The lambda keeps next between calls, so one answer serves one result, and a copy counts on its
  // own from the state it was copied in.
  return [=, next = 0](STRM_Stream& request, STRM_Stream& reply) mutable {
    request.getUnsigned();
    // Sends no more than the request asks for, the block holds or the result has left. With 25
    // rows and a block size of 7 the counts are 7, 7, 7 and 4, and the number after the count is 1
    // until the last block, where it is 0.
    const int32_t count = std::min({request.getSigned(), blockSize, rows - next});
    reply.putFixed(count);
    reply.putFixed<int32_t>(next + count < rows);
    for (const int end = next + count; next < end; ++next) putRow(reply, next);
    reply.putFixed<int32_t>(0);
  };
}

}  // namespace odbc::middleware
