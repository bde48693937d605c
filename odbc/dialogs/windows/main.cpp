// odbcdialogs: shows the one window that a library asks for over the socket (../channel.h), and
// ends. Nobody starts it by hand.
#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <QCoreApplication>
#include <cstdio>
#include <cstring>
#include <thread>

#include "odbc/dialogs/windows/logon_dialogs.h"
#include "odbc/dialogs/windows/setup_sheet.h"
#include "widgets/application.h"
#include "widgets/message_box.h"

namespace odbc::dialogs {
namespace {

using Kind = Message::Kind;

// A display that takes the connection and then says nothing must not hold the application for ever.
constexpr unsigned kSecondsToReachDisplay = 30;

// This has a thread of its own, since the window's may be anywhere when the application dies.
[[noreturn]] void endWithSocket() {
  pollfd socket{kProgramSocket, POLLRDHUP};
  while (poll(&socket, 1, -1) < 0) continue;
  _exit(EXIT_SUCCESS);
}

Message askLibrary(const Message& message) {
  std::optional<Message> answer =
      send(kProgramSocket, message) ? receive(kProgramSocket) : std::nullopt;
  if (!answer) _exit(EXIT_SUCCESS);
  return std::move(*answer);
}

Fields prompt(void (&dialog)(client::LogonDialogParams&), std::string bytes) {
  const auto block = std::make_unique<client::LogonDialogParams>();
  if (bytes.size() != sizeof *block) return {};
  std::memcpy(static_cast<void*>(block.get()), bytes.data(), bytes.size());
  dialog(*block);
  std::memcpy(bytes.data(), block.get(), bytes.size());
  return {{field::kBlock, bytes}};
}

Fields showError(const Message& request) {
  using namespace widgets;
  const Answer answer = showMessage(nullptr, QString::fromStdString(request[field::kCaption]),
                                    QString::fromStdString(request[field::kText]), Sign::kWarning,
                                    Buttons::kOkCancel);
  return answer == Answer::kCancel ? Fields{{field::kCancelled, ""}} : Fields{};
}

Fields show(const Message& request) {
  switch (request.kind) {
    case Kind::kSetupSheet: runSetupSheet(request, askLibrary); return {};
    case Kind::kConnectDialog: return prompt(runConnectDialog, request[field::kBlock]);
    case Kind::kLdapDialog: return prompt(runLdapDialog, request[field::kBlock]);
    case Kind::kLogonDialog: return prompt(runLogonDialog, request[field::kBlock]);
    case Kind::kMessageBox: return showError(request);
    default: _exit(EXIT_FAILURE);
  }
}

}  // namespace
}  // namespace odbc::dialogs

int main() {
  using namespace odbc::dialogs;
  // A core file would hold passwords, and lie in the application's folder.
  const rlimit noCoreFile{0, 0};
  setrlimit(RLIMIT_CORE, &noCoreFile);
  // Nor may a browser that is started for the help keep the socket open.
  fcntl(kProgramSocket, F_SETFD, FD_CLOEXEC);

  const std::optional<Message> request = receive(kProgramSocket);
  if (!request) {
    std::fputs("odbcdialogs is started by the driver. To set up a data source, run dsnsetup.\n",
               stderr);
    return EXIT_FAILURE;
  }
  std::thread(endWithSocket).detach();

  alarm(kSecondsToReachDisplay);
  const auto application = widgets::startApplication("odbcdialogs");
  alarm(0);
  send(kProgramSocket, {Message::Kind::kClosed, show(*request)});
  _exit(EXIT_SUCCESS);
}
