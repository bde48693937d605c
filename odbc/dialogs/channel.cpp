// The application's signal handlers may interrupt any call here, so every one is resumed.
#include "odbc/dialogs/channel.h"

#include <sys/socket.h>

#include <cerrno>

namespace odbc::dialogs {
namespace {

constexpr uint32_t kLongestText = 1 << 24;

void append(std::string& bytes, uint32_t number) {
  bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

// Calls `transfer(done)` until it has moved `size` bytes.
bool transferAll(size_t size, auto transfer) {
  for (size_t done = 0; done < size;) {
    const ssize_t count = transfer(done);
    if (count > 0)
      done += count;
    else if (count == 0 || errno != EINTR)
      return false;
  }
  return true;
}

bool take(int socket, void* target, size_t size) {
  return transferAll(size, [&](size_t done) {
    return recv(socket, static_cast<char*>(target) + done, size - done, 0);
  });
}

bool take(int socket, std::string& text) {
  uint32_t length = 0;
  if (!take(socket, &length, sizeof length) || length > kLongestText) return false;
  text.resize(length);
  return take(socket, text.data(), length);
}

}  // namespace

std::string Message::operator[](const std::string& name) const {
  const auto found = fields.find(name);
  return found == fields.end() ? "" : found->second;
}

bool send(int socket, const Message& message) {
  std::string bytes;
  append(bytes, static_cast<uint32_t>(message.kind));
  append(bytes, message.fields.size());
  for (const auto& [name, value] : message.fields) {
    for (const std::string* text : {&name, &value}) {
      append(bytes, text->size());
      bytes += *text;
    }
  }
  return transferAll(bytes.size(), [&](size_t done) {
    return ::send(socket, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL);
  });
}

std::optional<Message> receive(int socket) {
  Message message{};
  uint32_t count = 0;
  if (!take(socket, &message.kind, sizeof message.kind) || !take(socket, &count, sizeof count))
    return std::nullopt;
  for (std::string name; count > 0; --count) {
    if (!take(socket, name) || !take(socket, message.fields[name])) return std::nullopt;
  }
  return message;
}

}  // namespace odbc::dialogs
