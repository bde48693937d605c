// The session interface inside the process. Connecting finds or starts the service that the address
// names; sending runs the request on the caller's thread and leaves the reply in its buffer.
#include "svclayer/protocol/session.h"

#include <unistd.h>

#include <atomic>
#include <map>

#include "platform/text.h"
#include "platform/trusted_file.h"
#include "svclayer/service/connection.h"
#include "svclayer/service/packet_exchange.h"

using namespace svclayer;

// One service for each file, name and account: a program that changes its account must not go on
// with what it could read as another, nor trust what that one trusted. Each starts under a lock of
// its own, so that a slow start keeps only those waiting who want that service.
struct SESMGR_Manager {
  std::shared_ptr<BREMSRVC> serviceAt(const std::string& address) {
    const size_t colon = address.rfind(':');
    if (colon == address.npos) BREMERROR_Raise(message::kInvalidAddress, address);
    const Key key{platform::trustedPath(address.substr(0, colon)), address.substr(colon + 1),
                  geteuid()};
    const std::shared_ptr<Instance> instance = instanceOf(key);

    std::unique_lock starting(instance->mutex);
    try {
      if (!instance->service) {
        instance->service = std::make_shared<BREMSRVC>(key.path, key.name);
        instance->hasStarted = true;
        return instance->service;
      }
    } catch (...) {
      std::lock_guard lock(mutex_);
      // A service that didn't start is forgotten. The map and we hold two shares; a third means
      // that another thread is waiting to try for itself.
      if (instance.use_count() == 2) instances_.erase(key);
      throw;
    }
    starting.unlock();
    instance->service->refresh();
    return instance->service;
  }

 private:
  struct Key {
    auto operator<=>(const Key&) const = default;

    std::string path, name;
    uid_t account;
  };
  struct Instance {
    const pid_t process = getpid();
    std::mutex mutex;  // held while the service starts
    std::shared_ptr<BREMSRVC> service;
    std::atomic<bool> hasStarted = false;
  };

  std::shared_ptr<Instance> instanceOf(const Key& key) {
    std::lock_guard lock(mutex_);
    std::shared_ptr<Instance>& instance = instances_[key];
    // In a forked child, what was starting at the fork never ends: its thread is missing.
    if (!instance || (!instance->hasStarted && instance->process != getpid()))
      instance = std::make_shared<Instance>();
    return instance;
  }

  std::mutex mutex_;
  std::map<Key, std::shared_ptr<Instance>> instances_;
};

struct SESMGR_Session {
  explicit SESMGR_Session(SESMGR_Manager& manager) : manager(manager) {}

  // Returns the connection that was there, for the caller to end outside the lock.
  std::unique_ptr<BREMCONN> replaceConnection(std::unique_ptr<BREMCONN> next) {
    std::lock_guard lock(cancelMutex);
    return std::exchange(connection, std::move(next));
  }

  SESMGR_Manager& manager;
  std::string address;
  PacketExchange packets;
  Owned<BUFMGR_Buffer> reply;
  // An administrator has ended its connection.
  bool wasStopped = false;
  // A cancel holds it while it uses the connection, which is replaced only under it.
  std::mutex cancelMutex;
  std::unique_ptr<BREMCONN> connection;
};

namespace {

constexpr char kNoAddress[] = "0.0.0.0:0";

void require(bool condition, SESMGR_Message otherwise = kSESMGR_ERR_INVALID_ARGUMENT) {
  if (!condition) throw otherwise;
}

// Runs the body of an exported function and turns what it throws into a record.
template <typename Body>
int guarded(ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors, Body body,
            const char* function = __builtin_FUNCTION()) {
  try {
    body();
    return kOk;
  } catch (SESMGR_Message number) {
    return pushError(number == kSESMGR_ERR_INVALID_ARGUMENT ? errors : sessionErrors,
                     kSESMGR_MODULE, number, {}, function);
  } catch (const ServiceError& error) {
    return pushError(sessionErrors, error.message.module, error.message.number,
                     {.params = error.argument.c_str()}, function);
  } catch (const std::bad_alloc&) {
    return pushError(errors, kSESMGR_MODULE, kSESMGR_ERR_NO_MEMORY, {}, function);
  } catch (const std::exception& error) {
    return pushError(sessionErrors, message::kStepFailed.module, message::kStepFailed.number,
                     {.params = error.what()}, function);
  }
}

}  // namespace

int SESMGR_Create(CNTXT_Context*, SESMGR_Manager** manager, ERRLIB_ErrorStack* errors) {
  return guarded(errors, errors, [&] {
    require(manager);
    *manager = std::make_unique<SESMGR_Manager>().release();
  });
}

int SESMGR_Destroy(SESMGR_Manager* manager, ERRLIB_ErrorStack*) {
  std::unique_ptr<SESMGR_Manager> owned(manager);
  return kOk;
}

int SESMGR_Session_Create(SESMGR_Manager* manager, SESMGR_Session** session,
                          ERRLIB_ErrorStack* errors) {
  return guarded(errors, errors, [&] {
    require(manager && session);
    *session = std::make_unique<SESMGR_Session>(*manager).release();
  });
}

int SESMGR_Session_Destroy(SESMGR_Session* session, ERRLIB_ErrorStack*) {
  std::unique_ptr<SESMGR_Session> owned(session);
  return kOk;
}

int SESMGR_Session_Attribute_Set(SESMGR_Session* session, int32_t id, const void* value,
                                 uint32_t length, ERRLIB_ErrorStack* errors,
                                 ERRLIB_ErrorStack* sessionErrors) {
  return guarded(errors, sessionErrors, [&] {
    require(session);
    if (id != kSESMGR_ATTR_CONNECT_ADDRESS) return;
    require(value);
    const char* text = static_cast<const char*>(value);
    session->address.assign(text, strnlen(text, length));
  });
}

int SESMGR_Session_Attribute_Get(SESMGR_Session* session, int32_t id, void* value, uint32_t size,
                                 uint32_t* length, ERRLIB_ErrorStack* errors,
                                 ERRLIB_ErrorStack* sessionErrors) {
  return guarded(errors, sessionErrors, [&] {
    const auto give = [&](const auto& answer) {
      require(session && value && size >= sizeof answer);
      std::memcpy(value, &answer, sizeof answer);
      if (length) *length = sizeof answer;
    };
    if (id == kSESMGR_ATTR_HEADER_SIZE) return give(uint32_t{0});
    require(id == kSESMGR_ATTR_LOCAL_ADDRESS || id == kSESMGR_ATTR_PEER_ADDRESS);
    give(kNoAddress);
  });
}

int SESMGR_Session_Connect(SESMGR_Session* session, BUFMGR_Buffer** packet, int32_t,
                           ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors) {
  const int result = guarded(errors, sessionErrors, [&] {
    require(session && packet && *packet);
    require(!session->connection, kSESMGR_ERR_ALREADY_CONNECTED);
    auto connection = std::make_unique<BREMCONN>(session->manager.serviceAt(session->address));
    session->packets.exchange(**packet, [&](STRM_Stream& request, STRM_Stream& reply) {
      connection->handshake(request, reply);
    });
    session->replaceConnection(std::move(connection));
    session->wasStopped = false;
  });
  if (result == kOk || !session) return result;
  session->packets.releaseBuffer();
  return pushError(sessionErrors, kSESMGR_MODULE, kSESMGR_ERR_CONNECT_FAILED,
                   {.params = session->address.c_str()});
}

int SESMGR_Session_Send(SESMGR_Session* session, BUFMGR_Buffer* request, int32_t,
                        ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors) {
  Owned<BUFMGR_Buffer> packet(request);
  return guarded(errors, sessionErrors, [&] {
    require(session && packet);
    require(!session->wasStopped, kSESMGR_ERR_STOPPED);
    require(session->connection != nullptr, kSESMGR_ERR_NOT_CONNECTED);
    session->reply.reset();
    try {
      session->packets.exchange(
          *packet, [&](STRM_Stream& in, STRM_Stream& out) { session->connection->serve(in, out); });
    } catch (const SessionStopped&) {
      session->wasStopped = true;
      session->replaceConnection(nullptr);
      throw kSESMGR_ERR_STOPPED;
    }
    session->reply = std::move(packet);
  });
}

int SESMGR_Session_Recv(SESMGR_Session* session, BUFMGR_Buffer** reply, ERRLIB_ErrorStack* errors,
                        ERRLIB_ErrorStack* sessionErrors) {
  return guarded(errors, sessionErrors, [&] {
    require(session && reply);
    require(session->reply != nullptr, kSESMGR_ERR_NO_REPLY);
    *reply = session->reply.release();
  });
}

int SESMGR_Session_Cancel(SESMGR_Session* session, int32_t, ERRLIB_ErrorStack* errors,
                          ERRLIB_ErrorStack* sessionErrors) {
  return guarded(errors, sessionErrors, [&] {
    require(session);
    std::lock_guard lock(session->cancelMutex);
    require(session->connection != nullptr, kSESMGR_ERR_NOT_CONNECTED);
    require(session->connection->interrupt(), kSESMGR_ERR_NOTHING_TO_CANCEL);
  });
}

int SESMGR_Session_Disconnect(SESMGR_Session* session, ERRLIB_ErrorStack* errors,
                              ERRLIB_ErrorStack* sessionErrors) {
  return guarded(errors, sessionErrors, [&] {
    require(session);
    require(session->replaceConnection(nullptr) || std::exchange(session->wasStopped, false),
            kSESMGR_ERR_NOT_CONNECTED);
    session->packets.releaseBuffer();
    session->reply.reset();
  });
}
