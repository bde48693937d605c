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

  bool Reload() override { return !Fetch(true); }
  void OnExpand() override {}
  std::vector<Column> GetColumns() override { return StatementRow::columns(); }

  void OnShow() override {
    EnsureLoaded(kPreloadStatements);
    Rows rows;
    const TREE_Node* node = treeNode();
    for (const TREE_Node* each = node ? node->firstChild : nullptr; each; each = each->nextSibling)
      rows.push_back(makeRef<StatementRow>(*each));
    ShowItems(std::move(rows), Text::kStatementCount);
  }
};

class SessionNode : public MonitorTreeNode, public LoggingInterface {
 public:
  SessionNode(RunningService service, std::string path, const std::string& name)
      : MonitorTreeNode({}, kSessionKind, std::move(service), std::move(path)),
        number_(std::atoi(name.c_str())) {
    ReadTree();
  }

  QString GetTypeText() override { return textOf(isDbms_ ? Text::kDbmsSession : Text::kSession); }

  // Until its own values are fetched it is taken for a client's.
  Images GetImages() override {
    const bool isUnknown = !isLoaded() && data().DetailLevelAtLeast(kPreloadSession);
    return {isDbms_ || isUnknown ? Image::kClientSession : Image::kAdministrationSession};
  }

  QString GetColumnText(int column) override {
    if (column != 2 && column != 3) return MonitorTreeNode::GetColumnText(column);
    const QString& text = column == 2 ? client_ : databaseUser_;
    return text.isEmpty() ? textOf(Text::kDashes) : text;
  }

  HRESULT CompareResultItem(DataObject& other, int column, int& order) override {
    const auto* session = dynamic_cast<SessionNode*>(&other);
    if (!session)
      order = -1;
    else if (column == 0)
      order = (number_ > session->number_) - (number_ < session->number_);
    else
      order = CompareResultTexts(GetColumnText(column), other.GetColumnText(column));
    return S_OK;
  }

  bool Reload() override { return !Fetch(data().DetailLevelAtMost(kPreloadSession)); }

  void OnExpand() override {
    EnsureLoaded(kPreloadSession);
    InsertMissingChildren([this](const std::string& name, std::string path) {
      return name == "Statements" ? makeRef<ActiveStatementsNode>(service_, std::move(path))
                                  : nullptr;
    });
  }

  void OnShow() override {
    EnsureLoaded(kPreloadSession);
    ShowItems(CounterRows("Statements"), Text::kItemCount);
  }

  void AddMenuItems(IContextMenuCallback& menu) override {
    AddMenuSeparator(menu);
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, kKill,
                textOf(Text::kKillItem, {menuText(GetDisplayName())}), textOf(Text::kKillStatus));
    MonitorTreeNode::AddMenuItems(menu);
  }

  HRESULT OnMenuCommand(CommandId command) override {
    if (command != kKill) return MonitorTreeNode::OnMenuCommand(command);
    const QString question = textOf(Text::kKillSessionQuestion,
                                    {GetDisplayName(), service_->GetName(), data().GetHost()});
    if (!confirm(textOf(Text::kKillSession), question, Answer::kNo) ||
        !send(kBREV_STOP_SESSION, {}))
      return S_OK;
    if (const Ref folder = GetParentNode()) folder->OnRefresh();
    return S_OK;
  }

  void CreatePropertyPages(IPropertySheetCallback& sheet) override {
    EnsureLoaded(kPreloadSession);
    const QString none = textOf(Text::kNotAvailable);
    const BREM_Attr* started = service_->FindValue(treeNode(), "started");
    sheet.AddPage(
        textOf(Text::kGeneral),
        new FactsPage(this, {{"Session Id:", QString::number(number_)},
                             {"Service Id:", fromUtf8(service_->GetName())},
                             {"Client Info:", client_.isEmpty() ? none : client_},
                             {"Connected since:",
                              started ? FromTime(BREM_Attr_GetInteger(started)) : none}}));
    addLoggingPage(sheet, *this, *this);
  }

  void OnViewChange(Hint hint, DataObject* row) override {
    hint == Hint::kChanged ? ReadTree() : MonitorTreeNode::OnViewChange(hint, row);
  }

  std::optional<int32_t> GetLevel() override { return service_->QueryLogLevel(path_); }
  bool SetLevel(int32_t level) override {
    return send(kBREV_SET_SESSION_LOGGING, logLevelValue(level));
  }

 private:
  void ReadTree() override {
    const TREE_Node* node = treeNode();
    const std::string client = BREM_Attr_GetString(service_->FindValue(node, "client info"));
    const BREM_Attr* api = service_->FindValue(node, "client API");
    isDbms_ = api && BREM_Attr_GetString(api) != std::string_view("ADMIN");
    client_ = fromUtf8(client);
    databaseUser_ = BREM_Attr_GetString(service_->FindValue(node, "database user"));
    SetDisplayName(client.empty() ? textOf(Text::kSessionName, {number_})
                                  : textOf(Text::kSessionNameWithHost, {number_, hostOf(client)}));
    UpdateScopeItem();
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
          data().UpdateAllViews(*this, Hint::kChanged);
      });
    }
    nameTimer_->start(kBetweenLooks);
    return client;
  }

  bool send(int32_t event, const AttributeList& values) {
    return data().SendSessionEvent(service_->GetKeyList(), number_, event, values);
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

  bool Reload() override { return !Fetch(data().DetailLevelAtMost(kPreloadSessions)); }
  std::vector<Column> GetColumns() override { return sessionColumns(); }
  void OnShow() override { ShowItems({}, Text::kSessionCount); }

  void OnExpand() override {
    EnsureLoaded(kPreloadSessions);
    InsertMissingChildren([this](const std::string& name, std::string path) {
      return makeRef<SessionNode>(service_, std::move(path), name);
    });
  }

  void AddMenuItems(IContextMenuCallback& menu) override {
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, kLookupHost, textOf(Text::kLookupHostItem),
                textOf(Text::kLookupHostStatus), checkedIf(kHostLookup.isOn(data())));
    MonitorTreeNode::AddMenuItems(menu);
  }

  HRESULT OnMenuCommand(CommandId command) override {
    if (command != kLookupHost) return MonitorTreeNode::OnMenuCommand(command);
    kHostLookup.toggle(data());
    Refresh();
    return S_OK;
  }
};

}  // namespace

Ref<MonitorTreeNode> makeActiveSessionsNode(RunningService service, std::string path) {
  return makeRef<ActiveSessionsNode>(std::move(service), std::move(path));
}

}  // namespace snapin
