// An event says that something has happened in a service, or asks the service to do something. It
// has a number, its service as its source, a time and attributes. docs/manager.md lists them.
#pragma once

#include <string_view>

#include "svclayer/config/admin_error.h"
#include "svclayer/config/attribute_wire.h"

// `name` is the source, and `number` the time in seconds since 1970.
using BREV_Event = BRADM_NamedEntity;

enum BREV_EventId : int32_t {
  kBREV_ANY_EVENT = -1,
  kBREV_PROCESSING_STARTING = 1,
  kBREV_PROCESSING_STOPPING,
  kBREV_CURSOR_CLOSED,
  kBREV_CURSOR_OPENED,
  kBREV_DEBUG_TRACING,
  kBREV_ERROR_INTERNAL,
  kBREV_ERROR,
  kBREV_PACKET_READ,
  kBREV_PACKET_WRITTEN,
  kBREV_ROWS_FETCHED = 10,
  kBREV_SERVICE_STARTED,
  kBREV_SERVICE_STOPPING,
  kBREV_SESSION_STARTED,
  kBREV_SESSION_STOPPED,
  kBREV_STATEMENT_OPENED,
  kBREV_STATEMENT_CLOSED,
  kBREV_STATEMENT_EXECUTED,
  kBREV_STATEMENT_PREPARED,
  kBREV_TRANSACTION_COMMIT,
  kBREV_TRANSACTION_ROLLBACK = 20,
  kBREV_TRANSACTION_PREPARE,
  kBREV_SERVICE_PARAMETERS,
  kBREV_SESSION_PARAMETERS,
  kBREV_DBMS_SESSION_STARTED,
  kBREV_DBMS_SESSION_STOPPED,
  kBREV_SESSION_AUTHENTICATED,
  kBREV_DATASOURCE_SET,
  kBREV_SESSION_IDENTIFICATION,

  // What an administrator asks of a service.
  kBREV_PING = 34,
  kBREV_START_SERVICE = 38,
  kBREV_STOP_SERVICE,
  kBREV_STOP_SESSION = 42,
  kBREV_SET_SERVICE_LOGGING,
  kBREV_SET_SESSION_LOGGING,

  kBREV_LAST_EVENT = 49,
};

enum BREV_AttributeId : uint32_t {
  // Not attributes, but what the variables for the rest of an event stand for.
  kBREV_FIELD_EVENTID = 1,
  kBREV_FIELD_SERVICENAME = 2,
  kBREV_FIELD_TIMESTAMP = 4,
  kBREV_FIELD_ATTRIBUTES = 5,
  kBREV_FIELD_EVENT = 6,

  kBREM_EVATTRIB_SESSIONID = 1002,
  kBREM_EVATTRIB_STATEMENTID,
  kBREM_EVATTRIB_CURSORNAME,
  kBREM_EVATTRIB_ROWSFETCHED,
  kBREM_EVATTRIB_NUMBEROFBYTES,
  kBREM_EVATTRIB_RETURNCODE,
  kBREM_EVATTRIB_TEXT,
  kBREM_EVATTRIB_CLIENTINFO,
  kBREM_EVATTRIB_STATEMENT = 1010,
  kBREM_EVATTRIB_PACKETDATA,
  kBREM_EVATTRIB_ERRORCODE,
  kBREM_EVATTRIB_ERRORMESSAGE,
  kBREM_EVATTRIB_ERRORARGUMENT,
  kBREM_EVATTRIB_ROWSAFFECTED,
  kBREM_EVATTRIB_SERVICEUSER = 1024,
  kBREM_EVATTRIB_DBMSSESSION,
  kBREM_EVATTRIB_DBMSUSER,
  kBREM_EVATTRIB_AUTHORIZATION,
  kBREM_EVATTRIB_EXECUTECOUNT,
  kBREM_EVATTRIB_TXNPREPARE,
  kBREM_EVATTRIB_TXNCOMMIT = 1030,
  kBREM_EVATTRIB_TXNROLLBACK,
  kBREM_EVATTRIB_CLIENTAPI,
  kBREM_EVATTRIB_DATASOURCENAME,
  kBREM_EVATTRIB_CLIENTAPPLNAME,
  kBREM_EVATTRIB_CLIENTAPPLID,
  kBREM_EVATTRIB_CLIENTAUTOAPPLID,
  kBREM_EVATTRIB_CLIENTAUTOAPPLIDDESC,
  kBREM_EVATTRIB_SESSIONTOKEN,
  kBREM_EVATTRIB_PROCESSID = 1041,

  // The attributes of the monitor tree's nodes.
  kBREM_MONATTRIB_VALUE = 2000,
  kBREM_MONATTRIB_COUNTER,
  kBREM_MONATTRIB_AVERAGE,
  kBREM_MONATTRIB_SUM,
  kBREM_MONATTRIB_POPULATION,
  kBREM_MONATTRIB_MIN,
  kBREM_MONATTRIB_MAX,
  kBREM_MONATTRIB_INDEX,
  kBREM_MONATTRIB_OFFSET,
  kBREM_MONATTRIB_REFERENCES,
};

// The variables of filters and actions.
struct BREV_Variable {
  const char* name;
  BREV_AttributeId id;
};
inline constexpr BREV_Variable kBREV_Variables[] = {
    {"${EventId}", kBREV_FIELD_EVENTID},
    {"${ServiceName}", kBREV_FIELD_SERVICENAME},
    {"${Timestamp}", kBREV_FIELD_TIMESTAMP},
    {"${Attributes}", kBREV_FIELD_ATTRIBUTES},
    {"${Event}", kBREV_FIELD_EVENT},
    {"${SessionId}", kBREM_EVATTRIB_SESSIONID},
    {"${StatementId}", kBREM_EVATTRIB_STATEMENTID},
    {"${CursorName}", kBREM_EVATTRIB_CURSORNAME},
    {"${RowsFetched}", kBREM_EVATTRIB_ROWSFETCHED},
    {"${NumberOfBytes}", kBREM_EVATTRIB_NUMBEROFBYTES},
    {"${ReturnCode}", kBREM_EVATTRIB_RETURNCODE},
    {"${Text}", kBREM_EVATTRIB_TEXT},
    {"${ClientInfo}", kBREM_EVATTRIB_CLIENTINFO},
    {"${Statement}", kBREM_EVATTRIB_STATEMENT},
    {"${PacketData}", kBREM_EVATTRIB_PACKETDATA},
    {"${ErrorCode}", kBREM_EVATTRIB_ERRORCODE},
    {"${ErrorMessage}", kBREM_EVATTRIB_ERRORMESSAGE},
    {"${ErrorArgument}", kBREM_EVATTRIB_ERRORARGUMENT},
    {"${RowsAffected}", kBREM_EVATTRIB_ROWSAFFECTED},
    {"${ServiceUser}", kBREM_EVATTRIB_SERVICEUSER},
    {"${DbmsSession}", kBREM_EVATTRIB_DBMSSESSION},
    {"${DbmsUser}", kBREM_EVATTRIB_DBMSUSER},
    {"${Authorization}", kBREM_EVATTRIB_AUTHORIZATION},
    {"${ExecuteCount}", kBREM_EVATTRIB_EXECUTECOUNT},
    {"${TxnPrepare}", kBREM_EVATTRIB_TXNPREPARE},
    {"${TxnCommit}", kBREM_EVATTRIB_TXNCOMMIT},
    {"${TxnRollback}", kBREM_EVATTRIB_TXNROLLBACK},
    {"${ClientApi}", kBREM_EVATTRIB_CLIENTAPI},
    {"${DataSourceName}", kBREM_EVATTRIB_DATASOURCENAME},
    {"${ClientApplName}", kBREM_EVATTRIB_CLIENTAPPLNAME},
    {"${ClientApplId}", kBREM_EVATTRIB_CLIENTAPPLID},
    {"${ClientAutoApplId}", kBREM_EVATTRIB_CLIENTAUTOAPPLID},
    {"${ClientAutoApplIdDesc}", kBREM_EVATTRIB_CLIENTAUTOAPPLIDDESC},
    {"${SessionToken}", kBREM_EVATTRIB_SESSIONTOKEN},
};

// What "${Name}", in any letter case, or "${1002}" stands for. Returns 0, or 1 with -1 in `*id`
// after recording why.
SVCLAYER_API int BREV_FindActionParamAttribId(const char* variable, int32_t* id,
                                              ERRLIB_ErrorStack* errors);

namespace svclayer {

// An event whose parts lie elsewhere.
struct EventView {
  EventView() = default;
  EventView(const BREV_Event& event)
      : id(event.id), time(event.number), source(event.name), attributes(event.attributes.get()) {}

  const BREM_Attr* find(uint32_t attribute) const {
    return BREM_AttrList_Find(attributes, attribute);
  }
  int32_t integer(uint32_t attribute) const { return BREM_Attr_GetInteger(find(attribute)); }
  BREV_Event copy() const { return {id, std::string(source), time, AttributeList(attributes)}; }

  int32_t id = 0;
  int32_t time = 0;
  std::string_view source;
  const BREM_AttrList* attributes = nullptr;
};

// The rest is for libsvclayer.so itself.

// An event without attributes that happens now.
BREV_Event makeEvent(int32_t id, std::string source);
// Throws AdminError.
uint32_t variableId(std::string_view variable);
// Any value as filters compare it and exports show it; a time as its number.
std::string valueText(const BREM_Attr* attribute);

}  // namespace svclayer
