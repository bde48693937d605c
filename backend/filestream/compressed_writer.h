// The writing half of `zcmpsFilestr`: it gathers bytes into blocks, and ends with the table and the
// heading. Once a write has failed it takes nothing more.
#pragma once

#include <optional>
#include <string>

#include "backend/filestream/block_layout.h"
#include "filestream/compressed_stream.h"
#include "filestream/workers.h"

class zcmpsFilestr::Writer {
 public:
  // Starts a new stream. `failure` is the errno of a write that has already gone wrong, or 0.
  Writer(DORV_File& file, int64_t start, bool withThread, int failure);
  // Continues the stream of `layout` from position `end`.
  Writer(DORV_File& file, const filestream::BlockLayout& layout, int64_t end);

  int64_t end() const { return end_; }
  int failure() const { return failure_; }

  // A failure shows as fewer bytes, or as false, with errno; or it is raised.
  size_t write(const char* source, size_t count);
  bool flush();
  bool finish();

 private:
  // What appending overwrites: the blocks that it writes again, the table, and the heading.
  struct Backup {
    int64_t fileSize;
    int64_t offset;
    std::string blocksAndTable;
    std::string heading;
  };

  template <typename Step>
  bool attempt(Step step);
  void fail(int error);
  bool storeHeld();
  bool put(const std::string& bytes, int64_t offset);

  RefCountPtr<DORV_File> file_;
  filestream::BlockLayout layout_;
  std::optional<PreIOThread_W_C> worker_;
  std::optional<Backup> backup_;
  StreamBuffer block_;
  size_t held_ = 0;
  int64_t end_;
  int failure_ = 0;
};
