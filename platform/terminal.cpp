// The line is edited here and not by the kernel. The kernel would cut a long line, and would turn
// the interrupt key into a signal that ends the application with the terminal's echo still off.
#include "platform/terminal.h"

#include "platform/text.h"

namespace platform {
namespace {

std::mutex conversations;

void require(int result) {
  if (result != 0) throw std::system_error(errno, std::generic_category(), "the terminal");
}

void removeLastCharacter(std::string& text) {
  while (text.size() > 1 && isUtf8Continuation(text.back())) text.pop_back();
  text.pop_back();
}

}  // namespace

Terminal::Terminal() : turn_(conversations), device_(File::open("/dev/tty", O_RDWR | O_NOCTTY)) {
  require(tcgetattr(device_.descriptor(), &settings_));
  termios keyByKey = settings_;
  keyByKey.c_lflag &= ~(ICANON | ECHO | ISIG);
  keyByKey.c_oflag |= OPOST | ONLCR;
  keyByKey.c_cc[VMIN] = 1;
  keyByKey.c_cc[VTIME] = 0;
  // What was typed ahead has been seen by everyone, and wasn't meant for us.
  require(tcsetattr(device_.descriptor(), TCSAFLUSH, &keyByKey));
}

Terminal::~Terminal() { tcsetattr(device_.descriptor(), TCSADRAIN, &settings_); }

void Terminal::writeLine(std::string_view text) { device_.write(std::string(text) + '\n'); }

std::optional<std::string> Terminal::ask(std::string_view question, Echo echo) {
  const auto show = [&](std::string_view text) {
    if (echo == Echo::kShown) device_.write(text);
  };
  device_.write(question);
  std::string line;
  for (char key; device_.read(&key, 1) == 1;) {
    const auto is = [&](int role) { return settings_.c_cc[role] == static_cast<cc_t>(key); };
    if (key == '\0') continue;  // also what the settings hold for a role that has no key
    if (is(VINTR) || is(VEOF)) break;
    if (key == '\n' || key == '\r') {
      writeLine("");
      return line;
    }
    if (is(VERASE) || is(VKILL) || key == '\b') {
      for (bool goesOn = true; goesOn && !line.empty(); goesOn = is(VKILL)) {
        removeLastCharacter(line);
        show("\b \b");
      }
    } else {
      line += key;
      show({&key, 1});
    }
  }
  writeLine("");
  return std::nullopt;
}

}  // namespace platform
