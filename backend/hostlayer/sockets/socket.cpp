// The handle, and the connect strings.
#include "hostlayer/socket.h"

#include <charconv>

#include "hostlayer/socket_impl.h"

namespace {

// Builds the implementation that a handle wraps and forwards the handle's calls to it. The options
// decide whether there is an implementation at all, which transport it uses and whether it blocks
// or overlaps. Calls go through Impl(), which throws when the handle is empty, so a forwarding
// method needs no test of its own. Listen makes a second handle and lets the listener's
// implementation accept into it. ParseConnect stands apart: it touches no handle and just splits a
// connect string.
SocketImpl* makeImplementation(Socket::Opts options) {
  if (!(options & Socket::OptCreate)) return nullptr;
  // The key store wins when both bits are set. Listen counts on this, because it may add
  // OptKeyStoreTLS to options that already hold OptTLS.
  const SSL_OPTIONS transport = options & Socket::OptKeyStoreTLS ? kUseKeyStoreTls
                                : options & Socket::OptTLS       ? kUseTls
                                                                 : kPlainSockets;
  if (options & Socket::OptBlocking) return new SockBlock(transport);
  return new SockOverlapped(transport);
}

// From the leading digits.
bool readPort(std::string_view text, unsigned short& port) {
  // Parsing stops at the first character that isn't a digit, so "8080/x" gives 8080. Empty text, a
  // sign or a number above 65535 such as "70000" fails and leaves port as it was.
  return std::from_chars(text.begin(), text.end(), port).ec == std::errc();
}

}  // namespace

OverlappedOperation::~OverlappedOperation() = default;

Socket::Socket(Opts options) : implementation_(makeImplementation(options)) {}
Socket::Socket(const Pntr<SocketImpl>& implementation) : implementation_(implementation) {}
Socket::Socket(const Socket& other) = default;
Socket& Socket::operator=(const Socket& other) = default;
Socket::~Socket() = default;

// Throws whatever SetThrowOnError was given, since that choice is kept in the implementation,
// which is absent here.
void Socket::CheckReady() const {
  if (!implementation_) throw ErrorException(ErrorException::kSocketCallFailed, SOCKET_ERROR);
}

SocketImpl& Socket::Impl() const {
  CheckReady();
  return *implementation_;
}

// The kind ends at the first colon and the port begins after the last, so the host may hold colons
// itself: "tcp:::1:5000" gives the host "::1" and the port 5000. The output arguments may already
// have been written when the result is false.
bool Socket::ParseConnect(const std::string& text, std::string& kind, std::string& host,
                          unsigned short& port, std::string& proxyHost, unsigned short& proxyPort) {
  const size_t first = text.find(':'), last = text.rfind(':');
  // Without a colon both positions are npos, with a single one they are equal, and in "tcp::5000"
  // they differ by 1, so the one comparison refuses a missing separator as well as an empty host.
  if (first == 0 || last - first < 2 || text.find('\0') != text.npos) return false;
  kind = text.substr(0, first);
  host = text.substr(first + 1, last - first - 1);
  if (!readPort(text.substr(last + 1), port)) return false;
  if (kind != "proxy") return true;
  const size_t colon = host.find(':');
  // For the kind "proxy" the middle part must itself be a name and a port: "proxy:gate:80:5000"
  // gives port 5000, proxyHost "gate" and proxyPort 80, while host stays "gate:80".
  if (colon == 0 || colon == host.npos) return false;
  proxyHost = host.substr(0, colon);
  return readPort(host.substr(colon + 1), proxyPort);
}

Socket Socket::Listen(Opts options) {
  // The listener's library has shaken hands; any other would go on in the clear.
  const SockAPIWrap& facade = Impl().Facade();
  if (facade.isSSLenabled()) options = (options & ~OptKeyStoreTLS) | OptTLS;
  if (facade.isPLKenabled()) options |= OptKeyStoreTLS;
  // OptCreate is forced, or connection.Impl() on the next line would throw for callers who left it
  // out.
  const Socket connection(options | OptCreate);
  // The result isn't passed on. After a false return the caller still gets a handle, but one whose
  // implementation has adopted no connection.
  Impl().Accept(connection.Impl());
  return connection;
}

Socket Socket::Listen(unsigned short port, Opts options) {
  // An implementation that is already initialized answers true at once, so repeated calls accept
  // one connection after another on the same listener, and the port counts for the first call. If
  // listening fails, the caller gets a fresh handle without a connection.
  return Initialize(port, true) ? Listen(options) : Socket(options | OptCreate);
}

// Answers false for an empty handle instead of throwing, so it can be asked before anything else.
bool Socket::IsConnected() const { return implementation_ && implementation_->IsConnected(); }

void Socket::ReadPreheader(CompletionStatus& status, OverlappedOperation* operation) {
  Impl().ReadPreheader(status, operation);
}
bool Socket::ReadBody(CompletionStatus& status, OverlappedOperation* operation, BlockList& message,
                      bool& isBlockComplete) {
  return Impl().ReadBody(status, operation, message, isBlockComplete);
}
void Socket::WroteBlock(CompletionStatus& status, OverlappedOperation* operation) {
  Impl().WroteBlock(status, operation);
}
bool Socket::Initialize(unsigned short port, bool blockingAccept) {
  return Impl().Initialize(port, blockingAccept);
}
bool Socket::Initialize(const std::string& connectString) {
  return Impl().Initialize(connectString);
}
bool Socket::InitializeWithSocket(SOCKET listener) { return Impl().InitializeWithSocket(listener); }
int Socket::Connect(const std::string& connectString) { return Impl().Connect(connectString); }
int Socket::Connect(SOCKET connection) { return Impl().Connect(connection); }
bool Socket::Disconnect() { return Impl().Disconnect(); }
void Socket::Clear() { Impl().Clear(); }
bool Socket::SendBuffer(BlockList& message) { return Impl().SendBuffer(message); }
bool Socket::ReceiveBuffer(BlockList& message) { return Impl().ReceiveBuffer(message); }
unsigned long Socket::Send(const char* data, unsigned long length) {
  return Impl().Send(data, length);
}
unsigned long Socket::Receive(char* data, unsigned long length) {
  return Impl().Receive(data, length);
}
void Socket::StartReading() { Impl().StartReading(); }
void Socket::StartRawReading() { Impl().StartRawReading(); }
OverlappedOperation* Socket::GetOperation(OVERLAPPED* overlapped) {
  return Impl().GetOperation(overlapped);
}
void Socket::RemoveOperation(OVERLAPPED* overlapped) { Impl().RemoveOperation(overlapped); }
OverlappedOperation* Socket::getReadBuf() { return Impl().getReadBuf(); }
OverlappedOperation* Socket::getWriteBuf() { return Impl().getWriteBuf(); }
void Socket::ResetReadBuf() { Impl().ResetReadBuf(); }
void Socket::ResetWriteBuf() { Impl().ResetWriteBuf(); }
const PREHEADER* Socket::getReadBufPREHEADER() { return Impl().getReadBufPREHEADER(); }
void Socket::TransferReconnectBuffers(Socket& target) {
  Impl().TransferReconnectBuffers(target.Impl());
}
CriticalSection& Socket::OverlappedSynch() { return Impl().OverlappedSynch(); }
bool Socket::secureAccept() { return Impl().secureAccept(); }
bool Socket::secureConnect() { return Impl().secureConnect(); }
bool Socket::secureClose() { return Impl().secureClose(); }
void Socket::SetThrowOnError(bool shouldThrow) { Impl().SetThrowOnError(shouldThrow); }
const SockAddress& Socket::HostAddress() const { return Impl().HostAddress(); }
const SockAddress& Socket::PeerAddress() const { return Impl().PeerAddress(); }
SOCKET Socket::Sock() const { return Impl().Sock(); }
