// compile_messages OUTPUT FILE...: makes a message catalogue from text files. A line of these is a
// number, a blank and the message in UTF-8, with "\n" for a line break; "#" starts a comment line.
#include <charconv>
#include <cstdio>
#include <map>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "backend/errtexts/catalogue.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace {

using errtexts::kGroupSize;
using errtexts::kWordSize;
using Lines = std::vector<std::string>;
using Messages = std::map<int32_t, Lines>;

// The last number of the last possible group. The complaint in addMessage spells this limit out as
// 999999, so the two have to change together.
constexpr int32_t kLargestNumber = (errtexts::kLastPossibleGroup + 1) * kGroupSize - 1;

void require(bool condition, const char* complaint) {
  if (!condition) throw std::invalid_argument(complaint);
}

// Splits at the two characters "\" and "n", not at a real line break. "a\nb" gives "a" and "b",
// and an empty text gives one empty line, so the result has a front().
Lines linesOf(std::string_view text) {
  constexpr std::string_view kBreak = "\\n";
  Lines lines;
  for (size_t end; (end = text.find(kBreak)) != text.npos; text.remove_prefix(end + kBreak.size()))
    lines.emplace_back(text.substr(0, end));
  lines.emplace_back(text);
  return lines;
}

void addMessage(Messages& messages, std::string_view line) {
  int64_t number = 0;
  const auto [end, error] = std::from_chars(line.begin(), line.end(), number);
  require(end != line.begin() && (end == line.end() || *end == ' '),
          "a line begins with a number and a blank");
  // from_chars accepts a minus sign, hence the lower bound. For a number too large for 64 bits it
  // still moves `end` past the digits, so such a line gets this complaint and not the one about
  // its form.
  require(error == std::errc() && number >= 0 && number <= kLargestNumber,
          "the number is not between 0 and 999999");

  const std::string_view text(end == line.end() ? end : end + 1, line.end());
  require(platform::isValidUtf8(text) && text.find('\0') == text.npos, "the text is not UTF-8");
  // Steps over both characters of a conversion, so "%%s" is a percent sign and a plain "s". A "%"
  // at the very end gives a substring of one character and is refused.
  for (size_t at = 0; (at = text.find('%', at)) != text.npos; at += 2)
    require(text.substr(at, 2) == "%s" || text.substr(at, 2) == "%%",
            "the only conversions are %s and %%");
  const Lines lines = linesOf(text);
  require(!platform::trim(lines.front()).empty(), "the text, or its first line, is empty");
  // emplace leaves an existing entry alone. The map spans all input files, so a number repeated in
  // another file is refused too.
  require(messages.emplace(number, lines).second, "the number is used twice");
}

void addFile(Messages& messages, const std::string& path) {
  std::istringstream content(platform::readFile(path));
  std::string line;
  for (int lineNumber = 1; std::getline(content, line); ++lineNumber) {
    if (line.ends_with('\r')) line.pop_back();
    if (platform::trim(line).empty() || line.starts_with('#')) continue;
    try {
      addMessage(messages, line);
    } catch (const std::invalid_argument& fault) {
      throw std::runtime_error(path + ':' + std::to_string(lineNumber) + ": " + fault.what());
    }
  }
}

// The header, the messages, a directory for each group that has any, and the top directory.
std::vector<int32_t> catalogueOf(const Messages& messages) {
  require(!messages.empty(), "a catalogue needs at least one message");
  const int32_t lastGroup = messages.rbegin()->first / kGroupSize;
  // Word 0 is a placeholder until the position of the top directory is known.
  std::vector<int32_t> words = {0, lastGroup};
  const auto position = [&] { return static_cast<int32_t>(words.size()); };

  std::vector<std::vector<int32_t>> directories(lastGroup + 1);
  for (const auto& [number, lines] : messages) {
    std::vector<int32_t>& directory = directories[number / kGroupSize];
    // Fills the places of missing numbers with zeros. If a group has its messages 0 and 3, this
    // grows the directory from 2 words to 6, and the entry of 3 follows at words 6 and 7.
    directory.resize(2 * (number % kGroupSize));
    directory.insert(directory.end(), {position(), static_cast<int32_t>(lines.size())});
    for (std::string line : lines) {
      // Rounds up to whole words: with four bytes to a word, 5 bytes take 2 words and an empty
      // line takes none.
      const size_t length = (line.size() + kWordSize - 1) / kWordSize;
      line.resize(length * kWordSize, ' ');
      words.push_back(static_cast<int32_t>(length));
      words.resize(words.size() + length);
      line.copy(reinterpret_cast<char*>(words.data() + words.size() - length), line.size());
    }
  }

  std::vector<int32_t> top;
  for (const std::vector<int32_t>& directory : directories) {
    const auto lastEntry = static_cast<int32_t>(directory.size() / 2) - 1;
    // An empty group gets position 0 and last entry -1. The position is taken before the directory
    // is appended, so it is where the directory will begin.
    top.insert(top.end(), {directory.empty() ? 0 : position(), lastEntry});
    words.insert(words.end(), directory.begin(), directory.end());
  }
  words[0] = position();
  words.insert(words.end(), top.begin(), top.end());
  return words;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 3) {
    std::fputs("usage: compile_messages OUTPUT FILE...\n", stderr);
    return 2;
  }
  try {
    Messages messages;
    for (int i = 2; i < count; ++i) addFile(messages, arguments[i]);
    const std::vector<int32_t> words = catalogueOf(messages);
    const std::string output = platform::canonicalPath(arguments[1]);
    platform::createFolders(std::string(platform::folderOf(output)));
    // Comes after all input has been read and checked, so a faulty line leaves an existing
    // catalogue as it was. The words keep the byte order of the machine that runs this.
    platform::replaceFile(output,
                          {reinterpret_cast<const char*>(words.data()), words.size() * kWordSize});
  } catch (const std::exception& fault) {
    std::fprintf(stderr, "%s\n", fault.what());
    return 1;
  }
  return 0;
}
