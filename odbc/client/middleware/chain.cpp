// A chain remembers the sub-requests that it has written, and expects their replies in that order,
// with diagnostics anywhere between them. The service stops at the first one that fails. The first
// SQLExecDirect of a statement handle, for example, is one packet:
//
//   Open         deferred since the handle was made; its reply brings the cursor's number
//   ExecDirect   the main request; it names the cursor as 0, the one that this chain opens
//   GetDescribe  sent ahead, because the caller is about to ask for the columns
//
// An Open, a freeing or a definition of variables stays pending until the service has accepted it,
// so that both sides always agree on the shape of a row. Deferred items are forgotten once they are
// answered, and a deferred execution as soon as it is written, whether they succeed or not.
#include "odbc/client/middleware/chain.h"

#include <algorithm>

namespace odbc::middleware {
namespace {

constexpr size_t kLengthSize = sizeof(int32_t);

bool hasNew(const Variables& variables) {
  return std::ranges::any_of(variables, &CCVariable::isNew);
}

DescribeKind describedBy(Verb verb) {
  return verb == Verb::GetDescribe ? DescribeKind::Columns : DescribeKind::Parameters;
}

// Reads a text of the service as UTF-16.
std::u16string getWideText(CCWorkArea& work, STRM_Stream& stream) {
  STRM_SetTransliterator(
      &stream,
      CCLDX_GetTransliterator(work, work.connection().codePages.pair({.client = kWideCodePage})));
  const std::string bytes = stream.getString();
  std::u16string text(bytes.size() / sizeof(char16_t), 0);
  bytes.copy(reinterpret_cast<char*>(text.data()), text.size() * sizeof(char16_t));
  return text;
}

void CL_RcveDiagnostics(CCWorkArea& work, STRM_Stream& stream) {
  constexpr size_t kEndOfState = sizeof "[08S01" - 1;
  for (size_t count = getCount(work, stream, stream.getSigned()); count > 0; --count) {
    CCDiag record{getWideText(work, stream), stream.getSigned()};
    record.type = static_cast<DiagnosticType>(stream.getSigned());
    record.component = static_cast<Component>(stream.getSigned());
    record.verb = static_cast<Verb>(stream.getUnsigned());
    record.column = stream.getSigned();
    record.row = stream.getSigned();
    work.requireSound(stream);
    // SQLSTATEs of class 08 say that the connection is lost.
    if (record.text.starts_with(u"[08") && record.text.find(u']') == kEndOfState)
      work.connection().isDead = true;
    work.keep(std::move(record));
  }
}

class Chain {
 public:
  Chain(CCWorkArea& work, const Request& request, STRM_Stream& stream)
      : work_(work), request_(request), stream_(stream), connection_(work.connection()) {
    if (work.context().kind == ContextType::Cursor) cursor_ = &work.cursor();
  }

  void CL_SendChain() {
    stream_.putFixed(connection_.level);
    stream_.putFixed(static_cast<int32_t>(Verb::Chain));
    const uint64_t countPlace = stream_.position;
    stream_.putFixed<int32_t>(0);

    addItems(connection_);
    if (cursor_)
      addDeferredOfCursor();
    else if (&work_.context() != &connection_)
      addItems(work_.context());
    main_ = count_;
    add(work_.verb, request_.write);
    if (work_.verb == Verb::Exec || work_.verb == Verb::ExecDirect) addDescribe(Verb::GetDescribe);
    if (work_.verb == Verb::Associate && connection_.describesParameters)
      addDescribe(Verb::GetDescribeParam);

    STRM_PutAtInt32(&stream_, count_, countPlace);
    work_.requireSound(stream_);
  }

  void CL_RcveChain() {
    const ReturnCode code = readHeader();
    const int32_t replies = stream_.getFixed<int32_t>();
    const int32_t failingPosition = stream_.getFixed<int32_t>();
    work_.requireSound(stream_);
    work_.require(replies >= 1, Message::EmptyChain);

    bool isError = code == ReturnCode::Error;
    for (int32_t index = 0; index < replies; ++index) {
      const bool hasFailed = code == ReturnCode::Error && index + 1 == failingPosition;
      const Verb verb = readSubReply(hasFailed);
      // The parameters' description was only fetched ahead. That it failed doesn't fail the
      // Associate: whoever needs it will ask again, and get the error then.
      if (hasFailed && verb == Verb::GetDescribeParam && work_.verb == Verb::Associate)
        isError = false;
    }
    if (isError) throw Failed();
    work_.require(answered_ > main_, Message::UnexpectedReply);
    if (code == ReturnCode::Warning) work_.merge(Status::Warning);
  }

 private:
  void add(Verb verb, platform::Callback<void(STRM_Stream&)> writeBody,
           CCContext* owner = nullptr) {
    sent_[count_++] = {verb, owner};
    STRM_SetTransliterator(&stream_, connection_.codePages.current);
    stream_.putUnsigned(static_cast<uint32_t>(verb));
    stream_.putFixed<int32_t>(0);
    const uint64_t start = stream_.position;
    writeBody(stream_);
    if (stream_.position > INT32_MAX) stream_.fail(STRM_Stream::kOverflow);
    STRM_PutAtInt32(&stream_, stream_.position - start, start - kLengthSize);
    stream_.putSigned(kSubRequestEndMark);
  }

  void addItems(CCContext& context) {
    const auto write = [&](STRM_Stream& stream) {
      CL_PutProvideBody(stream, context, Direction::Set, context.pendingItems);
    };
    if (!context.pendingItems.empty()) add(Verb::Provide, write, &context);
  }

  void addDeferredOfCursor() {
    CCCursorContext& cursor = *cursor_;
    addItems(cursor.logon);
    if (work_.verb == Verb::Close) return;
    if (cursor.isOpenPending)
      add(Verb::Open, [&](STRM_Stream& stream) { stream.putUnsigned(cursor.logon.serverNumber); });
    addItems(cursor);
    if (cursor.mustFreeColumns || cursor.mustFreeParameters) {
      add(Verb::FreeVariables, [&](STRM_Stream& stream) {
        using enum VariableKind;
        stream.putUnsigned(cursor.serverNumber);
        putEnum(stream, !cursor.mustFreeColumns      ? Input
                        : !cursor.mustFreeParameters ? Column
                                                     : All);
      });
    }
    // A definition that the service refuses must not keep the result from being closed.
    if (work_.verb != Verb::CloseCursor && (hasNew(cursor.parameters) || hasNew(cursor.columns))) {
      add(Verb::ExtendedDefine, [&](STRM_Stream& stream) {
        stream.putUnsigned(cursor.serverNumber);
        CL_PutVariableDefs(stream, cursor.parameters, cursor.columns);
      });
    }
    if (const auto deferred = std::exchange(cursor.deferred, std::nullopt)) {
      const Execution execution{deferred->verb, deferred->statement, deferred->cursorName,
                                deferred->request};
      add(execution.verb, [&](STRM_Stream& stream) { CL_SendExecution(work_, stream, execution); });
    }
  }

  void addDescribe(Verb verb) {
    const DescribeKind kind = describedBy(verb);
    if (cursor_->descriptions[kind] || cursor_->logon.describeFields[kind].empty()) return;
    add(verb, [&](STRM_Stream& stream) { CL_SendDescribe(stream, *cursor_, kind); });
  }

  ReturnCode readHeader() {
    const auto level = stream_.getFixed<int32_t>();
    const auto code = static_cast<ReturnCode>(stream_.getFixed<int32_t>());
    work_.requireSound(stream_);
    work_.require(level == connection_.level, Message::WrongLevel);
    work_.require(code >= ReturnCode::Success && code <= ReturnCode::Failure,
                  Message::UnknownReturnCode);
    if (code != ReturnCode::Failure) return code;
    work_.context().pendingItems.clear();
    work_.post(Message::ServiceFailure);
    work_.post(svclayer::kClientCoreModule, static_cast<int32_t>(Message::ServiceFailure),
               getWideText(work_, stream_));
    throw Failed();
  }

  Verb readSubReply(bool hasFailed) {
    const auto verb = static_cast<Verb>(stream_.getUnsigned());
    const size_t length = getCount(work_, stream_, stream_.getFixed<int32_t>());
    const uint64_t end = stream_.position + length, endOfPacket = stream_.readLimit;
    stream_.readWithin(stream_.position, end);
    STRM_SetTransliterator(&stream_, connection_.codePages.current);
    if (verb == Verb::GetDiagnostic) {
      // Diagnostics answer no sub-request, so they don't count as one.
      CL_RcveDiagnostics(work_, stream_);
    } else {
      work_.require(answered_ < count_ && sent_[answered_].verb == verb, Message::UnexpectedReply);
      const auto& read = hasFailed ? request_.readAfterError : request_.read;
      if (answered_ != main_)
        readDeferred(sent_[answered_], hasFailed);
      else if (read && !(hasFailed && length == 0))
        read(stream_);
      ++answered_;
    }
    // The body of a failed reply may be cut short. Forget that reading it ran out, so that the
    // diagnostics behind it are still read: they say what really went wrong.
    if (hasFailed) STRM_Rollback(&stream_);
    stream_.readWithin(end, endOfPacket);
    const int32_t endMark = stream_.getSigned();
    work_.requireSound(stream_);
    work_.require(endMark == kSubRequestEndMark, Message::NoEndMark);
    return verb;
  }

  struct SubRequest {
    Verb verb;
    CCContext* owner;  // of the items of a Provide
  };

  void readDeferred(const SubRequest& sent, bool hasFailed) {
    if (sent.owner) sent.owner->pendingItems.clear();
    if (hasFailed || sent.owner) return;
    CCCursorContext& cursor = *cursor_;
    switch (sent.verb) {
      case Verb::Open:
        cursor.serverNumber = stream_.getUnsigned();
        cursor.isOpenPending = stream_.error != STRM_Stream::kSound;
        break;
      case Verb::FreeVariables: cursor.mustFreeColumns = cursor.mustFreeParameters = false; break;
      case Verb::ExtendedDefine:
        for (Variables* variables : {&cursor.parameters, &cursor.columns})
          for (CCVariable& variable : *variables) variable.isNew = false;
        break;
      case Verb::GetDescribe:
      case Verb::GetDescribeParam: CL_RcveDescribe(work_, stream_, describedBy(sent.verb)); break;
      default: {
        CCOutcome unseen;
        CL_RcveExecution(work_, stream_, sent.verb, false, unseen);
      }
    }
  }

  CCWorkArea& work_;
  const Request& request_;
  STRM_Stream& stream_;
  CCConnContext& connection_;
  CCCursorContext* cursor_ = nullptr;
  // The longest chain: the items of connection, logon and cursor, Open, FreeVariables,
  // ExtendedDefine, a deferred execution, the main request, and a description.
  SubRequest sent_[9];
  int32_t count_ = 0;     // of `sent_`
  int32_t main_ = 0;      // the place in it of the request that the caller made
  int32_t answered_ = 0;  // how many of them have had their reply
};

bool CCQ_Send(CCConnContext& connection, Owned<BUFMGR_Buffer> packet) {
  return SESMGR_Session_Send(connection.session.get(), packet.release(), true,
                             connection.localErrors.get(), connection.sessionErrors.get()) == 0;
}

bool CCQ_Recv(CCConnContext& connection, Owned<BUFMGR_Buffer>& packet) {
  return SESMGR_Session_Recv(connection.session.get(), svclayer::into(packet),
                             connection.localErrors.get(), connection.sessionErrors.get()) == 0;
}

bool scramble(CCConnContext& connection, BUFMGR_Buffer* packet, bool isRequest) {
  if (ByteSwap_Context* swap = connection.byteSwap.get())
    return (isRequest ? ByteSwap_EncryptData : ByteSwap_DecryptData)(swap, packet, packet,
                                                                     nullptr) == svclayer::kOk;
  DES_Context* cipher = (isRequest ? connection.requestCipher : connection.replyCipher).get();
  return !cipher || (isRequest ? DES_EncryptData : DES_DecryptData)(cipher, packet, packet,
                                                                    nullptr) == svclayer::kOk;
}

}  // namespace

STRM_Stream& startPacket(CCWorkArea& work) {
  // A buffer that a parameter array or a wide row has blown up is not kept.
  constexpr uint32_t kLargestKept = 32 * kPacketSize;
  CCConnContext& connection = work.connection();
  uint32_t header = 0;
  work.require(SESMGR_Session_Attribute_Get(connection.session.get(), kSESMGR_ATTR_HEADER_SIZE,
                                            &header, sizeof header, nullptr, nullptr, nullptr) == 0,
               Message::NoHeaderSize);
  if (!connection.stream) connection.stream = svclayer::makeStream();
  STRM_Stream& stream = *connection.stream;
  BUFMGR_Buffer* buffer = stream.buffer;
  if (!buffer || buffer->size < header + kPacketSize || buffer->size > kLargestKept)
    buffer = svclayer::makeBuffer(environment->buffers, header + kPacketSize).release();
  // The session puts its own header in front of the packet, without having to move it.
  buffer->dataOffset = header;
  buffer->length = buffer->size - header;
  STRM_SetPutMode(&stream, buffer);
  STRM_SetGrowSize(&stream, kPacketSize);
  return stream;
}

void CCQ_Exchange(CCWorkArea& work, const Request& request) {
  CCConnContext& connection = work.connection();
  work.require(connection.isConnected, Message::NotConnected);
  STRM_Stream& stream = startPacket(work);
  Chain chain(work, request, stream);
  chain.CL_SendChain();

  Owned<BUFMGR_Buffer> packet;
  STRM_GetBuffer(&stream, svclayer::into(packet));
  work.require(scramble(connection, packet.get(), true), Message::CannotScramble);
  bool isAnswered = false;
  work.unlocked([&] {
    isAnswered = CCQ_Send(connection, std::move(packet)) && CCQ_Recv(connection, packet);
  });
  if (!isAnswered || !packet) work.failForSession();
  work.require(scramble(connection, packet.get(), false), Message::CannotUnscramble);
  STRM_SetGetMode(&stream, packet.release());
  chain.CL_RcveChain();
}

}  // namespace odbc::middleware
