// jvmcfg.ini is not read by platform::IniFile, because its rules are its own: a name matches by its
// beginning, a line without "=" is a key, and blanks around "=" belong to key and value.
//
//   [JVM Info]
//   jvm_lib_path=./jre/lib/server/
//   jvm_filename=libjvm.so
//   jvm_path_separator=:
//   [Startup Parameters]
//   -Xmx512m
//   -Dcolour=blue
#include "jvmhost/configuration.h"

#include <algorithm>
#include <cstring>
#include <fstream>

#include "platform/paths.h"
#include "platform/text.h"
#include "stashroom/file_specifications.h"
#include "stashroom/path_finder.h"

namespace {

// Reads an ini file into sections of entries and answers from them. ConfigReader::Read copies
// names or one value into the caller's buffer; JVMConfigReader turns the file in its home folder
// into the path of the Java library and the options for a machine. Each request reads the file
// anew, so a change counts from the next call. Lookups of a section or a single value take the
// first match in file order. File names are appended to the home as it is, so it must end with a
// slash.
constexpr char kFileName[] = "jvmcfg.ini";
constexpr char kMachineSection[] = "JVM Info";
constexpr char kParameterSection[] = "Startup Parameters";
constexpr char kLibraryPathKey[] = "jvm_lib_path";
constexpr char kFileNameKey[] = "jvm_filename";
constexpr char kSeparatorKey[] = "jvm_path_separator";
// These are compared exactly, with case, unlike the keys that lookUp searches.
constexpr std::string_view kFolderKeys[] = {"-Dtabulon.home", "-Dapplication.home"};
// Relative to the home, in the order of the class path. Each but the first ends with a slash,
// because file names are appended directly.
constexpr const char* kJarFolders[] = {"", "common/ext/lib/dorv.common/", "reports1/lib/",
                                       "reports1/support/", "reports1/output/"};
constexpr size_t kExpandedPathSize = 261;

struct Entry {
  std::string key;
  std::string value;
};

// A vector keeps the order of the file and repeated keys. Both matter: the first match wins, and
// the library path may have several entries.
struct Section {
  std::string name;
  std::vector<Entry> entries;
};

std::vector<Section> readSections(const std::string& path) {
  ExtNameStr name;
  name.SetSystem(path);
  std::ifstream file;
  std::vector<Section> sections;
  // A file that can't be opened looks like an empty one to the callers.
  if (!name.Open(file)) return sections;
  for (std::string whole; std::getline(file, whole);) {
    const std::string line(platform::trim(whole, platform::kWhiteSpace));
    if (line.starts_with('[')) {
      // For "[ab]" the bracket is at 3, so 2 characters are taken. Without a closing bracket the
      // count is huge, and the rest of the line is the name.
      sections.push_back({line.substr(1, line.find(']') - 1), {}});
    } else if (!line.empty() && !line.starts_with(';') && !sections.empty()) {
      // Only the first "=" divides: "-Da=x=2" gives the key "-Da" and the value "x=2".
      const size_t equals = line.find('=');
      sections.back().entries.push_back(
          {line.substr(0, equals), equals == line.npos ? "" : line.substr(equals + 1)});
    }
  }
  return sections;
}

// The name in the file may be longer than the one asked for: "JVM Info" finds "[jvm info and
// more]". A later section that matches too is ignored. The result is a copy, so `sections` may be
// a temporary.
std::vector<Entry> entriesOf(const std::vector<Section>& sections, std::string_view name) {
  for (const Section& section : sections)
    if (platform::startsWithIgnoreCase(section.name, name)) return section.entries;
  return {};
}

std::string libraryFolder() { return PathFactory::getPathInstance()->GetExePathEx().GetSystem(); }

// The value of a key that names a folder is a usable one.
std::string valueOf(const Entry& entry) {
  if (std::ranges::find(kFolderKeys, entry.key) == std::end(kFolderKeys)) return entry.value;
  char expanded[kExpandedPathSize];
  int isFolder = 0, notWritable = 0;
  ValidateDirSpecification(entry.value.c_str(), int(entry.value.size()), expanded, 0, &isFolder,
                           &notWritable);
  // What isn't a folder is replaced by the folder of the executable. A folder that can't be
  // written to is accepted.
  return isFolder ? expanded : PathFactory::getPathInstance()->GetExePath();
}

// A missing key and an empty value look the same to the caller.
std::string lookUp(const std::vector<Entry>& entries, std::string_view key) {
  for (const Entry& entry : entries)
    if (platform::startsWithIgnoreCase(entry.key, key)) return valueOf(entry);
  return {};
}

// Only a path that begins with a dot is taken as relative: with the home "/h/", "./jre/" becomes
// "/h/./jre/", while "/opt/native" stays.
std::string fromHome(const std::string& home, std::string_view path) {
  return (path.starts_with('.') ? home : "") + std::string(path);
}

// Java takes an empty entry of a path for the working folder, so these two leave none.
std::string libraryPathOf(const std::vector<Entry>& entries, const std::string& home,
                          const std::string& separator) {
  std::string path;
  for (const Entry& entry : entries) {
    const std::string_view folder = platform::trim(entry.value, platform::kWhiteSpace);
    // Here all keys with this beginning count, not just the first. Each folder brings its
    // separator along and the home closes the list, so "./jre/" and "/opt/native" give
    // "/h/./jre/:/opt/native:/h/".
    if (platform::startsWithIgnoreCase(entry.key, kLibraryPathKey) && !folder.empty())
      path += fromHome(home, folder) + separator;
  }
  return path + home;
}

// Collects the jars of the folders that exist. Without a jar the home itself is the class path.
std::string classPathOf(const std::string& home, const std::string& separator) {
  std::string path;
  for (const char* below : kJarFolders) {
    const std::string folder = home + below;
    if (!platform::isFolder(folder)) continue;
    for (const std::string& name : platform::listFolder(folder))
      if (platform::equalsIgnoreCase(platform::extensionOf(name), ".jar"))
        path.append(path.empty() ? "" : separator).append(folder).append(name);
  }
  return path.empty() ? home : path;
}

}  // namespace

ConfigReader::~ConfigReader() = default;

// An empty section asks for the names of the sections, an empty key for the keys of a section, and
// both together for a value. The unnamed parameter is ignored.
int ConfigReader::Read(const char* section, const char* key, const char*, char* buffer, int size,
                       const char* path) const {
  if (size <= 0) return 0;
  // The zeros end the value and separate the names, since copying adds none.
  std::memset(buffer, 0, size);
  const std::vector<Section> sections = readSections(path);
  std::vector<std::string> names;
  if (platform::viewOf(section).empty()) {
    for (const Section& each : sections) names.push_back(each.name);
  } else if (platform::viewOf(key).empty()) {
    for (const Entry& entry : entriesOf(sections, section)) names.push_back(entry.key);
  } else {
    // A value is cut to leave room for its zero: "libjvm.so" in 4 bytes is "lib", and 3 is
    // returned.
    return int(lookUp(entriesOf(sections, section), key).copy(buffer, size - 1));
  }
  size_t written = 0;
  for (const std::string& name : names) {
    // A name goes in whole with its zero or ends the list. With 18 bytes written, a name of 18
    // needs a size of 37, as 36 >= 36 would stop. The returned length includes the zeros.
    if (written + name.size() >= size_t(size)) break;
    written += name.copy(buffer + written, name.size()) + 1;
  }
  return int(written);
}

JVMConfigReader::JVMConfigReader() : home_(libraryFolder()) {}
JVMConfigReader::JVMConfigReader(std::string home) : home_(std::move(home)) {}
JVMConfigReader::~JVMConfigReader() = default;

void JVMConfigReader::GetJVMLibraryPath(std::string& path) const {
  const std::vector<Entry> entries = entriesOf(readSections(home_ + kFileName), kMachineSection);
  const std::string folder = lookUp(entries, kLibraryPathKey);
  const std::string name = lookUp(entries, kFileNameKey);
  // The separator isn't part of this path, but without one GetJVMOptions gives no options either.
  const bool isComplete =
      !folder.empty() && !name.empty() && !lookUp(entries, kSeparatorKey).empty();
  // The folder must end with a slash, as none is put between. An incomplete section empties `path`
  // instead of leaving its old content.
  path = isComplete ? fromHome(home_, folder) + name : "";
}

int JVMConfigReader::GetJVMOptions(std::vector<std::string>& options) const {
  options.clear();
  const std::vector<Section> sections = readSections(home_ + kFileName);
  const std::vector<Entry> machine = entriesOf(sections, kMachineSection);
  const std::string separator = lookUp(machine, kSeparatorKey);
  // The 0 tells the caller that the file gives no usable configuration.
  if (separator.empty()) return 0;

  options.push_back("-Djava.library.path=" + libraryPathOf(machine, home_, separator));
  options.push_back("-Djava.class.path=" + classPathOf(home_, separator));
  for (const Entry& entry : entriesOf(sections, kParameterSection)) {
    ExtNameStr value;
    value.SetGeneric(valueOf(entry));
    // An option without a value is passed without "=", as "-Xmx512m" is.
    options.push_back(value.Empty() ? entry.key : entry.key + "=" + value.GetSystem());
  }
  options.push_back("-Djava.io.tmpdir=" +
                    PathFactory::getPathInstance()->GetTmpPathEx().GetSystem());
  return int(options.size());
}
