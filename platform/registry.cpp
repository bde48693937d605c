// The registry store's files. A change takes a lock file, edits the text and renames it into place,
// so readers need no lock. The key SOFTWARE\Example with the number 80, the text "100% sure" and an
// unnamed value is
//
//   [\SOFTWARE\Example\]
//   Width=dword:80
//   Title=100%25 sure
//   @=text
#include "platform/registry.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>

#include "platform/digits.h"
#include "platform/file.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace platform {
namespace {

// How long a change waits for the lock before it throws ETIMEDOUT.
constexpr std::chrono::seconds kPatience(10);
constexpr std::string_view kNumberPrefix = "dword:";
constexpr std::string_view kUnnamedValue = "@";

std::string fileOf(RegistryRoot root) {
  // The root's number picks the name, so the order here has to follow the enum's.
  constexpr const char* kNames[] = {"local_machine.ini", "current_user.ini", "current_config.ini"};
  // A folder from TABULON_REGISTRY is used as it stands. Otherwise "tabulon/registry" is added:
  // with only HOME=/home/ann set, the current user's file is
  // /home/ann/.config/tabulon/registry/current_user.ini.
  std::string folder = environmentValue("TABULON_REGISTRY");
  if (folder.empty()) {
    folder = root == RegistryRoot::kLocalMachine ? "/etc" : environmentValue("XDG_CONFIG_HOME");
    if (folder.empty()) folder = environmentValue("HOME") + "/.config";
    folder = joinPath(folder, "tabulon/registry");
  }
  return joinPath(folder, kNames[static_cast<int>(root)]);
}

// `special` are the characters that have a meaning where the text will stand.
std::string escape(std::string_view text, std::string_view special) {
  std::string escaped;
  for (size_t i = 0; i < text.size(); ++i) {
    // Unsigned, since the bytes of UTF-8 letters could be negative as `char`, and would then count
    // as control characters.
    const unsigned char byte = text[i];
    const bool outerBlank = byte == ' ' && (i == 0 || i + 1 == text.size());
    // The "%" itself has to be coded, or `unescape` would turn a text such as "%41" into "A".
    if (byte < ' ' || byte == '%' || outerBlank || special.find(byte) != special.npos) {
      escaped += {'%', hexDigit(byte >> 4), hexDigit(byte)};
    } else {
      escaped += byte;
    }
  }
  return escaped;
}

std::string unescape(std::string_view text) {
  std::string plain;
  for (const char *at = text.begin(), *end = text.end(); at < end; ++at) {
    unsigned char byte = *at;
    // A "%" without two hexadecimal digits behind it stands for itself, so "50% off" stays whole.
    // What has been decoded isn't looked at again: "%2541" gives "%41", not "A".
    if (unsigned char coded = 0;
        byte == '%' && end - at > 2 && std::from_chars(at + 1, at + 3, coded, 16).ptr == at + 3) {
      byte = coded;
      at += 2;
    }
    plain += byte;
  }
  return plain;
}

std::string entryName(std::string_view name) {
  // "@" is among the coded characters, so a value that is really named "@" is stored as "%40" and
  // can't be taken for the unnamed one.
  return name.empty() ? std::string(kUnnamedValue) : escape(name, "=;#[@");
}

IniFile readStore(const std::string& file) { return IniFile::read(file).value_or(IniFile()); }

// `edit` gets the store's whole text, empty if there is no file yet, and returns the whole new
// text. It runs while the lock is held.
template <class Edit>
void changeStore(const std::string& file, Edit edit) {
  createFolders(std::string(folderOf(file)));
  // Whoever could read the lock could hold up every change.
  constexpr unsigned kOwnerOnly = 0600;
  // The lock has a file of its own because each change puts a new file in the store's place. A
  // lock on the old one would no longer keep anybody out.
  File lock = File::open(file + ".lock", O_RDWR | O_CREAT, kOwnerOnly);
  // The mode given to `open` counts only when the file is created; this also narrows one that was
  // there before.
  fchmod(lock.descriptor(), kOwnerOnly);
  if (!lock.tryLock(File::Lock::kExclusive, kPatience))
    throw std::system_error(ETIMEDOUT, std::generic_category(), lock.path());
  // The text is read only now, under the lock. Read earlier, it could lack another process's
  // change, which the replacement would then undo.
  replaceFile(file, edit(pathExists(file) ? readFile(file) : std::string()));
}

}  // namespace

// A section is the key's path with a "\" before and after each part, so that a key's name is a
// prefix of exactly the keys under it.
RegistryKey::RegistryKey(RegistryRoot root, std::string_view path) : file_(fileOf(root)) {
  path = trim(path, "\\");
  // The last "\" keeps "\SOFTWARE\Ex\" from matching "\SOFTWARE\Example\". An empty path gives
  // "\", with which the section of every key begins.
  section_ = escape(path.empty() ? "\\" : "\\" + std::string(path) + "\\", "[]");
}

bool RegistryKey::exists() const {
  // A key also exists when only a key below it has a section.
  return std::ranges::any_of(readStore(file_).sections(), [&](const IniFile::Section& section) {
    return startsWithIgnoreCase(section.name, section_);
  });
}

void RegistryKey::create() const {
  changeStore(file_, [&](const std::string& content) {
    if (IniFile::parse(content).section(section_)) return content;
    // The header must begin a line of its own, even if the text was left without a newline at its
    // end.
    return content + (content.empty() || content.ends_with('\n') ? "[" : "\n[") + section_ + "]\n";
  });
}

// Gives the value as it stands in the file, still escaped or with its number prefix; `text` and
// `number` decode it.
std::optional<std::string> RegistryKey::stored(std::string_view name) const {
  const IniFile store = readStore(file_);
  const std::string* value = store.find(section_, entryName(name));
  // The pointer leads into `store`, which ends here, so the value is copied.
  return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::string> RegistryKey::text(std::string_view name) const {
  const auto value = stored(name);
  if (!value) return std::nullopt;
  // A number read as text gives its decimal digits, "80" for "dword:80".
  return value->starts_with(kNumberPrefix) ? value->substr(kNumberPrefix.size()) : unescape(*value);
}

std::optional<uint32_t> RegistryKey::number(std::string_view name) const {
  const auto value = stored(name);
  if (!value || !value->starts_with(kNumberPrefix)) return std::nullopt;
  uint32_t number;
  const char* end = value->data() + value->size();
  // Fails when no digit follows the prefix, and for numbers that don't fit 32 bits, such as
  // 4294967296.
  if (std::from_chars(value->data() + kNumberPrefix.size(), end, number).ec != std::errc()) {
    return std::nullopt;
  }
  return number;
}

std::vector<std::string> RegistryKey::valueNames() const {
  const IniFile store = readStore(file_);
  std::vector<std::string> names;
  if (const IniFile::Section* section = store.section(section_)) {
    for (const IniFile::Entry& entry : section->entries) {
      // Compared before decoding, as "%40" would turn into "@" as well.
      names.push_back(entry.key == kUnnamedValue ? "" : unescape(entry.key));
    }
  }
  return names;
}

std::vector<std::string> RegistryKey::subkeyNames() const {
  const IniFile store = readStore(file_);
  std::vector<std::string> names;
  for (const IniFile::Section& section : store.sections()) {
    const std::string_view path = section.name;
    // The test of the size leaves out the key's own section.
    if (path.size() <= section_.size() || !startsWithIgnoreCase(path, section_)) continue;
    const std::string_view below = path.substr(section_.size());
    // Under "\SOFTWARE\", the section "\SOFTWARE\Example\Sub\" leaves "Example\Sub\", which gives
    // "Example". So a subkey is found even if it has no section of its own.
    std::string name = unescape(below.substr(0, below.find('\\')));
    const auto same = [&](const std::string& known) { return equalsIgnoreCase(known, name); };
    // Several sections can lie under one subkey. The spelling met first is kept.
    if (std::none_of(names.begin(), names.end(), same)) names.push_back(std::move(name));
  }
  return names;
}

void RegistryKey::store(std::string_view name, std::string_view value) const {
  changeStore(file_, [&](const std::string& content) {
    return editIniText(content, section_, entryName(name), value);
  });
}

void RegistryKey::setText(std::string_view name, std::string_view value) const {
  // A text such as "dword:5" would read back as a number. Coding its colon breaks the prefix, and
  // `text` restores it; in other texts colons stay.
  store(name, escape(value, value.starts_with(kNumberPrefix) ? ":" : ""));
}

void RegistryKey::setNumber(std::string_view name, uint32_t value) const {
  store(name, std::string(kNumberPrefix) + std::to_string(value));
}

void RegistryKey::removeValue(std::string_view name) const {
  // Without the value, the store is neither locked nor rewritten.
  if (!stored(name)) return;
  changeStore(file_, [&](const std::string& content) {
    return editIniText(content, section_, entryName(name), std::nullopt);
  });
}

void RegistryKey::removeTree() const {
  // `changeStore` would create the folders and an empty store just to remove nothing.
  if (!pathExists(file_)) return;
  changeStore(file_, [&](std::string content) {
    // The sections are listed from the text as it was, while each removal edits the result of the
    // one before.
    const IniFile store = IniFile::parse(content);
    for (const IniFile::Section& section : store.sections()) {
      if (startsWithIgnoreCase(section.name, section_)) {
        content = editIniText(content, section.name, std::nullopt, std::nullopt);
      }
    }
    return content;
  });
}

}  // namespace platform
