// What the tests of data files share: a folder, UTF-8 mode, silence, and bytes written by hand.
#pragma once

#include <gmock/gmock.h>

#include "backend/casebook/datafile/testing/ordeal.h"
#include "backend/casebook/datafile/testing/samples.h"
#include "errtexts/errtexts.h"
#include "platform/file.h"

namespace samples {

using Cases = std::unique_ptr<DORV_InputCaseIterator>;

// The number of the error that a statement raises, or 0.
#define ERROR_OF(statement)             \
  [&] {                                 \
    try {                               \
      statement;                        \
      return 0;                         \
    } catch (const ErrorText& raised) { \
      return raised._number;            \
    }                                   \
  }()

inline constexpr Form kPlainForms[] = {{0}, {1}, {2}};
inline constexpr Form kAllForms[] = {{0}, {1}, {2}, {0, "sésame"}, {1, "sésame"}};

// Shows that there is a password but not which, in the traces of failing tests.
inline std::ostream& operator<<(std::ostream& out, const Form& form) {
  return out << "compression " << form.compression << (form.password ? " with a password" : "");
}

// GoogleTest makes a new fixture for each test, so files at path are not shared between tests. The
// members are built in the order they stand in: UTF-8 is active before a test begins, and folder
// must come before path, which is derived from it.
class DataFileTest : public testing::Test {
 protected:
  std::unique_ptr<SystemFileDataSource> open(Form form = {}) const {
    return std::make_unique<SystemFileDataSource>(path, form.password ? form.password : "", false);
  }

  // A file of one number, whose cases are these.
  void writeNumbers(Form form, const std::vector<double>& numbers) const {
    const auto file = newFile(path, form);
    addVariable(*file, "x");
    file->CommitDictionary();
    addNumbers(*file, numbers);
  }
  // Each number is passed as a whole row of one cell, so the file must have a single numeric
  // variable. It serves new files and opened ones, whose cases it extends.
  static void addNumbers(SystemFileDataSource& file, const std::vector<double>& numbers) {
    for (const double number : numbers) {
      const OBS cell{number};
      file.AddRow(&cell);
    }
    file.Close();
  }
  static std::vector<double> numbersOf(const DORV_DataSource& source) {
    std::vector<double> numbers;
    for (const Cases cases(source.MakeIterator(nullptr)); cases->NextCase();)
      numbers.push_back(cases->GetNumericValue(0));
    return numbers;
  }

  const InEncoding utf8{"UTF-8"};
  const QuietErrors quiet;
  const platform::TemporaryFolder folder;
  const std::string path = folder.pathOf("survey.sav");
};

// ---- The pieces of a file

template <typename Number = std::int32_t>
std::string numbers(std::initializer_list<Number> list) {
  // The element type sets the size: numbers({99}) gives 4 bytes, numbers({99.}) gives 8, in the
  // machine's byte order.
  return {reinterpret_cast<const char*>(list.begin()), list.size() * sizeof(Number)};
}

// The text must not be longer than size, or the unsigned difference wraps round to a huge count.
inline std::string padded(std::string text, std::size_t size) {
  return text.append(size - text.size(), ' ');
}

inline std::string header(int compression = 0, int cases = -1, double bias = 100) {
  return "$FL2" + padded("by hand", 60) + numbers({2, -1, compression, 0, cases}) +
         numbers<double>({bias}) + "29 MAY 6913:14:15" + padded("", 64) + std::string(3, '\0');
}

// Width 0 is a number. A string takes one record for its first eight bytes and a continuation,
// marked by -1, for each further eight begun: width 9 gives one, width 48 gives five. The format
// is computed first because the loop uses up width.
inline std::string variable(const std::string& name, int width = 0) {
  const int format = width > 0 ? 0x010000 + (width << 8) : 0x050802;
  std::string record = numbers({2, width, 0, 0, format, format}) + padded(name, 8);
  for (; width > 8; width -= 8) record += numbers({2, -1, 0, 0, 72961, 72961}) + padded("", 8);
  return record;
}

inline std::string extension(int subtype, int unitSize, const std::string& contents) {
  return numbers({7, subtype, unitSize, static_cast<int>(contents.size()) / unitSize}) + contents;
}

// Adds no padding; a caller fills up to four bytes itself, as with the blank after "Age".
inline std::string counted(const std::string& text) {
  return numbers({static_cast<int>(text.size())}) + text;
}

inline const std::string kEnd = numbers({999, 0});

}  // namespace samples
