// The General page, and the sheet's buttons Test Connect and Help.
#include "odbc/dialogs/windows/setup_sheet.h"

#include <QApplication>
#include <QFormLayout>
#include <QLineEdit>
#include <QProcess>
#include <QPushButton>
#include <QUrl>

#include "odbc/client/data_source_attributes.h"
#include "odbc/dialogs/setup.h"
#include "odbc/dialogs/windows/about_page.h"
#include "odbc/dialogs/windows/choosers.h"
#include "odbc/dialogs/windows/driver_calls.h"
#include "platform/paths.h"
#include "widgets/forms.h"
#include "widgets/message_box.h"
#include "widgets/waiting.h"

namespace odbc::dialogs {
namespace {

using namespace widgets;

constexpr char kTitle[] = "Brightmoss Lumenforge SDK Local ODBC Driver Setup";
// Beyond what may be saved: a name that is too long is refused with the reason, not cut as it is
// pasted.
constexpr int kLongestTypedName = 1000;

// Since this runs at compile time, a keyword that isn't in the table fails to compile: reading
// through the end iterator is no constant expression.
consteval int longestValueOf(std::u16string_view keyword) {
  return std::ranges::find(client::kDataSourceAttributes, keyword,
                           [](const auto& row) { return row.keyword.longName; })
      ->longest;
}

// An InstallDir of "/opt/tabulon/" gives "/opt/tabulon/cfg/lfdm.ini". Without that setting nothing
// is proposed.
std::string proposedHost(const std::string& driver) {
  const std::string folder = componentSetting(driver, "InstallDir");
  return folder.empty() ? "" : platform::joinPath(folder, "cfg/lfdm.ini");
}

// A driver that is named by its path has no section to say so, but has its help in its own tree.
std::string helpRootOf(const std::string& driver) {
  if (!platform::isAbsolutePath(driver)) return componentSetting(driver, "HelpRootDirectory");
  // For "/opt/x/lib/driver.so" this starts from "/opt/x/lib/../share/tabulon/help".
  return platform::canonicalPath(
      platform::joinPath(platform::folderOf(driver), "../share/tabulon/help"));
}

void showHelp(QWidget& parent, const std::string& driver) {
  const std::string root = helpRootOf(driver);
  if (root.empty()) {
    showMessage(&parent, "Help System",
                "Unable to find Help System.  Please set HelpRootDirectory in the ODBCINST.INI for "
                "this ODBC Driver.");
    return;
  }
  // fromLocalFile() escapes what a path may contain but a URL may not. A query put into the path
  // would be escaped as well, so it is set separately.
  QUrl address = QUrl::fromLocalFile(
      QString::fromStdString(platform::joinPath(root, "wwhelp/wwhimpl/api.htm")));
  address.setQuery("context=devref&topic=localodbcgen&single=true");
  // Qt starts the same program, but doesn't hear that it has found no browser. It may run for as
  // long as the browser does, and so outlives the sheet.
  auto* opener = new QProcess(qApp);
  // The address is copied because the process reports back after showHelp() has returned. The
  // parent is only referenced, but it is also the context of both connections, so they end with
  // it.
  const auto sayWhere = [&parent, address] {
    showMessage(&parent, "Help System", "No browser has opened. The help is " + address.toString());
  };
  // A program that can't be started emits errorOccurred and never finished; one that runs but
  // finds no browser finishes with a status other than 0. Both need a handler.
  QObject::connect(opener, &QProcess::errorOccurred, &parent, sayWhere);
  QObject::connect(opener, &QProcess::finished, &parent, [sayWhere](int status) {
    if (status != 0) sayWhere();
  });
  // Nobody may be there to read, and the browser would stop at a full pipe.
  opener->setProcessChannelMode(QProcess::ForwardedChannels);
  opener->start("xdg-open", {address.toString()});
}

// Holds the data source as one message that begins as a copy of the request. The edits and the
// translator dialog overwrite only their own fields in it, so values without a field on the page
// still reach `save`.
class GeneralPage : public PropertyPage {
 public:
  // text() reads `values_`, so that member must stay declared before `translator_`.
  GeneralPage(const Message& request, std::function<Message(const Message&)> save)
      : values_{Message::Kind::kSave, request.fields},
        save_(std::move(save)),
        translator_{text(field::kStoredTranslatorName), text(field::kStoredTranslatorPath),
                    text(field::kStoredTranslatorOption).toUInt()} {
    // The proposal must be in `values_` before the edits are filled from it.
    if (values_["Host"].empty()) values_.fields["Host"] = proposedHost(values_[field::kDriver]);

    auto* form = new QFormLayout(this);
    QLineEdit* name = addEdit(*form, "&Data Source Name:", "data source name", text(field::kName),
                              kLongestTypedName);
    QLineEdit* description = addEdit(*form, "D&escription:", "description", text("Description"),
                                     longestValueOf(u"Description"));
    const auto [host, port, source] = addServiceFields(
        *form, {text("Host"), text("Port"), text("ServerDataSource")}, text(field::kDriver));
    QLineEdit* properties = addEdit(*form, "Custo&m Properties:", "custom properties",
                                    text("CustomProperties"), longestValueOf(u"CustomProperties"));
    edits_ = {{field::kName, name}, {"Description", description}, {"Host", host},
              {"Port", port},       {"ServerDataSource", source}, {"CustomProperties", properties}};
    // Connected only after the edits have their first texts, so filling them doesn't count as a
    // change.
    for (const auto& [keyword, edit] : edits_)
      connect(edit, &QLineEdit::textChanged, this, [this] { setModified(); });

    auto* translate = new QPushButton("&Translate...");
    translate->setObjectName("translate");
    // Otherwise Return in one of the edits could press this button.
    translate->setAutoDefault(false);
    connect(translate, &QPushButton::clicked, this, [this] { chooseTranslator(); });
    auto* lastRow = new QHBoxLayout;
    lastRow->addStretch();
    lastRow->addWidget(translate);
    form->addRow(lastRow);

    // A disabled name is still in `edits_`, so collect() passes it on like the others.
    if (request.has(field::kNameIsFixed)) disableRow(*name);
    firstEdit_ = name->isEnabled() ? name : description;
  }

  void activate() override {
    // The page counts as changed without any typing, so values that the request brought can be
    // saved as they are.
    setModified();
    firstEdit_->setFocus();
  }

  // Returns true only once the values are saved. A name that is taken leads to a question and,
  // after Yes, to a second try; any other answer is shown as an error.
  bool apply() override {
    // This is a copy, so the permission to replace that is added below goes with this attempt only
    // and doesn't linger in `values_`.
    Message values = collect(), answer;
    // Another setup may be at work on the file.
    const auto save = [&] { runInBackground(*this, [&] { answer = save_(values); }); };
    save();
    if (answer.kind == Message::Kind::kExistsAlready) {
      const QString question =
          "A data source \"" + text(field::kName) + "\" exists already. Replace its values?";
      // No is the default, so a hasty Return replaces nothing.
      if (showMessage(this, kTitle, question, Sign::kQuestion, Buttons::kYesNo, Answer::kNo) !=
          Answer::kYes)
        return false;
      // Not a statement without effect: indexing inserts the field with an empty value, and that
      // is all the second save adds.
      values.fields[field::kMayReplace];
      save();
    }
    if (answer.kind == Message::Kind::kSaved) return true;
    showMessage(this, "Error", QString::fromStdString(answer[field::kText]), Sign::kStop);
    return false;
  }

  // Tests what the edits hold now, saved or not. The string is built on the window's thread, since
  // collect() reads and may change widgets; only the connection runs in the background.
  void testConnect() {
    const std::string connectString = buildTestConnectString(values_[field::kDriver], collect());
    TestResult result;
    runInBackground(*this, [&] { result = runTestConnection(connectString); });
    for (const auto& [caption, complaint] : result.complaints) {
      // The parent is the sheet, because the button also works while another page is in front and
      // this one is hidden.
      showMessage(sheet(), QString::fromStdU16String(caption), QString::fromStdU16String(complaint),
                  Sign::kWarning, Buttons::kOkCancel);
    }
    showMessage(sheet(), kTitle,
                result.succeeded ? "Connection test was successful." : "Connection test failed.");
  }

 private:
  QString text(const char* name) const { return QString::fromStdString(values_[name]); }

  // odbc.ini keeps no blanks at the ends of a name or value, so the user sees them go here.
  const Message& collect() {
    for (const auto& [keyword, edit] : edits_) {
      // setText() emits textChanged, so it is called only when there is something to trim. "Survey
      // " becomes "Survey" in the edit as well as in the message.
      if (edit->text() != edit->text().trimmed()) edit->setText(edit->text().trimmed());
      values_.fields[keyword] = edit->text().toStdString();
    }
    return values_;
  }

  // Cancel changes nothing. Otherwise name, path and option are replaced together, so no part of
  // an earlier choice remains; "no translator" stores two empty texts and "0".
  void chooseTranslator() {
    const std::optional<Translator> chosen = selectTranslator(*this, translator_);
    if (!chosen) return;
    translator_ = *chosen;
    values_.fields[kTranslationName] = translator_.name.toStdString();
    values_.fields[kTranslationDll] = translator_.path.toStdString();
    values_.fields[kTranslationOption] = std::to_string(translator_.option);
    setModified();
  }

  Message values_;  // also those that aren't on the page
  // Called on a background thread by apply().
  const std::function<Message(const Message&)> save_;
  // The stored translator at first, then the last one chosen, with which the dialog opens again.
  Translator translator_;
  std::map<std::string, QLineEdit*> edits_;  // by keyword
  // The name, or the description when the name is fixed.
  QLineEdit* firstEdit_;
};

}  // namespace

void runSetupSheet(const Message& request, std::function<Message(const Message&)> save) {
  PropertySheet sheet(nullptr, kTitle);
  // The sheet takes ownership, and the lambdas below use the pointer only while the sheet exists.
  auto* general = new GeneralPage(request, std::move(save));
  sheet.addPage("General", general);
  sheet.addPage("About", makeAboutPage(QString::fromStdString(request[field::kDriverFile]),
                                       request.has(field::kHasLogo)));
  sheet.addButton("Test Connect", "test connect", [general] { general->testConnect(); });

  // `request` and `sheet` are captured by reference, which holds because run() returns only when
  // the sheet is closed.
  const auto help = [&] { showHelp(sheet, request[field::kDriver]); };
  sheet.setHelp(help);
  // With this policy a right click emits the signal below, so it opens the help.
  general->setContextMenuPolicy(Qt::CustomContextMenu);
  QObject::connect(general, &QWidget::customContextMenuRequested, help);
  sheet.run();
}

}  // namespace odbc::dialogs
