// The folder, and the node of one data source.
#include "admin/snapin/nodes/data_source_nodes.h"

#include "admin/snapin/nodes/instance_node.h"
#include "admin/snapin/shell/value_editor.h"

namespace snapin {
namespace {

// Lists the data sources of one service and lets them be added, renamed and deleted, except that
// the one with this name is kept as it is. The folder holds the service's key: it picks the
// matching entities from the working copy with it, and adds a name to it to look up or create a
// source. Each entity becomes a node over its own InstanceInterface, and the node goes by its
// display name when it decides whether it may be changed. A new source is shown by rebuilding the
// children and is at once opened for renaming.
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

  QString getTypeText() override { return "Data source"; }
  Images getImages() override { return {Image::kDataSource}; }

  void onSelect(IConsoleVerb& verbs) override {
    InstanceNode::onSelect(verbs);
    // Set after the base class has run, so that these two verbs end up as the name demands.
    verbs.SetVerbState(MMC_VERB_RENAME, !isDefault());
    verbs.SetVerbState(MMC_VERB_DELETE, !isDefault());
  }

  // The default source and an unchanged name are turned down without a message. Otherwise the
  // trimmed name is checked and stored, so "  Sales " becomes "Sales". The length is checked only
  // if the attribute has a definition.
  HRESULT onRename(const QString& name) override {
    if (isDefault() || name == getDisplayName()) return S_FALSE;
    if (name.trimmed().isEmpty())
      return refuse(
          withInserts("Cannot rename %1.\nA data source needs a name.", {getDisplayName()}));
    const BRADMCLT_AttrInfo* definition = data().getAttributeDefinition(kName);
    if (definition && !checkLength(*definition, name.trimmed())) return S_FALSE;
    const AttributeList value = AttributeList().add(kName, name.trimmed().toStdString());
    if (!instance_->changeAttribute(*value.begin(), 0))
      return refuse(textOf(Text::kCannotRenameDataSource, {getDisplayName()}));
    // Changed only after the instance has accepted the name, because isDefault relies on the
    // display name.
    setDisplayName(name.trimmed());
    return S_OK;
  }

  HRESULT onDelete() override { return isDefault() ? S_FALSE : InstanceNode::onDelete(); }

 private:
  bool isDefault() const { return getDisplayName() == kDefaultName; }

  // Always gives S_FALSE, so that a caller can show the reason and return in one statement.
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

void DataSourcesFolder::onExpand() {
  for (const BRADM_Entity& source : instancesOf(data(), kBREM_ENTITY_DATASOURCE))
    if (BRADM_Entity_Matches(&source, serviceKey_.get()))
      insertChild(makeRef<DataSourceNode>(data(), source.attributes, serviceType_));
}

void DataSourcesFolder::onShow() {
  setDescBarText("Action, New, Data source makes a copy of \"Default\".");
}

void DataSourcesFolder::addMenuItems(IContextMenuCallback& menu) {
  addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewDataSource,
              textOf(Text::kDataSourceItem), textOf(Text::kDataSourceStatus));
  ScopeNode::addMenuItems(menu);
}

HRESULT DataSourcesFolder::onMenuCommand(CommandId command) {
  if (command != CommandId::kNewDataSource) return EntityFolder::onMenuCommand(command);
  addDataSource();
  return S_OK;
}

// Extends a copy, so serviceKey_ stays the bare key that onExpand matches against.
AttributeList DataSourcesFolder::keyFor(const QString& name) const {
  return AttributeList(serviceKey_).add(kName, name.toStdString());
}

void DataSourcesFolder::addDataSource() {
  AttributeList source = keyFor(textOf(Text::kNewDataSource));
  // Looks for a free name. If the plain one and number 2 are both taken, the loop ends with 3.
  for (int number = 2; data().findInstance(kBREM_ENTITY_DATASOURCE, source); ++number)
    source = keyFor(textOf(Text::kNumberedDataSource, {number}));
  // The service name and the source's own name are left out of the copy, as the new key already
  // supplies them. If there is no default source, the new one is added with its key alone.
  if (const AttributeList* model =
          data().findInstance(kBREM_ENTITY_DATASOURCE, keyFor(kDefaultName)))
    for (const BREM_Attr* value : *model)
      if (value->id != kBREM_ATTRIB_BREMSERVICE_NAME && value->id != kName) source.add(value);
  if (!data().addInstance(kBREM_ENTITY_DATASOURCE, source)) return;
  showNewInstance();
  // The last child is taken for the new source, which holds as long as the working copy appends
  // what is added.
  if (!children().empty()) children().back()->beginRename();
}

}  // namespace snapin
