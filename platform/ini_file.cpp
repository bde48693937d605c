// Reading and editing share one classification of lines.
#include "platform/ini_file.h"

#include <stdexcept>

#include "platform/file.h"
#include "platform/text.h"

namespace platform {
namespace {

struct Line {
  enum Kind { kOther, kHeader, kBrokenHeader, kEntry } kind = kOther;
  std::string_view whole;  // with its line end
  std::string_view name;
  std::string_view value;
  bool isBlank = false;  // or a comment
};

// Takes the next line off the front of `text`.
Line takeLine(std::string_view& text, IniFile::Dialect dialect) {
  const size_t end = text.find('\n');
  Line line{.whole = text.substr(0, end == text.npos ? end : end + 1)};
  std::string_view content = text.substr(0, end);
  text.remove_prefix(line.whole.size());
  if (content.starts_with(kByteOrderMark)) content.remove_prefix(kByteOrderMark.size());
  if (content.ends_with('\r')) content.remove_suffix(1);

  const bool lenient = dialect == IniFile::Dialect::kLenient;
  if (lenient) content = trim(content);
  line.isBlank = content.empty() || content[0] == ';' || (lenient && content[0] == '#');
  if (line.isBlank) return line;
  if (content.starts_with('[')) {
    const size_t bracket = content.find(']');
    line.kind = bracket == content.npos ? Line::kBrokenHeader : Line::kHeader;
    line.name = content.substr(1, bracket - 1);
    if (lenient) line.name = trim(line.name);
  } else if (const size_t equals = content.find('='); equals != content.npos) {
    line.kind = Line::kEntry;
    line.name = trim(content.substr(0, equals));
    line.value = trim(content.substr(equals + 1));
  }
  return line;
}

void refuseAnyOf(std::string_view text, std::string_view forbidden) {
  if (text.find_first_of(forbidden) != text.npos)
    throw std::invalid_argument("An INI file cannot hold this text");
}

}  // namespace

const std::string* IniFile::Section::find(std::string_view key) const {
  for (const Entry& entry : entries)
    if (equalsIgnoreCase(entry.key, key)) return &entry.value;
  return nullptr;
}

IniFile IniFile::parse(std::string_view text, Dialect dialect) {
  IniFile file;
  for (size_t number = 1; !text.empty(); ++number) {
    const Line line = takeLine(text, dialect);
    if (line.kind == Line::kHeader) {
      file.sections_.push_back({std::string(line.name), {}, number});
    } else if (line.kind == Line::kEntry && !file.sections_.empty()) {
      file.sections_.back().entries.push_back(
          {std::string(line.name), std::string(line.value), number});
    } else if (line.kind != Line::kOther && dialect == Dialect::kStrict) {
      file.sections_.clear();
      file.errorLine_ = number;
      break;
    } else if (!line.isBlank && file.firstSkippedLine_ == 0) {
      file.firstSkippedLine_ = number;
    }
  }
  return file;
}

std::optional<IniFile> IniFile::read(const std::string& path, Dialect dialect) {
  const auto text = tryReadFile(path);
  if (!text) return std::nullopt;
  return parse(*text, dialect);
}

const IniFile::Section* IniFile::section(std::string_view name) const {
  for (const Section& section : sections_)
    if (equalsIgnoreCase(section.name, name)) return &section;
  return nullptr;
}

const std::string* IniFile::find(std::string_view sectionName, std::string_view key) const {
  const Section* found = section(sectionName);
  return found ? found->find(key) : nullptr;
}

std::string IniFile::value(std::string_view sectionName, std::string_view key,
                           std::string_view fallback) const {
  const std::string* found = find(sectionName, key);
  return found ? *found : std::string(fallback);
}

std::string editIniText(std::string_view text, std::string_view section,
                        std::optional<std::string_view> key,
                        std::optional<std::string_view> value) {
  std::string entry;
  if (key && value) {
    refuseAnyOf(section, "]\r\n");
    refuseAnyOf(*key, "=\r\n");
    refuseAnyOf(trim(*key).substr(0, 1), "[;#");
    refuseAnyOf(*value, "\r\n");
    entry.append(*key).append("=").append(*value).append("\n");
  }

  // Every line is copied except those to be removed: the key's entries or, without a key, the whole
  // section. The new entry is put in afterwards.
  std::string result;
  size_t place = result.npos;  // of the new entry: the old one's, or the end of the first section
  bool inside = false, placeIsFinal = false;
  while (!text.empty()) {
    const Line line = takeLine(text, IniFile::Dialect::kLenient);
    if (line.kind == Line::kHeader) {
      placeIsFinal = place != result.npos;
      inside = equalsIgnoreCase(line.name, trim(section));
    }
    if (inside && !key) continue;
    const bool isOldEntry =
        inside && line.kind == Line::kEntry && equalsIgnoreCase(line.name, trim(*key));
    if (!isOldEntry) result.append(line.whole).append(line.whole.ends_with('\n') ? "" : "\n");
    if (inside && !placeIsFinal && line.kind != Line::kOther) {
      place = result.size();
      placeIsFinal = isOldEntry;
    }
  }
  if (entry.empty()) return result;
  if (place != result.npos) return result.insert(place, entry);
  return result.append("[").append(section).append("]\n").append(entry);
}

}  // namespace platform
