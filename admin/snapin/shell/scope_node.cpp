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

bool ScopeNode::IsLiving(MMC_COOKIE cookie) { return livingNodes.contains(cookie); }

std::vector<Column> ScopeNode::GetColumns() { return resultColumns(); }

QString ScopeNode::GetTypeText() { return textOf(Text::kFolder); }

HRESULT ScopeNode::CompareResultItem(DataObject& other, int column, int& order) {
  const bool isNode = dynamic_cast<ScopeNode*>(&other);
  if (isNode && column > 1) return S_FALSE;
  order =
      isNode ? std::clamp(GetColumnText(column).compare(other.GetColumnText(column)), -1, 1) : 1;
  return S_OK;
}

// ---- Refreshing ----

HRESULT ScopeNode::OnRefresh() {
  const Ref self(this);
  const auto progress = [&](int percent) {
    data_.SetStatusText(textOf(Text::kRefreshingProgress, {percent}));
  };
  progress(0);
  const bool isGone = Reload();
  progress(33);
  if (isGone && parent_) parent_->DeleteChild(*this);
  progress(50);
  if (!isGone) Refresh();
  progress(66);
  progress(100);
  data_.SetStatusText(textOf(Text::kDone));
  return S_OK;
}

void ScopeNode::Refresh() {
  if (!IsInTree()) return;
  const Ref self(this);
  const widgets::WaitCursor waiting;
  DeleteAllChildren();
  if (IsExpanded()) OnExpand();
  UpdateScopeItem();
  if (isShown_) Select();
}

void ScopeNode::RefreshTree() {
  const widgets::WaitCursor waiting;
  if (data_.GetOption(Option::kRefreshIcon)) UpdateScopeItem();
  RefreshChildren();
  if (IsExpanded()) OnExpand();
}

void ScopeNode::RefreshChildren() {
  for (const Ref<ScopeNode>& child : std::vector(children_)) {
    if (child->Reload())
      DeleteChild(*child);
    else
      child->Refresh();
  }
}

void ScopeNode::OnViewChange(Hint hint, DataObject* row) {
  if (hint == Hint::kChanged) Refresh();
  if (hint == Hint::kRefresh) OnRefresh();
  if (auto* inserted = dynamic_cast<ResultRow*>(row); inserted && hint == Hint::kRowInserted)
    InsertResultItem(inserted);
}

// ---- Verbs and commands ----

void ScopeNode::OnSelect(IConsoleVerb& verbs) {
  verbs.SetVerbState(MMC_VERB_OPEN, true);
  verbs.SetVerbState(MMC_VERB_COPY, CanCopy());
  verbs.SetDefaultVerb(MMC_VERB_OPEN);
}

void ScopeNode::AddMenuItems(IContextMenuCallback& menu) {
  AddMenuSeparator(menu);
  const auto addTask = [&](CommandId command, const QString& name, Text status, bool isEnabled) {
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TASK, command, name, textOf(status),
                greyedUnless(isEnabled));
  };
  const bool isConnected = data_.IsConnected();
  const bool isOffline = data_.GetManagerKind() == ManagerKind::kOffline;
  const bool hasServices = data_.CanManageServices();
  addTask(CommandId::kSave, textOf(Text::kSaveConfigurationItem), Text::kSaveConfigurationStatus,
          isConnected);
  if (isOffline && data_.IsSettingEnabled("EnableSaveAs"))
    addTask(CommandId::kSaveAs, textOf(Text::kSaveAsItem), Text::kSaveAsStatus, isConnected);
  // The toolbar's other commands, for those without a mouse.
  addTask(CommandId::kReload, "&Reload configuration", Text::kReloadStatus, true);
  addTask(CommandId::kAddService, "A&dd a Service...", Text::kAddServiceStatus, hasServices);
  if (!isOffline)
    addTask(CommandId::kStartStopServices, "S&tart/Stop a Service...", Text::kStartStopStatus,
            hasServices);
  AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, CommandId::kTaskpads,
              textOf(Text::kTaskpadsItem), textOf(Text::kTaskpadsStatus),
              checkedIf(data_.IsTaskpadPreferred()));
}

HRESULT ScopeNode::OnMenuCommand(CommandId command) {
  using enum CommandId;
  switch (command) {
    case kStartAgent: data_.StartAgent(); break;
    case kStopAgent: data_.StopAgent(); break;
    case kReload: data_.RevertManager(); break;
    case kSave: data_.SaveConfiguration(); break;
    case kSaveAs: data_.SaveConfigurationAs(); break;
    case kAddService: data_.AddService(); break;
    case kStartStopServices: data_.ShowStartStopDialog(); break;
    case kTaskpads:
      data_.SetTaskpadPreferred(!data_.IsTaskpadPreferred());
      if (isShown_)
        Select();
      else if (parent_ && parent_->isShown_)
        parent_->Select();
      break;
    case kRefreshSlow:
    case kRefreshNormal:
    case kRefreshFast:
    case kRefreshCustom: chooseRefreshRate(command); break;
    default: return parent_ ? Ref(parent_)->OnMenuCommand(command) : S_FALSE;
  }
  return S_OK;
}

// ---- Auto refresh ----

void ScopeNode::AddAutoRefreshMenuItems(IContextMenuCallback& menu) {
  constexpr int kSubmenu = int(CommandId::kAutoRefreshMenu);
  AddMenuSeparator(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW);
  AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, CommandId::kAutoRefreshMenu,
              textOf(Text::kAutoRefreshItem), textOf(Text::kAutoRefreshStatus), MF_POPUP);
  for (const Rate& rate : kRates)
    AddMenuItem(menu, kSubmenu, rate.command, textOf(rate.name),
                textOf(rate.status, {rate.seconds}),
                checkedIf(viewState().refreshRate == rate.command));
  AddMenuSeparator(menu, kSubmenu);
  const bool isCustom = viewState().refreshRate == CommandId::kRefreshCustom;
  AddMenuItem(menu, kSubmenu, CommandId::kRefreshCustom,
              textOf(isCustom ? Text::kActiveCustomItem : Text::kCustomItem),
              textOf(Text::kCustomStatus), checkedIf(isCustom));
}

// Choosing the rate that runs turns it off.
void ScopeNode::chooseRefreshRate(CommandId rate) {
  std::optional<CommandId>& chosen = viewState().refreshRate;
  if (rate == CommandId::kRefreshCustom && chosen != rate) {
    const std::optional<uint32_t> seconds =
        askForRefreshPeriod(uint32_t(data_.GetOption(Option::kCustomRefreshPeriod)) / 1000);
    if (!seconds) return;
    data_.SetOption(Option::kCustomRefreshPeriod, int32_t(*seconds * 1000));
  }
  chosen = chosen == rate ? std::nullopt : std::optional(rate);
  SetAutoRefresh();
}

void ScopeNode::SetAutoRefresh() {
  if (refreshTimer_) refreshTimer_->stop();
  const std::optional<CommandId> chosen = isShown_ ? viewState().refreshRate : std::nullopt;
  if (!chosen) return;
  if (!refreshTimer_) {
    refreshTimer_ = std::make_unique<QTimer>();
    refreshTimer_->callOnTimeout([this] {
      if (!data_.console().IsBusy()) data_.UpdateAllViews(*this, Hint::kRefresh);
    });
  }
  // The custom period is unsigned, and a timer's longest is 24 days.
  const uint32_t custom = data_.GetOption(Option::kCustomRefreshPeriod);
  const Rate* rate = std::ranges::find(kRates, *chosen, &Rate::command);
  refreshTimer_->start(rate == std::end(kRates) ? std::clamp<uint32_t>(custom, 1000, INT32_MAX)
                                                : rate->seconds * 1000);
}

// ---- The tree ----

ViewState& ScopeNode::viewState() {
  std::vector<QString> place;
  for (ScopeNode* node = this; node; node = node->parent_) place.push_back(node->GetKey());
  return data_.viewStates[place];
}

bool ScopeNode::InsertChild(Ref<ScopeNode> child) {
  if (!IsInTree() || !child || child->IsInTree()) return false;
  child->item_ = data_.console().QueryNameSpace().InsertItem(item_, child->cookie());
  if (!child->item_) return false;
  child->parent_ = this;
  children_.push_back(std::move(child));
  return true;
}

void ScopeNode::DeleteChild(ScopeNode& child) {
  if (child.parent_ != this) return;
  data_.console().QueryNameSpace().DeleteItem(child.item_);
  child.leaveTree();
  // From the back, where DeleteAllChildren works.
  const auto place =
      std::ranges::find(children_.rbegin(), children_.rend(), &child, &Ref<ScopeNode>::get);
  children_.erase(std::next(place).base());
}

void ScopeNode::DeleteAllChildren() {
  while (!children_.empty()) DeleteChild(*children_.back());
}

void ScopeNode::leaveTree() {
  for (const Ref<ScopeNode>& child : std::exchange(children_, {})) child->leaveTree();
  item_ = 0;
  parent_ = nullptr;
  NodePage::CloseOpenPropertySheet(*this);
}

bool ScopeNode::IsExpanded() const {
  return item_ && data_.console().QueryNameSpace().IsExpanded(item_);
}

void ScopeNode::Expand() {
  if (item_) data_.console().QueryNameSpace().Expand(item_);
}

void ScopeNode::UpdateScopeItem() {
  if (item_) data_.console().QueryNameSpace().SetItem(item_);
}

void ScopeNode::Select() {
  if (item_) data_.console().SelectScopeItem(item_);
}

void ScopeNode::BeginRename() {
  if (!item_) return;
  Select();
  data_.console().BeginRename();
}

// ---- The result pane ----

void ScopeNode::show() {
  IResultData& pane = data_.console().QueryResultData();
  isShown_ = true;
  pane.SetColumns(GetColumns());
  pane.SetViewMode(data_.GetViewMode(kind_) == MMCLV_VIEWSTYLE_ICON ? MMCLV_VIEWSTYLE_ICON
                                                                    : MMCLV_VIEWSTYLE_REPORT);
  OnShow();
  SetAutoRefresh();
}

void ScopeNode::hide() {
  if (!isShown_) return;
  data_.SetViewMode(kind_, data_.console().QueryResultData().GetViewMode());
  releaseRows();
  isShown_ = isVirtualList_ = false;
  SetAutoRefresh();
  OnHide();
}

void ScopeNode::releaseRows() {
  data_.console().QueryResultData().DeleteAllRsltItems();
  for (const Ref<ResultRow>& row : std::exchange(rows_, {}))
    if (row->parent_ == this) row->parent_ = nullptr;
}

void ScopeNode::InsertResultItem(Ref<ResultRow> row) {
  if (!isShown_ || !row) return;
  row->parent_ = this;
  rows_.push_back(row);
  data_.console().QueryResultData().InsertItem(row->cookie());
}

void ScopeNode::DeleteResultItem(ResultRow& row) {
  const auto place = std::ranges::find(rows_, &row, &Ref<ResultRow>::get);
  if (place == rows_.end()) return;
  data_.console().QueryResultData().DeleteItem(row.cookie());
  row.parent_ = nullptr;
  NodePage::CloseOpenPropertySheet(row);
  rows_.erase(place);
}

void ScopeNode::SetResultItems(std::vector<Ref<ResultRow>> rows) {
  if (!isShown_) return;
  releaseRows();
  for (const Ref<ResultRow>& row : rows) InsertResultItem(row);
}

void ScopeNode::UpdateResultItems() {
  if (isShown_) data_.console().QueryResultData().UpdateItems();
}

void ScopeNode::SetDescBarText(const QString& text) {
  if (isShown_) data_.console().QueryResultData().SetDescBarText(text);
}

void ScopeNode::SetItemCount(int count, int added) {
  if (!isShown_) return;
  isVirtualList_ = true;
  data_.console().QueryResultData().SetItemCount(count, added);
}

void ScopeNode::SelectResultItem(int index) {
  if (isVirtualList_) data_.console().QueryResultData().SelectItem(index);
}

Ref<ResultRow> ScopeNode::virtualRow(int index) {
  Ref<ResultRow> row = GetResultItem(index);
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
