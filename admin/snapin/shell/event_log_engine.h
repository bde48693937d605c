// A service's event trace as a list, with the newest event at index 0. Loading reads only the
// trace's facts; events are fetched in blocks as they are asked for, and the blocks used last are
// kept. With a filter the load fetches as many of the newest matches as are kept, and counts the
// others. Until the next load an index stays that of its event, whatever is traced meanwhile.
#pragma once

#include <list>

#include "admin/client/event_trace.h"
#include "admin/snapin/shell/agent_connection.h"

struct BREVLOG_Export;

namespace snapin {

class AttributeInformation;

class EventLogEngine : public ManagerEngine {
 public:
  struct Facts {
    uint32_t fileSize = 0;
    uint32_t freeSpace = 0;
    uint32_t eventCount = 0;  // whatever the filter
    bool isOfOneService = false;
    BREVLOG_Origin origin = {};
    int32_t oldestTime = 0;  // both 0 without events
    int32_t newestTime = 0;
  };
  enum class Failure { kNoSuchEvent, kOverwritten, kRequestFailed };

  // A block size below 1 means 256.
  EventLogEngine(ProgressCallback progress, int32_t blockSize);

  // Shares the session; connects nothing. `name` is a service, or with `namesFile` a trace file
  // on the manager's machine.
  void setRemote(const AgentConnection& connection, bool namesFile, std::string name);
  // Load again after this. Empty for none.
  void setFilter(std::string filter);
  void close();

  // Reads the trace anew. A failure is shown, unless it is that there is no trace file.
  bool loadEvents();
  bool isLoaded() const { return isLoaded_; }
  // How many events the list has, as of the last load.
  uint32_t getEvents() const { return available_; }
  // How many events that load put in front of those of the load before; all, if none of them is
  // left.
  uint32_t getAddedEvents() const { return added_; }
  const Facts& facts() const { return facts_; }

  // The event lasts until the next call of the engine. After a request has failed, events that are
  // not at hand give null without a further request, until the next load.
  const BREV_Event* getEvent(uint32_t index);
  // Whether getEvent answers without a request.
  bool isAtHand(uint32_t index) const;
  // Why it last gave null, and the dialog for kRequestFailed.
  Failure lastFailure() const { return lastFailure_; }
  // From this index on, events were found to be overwritten.
  uint32_t getReadableEvents() const { return readable_; }
  void showLastFailure() const;

  // Writes the events that the filter accepts, oldest first, in a BREVLOG_ExportFormat. A failure
  // is shown, and leaves an existing file as it was.
  bool saveEvents(const AttributeInformation& names, const std::string& path, int32_t format);

 private:
  struct Block {
    uint32_t number;
    admin::Events events;
  };
  bool open();
  bool execute(admin::BRADMCLT_EvLogList& list);
  void describeLastFailure(Diagnostics& diagnostics) const;
  bool loadFiltered();
  uint32_t currentBlockSize() const;
  bool exportEvents(BREVLOG_Export* file, ERRLIB_ErrorStack* errors);
  const Block* findBlock(uint32_t number);

  const uint32_t blockSize_;
  AgentConnection connection_;
  bool namesFile_ = false;
  std::string name_;
  std::string filter_;
  admin::BRADMCLT_EvLog trace_;

  bool isLoaded_ = false;
  Facts facts_;
  uint32_t available_ = 0;
  std::list<Block> blocks_;  // the one used last comes first
  uint32_t added_ = 0;
  uint32_t readable_ = 0;
  uint32_t end_ = 0;  // the number of the first event that is too new for the list
  bool isNewFilter_ = true;
  bool hasFailed_ = false;
  Failure lastFailure_ = Failure::kNoSuchEvent;
  BRADMCLT_Result lastResult_ = BRADMCLT_Result::Success;
  admin::ErrorRecords lastErrors_;
};

}  // namespace snapin
