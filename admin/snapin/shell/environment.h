// What all managers of a process share: the files beside the library, the message library, the
// middleware client with its log, and the way to the user through the console.
#pragma once

#include <sstream>

#include "admin/client/errors.h"
#include "admin/console/interfaces.h"
#include "svclayer/config/attribute_list.h"

namespace snapin {

using widgets::Answer;
using widgets::Buttons;
using widgets::Sign;

inline constexpr char kSnapInVersion[] = "6.0.01.0250";

struct ModuleEnvironment {
  // Made at the first call.
  static const ModuleEnvironment& get();

  std::string folder;
  std::string messageLibraryPath;
  std::string iniPath;
  std::string helpFilePath;
  admin::Catalogue messages;         // has no texts if its library could not be loaded
  const char* failedCall = nullptr;  // in that case; it is traced once there is a log
};

// Starts the middleware client, unless it runs. It ends with the library.
bool initClient();

// The address of the snap-in's Qt resource ":/mmcsnapin/NAME", for a ResultView.
QString makeResUrl(const QString& name);

// ---- The trace ----

// One line of the client's log, written at the end of the statement with the snap-in's banner in
// front. Attributes are written as "id=value ", passwords as "********".
//   TraceStream(TraceStream::kError) << "Multiple KOS globals defined";
class TraceStream {
 public:
  enum Category : uint32_t { kError = 1, kInformation = 4 };
  explicit TraceStream(Category category) : category_(category) {}
  ~TraceStream();

  TraceStream& operator<<(const BREM_Attr* attribute);
  TraceStream& operator<<(const svclayer::AttributeList& attributes);
  TraceStream& operator<<(const QString& text) { return *this << text.toStdString(); }
  template <typename Value>
  TraceStream& operator<<(const Value& value) {
    line_ << std::scientific << value;
    return *this;
  }
  std::string text() const { return line_.str(); }

 private:
  Category category_;
  std::ostringstream line_;
};

// Traces a failure that no input should cause, as "Internal Error: AdminEngine(162).". Support
// knows these places by their numbers, which therefore stay when the code moves.
void traceInternalError(const char* source, int place);

// For developers: on standard error with QT_LOGGING_RULES=mmcsnapin.debug=true.
void writeDebugOutput(const char* text);

// ---- The user. Always come this way: the console may be one that only prints. ----

// A manager's console serves these functions from the first call to the second.
void attachConsole(console::IConsole& console);
void detachConsole(console::IConsole& console);

// The parent for a dialog: the dialog in front, else the console's window. May be null.
QWidget* dialogOwner();
// `preferred` is the button that Enter presses; by default the first.
Answer showMessage(const QString& caption, const QString& text, Sign sign,
                   Buttons buttons = Buttons::kOk, Answer preferred = Answer::kOk);
// Yes or No, with the warning sign.
bool confirm(const QString& caption, const QString& question, Answer preferred = Answer::kYes);
// These are modal, and true when accepted. The wizard takes its pages over.
bool runDialog(QDialog& dialog);
bool runWizard(const QString& title, std::vector<QWizardPage*> pages);
// `filters` is "Text (*.csv)|*.csv|...". Saving asks before it replaces a file. Empty when
// cancelled; `chosenFilter` counts from 0.
QString chooseFile(const QString& title, const QString& filters, bool toSave,
                   int* chosenFilter = nullptr);
// The window stays painted, and takes no input. `work` must touch no widget and show nothing.
void runInBackground(const std::function<void()>& work);
// Whether nobody may call that unasked just now: some `work` is being done there, or a menu is
// open, which would be greyed with the window.
bool isWaiting();

// Tells the user, and writes the trace.
void reportOutOfMemory();

// The door of every call from the console: no exception leaves it.
console::HRESULT guarded(const std::function<console::HRESULT()>& body);

}  // namespace snapin
