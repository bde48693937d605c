// Numbered rows of any length, in bounded memory: one temporary file holds their bytes one after
// another, a second where each begins and how long it is. No file is made until they outgrow their
// caches.
#pragma once

#include <memory>
#include <string>

#include "odbc/base/temporary_file.h"

namespace odbc::client {

class RowSpool {
 public:
  // A row may be written again, and the rows in any order.
  [[nodiscard]] bool write(uint64_t index, std::string_view row);
  // `found` is false for a row that was never written.
  [[nodiscard]] bool read(uint64_t index, std::string& row, bool& found);
  // One more than the highest index.
  uint64_t count() const { return files_ ? files_->places.size() / sizeof(Place) : 0; }
  void clear() { files_.reset(); }

 private:
  struct Place {
    uint64_t offset;
    uint64_t sizePlusOne;  // what was never written reads as 0
  };
  struct Files {
    KvTmpFile rows, places;
  };
  std::unique_ptr<Files> files_;
};

}  // namespace odbc::client
