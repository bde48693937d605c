// Joins a service, its monitor and its connections for the program that hosts them.
#include "svclayer/service/hosted_service.h"

#include <cstring>

#include "platform/paths.h"
#include "platform/text.h"
#include "platform/trusted_file.h"
#include "svclayer/config/administration.h"
#include "svclayer/events/management.h"
#include "svclayer/runtime/buffer_pool.h"
#include "svclayer/service/connection.h"
#include "svclayer/service/monitor.h"
#include "svclayer/service/packet_exchange.h"

namespace svclayer {
namespace {

// Runs `work`, and gives all that the library throws as a std::exception with the user's text.
template <typename Work>
auto withTexts(Work work) {
  try {
    return work();
  } catch (const ServiceError& error) {
    // ServiceError is a plain struct and no std::exception, so without this rethrow it would pass
    // the handlers of BREMSRVC_Host and BREMSRVC_SetRegistered. Exceptions of other types go
    // through unchanged.
    throw std::runtime_error(platform::toUtf8(messageText(error.message, error.argument)));
  } catch (const AdminError& error) {
    throw std::runtime_error(platform::toUtf8(messageText(error)));
  }
}

// Borrows the buffer pool and the monitor of the Service that opened it, which is why a session
// must be gone before its Service is destroyed.
class Session : public HostedSession {
 public:
  Session(std::shared_ptr<BREMSRVC> service, Monitor& monitor, const BufferPool& buffers,
          RemotePeer peer)
      : buffers_(buffers), connection_(std::move(service), std::move(peer), &monitor) {}

  std::string handshake(std::string_view request) override {
    return exchange(request, &BREMCONN::handshake);
  }
  std::string serve(std::string_view request) override {
    return exchange(request, &BREMCONN::serve);
  }
  void cancel() override { connection_.interrupt(); }

  int32_t number() const override { return connection_.number; }
  bool isAuthenticated() const override { return connection_.authentication.isComplete(); }
  bool hasAskedToStop() const override { return connection_.administration.hasAskedToStop; }

 private:
  // Handshake and later requests share this path and differ in the member function that answers.
  // Request and reply use the same packet: the request is copied in, `packets_` replaces it with
  // the reply, and that is copied out.
  std::string exchange(std::string_view request,
                       void (BREMCONN::*answer)(STRM_Stream&, STRM_Stream&)) {
    // The extra byte keeps the size above zero for an empty request.
    const Owned<BUFMGR_Buffer> packet = buffers_.makeBuffer(request.size() + 1);
    packet->dataOffset = 0;
    packet->length = request.copy(reinterpret_cast<char*>(packet->data), request.size());
    withTexts([&] {
      packets_.exchange(*packet,
                        [&](STRM_Stream& in, STRM_Stream& out) { (connection_.*answer)(in, out); });
    });
    // Offset and length are read again because the exchange may have changed both. The string is a
    // copy, made before the packet goes out of scope.
    return {reinterpret_cast<char*>(packet->data) + packet->dataOffset, packet->length};
  }

  const BufferPool& buffers_;
  BREMCONN connection_;
  PacketExchange packets_;
};

std::string nameOf(const BREMDM_Handle& model, const HostedService::Options& options) {
  return options.name.empty() ? agentOf(model).attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME)
                              : options.name;
}

HostedService::Endpoint endpointOf(const Settings& service) {
  const ConnectInfo address = parseConnectInfo(service.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  // BREMERROR_Raise doesn't return, so the port can be dereferenced below.
  if (!address.port) BREMERROR_Raise(message::kNoPort, service.name());
  return {address.host,
          *address.port,
          service.number(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) != 0,
          service.text(kBREM_ATTRIB_BREMSERVICE_SSLCERTIFICATE),
          service.text(kBREM_ATTRIB_BREMSERVICE_SSLPRIVATEKEY),
          service.number(kBREM_ATTRIB_BREMSERVICE_MAXTHREADS)};
}

// Members are destroyed in reverse order, so the monitor ends its thread and sends its last events
// while the service it refers to still exists.
class Service : public HostedService {
 public:
  explicit Service(const Options& options)
      : service_(std::make_shared<BREMSRVC>(platform::trustedPath(options.dataModel),
                                            nameOf(loadDataModel(options.dataModel), options),
                                            options.overrides)),
        endpoint_(endpointOf(service_->settings()->service)),
        monitor_(*service_) {
    if (options.firstSession)
      service_->router()->queue()->setNextSessionNumber(*options.firstSession);
  }

  // Taken once at construction; the refresh in openSession doesn't change it.
  const Endpoint& endpoint() const override { return endpoint_; }

  void start(std::function<void()> stopProcess, std::function<void(int32_t)> endSession) override {
    // The monitor runs first, so an agent is already taking in events when the services it starts
    // begin to send theirs.
    monitor_.start({std::move(stopProcess), std::move(endSession)});
    if (service_->settings()->service.isAgent()) startRegisteredServices();
  }

  std::unique_ptr<HostedSession> openSession(RemotePeer peer) override {
    service_->refresh();
    return withTexts([&] { return std::make_unique<Session>(service_, monitor_, buffers_, peer); });
  }

 private:
  void startRegisteredServices() {
    const auto model = service_->settings()->file;
    for (const BRADM_Entity* entity : findEntities(*model, kBREM_ENTITY_SERVICE)) {
      const ServiceFiles files(*model, *entity);
      try {
        // A service that is already active is left alone, so restarting the agent doesn't start it
        // twice.
        if (files.isRegistered() && !isServiceActive(*model, files.name))
          startService(*model, files.name);
      } catch (const AdminError& error) {
        // One service that can't be started is traced, and the loop goes on with the next.
        SERVICE_TRACE(service_->trace(), kTraceFatal, "%s",
                      platform::toUtf8(messageText(error)).c_str());
      }
    }
  }

  const std::shared_ptr<BREMSRVC> service_;
  const Endpoint endpoint_;
  const BufferPool buffers_;
  Monitor monitor_;
};

}  // namespace
}  // namespace svclayer

using namespace svclayer;

HostedService* BREMSRVC_Host(const HostedService::Options& options, std::string& reason) try {
  // The unique_ptr gives up ownership only after construction has succeeded. If the constructor
  // throws, the caller gets null and the text in `reason`.
  return withTexts([&] { return std::make_unique<Service>(options); }).release();
} catch (const std::exception& error) {
  reason = error.what();
  return nullptr;
}

bool BREMSRVC_SetRegistered(const HostedService::Options& options, bool isRegistered,
                            std::string& reason) try {
  withTexts([&] {
    BREMDM_Handle model = loadDataModel(options.dataModel);
    // Registration goes through the same administration list as other requests, here with a single
    // record. Its key is the service's name, which is the agent's when the options give none.
    BRADM_AdminRecord record{isRegistered ? protocol::AdminVerb::RegisterService
                                          : protocol::AdminVerb::UnregisterService};
    record.keys.add(kBREM_ATTRIB_BREMSERVICE_NAME, nameOf(model, options));
    executeAdminList(&model, {&record, 1}, nullptr);
  });
  return true;
} catch (const std::exception& error) {
  reason = error.what();
  return false;
}
