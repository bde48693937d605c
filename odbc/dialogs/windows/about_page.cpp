// The logo is a band of four icons that creeps upwards and comes round again.
#include "odbc/dialogs/windows/about_page.h"

#include <QDateTime>
#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QPainter>
#include <QTimer>

#include "odbc/base/version.h"
#include "odbc/dialogs/installer.h"
#include "widgets/forms.h"
#include "widgets/icons.h"

namespace odbc::dialogs {
namespace {

using namespace widgets;

constexpr char kNotice[] = "The ODBC driver of Tabulon.";
constexpr char kMakersNotice[] =
    "SQL on data files, inside the application's process.\nBuilt with the Lumenforge SDK.";

// It moves only while it can be seen.
class Logo : public QWidget {
 public:
  Logo() : timer_(new QTimer(this)) {
    setObjectName("logo");
    setFixedSize(kIconSize, kIconSize * kIconCount);
    connect(timer_, &QTimer::timeout, this, [this] {
      // The height is 4 icons of 32 pixels, 128 in all, so at 4 pixels a frame it is back at 0
      // after 32 frames, or 16 seconds.
      risen_ = (risen_ + kStep) % height();
      update();
    });
  }

 private:
  static constexpr const char* kIcons[] = {"x-office-spreadsheet", "folder-database",
                                           "application-sql", "folder-chart"};
  static constexpr int kIconCount = std::size(kIcons), kIconSize = 32, kStep = 4;
  static constexpr int kMillisecondsOfAFrame = 500;

  void showEvent(QShowEvent*) override { timer_->start(kMillisecondsOfAFrame); }
  void hideEvent(QHideEvent*) override { timer_->stop(); }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    // The band is painted twice and the widget's edges cut off the rest. With risen_ at 4 the
    // first icon lies at -4 and the fifth, which is the first again, at 124, where it fills the
    // gap at the bottom.
    for (int place = 0; place < 2 * kIconCount; ++place)
      icon(kIcons[place % kIconCount])
          .paint(&painter, 0, place * kIconSize - risen_, kIconSize, kIconSize);
  }

  QTimer* timer_;
  int risen_ = 0;
};

}  // namespace

// The page has no parent yet, so the caller must give it one or delete it. The maker's notice, and
// the logo if wanted, depend on the file's name alone; the version is built in, not read from the
// file.
PropertyPage* makeAboutPage(const QString& driverFile, bool hasLogo) {
  const QFileInfo file(driverFile);
  const bool isMakers = file.fileName() == kDriverFileName;
  auto* page = new PropertyPage;
  auto* columns = new QHBoxLayout(page);
  if (isMakers && hasLogo) {
    columns->addWidget(new Logo, 0, Qt::AlignTop);
    columns->addSpacing(page->fontMetrics().height() / 2);
  }
  auto* form = new QFormLayout;
  columns->addLayout(form);

  // For a missing file the name, date and size are blank: its time is invalid and gives an empty
  // text, and its size is 0.
  addRow(*form, "File Name:", "file name", plainLabel(file.exists() ? driverFile : ""));
  addRow(*form, "Version:", "version", plainLabel(kDriverVersion));
  // In UTC, so that the date doesn't depend on the time zone of the machine.
  addRow(*form, "File Date:", "file date",
         plainLabel(file.lastModified().toUTC().toString("MM/dd/yyyy")));
  addRow(*form, "File Size:", "file size",
         plainLabel(file.size() ? QString::number(file.size()) + " bytes" : ""));
  form->addItem(new QSpacerItem(0, page->fontMetrics().height() / 2));
  form->addRow(plainLabel(kNotice, "notice"));
  if (isMakers) form->addRow(plainLabel(kMakersNotice, "maker's notice"));
  return page;
}

}  // namespace odbc::dialogs
