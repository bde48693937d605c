// While logging is off, the boxes propose the mask that was last set on any such page.
#include "admin/snapin/nodes/logging_page.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>

#include "admin/snapin/nodes/facts_page.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

// From the mask's lowest bit up.
constexpr const char* kLevels[] = {"&Fatal errors", "&Errors",      "&Warnings",   "&Informational",
                                   "&Debugging",    "CVP &Packets", "CVP &Request"};
constexpr int32_t kNamedBits = (1 << std::size(kLevels)) - 1;
constexpr int kBoxesInAColumn = 4;

class LoggingPage : public NodePage {
 public:
  LoggingPage(ScopeNode& node, LoggingInterface& logging)
      : NodePage(&node), data_(node.data()), logging_(logging), level_(logging.getLevel()) {
    auto* form = new QFormLayout(this);
    if (level_)
      addBoxes(*form);
    else
      form->addRow(widgets::plainLabel(
          "Active Debug Log Level is not available.\nEither the Service is not started or "
          "Monitoring is not enabled.\n\nTo enable Monitoring, update the Service's Profile and "
          "restart the Service.",
          "notice"));
    if (const std::string path = logging.getLogPath(); !path.empty())
      addReadOnly(*form, "Debug Log Path:", "log path", fromUtf8(path));
    watchFields();
  }

  bool apply() override {
    if (!level_) return true;
    int32_t level = 0;
    if (enabled_->isChecked()) {
      level = *level_ & ~kNamedBits;
      for (size_t bit = 0; bit < boxes_.size(); ++bit) level |= boxes_[bit]->isChecked() << bit;
    }
    if (level == *level_) return true;
    if (!logging_.setLevel(level)) return false;
    if (enabled_->isChecked()) data_.setOption(Option::kDefaultLogLevel, level);
    level_ = level;
    return true;
  }

 private:
  void addBoxes(QFormLayout& form) {
    enabled_ = new QCheckBox("E&nabled");
    enabled_->setObjectName("enabled");
    enabled_->setChecked(*level_ != 0);
    auto* group = new QGroupBox;
    group->setEnabled(*level_ != 0);
    connect(enabled_, &QCheckBox::toggled, group, &QWidget::setEnabled);
    auto* grid = new QGridLayout(group);
    const int32_t mask = *level_ ? *level_ : data_.getOption(Option::kDefaultLogLevel);
    for (const char* label : kLevels) {
      const int bit = boxes_.size();
      auto* box = boxes_.emplace_back(new QCheckBox(label));
      box->setObjectName(nameOfLabel(label));
      box->setChecked(mask >> bit & 1);
      grid->addWidget(box, bit % kBoxesInAColumn, bit / kBoxesInAColumn);
    }
    form.addRow(enabled_);
    form.addRow(group);
  }

  DataInterface& data_;
  LoggingInterface& logging_;
  std::optional<int32_t> level_;
  QCheckBox* enabled_ = nullptr;
  std::vector<QCheckBox*> boxes_;
};

}  // namespace

void addLoggingPage(IPropertySheetCallback& sheet, ScopeNode& node, LoggingInterface& logging) {
  sheet.AddPage(textOf(Text::kDebugLogLevel), new LoggingPage(node, logging));
}

}  // namespace snapin
