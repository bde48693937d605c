// Owned cells, and texts in cells.
#include "casebook/cells.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backend/casebook/dictionary/cell_values.h"
#include "hostlayer/strings.h"

// Owns a run of 8 byte cells, a single one in place and several on the heap, with count_ telling
// which member of the union is in use. The other constructors and the assignment build on this one
// and on the copying one, and textCell borrows the latter to pad a text.
CellArray::CellArray() noexcept : cells_{.single = casebook::blankCell()} {}

CellArray::CellArray(int count, const void* source, std::size_t sourceBytes)
    : count_(std::max(count, 1)) {
  if (count_ > 1) cells_.several = new OBS[count_];
  const std::size_t taken = std::min(sourceBytes, bytes());
  char* target = casebook::bytesOf(data());
  // A longer source is cut and a shorter one padded: 3 bytes for one cell are followed by 5
  // blanks.
  std::copy_n(static_cast<const char*>(source), taken, target);
  std::fill(target + taken, target + bytes(), ' ');
}

CellArray::CellArray(const CellArray& other)
    : CellArray(static_cast<int>(other.count_), other.data(), other.bytes()) {}

CellArray::CellArray(CellArray&& other) noexcept : CellArray() {
  std::swap(cells_, other.cells_);
  std::swap(count_, other.count_);
}

CellArray& CellArray::operator=(CellArray other) noexcept {
  std::swap(cells_, other.cells_);
  std::swap(count_, other.count_);
  return *this;
}

CellArray::~CellArray() {
  if (count_ > 1) delete[] cells_.several;
}

bool CellArray::operator==(const CellArray& other) const {
  // Compares bits, not numbers, so 0.0 and -0.0 differ.
  return count_ == other.count_ && std::memcmp(data(), other.data(), bytes()) == 0;
}

namespace casebook {

OBS textCell(std::string_view text) { return CellArray(1, text.data(), text.size())[0]; }

void storeText(OBS* target, std::size_t size, std::string_view text) {
  // An empty view may hold a null pointer; this puts a real one in its place.
  if (text.empty()) text = "";
  DORVMBCopyToFixed_A(bytesOf(target), static_cast<int>(size), text.data(),
                      static_cast<int>(std::min(text.size(), size)));
}

}  // namespace casebook
