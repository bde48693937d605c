// fuzzer_seeds FOLDER writes the files that the fuzzer starts from: one with every kind of record,
// in each compression, encoding and byte order.
#include "backend/casebook/datafile/testing/samples.h"
#include "platform/file.h"

int main(int, char** arguments) {
  for (const char* encoding : {"UTF-8", "windows-932"}) {
    const samples::InEncoding active(encoding);
    for (const int compression : {0, 1, 2}) {
      const std::string path = arguments[1] + ("/" + std::to_string(compression)) + encoding;
      samples::writeSurvey(path, {compression}, 3);
      platform::writeFile(path + "-reversed", samples::reversed(platform::readFile(path)));
    }
  }
}
