// Turns the message files of this folder into the source of one ICU resource bundle:
//
//   compile_catalogue OUTPUT FILE...
//
// A file starts with "module N", and its texts go, under their global numbers, into the tables
// "ccore" and "service"; or with "table NAME", and its numbers are the keys of that table. Each
// further line is a number, a blank and the text, in UTF-8. Empty lines and "#" lines are skipped.
#include <fstream>
#include <iostream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "svclayer/runtime/module_table.h"

namespace {

using Tables = std::map<std::string, std::map<int, std::string>>;

void read(const std::string& path, Tables& tables) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error("cannot read " + path);
  std::vector<std::string> targets;
  svclayer::ModuleRow range{.base = 0, .last = INT32_MAX};
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    const auto require = [&](bool holds, const char* problem) {
      if (!holds) throw std::runtime_error((path + ": ").append(problem).append(": " + line));
    };
    std::istringstream words(line);
    if (targets.empty()) {
      std::string kind, name;
      words >> kind >> name;
      require(
          kind == "table" || (kind == "module" && std::stoul(name) < std::size(svclayer::kModules)),
          "bad heading");
      if (kind == "module") range = svclayer::kModules[std::stoul(name)];
      targets = kind == "module" ? std::vector<std::string>{"ccore", "service"} : std::vector{name};
      continue;
    }
    int number = 0;
    std::string text;
    require(words >> number && words.get() == ' ' && std::getline(words, text),
            "not a number and a text");
    require(number >= 1 && number <= range.last - range.base, "number outside the module's range");
    for (const std::string& table : targets)
      require(tables[table].emplace(range.base + number, text).second, "number used twice");
  }
}

void write(std::ostream& bundle, const Tables& tables) {
  bundle << "root {\n";
  for (const auto& [name, texts] : tables) {
    bundle << "  " << name << ":table {\n";
    for (const auto& [number, text] : texts) {
      bundle << "    \"" << number << "\" { \"";
      for (const char byte : text) bundle << (byte == '"' || byte == '\\' ? "\\" : "") << byte;
      bundle << "\" }\n";
    }
    bundle << "  }\n";
  }
  bundle << "}\n";
}

}  // namespace

int main(int count, char** arguments) try {
  if (count < 2) throw std::runtime_error("usage: compile_catalogue OUTPUT FILE...");
  Tables tables{{"odbcfwk", {}}};
  for (int i = 2; i < count; ++i) read(arguments[i], tables);
  std::ofstream bundle(arguments[1]);
  write(bundle, tables);
  if (!bundle.flush()) throw std::runtime_error(std::string("cannot write ") + arguments[1]);
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
