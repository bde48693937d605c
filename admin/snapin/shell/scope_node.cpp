// The console is always told first, while the nodes and rows that it knows by cookie still live.
#include "admin/snapin/shell/scope_node.h"

#include <QTimer>
#include <algorithm>
#include <unordered_set>

#include "admin/snapin/shell/data_interface.h"
#include "admin/snapin/shell/manager_dialogs.h"
#include "admin/snapin/shell/pages.h"
#include "admin/snapin/shell/texts.h"
#include "widgets/waiting.h"

namespace snapin {
namespace {

struct Rate {
  CommandId command;
  Text name;
  Text status;
  int seconds;
};
constexpr Rate kRates[] = {{CommandId::kRefreshSlow, Text::kSlowItem, Text::kSlowStatus, 10},
                           {CommandId::kRefreshNormal, Text::kNormalItem, Text::kNormalStatus, 5},
                           {CommandId::kRefreshFast, Text::kFastItem, Text::kFastStatus, 2}};

std::unordered_set<MMC_COOKIE> livingNodes;

}  // namespace

ScopeNode::ScopeNode(QString name, NodeKind kind, DataInterface& data)
    : DataObject(std::move(name)), kind_(kind), data_(data) {
  livingNodes.insert(cookie());
}

ScopeNode::~ScopeNode() { livingNodes.erase(cookie()); }

bool ScopeNode::isLiving(MMC_COOKIE cookie) { return livingNodes.contains(cookie); }

std::vector<Column> ScopeNode::getColumns() { return resultColumns(); }

QString ScopeNode::getTypeText() { return textOf(Text::kFolder); }

HRESULT ScopeNode::compareResultItem(DataObject& other, int column, int& order) {
  const bool isNode = dynamic_cast<ScopeNode*>(&other);
  if (isNode && column > 1) return S_FALSE;
  order =
      isNode ? std::clamp(getColumnText(column).compare(other.getColumnText(column)), -1, 1) : 1;
  return S_OK;
}

// ---- Refreshing ----

HRESULT ScopeNode::onRefresh() {
  const Ref self(this);
  const auto progress = [&](int percent) {
    data_.setStatusText(textOf(Text::kRefreshingProgress, {percent}));
  };
  progress(0);
  const bool isGone = reload();
  progress(33);
  if (isGone && parent_) parent_->deleteChild(*this);
  progress(50);
  if (!isGone) refresh();
  progress(66);
  progress(100);
  data_.setStatusText(textOf(Text::kDone));
  return S_OK;
}

void ScopeNode::refresh() {
  if (!isInTree()) return;
  const Ref self(this);
  const widgets::WaitCursor waiting;
  deleteAllChildren();
  if (isExpanded()) onExpand();
  updateScopeItem();
  if (isShown_) select();
}

void ScopeNode::refreshTree() {
  const widgets::WaitCursor waiting;
  if (data_.getOption(Option::kRefreshIcon)) updateScopeItem();
  refreshChildren();
  if (isExpanded()) onExpand();
}

void ScopeNode::refreshChildren() {
  for (const Ref<ScopeNode>& child : std::vector(children_)) {
    if (child->reload())
      deleteChild(*child);
    else
      child->refresh();
  }
}

void ScopeNode::onViewChange(Hint hint, DataObject* row) {
  if (hint == Hint::kChanged) refresh();
  if (hint == Hint::kRefresh) onRefresh();
  if (auto* inserted = dynamic_cast<ResultRow*>(row); inserted && hint == Hint::kRowInserted)
    insertResultItem(inserted);
}

// ---- Verbs and commands ----

void ScopeNode::onSelect(IConsoleVerb& verbs) {
  verbs.SetVerbState(MMC_VERB_OPEN, true);
  verbs.SetVerbState(MMC_VERB_COPY, canCopy());
  verbs.SetDefaultVerb(MMC_VERB_OPEN);
}

void ScopeNode::addMenuItems(IContextMenuCallback& menu) {
  addMenuSeparator(menu);
  const auto addTask = [&](CommandId command, const QString& name, Text status, bool isEnabled) {
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TASK, command, name, textOf(status),
                greyedUnless(isEnabled));
  };
  const bool isConnected = data_.isConnected();
  const bool isOffline = data_.getManagerKind() == ManagerKind::kOffline;
  const bool hasServices = data_.canManageServices();
  addTask(CommandId::kSave, textOf(Text::kSaveConfigurationItem), Text::kSaveConfigurationStatus,
          isConnected);
  if (isOffline && data_.isSettingEnabled("EnableSaveAs"))
    addTask(CommandId::kSaveAs, textOf(Text::kSaveAsItem), Text::kSaveAsStatus, isConnected);
  // The toolbar's other commands, for those without a mouse.
  addTask(CommandId::kReload, "&Reload configuration", Text::kReloadStatus, true);
  addTask(CommandId::kAddService, "A&dd a Service...", Text::kAddServiceStatus, hasServices);
  if (!isOffline)
    addTask(CommandId::kStartStopServices, "S&tart/Stop a Service...", Text::kStartStopStatus,
            hasServices);
  addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, CommandId::kTaskpads,
              textOf(Text::kTaskpadsItem), textOf(Text::kTaskpadsStatus),
              checkedIf(data_.isTaskpadPreferred()));
}

HRESULT ScopeNode::onMenuCommand(CommandId command) {
  using enum CommandId;
  switch (command) {
    case kStartAgent: data_.startAgent(); break;
    case kStopAgent: data_.stopAgent(); break;
    case kReload: data_.revertManager(); break;
    case kSave: data_.saveConfiguration(); break;
    case kSaveAs: data_.saveConfigurationAs(); break;
    case kAddService: data_.addService(); break;
    case kStartStopServices: data_.showStartStopDialog(); break;
    case kTaskpads:
      data_.setTaskpadPreferred(!data_.isTaskpadPreferred());
      if (isShown_)
        select();
      else if (parent_ && parent_->isShown_)
        parent_->select();
      break;
    case kRefreshSlow:
    case kRefreshNormal:
    case kRefreshFast:
    case kRefreshCustom: chooseRefreshRate(command); break;
    default: return parent_ ? Ref(parent_)->onMenuCommand(command) : S_FALSE;
  }
  return S_OK;
}

// ---- Auto refresh ----

void ScopeNode::addAutoRefreshMenuItems(IContextMenuCallback& menu) {
  constexpr int kSubmenu = int(CommandId::kAutoRefreshMenu);
  addMenuSeparator(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW);
  addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, CommandId::kAutoRefreshMenu,
              textOf(Text::kAutoRefreshItem), textOf(Text::kAutoRefreshStatus), MF_POPUP);
  for (const Rate& rate : kRates)
    addMenuItem(menu, kSubmenu, rate.command, textOf(rate.name),
                textOf(rate.status, {rate.seconds}),
                checkedIf(viewState().refreshRate == rate.command));
  addMenuSeparator(menu, kSubmenu);
  const bool isCustom = viewState().refreshRate == CommandId::kRefreshCustom;
  addMenuItem(menu, kSubmenu, CommandId::kRefreshCustom,
              textOf(isCustom ? Text::kActiveCustomItem : Text::kCustomItem),
              textOf(Text::kCustomStatus), checkedIf(isCustom));
}

// Choosing the rate that runs turns it off.
void ScopeNode::chooseRefreshRate(CommandId rate) {
  std::optional<CommandId>& chosen = viewState().refreshRate;
  if (rate == CommandId::kRefreshCustom && chosen != rate) {
    const std::optional<uint32_t> seconds =
        askForRefreshPeriod(uint32_t(data_.getOption(Option::kCustomRefreshPeriod)) / 1000);
    if (!seconds) return;
    data_.setOption(Option::kCustomRefreshPeriod, int32_t(*seconds * 1000));
  }
  chosen = chosen == rate ? std::nullopt : std::optional(rate);
  setAutoRefresh();
}

void ScopeNode::setAutoRefresh() {
  if (refreshTimer_) refreshTimer_->stop();
  const std::optional<CommandId> chosen = isShown_ ? viewState().refreshRate : std::nullopt;
  if (!chosen) return;
  if (!refreshTimer_) {
    refreshTimer_ = std::make_unique<QTimer>();
    refreshTimer_->callOnTimeout([this] {
      if (!data_.console().IsBusy()) data_.updateAllViews(*this, Hint::kRefresh);
    });
  }
  // The custom period is unsigned, and a timer's longest is 24 days.
  const uint32_t custom = data_.getOption(Option::kCustomRefreshPeriod);
  const Rate* rate = std::ranges::find(kRates, *chosen, &Rate::command);
  refreshTimer_->start(rate == std::end(kRates) ? std::clamp<uint32_t>(custom, 1000, INT32_MAX)
                                                : rate->seconds * 1000);
}

// ---- The tree ----

ViewState& ScopeNode::viewState() {
  std::vector<QString> place;
  for (ScopeNode* node = this; node; node = node->parent_) place.push_back(node->getKey());
  return data_.viewStates[place];
}

bool ScopeNode::insertChild(Ref<ScopeNode> child) {
  if (!isInTree() || !child || child->isInTree()) return false;
  child->item_ = data_.console().QueryNameSpace().InsertItem(item_, child->cookie());
  if (!child->item_) return false;
  child->parent_ = this;
  children_.push_back(std::move(child));
  return true;
}

void ScopeNode::deleteChild(ScopeNode& child) {
  if (child.parent_ != this) return;
  data_.console().QueryNameSpace().DeleteItem(child.item_);
  child.leaveTree();
  // From the back, where deleteAllChildren works.
  const auto place =
      std::ranges::find(children_.rbegin(), children_.rend(), &child, &Ref<ScopeNode>::get);
  children_.erase(std::next(place).base());
}

void ScopeNode::deleteAllChildren() {
  while (!children_.empty()) deleteChild(*children_.back());
}

void ScopeNode::leaveTree() {
  for (const Ref<ScopeNode>& child : std::exchange(children_, {})) child->leaveTree();
  item_ = 0;
  parent_ = nullptr;
  NodePage::closeOpenPropertySheet(*this);
}

bool ScopeNode::isExpanded() const {
  return item_ && data_.console().QueryNameSpace().IsExpanded(item_);
}

void ScopeNode::expand() {
  if (item_) data_.console().QueryNameSpace().Expand(item_);
}

void ScopeNode::updateScopeItem() {
  if (item_) data_.console().QueryNameSpace().SetItem(item_);
}

void ScopeNode::select() {
  if (item_) data_.console().SelectScopeItem(item_);
}

void ScopeNode::beginRename() {
  if (!item_) return;
  select();
  data_.console().BeginRename();
}

// ---- The result pane ----

void ScopeNode::show() {
  IResultData& pane = data_.console().QueryResultData();
  isShown_ = true;
  pane.SetColumns(getColumns());
  pane.SetViewMode(data_.getViewMode(kind_) == MMCLV_VIEWSTYLE_ICON ? MMCLV_VIEWSTYLE_ICON
                                                                    : MMCLV_VIEWSTYLE_REPORT);
  onShow();
  setAutoRefresh();
}

void ScopeNode::hide() {
  if (!isShown_) return;
  data_.setViewMode(kind_, data_.console().QueryResultData().GetViewMode());
  releaseRows();
  isShown_ = isVirtualList_ = false;
  setAutoRefresh();
  onHide();
}

void ScopeNode::releaseRows() {
  data_.console().QueryResultData().DeleteAllRsltItems();
  for (const Ref<ResultRow>& row : std::exchange(rows_, {}))
    if (row->parent_ == this) row->parent_ = nullptr;
}

void ScopeNode::insertResultItem(Ref<ResultRow> row) {
  if (!isShown_ || !row) return;
  row->parent_ = this;
  rows_.push_back(row);
  data_.console().QueryResultData().InsertItem(row->cookie());
}

void ScopeNode::deleteResultItem(ResultRow& row) {
  const auto place = std::ranges::find(rows_, &row, &Ref<ResultRow>::get);
  if (place == rows_.end()) return;
  data_.console().QueryResultData().DeleteItem(row.cookie());
  row.parent_ = nullptr;
  NodePage::closeOpenPropertySheet(row);
  rows_.erase(place);
}

void ScopeNode::setResultItems(std::vector<Ref<ResultRow>> rows) {
  if (!isShown_) return;
  releaseRows();
  for (const Ref<ResultRow>& row : rows) insertResultItem(row);
}

void ScopeNode::updateResultItems() {
  if (isShown_) data_.console().QueryResultData().UpdateItems();
}

void ScopeNode::setDescBarText(const QString& text) {
  if (isShown_) data_.console().QueryResultData().SetDescBarText(text);
}

void ScopeNode::setItemCount(int count, int added) {
  if (!isShown_) return;
  isVirtualList_ = true;
  data_.console().QueryResultData().SetItemCount(count, added);
}

void ScopeNode::selectResultItem(int index) {
  if (isVirtualList_) data_.console().QueryResultData().SelectItem(index);
}

Ref<ResultRow> ScopeNode::virtualRow(int index) {
  Ref<ResultRow> row = getResultItem(index);
  if (row) row->parent_ = this;
  return row;
}

// ---- Columns ----

namespace {

std::vector<Column> withValue(Text first) {
  return {{textOf(first), 200}, {textOf(Text::kType), 80}, {textOf(Text::kValue), 300}};
}

}  // namespace

std::vector<Column> resultColumns() {
  return {{textOf(Text::kName), 200}, {textOf(Text::kType), 80}};
}

std::vector<Column> monitorColumns() { return withValue(Text::kName); }
std::vector<Column> attributeColumns() { return withValue(Text::kAttribute); }

std::vector<Column> sessionColumns() {
  std::vector<Column> columns = resultColumns();
  columns.push_back({textOf(Text::kClientIpAddress), 120});
  columns.push_back({textOf(Text::kDbmsUser), 100});
  return columns;
}

}  // namespace snapin
