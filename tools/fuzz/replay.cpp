// Stands in for libFuzzer in a build that has none: `data_file_fuzzer FILE...` puts each file
// through the ordeal once. So a finding can be tried in any build.
#include <cstdint>
#include <cstdio>

#include "platform/file.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

int main(int count, char** arguments) {
  for (int i = 1; i < count; ++i) {
    const std::string bytes = platform::readFile(arguments[i]);
    LLVMFuzzerTestOneInput(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
  }
  std::printf("%d files were tried.\n", count - 1);
}
