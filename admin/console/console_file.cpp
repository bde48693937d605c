// Any other INI file is neither read nor replaced: it is most likely a manager's configuration.
#include "admin/console/console_file.h"

#include <QByteArray>
#include <algorithm>
#include <stdexcept>

#include "platform/file.h"
#include "platform/ini_file.h"

namespace console {
namespace {

// Reads and writes the list of snap-ins as INI text with one section for each. isOfSnapIn() is the
// test both ways: reading refuses a file with another section, and writing refuses to replace one.
// The hexadecimal pair turns a record's bytes into text that fits on one line, and back.
bool isOfSnapIn(const platform::IniFile::Section& section) {
  return section.name.starts_with("SnapIn_");
}

}  // namespace

std::vector<SavedSnapIn> readConsoleFile(const std::string& path) {
  const auto file = platform::IniFile::parse(platform::readFile(path));
  const auto refuse = [&](size_t line) {
    throw std::runtime_error(path + " is no console file, or is damaged in line " +
                             std::to_string(line) + '.');
  };
  // One skipped line condemns the whole file, since a later save would drop what was skipped.
  if (file.firstSkippedLine()) refuse(file.firstSkippedLine());
  std::vector<SavedSnapIn> snapIns;
  for (const platform::IniFile::Section& section : file.sections()) {
    if (!isOfSnapIn(section)) refuse(section.line);
    // A missing key reads as empty, so a section without Name gives a snap-in that wasn't renamed.
    const auto value = [&](std::string_view key) {
      return section.find(key) ? *section.find(key) : "";
    };
    snapIns.push_back({value("Class"), value("Record"), value("Name")});
  }
  return snapIns;
}

void writeConsoleFile(const std::string& path, const std::vector<SavedSnapIn>& snapIns) {
  if (const auto old = platform::IniFile::read(path);
      old && !std::ranges::all_of(old->sections(), isOfSnapIn))
    throw std::runtime_error(path +
                             " holds other settings, and is not replaced by a console file.");
  std::string text = "; A console file. Open it with lfconsole.\n";
  for (size_t i = 0; i < snapIns.size(); ++i) {
    const auto& [classId, record, name] = snapIns[i];
    // Sections are numbered anew: once the first of three is removed, the others become SnapIn_0
    // and SnapIn_1.
    text += "\n[SnapIn_" + std::to_string(i) + "]\nClass=" + classId;
    text += "\nRecord=" + record + '\n';
    if (!name.empty()) text += "Name=" + name + '\n';
  }
  platform::replaceFile(path, text);
}

std::string toHexadecimal(std::string_view bytes) {
  return QByteArray(bytes.data(), bytes.size()).toHex().toStdString();
}

std::optional<std::string> fromHexadecimal(std::string_view text) {
  std::string bytes = QByteArray::fromHex({text.data(), qsizetype(text.size())}).toStdString();
  if (text.size() % 2 != 0 || bytes.size() != text.size() / 2) return std::nullopt;
  return bytes;
}

}  // namespace console
