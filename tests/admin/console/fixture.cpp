// The plain nodes use the shell as the real ones do, and no more of it than the tests need.
#include "tests/admin/console/fixture.h"

#include "admin/snapin/shell/module.h"
#include "admin/snapin/shell/service_engines.h"
#include "admin/snapin/shell/texts.h"

namespace snapin {

// PlainNode::reload adds to this, and nothing here resets it, so a test that counts reloads sets
// it to zero first. The configuration node's own reload does not count.
int reloads = 0;

namespace {

constexpr uint32_t kSourceName = kBREM_ATTRIB_BREMDATASOURCE_NAME;
// Set by each PlainConfiguration as it is built and read by Shell::data(). It owns nothing and is
// null until the first manager has its nodes. With two managers, the one built later wins.
DataInterface* latest = nullptr;

class PlainNode : public ScopeNode {
 public:
  // The node keeps only its type and the key that getKey takes out of the entity. The other
  // attributes are looked up again whenever they are needed, so changes made behind the node show
  // up.
  PlainNode(DataInterface& data, int32_t type, const AttributeList& entity)
      : ScopeNode({}, 21, data), type_(type), key_(data.getKey(type, entity)) {
    setDisplayName(entity.text(isService() ? kBREM_ATTRIB_BREMSERVICE_NAME : kSourceName));
  }

  // Only services have children. All data sources are read and those that match the service's key
  // are kept, so Local gets Default and Sales, and Agent gets none.
  void onExpand() override {
    if (!isService()) return;
    for (const BRADM_Entity& source : *data().getInstanceList(kBREM_ENTITY_DATASOURCE))
      if (BRADM_Entity_Matches(&source, key_.get()))
        insertChild(makeRef<PlainNode>(data(), source.type, source.attributes));
  }
  std::vector<Column> getColumns() override { return attributeColumns(); }
  void onShow() override {
    if (isService()) return;
    for (const BREM_Attr* value : *data().findInstance(type_, key_))
      insertResultItem(makeRef<ResultRow>(data().getAttributeLabel(value->id), Image::kText,
                                          attrTypeName(value->type), attrValueToString(value)));
  }
  // True means that the entity can no longer be found, as after a deletion behind the window's
  // back. The comma expression counts the call first, whatever the result.
  bool reload() override { return ++reloads, !data().findInstance(type_, key_); }
  // The base class goes first, so its own verb states cannot overwrite the three that are enabled
  // here.
  void onSelect(IConsoleVerb& verbs) override {
    ScopeNode::onSelect(verbs);
    for (const auto verb : {MMC_VERB_REFRESH, MMC_VERB_RENAME, MMC_VERB_DELETE})
      verbs.SetVerbState(verb, true);
  }
  void addMenuItems(IContextMenuCallback& menu) override {
    ScopeNode::addMenuItems(menu);
    addAutoRefreshMenuItems(menu);
  }
  HRESULT onDelete() override { return data().deleteInstance(type_, key_) ? S_OK : S_FALSE; }
  // The new key is built from the old service name and the new source name, but only the name
  // attribute is handed over, under the old key. key_ must change after that succeeds: changed
  // earlier, the entity would not be found, and left alone, later lookups would use the old name.
  // On failure the node stays as it was.
  HRESULT onRename(const QString& name) override {
    const AttributeList key =
        keyOfSource(key_.text(kBREM_ATTRIB_BREMSERVICE_NAME), name.toStdString());
    if (!data().replaceKeyValue(type_, key_, key.find(kSourceName), 0)) return S_FALSE;
    key_ = key;
    setDisplayName(name);
    return S_OK;
  }

 private:
  bool isService() const { return type_ == kBREM_ENTITY_SERVICE; }
  int32_t type_;
  AttributeList key_;
};

class PlainConfiguration : public ConfigurationNode {
 public:
  explicit PlainConfiguration(DataInterface& data) : ConfigurationNode("Configuration", 21, data) {
    latest = &data;
  }

  QString getKey() override { return {}; }
  // Opens the manager except when it is a local one whose agent is not running. It returns false
  // in both cases, so the root never reports itself as gone.
  bool reload() override {
    isLoaded_ = true;
    if (data().getManagerKind() != ManagerKind::kLocal || data().isAgentRunning())
      data().openManager();
    setDisplayName("Configuration");
    return false;
  }
  // Loads on the first expansion if no reload came before it. Without a list of services the root
  // just stays without children.
  void onExpand() override {
    if (!isLoaded_) reload();
    if (const Entities* services = data().getInstanceList(kBREM_ENTITY_SERVICE))
      for (const auto& [type, service] : *services)
        insertChild(makeRef<PlainNode>(data(), type, service));
  }
  bool addService(const AttributeList*) override { return false; }
  bool startService(const AttributeList& service) override {
    return ManagementEngine::startService(data().getAdminHandle(), service);
  }
  bool stopService(const AttributeList& service) override {
    return ManagementEngine::stopService(data().getAdminHandle(), service);
  }

 private:
  bool isLoaded_ = false;
};

Ref<ConfigurationNode> makePlainNodes(DataInterface& data) {
  return makeRef<PlainConfiguration>(data);
}

}  // namespace

// Takes the route of a real host, through the class factory, but passes makePlainNodes so that the
// shell gets the nodes above. An unknown class throws, which the test of damaged records relies
// on.
Ref<IComponentData> makeShell(const std::string& classId) {
  if (classId != kClassText) throw std::runtime_error("There is no such snap-in.");
  void* factory = nullptr;
  Ref<IComponentData> instance;
  getClassObject(makePlainNodes, CLSID_CvxComponentData, IID_IClassFactory, &factory);
  static_cast<IClassFactory*>(factory)->CreateInstance(instance);
  return instance;
}

AttributeList keyOfService(const std::string& name) { return admin::ServiceNames{name}.keys(); }

AttributeList keyOfSource(const std::string& service, const std::string& name) {
  return keyOfService(service).add(kSourceName, name);
}

// The file contains the port, so it can only be written once the members are initialised.
Shell::Shell() : port(support::freePort()) { writeModel(); }

// Members are destroyed after this body, so the folder and the model file that lfcla reads still
// exist while both services are told to stop.
Shell::~Shell() {
  agent.reset();
  lfcla("ServiceStop Local");
  lfcla("ServiceStop Agent");
}

// Replaces the whole file. The extra lines come before the header of Service_1 and so belong to
// Service_0, the agent. Call it before startAgent, so that the agent starts with them.
void Shell::writeModel(const std::string& agentLines) {
  platform::writeFile(model, R"([DataModel]
Version=1536
[Service_0]
ServiceName=Agent
ServiceType=0
ServiceConnectInfo=tcp://localhost.)" +
                                 port + '\n' + agentLines + R"(
[Service_1]
ServiceName=Local
ServiceConnectInfo=tcp://localhost.0
ServiceEventTraceLocation=.
[DataSource_0]
ServiceName=Local
DataSourceName=Default
DataSourceIPType=LFCSV
[DataSource_1]
; Kept for the auditors.
ServiceName=Local
DataSourceName=Sales
DataSourceIPType=LFCSV
DataSourceWorkArounds=10
DataSourceWorkArounds2=9
[ServiceTemplate_0]
ServiceIdentification=DataFiles
ServiceType=10
ServiceUserACL=anna
DataSourceIPType=LFCSV
)");
}

DataInterface& Shell::data() { return *latest; }

std::string Shell::lfcla(const std::string& command) {
  return support::Program({"lfcla", "-nologo", "-d", model, command}).readAll();
}

QStringList managersOf(console::Console& console) {
  QStringList names;
  const QAbstractItemModel& tree = *console.tree().model();
  for (int row = 0; row < tree.rowCount(); ++row) names << tree.index(row, 0).data().toString();
  return names;
}

}  // namespace snapin
