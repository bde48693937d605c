// sqlparse: tells whether the engine's parser accepts statements. It reads one statement a line,
// from a file or with "-" from standard input, and prints ACCEPT, or REJECT and the first error.
// It needs no provider and no data source.
#include <fstream>
#include <iostream>

#include "engine/base/errors.h"
#include "engine/parse/parse.h"
#include "platform/text.h"

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: sqlparse FILE|-\n";
    return 2;
  }
  std::ifstream file;
  std::istream& input = argv[1] == std::string_view("-") ? std::cin : (file.open(argv[1]), file);
  if (!input) {
    std::cerr << "sqlparse: cannot open " << argv[1] << '\n';
    return 2;
  }
  engine::XmTree tree;
  for (std::string line; std::getline(input, line); tree.reset()) {
    engine::currentErrors().clear();
    engine::guarded([&] { engine::parseStatement(nullptr, tree, platform::toUtf16(line)); });
    if (engine::currentErrors().empty()) {
      std::cout << "ACCEPT\n";
    } else {
      std::cout << "REJECT " << engine::currentErrors().front().text << '\n';
    }
  }
  return 0;
}
