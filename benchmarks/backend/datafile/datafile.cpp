// System data files in the page cache, beside what their bytes cost at the least: the system's
// calls, zlib, OpenSSL and SQLite. A case has 20 numbers, half of them small integers, and two
// short strings.
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <sqlite3.h>
#include <zlib.h>

#include "backend/casebook/datafile/testing/samples.h"
#include "benchmarks/support/child_process.h"
#include "benchmarks/support/timing.h"
#include "platform/file.h"
#include "platform/paths.h"

using namespace samples;

namespace {

constexpr int kCases = 1'000'000, kNumbers = 20, kCells = kNumbers + 2;
// The block is 4,190,208 bytes, which is 4 MB less 4 KB.
constexpr std::size_t kPiece = 128 << 10, kZlibBlock = 0x3FF000;

volatile double sink;

double best(const Work& work) {
  return std::min({secondsOf(work), secondsOf(work), secondsOf(work)});
}

// The cases repeat after a while, so that making them costs nothing.
const OBS* caseAt(int number) {
  // A million cases go through these 1009 about 991 times. They are made on the first call and
  // kept, and the default seed makes them the same in each run and each process.
  constexpr int kDifferent = 1009;
  static const std::vector<OBS> cells = [] {
    std::mt19937 random;
    std::vector<OBS> made(kDifferent * kCells);
    for (std::size_t at = 0; at < made.size(); ++at) {
      // A case has an even number of cells, so odd and even places keep their columns from case to
      // case: the odd ones get 0 to 9, the even ones fractions up to 142,857.
      made[at].NUMBER = at % 2 ? random() % 10 : random() % 1'000'000 / 7.;
      // The four digits run from 1000 to 9999, so each text is exactly eight characters and fills
      // the string without a terminator. Whoever reads these cells must pass the length.
      if (at % kCells >= kNumbers)
        std::ranges::copy("name" + std::to_string(1000 + random() % 9000), made[at].STRING);
    }
    return made;
  }();
  // The operators work from left to right: case 1010 is first reduced to case 1, and then starts
  // at cell 22.
  return &cells[number % kDifferent * kCells];
}

void write(const std::string& path, Form form, int cases = kCases) {
  // Each repeat makes a new file instead of writing over the pages of an old one. systemTimes does
  // the same, so both pay for it.
  platform::removeFile(path);
  const auto file = newFile(path, form);
  for (int cell = 0; cell < kCells; ++cell)
    addVariable(*file, "v" + std::to_string(cell), cell < kNumbers ? 0 : 8);
  for (int number = 0; number < cases; ++number) file->AddRow(caseAt(number));
  // Close ends the writing, so its cost belongs to the time, and the file is complete before a
  // reader opens it.
  file->Close();
}

void read(const std::string& path, Form form) {
  const SystemFileDataSource file(path, form.password ? form.password : "", false);
  // The iterator puts each case into this area, which needs one cell for each of the 22 variables.
  // Using a single cell is enough, since the loop still steps through the whole file.
  OBS area[kCells];
  for (const std::unique_ptr<DORV_InputCaseIterator> cases(file.MakeIterator(area));
       cases->NextCase();)
    sink = area[0].NUMBER;
}

struct Times {
  double writing, reading;
};

Times timesOf(const std::string& path, Form form) {
  // Braces are evaluated from left to right, so the file is written before it is read. Afterwards
  // the path still holds the file in this form, and main relies on that.
  return {best([&] { write(path, form); }), best([&] { read(path, form); })};
}

Times systemTimes(const std::string& path, std::size_t size) {
  std::string piece(kPiece, 'x');
  return {best([&] {
            platform::removeFile(path);
            platform::File file = platform::File::open(path, O_WRONLY | O_CREAT);
            // Whole pieces are written, so the file may exceed the size asked for by less than 128
            // KB. The reading below ends at the first call that returns nothing.
            for (std::size_t done = 0; done < size; done += kPiece) file.write(piece);
          }),
          best([&] {
            for (platform::File file = platform::File::open(path); file.read(piece.data(), kPiece);)
              continue;
          })};
}

Bytef* bytesOf(std::string& text) { return reinterpret_cast<Bytef*>(text.data()); }

Times zlibTimes(std::string bytes) {
  Times times{};
  // compressBound gives the largest result possible for a block, so compress2 cannot run out of
  // room even on data that does not shrink.
  std::string packed(compressBound(kZlibBlock), '\0');
  for (std::size_t at = 0; at < bytes.size(); at += kZlibBlock) {
    // The last block may be shorter. packedSize goes in as the room available and comes out as the
    // bytes used, which uncompress then needs as its input length.
    uLongf size = std::min(kZlibBlock, bytes.size() - at), packedSize = packed.size();
    times.writing +=
        secondsOf([&] { compress2(bytesOf(packed), &packedSize, bytesOf(bytes) + at, size, 1); });
    // Unpacks over the bytes it came from and so restores them, which leaves the text intact for
    // the blocks that follow.
    times.reading +=
        secondsOf([&] { uncompress(bytesOf(bytes) + at, &size, bytesOf(packed), packedSize); });
  }
  return times;
}

// Takes a copy of the bytes because the encryption works in place. Their number must fit an int,
// as EVP_EncryptUpdate takes its length as one.
double openSslTime(std::string bytes) {
  return best([&] {
    unsigned char keys[64], salt[16] = {};
    int size = static_cast<int>(bytes.size());
    // A length of -1 makes OpenSSL measure the password itself. The 600,000 rounds cost the same
    // for any file size; they give 64 bytes, the first half for AES-256 and the second for the
    // HMAC.
    PKCS5_PBKDF2_HMAC("secret", -1, salt, sizeof salt, 600'000, EVP_sha256(), sizeof keys, keys);
    EVP_CIPHER_CTX* aes = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(aes, EVP_aes_256_ctr(), nullptr, keys, salt);
    EVP_EncryptUpdate(aes, bytesOf(bytes), &size, bytesOf(bytes), size);
    EVP_CIPHER_CTX_free(aes);
    // The digest goes over the first half of the keys, which the cipher no longer needs, while the
    // second half is still the key of this call.
    HMAC(EVP_sha256(), keys + 32, 32, bytesOf(bytes), bytes.size(), keys, nullptr);
  });
}

double sqliteScanTime(const std::string& path) {
  sqlite3* db = nullptr;
  sqlite3_stmt* statement = nullptr;
  std::string columns = "c0", markers = "?";
  for (int cell = 1; cell < kCells; ++cell)
    columns += ", c" + std::to_string(cell), markers += ", ?";
  sqlite3_open(path.c_str(), &db);
  // Columns without a type keep numbers and texts as they are bound. One transaction around all
  // inserts spares a commit for each case.
  sqlite3_exec(db, ("BEGIN; CREATE TABLE t (" + columns + ")").c_str(), nullptr, nullptr, nullptr);
  sqlite3_prepare_v2(db, ("INSERT INTO t VALUES (" + markers + ")").c_str(), -1, &statement,
                     nullptr);
  for (int number = 0; number < kCases; ++number) {
    const OBS* cells = caseAt(number);
    for (int cell = 0; cell < kCells; ++cell) {
      // The length of 8 is given because the strings have no terminator.
      cell < kNumbers
          ? sqlite3_bind_double(statement, cell + 1, cells[cell].NUMBER)
          : sqlite3_bind_text(statement, cell + 1, cells[cell].STRING, 8, SQLITE_STATIC);
    }
    sqlite3_step(statement);
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
  sqlite3_exec(db, "COMMIT", nullptr, nullptr, nullptr);
  sqlite3_prepare_v2(db, "SELECT * FROM t", -1, &statement, nullptr);
  const double seconds = best([&] {
    // Only the scan is timed, not the filling above. The reset at the start takes the statement
    // back to the first row after the pass before.
    for (sqlite3_reset(statement); sqlite3_step(statement) == SQLITE_ROW;) {
      for (int cell = 0; cell < kCells; ++cell)
        sink = cell < kNumbers ? sqlite3_column_double(statement, cell)
                               : *sqlite3_column_text(statement, cell);
    }
  });
  sqlite3_finalize(statement);
  sqlite3_close(db);
  return seconds;
}

// A tenth of the variables are very long strings.
double dictionaryTime(const std::string& path, int variables) {
  DataFreeDataSource source;
  for (int index = 0; index < variables; ++index) {
    const std::string name = "question_" + std::to_string(index);
    // Indexes 0, 10, 20 and so on get strings of width 300, the others are numbers.
    addVariable(source, name, index % 10 ? 0 : 300).SetLabel(("The " + name).c_str());
  }
  return best([&] {
    const auto file = newFile(path, {});
    // The dictionary is copied and the path set before CommitDictionary writes it out, and the
    // file is closed before it is opened again. The time covers both saving and opening.
    file->CopyDictionary(source);
    file->SetFileSpec(path.c_str());
    file->CommitDictionary();
    file->Close();
    sink = SystemFileDataSource(path, "", false).ColumnCount();
  });
}

void reportBoth(const std::string& what, Times ours, Times theirs, const char* other) {
  report((what + ": writing").c_str(), ours.writing, theirs.writing, other);
  report((what + ": reading").c_str(), ours.reading, theirs.reading, other);
}

}  // namespace

int main() {
  const InEncoding utf8("UTF-8");
  const platform::TemporaryFolder folder;
  const std::string path = folder.pathOf("cases.sav");
  for (const auto& [compression, cases] : {std::pair{0, kCases}, {2, kCases}, {1, 10 * kCases}}) {
    // Each setting runs in a child process, so its memory does not include what earlier ones left
    // behind. The limit is the same for one million cases and for ten, so memory must not grow
    // with the file.
    const Measurement run = inChildProcess([&] {
      write(path, {compression}, cases);
      read(path, {});
    });
    std::printf("%d cases in compression %d: %.0f MB (at most 48)\n", cases, compression,
                run.megabytes);
  }

  const Times plain = timesOf(path, {0});
  reportBoth("plain", plain, systemTimes(path, sizeof(OBS) * kCells * kCases),
             "the system's (at most 2)");
  const Times coded = timesOf(path, {1});
  // timesOf has just left the file with byte codes at this path. It has to be read now, because
  // the next timing overwrites it; its bytes are the input for zlib and OpenSSL below.
  const std::string codes = platform::readFile(path);
  reportBoth("byte codes", coded, plain, "plain (at most 3)");
  report("byte codes: reading", coded.reading, sqliteScanTime(folder.pathOf("sqlite")),
         "SQLite (at most 0.2)");

  // Compression 2 and the password are taken to work on top of the byte codes, so subtracting the
  // times of the plain byte codes leaves what the extra layer costs.
  const auto added = [&](Form form) {
    const Times times = timesOf(path, form);
    return Times{times.writing - coded.writing, times.reading - coded.reading};
  };
  reportBoth("what zlib adds", added({2}), zlibTimes(codes), "zlib's own (at most 1.2)");
  const double cipher = openSslTime(codes);
  reportBoth("what a password adds", added({1, "secret"}), {cipher, cipher},
             "OpenSSL's own (at most 1.5)");
  // Ten times the variables: linear work gives a ratio near 10, and quadratic work would give one
  // near 100.
  report("100,000 variables saved and opened", dictionaryTime(path, 100'000),
         dictionaryTime(path, 10'000), "10,000 (at most 20)");
}
