// What the callbacks share, and those about the statement as a whole: its memory, markers and
// comments, and the users, roles and privileges that it names.
#include "engine/callbacks/callbacks.h"

#include "engine/provider/calls.h"
#include "engine/provider/distribution.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"

namespace engine {

DamStmt& statementOf(const SqlNode& start) {
  for (const SqlNode* node = &start; node; node = node->parent) {
    const auto* stmt = nodeCast<SqlStmtNode>(const_cast<SqlNode*>(node));
    if (stmt && stmt->hstmt) return *stmt->hstmt;
  }
  failWithText(Message::General, "The handle does not belong to a statement.");
}

CallbackState& stateOf(SqlStmtNode& node) {
  if (!node.callbackState) node.callbackState = statementOf(node).queryTree->make<CallbackState>();
  return *node.callbackState;
}

SqlStmtNode* tableStatement(SqlStmtNode& node, int32_t SqlTableNode::*field, int number) {
  auto matches = [&](const SqlStmtNode* member) {
    return !member->tables.empty() && member->tables.front()->*field == number;
  };
  if (const SqlStmtNode* join = joinOf(node)) return join->joinStmts.find(matches);
  return matches(&node) ? &node : nullptr;
}

Value checkedDecimal(const Value& value, Arena& arena) {
  if (!value.isLiteral() || !isDecimal(value.type)) return value;
  Value checked;
  if (convertText(value.text(), value.type, arena, checked) != Conversion::Done)
    fail(Message::InvalidNumericLiteral);
  return checked;
}

Value inRequestedType(const Value& value, XoType type, Arena& arena) {
  if (value.kind == ValueKind::Chain) {
    if (!isBinary(type)) fail(Message::UnsupportedConversion, value.type, type);
    // As bytes, so that a wide text has one length whether or not it is held in pieces.
    return Value::ofChain(value.chain, SQL_LONGVARBINARY);
  }
  if (value.isNull()) return value;
  Value converted;
  const Conversion outcome = convertValue(value, type, arena, converted);
  if (outcome == Conversion::Done) return converted;
  recordCause(outcome);
  fail(Message::ValueConversion, value.type, type);
}

int handOut(const Value& value, const void** data, int* length) {
  if (value.kind != ValueKind::Chain) {
    setOut(data, value.isNull() ? nullptr : value.data());
    setOut(length, value.reportedLength());
    return DAM_SUCCESS;
  }
  // Each call gives one piece. After the last the cursor is null, so the next call starts again.
  DataChain& chain = *value.chain;
  const DataChain::Piece* piece = chain.cursor ? chain.cursor : chain.first;
  setOut(data, piece ? piece->bytes() : "");
  setOut(length, piece ? piece->size / (isWideText(value.type) ? sizeof(char16_t) : 1) : 0);
  chain.cursor = piece ? piece->next : nullptr;
  return chain.cursor ? DAM_RESULT_PENDING : DAM_SUCCESS;
}

namespace {

const SqlComment* comment(const char* entry, DAM_HSTMT hstmt, bool first) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx) called.", entry, hstmt);
  SqlStmtNode* root = hstmt->hstmt->query;
  SqlCommentList& comments = (root ? root : hstmt)->comments;
  return first ? comments.first() : comments.next();
}
const char* narrowText(const SqlComment* c) { return c ? c->narrow.c_str() : nullptr; }
const char16_t* wideText(const SqlComment* c) { return c ? c->wide.c_str() : nullptr; }

// Narrow buffers are one byte shorter here than elsewhere.
template <class Char>
void putDclText(std::u16string_view text, Char* buffer) {
  copyOut(text, buffer, DAM_NAME_SIZE - (sizeof(Char) == 1));
}

// Describes the part of an access-control statement that `pick` chooses.
template <class Char, class Pick, class More>
int describeDcl(const char* entry, DAM_HSTMT hstmt, Char* qualifier, Char* name, Pick pick,
                More more) {
  TRACE(TM_CALL, "%s() called.", entry);
  if (!hstmt->dcl) return DAM_FAILURE;
  const auto* part = pick(*hstmt->dcl);
  if (!part) return DAM_NO_DATA_FOUND;
  more(*part);
  // Only objects have three parts; of a name with two, the first is called its qualifier.
  const bool hasOwner = part->kind == SqlNodeKind::kGrantObject;
  putDclText(hasOwner || !part->qualifier.empty() ? part->qualifier : part->owner, qualifier);
  putDclText(part->name, name);
  return DAM_SUCCESS;
}

constexpr bool kFirst = true, kNext = false;
constexpr auto nothingMore = [](const SqlNode&) {};

template <auto list>
auto walk(bool first) {
  return [=](SqlDclNode& dcl) { return first ? (dcl.*list).first() : (dcl.*list).next(); };
}

template <class Char>
int user(const char* entry, DAM_HSTMT hstmt, Char* qualifier, Char* name, Char* password,
         Char* userData) {
  return describeDcl(
      entry, hstmt, qualifier, name, [](SqlDclNode& dcl) { return dcl.user; },
      [&](const SqlUser& user) {
        putDclText(user.password, password);
        putDclText(user.userData, userData);
      });
}
template <class Char>
int role(const char* entry, DAM_HSTMT hstmt, Char* qualifier, Char* name) {
  return describeDcl(
      entry, hstmt, qualifier, name, [](SqlDclNode& dcl) { return dcl.role; }, nothingMore);
}
template <class Char>
int privilege(const char* entry, bool first, DAM_HSTMT hstmt, int* code, Char* qualifier,
              Char* name) {
  return describeDcl(entry, hstmt, qualifier, name, walk<&SqlDclNode::privileges>(first),
                     [&](const SqlPrivilege& privilege) { setOut(code, privilege.code); });
}
template <class Char>
int grantee(const char* entry, bool first, DAM_HSTMT hstmt, Char* qualifier, Char* name) {
  return describeDcl(entry, hstmt, qualifier, name, walk<&SqlDclNode::grantees>(first),
                     nothingMore);
}
template <class Char>
int object(const char* entry, bool first, DAM_HSTMT hstmt, Char* qualifier, Char* owner,
           Char* name) {
  return describeDcl(entry, hstmt, qualifier, name, walk<&SqlDclNode::objects>(first),
                     [&](const SqlGrantObject& object) { putDclText(object.owner, owner); });
}

}  // namespace
}  // namespace engine

using namespace engine;

XM_TREE dam_getMemTree(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return hstmt->hstmt->queryTree;
}

DAM_HQUERY dam_getQuery(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return hstmt;
}

void dam_setIP_hstmt(DAM_HSTMT hstmt, void* ip_hstmt) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx ip_hstmt=0x%lx) called.", __func__, hstmt, ip_hstmt);
  guarded([&] { stateOf(*hstmt).providerStatement = ip_hstmt; });
}

void* dam_getIP_hstmt(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  void* stored = hstmt && hstmt->callbackState ? hstmt->callbackState->providerStatement : nullptr;
  TRACE(TM_CALL, "%s(hstmt=0x%lx ip_hstmt=0x%lx) returns.", __func__, hstmt, stored);
  return stored;
}

int dam_getIPInfo(DAM_HDBC hdbc, DAM_HSTMT hstmt, int item, void* buffer, int size, int* length) {
  setOut(length, XO_NTS);
  if (!hdbc && !hstmt) return DAM_FAILURE;
  return callProviderGetInfo(hdbc ? *hdbc : hstmt->hstmt->connection, item, buffer, size, length);
}

int dam_getParamCount(DAM_HSTMT hstmt, int* count) {
  const SqlStmtNode* root = hstmt->hstmt->query;
  setOut(count, root ? root->paramCount : 0);
  return DAM_SUCCESS;
}

// A database's provider counts the markers of the text that it was sent.
static const Value* valueOfMarker(const SqlStmtNode& node, int number) {
  if (node.exchange) {
    const std::vector<Value>& values = node.exchange->parameters;
    return number >= 0 && number < std::ssize(values) ? &values[number] : nullptr;
  }
  for (const SqlValNode* marker : nodesOf<SqlValNode>(node.hstmt->query)) {
    if (marker->type == SqlValType::kParam && marker->param.number == number) return &marker->value;
  }
  return nullptr;
}

int dam_get_param_val(DAM_HSTMT hstmt, int iParam, int* type, const void** data, int* length) {
  TRACE(TM_CALL, "%s(iParam=%d) called.", __func__, iParam);
  return guarded(DAM_FAILURE, [&]() -> int {
    if (const Value* bound = valueOfMarker(*hstmt, iParam)) {
      const Value& value = *bound;
      if (value.isEmpty() || value.kind == ValueKind::Array) {
        TRACE(TM_ERROR, "dam_get_param_val() Parameter value of type:%d is not a supported.",
              value.kind);
        return DAM_FAILURE;
      }
      setOut(type, value.type);
      const int status = handOut(value, data, length);
      if (value.isLiteral() && !isBinary(value.type)) setOut(length, XO_NTS);
      return status;
    }
    TRACE(TM_ERROR, "dam_get_param_val() Error: Invalid column number.");
    return DAM_ERROR;
  });
}

const char* dam_getFirstComment(DAM_HSTMT hstmt) {
  return narrowText(comment(__func__, hstmt, kFirst));
}
const char* dam_getNextComment(DAM_HSTMT hstmt) {
  return narrowText(comment(__func__, hstmt, kNext));
}
const DAM_WCHAR* dam_getFirstCommentW(DAM_HSTMT hstmt) {
  return wideText(comment(__func__, hstmt, kFirst));
}
const DAM_WCHAR* dam_getNextCommentW(DAM_HSTMT hstmt) {
  return wideText(comment(__func__, hstmt, kNext));
}

#define DCL_CALLBACKS(W, Char)                                                     \
  int dam_getUser##W(DAM_HSTMT hstmt, Char* qualifier, Char* name, Char* password, \
                     Char* userData) {                                             \
    return user(__func__, hstmt, qualifier, name, password, userData);             \
  }                                                                                \
  int dam_getRole##W(DAM_HSTMT hstmt, Char* qualifier, Char* name) {               \
    return role(__func__, hstmt, qualifier, name);                                 \
  }                                                                                \
  DCL_WALKS(First, W, Char)                                                        \
  DCL_WALKS(Next, W, Char)
#define DCL_WALKS(Step, W, Char)                                                                   \
  int dam_get##Step##Privilege##W(DAM_HSTMT hstmt, int* code, Char* qualifier, Char* name) {       \
    return privilege(__func__, k##Step, hstmt, code, qualifier, name);                             \
  }                                                                                                \
  int dam_get##Step##Grantee##W(DAM_HSTMT hstmt, Char* qualifier, Char* name) {                    \
    return grantee(__func__, k##Step, hstmt, qualifier, name);                                     \
  }                                                                                                \
  int dam_get##Step##GrantedObject##W(DAM_HSTMT hstmt, Char* qualifier, Char* owner, Char* name) { \
    return object(__func__, k##Step, hstmt, qualifier, owner, name);                               \
  }
DCL_CALLBACKS(, char)
DCL_CALLBACKS(W, DAM_WCHAR)
