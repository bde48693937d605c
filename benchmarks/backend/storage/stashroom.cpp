// The cipher beside OpenSSL called directly, and the removal of a folder beside `rm -rf`.
#include <openssl/evp.h>

#include <cstdlib>
#include <vector>

#include "benchmarks/support/timing.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "stashroom/stashroom.h"

// Times `Encrypt` against a bare OpenSSL context on 4 MB, then the removal of a folder of 100,000
// files against the shell's. `Encrypt` hands out a new buffer that each run frees, while OpenSSL
// writes into one kept throughout. `fill` makes the files again for `compare`, since a removal
// leaves none.
int main() {
  constexpr int kBytes = 4 << 20;
  std::vector<unsigned char> plain(kBytes, 'p'), secret(kBytes + kCipherBlockSize);
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  EVP_EncryptInit(context, EVP_aes_128_ecb(), plain.data(), nullptr);
  int length;
  const auto encrypt = [&] {
    unsigned char* output;
    Encrypt(&output, &length, plain.data(), kBytes);
    FreeOutData(output);
  };
  compare(
      "Encrypt, 4 MB", encrypt, "OpenSSL",
      [&] { EVP_EncryptUpdate(context, secret.data(), &length, plain.data(), kBytes); }, 200);
  EVP_CIPHER_CTX_free(context);

  const platform::TemporaryFolder scratch;
  const std::string folder = scratch.pathOf("full/");
  const auto fill = [&] {
    platform::createFolders(folder);
    for (int i = 0; i < 100'000; ++i) platform::writeFile(folder + std::to_string(i), "");
  };
  // Gathers the results of both ways, so one non-zero result makes the program return 1.
  int failed = 0;
  compare(
      "removing 100,000 files",
      [&] { failed |= DorvStashrooms::RecursiveDeleteDirContents(folder, 0); }, "rm -rf",
      [&] { failed |= std::system(("rm -rf " + folder).c_str()); }, 2, fill);
  return failed != 0;
}
