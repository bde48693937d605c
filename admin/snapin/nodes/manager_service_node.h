// The services of a local or remote manager: their folder, and the node of each, which knows
// whether it runs, starts and stops it, and has its configuration, monitor and event trace below
// it.
#pragma once

#include "admin/snapin/nodes/entity_folder.h"
#include "admin/snapin/nodes/running_service.h"
#include "admin/snapin/nodes/service_node.h"

namespace snapin {

class ManagerServiceNode : public ScopeNode {
 public:
  ManagerServiceNode(DataInterface& data, const AttributeList& attributes);
  ~ManagerServiceNode() override;

  QString getKey() override { return fromUtf8(service_->getName()); }
  QString getTypeText() override;
  Images getImages() override;
  void onExpand() override;
  ResultView getResultViewType() override;
  Taskpad getTaskpad() override;
  bool reload() override;
  void onSelect(IConsoleVerb& verbs) override;
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT onDelete() override;

  RunningServiceInterface& service() const { return *service_; }

 private:
  bool canStartAndStop() const;
  bool hasProcess() const { return service_->isActive() || service_->isHanging(); }
  void showState();
  void insertMonitors();
  void deleteChildOfKind(NodeKind kind);

  const RunningService service_;
  const Ref<ServiceNode> configuration_;
  const bool isAgent_;
};

class ServicesFolder : public EntityFolder {
 public:
  explicit ServicesFolder(DataInterface& data);

  // The agent comes first.
  void onExpand() override;
  void addMenuItems(IContextMenuCallback& menu) override;
};

// Each asks first, and says why it fails. True when it was done.
bool startService(DataInterface& data, const std::string& name);
bool stopService(DataInterface& data, const std::string& name);

}  // namespace snapin
