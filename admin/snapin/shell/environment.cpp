// The consoles of all managers lead to the same window, so any of them serves.
#include "admin/snapin/shell/environment.h"

#include <QApplication>
#include <QFileDialog>
#include <QLoggingCategory>
#include <QRegularExpression>
#include <QScopeGuard>

#include "admin/snapin/shell/texts.h"
#include "odbc/client/middleware/environment.h"
#include "platform/library.h"
#include "platform/paths.h"

namespace snapin {
namespace {

namespace middleware = odbc::middleware;

// The bare name is the fallback when no such file lies beside the snap-in's own library.
constexpr char kMessageLibrary[] = "liblfclamsg.so";

// These pointers are not owned. The console attached last is the one that serves, and after its
// detachConsole the one before it takes over.
std::vector<console::IConsole*> consoles;

// Throws when no console is attached, so the functions for the user below need attachConsole
// first; reportOutOfMemory asks beforehand.
console::IConsole& anyConsole() {
  if (consoles.empty()) throw std::logic_error("the snap-in has no console");
  return *consoles.back();
}

bool isPassword(uint32_t id) {
  return id == kBRSEC_ATTRIB_PWD || id == kBRSEC_ATTRIB_HPWD || id == kBRSEC_ATTRIB_DBPWD ||
         id == kBRSEC_ATTRIB_NEWPWD;
}

// A data source's properties may be a connection string.
QString withoutPasswords(QString text) {
  // A value in braces is tried first, with "}}" as a brace inside it, since it may hold
  // semicolons. "UID=a;PWD={x;}}y};DB=b" becomes "UID=a;PWD=********;DB=b"; the second alternative
  // alone would stop at the first semicolon and leave "}}y}" in the text.
  static const QRegularExpression password(
      R"(((?:pwd|password)\s*=)\s*(?:\{(?:[^}]|\}\})*\}|[^;]*))",
      QRegularExpression::CaseInsensitiveOption);
  return text.replace(password, "\\1********");
}

}  // namespace

const ModuleEnvironment& ModuleEnvironment::get() {
  static const ModuleEnvironment environment = [] {
    const std::string path = platform::ownLibraryPath();
    const std::string folder(platform::folderOf(path));
    const std::string stem = platform::joinPath(folder, platform::stemOf(path));
    const std::string beside = platform::joinPath(folder, kMessageLibrary);
    // The values must stand in the order in which the struct declares its members. The .ini and
    // .html paths are only put together from the library's folder and stem, and not looked up
    // here.
    ModuleEnvironment made{folder,
                           platform::isFile(beside) ? beside : kMessageLibrary,
                           stem + ".ini",
                           stem + ".html",
                           {}};
    const auto errors = svclayer::makeErrorStack();
    if (!made.messages.load(made.messageLibraryPath, errors.get())) {
      // The stack tells which step failed: a record from MSGWICU_Create names that call, and
      // without one it is MSGWICU_Init. The name is only kept, as a TraceStream drops its line
      // while there is no middleware environment.
      const bool lacksHandle = std::ranges::count(admin::takeErrors(errors.get()), "MSGWICU_Create",
                                                  &admin::ErrorRecord::function) > 0;
      made.failedCall = lacksHandle ? "MSGWICU_Create" : "MSGWICU_Init";
    }
    return made;
  }();
  return environment;
}

// The static object calls CQTerm at its destruction, but only after a successful start. A failed
// start is not remembered, so the next call tries again.
bool initClient() {
  static struct Client {
    ~Client() {
      if (isStarted) middleware::CQTerm();
    }
    bool isStarted = false;
  } client;
  if (client.isStarted) return true;
  const ModuleEnvironment& files = ModuleEnvironment::get();
  client.isStarted =
      succeeded(middleware::CQInit({files.messageLibraryPath, files.folder, files.iniPath}));
  // This has to follow CQInit, or the line could not reach the log.
  if (files.failedCall) TraceStream(TraceStream::kError) << files.failedCall << "() failed";
  return client.isStarted;
}

QString makeResUrl(const QString& name) { return "res://mmcsnapin/" + name; }

// ---- The trace ----

TraceStream::~TraceStream() {
  // The values of Category are passed on as log levels, so the two enumerations must agree.
  const auto level = static_cast<middleware::LogLevel>(category_);
  if (middleware::environment)
    middleware::CCU_Log(level, {}, "MMCSNAPIN Version " + (kSnapInVersion + ("): " + line_.str())));
}

// Null adds nothing. An integer 3 with the id 7, if that is no password, gives "7=3 ", and a type
// that is not listed gives only the id, "=" and the space.
TraceStream& TraceStream::operator<<(const BREM_Attr* attribute) {
  if (!attribute) return *this;
  *this << attribute->id << '=';
  // This comes before the switch, so that the value of a password is not read, whatever its type.
  if (isPassword(attribute->id)) return *this << "******** ";
  switch (attribute->type) {
    case kBREM_TYPE_INTEGER:
    case kBREM_TYPE_BOOLEAN:
    case kBREM_TYPE_TIME: *this << BREM_Attr_GetInteger(attribute); break;
    case kBREM_TYPE_STRING: *this << withoutPasswords(BREM_Attr_GetString(attribute)); break;
    case kBREM_TYPE_BINARY: *this << "<...>"; break;
    case kBREM_TYPE_DOUBLE: *this << BREM_Attr_GetDouble(attribute);
  }
  return *this << ' ';
}

TraceStream& TraceStream::operator<<(const svclayer::AttributeList& attributes) {
  for (const BREM_Attr* attribute : attributes) *this << attribute;
  return *this;
}

void traceInternalError(const char* source, int place) {
  TraceStream(TraceStream::kError) << "Internal Error: " << source << '(' << place << ").";
}

void writeDebugOutput(const char* text) {
  // The threshold QtInfoMsg keeps debug output off until a logging rule enables it.
  static const QLoggingCategory category("mmcsnapin", QtInfoMsg);
  qCDebug(category, "%s", text);
}

// ---- The user ----

void attachConsole(console::IConsole& console) { consoles.push_back(&console); }
void detachConsole(console::IConsole& console) { std::erase(consoles, &console); }

// A modal dialog is preferred, so that a message raised from it lies above it. Only without one is
// a console needed.
QWidget* dialogOwner() {
  if (QWidget* dialog = QApplication::activeModalWidget()) return dialog;
  return anyConsole().GetMainWindow();
}

Answer showMessage(const QString& caption, const QString& text, Sign sign, Buttons buttons,
                   Answer preferred) {
  return anyConsole().MessageBox(text, caption, sign, buttons, preferred);
}

bool confirm(const QString& caption, const QString& question, Answer preferred) {
  return showMessage(caption, question, Sign::kWarning, Buttons::kYesNo, preferred) == Answer::kYes;
}

bool runDialog(QDialog& dialog) { return anyConsole().RunDialog(dialog); }

bool runWizard(const QString& title, std::vector<QWizardPage*> pages) {
  return anyConsole().RunWizard(title, std::move(pages));
}

QString chooseFile(const QString& title, const QString& filters, bool toSave, int* chosenFilter) {
  // Of "Text(*.csv;*.txt)|*.csv;*.txt" Qt wants "Text (*.csv *.txt)".
  const QStringList parts = filters.split('|');
  QStringList choices;
  // The parts are pairs of a label and its patterns; a last part without a partner is ignored. The
  // label is cut at its last "(*" and the patterns are added anew, so "All|*.*", which has no
  // bracket, becomes "All (*)".
  for (qsizetype i = 0; i + 1 < parts.size(); i += 2)
    choices << parts[i].left(parts[i].lastIndexOf("(*")).trimmed() + " (" +
                   QString(parts[i + 1]).replace(';', ' ').replace("*.*", "*") + ')';
  QFileDialog dialog(dialogOwner(), title);
  dialog.setNameFilters(choices);
  dialog.setAcceptMode(toSave ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog.setFileMode(toSave ? QFileDialog::AnyFile : QFileDialog::ExistingFile);
  // A file without the filter's ending would not be listed the next time.
  const auto proposeEnding = [&dialog](const QString& choice) {
    // Only the first ending counts: "Text (*.csv *.txt)" proposes "csv". "All (*)" does not match,
    // which leaves the suffix empty, and Qt then adds none.
    static const QRegularExpression ending(R"(\(\*\.(\w+))");
    dialog.setDefaultSuffix(ending.match(choice).captured(1));
  };
  if (toSave) {
    // Qt signals only a filter that the user selects, so the one shown at the start is proposed
    // here.
    proposeEnding(choices.value(0));
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, proposeEnding);
  }
  if (!runDialog(dialog)) return {};
  // The choices keep the order of `filters`, so the index fits the caller's pairs. It is left
  // untouched when the user cancels.
  if (chosenFilter) *chosenFilter = choices.indexOf(dialog.selectedNameFilter());
  return dialog.selectedFiles().value(0);
}

namespace {
// It is a count and not a flag, so that isWaiting stays true when one of two nested calls ends.
int waitingCalls = 0;
}

void runInBackground(const std::function<void()>& work) {
  ++waitingCalls;
  // The guard lowers the count even when the call throws; otherwise isWaiting would stay true for
  // good.
  const QScopeGuard done([] { --waitingCalls; });
  anyConsole().RunInBackground(work);
}

bool isWaiting() { return waitingCalls > 0 || QApplication::activePopupWidget(); }

void reportOutOfMemory() {
  constexpr char kText[] = "Memory allocation failure";
  TraceStream(TraceStream::kError) << kText;
  // Without a console showMessage would throw, so then there is only the trace.
  if (!consoles.empty()) showMessage("Lumenforge SDK Manager Local", kText, Sign::kStop);
}

// The inner block turns a failure of the body into a report, and the outer one catches what the
// report itself throws, for instance when no console is attached. std::bad_alloc must be caught
// before std::exception, its base, or it would end as E_UNEXPECTED.
console::HRESULT guarded(const std::function<console::HRESULT()>& body) {
  try {
    try {
      return body();
    } catch (const std::bad_alloc&) {
      reportOutOfMemory();
      return console::E_OUTOFMEMORY;
    } catch (const std::exception& error) {
      TraceStream(TraceStream::kError) << "Internal Error: " << error.what();
      showMessage(textOf(Text::kManager), error.what(), Sign::kStop);
    }
  } catch (const std::exception&) {
    // The report itself has failed.
  }
  return console::E_UNEXPECTED;
}

}  // namespace snapin
