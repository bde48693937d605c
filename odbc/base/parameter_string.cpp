// Filling a message's markers. The places of the message's own markers are noted when it is
// appended, and moved along as parameters take their places.
#include "odbc/base/parameter_string.h"

#include "odbc/base/numbers.h"

namespace odbc {

void KvParamStringW::appendMessage(std::u16string_view message) {
  const size_t start = text_.size();
  text_ += message;
  for (size_t at = start; (at = text_.find(u'%', at)) != text_.npos; ++at) markers_.push_back(at);
}

void KvParamStringW::addParam(__int128 number) {
  fill(u'd', number < 0 ? kvFormatNumberW(static_cast<int64_t>(number))
                        : kvFormatNumberW(static_cast<uint64_t>(number)));
}

void KvParamStringW::fill(char16_t kind, std::u16string_view value) {
  ++parameterCount_;
  std::u16string marker = {u'%', kind};
  if (parameterCount_ >= 10) marker += u'x';
  marker += kvFormatNumberW(parameterCount_);

  // From the back, so that only the markers already seen have to move.
  for (size_t i = markers_.size(); i-- > 0;) {
    if (text_.compare(markers_[i], marker.size(), marker) != 0) continue;
    text_.replace(markers_[i], marker.size(), value);
    markers_.erase(markers_.begin() + i);
    for (size_t later = i; later < markers_.size(); ++later) {
      markers_[later] += value.size() - marker.size();
    }
  }
}

}  // namespace odbc
