// Names that are found whatever their letter case.
#include "backend/casebook/dictionary/name_list.h"

#include <algorithm>
#include <utility>

#include "backend/casebook/dictionary/cell_values.h"
#include "hostlayer/converters.h"
#include "hostlayer/strings.h"

namespace casebook {
namespace {

// A number that changes whenever the active encoding does.
int activeEncoding() { return qUTF8mode() ? -1 : DORVMBDefaultConverterID(); }

// The hash only narrows the search, since find still compares the names with sameName. Names that
// differ in letter case alone have to hash alike, or the index would miss them.
std::uint32_t hashIgnoringCase(std::string_view name) {
  constexpr int kHashedBytes = 512;
  name = upToNul(name);
  char lowerCase[kHashedBytes];
  int status = 0;
  const int length =
      DORVMBMvLower_A(lowerCase, kHashedBytes, name.data(), static_cast<int>(name.size()), &status);
  return hashBytes({lowerCase, static_cast<std::size_t>(length)});
}

}  // namespace

bool sameName(std::string_view left, std::string_view right) {
  return DORVMBqstricmp_A(left.data(), static_cast<int>(left.size()), right.data(),
                          static_cast<int>(right.size()), nullptr);
}

// The index serves only while the encoding it was built in is active. Otherwise the names are
// compared one by one, which is slower but also gives the first match.
int NameList::find(std::string_view name) const {
  if (indexedEncoding_ == activeEncoding())
    return index_.find(hashIgnoringCase(name),
                       [&](int position) { return sameName(names_[position], name); });
  const auto found = std::ranges::find_if(names_, [&](auto& own) { return sameName(own, name); });
  return found == names_.end() ? -1 : static_cast<int>(found - names_.begin());
}

void NameList::append(std::string name) {
  // The new index is filled on the side. If that fails, the old one and its encoding stay as they
  // were.
  if (const int encoding = activeEncoding(); encoding != indexedEncoding_) {
    PositionIndex index;
    for (const std::string& own : names_) index.append(hashIgnoringCase(own));
    index_ = std::move(index);
    indexedEncoding_ = encoding;
  }
  names_.push_back(std::move(name));
  // Both lists must stay equally long, as a position in the index is a position in names_. So the
  // name goes again if the index can't take it.
  try {
    index_.append(hashIgnoringCase(names_.back()));
  } catch (...) {
    names_.pop_back();
    throw;
  }
}

void NameList::erase(int position) {
  names_.erase(names_.begin() + position);
  index_.erase(position);
}

}  // namespace casebook
