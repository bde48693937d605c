// Makes certificates, good and bad, as PEM files in a folder of its own.
#pragma once

#include "admin/net/certificates.h"
#include "platform/file.h"

namespace network {

struct Identity {
  net::Certificate certificate;
  std::shared_ptr<EVP_PKEY> key;
  std::string chain;  // in PEM, with its issuers but not a self-signed one
  std::string file, keyFile;
};

struct Order {
  std::string name;
  const Identity* issuer = nullptr;  // none: itself
  const char* hosts = "DNS:localhost,IP:127.0.0.1,IP:::1";
  bool maySign = false;
  int firstDay = -1, lastDay = 1;  // from today
  bool isRsa = false;
};

class Authority {
 public:
  Identity issue(const Order& order);

  platform::TemporaryFolder folder;

 private:
  int serial_ = 0;
};

}  // namespace network
