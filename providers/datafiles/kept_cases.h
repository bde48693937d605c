// The cases of small files that stay the same, decoded. All connections share them, so a query
// needs neither to read nor to decode, and finds the cases with a certain number at once.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "casebook/casebook.h"
#include "providers/datafiles/file_version.h"

namespace datafiles {

class KeptCases {
 public:
  // Those of the file at `path`, read from `source`. Null if they are too many or too few. Whether
  // the file has been in this state all the time is for the caller to find out.
  static std::shared_ptr<const KeptCases> of(const std::string& path, const FileVersion& version,
                                             const DORV_DataSource& source);

  ~KeptCases();

  class Iterator final : public DORV_InputCaseIterator {
   public:
    Iterator(const DORV_DataSource& source, std::shared_ptr<const KeptCases> kept);

    // Starts anew, and passes over cases without this number in the variable.
    void seekOnly(int variable, double number);

    int IsSeekOK() override { return 1; }
    int Seek(std::int64_t row) override;
    std::int64_t Tell() const override { return next_; }

   private:
    int Next() override;

    const std::shared_ptr<const KeptCases> kept_;
    std::int64_t next_ = 0;
    std::ptrdiff_t wantedCell_ = -1;  // of a case; -1 if all cases are wanted
    double wanted_ = 0;
  };

 private:
  KeptCases() = default;

  std::vector<OBS> cells_;
  std::size_t width_ = 0;  // of a case, in cells
};

}  // namespace datafiles
