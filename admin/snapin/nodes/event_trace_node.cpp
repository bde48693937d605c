// With the events 13 and 14 chosen, for a service whose events the agent keeps, the filter is
//   ${ServiceName} = "Sales" AND ( ${EventId} = 13 OR ${EventId} = 14 )
#include "admin/snapin/nodes/event_trace_node.h"

#include <QTimer>

#include "admin/management/profiles.h"
#include "admin/snapin/nodes/event_row.h"
#include "admin/snapin/nodes/event_trace_pages.h"
#include "admin/snapin/nodes/find_event.h"
#include "platform/paths.h"
#include "svclayer/events/export.h"

namespace snapin {
namespace {

constexpr CommandId kFindEvent{19};
constexpr CommandId kSaveEvents{20};
constexpr CommandId kFilter{36};

std::string filterForEvent(int32_t id) { return "${EventId} = " + std::to_string(id); }
std::string filterForNothing() { return filterForEvent(INT32_MAX); }

std::string filterForEvents(const std::vector<int32_t>& ids) {
  if (ids.empty()) return filterForNothing();
  std::string any;
  for (const int32_t id : ids) any += (any.empty() ? "" : " OR ") + filterForEvent(id);
  return "( " + any + " )";
}

}  // namespace

EventTraceNode::EventTraceNode(RunningService service)
    : ScopeNode(textOf(Text::kServiceEventTrace), kEventTraceKind, service->data()),
      service_(std::move(service)),
      engine_(
          [this](Progress state, int percent) {
            data().setStatusText(state == Progress::kDone
                                     ? textOf(Text::kDone)
                                     : textOf(Text::kLoadingEventsProgress, {percent}));
          },
          data().getOption(Option::kEventBlockSize)) {}

QString EventTraceNode::location() const {
  const RunningServiceInterface agent(data(), data().getServiceName());
  const RunningServiceInterface& keeper =
      admin::isWatchedByAgent(service_->getAttributes()) ? agent : *service_;
  const std::string folder = keeper.getFolder(kBREM_ATTRIB_BREMSERVICE_EVENTTRACELOCATION);
  return fromUtf8(folder.empty() ? "" : platform::joinPath(folder, keeper.getName() + ".trc"));
}

bool EventTraceNode::hasProfile() const {
  return std::ranges::any_of(
      instancesOf(data(), kBREM_ENTITY_PROFILE), [&](const BRADM_Entity& profile) {
        return admin::isEnabledFor(profile, service_->getName()) &&
               admin::counterSetOf(profile, admin::ProfileClass::kEventTracing);
      });
}

QString EventTraceNode::withCreatorHost(const std::string& name) const {
  const std::string& host = engine_.facts().origin[1];
  return fromUtf8(name.empty() || host.empty() ? name : name + '@' + host);
}

// ---- Loading ----

std::string EventTraceNode::filterText() {
  std::string filter;
  if (admin::isWatchedByAgent(service_->getAttributes()))
    filter = admin::filterForService(service_->getName()).value_or(filterForNothing());
  if (selection()) filter += (filter.empty() ? "" : " AND ") + filterForEvents(*selection());
  return filter;
}

// A lost connection is made anew, and a service that has stopped meanwhile has its trace read by
// the manager.
void EventTraceNode::reachService() {
  service_->updateIfStale();
  engine_.setRemote(service_->getTraceConnection(), false, service_->getName());
}

void EventTraceNode::load() {
  hasTriedLoading_ = true;
  lastFoundRow.reset();
  reachService();
  engine_.setFilter(filterText());
  engine_.loadEvents();
  newRows_ += engine_.getAddedEvents();
}

void EventTraceNode::ensureLoaded() {
  if (!hasTriedLoading_) load();
}

bool EventTraceNode::reload() {
  if (hasProfile()) load();
  return false;
}

void EventTraceNode::setSelection(EventSelection selection) {
  viewState().events = std::move(selection);
  reload();
  refresh();
}

// ---- The pane ----

ResultView EventTraceNode::getResultViewType() {
  return {.page = hasProfile() ? QString() : makeResUrl("html3.htm")};
}

std::vector<Column> EventTraceNode::getColumns() {
  return {{textOf(Text::kDate), 100}, {textOf(Text::kTime), 100}, {textOf(Text::kEvent), 200}};
}

void EventTraceNode::onShow() {
  if (!hasProfile()) return;
  ensureLoaded();
  setDescBarText(textOf(Text::kEventCount, {engine_.getEvents()}) +
                 (selection() ? ", filtered" : ""));
  setItemCount(engine_.getEvents(), std::exchange(newRows_, 0));
}

// The status bar may still tell which event is selected.
void EventTraceNode::onHide() { data().setStatusText(textOf(Text::kDone)); }

void EventTraceNode::goToEvent(uint32_t index) {
  lastFoundRow = index;
  selectResultItem(index);
  showPosition(index);
}

void EventTraceNode::showPosition(uint32_t index) {
  data().setStatusText(textOf(Text::kEventPosition, {index + 1, engine_.getEvents()}));
}

// An event that is missing while the pane is painted is fetched right after that. While others are
// fetched, the pane may also ask for it to show a tip.
Ref<ResultRow> EventTraceNode::getResultItem(int index) {
  if ((data().console().QueryResultData().IsPainting() || isWaiting()) &&
      !engine_.isAtHand(index)) {
    fetchLater(index);
    return makeRef<ResultRow>("Loading...", Image::kEvent);
  }
  if (!engine_.getEvent(index) && engine_.lastFailure() == EventLogEngine::Failure::kRequestFailed)
    setDescBarText("Some events could not be read. Refresh (F5) tries again.");
  return makeRef<EventRow>(*this, index);
}

void EventTraceNode::fetchLater(int index) {
  constexpr std::chrono::milliseconds kUntilFree{50};
  if (std::exchange(isFetching_, true)) return;
  QTimer::singleShot(isWaiting() ? kUntilFree : kUntilFree * 0, [self = Ref(this), index] {
    self->isFetching_ = false;
    if (!self->isShown()) return;
    if (isWaiting()) return self->fetchLater(index);
    self->engine_.getEvent(index);
    self->updateResultItems();
  });
}

// ---- Commands ----

void EventTraceNode::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_PROPERTIES, MMC_VERB_REFRESH});
  data().setStatusText(textOf(Text::kDone));  // no event is selected any more
}

void EventTraceNode::addMenuItems(IContextMenuCallback& menu) {
  constexpr int kTop = CCM_INSERTIONPOINTID_PRIMARY_TOP;
  const unsigned needsTrace = greyedUnless(hasProfile());
  addMenuItem(menu, kTop, CommandId::kCloseTrace, textOf(Text::kCloseItem),
              textOf(Text::kCloseStatus));
  addMenuSeparator(menu);
  addMenuItem(menu, kTop, kFindEvent, textOf(Text::kFindEventItem), textOf(Text::kFindEventStatus),
              needsTrace);
  addMenuItem(menu, kTop, kSaveEvents, textOf(Text::kSaveEventsItem),
              textOf(Text::kSaveEventsStatus), needsTrace);
  addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, kFilter, textOf(Text::kFilterItem),
              textOf(Text::kFilterStatus), needsTrace);
  ScopeNode::addMenuItems(menu);
}

HRESULT EventTraceNode::onMenuCommand(CommandId command) {
  if (command == kFindEvent) {
    ensureLoaded();
    runFindEventDialog(*this);
  } else if (command == kSaveEvents) {
    saveEvents();
  } else if (command == kFilter) {
    runEventFilterSheet(*this);
  } else {
    return ScopeNode::onMenuCommand(command);
  }
  return S_OK;
}

void EventTraceNode::saveEvents() {
  int fileType = 0;
  const QString path =
      chooseFile(textOf(Text::kSaveEvents), textOf(Text::kEventFileFilter), true, &fileType);
  if (path.isEmpty()) return;
  hasTriedLoading_ ? reachService() : load();
  const bool isXml = fileType != 0 || path.endsWith(".xml", Qt::CaseInsensitive);
  engine_.saveEvents(data(), path.toStdString(),
                     isXml ? kBREVLOG_EXPORT_VALID_XML : kBREVLOG_EXPORT_CSV);
}

void EventTraceNode::createPropertyPages(IPropertySheetCallback& sheet) {
  if (hasProfile()) ensureLoaded();
  addEventTracePages(sheet, *this);
}

}  // namespace snapin
