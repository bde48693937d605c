// Another process writes the file, and may replace it or cut it short. So it is mapped only for as
// long as it takes to copy it.
#include "admin/snapin/nodes/shared_monitor_node.h"

#include <cstring>

#include "admin/client/counter_sets.h"
#include "admin/snapin/nodes/facts_page.h"
#include "svclayer/events/shared_monitor.h"

namespace snapin {
namespace {

struct Segment {
  uint32_t size = 0;
  std::vector<SharedMonitor_Entry> entries;
};

// Empty when there is none, or it is not sound.
Segment readSegment(const std::string& queueId) {
  SharedMonitor* monitor = nullptr;
  if (SharedMonitor_Attach(&monitor, queueId.c_str(), false, nullptr, nullptr) != 0) return {};
  Segment segment{monitor->header->size, {monitor->entries.begin(), monitor->entries.end()}};
  SharedMonitor_Detach(monitor, false);
  return segment;
}

// What the profiles that lfcla makes count at that offset. Empty for one that they don't use.
QString usualMeaningOf(int offset) {
  const std::string parameter = '"' + std::to_string(offset) + '"';
  for (const admin::PROFGEN_Entry& entry : admin::CNTRPACK_GetMonitorTemplate({}, true).entries)
    if (entry.rows[0].parameter == parameter && entry.rows[0].kind != ActionKind::CreateShObject)
      return fromUtf8(entry.name);
  return {};
}

class SharedEntryNode : public ScopeNode {
 public:
  SharedEntryNode(DataInterface& data, std::string queueId, size_t index,
                  const SharedMonitor_Entry& entry)
      : ScopeNode(fromUtf8({entry.name, strnlen(entry.name, sizeof entry.name)}), kSharedEntryKind,
                  data),
        queueId_(std::move(queueId)),
        index_(index),
        count_(entry.count) {}

  QString getTypeText() override { return QString::number(count_); }
  Images getImages() override { return {Image::kSharedEntry}; }
  std::vector<Column> getColumns() override {
    return {{"Counter Offset", 200}, {textOf(Text::kValue), 80}, {"Usual Meaning", 200}};
  }

  void onShow() override {
    const Segment segment = readSegment(queueId_);
    if (index_ >= segment.entries.size()) return;
    const auto& counters = segment.entries[index_].counters;
    for (int offset = 0; offset < std::ssize(counters); ++offset)
      insertResultItem(makeRef<ResultRow>(QString::number(offset), Image::kCounter,
                                          QString::number(counters[offset]),
                                          usualMeaningOf(offset)));
  }

  void onSelect(IConsoleVerb& verbs) override {
    ScopeNode::onSelect(verbs);
    enableVerbs(verbs, {MMC_VERB_REFRESH});
  }

 private:
  const std::string queueId_;
  const size_t index_;
  const int32_t count_;
};

}  // namespace

SharedMonitorNode::SharedMonitorNode(const RunningServiceInterface& service)
    : ScopeNode(textOf(Text::kSharedMonitor), kSharedMonitorKind, service.data()) {
  const std::string folder = service.getFolder(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
  char* id = nullptr;
  if (folder.empty() ||
      BREV_CreateQueueId(service.getName().c_str(), folder.c_str(), &id, nullptr) != 0)
    return;
  queueId_ = id;
  BREV_FreeQueueId(id, nullptr);
}

void SharedMonitorNode::onExpand() {
  const Segment segment = readSegment(queueId_);
  for (size_t index = 0; index < segment.entries.size(); ++index)
    if (segment.entries[index].isInUse)
      insertChild(makeRef<SharedEntryNode>(data(), queueId_, index, segment.entries[index]));
}

void SharedMonitorNode::onShow() {
  setDescBarText(
      children().empty()
          ? "No entries. Only a profile of the kind \"Performance Monitoring\" makes them."
          : "The column Type has each entry's count. Open one for its counters.");
}

void SharedMonitorNode::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_REFRESH, MMC_VERB_PROPERTIES});
}

void SharedMonitorNode::createPropertyPages(IPropertySheetCallback& sheet) {
  const uint32_t size = readSegment(queueId_).size;
  sheet.AddPage(textOf(Text::kGeneral),
                new FactsPage(this, {{"Type:", textOf(Text::kSharedMonitor)},
                                     {"Shm Id:", fromUtf8(queueId_)},
                                     {"Size:", size ? QString::number(size) : QString()}}));
}

}  // namespace snapin
