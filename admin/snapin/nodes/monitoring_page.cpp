// The page "Enable Monitoring": the counters of a monitoring profile in three groups, each of which
// needs the one before it. The entries of the counter set are known by their places.
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>

#include "admin/snapin/nodes/generated_profile_page.h"
#include "admin/snapin/nodes/profile_pages.h"
#include "admin/snapin/shell/pages.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

struct EntryRange {
  size_t first = 0, end = 0;
};

struct Group {
  const char* title;
  const char* name;
  // The objects that hold its counters. The first tells whether it is on.
  std::vector<size_t> frame;
  EntryRange counters;
  EntryRange information = {};  // these share one box
};
const Group kGroups[] = {{"Service Monitoring", "service", {0, 1, 3}, {4, 13}},
                         {"Session Monitoring", "session", {2, 13, 15}, {16, 23}, {23, 32}},
                         {"Statement Monitoring", "statement", {14, 32}, {33, 38}}};
constexpr size_t kEntriesNeeded = 38;
constexpr int kColumns = 3;

class MonitoringProfilePage final : public GeneratedProfilePage {
 public:
  MonitoringProfilePage(DataObject& row, ProfileNode& profile)
      : GeneratedProfilePage(row, profile) {
    if (set_ && set_->entries.size() < kEntriesNeeded) set_.reset();
    auto* column = new QVBoxLayout(this);
    if (!set_) {
      column->addWidget(widgets::plainLabel("This profile cannot be edited here."));
      return;
    }
    for (const Group& group : kGroups) addGroup(*column, group);
    column->addWidget(widgets::plainLabel(kProfileChangesNote));
    alignColumns();
    updateEnabling();
    watchFields();
    rememberShownActions();
  }

 private:
  struct Switch {
    QCheckBox* box;
    std::vector<size_t> entries;
    const QCheckBox* needs;  // null for the very first
  };

  admin::PROFGEN_Generator generateActions() override {
    for (const Switch& each : switches_)
      for (const size_t entry : each.entries)
        set_->entries[entry].enabled = each.box->isEnabledTo(this) && each.box->isChecked();
    admin::PROFGEN_Generator generator;
    PROFGEN_CounterSet_Apply(generator, *set_);
    return generator;
  }

  void addGroup(QVBoxLayout& column, const Group& group) {
    auto* frame = new QGroupBox(group.title);
    auto* grid = new QGridLayout(frame);
    int place = 0;
    const auto add = [&](const QString& label, std::vector<size_t> entries, bool isChecked) {
      auto* box = new QCheckBox(label);
      box->setObjectName(QString(group.name) + ' ' + label.toLower());
      box->setChecked(isChecked);
      grid->addWidget(box, place / kColumns, place % kColumns);
      ++place;
      switches_.push_back({box, std::move(entries), lastEnable_});
      return box;
    };
    QCheckBox* enable = add("Enable", group.frame, set_->entries[group.frame[0]].enabled);
    connect(enable, &QCheckBox::toggled, this, [this] { updateEnabling(); });
    lastEnable_ = enable;
    place = kColumns;
    for (size_t entry = group.counters.first; entry < group.counters.end; ++entry)
      add(fromUtf8(set_->entries[entry].name), {entry}, set_->entries[entry].enabled);

    std::vector<size_t> information;
    for (size_t entry = group.information.first; entry < group.information.end; ++entry)
      information.push_back(entry);
    const auto isEnabled = [this](size_t entry) { return set_->entries[entry].enabled; };
    if (!information.empty())
      add("info", information, std::ranges::all_of(information, isEnabled))
          ->setToolTip("When the session started, its client, user, data source and application");
    column.addWidget(frame);
  }

  // Those of all groups get the same width.
  void alignColumns() {
    int widest = 0;
    for (const Switch& each : switches_) widest = std::max(widest, each.box->sizeHint().width());
    for (const Switch& each : switches_) each.box->setMinimumWidth(widest);
  }

  // A box keeps its tick while it is disabled.
  void updateEnabling() {
    for (const Switch& each : switches_)
      each.box->setEnabled(!each.needs ||
                           (each.needs->isEnabledTo(this) && each.needs->isChecked()));
  }

  std::vector<Switch> switches_;
  const QCheckBox* lastEnable_ = nullptr;
};

}  // namespace

void addMonitoringPage(IPropertySheetCallback& sheet, DataObject& row, ProfileNode& profile) {
  sheet.AddPage("Enable Monitoring", new MonitoringProfilePage(row, profile));
}

}  // namespace snapin
