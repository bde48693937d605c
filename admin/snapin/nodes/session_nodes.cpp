// The three nodes, from the innermost.
#include "admin/snapin/nodes/session_nodes.h"

#include <QTimer>
#include <thread>

#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/nodes/host_names.h"
#include "admin/snapin/nodes/monitor_rows.h"
#include "svclayer/events/event.h"

namespace snapin {
namespace {

using namespace std::chrono_literals;

constexpr CommandId kKill{7};
constexpr CommandId kLookupHost{37};
constexpr auto kBetweenLooks = 100ms;

class ActiveStatementsNode : public MonitorTreeNode {
 public:
  ActiveStatementsNode(RunningService service, std::string path)
      : MonitorTreeNode(textOf(Text::kActiveStatements), kActiveStatementsKind, std::move(service),
                        std::move(path)) {}

  bool reload() override { return !fetch(true); }
  void onExpand() override {}
  std::vector<Column> getColumns() override { return StatementRow::columns(); }

  void onShow() override {
    ensureLoaded(kPreloadStatements);
    Rows rows;
    const TREE_Node* node = treeNode();
    for (const TREE_Node* each = node ? node->firstChild : nullptr; each; each = each->nextSibling)
      rows.push_back(makeRef<StatementRow>(*each));
    showItems(std::move(rows), Text::kStatementCount);
  }
};

class SessionNode : public MonitorTreeNode, public LoggingInterface {
 public:
  SessionNode(RunningService service, std::string path, const std::string& name)
      : MonitorTreeNode({}, kSessionKind, std::move(service), std::move(path)),
        number_(std::atoi(name.c_str())) {
    readTree();
  }

  QString getTypeText() override { return textOf(isDbms_ ? Text::kDbmsSession : Text::kSession); }

  // Until its own values are fetched it is taken for a client's.
  Images getImages() override {
    const bool isUnknown = !isLoaded() && data().detailLevelAtLeast(kPreloadSession);
    return {isDbms_ || isUnknown ? Image::kClientSession : Image::kAdministrationSession};
  }

  QString getColumnText(int column) override {
    if (column != 2 && column != 3) return MonitorTreeNode::getColumnText(column);
    const QString& text = column == 2 ? client_ : databaseUser_;
    return text.isEmpty() ? textOf(Text::kDashes) : text;
  }

  HRESULT compareResultItem(DataObject& other, int column, int& order) override {
    const auto* session = dynamic_cast<SessionNode*>(&other);
    if (!session)
      order = -1;
    else if (column == 0)
      order = (number_ > session->number_) - (number_ < session->number_);
    else
      order = compareResultTexts(getColumnText(column), other.getColumnText(column));
    return S_OK;
  }

  bool reload() override { return !fetch(data().detailLevelAtMost(kPreloadSession)); }

  void onExpand() override {
    ensureLoaded(kPreloadSession);
    insertMissingChildren([this](const std::string& name, std::string path) {
      return name == "Statements" ? makeRef<ActiveStatementsNode>(service_, std::move(path))
                                  : nullptr;
    });
  }

  void onShow() override {
    ensureLoaded(kPreloadSession);
    showItems(counterRows("Statements"), Text::kItemCount);
  }

  void addMenuItems(IContextMenuCallback& menu) override {
    addMenuSeparator(menu);
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, kKill,
                textOf(Text::kKillItem, {menuText(getDisplayName())}), textOf(Text::kKillStatus));
    MonitorTreeNode::addMenuItems(menu);
  }

  HRESULT onMenuCommand(CommandId command) override {
    if (command != kKill) return MonitorTreeNode::onMenuCommand(command);
    const QString question = textOf(Text::kKillSessionQuestion,
                                    {getDisplayName(), service_->getName(), data().getHost()});
    if (!confirm(textOf(Text::kKillSession), question, Answer::kNo) ||
        !send(kBREV_STOP_SESSION, {}))
      return S_OK;
    if (const Ref folder = getParentNode()) folder->onRefresh();
    return S_OK;
  }

  void createPropertyPages(IPropertySheetCallback& sheet) override {
    ensureLoaded(kPreloadSession);
    const QString none = textOf(Text::kNotAvailable);
    const BREM_Attr* started = service_->findValue(treeNode(), "started");
    sheet.AddPage(
        textOf(Text::kGeneral),
        new FactsPage(this, {{"Session Id:", QString::number(number_)},
                             {"Service Id:", fromUtf8(service_->getName())},
                             {"Client Info:", client_.isEmpty() ? none : client_},
                             {"Connected since:",
                              started ? fromTime(BREM_Attr_GetInteger(started)) : none}}));
    addLoggingPage(sheet, *this, *this);
  }

  void onViewChange(Hint hint, DataObject* row) override {
    hint == Hint::kChanged ? readTree() : MonitorTreeNode::onViewChange(hint, row);
  }

  std::optional<int32_t> getLevel() override { return service_->queryLogLevel(path_); }
  bool setLevel(int32_t level) override {
    return send(kBREV_SET_SESSION_LOGGING, logLevelValue(level));
  }

 private:
  void readTree() override {
    const TREE_Node* node = treeNode();
    const std::string client = BREM_Attr_GetString(service_->findValue(node, "client info"));
    const BREM_Attr* api = service_->findValue(node, "client API");
    isDbms_ = api && BREM_Attr_GetString(api) != std::string_view("ADMIN");
    client_ = fromUtf8(client);
    databaseUser_ = BREM_Attr_GetString(service_->findValue(node, "database user"));
    setDisplayName(client.empty() ? textOf(Text::kSessionName, {number_})
                                  : textOf(Text::kSessionNameWithHost, {number_, hostOf(client)}));
    updateScopeItem();
  }

  // The address, until there is a name that is wanted.
  std::string hostOf(const std::string& client) {
    if (nameTimer_) nameTimer_->stop();
    if (!kHostLookup.isOn(data())) return client;
    std::optional<std::string> name = findHostName(client);
    // Without a window nothing stands still meanwhile, and there is no later to show the name.
    for (; !name && !dialogOwner(); name = findHostName(client))
      std::this_thread::sleep_for(kBetweenLooks);
    if (name) return *name;
    if (!nameTimer_) {
      nameTimer_ = std::make_unique<QTimer>();
      nameTimer_->callOnTimeout([this] {
        if (!data().console().IsBusy() && findHostName(client_.toStdString()))
          data().updateAllViews(*this, Hint::kChanged);
      });
    }
    nameTimer_->start(kBetweenLooks);
    return client;
  }

  bool send(int32_t event, const AttributeList& values) {
    return data().sendSessionEvent(service_->getKeyList(), number_, event, values);
  }

  const int32_t number_;
  bool isDbms_ = false;
  QString client_;
  QString databaseUser_;
  std::unique_ptr<QTimer> nameTimer_;  // while the client's name is looked up
};

class ActiveSessionsNode : public MonitorTreeNode {
 public:
  ActiveSessionsNode(RunningService service, std::string path)
      : MonitorTreeNode(textOf(Text::kActiveSessions), kActiveSessionsKind, std::move(service),
                        std::move(path)) {}

  bool reload() override { return !fetch(data().detailLevelAtMost(kPreloadSessions)); }
  std::vector<Column> getColumns() override { return sessionColumns(); }
  void onShow() override { showItems({}, Text::kSessionCount); }

  void onExpand() override {
    ensureLoaded(kPreloadSessions);
    insertMissingChildren([this](const std::string& name, std::string path) {
      return makeRef<SessionNode>(service_, std::move(path), name);
    });
  }

  void addMenuItems(IContextMenuCallback& menu) override {
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, kLookupHost, textOf(Text::kLookupHostItem),
                textOf(Text::kLookupHostStatus), checkedIf(kHostLookup.isOn(data())));
    MonitorTreeNode::addMenuItems(menu);
  }

  HRESULT onMenuCommand(CommandId command) override {
    if (command != kLookupHost) return MonitorTreeNode::onMenuCommand(command);
    kHostLookup.toggle(data());
    refresh();
    return S_OK;
  }
};

}  // namespace

Ref<MonitorTreeNode> makeActiveSessionsNode(RunningService service, std::string path) {
  return makeRef<ActiveSessionsNode>(std::move(service), std::move(path));
}

}  // namespace snapin
