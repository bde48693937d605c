// A connection's life: connecting to its provider, its attributes, and the statements that it owns.
// Whatever fails here throws, with the reason recorded.
#pragma once

#include <string>
#include <vector>

#include "engine/base/connection.h"

namespace engine {

class Environment;
class StatementDriver;

struct ConnectRequest {
  std::u16string dataSource, user, password, catalog;
  std::u16string providerType, schemaPath, providerClass, properties, customProperties;
  void* context = nullptr;
};

class ConnectionDriver : public DamConn {
 public:
  // Every DamConn that a provider or a caller gets to see is one of these.
  static ConnectionDriver& of(DamConn& connection) {
    return static_cast<ConnectionDriver&>(connection);
  }

  using DamConn::DamConn;

  // A failure leaves the provider disconnected.
  void connect(const Environment& environment, const ConnectRequest& request);
  // Closes the cursors and rolls back. Goes through with it even if a step fails, and says so.
  bool disconnect() noexcept;
  void requireConnected() const;

  StatementDriver& newStatement();
  bool hasStatements() const { return !statements_.empty(); }
  // False when its execution did not end well; it is freed all the same.
  bool freeStatement(StatementDriver& statement) noexcept;

  std::u16string askCurrentQualifier();
  void setCurrentQualifier(const std::u16string& qualifier, bool wide);
  int32_t isolation();
  void setIsolation(int32_t level);
  void setAutocommit(int64_t mode);
  void getInformation(int16_t number, void* buffer, int16_t size, int16_t* length);

 private:
  void connectProvider(const ConnectRequest& request);
  void initialiseSqlMaxLimits();
  int requestInfo(int number);
  void startVerboseMode();
  bool providerTook(int status);
  bool providerAnswered(int status, int key);

  std::vector<StatementDriver*> statements_;
};

}  // namespace engine
