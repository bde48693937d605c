// A tab widget cannot refuse a change of page, so a page that won't be left is turned back to.
#include "widgets/property_sheet.h"

#include <QDialogButtonBox>
#include <QPushButton>
#include <QScreen>
#include <QShortcut>
#include <QStyle>
#include <QTabWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "widgets/application.h"
#include "widgets/forms.h"

namespace widgets {

void PropertyPage::setModified(bool isModified) {
  isModified_ = isModified;
  if (sheet_) sheet_->updateApplyButton();
}

PropertySheet::PropertySheet(QWidget* parent, const QString& title)
    : QDialog(parent), tabs_(new QTabWidget) {
  setWindowTitle(title);
  tabs_->setObjectName("pages");
  tabs_->setUsesScrollButtons(false);
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(tabs_);
  QPushButton* ok = addOkCancel(*this, *layout);
  buttons_ = static_cast<QDialogButtonBox*>(ok->parentWidget());

  QPushButton* apply = buttons_->addButton(QDialogButtonBox::Apply);
  apply->setText("&Apply");
  apply->setObjectName("apply");
  connect(apply, &QPushButton::clicked, this, [this] { applyPages(); });
  connect(tabs_, &QTabWidget::currentChanged, this, [this](int index) { turnTo(index); });
  // The tab widget itself hears them only while the focus is on a page.
  for (const auto& [keys, step] :
       {std::pair(Qt::CTRL | Qt::Key_Tab, 1), {Qt::CTRL | Qt::SHIFT | Qt::Key_Tab, -1}})
    connect(new QShortcut(keys, this), &QShortcut::activated, this, [this, step = step] {
      tabs_->setCurrentIndex((tabs_->currentIndex() + step + tabs_->count()) % tabs_->count());
    });
}

void PropertySheet::addPage(const QString& title, PropertyPage* page) {
  page->sheet_ = this;
  pages_.push_back(page);
  const QSignalBlocker notYetShown(tabs_);
  tabs_->addTab(page, title);
  updateApplyButton();
}

QPushButton* PropertySheet::addButton(const QString& text, const QString& name,
                                      std::function<void()> action) {
  // Every style puts this role apart from the buttons that close the dialog.
  QPushButton* button = buttons_->addButton(text, QDialogButtonBox::ResetRole);
  button->setObjectName(name);
  // Some styles leave a long text no margin.
  button->setMinimumWidth(fontMetrics().horizontalAdvance(text) + 2 * fontMetrics().height());
  connect(button, &QPushButton::clicked, this, std::move(action));
  return button;
}

void PropertySheet::setHelp(std::function<void()> showHelp) {
  QPushButton* button = addButton("&Help", "help", std::move(showHelp));
  buttons_->addButton(button, QDialogButtonBox::HelpRole);
  connect(new QShortcut(Qt::Key_F1, this), &QShortcut::activated, button, &QPushButton::click);
}

bool PropertySheet::run() {
  turnTo(tabs_->currentIndex());
  // Qt leaves a third of the screen free. On a low one, lists would hide what they hold.
  adjustSize();
  const int wanted =
      layout()->hasHeightForWidth() ? layout()->totalHeightForWidth(width()) : sizeHint().height();
  const int room =
      screen()->availableGeometry().height() - style()->pixelMetric(QStyle::PM_TitleBarHeight);
  resize(width(), std::min(wanted, room));
  runInFront(*this);
  return wasApplied_;
}

void PropertySheet::accept() {
  if (applyPages()) QDialog::accept();
}

void PropertySheet::reject() {
  for (PropertyPage* page : pages_) page->cancel();
  QDialog::reject();
}

void PropertySheet::turnTo(int index) {
  if (index == front_ || index < 0) return;
  if (front_ >= 0 && !pages_[front_]->leave()) return tabs_->setCurrentIndex(front_);
  front_ = index;
  pages_[front_]->activate();
}

bool PropertySheet::applyPages() {
  if (front_ >= 0 && !pages_[front_]->leave()) return false;
  for (PropertyPage* page : pages_) {
    if (!page->apply()) {
      tabs_->setCurrentWidget(page);
      return false;
    }
    page->setModified(false);
  }
  return wasApplied_ = true;
}

void PropertySheet::updateApplyButton() {
  QPushButton* apply = buttons_->button(QDialogButtonBox::Apply);
  const bool isModified = std::ranges::any_of(pages_, &PropertyPage::isModified);
  // A disabled button hands the focus to the next one, which Enter would then press.
  if (!isModified && apply->hasFocus()) buttons_->button(QDialogButtonBox::Ok)->setFocus();
  apply->setEnabled(isModified);
}

}  // namespace widgets
