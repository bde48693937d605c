// INI files: sections in brackets, each with "key = value" lines.
//
// Lines have any length and end in LF or CR LF; a UTF-8 byte-order mark is skipped. Keys and values
// lose their outer blanks and tabs; the value runs to the end of the line, ";" and "=" included.
// Names are compared without regard to ASCII case. Everything is kept in file order, repeats too,
// and a lookup finds the first.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

class IniFile {
 public:
  enum class Dialect {
    // Lines may be indented, ";" and "#" start a comment line, section names are trimmed, and a
    // line that makes no sense is skipped.
    kLenient,
    // Only ";" and "[" in the first column count, section names are taken as written, and a header
    // without "]" or a key outside a section ends the parse with `errorLine` and no sections.
    kStrict,
  };

  struct Entry {
    std::string key;
    std::string value;
    size_t line = 0;  // counted from 1
  };
  struct Section {
    std::string name;
    std::vector<Entry> entries;
    size_t line = 0;
    const std::string* find(std::string_view key) const;
  };

  static IniFile parse(std::string_view text, Dialect dialect = Dialect::kLenient);
  // Gives nothing when the file cannot be read.
  static std::optional<IniFile> read(const std::string& path, Dialect dialect = Dialect::kLenient);

  const std::vector<Section>& sections() const { return sections_; }
  // Null when there is none.
  const Section* section(std::string_view name) const;
  const std::string* find(std::string_view section, std::string_view key) const;
  std::string value(std::string_view section, std::string_view key,
                    std::string_view fallback = {}) const;
  // The line, counted from 1, at which a strict parse failed; else 0.
  size_t errorLine() const { return errorLine_; }
  // The first line that was skipped although it is neither blank nor a comment; else 0.
  size_t firstSkippedLine() const { return firstSkippedLine_; }

 private:
  std::vector<Section> sections_;
  size_t errorLine_ = 0;
  size_t firstSkippedLine_ = 0;
};

// Returns the INI text with one change; all other lines, comments included, stay as they are.
// Without a value the key is removed, and without a key the whole section. Throws
// std::invalid_argument for a name or value that would not read back as one entry.
std::string editIniText(std::string_view text, std::string_view section,
                        std::optional<std::string_view> key, std::optional<std::string_view> value);

}  // namespace platform
