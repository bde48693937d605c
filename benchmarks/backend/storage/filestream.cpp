// filestream [MEGABYTES]: the streams beside stdio, the system calls and zlib, on a gigabyte in the
// page cache unless told otherwise; and what they need of memory.
#include <zlib.h>

#include <memory>
#include <random>
#include <vector>

#include "benchmarks/support/child_process.h"
#include "benchmarks/support/timing.h"
#include "casebook/temporary_file.h"
#include "filestream/filestream.h"
#include "platform/file.h"
#include "stashroom/stashroom.h"

namespace {

// Times the file streams against stdio, system calls and zlib, with the same amount of data on
// both sides, and takes the peak memory of such work in child processes. `main` sets `total`,
// `path` and `sample`, which the rest share: `inRecords` cuts `sample` into records for writers
// and readers alike. Order matters: readers need the file that the writers before them have left,
// and `measureSmallFiles` comes last because it leaves `total` at 1000.
constexpr size_t kRecord = 80;
constexpr size_t kPiece = 8 << 20;
constexpr size_t kBlock = DORV_FileStream::kBufferSize;

size_t total;
std::string path;
std::string sample;  // a block of survey answers, and a record more

// Calls `move(bytes, size)` until `total` bytes have moved.
template <typename Move>
void inRecords(Move move) {
  // Offsets wrap within the block, and a record that starts near its end runs on into the extra
  // record of `sample`. The last record is moved whole: a total of 1000 makes 13 calls and 1040
  // bytes.
  for (size_t done = 0; done < total; done += kRecord) move(&sample[done % kBlock], kRecord);
}

void writeRecords(DORV_FileStream& stream) {
  inRecords([&](char* bytes, size_t size) { stream.Write(bytes, size); });
  if (!stream.Flush()) throw std::runtime_error("the disk is full");
}

void readRecords(DORV_FileStream& stream) {
  char record[kRecord];
  stream.Seek(0, SeekFromStart);
  inRecords([&](char*, size_t size) { stream.Read(record, size); });
  // Reading stops just where the writing did, so the end is met only if bytes are missing.
  if (stream.EndOfFile()) throw std::runtime_error("the stream has ended early");
}

void setCompression(int32_t mode) {
  int64_t status;
  SETZCOMPRESSION(&mode, &status);
}

void comparePlain() {
  constexpr int kRuns = 3;
  const Work discard = [] { std::remove(path.c_str()); };
  const Work withFwrite = [] {
    std::FILE* file = std::fopen(path.c_str(), "wb");
    inRecords([&](char* bytes, size_t size) { std::fwrite(bytes, 1, size, file); });
    std::fclose(file);
  };
  const Work withFread = [] {
    std::FILE* file = std::fopen(path.c_str(), "rb");
    for (char record[kRecord]; std::fread(record, 1, kRecord, file) > 0;) continue;
    std::fclose(file);
  };
  const auto onFile = [](const char* mode, auto work) -> Work {
    // Opening and closing fall within the timed work, as they do for stdio.
    return [=] {
      DORV_FileStream stream(path.c_str(), mode);
      work(stream);
    };
  };
  compare("writing records", onFile("wb", writeRecords), "fwrite", withFwrite, kRuns, discard);
  compare("reading records", onFile("rb", readRecords), "fread", withFread, kRuns);

  std::unique_ptr<DORV_TempFile> temporary;
  const Work fill = [&] { writeRecords(*(temporary = std::make_unique<DORV_TempFile>("xfrm"))); };
  compare("writing records, temporary file", fill, "fwrite", withFwrite, kRuns, [&] {
    discard();
    // Otherwise the assignment in `fill` would destroy the previous file within the timed run.
    temporary.reset();
  });
  // The reading runs need a full file, whatever the runs before have left.
  fill();
  compare(
      "reading records, temporary file", [&] { readRecords(*temporary); }, "fread", withFread,
      kRuns);
  temporary.reset();

  std::string piece(kPiece, 'p');
  const auto inPieces = [&](auto move) {
    // Rounds up to whole pieces, for both sides alike; 1 GB makes 128.
    for (size_t done = 0; done < total; done += kPiece) move();
  };
  compare(
      "writing pieces of 8 MB",
      onFile("wb", [&](auto& stream) { inPieces([&] { stream.Write(piece.data(), kPiece); }); }),
      "write",
      [&] {
        platform::File file = platform::File::open(path, O_WRONLY | O_CREAT);
        inPieces([&] { file.write(piece); });
      },
      kRuns, discard);
  compare(
      "reading pieces of 8 MB",
      onFile("rb", [&](auto& stream) { inPieces([&] { stream.Read(piece.data(), kPiece); }); }),
      "read",
      [&] {
        platform::File file = platform::File::open(path);
        inPieces([&] { file.read(piece.data(), kPiece); });
      },
      kRuns);
}

// zlib's own work on one block.
struct Zlib {
  // `size` goes in as the room in `packed` and comes out as the compressed length, which `inflate`
  // needs, so `deflate` has to run first.
  void deflate() { compress2(packed.data(), &(size = packed.size()), plain(), kBlock, 1); }
  void inflate() {
    uLongf room = kBlock;
    uncompress(back.data(), &room, packed.data(), size);
  }
  static Bytef* plain() { return reinterpret_cast<Bytef*>(sample.data()); }

  std::vector<Bytef> packed = std::vector<Bytef>(compressBound(kBlock));
  std::vector<Bytef> back = std::vector<Bytef>(kBlock);
  uLongf size = 0;
};

// With `busy`, the caller does as much work of its own for each block as zlib does.
void compareCompressed(const std::string& name, const char* purpose, bool busy) {
  Zlib zlib;
  const auto timeOf = [&](void (Zlib::*step)()) {
    return secondsOf([&] {
      for (size_t done = 0; done < total; done += kBlock) (zlib.*step)();
    });
  };
  const auto withOwnWork = [&](void (Zlib::*step)(), auto move) {
    inRecords([&](char* bytes, size_t size) {
      // True for one record in each block, the first that starts there. Were a block 200 bytes,
      // the offsets would run 0, 80, 160, 40, 120, 0, and only 0 and 40 lie below 80.
      if (busy && bytes < &sample[kRecord]) (zlib.*step)();
      move(bytes, size);
    });
  };

  std::unique_ptr<DORV_FileStream> stream;
  // Set for case data only, and then points at the object that `stream` owns.
  zcmpsFilestr* cases = nullptr;
  if (purpose) {
    stream = std::make_unique<DORV_TempFile>(purpose);
  } else {
    stream.reset(cases = new zcmpsFilestr(DORV_FileStream(path.c_str(), "wb")));
    cases->setMultiThread(busy ? 1 : 0);
    cases->setRow0Pos(0);
  }
  const double writing = secondsOf([&] {
    withOwnWork(&Zlib::deflate, [&](char* bytes, size_t size) { stream->Write(bytes, size); });
    // Finishing is part of the time, so that work put off until now is counted.
    cases ? stream->Close() : stream->Flush();
  });
  // A busy caller has already spent zlib's time once: a ratio near 1 means that the stream
  // compressed alongside, near 2 that its work came on top.
  report(("writing " + name).c_str(), writing, timeOf(&Zlib::deflate), "deflate");

  if (cases) {
    cases->setMultiThread(busy ? 2 : 0);
    cases->readFilePosInfo(0, false);
  }
  stream->Seek(0, SeekFromStart);
  char record[kRecord];
  const double reading = secondsOf([&] {
    withOwnWork(&Zlib::inflate, [&](char*, size_t size) { stream->Read(record, size); });
  });
  report(("reading " + name).c_str(), reading, timeOf(&Zlib::inflate), "inflate");
}

// Comes before all else, while this process has no threads and is small.
void measureMemory() {
  // A child that writes one byte shows what the process and the library take anyway; `print`
  // subtracts that.
  const double idle = inChildProcess([] {
                        DORV_TempFile("xfrm").Write("", 1);
                        CleanupStashroom();
                      }).megabytes;
  const auto print = [&](const std::string& what, const Work& work) {
    const Measurement used = inChildProcess([&] {
      work();
      CleanupStashroom();
    });
    std::printf("%-44s %9.1f MB\n", what.c_str(), used.megabytes - idle);
  };
  print("memory of case data, with threads", [] {
    zcmpsFilestr stream(DORV_FileStream(path.c_str(), "wb"));
    stream.setMultiThread(1);
    stream.setRow0Pos(0);
    writeRecords(stream);
    stream.Close();
    stream.setMultiThread(2);
    stream.readFilePosInfo(0, false);
    readRecords(stream);
  });
  for (const std::string purpose : {"xfrm", "cache", "sort"}) {
    print("memory of a temporary file, " + purpose, [&] {
      DORV_TempFile file(purpose.c_str());
      writeRecords(file);
      readRecords(file);
    });
    print("memory of 100 files of 1 KB, " + purpose, [&] {
      std::vector<std::unique_ptr<DORV_TempFile>> files(100);
      // Changes only the child's copy. The files all live until the end, so the figure is for 100
      // at once.
      total = 1000;
      for (auto& file : files) {
        writeRecords(*(file = std::make_unique<DORV_TempFile>(purpose.c_str())));
        readRecords(*file);
      }
    });
  }
}

void measureSmallFiles() {
  constexpr int kFiles = 1000;
  total = 1000;
  for (const char* purpose : {"xfrm", "cache", "sort"}) {
    // A life runs from constructor to destructor; 0.5 s for the thousand prints as 0.500 ms.
    const double seconds = secondsOf([&] {
      for (int i = 0; i < kFiles; ++i) {
        DORV_TempFile file(purpose);
        writeRecords(file);
        readRecords(file);
      }
    });
    std::printf("the life of a file of 1 KB, %-16s %9.3f ms\n", purpose, 1000 * seconds / kFiles);
  }
}

}  // namespace

int main(int count, char** arguments) {
  const platform::TemporaryFolder scratch;
  setenv("DORVTMPDIR", scratch.path().c_str(), 1);
  path = scratch.pathOf("data");
  total = size_t(count > 1 ? std::atoi(arguments[1]) : 1024) << 20;
  // Whole blocks only, so that zlib's loops, which go by the block, cover just `total` bytes.
  total -= total % kBlock;
  std::mt19937 random;
  while (sample.size() < kBlock + kRecord) {
    // Ten answers from 0 to 6 fill a record. The generator has its default seed, so the sample is
    // the same each time.
    const double answer = random() % 7;
    sample.append(reinterpret_cast<const char*>(&answer), sizeof answer);
  }

  setCompression(1);
  measureMemory();
  comparePlain();
  for (const bool busy : {false, true}) {
    const std::string caller = busy ? ", busy caller" : "";
    compareCompressed("case data" + caller, nullptr, busy);
    compareCompressed("a compressed file" + caller, "cache", busy);
    compareCompressed("a sort file" + caller, "sort", busy);
  }
  measureSmallFiles();
}
