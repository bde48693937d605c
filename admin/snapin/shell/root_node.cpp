// The root, the wizard's page, the page General and the three internal ones.
#include "admin/snapin/shell/root_node.h"

#include <QCheckBox>
#include <QDir>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>

#include "admin/snapin/shell/data_interface.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/pages.h"
#include "admin/snapin/shell/texts.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "svclayer/config/service_places.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

bool isOffline(const DataInterface& data) {
  return data.getManagerKind() == ManagerKind::kOffline ||
         data.getManagerKind() == ManagerKind::kOfflinePlaceholder;
}

NodeKind kindOfRoot(const DataInterface& data) {
  if (data.getManagerKind() == ManagerKind::kNone) return kUnconfiguredRootKind;
  return isOffline(data) ? kOfflineRootKind : kAgentRootKind;
}

QString nameOfRoot(const DataInterface& data) {
  if (data.getManagerKind() == ManagerKind::kNone) return {};
  if (isOffline(data)) return textOf(Text::kOfflineManagerName, {data.getConfigFile()});
  if (data.getManagerKind() != ManagerKind::kRemote) return textOf(Text::kLocalManagerName);
  return textOf(Text::kRemoteManagerName,
                {data.isSecure() ? "ssl" : "tcp", data.getHost(), data.getPort()});
}

bool isReadableFile(const std::string& path) {
  return platform::isFile(path) && platform::File::tryOpen(path);
}

// Where an agent on the network is.
struct AgentFields {
  AgentFields(QFormLayout& form, const QString& hostText, int portNumber, bool isSecure)
      : host(widgets::addEdit(form, "&Host:", "host", hostText, INT32_MAX)) {
    port->setRange(1, svclayer::kHighestPort);
    port->setValue(portNumber);
    widgets::addRow(form, "TCP &Port:", "port", port);
    secure->setObjectName("tls");
    secure->setChecked(isSecure);
    form.addRow(QString(), secure);
  }

  // False, and nothing changed, for a host that is too long.
  bool store(DataInterface& data) const {
    if (!data.setHost(host->text().trimmed().toStdString())) return false;
    data.setPort(std::to_string(port->value()));
    data.setSecure(secure->isChecked());
    return true;
  }

  QLineEdit* host;
  QSpinBox* port = new QSpinBox;
  QCheckBox* secure = new QCheckBox("Encrypt with &TLS");
};

constexpr char kTooLong[] = "This is too long to be kept in a console file.";

class AddManagerPage : public WizardPage {
 public:
  explicit AddManagerPage(DataInterface& data)
      : WizardPage("Manager",
                   "Choose what to administer, and say where it is.\n"
                   "Click Finish to complete the wizard."),
        data_(data) {
    constexpr int kUsualPort = 7430;
    auto* layout = new QVBoxLayout(this);
    const auto addKind = [&](const QString& text, const char* name) {
      auto* button = new QRadioButton(text);
      button->setObjectName(name);
      layout->addWidget(button);
      connect(button, &QRadioButton::toggled, this, [this] { followKind(); });
      return button;
    };
    local_ = addKind("&Local manager: the Agent of a configuration file on this computer", "local");
    remote_ = addKind("&Remote manager: an Agent on the network", "remote");
    QRadioButton* offline = addKind("&Offline configuration: a file, without an Agent", "offline");
    layout->addSpacing(fontMetrics().height() / 2);

    form_ = new QFormLayout;
    layout->addLayout(form_);
    file_ =
        widgets::addEdit(*form_, "Configuration &File:", "file",
                         fromUtf8(data.getInstallerConfigFile()), INT32_MAX, [](QLineEdit& edit) {
                           const QString path = chooseFile(textOf(Text::kSelectConfigurationFile),
                                                           textOf(Text::kIniFileFilter), false);
                           if (!path.isEmpty()) edit.setText(path);
                         });
    agent_.emplace(*form_, textOf(Text::kLocalhost), kUsualPort, false);
    for (QLineEdit* edit : {file_, agent_->host})
      connect(edit, &QLineEdit::textChanged, this, &QWizardPage::completeChanged);
    offline->setChecked(true);
  }

  bool isComplete() const override { return !needed()->text().trimmed().isEmpty(); }

  bool validatePage() override {
    const bool isRemote = remote_->isChecked();
    const std::string text = absoluteFile().toStdString();
    const QString caption = textOf(Text::kAddManager);
    needed()->setFocus();
    if (!isRemote && !isReadableFile(text)) {
      showMessage(caption,
                  withInserts("There is no configuration file at \"%1\" that could be read.\n\n"
                              "The program make_manager makes a first one.",
                              {text}),
                  Sign::kStop);
      return false;
    }
    if (!(isRemote ? agent_->store(data_) : data_.setConfigFile(text))) {
      showMessage(caption, kTooLong, Sign::kStop);
      return false;
    }
    if (!isRemote) data_.setSecure(false);
    data_.setManagerKind(isRemote              ? ManagerKind::kRemote
                         : local_->isChecked() ? ManagerKind::kLocal
                                               : ManagerKind::kOffline);
    return true;
  }

 private:
  QLineEdit* needed() const { return remote_->isChecked() ? agent_->host : file_; }
  QString absoluteFile() const { return QDir::cleanPath(QDir().absoluteFilePath(file_->text())); }

  // The first row is for a file, the others for a remote manager.
  void followKind() {
    for (int row = 0; row < form_->rowCount(); ++row)
      for (const auto role : {QFormLayout::LabelRole, QFormLayout::FieldRole})
        if (QLayoutItem* item = form_->itemAt(row, role); item && item->widget())
          item->widget()->setEnabled((row > 0) == remote_->isChecked());
    file_->setEnabled(!remote_->isChecked());
    findChild<QWidget*>("browse file")->setEnabled(!remote_->isChecked());
    Q_EMIT completeChanged();
  }

  DataInterface& data_;
  QRadioButton* local_;
  QRadioButton* remote_;
  QFormLayout* form_;
  QLineEdit* file_;
  std::optional<AgentFields> agent_;
};

// A remote manager that isn't connected may have a wrong address, so that can be changed.
class RootPage : public NodePage {
 public:
  explicit RootPage(RootNode& root) : NodePage(&root), root_(root) {
    const DataInterface& data = root.data();
    const bool isRemote = data.getManagerKind() == ManagerKind::kRemote;
    auto* form = new QFormLayout(this);
    QLabel* caption = widgets::plainLabel(isOffline(data) ? "Offline Configuration"
                                          : isRemote      ? "Remote Manager"
                                                          : "Local Manager",
                                          "caption");
    QFont bold = font();
    bold.setBold(true);
    caption->setFont(bold);
    form->addRow(caption);
    if (isRemote && !data.isConnected()) {
      agent_.emplace(*form, fromUtf8(data.getHost()), fromUtf8(data.getPort()).toInt(),
                     data.isSecure());
      form->addRow(widgets::plainLabel("Connect then uses this address."));
      watchFields();
      return;
    }
    if (!isOffline(data)) {
      addReadOnly(*form, "&Host:", "host", fromUtf8(data.getHost()));
      addReadOnly(*form, "A&ddress:", "address", fromUtf8(data.getHostAddress()));
      addReadOnly(*form, "TCP &Port:", "port", fromUtf8(data.getPort()));
    }
    if (!isRemote)
      addReadOnly(*form, isOffline(data) ? "&Configuration File:" : "&Configuration:", "file",
                  fromUtf8(data.getConfigFile()));
  }

  bool apply() override {
    if (!isModified()) return true;
    DataInterface& data = root_.data();
    const bool isNamedByUser = root_.getDisplayName() != nameOfRoot(data);
    const bool isStored = !agent_->host->text().trimmed().isEmpty() && agent_->store(data);
    if (!isStored) {
      showMessage(textOf(Text::kManager),
                  agent_->host->text().trimmed().isEmpty() ? "The host is missing." : kTooLong,
                  Sign::kStop);
      agent_->host->setFocus();
      return false;
    }
    if (!isNamedByUser) root_.setDisplayName(nameOfRoot(data));
    root_.updateScopeItem();
    data.getConfigurationNode()->refresh();
    return true;
  }

 private:
  RootNode& root_;
  std::optional<AgentFields> agent_;
};

// A page of options, filled by its maker.
class OptionsPage : public NodePage {
 public:
  explicit OptionsPage(RootNode& root) : NodePage(&root), data_(root.data()) {}

  void addSwitch(const QString& text, const QString& name, Option option) {
    auto* box = new QCheckBox(text);
    box->setObjectName(name);
    box->setChecked(data_.getOption(option));
    form_->addRow(box);
    bind(option, [box] { return box->isChecked(); });
    connect(box, &QCheckBox::toggled, this, [this] { setModified(); });
  }

  QSpinBox* addNumber(const QString& label, const QString& name, int value) {
    auto* number = new QSpinBox;
    number->setRange(0, INT32_MAX);
    number->setValue(value);
    widgets::addRow(*form_, label, name, number);
    connect(number, &QSpinBox::valueChanged, this, [this] { setModified(); });
    return number;
  }

  QSpinBox* addNumber(const QString& label, const QString& name, Option option) {
    QSpinBox* number = addNumber(label, name, data_.getOption(option));
    bind(option, [number] { return number->value(); });
    return number;
  }

  void addPreloadLevel() {
    auto* slider = new QSlider(Qt::Horizontal);
    slider->setObjectName("preload level");
    slider->setRange(2, 5);
    slider->setPageStep(1);
    slider->setTickPosition(QSlider::TicksBelow);
    slider->setValue(data_.getOption(Option::kPreloadLevel));
    auto* label = new QLabel("&Preload Level:");
    label->setBuddy(slider);
    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("service"));
    row->addWidget(slider);
    row->addWidget(new QLabel("statements"));
    form_->addRow(label, row);
    bind(Option::kPreloadLevel, [slider] { return slider->value(); });
    connect(slider, &QSlider::valueChanged, this, [this] { setModified(); });
  }

  bool apply() override {
    for (const auto& [option, value] : fields_)
      if (value() != data_.getOption(option)) data_.setOption(option, value());
    return true;
  }

 private:
  void bind(Option option, std::function<int32_t()> value) { fields_.emplace_back(option, value); }

  DataInterface& data_;
  QFormLayout* form_ = new QFormLayout(this);
  std::vector<std::pair<Option, std::function<int32_t()>>> fields_;
};

void addInternalPages(IPropertySheetCallback& sheet, RootNode& root) {
  auto* monitor = new OptionsPage(root);
  monitor->addSwitch("&Optimize GUI Refresh", "optimize refresh", Option::kOptimizeRefresh);
  monitor->addSwitch("Refresh &Children", "refresh children", Option::kRefreshChildren);
  monitor->addSwitch("Refresh &Icon", "refresh icon", Option::kRefreshIcon);
  monitor->addPreloadLevel();
  sheet.AddPage("Monitor Engine", monitor);

  auto* management = new OptionsPage(root);
  management->addNumber("&Wait after Service update:", "wait", Option::kWaitAfterUpdate)
      ->setSuffix(" ms");
  sheet.AddPage("Management Engine", management);

  constexpr int kFilteredBlockSize = 4096;
  auto* trace = new OptionsPage(root);
  trace->addNumber("&Block size:", "block size", Option::kEventBlockSize);
  widgets::disableRow(
      *trace->addNumber("Filtered block size:", "filtered block size", kFilteredBlockSize));
  sheet.AddPage("Event Trace Engine", trace);
}

}  // namespace

RootNode::RootNode(DataInterface& data) : ScopeNode(nameOfRoot(data), kindOfRoot(data), data) {}

QString RootNode::getTypeText() { return textOf(Text::kManager); }

void RootNode::onExpand() { insertChild(data().getConfigurationNode()); }

void RootNode::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  verbs.SetVerbState(MMC_VERB_RENAME, true);
  verbs.SetVerbState(MMC_VERB_PROPERTIES, true);
}

HRESULT RootNode::onRename(const QString& name) {
  if (name.trimmed().isEmpty()) return S_FALSE;
  setDisplayName(name);
  return S_OK;
}

HRESULT RootNode::queryPagesFor() {
  if (kind() != kUnconfiguredRootKind) return S_OK;
  if (data().isSettingEnabled("CreateLocalMscForInstaller"))
    data().setManagerKind(ManagerKind::kLocalPlaceholder);
  else if (data().isSettingEnabled("CreateOfflineMscForInstaller"))
    data().setManagerKind(ManagerKind::kOfflinePlaceholder);
  return data().getManagerKind() == ManagerKind::kNone ? S_OK : S_FALSE;
}

void RootNode::createPropertyPages(IPropertySheetCallback& sheet) {
  if (kind() == kUnconfiguredRootKind) {
    sheet.SetTitle(textOf(Text::kAddManager));
    return sheet.AddWizardPage(new AddManagerPage(data()));
  }
  sheet.AddPage(textOf(Text::kGeneral), new RootPage(*this));
  if (data().isSettingEnabled("ShowInternalProperties")) addInternalPages(sheet, *this);
}

}  // namespace snapin
