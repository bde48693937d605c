// An outside socket implementation at its smallest: plain sockets that can be told from ours.
#include <stdexcept>

#include "sockcore/sockcore.h"

namespace {

class KeyStoreSockets : public SockcoreImpl {
 public:
  int fcntlsocket(SOCKET, int, int) override { return 77; }
  int SetPLKCertLabel(const char* label) override { return std::string(label).size(); }
  int closesocket(SOCKET) override { throw std::runtime_error("can't close"); }
};

}  // namespace

SocketBase* GetSocketBase() {
  static KeyStoreSockets sockets;
  return &sockets;
}
