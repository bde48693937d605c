// All four batches have one frame: a count and the records; back come a reply word, a count and the
// answers. A verb differs only in how it writes and reads one record.
#include "odbc/client/middleware/administration.h"

#include <algorithm>

#include "odbc/client/middleware/chain.h"

namespace odbc::middleware {
namespace {

using Head = platform::Callback<void(STRM_Stream&)>;

template <typename Record, typename Write, typename Read>
Status runBatch(Verb verb, const char* reader, Handle connection, std::span<Record> records,
                uint32_t* replyWord, Write writeRecord, Read readRecord, Head writeHead = {},
                Head readHead = {}) {
  return LAMBIC_Dispatch(verb, connection, [&](CCWorkArea& work) {
    const auto write = [&](STRM_Stream& stream) {
      if (writeHead) writeHead(stream);
      stream.putUnsigned(records.size());
      for (const Record& record : records) writeRecord(stream, record);
    };
    const auto read = [&](STRM_Stream& stream) {
      setIfWanted(replyWord, stream.getUnsigned());
      if (readHead) readHead(stream);
      const size_t count = stream.getUnsigned();
      if (count > records.size())
        CCU_Log(kLogVerbs, "ADCLIENT", std::string(reader) + ": nr of subverbs mismatch");
      for (Record& record : records.first(std::min(count, records.size()))) {
        record.resultCode = stream.getSigned();
        readRecord(work, stream, record);
      }
    };
    CCQ_Exchange(work, {write, read, read});
  });
}

// A reply's nodes wait here until it is known to be whole.
struct ReceivedNode {
  std::string name;
  svclayer::AttributeList attributes = {};
  std::vector<ReceivedNode> children = {};
};

std::vector<ReceivedNode> getNodes(STRM_Stream& stream, int depth = 0) {
  constexpr int kDeepest = 64;  // real trees have six levels
  if (depth > kDeepest) stream.fail(STRM_Stream::kBadValue);
  std::vector<ReceivedNode> nodes;
  for (int32_t count = stream.getFixed<int32_t>(); count > 0 && stream.error == STRM_Stream::kSound;
       --count) {
    ReceivedNode& node = nodes.emplace_back(stream.getString());
    BRADM_Stream_GetAttrList(&stream, node.attributes.address());
    node.children = getNodes(stream, depth + 1);
  }
  return nodes;
}

// Of two children with one name the first is kept.
void addChildren(TREE_Handle* tree, TREE_Node* parent, std::vector<ReceivedNode>& children) {
  for (ReceivedNode& child : children) {
    TREE_Node* node;
    if (TREE_Node_Add(tree, parent, nullptr, child.name, &node) == kTREE_NO_MEMORY)
      throw std::bad_alloc();
    if (!node) continue;
    node->info.attributes = std::move(child.attributes);
    addChildren(tree, node, child.children);
  }
}

// Puts what the service said of a node into the caller's copy of the tree. ObjectGet renews only
// the node's attributes; the other sub-verbs also replace its children. When ObjectGet or
// ObjectGetAll fails, the node has gone at the service, and goes here too.
void storeAnswer(const CCMonitorRecord& record, TREE_Node* node, std::vector<ReceivedNode> answer) {
  const bool keepsChildren = record.subVerb == MonitorVerb::ObjectGet;
  while (!keepsChildren && node->firstChild) TREE_Node_Delete(record.tree, node->firstChild, true);
  if (!answer.empty()) {
    node->info.attributes = std::move(answer[0].attributes);
    if (!keepsChildren) addChildren(record.tree, node, answer[0].children);
  }
  if (record.resultCode != 0 && (keepsChildren || record.subVerb == MonitorVerb::ObjectGetAll))
    TREE_Node_Delete(record.tree, node, true);
}

template <typename Work>
BRADMCLT_Result guarded(Work work) {
  return svclayer::reportingMemory(nullptr, work, BRADMCLT_Result::NoMemory);
}

}  // namespace

Status CQAdmin(Handle connection, std::span<CCAdminRecord> records, uint32_t* replyWord) {
  const auto write = [](STRM_Stream& stream, const CCAdminRecord& record) {
    putEnum(stream, record.subVerb);
    stream.putUnsigned(record.entityType);
    BRADM_Stream_PutAttrList(&stream, record.keys.get());
    BRADM_Stream_PutAttrList(&stream, record.values.get());
  };
  const auto read = [](CCWorkArea&, STRM_Stream& stream, CCAdminRecord& record) {
    BRADM_Stream_GetEntityList(&stream, record.entities.get());
    BRADM_Stream_GetAttrList(&stream, record.attributes.address());
  };
  return runBatch(Verb::Admin, "CL_RcveAdmin", connection, records, replyWord, write, read);
}

Status CQManagement(Handle connection, std::span<CCManagementRecord> records, uint32_t* replyWord) {
  const auto write = [](STRM_Stream& stream, const CCManagementRecord& record) {
    stream.putString(record.serviceName);
    stream.putString(record.secondName);
    BRADM_Stream_PutEntity(&stream, &record.event);
    stream.putSigned(record.action);
  };
  const auto read = [](CCWorkArea&, STRM_Stream& stream, CCManagementRecord& record) {
    record.isSuccess = record.resultCode == 0 && stream.error == STRM_Stream::kSound;
  };
  return runBatch(Verb::Management, "CL_RcveManagement", connection, records, replyWord, write,
                  read);
}

Status CQMonitor(Handle connection, std::span<CCMonitorRecord> records, uint32_t* replyWord) {
  const auto write = [](STRM_Stream& stream, const CCMonitorRecord& record) {
    putEnum(stream, record.subVerb);
    stream.putString(record.path);
  };
  const auto read = [&](CCWorkArea& work, STRM_Stream& stream, CCMonitorRecord& record) {
    std::vector<ReceivedNode> answer = getNodes(stream);
    if (stream.error != STRM_Stream::kSound) return;
    TREE_Node* node;
    const TREE_Result result = TREE_Node_FindByPath(record.tree, record.path, &node);
    if (result == kTREE_OK) return storeAnswer(record, node, std::move(answer));
    record.resultCode = result;
    setIfWanted(replyWord, &record - records.data() + 1);
    work.post(svclayer::kCommonLibraryModule, result,
              messageText(svclayer::kCommonLibraryModule, result));
  };
  return runBatch(Verb::Monitor, "CL_RcveMonitoring", connection, records, replyWord, write, read);
}

Status CQQueryEventLog(Handle connection, uint8_t option, std::string_view serviceName,
                       std::span<CCEventLogRecord> records, uint32_t* replyWord) {
  uint8_t flag = 0;
  BREVLOG_Origin origin;
  const auto writeHead = [&](STRM_Stream& stream) {
    STRM_PutBinary(&stream, &option, sizeof option);
    stream.putString(serviceName);
  };
  const auto readHead = [&](STRM_Stream& stream) {
    if (const std::string_view bytes = stream.getBinary(); !bytes.empty()) flag = bytes[0];
    for (std::string& text : origin) text = stream.getString();
  };
  const auto write = [](STRM_Stream& stream, const CCEventLogRecord& record) {
    putEnum(stream, record.subVerb);
    stream.putUnsigned(record.argument);
    stream.putString(record.filter);
  };
  const auto read = [&](CCWorkArea&, STRM_Stream& stream, CCEventLogRecord& record) {
    using enum EventLogVerb;
    record.count = stream.getUnsigned();
    record.events.clear();
    if (record.subVerb == GetSingleService) record.flag = flag;
    if (record.subVerb == GetService) record.origin = origin;
    if (record.subVerb < GetFirst || record.subVerb > GetPrevious) return;
    while (record.events.size() < record.count && stream.error == STRM_Stream::kSound)
      BRADM_Stream_GetEntity(&stream, &record.events.emplace_back());
  };
  return runBatch(Verb::QueryEventLog, "CL_RcveQueryEvlog", connection, records, replyWord, write,
                  read, writeHead, readHead);
}

BRADMCLT_Result BRADMCLT_AdminList_Add(BRADMCLT_AdminList& list, AdminVerb subVerb,
                                       int32_t entityType, const BREM_AttrList* keys,
                                       const BREM_AttrList* values) {
  if (list.size() >= INT16_MAX) return BRADMCLT_Result::InvalidArgument;
  return guarded([&] {
    list.push_back(
        {subVerb, entityType, svclayer::AttributeList(keys), svclayer::AttributeList(values)});
    return BRADMCLT_Result::Success;
  });
}

BRADMCLT_Result BRADMCLT_Admin_Execute(const BRADMCLT_Admin& admin, BRADMCLT_AdminList& list) {
  if (admin.connection == 0) return BRADMCLT_Result::InvalidHandle;
  return list.empty() || succeeded(CQAdmin(admin.connection, list, nullptr))
             ? BRADMCLT_Result::Success
             : BRADMCLT_Result::RequestFailed;
}

BRADMCLT_Result BRADMCLT_Admin_GetVersion(const BRADMCLT_Admin& admin, int32_t& version) {
  if (admin.connection == 0) return BRADMCLT_Result::InvalidHandle;
  auto fromHandshake = CCProvideItem::ofInteger(kCVP_PID_HANDSHAKEITEM13);
  CQProvide(admin.connection, ContextType::Connection, Direction::Get, {&fromHandshake, 1});
  if ((version = fromHandshake.integer) > 0) return BRADMCLT_Result::Success;
  return guarded([&] {
    CCAdminRecord question{AdminVerb::GetVersion, kBREMDM_VERSION};
    if (!succeeded(CQAdmin(admin.connection, {&question, 1}, nullptr)))
      return BRADMCLT_Result::RequestFailed;
    const BREM_Attr* answer = *question.attributes.begin();
    version = BREM_Attr_GetInteger(answer);
    return answer ? BRADMCLT_Result::Success : BRADMCLT_Result::Failed;
  });
}

BRADMCLT_Result BRADMCLT_Admin_CheckVersion(const BRADMCLT_Admin& admin) {
  int32_t version;
  const BRADMCLT_Result result = BRADMCLT_Admin_GetVersion(admin, version);
  if (result != BRADMCLT_Result::Success || version == kBREMDM_VERSION) return result;
  // A newer service may still understand us; an older one cannot.
  return guarded([&] {
    CCAdminRecord question{AdminVerb::CheckVersion};
    question.values.add(kBREM_ATTRIB_DATAMODELVERSION, kBREMDM_VERSION);
    const bool agrees = version > kBREMDM_VERSION &&
                        succeeded(CQAdmin(admin.connection, {&question, 1}, nullptr)) &&
                        question.resultCode == 0;
    return agrees ? BRADMCLT_Result::Success : BRADMCLT_Result::WrongVersion;
  });
}

BRADMCLT_Result BRADMCLT_Admin_CreateRemote(BRADMCLT_Admin& admin, Handle connection) {
  admin.connection = connection;
  return BRADMCLT_Admin_CheckVersion(admin);
}

}  // namespace odbc::middleware
