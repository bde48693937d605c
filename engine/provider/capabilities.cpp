/*
 * Works out what a connected provider can do and answers from that whether one statement, table or
 * column condition may be handed to it. When a connection opens, yes/no questions fill two bit
 * masks and a set of flags, the configuration is laid over the defaults, and the provider's
 * information items come last, so that its own answers win. The tables of questions drive this
 * part: each row ties a question to the bit or property that stores its answer. Later checks read
 * the stored masks and properties without asking again. They choose between the connection's
 * provider and the built-in store by looking at the first table of a statement.
 */
#include "engine/provider/capabilities.h"

#include "engine/base/advice.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/binary_schema.h"
#include "engine/catalog/schema_database.h"
#include "engine/catalog/schema_ddl.h"
#include "engine/eval/functions/function_table.h"
#include "engine/provider/calls.h"
#include "engine/storage/store_access.h"
#include "engine/tree/nodes.h"
#include "platform/paths.h"

namespace engine {
namespace {

using Properties = ConnectionProperties;

// Gives two initialisers from one token, the constant and its spelling, so that the name in the
// trace always matches the question asked. It is undefined again after the last table that uses
// it.
#define NAMED(constant) constant, #constant

// One yes/no question whose answer becomes a bit of a support mask. A row that no statement type
// depends on leaves `statementType` at 0.
struct MaskQuestion {
  int question;
  const char* name;
  uint32_t bit;
  int statementType = 0;  // that needs the bit
};

// Read in two ways: askMask turns the rows into `functionSupport`, and verifyStatementSupport
// searches them for the bit that a statement type needs. A new statement type needs a row here, or
// it is refused as invalid, unless verifyStatementSupport lets it through before the search.
constexpr MaskQuestion kFunctionQuestions[] = {
    {NAMED(IP_TABLE_SUPPORT_SELECT), kSupportSelect, DAM_SELECT},
    {NAMED(IP_TABLE_SUPPORT_INSERT), kSupportInsert, DAM_INSERT},
    {NAMED(IP_TABLE_SUPPORT_UPDATE), kSupportUpdate, DAM_UPDATE},
    {NAMED(IP_TABLE_SUPPORT_DELETE), kSupportDelete, DAM_DELETE},
    {NAMED(IP_TABLE_SUPPORT_SELECT_FOR_UPDATE), kSupportSelectForUpdate, DAM_SELECT_FOR_UPDATE},
    {NAMED(IP_TABLE_SUPPORT_START_QUERY), kSupportStartQuery},
    {NAMED(IP_TABLE_SUPPORT_END_QUERY), kSupportEndQuery},
    {NAMED(IP_TABLE_SUPPORT_UNION_CONDLIST), kSupportUnionConditionLists},
    {NAMED(IP_TABLE_SUPPORT_CREATE_TABLE), kSupportCreateTable, DAM_CREATE_TABLE},
    {NAMED(IP_TABLE_SUPPORT_ALTER_TABLE), kSupportAlterTable, DAM_ALTER_TABLE},
    {NAMED(IP_TABLE_SUPPORT_DROP_TABLE), kSupportDropTable, DAM_DROP_TABLE},
    {NAMED(IP_TABLE_SUPPORT_CREATE_INDEX), kSupportCreateIndex, DAM_CREATE_INDEX},
    {NAMED(IP_TABLE_SUPPORT_DROP_INDEX), kSupportDropIndex, DAM_DROP_INDEX},
    {NAMED(IP_TABLE_SUPPORT_PROCEDURE), kSupportProcedure, DAM_CALL},
    {NAMED(IP_TABLE_SUPPORT_CREATE_VIEW), kSupportCreateView, DAM_CREATE_VIEW},
    {NAMED(IP_TABLE_SUPPORT_DROP_VIEW), kSupportDropView, DAM_DROP_VIEW},
    {NAMED(IP_TABLE_SUPPORT_QUERY_VIEW), kSupportQueryView},
    {NAMED(IP_TABLE_SUPPORT_CREATE_USER), kSupportCreateUser, DAM_CREATE_USER},
    {NAMED(IP_TABLE_SUPPORT_DROP_USER), kSupportDropUser, DAM_DROP_USER},
    {NAMED(IP_TABLE_SUPPORT_CREATE_ROLE), kSupportCreateRole, DAM_CREATE_ROLE},
    {NAMED(IP_TABLE_SUPPORT_DROP_ROLE), kSupportDropRole, DAM_DROP_ROLE},
    {NAMED(IP_TABLE_SUPPORT_GRANT), kSupportGrant, DAM_GRANT},
    {NAMED(IP_TABLE_SUPPORT_REVOKE), kSupportRevoke, DAM_REVOKE},
    {NAMED(IP_TABLE_SUPPORT_PRIVILEGES), kSupportPrivileges},
};

// There is no row for IN: isProviderOperatorSupported asks for equality in its place.
constexpr MaskQuestion kOperatorQuestions[] = {
    {NAMED(IP_SUPPORT_OP_EQUAL), kOpEqual},     {NAMED(IP_SUPPORT_OP_NOT), kOpNot},
    {NAMED(IP_SUPPORT_OP_GREATER), kOpGreater}, {NAMED(IP_SUPPORT_OP_SMALLER), kOpLess},
    {NAMED(IP_SUPPORT_OP_BETWEEN), kOpBetween}, {NAMED(IP_SUPPORT_OP_LIKE), kOpLike},
    {NAMED(IP_SUPPORT_OP_NULL), kOpIsNull},
};

// One yes/no question whose answer goes to a boolean property, named by a pointer to member, with
// the text to trace for either outcome.
struct FlagQuestion {
  int question;
  bool Properties::*flag;
  const char *whenSet, *whenClear;
};

// Kept out of kFlagQuestions because its answer decides whether the engine must set up a static
// schema, which has to happen before the other flags are asked.
constexpr FlagQuestion kDynamicSchema = {IP_SUPPORT_DYNAMIC_SCHEMA, &Properties::dynamicSchema,
                                         "IP supports dynamic schema", "IP will use static schema"};
// Asked only when the schema is dynamic, so it too stands apart from the common table.
constexpr FlagQuestion kSchemaValidation = {
    IP_SUPPORT_VALIDATE_SCHEMA_OBJECTS, &Properties::validateSchemaObjects,
    "IP supports Validation of Schema Objects used in Query",
    "IP does not support Validation of Schema Objects used in Query"};
// Asked in this order for every connection, after the schema is settled. The Unicode flag must be
// known before any name is asked for, since askProviderText picks the narrow or the wide item by
// it.
constexpr FlagQuestion kFlagQuestions[] = {
    {IP_SUPPORT_UNICODE_INFO, &Properties::unicodeInformation, "IP supports Unicode Info options",
     "IP supports ASCII Info options"},
    {IP_SUPPORT_NATIVE_COMMAND, &Properties::nativeCommands, "IP supports Native commands",
     "IP does not support any Native commands"},
    {IP_SUPPORT_PASSTHROUGH_QUERY, &Properties::passThrough, "IP supports Pass Through Query mode",
     "IP does not support Pass Through Query mode"},
    {IP_SUPPORT_BLOCK_JOIN, &Properties::blockJoins, "IP supports block joins.",
     "IP doesn't support block joins."},
    {IP_SUPPORT_QUERY_MODE_SELECTION, &Properties::queryModeSelection,
     "IP supports Query Execution Mode selection.",
     "IP doesn't support Query Execution Mode selection."},
    {IP_SUPPORT_XA, &Properties::xa, "IP supports XA.", "IP doesn't support XA."},
    {IP_SUPPORT_SIZES_IN_BYTES, &Properties::sizesInBytes, "IP counts the bytes of narrow text.",
     "IP counts the characters of narrow text."},
};

// An information item with a numeric answer and the property that receives it. The property keeps
// its earlier value when the provider has no answer.
struct NumberItem {
  int item;
  const char* name;
  int Properties::*value;
};

// Separate from kOtherItems so that askInformation can trace what they mean for the current
// qualifier before it goes on to the owner.
constexpr NumberItem kQualifierItems[] = {
    {NAMED(IP_INFO_VALIDATE_TABLE_WITH_QUALIFIER), &Properties::validateTableWithQualifier},
    {NAMED(IP_INFO_USE_CURRENT_QUALIFIER_FOR_SYSTEM_SCHEMA),
     &Properties::useCurrentQualifierForSystemSchema},
    {NAMED(IP_INFO_FILTER_VIEWS_WITH_QUALIFIER_NAME), &Properties::filterViewsWithQualifierName},
};
// `allowSchemaUpdate` is also set by applySettings, which runs earlier, so an answer to its item
// here replaces the configured value.
constexpr NumberItem kOtherItems[] = {
    {NAMED(IP_INFO_VALIDATE_TABLE_WITH_OWNER), &Properties::validateTableWithOwner},
    {NAMED(IP_INFO_MULTI_COLUMN_INDEX_FILTER), &Properties::multiColumnIndexFilter},
    {NAMED(IP_INFO_SUPPORT_SCHEMA_SEARCH_PATTERN), &Properties::supportSchemaSearchPattern},
    {NAMED(IP_INFO_CONVERT_NUMERIC_VAL), &Properties::convertNumericValues},
    {NAMED(IP_INFO_SUPPORT_VALUE_FOR_RESULT_ALIAS), &Properties::supportValueForResultAlias},
    {NAMED(IP_INFO_TABLE_ROWSET_REPORT_MEMSIZE_LIMIT), &Properties::rowSetReportMemoryLimit},
    {NAMED(IP_INFO_COND_LIST_NORMALIZATION_LIMIT), &Properties::conditionListNormalizationLimit},
    {NAMED(IP_INFO_IN_COND_LIST_NORMALIZATION_LIMIT), &Properties::inListNormalizationLimit},
    {NAMED(IP_INFO_ERROR_COUNT_LIMIT), &Properties::errorCountLimit},
    {NAMED(IP_INFO_USE_PKEY_FOR_INDEX_OPTIMIZATION), &Properties::usePrimaryKeyAsIndex},
    {NAMED(IP_INFO_USE_ROWID_FOR_INDEX_OPTIMIZATION), &Properties::useRowIdAsIndex},
    {NAMED(IP_INFO_ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND), &Properties::allowBlockJoinOnNonEqual},
    {NAMED(IP_INFO_JOIN_ORDER_UNORDERED_PERCENT_LIMIT),
     &Properties::joinOrderUnorderedPercentLimit},
    {NAMED(IP_INFO_ALLOW_SCHEMA_UPDATE), &Properties::allowSchemaUpdate},
    {NAMED(IP_INFO_VALIDATE_SCALAR_FUNC), &Properties::validateScalarFunctions},
};
// Asked only if the provider has said that it supports pass-through queries.
constexpr NumberItem kPassThroughItems[] = {
    {NAMED(IP_INFO_VALIDATE_QUERY_SEMANTICS), &Properties::validateQuerySemantics}};

#undef NAMED

// A provider without a getSupport entry supports nothing. The entry's own status isn't looked at:
// `answer` starts at 0, so an entry that leaves it alone also counts as a no.
bool supports(const ProviderConnection& provider, int question) {
  int answer = 0;
  if (provider.entries.getSupport) provider.entries.getSupport(provider.hdbc, question, &answer);
  return answer != 0;
}

// Starts from an empty mask and adds the bit of each supported row, so the result holds no bit
// that was not asked about. With yes only for SELECT and INSERT it is kSupportSelect |
// kSupportInsert.
uint32_t askMask(const ProviderConnection& provider, std::span<const MaskQuestion> questions) {
  uint32_t mask = 0;
  for (const MaskQuestion& row : questions) {
    const bool supported = supports(provider, row.question);
    TRACE(TM_PROVIDER_RESULT, "Support for %s=%d.", row.name, supported);
    if (supported) mask |= row.bit;
  }
  return mask;
}

// Writes the property on a no as well as on a yes, so no default survives this call, unlike in
// askNumbers.
void askFlag(DamConn& connection, const FlagQuestion& row) {
  const bool supported = supports(connection.provider, row.question);
  connection.properties.*row.flag = supported;
  TRACE(TM_INFORMATION, "%s", supported ? row.whenSet : row.whenClear);
}

// Whether an information item was answered. Fails for a status that is neither yes nor no.
bool answered(DamConn& connection, int status) {
  // DAM_NOT_AVAILABLE is an ordinary no, and the caller keeps its default. Any other status but
  // success ends the set-up here, because failForProvider throws.
  if (status != DAM_SUCCESS && status != DAM_NOT_AVAILABLE) failForProvider(connection);
  return status == DAM_SUCCESS;
}

// Stores each answer straight into its property and leaves the property alone where there is none.
// The provider is told of a 16-bit buffer, so answers are taken as signed 16-bit values: -1 stays
// -1 when widened to int.
void askNumbers(DamConn& connection, std::span<const NumberItem> items) {
  for (const NumberItem& row : items) {
    int& value = connection.properties.*row.value;
    // Room to spare, for a provider that answers with an int.
    int16_t answer[2] = {};
    int length;
    const bool given = answered(
        connection, callProviderGetInfo(connection, row.item, answer, sizeof answer[0], &length));
    if (given) value = answer[0];
    // The value is read after the assignment, so an item without an answer shows the default that
    // stays in force. The index filter is traced in hexadecimal, the others in decimal.
    TRACE(
        TM_INFORMATION,
        row.item == IP_INFO_MULTI_COLUMN_INDEX_FILTER ? "%s: %s value:<0x%x>" : "%s: %s value:<%d>",
        row.name, given ? "IP specified" : "Default", value);
  }
}

// Fetches one text item as narrow or wide characters, depending on `Char`. It hands back the
// provider's status without judging it, so the caller must look at that before it relies on the
// text.
template <class Char>
int askText(DamConn& connection, int item, std::basic_string<Char>& text) {
  // Room for the longest name in either width, and a terminator that the provider can't touch.
  Char buffer[kMaxNameLength * platform::kMaxUtf8BytesPerUnit + 2] = {};
  int length;
  const int status =
      callProviderGetInfo(connection, item, buffer, sizeof buffer - sizeof(Char), &length);
  // The length only tells null data from a text. The text itself ends at its first zero, and for
  // null data the caller's string stays as it was.
  if (length != DAM_NULL_DATA) text = buffer;
  return status;
}

// The answer goes into a local string first, so that an item the provider doesn't know can't blank
// the name that the connection already has.
void askName(DamConn& connection, int narrowItem, int wideItem, const char* item,
             const char* meaning, std::u16string& name) {
  std::u16string answer;
  const bool given =
      answered(connection, askProviderText(connection, narrowItem, wideItem, answer));
  if (given) name = answer;
  TRACE(TM_INFORMATION, "%s%s(%s): %s value:<%ls>", item,
        given && connection.properties.unicodeInformation ? "W" : "", meaning,
        given ? "IP specified" : "Default", name);
}

// Needs the flags from askSchemaAndModes: the Unicode flag selects the items for names, and the
// pass-through flag decides whether the last group is asked at all. A status other than success or
// not available throws, and the later items are then never asked.
void askInformation(DamConn& connection) {
  // A reference, not a copy, so the tests below see the answers that askNumbers has just stored.
  const Properties& properties = connection.properties;
  askName(connection, IP_INFO_QUALIFIER_NAME, IP_INFO_QUALIFIER_NAMEW, "IP_INFO_QUALIFIER_NAME",
          "Current Qualifier", connection.currentQualifier);
  askNumbers(connection, kQualifierItems);
  if (properties.validateTableWithQualifier) {
    TRACE(TM_INFORMATION, "Current Qualifier will be used for query validation.");
  }
  if (properties.useCurrentQualifierForSystemSchema) {
    TRACE(TM_INFORMATION, "Current Qualifier will be used for System catalog.");
  }
  askName(connection, IP_INFO_OWNER_NAME, IP_INFO_OWNER_NAMEW, "IP_INFO_OWNER_NAME",
          "Current Owner", connection.currentOwner);
  askNumbers(connection, kOtherItems);
  if (properties.passThrough) askNumbers(connection, kPassThroughItems);
  // Copied only now, since the provider may have changed the limit through kOtherItems. A later
  // change of the property would not reach the context by itself.
  connection.context.errorLimit = properties.errorCountLimit;
}

// The engine keeps the tables of a static schema itself, in the schema database or its binary copy.
void useStaticSchema(DamConn& connection) {
  ProviderConnection& provider = connection.provider;
  // Added to the provider's own answers, because for these four operations the engine does the
  // work. That is what lets CREATE TABLE pass verifyStatementSupport even if the provider said no.
  // getConnectionSupport assigns the mask, so running it after this would lose the bits.
  provider.functionSupport |=
      kSupportCreateTable | kSupportDropTable | kSupportCreateIndex | kSupportDropIndex;
  // Other providers get the engine's own DDL entry in place of theirs. The built-in store keeps
  // the one it has.
  if (!connection.usesBuiltInStore()) {
    provider.entries.ddl = dam_ip_ddl;
    TRACE(TM_INFORMATION, "DDL commands can be used to setup static schema.");
  }
  // The folder is made ready before the binary copy is looked for under `schemaPath`.
  prepareSchemaFolder(connection);
  connection.binarySchema = initialiseBinarySchema(connection.schemaPath,
                                                   connection.settings().config.schemaCacheMaxSize);
  // Having no binary copy is not an error. The schema then stays static, with `dynamicSchema`
  // still false.
  if (!connection.binarySchema) {
    TRACE(TM_PROVIDER_RESULT, "Binary schema file is not available");
    return;
  }
  TRACE(TM_INFORMATION, "Binary Schema file is found.");
  TRACE(TM_INFORMATION, "Binary Schema is initialized successfully.");
  // From here on the binary copy answers schema requests as if the provider did, so the connection
  // counts as one with a dynamic schema. As a result pass-through mode is allowed, the validation
  // flag is asked, and verifyStatementSupport treats the system tables as read-only.
  provider.entries.schemaW = damip_binary_schema;
  connection.properties.dynamicSchema = true;
}

// Both files must be there. The names are appended to `folder` as they are, so it has to end with
// a separator.
bool findSchemaFiles(const std::string& folder) {
  const auto exists = [&](const char* name) {
    const bool found = platform::isFile(folder + name);
    if (!found) TRACE(TM_PROVIDER_RESULT, "Cannot find schema file:%s", folder + name);
    return found;
  };
  if (!exists("lf_tables.csv")) return false;
  if (exists("lf_columns.csv")) return true;
  TRACE(TM_PROVIDER_RESULT, "Cannot find columns.dbf schema file");
  return false;
}

// Settles where the schema comes from first, then the flags, and last the modes that depend on
// both. Reordering would break the tests on `dynamicSchema`, which useStaticSchema may turn on.
void askSchemaAndModes(DamConn& connection) {
  Properties& properties = connection.properties;
  askFlag(connection, kDynamicSchema);
  if (properties.dynamicSchema) {
    TRACE(TM_INFORMATION, "IP supports %s schema",
          connection.provider.entries.schemaW ? "Unicode" : "ASCII");
  } else {
    useStaticSchema(connection);
  }
  // Tested afresh rather than joined to the branch above, because useStaticSchema sets the flag
  // when it finds a binary copy.
  if (properties.dynamicSchema) askFlag(connection, kSchemaValidation);
  TRACE(TM_INFORMATION, "%s supports Query on Views",
        connection.provider.functionSupport & kSupportQueryView ? "IP" : "DAM");
  for (const FlagQuestion& row : kFlagQuestions) askFlag(connection, row);

  // Pass-through needs a dynamic schema, whether from the provider or from the binary copy. With a
  // purely static one the connection fails here.
  if (!properties.passThrough) {
    TRACE(TM_INFORMATION, "IP will use standard query processing provided by DAM");
  } else if (!properties.dynamicSchema) {
    fail(Message::PushdownNeedsDynamicSchema);
  }
  // The engine keeps views itself only if the schema folder holds both files and queries aren't
  // passed through whole.
  properties.viewsInEngine = findSchemaFiles(connection.schemaPath) && !properties.passThrough;
  TRACE(TM_INFORMATION, "View Support in DAM:%s ",
        properties.viewsInEngine ? "ENABLED" : "DISABLED");
}

// Only reports, and must run after the values are settled: applySettings calls it as its last
// step. Answers that the provider gives later, in askInformation, are traced there.
void traceSettings(const SqlEngineConfig& config, const Properties& properties) {
  TRACE(TM_INFORMATION, "The maximum number of result rows returned = UNLIMITED");
  TRACE(TM_INFORMATION, "The fetch block size for cursor based IP's = %d",
        properties.fetchBlockSize);
  TRACE(TM_INFORMATION, "JOINBLOCK_SIZE=%d", properties.joinBlockSize);
  TRACE(TM_INFORMATION, "DQP: TranslationMode=%d, PushdownMode=%d", properties.translationMode,
        properties.pushdownMode);
  for (const auto& [name, value] : {std::pair{"JoinInQueryOrder", config.joinInQueryOrder},
                                    {"SchemaUpdateAllowed", config.schemaUpdateAllowed},
                                    {"SubQuery in FROM Clause Transform", config.subqueryTransform},
                                    {"View To SubQuery Transform", config.viewTransform}}) {
    TRACE(TM_INFORMATION, "Current configuration for %s=%d", name, value);
  }
  // -1 means that nothing was configured, so there is nothing to report.
  if (config.joinOrderUsingSearchCondition != -1) {
    TRACE(TM_INFORMATION, "Current configuration for JoinOrderUsingSearchCondition=%d",
          config.joinOrderUsingSearchCondition);
  }
}

// Lays the configuration over the defaults. A block size of zero or less counts as not configured
// and leaves the default in place.
void applySettings(DamConn& connection) {
  const SqlEngineConfig& config = connection.settings().config;
  Properties& properties = connection.properties;
  if (config.fetchBlockSize > 0) properties.fetchBlockSize = config.fetchBlockSize;
  if (config.joinBlockSize > 0) properties.joinBlockSize = config.joinBlockSize;
  properties.allowSchemaUpdate = config.schemaUpdateAllowed;
  // Three states: 0 sets the option that turns the search condition off for join ordering, 1
  // clears it, and any other value, such as -1, leaves the connection's option as it is.
  if (config.joinOrderUsingSearchCondition == 0) {
    connection.options |= kNoJoinOrderBySearchCondition;
  } else if (config.joinOrderUsingSearchCondition == 1) {
    connection.options &= ~kNoJoinOrderBySearchCondition;
  }

  if (connection.distribution) {  // others are spared the search for the file
    properties.translationMode = configuredNumber("DQP", "TranslationMode", 1);
    properties.pushdownMode = configuredNumber("DQP", "PushdownMode", 1);
  }
  traceSettings(config, properties);
}

void traceCacheSettings(const SqlEngineConfig& config) {
  TRACE(TM_INFORMATION, "Disk cache Block Size=%d rows", config.cacheBlockRows);
  TRACE(TM_INFORMATION, "Disk cache Memory Size=%d KB", config.cacheMemoryKilobytes);
  TRACE(TM_INFORMATION, "Disk cache Initial Size=%d MB", config.cacheInitialMegabytes);
  TRACE(TM_INFORMATION, "Disk cache Increment Size=%d MB", config.cacheIncrementMegabytes);
  TRACE(TM_INFORMATION, "Disk cache Max Size=%d MB", config.cacheMaxMegabytes);
  TRACE(TM_INFORMATION, "Disk cache DataBlockSize=%d MB", config.cacheDataBlockKilobytes);
}

// Turns configured sizes in kilobytes and megabytes into bytes, holding the maximum size and the
// data block within their limits. The other sizes are converted as they come.
DiskCacheOptions initialiseDiskCacheOptions(const Settings& settings) {
  // 64-bit, so that the products below are too: 4096 MB is 4294967296 bytes, more than an int
  // holds.
  constexpr int64_t kKilobyte = 1024, kMegabyte = 1024 * kKilobyte;
  constexpr int kMostMegabytes = DiskCacheOptions::kMostBytes / kMegabyte, kLargestDataBlock = 64;
  const SqlEngineConfig& config = settings.config;
  traceCacheSettings(config);
  if (config.cacheMaxMegabytes > kMostMegabytes) {
    TRACE(TM_INFORMATION,
          "Maximum MAX_SIZE supported is 1048575Mb (1TB). Resetting MAX_SIZE to be 1048575Kb "
          "instead of %dKB",
          config.cacheMaxMegabytes);
  }
  int dataBlock = config.cacheDataBlockKilobytes;
  if (dataBlock > kLargestDataBlock) {
    TRACE(TM_INFORMATION,
          "Maximum DATABLOCK_SIZE supported is 64KB. Resetting DATABLOCK_SIZE to be 64Kb instead "
          "of %dKB",
          dataBlock);
  }
  // Too small a value becomes the largest block, not the smallest: 0 and 100 both give 64 KB,
  // while 16 stays 16 and becomes 16384 bytes.
  if (dataBlock < 1 || dataBlock > kLargestDataBlock) dataBlock = kLargestDataBlock;

  DiskCacheOptions options{
      .folder = normalizeFolderPath(settings.cachePath),
      .blockRows = config.cacheBlockRows,
      .memoryBytes = config.cacheMemoryKilobytes * kKilobyte,
      .initialBytes = config.cacheInitialMegabytes * kMegabyte,
      .incrementBytes = config.cacheIncrementMegabytes * kMegabyte,
      .maxBytes = std::min(config.cacheMaxMegabytes, kMostMegabytes) * kMegabyte,
      .dataBlockBytes = dataBlock * kKilobyte};
  TRACE(TM_INFORMATION, "Disk cache Memory Size=%I64d Bytes", options.memoryBytes);
  if (options.enabled()) {
    TRACE(TM_INFORMATION,
          "Disk cache Options: FilePath=<%s> InitialSize=<%d Bytes> IncrementSize=<%d Bytes> "
          "FinalSize=<%d Bytes> DataBlockSize=<%d Bytes>",
          options.folder, options.initialBytes, options.incrementBytes, options.maxBytes,
          options.dataBlockBytes);
  } else {
    TRACE(TM_INFORMATION, "Disk cache is DISABLED");
  }
  return options;
}

// System tables are served by the built-in store, whichever provider is connected.
const ProviderConnection& providerOf(const DamStmt& statement, const SqlStmtNode& node) {
  // Without a schema server the connection's own provider answers for system tables too. The
  // reference returned points into what the connection holds and must not outlive it.
  const DamConn& connection = statement.connection;
  return isOnSystemTable(node) && connection.schemaServer ? *connection.schemaServer
                                                          : connection.provider;
}

}  // namespace

// Takes a bare provider connection and needs no properties, so it can run before any of them are
// filled. Both masks are replaced, not added to.
void getConnectionSupport(ProviderConnection& provider) {
  TRACE(TM_CALL, "dam_get_ip_support_connection() called.");
  provider.functionSupport = askMask(provider, kFunctionQuestions);
  provider.operatorSupport = askMask(provider, kOperatorQuestions);
  TRACE(TM_INFORMATION, "dam_get_connection_support() iFunctionSupport=0x%x iOperatorSupport=0x%x",
        provider.functionSupport, provider.operatorSupport);
}

// The order matters throughout: the masks come before the static schema adds its bits, the flags
// before the items that depend on them, and the configuration before the provider's information,
// which may override it. A step that throws leaves the properties partly filled.
void initialiseConnectProperties(DamConn& connection) {
  TRACE(TM_CALL, "dam_init_connect_properties() called.");
  // Clears whatever an earlier use of the connection left, so that each item without an answer
  // falls back to a true default.
  connection.properties = {};
  // These are only other defaults for a distributed connection. askInformation asks for both items
  // and may still replace them.
  if (connection.distribution) {
    connection.properties.supportSchemaSearchPattern = 1;
    connection.properties.convertNumericValues = 0;
  }
  getConnectionSupport(connection.provider);
  // The list must exist before the next call, in which the provider registers its functions.
  connection.scalarFunctions = connection.tree.make<ScalarFunctionList>();
  callProviderInitScalar(connection);
  askSchemaAndModes(connection);
  applySettings(connection);
  connection.cacheOptions = initialiseDiskCacheOptions(connection.settings());
  askInformation(connection);
  TRACE(TM_CALL, "Returning from %s().", "dam_init_connect_properties");
}

// Only one of the two items is asked, chosen by the Unicode flag, and a narrow answer is converted
// to UTF-16. There is no second try with the other item.
int askProviderText(DamConn& connection, int narrowItem, int wideItem, std::u16string& text) {
  if (connection.properties.unicodeInformation) return askText(connection, wideItem, text);
  std::string narrow;
  const int status = askText(connection, narrowItem, narrow);
  text = platform::toUtf16(narrow);
  return status;
}

// Folds every status other than success into no value, errors included. A caller that must tell a
// failure from a missing answer needs askProviderText.
std::optional<std::u16string> providerText(DamConn& connection, int narrowItem, int wideItem) {
  std::u16string text;
  if (askProviderText(connection, narrowItem, wideItem, text) != DAM_SUCCESS) return std::nullopt;
  return text;
}

// Block joins alone aren't enough: the provider must also allow them on conditions other than
// equality. The direct road needs neither.
bool joinsByAnyCondition(const DamConn& connection) {
  const ConnectionProperties& properties = connection.properties;
  return takesDirectRoad(connection) ||
         (properties.blockJoins && properties.allowBlockJoinOnNonEqual);
}

// Looks at the first table only, and is false for a statement without tables.
bool isOnSystemTable(const SqlStmtNode& node) {
  return !node.tables.empty() && node.tables.front()->flags & kTableSystem;
}

// For a plain table the provider's bits and its own are joined: an UPDATE bit on the table is
// enough even if the provider lacks it. For a view or merged table only its own mask counts, so
// one that lists just SELECT can't be inserted into, whatever the provider supports.
bool isProviderTableOperationSupported(const DamStmt& statement, const SqlStmtNode& node,
                                       uint32_t bit) {
  // The higher bits, for definitions, procedures and rights, are never a single table's.
  if (bit > kSupportUnionConditionLists) return statement.connection.provider.functionSupport & bit;
  // Something like SELECT 1 reads no table and needs nothing from a provider. Any change of rows
  // does need a table.
  if (node.tables.empty()) return bit == kSupportSelect;
  const SqlTableNode& table = *node.tables.front();
  // The engine reads the rows of a table that has a query; no provider is asked.
  if (table.query && bit == kSupportSelect) return true;
  // A table can do what its provider can, and may add to that. A view can do only what it says.
  const bool ownMaskIsComplete = table.flags & (kTableView | kTableMerged);
  return bit & (table.functionSupport |
                (ownMaskIsComplete ? 0 : providerOf(statement, node).functionSupport));
}

// All the operators asked for must be covered, by the provider and the column together: if the
// provider offers equality and the column adds LIKE, a condition with both passes. Quantifiers,
// EXISTS and UNIQUE are refused outright.
bool isProviderOperatorSupported(const DamStmt& statement, const SqlStmtNode& table,
                                 const SqlColNode& column, uint32_t operators) {
  if (operators & (kOpQuantifier | kOpExists | kOpUnique)) return false;
  uint32_t needed = operators & kOpServed;
  // A list stands for a series of equalities, so IN together with BETWEEN needs kOpEqual and
  // kOpBetween.
  if (operators & kOpIn) needed |= kOpEqual;
  const uint32_t supported = providerOf(statement, table).operatorSupport | column.operatorSupport;
  return (needed & supported) == needed;
}

// Finds the bit for the statement's type and tests it against the first table or the connection.
// Then it guards the system tables, which may accept a change as far as the bits go and still be
// read-only. `statement.query` must be set.
void verifyStatementSupport(DamStmt& statement) {
  const SqlStmtNode& query = *statement.query;
  // The engine can keep views itself.
  if (query.type == DAM_NATIVE_COMMAND || query.type == DAM_CREATE_VIEW ||
      query.type == DAM_DROP_VIEW) {
    return;
  }
  const auto row = std::find_if(
      std::begin(kFunctionQuestions), std::end(kFunctionQuestions),
      [&](const MaskQuestion& candidate) { return candidate.statementType == query.type; });
  if (row == std::end(kFunctionQuestions)) fail(Message::InvalidStatementType, query.type);
  const DamConn& connection = statement.connection;
  constexpr uint32_t kChanges = kSupportInsert | kSupportUpdate | kSupportDelete;
  constexpr uint32_t kDefinitions =
      kSupportCreateTable | kSupportAlterTable | kSupportDropTable | kSupportCreateIndex;
  const bool changesRows = row->bit & kChanges;
  if (!isProviderTableOperationSupported(statement, query, row->bit)) {
    // If the provider can't insert, update or delete at all, the whole data source is read-only,
    // and the message says so. A provider that takes INSERT but not DELETE gets past this to the
    // plainer refusal below.
    if (row->bit & (kChanges | kDefinitions) && !(connection.provider.functionSupport & kChanges))
      failWithText(
          Message::NotSupported,
          "The tables of this data source can only be read. Make new ones in a data source "
          "of the built-in store.");
    if (row->bit & kDefinitions && connection.distribution)
      failWithText(Message::NotSupported,
                   "The tables of listed databases are made, changed and dropped there.");
    refuse(Message::NotSupported, query.type == DAM_ALTER_TABLE ? "ALTER TABLE" : "");
  }

  // Rows of the catalog can be changed only where the engine keeps the schema itself, and then
  // only in the built-in store or with schema updates allowed.
  const bool catalogIsWritable =
      !connection.properties.dynamicSchema &&
      (connection.usesBuiltInStore() || connection.properties.allowSchemaUpdate);
  if (changesRows && isOnSystemTable(query) && !catalogIsWritable) {
    fail(Message::SchemaTablesReadOnly);
  }
}

// Either the statement or the connection can turn the mode on. The test of the kind relies on the
// order of the type constants: those up to DAM_SELECT_FOR_UPDATE qualify. A query without tables,
// or one whose first table is a system table, does not pass through.
bool isPassThroughMode(const DamStmt& statement) {
  if (!statement.passThrough && !statement.connection.properties.passThrough) return false;
  const SqlStmtNode* query = statement.query;
  // While it is being parsed its kind isn't known, and it is taken for one that passes through.
  if (!query) return true;
  // SELECT, INSERT, UPDATE and DELETE, on the provider's own tables.
  return query->type <= DAM_SELECT_FOR_UPDATE && !query->tables.empty() && !isOnSystemTable(*query);
}

// The option counts only while the statement really passes through. Set on a connection whose
// query reads a system table, it has no effect here.
bool isPassThroughPostProcessing(const DamStmt& statement) {
  return isPassThroughMode(statement) && statement.connection.hasOption(kNoPostProcessing);
}

}  // namespace engine
