// The handshake, and the numbered objects of a connection.
#include "svclayer/service/connection.h"

#include <unistd.h>

#include <algorithm>

#include "svclayer/service/bridge/database_logon.h"
#include "svclayer/service/request.h"
#include "svclayer/service/request_watch.h"

namespace svclayer {
namespace {

using namespace protocol;

// Numbers are 16 bits wide and start at 1, so the places 0 to 65534 carry the numbers 1 to 65535,
// and 0 names no object.
constexpr size_t kMaxObjects = UINT16_MAX;
constexpr size_t kMaxLocaleLength = 128;
constexpr int32_t kNoScrambling = 0;

// The initial values stand for items that the client leaves out. One that doesn't mention features
// is thus taken to offer all of them.
struct Offer {
  int32_t lowestLevel = 0, highestLevel = 0, clientType = 0, features = kAllFeatures;
  std::string locale;
};

// An item's length and value together have the form of a binary value, so one that we don't know is
// passed over like any other.
Offer readOffer(Reader& in) {
  // The signature comes before everything else. The stream records a failure instead of throwing
  // here, hence the test that follows.
  STRM_GetASCIILumenforge(&in.stream);
  if (in.stream.error != STRM_Stream::kSound)
    BREMERROR_Raise(message::kHandshakeRefused, "the client is of another product line");
  Offer offer;
  for (size_t left = in.checkedCount(in.fullNumber()); left > 0; --left) {
    const auto item = HandshakeItem(in.fullNumber());
    const std::string_view value = in.binary();
    // Called only for the items that are known to hold a number, so an unknown item may be shorter
    // than four bytes. The size test keeps the load within the item.
    const auto number = [&] {
      if (value.size() < sizeof(int32_t))
        BREMERROR_Raise(message::kMalformedPacket, "an item of the handshake is too short");
      return STRM_Stream::load<int32_t>(reinterpret_cast<const uint8_t*>(value.data()));
    };
    switch (item) {
      case HandshakeItem::LowestLevel: offer.lowestLevel = number(); break;
      case HandshakeItem::HighestLevel: offer.highestLevel = number(); break;
      case HandshakeItem::ClientType: offer.clientType = number(); break;
      case HandshakeItem::OfferedFeatures: offer.features = number(); break;
      case HandshakeItem::Locale: {
        // This value holds a length word and then the text. number() has made sure of the four
        // bytes that substr skips. A negative length turns into a huge size_t and is cut to 128
        // like any other that is too long, and substr stops at the end of the value.
        const size_t length = std::min<size_t>(number(), kMaxLocaleLength);
        offer.locale = value.substr(sizeof(int32_t), length);
        break;
      }
      default: break;
    }
  }
  return offer;
}

void writeAgreement(Writer& out, int32_t level, int32_t features) {
  const std::pair<HandshakeItem, int32_t> numbers[] = {
      {HandshakeItem::Level, level},
      {HandshakeItem::ServerType, kDatabaseServerType},
      {HandshakeItem::ServerVersion, kServerVersion},
      {HandshakeItem::AgreedFeatures, features},
      {HandshakeItem::ScramblingMode, kNoScrambling},
      {HandshakeItem::DataModelVersion, kBREMDM_VERSION}};
  STRM_PutASCIILumenforge(&out.stream);
  // Must match the items written below: the six numbers and the code page make 7. An entry added
  // to the array is counted by itself.
  out.fullNumber(std::size(numbers) + 1);  // with the code page
  for (const auto& [item, number] : numbers)
    for (int32_t word : {int32_t(item), int32_t(sizeof number), number}) out.fullNumber(word);
  out.fullNumber(int32_t(HandshakeItem::CodePage));
  // The item's length covers the text's own length word as well, the same form that readOffer
  // expects of the locale. A name of 5 characters gives 9.
  out.fullNumber(sizeof(int32_t) + std::strlen(kNarrowCodePage));
  STRM_PutASCIIString(&out.stream, kNarrowCodePage);
}

template <typename Object>
using Places = std::vector<std::unique_ptr<Object>>;

// The lowest number that is free; its place exists afterwards.
template <typename Object>
uint16_t freeNumber(Places<Object>& places, const char* what) {
  // A place that was freed is found before the list grows: with 1 and 3 in use and 2 freed, the
  // result is 2. The place is still null on return, so the caller must fill it before asking
  // again, or it gets the same number.
  const size_t index = std::find(places.begin(), places.end(), nullptr) - places.begin();
  // Tested before the list grows, so the index plus 1 always fits the 16 bits of the result.
  if (index == kMaxObjects) BREMERROR_Raise(message::kTooManyObjects, what);
  if (index == places.size()) places.emplace_back();
  return index + 1;
}

// Returns the place and not the object, so that takeLogon can empty it.
template <typename Object>
std::unique_ptr<Object>& placeOf(Places<Object>& places, uint32_t number,
                                 const ServiceMessage& unknown) {
  // The range is tested first: 0 is refused before 1 is subtracted from it, and a number past the
  // end before it is used as an index.
  if (number < 1 || number > places.size() || !places[number - 1])
    BREMERROR_Raise(unknown, std::to_string(number));
  return places[number - 1];
}

}  // namespace

// Members are initialised in the order of their declaration in the class, which matters here:
// events needs service, while number and the callback of trace need events.
BREMCONN::BREMCONN(std::shared_ptr<BREMSRVC> owner, std::optional<RemotePeer> remotePeer,
                   Monitor* monitorOfProcess)
    : service(std::move(owner)),
      peer(std::move(remotePeer)),
      monitor(monitorOfProcess),
      events(*service),
      trace(service->trace(),
            [this](const std::string& line) {
              // Each line that the trace hands to this callback also becomes an event of the
              // session.
              events.raise(kBREV_DEBUG_TRACING, [&](AttributeList& attributes) {
                attributes.add(kBREM_EVATTRIB_TEXT, eventText(line));
              });
            }),
      number(events.number()),
      authentication(*this) {}

BREMCONN::~BREMCONN() {
  // If an administrator has stopped this session, the monitor has already raised its closing
  // events. Following tells us so, and they aren't raised twice.
  events.follow(trace);
  // Statements hold a reference to their logon, so they have to go first.
  statements_.clear();
  logons_.clear();
  // A connection whose handshake was refused has raised no start event, and so raises no stop
  // event either.
  if (hasStarted_) events.raise(kBREV_SESSION_STOPPED);
  SERVICE_TRACE(trace, kTraceInfo, "Connection %u ends", number);
}

void BREMCONN::handshake(STRM_Stream& request, STRM_Stream& reply) {
  Reader in(request, false);
  Writer out(reply, false);
  const Offer offer = readOffer(in);
  // Takes the highest level that both sides know, then checks that it isn't below either side's
  // lowest. If the service spoke 2 to 5, a client with 3 to 7 would get 5, and one with 6 to 7
  // would be refused, as 5 is below 6.
  level = std::min(offer.highestLevel, kHighestLevel);
  if (level < std::max(offer.lowestLevel, kLowestLevel))
    BREMERROR_Raise(message::kHandshakeRefused, "the client speaks protocol levels " +
                                                    std::to_string(offer.lowestLevel) + " to " +
                                                    std::to_string(offer.highestLevel));
  clientType = offer.clientType;
  diagnostics.locale = offer.locale;
  // The mask drops features that the client offers but this service doesn't know.
  writeAgreement(out, level, offer.features & kAllFeatures);
  SERVICE_TRACE(trace, kTraceInfo, "Connection %u begins at protocol level %d", number, level);

  // Set once nothing can refuse the client's offer any more and before the start event, so that
  // the destructor raises the matching stop event even if a later step here throws.
  hasStarted_ = true;
  events.follow(trace);
  events.raise(kBREV_SESSION_STARTED, [&](AttributeList& attributes) {
    attributes.add(kBREM_EVATTRIB_CLIENTINFO, address())
        .add(kBREM_EVATTRIB_CLIENTAPI, clientType == kAdministrationClientType ? "ADMIN" : "ODBC")
        .add(kBREM_EVATTRIB_PROCESSID, getpid());
  });
  events.raise(kBREV_SESSION_PARAMETERS, [&](AttributeList& attributes) {
    attributes.add(kBREM_EVATTRIB_CLIENTINFO, address())
        .add(kBREM_ATTRIB_BREMSERVICE_LOGGING, trace.mask());
  });
  authentication.start();
  events.flush();
}

void BREMCONN::serve(STRM_Stream& request, STRM_Stream& reply) {
  // Comes before anything is read, so a request that arrives after the session was stopped isn't
  // carried out.
  if (!events.follow(trace)) throw SessionStopped();
  const auto raiseOfPacket = [&](BREV_EventId id, size_t bytes) {
    events.raise(id, [&](AttributeList& list) { list.add(kBREM_EVATTRIB_NUMBEROFBYTES, bytes); });
  };
  raiseOfPacket(kBREV_PACKET_READ, request.remaining());
  // The wire's texts turn from UTF-8 to UTF-16 with the first packet after a logon.
  if (hasLoggedOn && !transliterator_) {
    const TranslitCodePages codePages{kNarrowCodePage, kWideCodePage};
    transliterator_.reset(AllocTransliterationHandleIcu(&codePages, nullptr));
    if (!transliterator_) throw std::bad_alloc();
  }
  // The streams are the caller's and may differ with each packet, so both are set each time. Until
  // the first logon the handle is null.
  STRM_SetTransliterator(&request, transliterator_.get());
  STRM_SetTransliterator(&reply, transliterator_.get());
  // The return code and the test for repeated truncation warnings look at all records, so those of
  // the previous request have to go.
  diagnostics.records.clear();
  // hasLoggedOn is copied here, before the verb runs. The reply to the Logon that sets it
  // therefore still has the old form, and the next packet is the first in the new one.
  CVPREQUEST served{*this, diagnostics, {request, hasLoggedOn}, {reply, hasLoggedOn}};

  // Cleared before isServing_ is set. interrupt() does nothing until then, so in the opposite
  // order an interrupt that has just arrived could be wiped out.
  wasInterrupted_ = false;
  isServing_ = true;
  const auto endServing = [](BREMCONN* connection) { connection->isServing_ = false; };
  // Owns nothing: the pointer's deleter resets isServing_ when the function is left, also by an
  // exception.
  const std::unique_ptr<BREMCONN, decltype(endServing)> serving(this);
  {
    // Lives in its own block, so that the watch has ended before the outcome is judged.
    std::optional<WatchedRequest> watched;
    if (events.canBeStopped()) watched.emplace(*this);
    BREMSRVC_RecvCVPVerb(served);
  }
  // What has succeeded all the same is reported as such.
  if (wasInterrupted_ && diagnostics.returnCode() == ReturnCode::Error && !events.follow(trace))
    throw SessionStopped();
  raiseOfPacket(kBREV_PACKET_WRITTEN, reply.position);
  events.flush();
}

// The flag is set even if no engine call is running, because checkInterrupt() finds it later.
bool BREMCONN::interrupt() {
  if (!isServing_) return false;
  wasInterrupted_ = true;
  // Keeps the owner's thread from growing the list in addLogon, or emptying a place in takeLogon,
  // while this one walks it.
  std::lock_guard lock(logonsMutex_);
  for (const auto& logon : logons_)
    if (logon) BREMDB_InterruptLogon(*logon);
  return true;
}

uint16_t BREMCONN::addLogon(std::unique_ptr<BREMLOGON> logon) {
  // Held over the search and the assignment, as freeNumber may move the whole list to new memory.
  std::lock_guard lock(logonsMutex_);
  const uint16_t logonNumber = freeNumber(logons_, "logons");
  logons_[logonNumber - 1] = std::move(logon);
  return logonNumber;
}

// Places remain after their logons have gone, so a list that isn't empty proves nothing.
bool BREMCONN::hasLogons() const {
  return std::ranges::any_of(logons_, [](const auto& logon) { return logon != nullptr; });
}

BREMLOGON& BREMCONN::logon(uint32_t logonNumber) {
  return *placeOf(logons_, logonNumber, message::kUnknownLogon);
}

// The statements go first, because they refer to the logon. The lock is taken only for the move,
// so interrupt() can still reach the logon while they are being freed. The emptied place makes the
// number free again.
std::unique_ptr<BREMLOGON> BREMCONN::takeLogon(uint32_t logonNumber) {
  auto& place = placeOf(logons_, logonNumber, message::kUnknownLogon);
  for (auto& statement : statements_)
    if (statement && &statement->logon == place.get()) statement.reset();
  std::lock_guard lock(logonsMutex_);
  return std::move(place);
}

// If the statement's constructor throws, the place stays null and the next call finds it again.
uint16_t BREMCONN::openStatement(BREMLOGON& logon) {
  const uint16_t cursor = freeNumber(statements_, "cursors");
  statements_[cursor - 1] = std::make_unique<BREMSTMT>(logon, cursor);
  return cursor;
}

BREMSTMT& BREMCONN::statement(uint32_t cursor) {
  return *placeOf(statements_, cursor, message::kUnknownCursor);
}

void BREMCONN::closeStatement(uint32_t cursor) {
  if (cursor >= 1 && cursor <= statements_.size()) statements_[cursor - 1].reset();
}

}  // namespace svclayer
