// What the tests of the dictionary and of its cases share.
#pragma once

#include <bit>
#include <initializer_list>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "casebook/data_source.h"
#include "errtexts/error_text.h"
#include "hostlayer/converters.h"

namespace casebook::testing {

// The process's encoding while it lives: UTF-8 mode, or with a name that code page.
class ActiveEncoding {
 public:
  explicit ActiveEncoding(const char* codePage = nullptr)
      : oldMode_(qUTF8mode()), oldCodePage_(DORVMBDefaultCodePage()) {
    SetUTF8mode(codePage == nullptr);
    if (codePage) DORVMBConverterSet_A(codePage);
  }
  ~ActiveEncoding() {
    DORVMBConverterSet_A(oldCodePage_.c_str());
    SetUTF8mode(oldMode_);
  }

 private:
  int oldMode_;
  std::string oldCodePage_;
};

using Columns = std::initializer_list<std::pair<const char*, int>>;

// Names and types.
inline void addColumns(DORV_DataSource& source, Columns columns) {
  for (const auto& [name, type] : columns) source.MakeVariable(type).SetName(name);
}

struct Dictionary : DataFreeDataSource {
  Dictionary(Columns columns = {}) { addColumns(*this, columns); }
};

inline std::vector<std::string> namesOf(const DORV_DataSource& source) {
  std::vector<std::string> names;
  for (unsigned index = 0; index < source.ColumnCount(); ++index)
    names.emplace_back(source.GetVariable(static_cast<int>(index)).GetName());
  return names;
}

inline OBS cell(double number) { return std::bit_cast<OBS>(number); }

inline std::string bytesAt(const void* cells, std::size_t count) {
  return {static_cast<const char*>(cells), count};
}

// The number of the ErrorText that the work throws, or 0.
template <typename Work>
int errorOf(Work work) {
  const QuietErrors quiet;
  try {
    work();
  } catch (const ErrorText& error) {
    return error._number;
  }
  return 0;
}

// The same numbers in every run.
class Dice {
 public:
  int below(std::size_t limit) { return static_cast<int>(engine_() % limit); }

 private:
  std::mt19937 engine_{27};
};

// Every start of `sound`, and many copies with a few bytes replaced by others of it or by any.
inline std::vector<std::string> damagedCopies(const std::string& sound) {
  constexpr int kCopies = 1000;
  Dice dice;
  std::vector<std::string> copies;
  for (std::size_t length = 0; length < sound.size(); ++length)
    copies.push_back(sound.substr(0, length));
  for (int copy = 0; copy < kCopies; ++copy) {
    std::string& text = copies.emplace_back(sound);
    for (int changes = 1 + dice.below(6); changes > 0; --changes)
      text[dice.below(text.size())] =
          dice.below(2) ? sound[dice.below(sound.size())] : static_cast<char>(dice.below(256));
  }
  return copies;
}

}  // namespace casebook::testing
