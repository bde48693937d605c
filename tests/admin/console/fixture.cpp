// The plain nodes use the shell as the real ones do, and no more of it than the tests need.
#include "tests/admin/console/fixture.h"

#include "admin/snapin/shell/module.h"
#include "admin/snapin/shell/service_engines.h"
#include "admin/snapin/shell/texts.h"

namespace snapin {

int reloads = 0;

namespace {

constexpr uint32_t kSourceName = kBREM_ATTRIB_BREMDATASOURCE_NAME;
DataInterface* latest = nullptr;

class PlainNode : public ScopeNode {
 public:
  PlainNode(DataInterface& data, int32_t type, const AttributeList& entity)
      : ScopeNode({}, 21, data), type_(type), key_(data.GetKey(type, entity)) {
    SetDisplayName(entity.text(isService() ? kBREM_ATTRIB_BREMSERVICE_NAME : kSourceName));
  }

  void OnExpand() override {
    if (!isService()) return;
    for (const BRADM_Entity& source : *data().GetInstanceList(kBREM_ENTITY_DATASOURCE))
      if (BRADM_Entity_Matches(&source, key_.get()))
        InsertChild(makeRef<PlainNode>(data(), source.type, source.attributes));
  }
  std::vector<Column> GetColumns() override { return attributeColumns(); }
  void OnShow() override {
    if (isService()) return;
    for (const BREM_Attr* value : *data().FindInstance(type_, key_))
      InsertResultItem(makeRef<ResultRow>(data().GetAttributeLabel(value->id), Image::kText,
                                          AttrTypeName(value->type), AttrValueToString(value)));
  }
  bool Reload() override { return ++reloads, !data().FindInstance(type_, key_); }
  void OnSelect(IConsoleVerb& verbs) override {
    ScopeNode::OnSelect(verbs);
    for (const auto verb : {MMC_VERB_REFRESH, MMC_VERB_RENAME, MMC_VERB_DELETE})
      verbs.SetVerbState(verb, true);
  }
  void AddMenuItems(IContextMenuCallback& menu) override {
    ScopeNode::AddMenuItems(menu);
    AddAutoRefreshMenuItems(menu);
  }
  HRESULT OnDelete() override { return data().DeleteInstance(type_, key_) ? S_OK : S_FALSE; }
  HRESULT OnRename(const QString& name) override {
    const AttributeList key =
        keyOfSource(key_.text(kBREM_ATTRIB_BREMSERVICE_NAME), name.toStdString());
    if (!data().ReplaceKeyValue(type_, key_, key.find(kSourceName), 0)) return S_FALSE;
    key_ = key;
    SetDisplayName(name);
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

  QString GetKey() override { return {}; }
  bool Reload() override {
    isLoaded_ = true;
    if (data().GetManagerKind() != ManagerKind::kLocal || data().IsAgentRunning())
      data().OpenManager();
    SetDisplayName("Configuration");
    return false;
  }
  void OnExpand() override {
    if (!isLoaded_) Reload();
    if (const Entities* services = data().GetInstanceList(kBREM_ENTITY_SERVICE))
      for (const auto& [type, service] : *services)
        InsertChild(makeRef<PlainNode>(data(), type, service));
  }
  bool AddService(const AttributeList*) override { return false; }
  bool StartService(const AttributeList& service) override {
    return ManagementEngine::StartService(data().GetAdminHandle(), service);
  }
  bool StopService(const AttributeList& service) override {
    return ManagementEngine::StopService(data().GetAdminHandle(), service);
  }

 private:
  bool isLoaded_ = false;
};

Ref<ConfigurationNode> makePlainNodes(DataInterface& data) {
  return makeRef<PlainConfiguration>(data);
}

}  // namespace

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

Shell::Shell() : port(support::freePort()) { writeModel(); }

Shell::~Shell() {
  agent.reset();
  lfcla("ServiceStop Local");
  lfcla("ServiceStop Agent");
}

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
