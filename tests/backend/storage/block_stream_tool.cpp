// block_stream_tool write|append|read FILE START [reversed]: moves the uncompressed bytes of a
// compressed stream from standard input, or to standard output.
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "filestream/filestream.h"

int main(int count, char** arguments) {
  const std::string_view verb = arguments[1];
  const int64_t start = std::atol(arguments[3]);
  const bool reversed = count > 4;
  char piece[70001];

  const DORV_FileStream file(arguments[2], "rb");
  zcmpsFilestr stream(file);
  if (verb == "write") {
    stream.setMultiThread(1);
    stream.setRow0Pos(start);
  } else {
    stream.readFilePosInfo(start, reversed);
    while (const size_t size = stream.Read(piece, sizeof piece))
      if (verb == "read") std::fwrite(piece, 1, size, stdout);
    if (verb == "read") return 0;
    stream.setFileToAppend(stream.Tell(), reversed);
  }
  while (const size_t size = std::fread(piece, 1, sizeof piece, stdin)) stream.Write(piece, size);
  return stream.Close() ? 0 : 1;
}
