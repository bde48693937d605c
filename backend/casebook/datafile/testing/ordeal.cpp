// The copy is made of the file's own source, not of a view, so its cases must be the same bytes.
#include "backend/casebook/datafile/testing/ordeal.h"

#include <memory>

#include "casebook/casebook.h"
#include "errtexts/error_text.h"

namespace samples {
namespace {

using Cases = std::unique_ptr<DORV_InputCaseIterator>;

std::string bytesOf(const DORV_InputCaseIterator& cases) {
  const std::size_t size = cases.GetDataSource().GetObsAreaSize() * sizeof(OBS);
  return {reinterpret_cast<const char*>(cases.GetObsPointer(0)), size};
}

// Zero bytes at the end of a very long string's segment are the one thing that saving may lose.
bool savesWhole(const DORV_DataSource& source, const std::string& bytes) {
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index) {
    const int width = source.GetVariable(index).GetType();
    const auto value = std::string_view(bytes).substr(source.ObsIndex(index) * sizeof(OBS), width);
    // A zero byte anywhere in a string of more than 255 bytes is enough for false; shorter strings
    // are not excused.
    if (width > 255 && value.find('\0') != value.npos) return false;
  }
  return true;
}

std::string checkCopy(const DORV_DataSource& file, std::vector<std::string> rows,
                      const std::string& path) {
  SystemFileDataSource copy;
  copy.CopyDictionary(file);
  copy.SetFileSpec(path.c_str());
  // The number of cases picks the level, so different files try all three and a given file repeats
  // its own: 7 cases give 1.
  copy.SetCompressionLevel(static_cast<int>(rows.size() % 3));
  copy.CommitDictionary();
  for (std::size_t row = 0; row < rows.size(); ++row) {
    // Closing halfway makes the later rows additions to a finished file. Of 5 rows, two come
    // before the Close; a single row comes after it.
    if (row == rows.size() / 2) copy.Close();
    copy.AddRow(reinterpret_cast<const OBS*>(rows[row].data()));
  }
  copy.Close();

  const SystemFileDataSource again(path, "", false);
  if (again.ColumnCount() != file.ColumnCount()) return "wrong: the copy has other variables";
  const std::vector<std::string> found = casesOf(again);
  if (found.size() != rows.size()) return "wrong: the copy has other cases";
  for (std::size_t row = 0; row < rows.size(); ++row) {
    if (found[row] != rows[row] && savesWhole(file, rows[row])) return "wrong: a case has changed";
  }
  return std::to_string(rows.size()) + " cases";
}

}  // namespace

std::vector<std::string> casesOf(DORV_InputCaseIterator& cases) {
  std::vector<std::string> rows;
  while (cases.NextCase()) rows.push_back(bytesOf(cases));
  return rows;
}

std::vector<std::string> casesOf(const DORV_DataSource& source) {
  return casesOf(*Cases(source.MakeIterator(nullptr)));
}

// Returns the number of the error if the file cannot be shown and read through, a text beginning
// with "wrong" if a later step fails, and otherwise the number of cases, as in "20 cases".
std::string ordeal(const std::string& path, const std::string& copy) {
  const QuietErrors quiet;
  std::unique_ptr<DORV_DataSource, decltype(&DeleteLine)> shown(nullptr, DeleteLine);
  try {
    shown.reset(SystemFileDataSource::GetSystemFile(path, "", false, nullptr));
    // The result is dropped. Reading to the end here lets a damaged file raise its error where
    // that is an accepted outcome; in the second try block it would count as wrong.
    casesOf(*shown);
  } catch (const ErrorText& error) {
    return std::to_string(error._number);
  }

  const DORV_DataSource& file = shown->GetParentSource() ? *shown->GetParentSource() : *shown;
  try {
    const std::vector<std::string> rows = casesOf(file);
    const Cases cases(file.MakeIterator(nullptr));
    // Seeks to the middle, past the end, to the last case and back to the first. Without cases,
    // rows.size() - 1 wraps round and becomes -1 in the cast, so NextCase must fail for each and
    // no row is compared.
    for (const std::size_t row : {rows.size() / 2, rows.size(), rows.size() - 1, std::size_t{0}}) {
      cases->Seek(static_cast<std::int64_t>(row));
      if (cases->NextCase() != (row < rows.size()) ||
          (row < rows.size() && bytesOf(*cases) != rows[row]))
        return "wrong: a seek gives another case";
    }
    return checkCopy(file, rows, copy);
  } catch (const ErrorText& error) {
    // Two names of a code page's file may be one in UTF-8, in which the copy is written.
    const bool isExcused = error._number == 1505 && shown->GetParentSource();
    return isExcused ? "1505" : "wrong: " + error._text;
  }
}

}  // namespace samples
