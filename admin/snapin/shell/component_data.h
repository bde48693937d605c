// The snap-in as the console sees it: one object for each manager, and its component for the result
// pane. Both turn each call of the console into one on the node that it concerns.
#pragma once

#include "admin/snapin/shell/data_interface.h"

namespace snapin {

// Counts the objects for whose sake the library must stay loaded.
struct ModuleLock {
  // Held as a member, it ties the count to the life of its owner, with no call to forget. One
  // ComponentData with two Components makes 3, and the last destructor brings it back to 0.
  ModuleLock() { ++count; }
  ~ModuleLock() { --count; }
  // Inline, so that all sources that include this header share one count.
  static inline int count = 0;
};

// Answers the console for one manager. The settings, the configuration and the connection live in
// DataInterface; this class adds the root of the tree and passes calls on to nodes. Initialize
// must come before work on the manager, because DataInterface uses the console pointer unchecked.
class ComponentData final : public DataInterface,
                            public IComponentData,
                            public IExtendContextMenu,
                            public IExtendPropertySheet,
                            public IPersistStream,
                            public ISnapinAbout,
                            public ISnapinHelp,
                            public ISnapinArguments {
 public:
  explicit ComponentData(ConfigurationNodeMaker* makeNode) : DataInterface(makeNode) {}

  HRESULT Initialize(IConsole& console) override;
  HRESULT CreateComponent(Ref<IComponent>& component) override;
  HRESULT Notify(IDataObject* item, MMC_NOTIFY_TYPE event, LPARAM arg, LPARAM param) override;
  HRESULT Destroy() override;
  HRESULT QueryDataObject(MMC_COOKIE cookie, Ref<IDataObject>& item) override;
  HRESULT GetDisplayInfo(MMC_COOKIE cookie, SCOPEDATAITEM& item) override;

  HRESULT AddMenuItems(IDataObject* item, IContextMenuCallback& menu) override;
  HRESULT Command(int command, IDataObject* item) override;
  HRESULT QueryPagesFor(IDataObject* item) override;
  HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, IDataObject* item) override;

  // Dirty means the settings record that Save writes. Unsaved edits of the configuration are
  // another matter, answered in Notify.
  HRESULT IsDirty() override { return isDirty_ ? S_OK : S_FALSE; }
  HRESULT Load(std::string_view bytes) override { return loadRecord(bytes) ? S_OK : E_UNEXPECTED; }
  HRESULT Save(const std::function<bool(std::string_view)>& write, bool clearDirty) override;

  QString GetSnapinDescription() override;
  QString GetProvider() override;
  QString GetSnapinVersion() override;
  QString GetSnapinImage() override { return iconName(Image::kManager); }
  QString GetHelpTopic() override;
  HRESULT Configure(std::string_view option, const std::string& value, bool isSecure) override;

  // The node of a scope item's cookie.
  ScopeNode* nodeOf(MMC_COOKIE cookie) const;

 private:
  ModuleLock lock_;
  // Null until the first QueryDataObject that finds a kind of manager, and again after Destroy.
  Ref<ScopeNode> root_;
};

// Serves one result pane. It keeps no rows itself: it remembers which node is shown and asks that
// node, or follows a cookie that is a row's address.
class Component final : public IComponent,
                        public IExtendControlbar,
                        public IExtendTaskPad,
                        public IResultDataCompare {
 public:
  explicit Component(ComponentData& data) : data_(&data) {}

  HRESULT Initialize(IConsole&) override { return S_OK; }
  HRESULT Notify(IDataObject* item, MMC_NOTIFY_TYPE event, LPARAM arg, LPARAM param) override;
  HRESULT QueryDataObject(MMC_COOKIE cookie, Ref<IDataObject>& item) override;
  HRESULT GetResultViewType(IDataObject* item, ResultView& view) override;
  HRESULT GetDisplayInfo(RESULTDATAITEM& item) override;
  HRESULT SetControlbar(IToolbar& toolbar, IDataObject* shownItem) override;
  HRESULT GetTaskpad(IDataObject* item, Taskpad& taskpad) override;
  HRESULT Compare(MMC_COOKIE first, MMC_COOKIE second, int column, int& order) override;

 private:
  Ref<DataObject> rowOf(MMC_COOKIE cookie) const;

  ModuleLock lock_;
  // Counted, so the manager's data outlives the component even if the console lets go of it first.
  Ref<ComponentData> data_;
  // Set and cleared by MMCN_SHOW. The reference keeps the node usable while its rows are on view,
  // even once it has left the tree.
  Ref<ScopeNode> shownNode_;
};

}  // namespace snapin
