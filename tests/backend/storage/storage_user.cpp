// A program of a user. `storage_user errors [LANGUAGE]` prints two errors; `storage_user streams`
// takes a greeting through every class of stream, codec and worker, in the current folder.
#include <casebook/casebook.h>
#include <errtexts/errtexts.h>
#include <filestream/filestream.h>
#include <stashroom/stashroom.h>

#include <cstdio>
#include <string>

namespace {

// Starts at 0 and cuts the text to what Read gives, at most 100 bytes.
std::string readBack(DORV_StrBaseIO& stream) {
  std::string text(100, ' ');
  stream.Seek(0, SeekFromStart);
  text.resize(stream.Read(text.data(), text.size()));
  return text;
}

std::string through(DORV_FileStream&& stream, const std::string& text) {
  stream.Write(text.data(), text.size());
  stream.Flush();
  return readBack(stream);
}

// Close ends the writing; readFilePosInfo then turns the same object to reading, so the order is
// fixed.
std::string throughBlocks(const std::string& text) {
  zcmpsFilestr stream(DORV_FileStream("blocks", "wb"));
  stream.setRow0Pos(0);
  stream.Write(text.data(), text.size());
  stream.Close();
  stream.readFilePosInfo(0, false);
  return readBack(stream);
}

// One block takes the whole way: a worker packs and writes it, it is read back packed, unpacked by
// zlib, packed and unpacked by LZ4, and compared with what the unpacking reader gives. A
// difference gives an empty text.
std::string throughWorkers(std::string text) {
  ExtNameStr name;
  name.SetU8("workers");
  const RefCountPtr<DORV_File> file(new DORV_File);
  file->Open(name, "w+bD", DORV_File::kDenyWrite);
  filePosInfo table;
  PreIOThread_W_C writer(*file, table, table.blockSize, 0, 0);
  writer.initWorker(false);
  writer.startWorker();
  writer.writeBlock(text.data(), text.size(), 0);
  // The worker must have finished before the file is read.
  writer.stopWorker();

  char packed[100];
  size_t room = text.size();
  const size_t size = multiThreadForFilestr(*file, 100).readBlock(packed, sizeof packed, 0);
  // The question marks wipe the old text, so it can't pass for the result of an unpacking that
  // wrote nothing.
  zlibCompressBlock().decompressBlock(packed, size, text.assign(room, '?').data(), room);
  const size_t shrunk =
      lz4CompressBlock::compressBlock(text.data(), room, packed, sizeof packed, 0);
  lz4CompressBlock::decompressBlock(packed, shrunk, text.assign(room, '?').data(), room);
  const size_t inflated = PreIOThread_R_D(*file, table, 100).readBlock(packed, sizeof packed, 0);
  return text == std::string(packed, inflated) ? text : "";
}

void printErrors() {
  for (const int number : {SystemFileException::kBadFormat, SystemFileException::kEndsEarly}) {
    try {
      const QuietErrors quiet;
      SystemFileException(number, "", "", 0).Raise("a.sav");
    } catch (const ErrorText& error) {
      std::printf("%d %s\n", error._number, error._text.c_str());
    }
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 2) PathFactory::getPathInstance()->SetStringTablePath(arguments[2]);
  if (arguments[1] == std::string("errors")) {
    printErrors();
    return 0;
  }
  SetKeepEncrypt(true);
  // Each step takes the text that the one before gave back, so a loss in one shows in the printed
  // greeting.
  std::string text = through(DORV_FileStream("plain", "w+bD", true), "hello");
  text = through(ZCompressed_FileStream("compressed", "w+bD"), text);
  text = through(zcmpsSort_FileStream("sorted", "w+bD", true), text);
  text = throughWorkers(throughBlocks(through(DORV_TempFile("cache"), text)));
  // The task holds text by reference, so main waits for it.
  ZCompressionPool::Instance().Start([&] { std::puts(text.c_str()); }).wait();
}
