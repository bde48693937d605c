// Shows a system data file as JSON lines, copies it, or appends its cases to another. It is a tool
// for developers, and knows the back end only by its public headers. Its test is casedump_test.cpp
// in backend/casebook/datafile, beside the sample files.
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "errtexts/errtexts.h"
#include "filestream/system_file_exception.h"
#include "hostlayer/hostlayer.h"
#include "tools/casedump/appending.h"
#include "tools/casedump/conversion.h"
#include "tools/casedump/json_lines.h"

namespace {

constexpr char kUsage[] = R"(usage: casedump [--from ROW] [--count N] FILE
       casedump --copy OUT [--compression 0|1|2] FILE
       casedump --append OUT FILE
--encoding NAME, before FILE: that of an old file that names none; else windows-1252.
FILE's password is CASEDUMP_PASSWORD, and OUT's is CASEDUMP_OUT_PASSWORD.
)";
constexpr int kCannotWrite = 1202;

struct WrongUsage {};

// Hands out each value of the command line once. The caller takes the options that fit its mode
// and then calls requireAllTaken, which finds whatever is left: unknown names and options of
// another mode.
class Arguments {
 public:
  Arguments(int count, char** words) {
    for (int at = 1; at < count; ++at) {
      const std::string word = words[at];
      const bool isOption = word.starts_with("--");
      // An option takes the next word whatever it looks like, so `--from 5 a.sav` is stored as
      // "--from" with 5 and "" with a.sav. An option in last place has no value and is wrong
      // usage. So is a second file or a repeated option, because emplace refuses a key that is
      // already there.
      if (isOption && ++at == count) throw WrongUsage();
      if (!values_.emplace(isOption ? word : "", words[at]).second) throw WrongUsage();
    }
  }

  // The file is the option without a name.
  std::optional<std::string> take(const std::string& option) {
    // Extracting removes the entry, which is what lets requireAllTaken tell the used options from
    // the others.
    auto entry = values_.extract(option);
    return entry ? std::optional(entry.mapped()) : std::nullopt;
  }
  std::int64_t takeNumber(const std::string& option, std::int64_t otherwise, std::int64_t most) {
    const std::optional<std::string> text = take(option);
    if (!text) return otherwise;
    // from_chars leaves the number alone if there are no digits or too many for 64 bits, so it
    // stays at -1 and is refused below. In `5x` the parse stops before the end, which is refused
    // as well.
    std::int64_t number = -1;
    const char* const end = text->data() + text->size();
    if (std::from_chars(text->data(), end, number).ptr != end || number < 0 || number > most)
      throw WrongUsage();
    return number;
  }
  void requireAllTaken() const {
    if (!values_.empty()) throw WrongUsage();
  }

 private:
  std::map<std::string, std::string> values_;
};

std::string environment(const char* name) {
  // getenv returns null for a variable that is not set, and a std::string must not be made from
  // null.
  const char* const value = std::getenv(name);
  return value ? value : "";
}

// One opened file, seen in two ways. `shown` owns the source, and `file` refers to its parent or,
// if it has none, to the same object. So `file` is valid only as long as the Input.
struct Input {
  Input(const std::string& name, const std::string& oldEncoding, ErrorMonitor* monitor)
      : shown(SystemFileDataSource::GetAnySystemFile(name, environment("CASEDUMP_PASSWORD"),
                                                     monitor, oldEncoding),
              DeleteLine),
        file(dynamic_cast<const SystemFileDataSource&>(
            shown->GetParentSource() ? *shown->GetParentSource() : *shown)) {
    if (monitor) warnOfLostMissingValues(file, *shown);
  }

  // This has to stay the first member: members are initialized in the order of their declaration,
  // and `file` is found through it.
  const std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)> shown;  // in UTF-8
  const SystemFileDataSource& file;
};

using Cases = std::unique_ptr<DORV_InputCaseIterator>;

void requireOutput(bool written) {
  if (!written) ThrowError::StringSys(kCasebookCatalogue, kCannotWrite, "standard output");
}
void print(const std::string& line) {
  requireOutput(std::fwrite(line.data(), 1, line.size(), stdout) == line.size());
}

Cases casesOf(const DORV_DataSource& source) {
  Cases cases(source.MakeIterator(nullptr));
  cases->SetErrorMonitor(&warnings());
  return cases;
}

void dump(const Input& input, std::int64_t from, std::int64_t count) {
  const DORV_DataSource& source = *input.shown;
  print(fileLine(source, input.file));
  for (unsigned index = 0; index < source.ColumnCount(); ++index)
    print(variableLine(source.GetVariable(index)));
  const Cases cases = casesOf(source);
  // The count is tested before NextCase, so no case is read beyond the last one wanted, and
  // `--count 0` prints the dictionary alone.
  for (cases->Seek(from); count > 0 && cases->NextCase(); --count)
    print(caseLine(cases->GetCase()));
  // With a count, the loop can stop before the end of the file, where the iterator would have told
  // of a change. So the file itself is asked.
  requireUnchanged(input.file);
  // fwrite may have done no more than fill the buffer, so a full disk can show as late as this
  // flush.
  requireOutput(std::fflush(stdout) == 0);
}

void copy(const Input& input, const std::string& name, int compression) {
  SaveFile out(name.c_str(), environment("CASEDUMP_OUT_PASSWORD").c_str(), false);
  out.CopyDictionary(*input.shown);
  out.SetSortIndexInfo(*input.shown->GetSortIndexInfo());
  warnOfCutLabels(out);
  out.SetFileSpec(name.c_str());
  out.SetCompressionLevel(compression);
  out.CommitDictionary();
  // The iterator belongs to the loop and is gone before Close. If the file ends early, its monitor
  // throws and Close is not reached.
  for (const Cases cases = casesOf(*input.shown); cases->NextCase();) out.AddCase(cases->GetCase());
  out.Close();
}

void append(const Input& input, const std::string& name) {
  SystemFileDataSource out(name, environment("CASEDUMP_OUT_PASSWORD"), false);
  appendCases(input.file, *input.shown, out);
}

// Each mode takes its own options and checks for leftovers before it opens a file, so wrong usage
// touches nothing. `--copy` together with `--append` or `--from` fails, for instance, because the
// copying branch leaves the other option untaken.
void run(Arguments arguments) {
  constexpr std::int64_t kAll = std::numeric_limits<std::int64_t>::max();
  const std::optional<std::string> file = arguments.take("");
  if (!file) throw WrongUsage();
  const std::string encoding = arguments.take("--encoding").value_or("windows-1252");
  if (const std::optional<std::string> out = arguments.take("--copy")) {
    const auto compression = arguments.takeNumber("--compression", SystemFileDataSource::kByteCodes,
                                                  SystemFileDataSource::kZlibBlocks);
    arguments.requireAllTaken();
    // The Input is made before copy is entered, so if opening FILE throws, the output has not been
    // touched. The same holds for append.
    copy(Input(*file, encoding, &warnings()), *out, static_cast<int>(compression));
  } else if (const std::optional<std::string> extended = arguments.take("--append")) {
    arguments.requireAllTaken();
    append(Input(*file, encoding, nullptr), *extended);
  } else {
    const std::int64_t from = arguments.takeNumber("--from", 0, kAll);
    const std::int64_t count = arguments.takeNumber("--count", kAll, kAll);
    arguments.requireAllTaken();
    dump(Input(*file, encoding, &warnings()), from, count);
  }
}

}  // namespace

// The exit status is 2 for wrong usage and 1 for a failure. The handlers belong to the whole
// function, so `quiet` is already destroyed when one of them runs.
int main(int count, char** words) try {
  SetUTF8mode(1);
  const QuietErrors quiet;
  run(Arguments(count, words));
} catch (const WrongUsage&) {
  std::fputs(kUsage, stderr);
  return 2;
} catch (const ErrorText& error) {
  std::fprintf(stderr, "casedump: %d: %s\n", error._number, error._text.c_str());
  return 1;
} catch (const std::bad_alloc&) {
  std::fputs("casedump: 0: There is not enough memory.\n", stderr);
  return 1;
}
