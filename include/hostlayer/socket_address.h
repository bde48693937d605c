// One end of a connection: its system address, and apart from that its name and port.
#pragma once

#include <string>

#include "hostlayer/serialization.h"
#include "sockcore/resolver.h"

#pragma GCC visibility push(default)

class SockAddress : public XSerializable {
 public:
  // False, and no change, for an empty host or port 0.
  bool SetToHost(const char* host, unsigned short port);
  void SetAddr(const sockaddr_storage& address, int length);
  void Clear();

  const char* getHostName() const { return hostName_.c_str(); }
  int getPortNumber() const { return port_; }
  // "192.0.2.7:80" for a name with a dot, else "localhost.80".
  const char* getHostAndPort() const { return hostAndPort_.c_str(); }
  const sockaddr_storage& Addr(int* length) const;
  // Whether `SetAddr` has been called.
  bool IsInitialized() const { return isInitialized_; }

  // The record has the signature and the version only: an address means nothing elsewhere.
  void Serialize(VStream& stream);
  void Process(VStream& stream);
  XSerializable* VSClone() const override;
  void VSInitSerialization(VStream& stream) override;
  const char* VSConcreteSignature() const override;
  static const char* VSignature();
  static unsigned Version();
  // An empty address that the caller deletes.
  static XSerializable* VSFactory();
  static XSerializable* VSDummy();
  static void VSwitch(void* object, VStream& stream);

 private:
  SystemAddress address_;
  bool isInitialized_ = false;
  std::string hostName_;
  int port_ = 0;
  std::string hostAndPort_;
};

#pragma GCC visibility pop
