// The engine's connection: who is connected to which provider, what that provider can do, and the
// state of the transaction. It lives in its own tree, and every stage of a query reads it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/base/context.h"
#include "engine/base/provider.h"

namespace engine {

class BinarySchema;
class DiskCache;
class Distribution;
class SchemaMemory;

// What the host said about its client before connecting.
struct ClientInformation {
  std::string serviceIpPath, language, address, application, sessionToken;
  std::string logFile, verboseLogFile;
  int type = 0, logOption = 0, logJvm = 0, logClr = 0, verboseLogLevel = 0;
  void* hostConnection = nullptr;  // for Settings::checkClient
};

// Bits of DamConn::options.
enum : uint32_t {
  kIgnoreTrailingBlanks = 0x1,
  kIgnoreIndexes = 0x2,
  kIgnoreCase = 0x4,
  kConvertNegativeZero = 0x10,
  kNoPostProcessing = 0x20,
  kIgnoreCaseInLike = 0x40,
  kNoJoinOrderBySearchCondition = 0x100,
  kNoJoinOrderByForeignKeys = 0x200,
  kVerifyIndexOnJoinCondition = 0x400,
  kRoundNumericResults = 0x1000,
  kNoStarJoin = 0x2000,
};

// The provider's answers at connect, and the settings made fit for use.
struct ConnectionProperties {
  bool dynamicSchema = false;
  bool validateSchemaObjects = false;
  bool unicodeInformation = false;
  bool nativeCommands = false;
  bool passThrough = false;
  bool blockJoins = false;
  bool queryModeSelection = false;
  bool xa = false;
  bool sizesInBytes = false;
  bool viewsInEngine = false;

  int fetchBlockSize = 100;
  int joinBlockSize = 10;

  // Of a distributed connection.
  int translationMode = 1;
  int pushdownMode = 1;

  // One for each IP_INFO_* number.
  int validateTableWithQualifier = 0;
  int useCurrentQualifierForSystemSchema = 0;
  int filterViewsWithQualifierName = 0;
  int validateTableWithOwner = 0;
  int multiColumnIndexFilter = 0xF;
  int supportSchemaSearchPattern = 0;
  int convertNumericValues = 1;
  int supportValueForResultAlias = 0;
  int rowSetReportMemoryLimit = 0;
  int conditionListNormalizationLimit = 1024;
  int inListNormalizationLimit = 1024;
  int errorCountLimit = 10;
  int usePrimaryKeyAsIndex = 0;
  int useRowIdAsIndex = 0;
  int allowBlockJoinOnNonEqual = 0;
  int joinOrderUnorderedPercentLimit = 40;
  int allowSchemaUpdate = 1;
  int validateScalarFunctions = 1;
  int validateQuerySemantics = 1;

  // 0 is no limit.
  int maxTableNameLength = 128;
  int maxColumnNameLength = 128;
  int maxColumnsInTable = 0;
  int maxColumnsInIndex = 0;
  int maxTablesInSelect = 0;
};

struct DiskCacheOptions {
  static constexpr int64_t kMostBytes = 1048575LL << 20;

  bool enabled() const { return !folder.empty(); }
  // The greatest limit is none of its own: a cache may take what the disk has, but for a tenth.
  bool leavesRoom() const { return maxBytes >= kMostBytes; }

  std::string folder;  // ends in "/"
  int64_t blockRows = 10000;
  int64_t memoryBytes = 32 << 20;
  int64_t initialBytes = 10 << 20;
  int64_t incrementBytes = 5 << 20;
  int64_t maxBytes = 50 << 20;
  int64_t dataBlockBytes = 64 << 10;
};

struct Transaction {
  bool enlisted() const { return xid.globalLength != 0; }

  bool active = false;
  bool autocommit = true;
  int nestingLevel = 0;
  int isolationLevel = 0;
  bool hasWrittenThrough = false;  // what no rollback can undo, since the last commit
  // Of a distributed transaction.
  std::string guid, resourceManagerGuid, coordinatorGuid, prepareData;
  // Of an XA branch.
  DamXid xid{};
  bool endsImplicitly = false;
};

struct DamConn {
  DamConn(XmTree& tree, DamTls& context) : tree(tree), context(context) {}

  const Settings& settings() const { return context.settings; }
  bool hasOption(uint32_t bits) const { return options & bits; }
  bool usesBuiltInStore() const { return provider.entries.name == kBuiltInProvider; }

  XmTree& tree;
  DamTls& context;
  ErrorList errors;
  ClientInformation* client = nullptr;  // the entry layer's; null only in unit tests
  void* connectContext = nullptr;       // the host's, for the provider

  std::u16string user, dataSource, catalog;
  std::string schemaPath;  // ends in "/" unless it is empty
  std::string providerClass;
  std::u16string currentQualifier = u"SCHEMA";
  std::u16string currentOwner = u"LFUSER";

  bool connected = false;
  ProviderConnection provider;
  struct DamStmt* describedFor = nullptr;  // set by `DescribingTables`
  Distribution* distribution = nullptr;    // if the provider coordinates databases; in `tree`
  // The environment's connection to the built-in store, which keeps the schema database.
  const ProviderConnection* schemaServer = nullptr;

  uint32_t options = kIgnoreCaseInLike | kNoStarJoin;
  ConnectionProperties properties;
  DiskCacheOptions cacheOptions;
  Transaction transaction;

  ScalarFunctionList* scalarFunctions = nullptr;  // the provider's, in `tree`
  bool storeIsObserved = false;  // the built-in store runs in a test mode, or prints its progress
  std::shared_ptr<BinarySchema> binarySchema;
  std::shared_ptr<SchemaMemory> schemaMemory;  // made on first use
  std::shared_ptr<DiskCache> diskCache;        // made on first use, dropped at disconnect
  int viewCursor = 0;                          // of dam_getFirstView and dam_getNextView
};

// Asks the host whether the client still waits; records an error on the connection if not.
bool isConnectionAlive(DamConn& connection);

}  // namespace engine
