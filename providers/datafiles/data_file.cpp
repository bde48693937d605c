// Opening, describing and waking a file.
#include "providers/datafiles/data_file.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "errtexts/error_text.h"
#include "filestream/system_file_exception.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"
#include "providers/datafiles/support.h"

namespace datafiles {
namespace {

std::optional<std::u16string> remarkOf(const char* label) {
  return label && *label ? std::optional(wide(label)) : std::nullopt;
}

bool isBefore(const char16_t* left, const char16_t* right) { return glf_wstricmp(left, right) < 0; }

}  // namespace

// A binary search, so byName must be in the order of isBefore. It stops at the first name that
// isn't before the wanted one. That may be a later name, hence the second comparison.
const Description::Column* Description::find(const char16_t* name) const {
  const auto nameAt = [this](std::size_t place) { return columns[place].name.c_str(); };
  const auto found = std::ranges::lower_bound(byName, name, isBefore, nameAt);
  return found != byName.end() && sameName(nameAt(*found), name) ? &columns[*found] : nullptr;
}

ColumnType columnTypeOf(const DORV_Variable& variable) {
  // A type other than 0 is the width of a string. Numbers have 0 and go by their format.
  if (const int width = variable.GetType()) {
    // From this size on, R's buffer is as long as its column, and the terminator takes the last
    // byte.
    constexpr int kFirstWithoutRoom = 256;
    // So 255 stays 255, but 256 becomes 257.
    const int size = width < kFirstWithoutRoom ? width : width + 1;
    return {SQL_VARCHAR, u"VARCHAR", size, size, DAMOBJ_NULL};
  }
  switch (variable.GetFormat().GetType()) {
    case FMT_DATE:
    case FMT_ADATE:
    case FMT_JDATE:
    case FMT_MOYR:
    case FMT_QYR:
    case FMT_WKYR:
    case FMT_EDATE:
    case FMT_SDATE: return {SQL_DATE, u"DATE", 6, 10, DAMOBJ_NULL};
    // The precision counts the characters of yyyy-mm-dd hh:mm:ss.fff, which are 23, and the scale
    // its 3 decimals.
    case FMT_DATETIME:
    case FMT_YMDHMS: return {SQL_TIMESTAMP, u"TIMESTAMP", 16, 23, 3};
    default:  // also durations, which may exceed a day
      return {SQL_DOUBLE, u"DOUBLE", 8, 15, DAMOBJ_NULL};
  }
}

// Only a file that is the same before and after is surely the one that was opened. If it never is,
// reading it tells that it has changed.
DataFile::DataFile(const std::string& path, const std::string& oldEncoding) : path_(path) {
  // At most ten openings. The source of the last one is kept even if the versions still differ.
  int attempts = 10;
  do {
    if (source_) DeleteLine(std::exchange(source_, nullptr));
    version_ = FileVersion::ofOpened(path);
    source_ = SystemFileDataSource::GetAnySystemFile(path, "", nullptr, oldEncoding);
  } while (FileVersion(path) != version_ && --attempts > 0);
  announced_ = source_->RowCount();
  // Only a source that is a view in UTF-8 has texts to convert, so this also decides
  // isInCodePage().
  if (const auto* view = dynamic_cast<const UTF8DataSource*>(source_)) texts_.emplace(*view);
}

DataFile::~DataFile() {
  firstCases_.reset();
  DeleteLine(source_);
}

Description DataFile::describe() const {
  Description description;
  description.cases = announced_;
  for (int index = 0; index < static_cast<int>(source().ColumnCount()); ++index) {
    const DORV_Variable& variable = source().GetVariable(index);
    description.columns.push_back(
        {wide(variable.GetName()), remarkOf(variable.GetLabel()), columnTypeOf(variable)});
  }
  // Sorts places, so that the columns keep the order of the file: "b" and "a" give {1, 0}. As the
  // sort is stable, the earlier of two equal names comes first, and find() returns that one.
  description.byName.resize(description.columns.size());
  std::iota(description.byName.begin(), description.byName.end(), std::size_t{0});
  std::ranges::stable_sort(description.byName, isBefore, [&](std::size_t place) {
    return description.columns[place].name.c_str();
  });
  return description;
}

std::u16string DataFile::label() const { return remarkOf(source().GetLabel()).value_or(u""); }

int DataFile::find(const std::string& name) const { return source_->FindVarIndex(name.c_str()); }

DataFile::Cases DataFile::cases() {
  if (kept_) return std::make_unique<KeptCases::Iterator>(stored(), kept_);
  // Moving it out leaves null, so the next caller gets an iterator of its own.
  if (firstCases_) return std::move(firstCases_);
  return Cases(stored().MakeIterator(nullptr));
}

bool DataFile::rest() {
  firstCases_.reset();
  if (kept_) return true;
  std::shared_ptr<const KeptCases> kept;
  try {
    if (hasBeenWoken_) kept = KeptCases::of(path_, version_, stored());
  } catch (const ErrorText&) {
    // Whoever reads them will say why that fails.
  }
  // Only after the copy, which is made from this source, and after firstCases_, which has to end
  // before the file.
  stored().LetGo();
  // On a change the copy is dropped with this return, and kept_ stays null.
  if (!FileVersion(path_).confirms(version_)) return false;
  kept_ = std::move(kept);
  return true;
}

bool DataFile::wake() try {
  // Lets the next rest() try to keep the cases. Those of a file that is never woken aren't copied.
  hasBeenWoken_ = true;
  if (kept_) return FileVersion::ofOpened(path_).confirms(version_);
  // Comes before the comparison, so that a change made up to this opening shows, too.
  firstCases_ = cases();
  return FileVersion(path_).confirms(version_);
} catch (const ErrorText&) {
  return false;
}

// As by cp. A file that was renamed over this one, though, leaves it as it was.
void DataFile::checkContent() const {
  if (kept_ || !stored().HasChanged()) return;
  throw Refusal{"HY000", "The data file \"" + path_ +
                             "\" was changed while it was being read. Run the statement again."};
}

// To casebook a file that ends between two cases is only shorter. To a query it is a wrong answer.
void DataFile::checkEnd(std::int64_t cases) const {
  // Of 100 announced cases, 60 are refused and 100 pass. An unknown number is -1, which no count
  // falls below.
  if (cases >= announced_) return;
  throw Refusal{"HY000",
                "The data file \"" + path_ + "\" ends after " + std::to_string(cases) + " of its " +
                    std::to_string(announced_) + " cases. It may have been cut off.",
                SystemFileException::kEndsEarly};
}

// A view has the file's own source as its parent. Without a parent, source_ must be that source
// itself, or the cast throws std::bad_cast.
const SystemFileDataSource& DataFile::stored() const {
  const DORV_DataSource* parent = source_->GetParentSource();
  return dynamic_cast<const SystemFileDataSource&>(parent ? *parent : *source_);
}

// Needs isInCodePage(), as texts_ is empty otherwise.
void DataFile::convertText(int variable, const OBS* stored, OBS* target) {
  texts_->Convert(variable, stored, target);
}

bool DataFile::hasMissingValues(int variable) const {
  OBS unused;
  return stored().GetVariable(variable).GetMissingValues(unused, unused, unused) != 0;
}

bool DataFile::isMissingText(int variable, const OBS* stored) const {
  return this->stored().GetVariable(variable).IsMissing(stored);
}

bool DataFile::isCutText(int variable, const OBS* stored) const {
  const auto* view = dynamic_cast<const UTF8DataSource*>(source_);
  if (!view) return false;
  const std::size_t width = this->stored().GetVariable(variable).GetType();
  // Padding doesn't count, as losing it cuts no text. If the rest needs 12 bytes in UTF-8 and the
  // view's variable has 10, the text is cut.
  const std::string_view text = withoutPadding({reinterpret_cast<const char*>(stored), width});
  const std::unique_ptr<void, decltype(&DORVMBConverterDelete_8)> converter(
      DORVMBConverterNew_8(view->CharacterEncoding().c_str()), DORVMBConverterDelete_8);
  int status = 0;
  return DORVMBCodePageto8Req(converter.get(), text.data(), static_cast<int>(text.size()),
                              &status) > view->GetVariable(variable).GetType();
}

}  // namespace datafiles
