// The four verbs that carry lists of administration requests. Each reply begins with a word that is
// the position of the record that failed, or 0. That record ends the list and adds an error to the
// reply, which keeps the answers up to it.
#include <algorithm>

#include "svclayer/config/administration.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/events/management.h"
#include "svclayer/service/monitor.h"
#include "svclayer/service/request.h"

namespace svclayer::verbs {
namespace {

using namespace protocol;

// What a client must know to choose a mechanism.
constexpr uint32_t kPublicAttributes[] = {
    kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS, kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS,
    kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL, kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL};
// What the ODBC driver asks for, beside the attributes of its own group.
constexpr uint32_t kDriverAttributes[] = {kBREM_ATTRIB_BREMDATASOURCE_QUERYTIMEOUT,
                                          kBREM_ATTRIB_BREMDATASOURCE_LOGONMETHOD};
// A record costs far more memory than its bytes on the wire.
constexpr size_t kMostRecordsOfOrdinaryClient = 64;
constexpr size_t kMostRecords = INT16_MAX;

constexpr int32_t kProcessPerConnection = 1;  // the connection model "Process/Connection"

size_t readRecordCount(CVPREQUEST& request) {
  const size_t count = request.in.checkedCount(request.in.unsignedNumber());
  if (count > (request.connection.isAdministrator() ? kMostRecords : kMostRecordsOfOrdinaryClient))
    BREMERROR_Raise(message::kInvalidRequest, "it has too many records");
  return count;
}

std::string readText(Reader& in) {
  std::string text = in.stream.getString();
  in.check();
  return text;
}

void requireAdministrator(const CVPREQUEST& request) {
  if (!request.connection.isAdministrator()) BREMERROR_Raise(message::kOnlyForAdministrators);
}

// Returns the record's result code.
int32_t fail(CVPREQUEST& request, const AdminError& error) {
  request.diagnostics.add(request.diagnostics.make(error));
  request.hasFailedWithReply = true;
  return BRADM_ResultCodeOf(error.module, error.number);
}

// Runs the records until one fails, and drops those after it. Returns the reply word.
template <typename Record, typename Run>
uint32_t runRecords(CVPREQUEST& request, std::vector<Record>& records, Run run) {
  for (size_t done = 0; done < records.size(); ++done) {
    try {
      run(records[done]);
      continue;
    } catch (const AdminError& error) {
      records[done].resultCode = fail(request, error);
    } catch (const std::system_error& error) {
      records[done].resultCode = fail(request, {kBREMDM_ERR_UNEXPECTED, error.what()});
    }
    records.erase(records.begin() + done + 1, records.end());
    return done + 1;
  }
  return 0;
}

// The file as it is now.
BREMDM_Handle savedModel(const BREMCONN& connection) {
  const auto known = connection.service->settings()->file;
  return loadDataModel(known->path, known.get());
}

// With the connection's own changes.
BREMDM_Handle workingModel(const BREMCONN& connection) {
  const auto& changed = connection.administration.changedModel;
  return changed ? *changed : savedModel(connection);
}

// ---- Admin ----

bool isForOrdinaryClients(uint32_t id) {
  const AttributeDefinition* attribute = findAttributeDefinition(id);
  return attribute && (std::string_view(attribute->group) == kDriverGroup ||
                       std::ranges::count(kDriverAttributes, id) > 0);
}

bool isForOrdinaryClients(AdminVerb subVerb) {
  return subVerb == AdminVerb::GetVersion || subVerb == AdminVerb::CheckVersion ||
         subVerb == AdminVerb::ListKeysOfThisService ||
         subVerb == AdminVerb::FindAttributesOfThisConnection;
}

struct Caller final : BRADM_Caller {
  explicit Caller(const CVPREQUEST& request) : request(request) {
    service = request.connection.service->name();
    dataSource = request.connection.dataSourceName;
  }

  void describeConnection(BRADM_AdminRecord& record) const override {
    for (const AttributeList* list : {&record.keys, &record.values})
      for (uint32_t id : wantedAttributes(*list))
        if (!record.attributes.find(id)) addValuesOf(id, record.attributes);
  }

  // The data source's values if it has any, else the service's. An attribute that this client may
  // not see is left out as if it weren't set.
  void addValuesOf(uint32_t id, AttributeList& answer) const {
    const BREMCONN& connection = request.connection;
    if (std::ranges::count(kPublicAttributes, id) > 0)
      return connection.authentication.describe(id, answer);
    request.requireAuthentication();
    if (!connection.isAdministrator() && !isForOrdinaryClients(id)) return;
    const auto settings = connection.service->settings();
    const Settings* own = settings->findDataSource(dataSource);
    for (const BREM_Attr* value :
         (own && own->attributes().find(id) ? *own : settings->service).attributes())
      if (value->id == id) answer.add(value);
  }

  const CVPREQUEST& request;
};

void executeAsAdministrator(CVPREQUEST& request, std::span<BRADM_AdminRecord> records) {
  std::optional<BREMDM_Handle>& changed = request.connection.administration.changedModel;
  BREMDM_Handle model = workingModel(request.connection);
  const Caller caller(request);
  executeAdminList(&model, records, &caller);
  changed = model.hasUnsavedChanges ? std::optional(std::move(model)) : std::nullopt;
}

// The version and the attributes for choosing a mechanism can be had before authenticating. A
// sub-verb that is for administrators fails the whole request over a network. Inside an application
// the records before it run, and it is answered as not implemented.
void executeAsOrdinaryClient(CVPREQUEST& request, std::span<BRADM_AdminRecord> records) {
  for (const BRADM_AdminRecord& record : records) {
    const bool isAllowed = isForOrdinaryClients(record.subVerb);
    if (!isAllowed || record.subVerb == AdminVerb::ListKeysOfThisService)
      request.requireAuthentication();
    if (!isAllowed && request.connection.peer) requireAdministrator(request);
  }
  const auto refused = std::ranges::find_if_not(
      records, [](const auto& record) { return isForOrdinaryClients(record.subVerb); });
  BREMDM_Handle model = *request.connection.service->settings()->file;
  const Caller caller(request);
  executeAdminList(&model, {records.begin(), refused}, &caller);
  if (refused == records.end()) return;
  refused->resultCode = int32_t(AdminResult::NotImplemented);
  throw AdminError(AdminResult::NotImplemented,
                   "sub-verb " + std::to_string(int32_t(refused->subVerb)));
}

// ---- Management ----

struct ManagementRecord {
  std::string service;
  BREV_Event event = {};
  ManagementVerb subVerb = {};
  int32_t resultCode = 0;
};

// What runs has been started on the file, without the connection's own changes.
void manage(BREMCONN& connection, ManagementRecord& record) {
  const BREMDM_Handle model = savedModel(connection);
  const auto answer = [&](bool isYes) {
    record.resultCode = int32_t(isYes ? AdminResult::Success : AdminResult::Failed);
  };
  switch (record.subVerb) {
    case ManagementVerb::Ping: return answer(pingService(model, record.service));
    case ManagementVerb::IsServiceActive: return answer(isServiceActive(model, record.service));
    case ManagementVerb::Agent:
      record.service = agentOf(model).attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME);
      [[fallthrough]];
    case ManagementVerb::Service:
      // Our own process must send this reply first, so its host is left to stop it.
      if (record.event.id == kBREV_STOP_SERVICE && record.service == connection.service->name())
        connection.administration.hasAskedToStop = true;
      else
        manageService(model, record.service, record.event);
      return;
  }
  throw AdminError(AdminResult::InvalidArgument,
                   "sub-verb " + std::to_string(int32_t(record.subVerb)));
}

// ---- Monitor ----

struct MonitorRecord {
  MonitorVerb subVerb;
  std::string path;
  int32_t resultCode = 0;
  const TREE_Node* node = nullptr;
};

void writeNode(Writer& out, const TREE_Node& node, int levelsBelow) {
  out.stream.putString(node.info.name);
  BRADM_Stream_PutAttrList(&out.stream, node.info.attributes.get());
  const size_t countPlace = out.placeholder();
  int32_t count = 0;
  for (const TREE_Node* child = node.firstChild; child && levelsBelow > 0;
       child = child->nextSibling, ++count)
    writeNode(out, *child, levelsBelow - 1);
  out.fill(countPlace, count);
}

// ---- QueryEventLog ----

std::string tracePathOf(const BREMCONN& connection, bool isPath, const std::string& text) {
  if (isPath) return connection.service->settings()->service.absolutePath(text);
  if (text.empty()) return connection.service->router()->files().trace;
  const auto model = std::make_shared<const BREMDM_Handle>(savedModel(connection));
  const BRADM_Entity& service = serviceNamed(*model, text);
  const bool isAtAgent =
      Settings(model, service).number(kBREM_ATTRIB_BREMSERVICE_CONNECTIONMODEL) ==
      kProcessPerConnection;
  return ServiceFiles(*model, isAtAgent ? agentOf(*model) : service).trace;
}

// Keeps the cursor while the client names the same trace.
void openTrace(BREMCONN& connection, bool isPath, const std::string& text) {
  Administration& state = connection.administration;
  if (state.trace && state.traceName == std::pair(isPath, text) && state.trace->isCurrent()) return;
  state.trace.reset();
  state.trace = std::make_shared<TraceReader>(tracePathOf(connection, isPath, text));
  state.traceName = {isPath, text};
  state.tracePosition = 0;
}

}  // namespace

void admin(CVPREQUEST& request) {
  Reader& in = request.in;
  Writer& out = request.out;
  std::vector<BRADM_AdminRecord> records;
  for (size_t left = readRecordCount(request); left > 0; --left)
    records.push_back(
        {in.code<AdminVerb>(), int32_t(in.unsignedNumber()), in.attributes(), in.attributes()});

  size_t failing = 0;
  try {
    // The logon must get its answer even when the file has become faulty.
    const bool needsModel = !std::ranges::all_of(records, [](const BRADM_AdminRecord& record) {
      return record.subVerb == AdminVerb::FindAttributesOfThisConnection;
    });
    if (needsModel && request.connection.isAdministrator())
      executeAsAdministrator(request, records);
    else
      executeAsOrdinaryClient(request, records);
  } catch (const AdminError& error) {
    // The failing record has its result code by now. If none has, the file could not be read at
    // all, and that is put down to the first.
    auto record = std::ranges::find_if(records, &BRADM_AdminRecord::resultCode);
    if (record == records.end()) record = records.begin();
    record->resultCode = fail(request, error);
    failing = record - records.begin() + 1;
    records.erase(record + 1, records.end());
  }

  out.unsignedNumber(failing);
  out.unsignedNumber(records.size());
  for (const BRADM_AdminRecord& record : records) {
    out.number(record.resultCode);
    BRADM_Stream_PutEntityList(&out.stream, record.entities.get());
    BRADM_Stream_PutAttrList(&out.stream, record.attributes.get());
  }
}

void management(CVPREQUEST& request) {
  requireAdministrator(request);
  Reader& in = request.in;
  std::vector<ManagementRecord> records;
  for (size_t left = readRecordCount(request); left > 0; --left) {
    ManagementRecord& record = records.emplace_back(readText(in));
    in.skipText();  // the service's host, which is this one
    BRADM_Stream_GetEntity(&in.stream, &record.event);
    record.subVerb = in.code<ManagementVerb>();
  }
  request.out.unsignedNumber(
      runRecords(request, records, [&](auto& record) { manage(request.connection, record); }));
  request.out.unsignedNumber(records.size());
  for (const ManagementRecord& record : records) request.out.number(record.resultCode);
}

void monitor(CVPREQUEST& request) {
  requireAdministrator(request);
  Writer& out = request.out;
  std::vector<MonitorRecord> records;
  for (size_t left = readRecordCount(request); left > 0; --left)
    records.push_back({request.in.code<MonitorVerb>(), readText(request.in)});

  request.connection.monitor->inspect([&](const MonitorTree& tree) {
    out.unsignedNumber(runRecords(request, records, [&](MonitorRecord& record) {
      if (record.subVerb < MonitorVerb::ObjectGet || record.subVerb > MonitorVerb::ObjectListAll)
        throw AdminError(AdminResult::InvalidArgument,
                         "sub-verb " + std::to_string(int32_t(record.subVerb)));
      record.node = tree.find(record.path);
      if (!record.node) throw AdminError(kBREMDM_ERR_NODE_NOT_FOUND, record.path);
    }));
    out.unsignedNumber(records.size());
    for (const MonitorRecord& record : records) {
      out.number(record.resultCode);
      // The answer is a list of nodes, as a node's children are, with one node or none.
      out.fullNumber(record.node != nullptr);
      if (record.node)
        writeNode(out, *record.node,
                  record.subVerb == MonitorVerb::ObjectListAll ? INT32_MAX
                  : record.subVerb == MonitorVerb::ObjectList  ? 1
                                                               : 0);
    }
  });
}

void queryEventLog(CVPREQUEST& request) {
  requireAdministrator(request);
  Reader& in = request.in;
  Writer& out = request.out;
  const std::string_view flag = in.binary();
  const bool isPath = !flag.empty() && flag[0] != 0;
  const std::string text = readText(in);
  std::vector<BREVLOG_Record> records;
  for (size_t left = readRecordCount(request); left > 0; --left)
    records.push_back({in.code<EventLogVerb>(), in.unsignedNumber(), readText(in)});

  // Inspecting reads the queue first, so that an agent's trace has all that was sent to it.
  request.connection.monitor->inspect([](const MonitorTree&) {});
  Administration& state = request.connection.administration;
  uint8_t isSingleService = 0;
  BREVLOG_Origin origin;
  out.unsignedNumber(runRecords(request, records, [&](BREVLOG_Record& record) {
    if (&record == records.data()) openTrace(request.connection, isPath, text);
    state.trace->execute(state.tracePosition, record);
    isSingleService = !state.trace->isMultiService();
    origin = state.trace->origin();
  }));

  STRM_PutBinary(&out.stream, &isSingleService, sizeof isSingleService);
  for (const std::string& each : origin) out.stream.putString(each);
  out.unsignedNumber(records.size());
  for (const BREVLOG_Record& record : records) {
    out.number(record.resultCode);
    const bool fetches =
        record.subVerb >= EventLogVerb::GetFirst && record.subVerb <= EventLogVerb::GetPrevious;
    out.unsignedNumber(fetches ? record.events.size() : record.count);
    for (const BREV_Event& event : record.events) BRADM_Stream_PutEntity(&out.stream, &event);
  }
}

}  // namespace svclayer::verbs
