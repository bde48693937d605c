// Names in an order of their own, found whatever their letter case: those of attributes, and of the
// members of a set.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "backend/casebook/dictionary/position_index.h"

namespace casebook {

// In the active encoding.
bool sameName(std::string_view left, std::string_view right);

class NameList {
 public:
  const std::vector<std::string>& names() const { return names_; }

  // The first position of the name, or -1.
  int find(std::string_view name) const;
  void append(std::string name);
  // `name` differs from the one at `position` in letter case at most.
  void respell(int position, const std::string& name) { names_[position] = name; }
  void erase(int position);

 private:
  std::vector<std::string> names_;
  PositionIndex index_;
  // Letter case depends on the encoding, and a list may outlive the one that it was indexed in.
  int indexedEncoding_ = 0;
};

}  // namespace casebook
