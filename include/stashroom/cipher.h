// The cipher for temporary data: AES-128 in ECB mode without padding, under a random key that is
// made once and never leaves the process. Any thread may call.
#pragma once

#include <cstddef>

#pragma GCC visibility push(default)

inline constexpr size_t kCipherBlockSize = 16;

// These four are steps of one stream that the whole process shares, so callers pass whole blocks.
// They return 1 on success. `*output` is new, also after a failed step, and goes to `FreeOutData`.
extern "C" {
int Encrypt(unsigned char** output, int* outputLength, const unsigned char* input, int length);
int Decrypt(unsigned char** output, int* outputLength, const unsigned char* input, int length);
// An end step gives no bytes. It fails when the stream stops inside a block.
int EndEncrypt(unsigned char** output, int* outputLength);
int EndDecrypt(unsigned char** output, int* outputLength);
// Null is ignored.
void FreeOutData(unsigned char* output);
}

// Whole blocks under the same key, apart from that stream: threads don't wait for each other, and
// half a block that someone has left in the stream cannot shift the data. `output` may be `input`.
bool EncryptBlocks(const void* input, void* output, size_t size);
bool DecryptBlocks(const void* input, void* output, size_t size);

#pragma GCC visibility pop
