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

  QString GetKey() override { return fromUtf8(service_->GetName()); }
  QString GetTypeText() override;
  Images GetImages() override;
  void OnExpand() override;
  ResultView GetResultViewType() override;
  Taskpad GetTaskpad() override;
  bool Reload() override;
  void OnSelect(IConsoleVerb& verbs) override;
  void AddMenuItems(IContextMenuCallback& menu) override;
  HRESULT OnMenuCommand(CommandId command) override;
  void CreatePropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT OnDelete() override;

  RunningServiceInterface& service() const { return *service_; }

 private:
  bool canStartAndStop() const;
  bool hasProcess() const { return service_->IsActive() || service_->IsHanging(); }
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
  void OnExpand() override;
  void AddMenuItems(IContextMenuCallback& menu) override;
};

// Each asks first, and says why it fails. True when it was done.
bool startService(DataInterface& data, const std::string& name);
bool stopService(DataInterface& data, const std::string& name);

}  // namespace snapin
