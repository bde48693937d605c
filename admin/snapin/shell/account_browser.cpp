// "Add Users". Listing a domain's accounts may take long, so a worker does it. The worker has the
// agent's session to itself, since the dialog is modal; it touches no widget, and hands its answer
// to the window's thread. Whoever stops it cancels its request and waits.
#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>
#include <QTreeWidget>
#include <thread>

#include "admin/snapin/shell/attribute_dialogs.h"
#include "admin/snapin/shell/data_interface.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/pages.h"
#include "admin/snapin/shell/texts.h"
#include "widgets/forms.h"
#include "widgets/waiting.h"

namespace snapin {
namespace {

using admin::AdminVerb;

constexpr int32_t kSystemWithDomains = 1;

class AccountBrowser : public QDialog {
 public:
  AccountBrowser(AccountSource& source, bool allowsSeveral)
      : QDialog(dialogOwner()), source_(source) {
    setWindowTitle("Add Users");
    auto* layout = new QVBoxLayout(this);
    if (source.hasDomains) addDomains(*layout);
    if (allowsSeveral) table_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    status_->setAlignment(Qt::AlignCenter);
    status_->setForegroundRole(QPalette::PlaceholderText);
    stack_->addWidget(status_);
    stack_->addWidget(table_);
    layout->addWidget(stack_);
    QPushButton* ok = widgets::addOkCancel(*this, *layout);
    ok->setEnabled(false);
    connect(table_, &QTreeWidget::itemSelectionChanged, ok,
            [this, ok] { ok->setEnabled(!table_->selectedItems().empty()); });
    connect(table_, &QTreeWidget::itemDoubleClicked, this, &QDialog::accept);
    resize(24 * fontMetrics().height(), 24 * fontMetrics().height());
    fill();
  }
  ~AccountBrowser() override { stopWorker(); }

  AttributeList selection() const {
    AttributeList names;
    for (int row = 0; row < table_->topLevelItemCount(); ++row)
      if (const QTreeWidgetItem* item = table_->topLevelItem(row); item->isSelected())
        names.add(item->data(0, Qt::UserRole).toUInt(), item->text(0).toStdString());
    return names;
  }

  void done(int result) override {
    stopWorker();
    QDialog::done(result);
  }

 private:
  void addDomains(QBoxLayout& layout) {
    AttributeList answer;
    Diagnostics diagnostics;
    runInBackground([&] { source_.ask(AdminVerb::ListDomains, {}, answer, diagnostics); });
    diagnostics.doModal();
    auto* domains = new QComboBox;
    for (const BREM_Attr* name : answer) domains->addItem(BREM_Attr_GetString(name));
    domains->model()->sort(0);
    domains->setCurrentIndex(0);
    domain_ = domains->currentText().toStdString();
    auto* form = new QFormLayout;
    layout.addLayout(form);
    widgets::addRow(*form, "&Domain:", "domain", domains);
    connect(domains, &QComboBox::currentTextChanged, this, [this](const QString& domain) {
      stopWorker();
      domain_ = domain.toStdString();
      fill();
    });
  }

  void fill() {
    table_->clear();
    if (domain_.empty()) return;
    const auto known = source_.namesByDomain.find(domain_);
    if (known == source_.namesByDomain.end()) return startWorker();
    for (const BREM_Attr* name : known->second) {
      const Text type = name->id == kBREM_OSATTRIB_USER ? Text::kUser : Text::kGroup;
      (new QTreeWidgetItem(table_, {BREM_Attr_GetString(name), textOf(type)}))
          ->setData(0, Qt::UserRole, name->id);
    }
    table_->sortItems(0, Qt::AscendingOrder);
    stack_->setCurrentWidget(table_);
    // Whoever steps through the domains by key stays there.
    if (!source_.hasDomains) table_->setFocus();
  }

  void startWorker() {
    status_->setText(textOf(Text::kWorking));
    stack_->setCurrentWidget(status_);
    worker_ = std::jthread([this, domain = domain_](std::stop_token stop) {
      AttributeList names;
      Diagnostics diagnostics;
      const auto ask = [&](AdminVerb verb) {
        if (!stop.stop_requested() && diagnostics.isEmpty())
          source_.ask(verb, domain, names, diagnostics);
      };
      if (source_.accounts != Accounts::kUsers) ask(AdminVerb::ListGroups);
      if (source_.accounts != Accounts::kGroups) ask(AdminVerb::ListUsers);
      // Qt drops the call if the dialog has gone by then.
      QMetaObject::invokeMethod(
          this, [=, this] { stop.stop_requested() ? void() : receive(names, diagnostics); },
          Qt::QueuedConnection);
    });
  }

  void receive(const AttributeList& names, const Diagnostics& diagnostics) {
    worker_.join();
    if (!diagnostics.isEmpty()) {
      status_->setText("The accounts could not be listed.");
      return diagnostics.doModal();
    }
    source_.namesByDomain[domain_] = names;
    fill();
  }

  void stopWorker() {
    if (!worker_.joinable()) return;
    const widgets::WaitCursor waiting;
    status_->setText(textOf(Text::kCanceling));
    status_->repaint();
    worker_.request_stop();
    source_.cancel();
    worker_.join();
  }

  AccountSource& source_;
  std::string domain_ = "localhost";
  QStackedWidget* stack_ = new QStackedWidget;
  QLabel* status_ = widgets::plainLabel({}, "status");
  QTreeWidget* table_ = makeTable("accounts", {textOf(Text::kName), textOf(Text::kType)});
  std::jthread worker_;
};

}  // namespace

AccountSource AccountSource::ofAgent(DataInterface& data, Accounts accounts) {
  // Made here, since making it may show a dialog.
  const admin::BRADMCLT_Admin& handle = data.getAdminHandle().getHandle();
  const auto ask = [&](AdminVerb verb, const std::string& domain, AttributeList& names,
                       Diagnostics& diagnostics) {
    AttributeList request;
    if (!domain.empty()) request.add(kBREM_OSATTRIB_DOMAIN, domain);
    diagnostics.check(data.executeSubVerb(verb, request, names), handle);
  };
  return {accounts, data.getAgentOsType() == kSystemWithDomains, ask,
          [&handle] { odbc::middleware::CQCancel(handle.connection); }};
}

std::optional<AttributeList> browseUsers(DataInterface& data, bool allowsSeveral,
                                         Accounts accounts) {
  AccountSource source = AccountSource::ofAgent(data, accounts);
  return browseUsers(source, allowsSeveral);
}

std::optional<AttributeList> browseUsers(AccountSource& source, bool allowsSeveral) {
  AccountBrowser dialog(source, allowsSeveral);
  if (!runDialog(dialog) || dialog.selection().empty()) return std::nullopt;
  return dialog.selection();
}

}  // namespace snapin
