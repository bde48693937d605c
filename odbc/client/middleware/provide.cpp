// Items of connections, logons and cursors. An option that the client answers itself is a row of
// `kOptions`; most are just a member of the connection.
#include "odbc/client/middleware/provide.h"

#include <unistd.h>

#include <algorithm>

#include "odbc/client/middleware/chain.h"

namespace odbc::middleware {
namespace {

using Connection = CCConnContext;
using Access = void (*)(CCWorkArea&, CCProvideItem&);

// The second parameter only selects the overload by the type of the member: integers live in the
// item's `integer`, strings in its `bytes`.
int32_t& valueOf(CCProvideItem& item, const int32_t&) { return item.integer; }
std::string& valueOf(CCProvideItem& item, const std::string&) { return item.bytes; }

template <auto member>
void get(CCWorkArea& work, CCProvideItem& item) {
  // The member appears twice: on the left only its type counts, to choose the field of the item,
  // and on the right its value is copied.
  valueOf(item, work.connection().*member) = work.connection().*member;
}

template <auto member>
void set(CCWorkArea& work, CCProvideItem& item) {
  work.connection().*member = valueOf(item, work.connection().*member);
}

// A setting that cannot be served leaves the old one in force.
template <auto member>
void setCodePage(CCWorkArea& work, CCProvideItem& item) {
  // selectTransliterator gets no setting as an argument, so the new value must be in place before
  // the call. If it throws, the old value is put back and the error goes on to the caller.
  auto& setting = work.connection().codePages.*member;
  auto old = std::exchange(setting, valueOf(item, setting));
  try {
    // Without a connection the value is only stored, so an unusable one is not noticed here.
    if (work.connection().isConnected) selectTransliterator(work);
  } catch (...) {
    setting = std::move(old);
    throw;
  }
}

// One option that the client answers itself. A row whose two functions are both null, such as
// 2031, still has a use: the item is found and refused here instead of being passed on to the
// service.
struct Option {
  int32_t id;
  ValueType type;
  Access get, set;  // null where that direction is not allowed
  // The context that the item must be addressed to. A row that belongs to a cursor has to say so.
  ContextType owner = ContextType::Connection;
};

constexpr ValueType kInteger = ValueType::Int32, kText = ValueType::Text;

// The first row with a matching id wins, so an id must not occur twice. An id without a row goes
// to the service. Setting kCVP_PID_SUPPORTEDCVPTYPES can only take bits away: features of 7 set to
// 5 become 5, and setting 7 afterwards leaves 5.
constexpr Option kOptions[] = {
    {kCVP_PID_SERVERVERSION, kInteger, get<&Connection::serverVersion>},
    {kCVP_PID_SERVERTYPE, kInteger, get<&Connection::serverType>},
    {kCVP_PID_CLIENTTYPE, kInteger, get<&Connection::clientType>, set<&Connection::clientType>},
    {kCVP_PID_CLIENTVERSION, kInteger, get<&Connection::clientVersion>,
     set<&Connection::clientVersion>},
    {kCVP_PID_PACKETSIZE, kInteger,
     [](CCWorkArea&, CCProvideItem& item) { item.integer = kPieceSize; }},
    // Pools ask this before they give a connection to somebody else, who may be a forked child.
    {kCVP_PID_CONNECTIONDEAD, kInteger,
     [](CCWorkArea& work, CCProvideItem& item) {
       // The process is compared only once connected; before that, `isDead` alone decides. A child
       // that inherited an open connection therefore sees it as dead.
       const Connection& connection = work.connection();
       item.integer =
           connection.isDead || (connection.isConnected && connection.process != getpid());
     }},
    {kCVP_PID_SUPPORTEDCVPTYPES, kInteger, get<&Connection::features>,
     [](CCWorkArea& work, CCProvideItem& item) { work.connection().features &= item.integer; }},
    {kCVP_PID_DATASOURCENAME, kText, nullptr, set<&Connection::dataSourceName>},
    {kCVP_PID_HOST, kText, nullptr, set<&Connection::host>},
    {kCVP_PID_PORT, kText, nullptr, set<&Connection::port>},
    {kCVP_PID_LDAP, kInteger, nullptr, set<&Connection::usesDirectory>},
    {kCVP_PID_LDAPDN, kText, nullptr, set<&Connection::distinguishedName>},
    {kCVP_PID_IIOPOBJECTKEY, kText, nullptr, set<&Connection::objectKey>},
    {kCVP_PID_IIOPOPERATIONTARGET, kText, nullptr, set<&Connection::operationTarget>},
    {kCVP_PID_SESSIONCONNECTTIMEOUT, kInteger, nullptr, set<&Connection::connectTimeout>},
    {kCVP_PID_USETLS, kInteger, nullptr, set<&Connection::usesTls>},
    {kCVP_PID_CIPHERSUITES, kText, nullptr, set<&Connection::cipherSuites>},
    {kCVP_PID_TLSPROTOCOLS, kText, nullptr, set<&Connection::tlsProtocols>},
    {kCVP_PID_TLSSETTING1, kText, nullptr, set<&Connection::tlsSetting1>},
    {2031, kInteger},  // reserved
    {kCVP_PID_TLSSESSIONCACHE, kInteger, nullptr, set<&Connection::usesTlsCache>},
    {kCVP_PID_TLSSETTING2, kText, nullptr, set<&Connection::tlsSetting2>},
    {kCVP_PID_APPLICATIONNAME, kText, nullptr, set<&Connection::applicationName>},
    {kCVP_PID_CLIENTCODEPAGE, kText, nullptr, setCodePage<&CodePages::client>},
    {kCVP_PID_LOGONCODEPAGE, kText,
     [](CCWorkArea& work, CCProvideItem& item) { item.bytes = work.connection().codePages.logon; }},
    {kCVP_PID_MAXCHARSIZE, kInteger,
     [](CCWorkArea& work, CCProvideItem& item) {
       // As long as no transliterator is selected, a character counts as one byte.
       TransliterationHandle* current = work.connection().codePages.current;
       item.integer = current ? current->LocalMaxCharSize(current) : 1;
     }},
    {kCVP_PID_CONVERSIONOPTION, kInteger, nullptr, setCodePage<&CodePages::conversionOption>},
    {kCVP_PID_SESSIONATTR18, kText, nullptr, set<&Connection::conversation>},
    {kCVP_PID_HANDSHAKEITEM13, kInteger, get<&Connection::dataModelVersion>},
    {kCVP_PID_DEFAULTSERVERCODEPAGE, kText, nullptr, setCodePage<&CodePages::defaultServer>},
    {kCVP_PID_TLSDEFAULTS, kInteger, nullptr,
     [](CCWorkArea& work, CCProvideItem& item) {
       // Any value other than 1 switches TLS off.
       setTlsDefaults(work.connection(), item.integer == 1);
     }},
    {kCVP_PID_SDKSIGNATURE, kInteger, nullptr, set<&Connection::usesEngineSignature>},
    {kCVP_PID_SERVICEACCOUNT, kInteger, nullptr, set<&Connection::serviceAccount>},
    {kCVP_PID_MAXROWS, kInteger, nullptr,
     [](CCWorkArea& work, CCProvideItem& item) { work.cursor().maxRows = item.integer; },
     ContextType::Cursor},
};

// Returns false when the item is the service's.
bool CL_ConnectAttribute(CCWorkArea& work, Direction direction, CCProvideItem& item) {
  const Option* option = std::ranges::find(kOptions, item.id, &Option::id);
  if (option == std::end(kOptions)) return false;
  // SetAndGet has no function in the table, so an option of the client refuses that direction even
  // if it could be both set and read.
  const Access access = direction == Direction::Get   ? option->get
                        : direction == Direction::Set ? option->set
                                                      : nullptr;
  // All three checks must come before the access, which relies on them: it uses the field that
  // belongs to the row's type, and the row for kCVP_PID_MAXROWS calls work.cursor() without
  // checking the context.
  work.require(access, Message::BadDirection);
  work.require(item.type == option->type, Message::BadType);
  work.require(work.context().kind == option->owner, Message::WrongContextType);
  access(work, item);
  return true;
}

// The reply holds a count and then bare values without ids, so they are matched to the items by
// position alone. Binary items never get here, because CQProvide accepts them only for Set, whose
// reply has no values to read.
void readValues(CCWorkArea& work, STRM_Stream& stream, std::span<CCProvideItem> items) {
  work.require(stream.getFixed<int32_t>() == std::ssize(items), Message::WrongItemCount);
  for (CCProvideItem& item : items) {
    if (item.type == ValueType::Text)
      item.bytes = stream.getString();
    else
      item.integer = stream.getFixed<int32_t>();
  }
}

}  // namespace

// The texts are emptied in both directions, so whatever was set before is lost. In a list of items
// the order matters: cipher suites given before kCVP_PID_TLSDEFAULTS are wiped, those given after
// it stay.
void setTlsDefaults(Connection& connection, bool isOn) {
  connection.usesTls = connection.usesTlsCache = isOn;
  connection.cipherSuites = connection.tlsProtocols = "";  // the TLS layer's own choice
  connection.tlsSetting1 = connection.tlsSetting2 = "";
}

void CL_PutProvideBody(STRM_Stream& stream, const CCContext& context, Direction direction,
                       std::span<const CCProvideItem> items) {
  stream.putUnsigned(context.serverNumber);
  putEnum(stream, context.kind);
  putEnum(stream, direction);
  stream.putSigned(items.size());
  for (const CCProvideItem& item : items) {
    stream.putFixed(item.id);
    putEnum(stream, item.type);
    // A pure Get names only the id and type of each item; SetAndGet sends the values as well.
    if (direction == Direction::Get) continue;
    if (item.type == ValueType::Int32)
      stream.putFixed(item.integer);
    else
      CCLDX_PutValue(stream, item.type, item.bytes.data(), item.bytes.size());
  }
}

Status CQProvide(Handle handle, ContextType kind, Direction direction,
                 std::span<CCProvideItem> items, bool defer) {
  // Items of the client take effect one by one as the loop reaches them. If a later item is
  // refused or the exchange fails, the earlier ones stay set.
  const auto handler = [&](CCWorkArea& work) {
    // Only Set can be deferred, since the other directions owe the caller values at once.
    work.require(direction == Direction::Set ||
                     (!defer && (direction == Direction::Get || direction == Direction::SetAndGet)),
                 Message::BadDirection);
    // `sent` holds copies and `origins` the caller's items at the same index. The reply is read
    // into the copies, so the caller's items stay as they were if the exchange throws.
    std::vector<CCProvideItem> sent;
    std::vector<CCProvideItem*> origins;
    sent.reserve(defer ? 0 : items.size());
    origins.reserve(items.size());
    for (CCProvideItem& item : items) {
      if (CL_ConnectAttribute(work, direction, item)) continue;
      // Binary can only be set, because readValues knows no more than texts and integers.
      work.require(item.type == kInteger || item.type == kText ||
                       (item.type == ValueType::Binary && direction == Direction::Set),
                   Message::BadType);
      (defer ? work.context().pendingItems : sent).push_back(item);
      origins.push_back(&item);
    }
    // Empty when the client has answered everything itself, and also when the items were deferred;
    // those now wait in the context's `pendingItems`.
    if (sent.empty()) return;
    const auto write = [&](STRM_Stream& stream) {
      CL_PutProvideBody(stream, work.context(), direction, sent);
    };
    const auto read = [&](STRM_Stream& stream) {
      if (direction != Direction::Set) readValues(work, stream, sent);
    };
    CCQ_Exchange(work, {write, read});
    for (size_t i = 0; i < sent.size(); ++i) {
      // The connection remembers the answer to this one item, which otherwise belongs to the
      // service.
      if (sent[i].id == kRSRVC_PID_DESCRIBE_PARAMETER && direction != Direction::Set)
        work.connection().describesParameters = sent[i].integer == 1;
      *origins[i] = std::move(sent[i]);
    }
  };
  return LAMBIC_Dispatch(Verb::Provide, handle, handler, kind);
}

}  // namespace odbc::middleware
