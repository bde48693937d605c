// The address of one end of a connection.
#include "hostlayer/socket_address.h"

#include <new>

// Keeps a host name with its port and a binary address, which are set independently: SetToHost
// refuses bad input before changing anything, and SetAddr marks the object as initialized.
// Streaming enters at Process, which hands VSwitch to ForeignProcess; VSwitch leads to Serialize
// and so to the base class.
bool SockAddress::SetToHost(const char* host, unsigned short port) {
  if (!host || !*host || port == 0) return false;
  hostName_ = host;
  port_ = port;
  // No code page of ours has the byte of "." inside another character.
  hostAndPort_ = hostName_ + (hostName_.find('.') == std::string::npos ? "." : ":");
  hostAndPort_ += std::to_string(port);
  return true;
}

void SockAddress::SetAddr(const sockaddr_storage& address, int length) {
  address_ = {address, length};
  isInitialized_ = true;
}

void SockAddress::Clear() {
  address_ = {};
  isInitialized_ = false;
  port_ = 0;
  hostName_.clear();
  hostAndPort_.clear();
}

const sockaddr_storage& SockAddress::Addr(int* length) const {
  // Callers who don't need the length may pass null.
  if (length) *length = address_.length;
  return address_.storage;
}

void SockAddress::Serialize(VStream& stream) { XSerializable::Process(stream); }

void SockAddress::Process(VStream& stream) {
  ForeignProcess(this, Version(), stream, VSwitch, VSignature());
}

// Returns null when memory runs out, whereas VSFactory throws.
XSerializable* SockAddress::VSClone() const { return new (std::nothrow) SockAddress(*this); }
void SockAddress::VSInitSerialization(VStream& stream) { Process(stream); }
const char* SockAddress::VSConcreteSignature() const { return VSignature(); }
const char* SockAddress::VSignature() { return "XFramework::SockAddress"; }
unsigned SockAddress::Version() { return 1; }
XSerializable* SockAddress::VSFactory() { return new SockAddress; }
XSerializable* SockAddress::VSDummy() { return VSFactory(); }

void SockAddress::VSwitch(void* object, VStream& stream) {
  static_cast<SockAddress*>(object)->Serialize(stream);
}
