// The folder, and the node of one data source.
#include "admin/snapin/nodes/data_source_nodes.h"

#include "admin/snapin/nodes/instance_node.h"

namespace snapin {
namespace {

constexpr const char* kDefaultName = "Default";
constexpr uint32_t kName = kBREM_ATTRIB_BREMDATASOURCE_NAME;

class DataSourceNode : public InstanceNode {
 public:
  DataSourceNode(DataInterface& data, const AttributeList& attributes, int32_t serviceType)
      : InstanceNode(
            attributes.find(kName) ? attributes.text(kName) : textOf(Text::kServiceDefaultSettings),
            kDataSourceKind,
            std::make_shared<InstanceInterface>(
                data, kBREM_ENTITY_DATASOURCE, attributes,
                InstanceFilter{
                    {kBREM_ATTRIB_BREMSERVICE_NAME, kBREM_ATTRIB_BREMSERVICE_HOST, kName},
                    serviceType}),
            Layout::kGrouped) {}

  QString GetTypeText() override { return "Data source"; }
  Images GetImages() override { return {Image::kDataSource}; }

  void OnSelect(IConsoleVerb& verbs) override {
    InstanceNode::OnSelect(verbs);
    verbs.SetVerbState(MMC_VERB_RENAME, !isDefault());
    verbs.SetVerbState(MMC_VERB_DELETE, !isDefault());
  }

  HRESULT OnRename(const QString& name) override {
    if (isDefault() || name == GetDisplayName()) return S_FALSE;
    if (name.trimmed().isEmpty())
      return refuse(
          withInserts("Cannot rename %1.\nA data source needs a name.", {GetDisplayName()}));
    const AttributeList value = AttributeList().add(kName, name.trimmed().toStdString());
    if (!instance_->ChangeAttribute(*value.begin(), 0))
      return refuse(textOf(Text::kCannotRenameDataSource, {GetDisplayName()}));
    SetDisplayName(name.trimmed());
    return S_OK;
  }

  HRESULT OnDelete() override { return isDefault() ? S_FALSE : InstanceNode::OnDelete(); }

 private:
  bool isDefault() const { return GetDisplayName() == kDefaultName; }

  static HRESULT refuse(const QString& why) {
    showMessage(textOf(Text::kRenameDataSource), why, Sign::kStop);
    return S_FALSE;
  }
};

}  // namespace

DataSourcesFolder::DataSourcesFolder(DataInterface& data, AttributeList serviceKey,
                                     int32_t serviceType)
    : EntityFolder(textOf(Text::kDataSourceSettings), kDataSourcesKind, data,
                   kBREM_ENTITY_DATASOURCE),
      serviceKey_(std::move(serviceKey)),
      serviceType_(serviceType) {}

void DataSourcesFolder::OnExpand() {
  for (const BRADM_Entity& source : instancesOf(data(), kBREM_ENTITY_DATASOURCE))
    if (BRADM_Entity_Matches(&source, serviceKey_.get()))
      InsertChild(makeRef<DataSourceNode>(data(), source.attributes, serviceType_));
}

void DataSourcesFolder::OnShow() {
  SetDescBarText("Action, New, Data source makes a copy of \"Default\".");
}

void DataSourcesFolder::AddMenuItems(IContextMenuCallback& menu) {
  AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewDataSource,
              textOf(Text::kDataSourceItem), textOf(Text::kDataSourceStatus));
  ScopeNode::AddMenuItems(menu);
}

HRESULT DataSourcesFolder::OnMenuCommand(CommandId command) {
  if (command != CommandId::kNewDataSource) return EntityFolder::OnMenuCommand(command);
  addDataSource();
  return S_OK;
}

AttributeList DataSourcesFolder::keyFor(const QString& name) const {
  return AttributeList(serviceKey_).add(kName, name.toStdString());
}

void DataSourcesFolder::addDataSource() {
  AttributeList source = keyFor(textOf(Text::kNewDataSource));
  for (int number = 2; data().FindInstance(kBREM_ENTITY_DATASOURCE, source); ++number)
    source = keyFor(textOf(Text::kNumberedDataSource, {number}));
  if (const AttributeList* model =
          data().FindInstance(kBREM_ENTITY_DATASOURCE, keyFor(kDefaultName)))
    for (const BREM_Attr* value : *model)
      if (value->id != kBREM_ATTRIB_BREMSERVICE_NAME && value->id != kName) source.add(value);
  if (!data().AddInstance(kBREM_ENTITY_DATASOURCE, source)) return;
  ShowNewInstance();
  if (!children().empty()) children().back()->BeginRename();
}

}  // namespace snapin
