// A service in a process of its own. The program that hosts it brings the network: it hands over
// the packets of each session and says who is at the other end. Everything else happens here.
#pragma once

#include <sys/types.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "svclayer/config/attribute_list.h"
#include "svclayer/runtime/api.h"

namespace svclayer {

struct RemotePeer {
  // Numeric, and without the port.
  std::string address;
  // The owner of its socket, if that is on this machine.
  std::optional<uid_t> account;
};

// One thread at a time uses it; only `cancel` may come from another. Its end is that of a lost
// client.
class HostedSession {
 public:
  virtual ~HostedSession() = default;

  // These return the reply. They throw std::exception when the session is refused or must end.
  virtual std::string handshake(std::string_view request) = 0;
  virtual std::string serve(std::string_view request) = 0;
  virtual void cancel() = 0;

  // As administrators know it.
  virtual int32_t number() const = 0;
  virtual bool isAuthenticated() const = 0;
  // The process is to stop once the last reply has been sent.
  virtual bool hasAskedToStop() const = 0;
};

class HostedService {
 public:
  struct Options {
    std::string dataModel;
    // Empty for the agent.
    std::string name = {};
    // Attributes of the service that take the place of the file's.
    AttributeList overrides = {};
    std::optional<int32_t> firstSession = {};
  };

  // What the service's attributes say about listening.
  struct Endpoint {
    std::string host;
    uint16_t port;
    bool usesTls;
    std::string certificateFile, keyFile;
    int32_t mostSessions;
  };

  // All its sessions must have ended.
  virtual ~HostedService() = default;

  virtual const Endpoint& endpoint() const = 0;
  // To be called once the port is open, and before the first session. An agent starts the
  // registered services before it returns. The hooks come on any thread, when an administrator
  // stops the service or one of its sessions.
  virtual void start(std::function<void()> stopProcess,
                     std::function<void(int32_t session)> endSession) = 0;
  // Any thread may call it.
  virtual std::unique_ptr<HostedSession> openSession(RemotePeer peer) = 0;
};

}  // namespace svclayer

// Makes this process that of the service. The caller owns the result; with null, `reason` says why.
SVCLAYER_API svclayer::HostedService* BREMSRVC_Host(const svclayer::HostedService::Options& options,
                                                    std::string& reason);
// Registers the service, or takes that back. False with a reason.
SVCLAYER_API bool BREMSRVC_SetRegistered(const svclayer::HostedService::Options& options,
                                         bool isRegistered, std::string& reason);
