// An answer replaces everything below its node, so the deeper levels are set aside before it and
// put back after it.
#include "admin/snapin/nodes/monitor_tree_node.h"

#include <unordered_set>

#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/nodes/monitor_rows.h"
#include "svclayer/events/event.h"

namespace snapin {
namespace {

struct SavedNode {
  std::string name;
  AttributeList attributes;
  std::vector<SavedNode> children;
};

std::vector<SavedNode> saveSubtree(const TREE_Node* node) {
  std::vector<SavedNode> saved;
  for (const TREE_Node* child = node ? node->firstChild : nullptr; child;
       child = child->nextSibling)
    saved.push_back({child->info.name, child->info.attributes, saveSubtree(child)});
  return saved;
}

void addChildren(TREE_Handle* tree, TREE_Node* parent, std::vector<SavedNode>& children) {
  for (SavedNode& saved : children) {
    TREE_Node* child = nullptr;
    if (TREE_Node_Add(tree, parent, nullptr, saved.name, &child) != kTREE_OK) continue;
    child->info.attributes = std::move(saved.attributes);
    addChildren(tree, child, saved.children);
  }
}

// A child that the answer no longer has must not come back: it is a session that has ended.
void restoreSubtree(TREE_Handle* tree, const TREE_Node* node, std::vector<SavedNode>& children) {
  for (SavedNode& saved : children)
    if (TREE_Node* child = admin::childOf(tree, node, saved.name))
      addChildren(tree, child, saved.children);
}

Text typeOfNode(const TREE_Node* node) {
  if (!node || node->info.attributes.empty()) return Text::kNode;
  const bool isShared = node->info.attributes.find(kBREM_MONATTRIB_INDEX);
  switch ((*node->info.attributes.begin())->id) {
    case kBREM_MONATTRIB_COUNTER: return isShared ? Text::kSharedCounter : Text::kSimpleCounter;
    case kBREM_MONATTRIB_AVERAGE:
      return isShared ? Text::kSharedStatisticCounter : Text::kStatisticCounter;
    default: return isShared ? Text::kSharedNode : Text::kNode;
  }
}

}  // namespace

MonitorTreeNode::MonitorTreeNode(QString name, NodeKind kind, RunningService service,
                                 std::string path)
    : ScopeNode(std::move(name), kind, service->data()),
      service_(std::move(service)),
      path_(std::move(path)) {}

// ---- Fetching ----

void MonitorTreeNode::ensureLoaded(PreloadLevel level) {
  if (isLoaded()) return;
  if (data().detailLevelAtLeast(level) || !treeNode()) reload();
  loadedGeneration_ = service_->generation();
}

bool MonitorTreeNode::fetch(bool deep) {
  const int generation = service_->generation();
  std::vector<SavedNode> saved = saveSubtree(deep ? nullptr : treeNode());
  const auto reply =
      service_->query([&](MonitorEngine& monitor) { monitor.queueChildren(path_, deep); });
  loadedGeneration_ = service_->generation();
  if (reply != RunningServiceInterface::Reply::kAnswered) {
    if (TREE_Node* node = service_->findNode(path_)) TREE_Node_Delete(service_->tree(), node, true);
    return false;
  }
  if (generation == service_->generation()) restoreSubtree(service_->tree(), treeNode(), saved);
  readTree();
  return treeNode();
}

bool MonitorTreeNode::reload() { return !fetch(data().getOption(Option::kRefreshChildren)); }

void MonitorTreeNode::refresh() {
  if (!isInTree() || !data().getOption(Option::kOptimizeRefresh)) return ScopeNode::refresh();
  refreshTree();
  if (isShown()) onShow();
}

// Their data came with this node's answer, so none of them asks.
void MonitorTreeNode::refreshChildren() {
  for (const Ref<ScopeNode>& each : std::vector(children())) {
    auto& child = static_cast<MonitorTreeNode&>(*each);
    if (!child.treeNode()) {
      deleteChild(child);
      continue;
    }
    child.readTree();
    if (data().getOption(Option::kRefreshChildren) || child.isShown()) child.refresh();
  }
}

// ---- Showing ----

void MonitorTreeNode::insertMissingChildren(
    const std::function<Ref<MonitorTreeNode>(const std::string& name, std::string path)>& make) {
  std::unordered_set<std::string_view> present;
  for (const Ref<ScopeNode>& child : children())
    present.insert(static_cast<MonitorTreeNode&>(*child).path_);
  const TREE_Node* node = treeNode();
  for (const TREE_Node* child = node ? node->firstChild : nullptr; child;
       child = child->nextSibling)
    if (std::string path = path_ + '.' + child->info.name; !present.contains(path))
      insertChild(make(child->info.name, std::move(path)));
}

MonitorTreeNode::Rows MonitorTreeNode::counterRows(std::string_view folder) const {
  Rows rows;
  const TREE_Node* node = treeNode();
  for (const TREE_Node* child = node ? node->firstChild : nullptr; child;
       child = child->nextSibling)
    if (child->info.name != folder && child->info.name != "Parameters")
      rows.push_back(makeRef<CounterRow>(child->info, data()));
  return rows;
}

void MonitorTreeNode::showItems(Rows rows, Text description) {
  setDescBarText(textOf(description, {rows.size() + children().size()}));
  setResultItems(std::move(rows));
}

// ---- The raw node ----

void MonitorTreeNode::onExpand() {
  insertMissingChildren([this](const std::string& name, std::string path) {
    return makeRef<MonitorTreeNode>(fromUtf8(name), kRawMonitorKind, service_, std::move(path));
  });
}

void MonitorTreeNode::onShow() {
  Rows rows;
  if (const TREE_Node* node = treeNode())
    for (const BREM_Attr* value : node->info.attributes)
      rows.push_back(makeRef<CounterRow>(value, data()));
  showItems(std::move(rows), Text::kItemCount);
}

void MonitorTreeNode::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_REFRESH});
  verbs.SetVerbState(MMC_VERB_PROPERTIES, kind() == kRawMonitorKind || kind() == kSessionKind);
}

void MonitorTreeNode::addMenuItems(IContextMenuCallback& menu) {
  addAutoRefreshMenuItems(menu);
  ScopeNode::addMenuItems(menu);
}

void MonitorTreeNode::createPropertyPages(IPropertySheetCallback& sheet) {
  sheet.AddPage(textOf(Text::kGeneral),
                new FactsPage(this, {{"&Name:", getDisplayName()},
                                     {"&Type:", textOf(typeOfNode(treeNode()))},
                                     {"&Path:", fromUtf8(path_)}}));
}

}  // namespace snapin
