// A list of event types, beside it a box for each category, and two buttons for all. The boxes show
// whether all, some or none of their types are marked, and mark or unmark them together.
#pragma once

#include <QWidget>
#include <functional>
#include <vector>

class QCheckBox;
class QListWidget;

namespace snapin {

class EventControls : public QWidget {
 public:
  // How a type is marked. With ticks, the selection is free for something else.
  enum class Marks { kSelection, kTicks };
  EventControls(std::vector<int32_t> events, Marks marks,
                const std::function<bool(size_t row)>& isMarkedAtFirst);

  // Its rows are the events, in their order. It is named "events".
  QListWidget& list() const { return *list_; }
  bool isItemMarked(size_t row) const;
  // Called when the user has changed a mark.
  std::function<void()> onChanged;

 private:
  void mark(const std::function<bool(int32_t event)>& isMeant, bool isMarked);
  void setItemMark(size_t row, bool isMarked);
  void updateCategoryChecks();
  size_t countOf(size_t category, bool isMarked) const;

  const std::vector<int32_t> events_;
  const Marks marks_;
  QListWidget* list_;
  std::vector<QCheckBox*> categories_;
};

}  // namespace snapin
