// Puts whatever libFuzzer makes through the data files' ordeal. A finding goes into the table of
// backend/casebook/datafile/damaged_files_test.cpp.
#include <cstdio>
#include <cstdlib>

#include "backend/casebook/datafile/testing/ordeal.h"
#include "hostlayer/converters.h"
#include "platform/file.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const platform::TemporaryFolder folder;
  SetUTF8mode(1);
  const std::string path = folder.write("input.sav", {reinterpret_cast<const char*>(data), size});
  const std::string outcome = samples::ordeal(path, folder.pathOf("copy.sav"));
  if (outcome.starts_with("wrong")) {
    std::printf("%s\n", outcome.c_str());
    std::fflush(stdout);
    std::abort();
  }
  return 0;
}
