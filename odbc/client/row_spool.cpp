// A row that is written again is appended, and its old bytes stay unused.
#include "odbc/client/row_spool.h"

namespace odbc::client {

bool RowSpool::write(uint64_t index, std::string_view row) {
  if (!files_) files_ = std::make_unique<Files>();
  const Place place{files_->rows.size(), row.size() + 1};
  return files_->rows.write(place.offset, row.data(), row.size()) &&
         files_->places.write(index * sizeof place, &place, sizeof place);
}

bool RowSpool::read(uint64_t index, std::string& row, bool& found) {
  Place place{};
  if (index < count() && !files_->places.read(index * sizeof place, &place, sizeof place))
    return false;
  if (!(found = place.sizePlusOne != 0)) return true;
  row.resize(place.sizePlusOne - 1);
  return files_->rows.read(place.offset, row.data(), row.size());
}

}  // namespace odbc::client
