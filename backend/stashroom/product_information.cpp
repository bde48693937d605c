// The product-information file has rules of its own (case counts, a section may be indented, "="
// is optional), so the platform's INI reader doesn't serve here.
#include "stashroom/product_information.h"

#include <atomic>
#include <cstdlib>

#include "backend/hostlayer/making_names.h"
#include "backend/stashroom/entry.h"
#include "backend/stashroom/names.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "stashroom/path_finder.h"

using namespace stashroom;

namespace {

constexpr char kProductSection[] = "[Product]";

const std::string& programFolder() {
  return PathFactory::getPathInstance()->GetExePathEx().GetU8();
}

platform::RegistryKey machineKey(std::string_view path) {
  return {platform::RegistryRoot::kLocalMachine, path};
}

}  // namespace

INIReaderImpl::~INIReaderImpl() = default;

ExtNameStr INIReaderImpl::getKey(const ExtNameStr& file, const char* section,
                                 const char* key) const {
  constexpr std::string_view kAfterKey = "= \t";
  std::string value;
  bool inSection = false;
  for (const std::string& whole :
       piecesOf(platform::tryReadFile(file.GetU8()).value_or(""), "\r\n")) {
    std::string_view line = platform::trim(whole);
    if (!inSection) {
      inSection = line.starts_with(section);
      continue;
    }
    if (line.starts_with('[')) break;
    if (line.starts_with(';') || !line.starts_with(key)) continue;
    line.remove_prefix(std::string_view(key).size());
    const size_t start = std::min(line.find_first_not_of(kAfterKey), line.size());
    if (start > 0 || line.empty()) value = line.substr(start);
  }
  return hostlayer::utf8Name(value);
}

DORVProdReader::DORVProdReader() : DORVProdReader("dorvprod.inf") {}
DORVProdReader::DORVProdReader(const char* fileName) : fileName_(platform::viewOf(fileName)) {}
DORVProdReader::~DORVProdReader() = default;

ExtNameStr DORVProdReader::getKey(const char* section, const char* key) const {
  return reader_.getKey(
      hostlayer::utf8Name(programFolder() + hostlayer::genericName(fileName_).GetU8()), section,
      key);
}

const ExtNameStr& DORVProdReader::getCommonRootPath() const {
  static std::atomic<const ExtNameStr*> found;
  if (found) return *found;
  const std::string root = getKey(kProductSection, "CommonRoot").GetU8();
  if (root.empty()) return keptName({});
  return *(found = &keptName(fullPath(platform::joinPath(programFolder(), root) + '/').value()));
}

bool DORVProdReader::startJVM() const {
  const std::string value = getKey(kProductSection, "StartJVMAtStartup").GetU8();
  return value == "yes" || value == "YES";
}

bool IsGLEMInstalled() {
  return guarded(false, [] {
    constexpr std::string_view kComponent = "VARNOX.GLEM.";
    constexpr long kFirstVersion = 3;
    for (const std::string& name :
         machineKey(R"(SOFTWARE\Microsoft\.NETFramework\AssemblyFolders)").subkeyNames()) {
      if (name.starts_with(kComponent) &&
          std::strtol(&name[kComponent.size()], nullptr, 10) >= kFirstVersion)
        return true;
    }
    return false;
  });
}

bool IsDotNet1_1Installed() {
  return guarded(false, [] {
    return machineKey(R"(SOFTWARE\Microsoft\NET Framework Setup\NDP\v2.0.50727)")
               .number("Install") == 1u;
  });
}
