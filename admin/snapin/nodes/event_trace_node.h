// The node "Service Event Trace". Its pane is a virtual list with the newest event first: the
// console asks for the rows in sight, and the engine fetches their blocks. A service without a
// trace profile gets a page that says how to make one.
#pragma once

#include "admin/snapin/nodes/running_service.h"
#include "admin/snapin/shell/event_log_engine.h"

namespace snapin {

class EventTraceNode : public ScopeNode {
 public:
  explicit EventTraceNode(RunningService service);

  // The trace file on the manager's machine; empty when the configuration doesn't say.
  QString location() const;
  bool hasProfile() const;
  EventLogEngine& engine() { return engine_; }
  // "NAME@HOST", with the host of the trace if it has one.
  QString withCreatorHost(const std::string& name) const;
  QString getCreatorText() const { return withCreatorHost(engine_.facts().origin[0]); }

  using EventSelection = decltype(ViewState::events);
  const EventSelection& selection() { return viewState().events; }
  void setSelection(EventSelection selection);
  // The row that was last found or selected, from which a search goes on.
  std::optional<uint32_t> lastFoundRow;
  // Selects its row, also while a dialog is open.
  void goToEvent(uint32_t index);
  // Has the status bar tell where it is.
  void showPosition(uint32_t index);

  Images getImages() override { return {Image::kEventTrace}; }
  ResultView getResultViewType() override;
  std::vector<Column> getColumns() override;
  void onShow() override;
  void onHide() override;
  Ref<ResultRow> getResultItem(int index) override;
  bool reload() override;
  void onSelect(IConsoleVerb& verbs) override;
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;

 private:
  void fetchLater(int index);
  void ensureLoaded();
  void load();
  void reachService();
  std::string filterText();
  void saveEvents();

  const RunningService service_;
  EventLogEngine engine_;
  bool hasTriedLoading_ = false;
  bool isFetching_ = false;
  int newRows_ = 0;  // since the pane was last filled
};

}  // namespace snapin
