// The boxes never keep a state of their own: after every change they are set from the list.
#include "admin/snapin/nodes/event_controls.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QListWidget>
#include <QVBoxLayout>

#include "admin/snapin/nodes/event_types.h"
#include "admin/snapin/nodes/facts_page.h"

namespace snapin {
namespace {

// In the order of EventCategory.
constexpr const char* kCategoryLabels[] = {"Se&rvice", "&Session", "State&ment", "&Transaction",
                                           "&Network", "&Error",   "&Others"};

}  // namespace

// Sets the first marks before connecting the list's signals, so they cause no updates one by one.
// The single update near the end needs the category boxes to exist already, and calls no one, as
// onChanged is still empty during construction.
EventControls::EventControls(std::vector<int32_t> events, Marks marks,
                             const std::function<bool(size_t row)>& isMarkedAtFirst)
    : events_(std::move(events)), marks_(marks), list_(new QListWidget) {
  const bool hasTicks = marks == Marks::kTicks;
  list_->setObjectName("events");
  list_->setSelectionMode(hasTicks ? QListWidget::ExtendedSelection : QListWidget::MultiSelection);
  for (size_t row = 0; row < events_.size(); ++row) {
    list_->addItem(nameOfEvent(events_[row]));
    setItemMark(row, isMarkedAtFirst(row));
  }
  setFocusProxy(list_);

  auto* group = new QGroupBox("Event Types");
  auto* boxes = new QVBoxLayout(group);
  for (const char* label : kCategoryLabels) {
    // Taken before the box is added, so it equals the box's index. It is compared with
    // categoryOfEvent, which is why the labels must keep the order of the enum.
    const size_t category = categories_.size();
    QCheckBox* box = categories_.emplace_back(new QCheckBox(label));
    box->setObjectName(nameOfLabel(label));
    boxes->addWidget(box);
    // clicked comes from the user and not from setCheckState, so setting the boxes from the list
    // does not lead back here. A click marks the whole category only if nothing in it is marked.
    // With 3 of 5 types marked it clears those 3, and the next click marks all 5.
    connect(box, &QCheckBox::clicked, this, [this, category] {
      mark([&](int32_t event) { return size_t(categoryOfEvent(event)) == category; },
           countOf(category, true) == 0);
    });
  }
  auto* side = new QVBoxLayout;
  side->addWidget(group);
  const auto isAny = [](int32_t) { return true; };
  // isAny is captured by value, since it is a local of the constructor and the button outlives
  // that.
  addButton(*side, hasTicks ? "Check &All" : "Select &All", [=, this] { mark(isAny, true); });
  addButton(*side, hasTicks ? "&Uncheck All" : "&Clear All", [=, this] { mark(isAny, false); });
  side->addStretch();
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->addWidget(list_, 1);
  row->addLayout(side);

  updateCategoryChecks();
  if (hasTicks)
    connect(list_, &QListWidget::itemChanged, this, [this] { updateCategoryChecks(); });
  else
    connect(list_, &QListWidget::itemSelectionChanged, this, [this] { updateCategoryChecks(); });
}

bool EventControls::isItemMarked(size_t row) const {
  const QListWidgetItem* item = list_->item(row);
  return marks_ == Marks::kTicks ? item->checkState() == Qt::Checked : item->isSelected();
}

void EventControls::setItemMark(size_t row, bool isMarked) {
  if (marks_ == Marks::kTicks)
    list_->item(row)->setCheckState(isMarked ? Qt::Checked : Qt::Unchecked);
  else
    list_->item(row)->setSelected(isMarked);
}

void EventControls::mark(const std::function<bool(int32_t)>& isMeant, bool isMarked) {
  for (size_t row = 0; row < events_.size(); ++row)
    if (isMeant(events_[row])) setItemMark(row, isMarked);
  // Needed even if no row changed: a clicked box has already switched its own state, and for a
  // category without events no list signal would set it back.
  updateCategoryChecks();
}

size_t EventControls::countOf(size_t category, bool isMarked) const {
  size_t count = 0;
  // Each comparison adds 0 or 1, so only rows with both the category and the wanted mark are
  // counted.
  for (size_t row = 0; row < events_.size(); ++row)
    count += size_t(categoryOfEvent(events_[row])) == category && isItemMarked(row) == isMarked;
  return count;
}

// With 2 types unmarked and 3 marked, neither count is zero and the box is partly checked. A
// category without events has no unmarked ones and therefore shows as checked.
void EventControls::updateCategoryChecks() {
  for (size_t category = 0; category < categories_.size(); ++category)
    categories_[category]->setCheckState(countOf(category, false) == 0  ? Qt::Checked
                                         : countOf(category, true) == 0 ? Qt::Unchecked
                                                                        : Qt::PartiallyChecked);
  // Calling an empty std::function would throw, hence the test. As mark changes rows one at a
  // time, a single click can lead here several times, so the handler must cope with marks that are
  // only half changed.
  if (onChanged) onChanged();
}

}  // namespace snapin
