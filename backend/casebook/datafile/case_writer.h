// Puts cases behind a dictionary or behind the cases that a file has, and completes the file.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "backend/casebook/datafile/case_reader.h"
#include "filestream/compressed_stream.h"

namespace casebook {

class CaseWriter {
 public:
  // `file` is open for reading and writing; it and `layout` must outlive the writer. Without `end`
  // the file is new and ends with its dictionary.
  CaseWriter(DORV_FileStream& file, const CaseLayout& layout, const CaseReader::End* end);

  // Failures are error 1202. After one, only `takeBack` may follow.
  void WriteCase(const OBS* area);
  // Writes what is left, and both case counts.
  void Finish();
  // In the file, with those that it had.
  std::int64_t caseCount() const { return cases_; }
  // Makes a file that was being extended what it was before, with the case count that it announced,
  // as far as the disk allows. Not one of zlib blocks, which is only ever extended in a copy.
  void takeBack(std::int64_t announced) noexcept;

 private:
  DORV_FileStream& file_;
  const CaseLayout& layout_;
  std::unique_ptr<zcmpsFilestr> blocks_;
  std::optional<ByteCodeWriter> codes_;
  std::vector<OBS> fileCase_;
  std::int64_t cases_ = 0;

  struct Before {
    std::int64_t position;
    std::string tail;  // the file's bytes from there on, which the new cases replace
  };
  std::optional<Before> before_;
};

}  // namespace casebook
