// A user's program on the host layer: a thread sorts words into a file with a Japanese name.
#include <hostlayer/hostlayer.h>

#include <algorithm>
#include <fstream>
#include <vector>

namespace {

class Sorter : public ThreadHot {
 public:
  explicit Sorter(const ExtNameStr& file) : file_(file) {}

 private:
  unsigned Run() override {
    DORVMBCollator collator;
    collator.Init();
    std::vector<std::string> words = {"Zebra", "Äpfel", "birne", "apfel"};
    std::ranges::sort(words, [&](auto& a, auto& b) { return collator.Compare(a, b) < 0; });
    std::ofstream stream;
    REQUIRE(file_.Open(stream));
    for (const std::string& word : words) stream << word << ' ';
    return 0;
  }

  ExtNameStr file_;
};

}  // namespace

int main() {
  SetUTF8mode(1);
  ExtNameStr file;
  file.SetU16(u"単語.txt");
  Sorter sorter(file);
  ThreadHot& thread = sorter;
  REQUIRE(dynamic_cast<Sorter*>(&thread) && thread.Start() && thread.WaitForStop(60'000));

  std::string line;
  std::getline(std::ifstream("単語.txt"), line);
  REQUIRE(line == "apfel Äpfel birne Zebra ");
}
