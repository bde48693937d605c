// Opening and describing a file, under the provider's one lock.
#include "providers/datafiles/data_file.h"

#include <algorithm>
#include <mutex>
#include <numeric>

#include "errtexts/error_text.h"
#include "filestream/system_file_exception.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"
#include "providers/datafiles/support.h"

namespace datafiles {
namespace {

std::mutex encodingLock;

std::optional<std::u16string> remarkOf(const char* label) {
  return label && *label ? std::optional(wide(label)) : std::nullopt;
}

bool isBefore(const char16_t* left, const char16_t* right) { return glf_wstricmp(left, right) < 0; }

}  // namespace

const Description::Column* Description::find(const char16_t* name) const {
  const auto nameAt = [this](std::size_t place) { return columns[place].name.c_str(); };
  const auto found = std::ranges::lower_bound(byName, name, isBefore, nameAt);
  return found != byName.end() && sameName(nameAt(*found), name) ? &columns[*found] : nullptr;
}

ColumnType columnTypeOf(const DORV_Variable& variable) {
  if (const int width = variable.GetType())
    return {SQL_VARCHAR, u"VARCHAR", width, width, DAMOBJ_NULL};
  switch (variable.GetFormat().GetType()) {
    case FMT_DATE:
    case FMT_ADATE:
    case FMT_JDATE:
    case FMT_MOYR:
    case FMT_QYR:
    case FMT_WKYR:
    case FMT_EDATE:
    case FMT_SDATE: return {SQL_DATE, u"DATE", 6, 10, DAMOBJ_NULL};
    case FMT_DATETIME:
    case FMT_YMDHMS: return {SQL_TIMESTAMP, u"TIMESTAMP", 16, 23, 3};
    default:  // also durations, which may exceed a day
      return {SQL_DOUBLE, u"DOUBLE", 8, 15, DAMOBJ_NULL};
  }
}

DataFile::DataFile(const std::string& path) : path_(path) {
  const std::lock_guard lock(encodingLock);
  ExtNameStr name;
  name.SetU8(path);
  source_ = SystemFileDataSource::GetSystemFile(name, ExtNameStr(), false, nullptr);
  announced_ = source_->RowCount();
  if (const auto* view = dynamic_cast<const UTF8DataSource*>(source_)) texts_.emplace(*view);
  stat(path.c_str(), &atOpening_);
}

DataFile::~DataFile() {
  const std::lock_guard lock(encodingLock);
  cases_.reset();
  DeleteLine(source_);
}

Description DataFile::describe() const {
  const std::lock_guard lock(encodingLock);
  Description description{remarkOf(source().GetLabel()), {}, {}};
  for (int index = 0; index < static_cast<int>(source().ColumnCount()); ++index) {
    const DORV_Variable& variable = source().GetVariable(index);
    description.columns.push_back(
        {wide(variable.GetName()), remarkOf(variable.GetLabel()), columnTypeOf(variable)});
  }
  description.byName.resize(description.columns.size());
  std::iota(description.byName.begin(), description.byName.end(), std::size_t{0});
  std::ranges::stable_sort(description.byName, isBefore, [&](std::size_t place) {
    return description.columns[place].name.c_str();
  });
  return description;
}

int DataFile::find(const std::string& name) const {
  const std::lock_guard lock(encodingLock);
  return source_->FindVarIndex(name.c_str());
}

DORV_InputCaseIterator& DataFile::cases() {
  if (!cases_) {
    const std::lock_guard lock(encodingLock);
    cases_.reset(stored().MakeIterator(nullptr));
  }
  return *cases_;
}

bool DataFile::rest() {
  if (cases_) {
    const std::lock_guard lock(encodingLock);
    cases_.reset();
    dynamic_cast<const SystemFileDataSource&>(stored()).LetGo();
  }
  return std::max(atOpening_.st_mtim.tv_sec, atOpening_.st_ctim.tv_sec) + kSettlingSeconds <
         openedAt_;
}

bool DataFile::wake() try {
  cases();
  return true;
} catch (const ErrorText&) {
  return false;
}

void DataFile::checkEnd() const {
  // Our lock doesn't stop cp. A file that was renamed over this one, though, leaves it as it was.
  struct stat now;
  const bool stillHere = stat(path_.c_str(), &now) == 0 && now.st_dev == atOpening_.st_dev &&
                         now.st_ino == atOpening_.st_ino;
  if (stillHere &&
      (now.st_size != atOpening_.st_size || now.st_mtim.tv_sec != atOpening_.st_mtim.tv_sec ||
       now.st_mtim.tv_nsec != atOpening_.st_mtim.tv_nsec)) {
    throw Refusal{"HY000", "The data file \"" + path_ +
                               "\" was changed while it was being read. Run the statement again."};
  }
  // To casebook a file that ends between two cases is only shorter. To a query it is a wrong
  // answer.
  if (cases_->Tell() >= announced_) return;
  throw Refusal{"HY000",
                "The data file \"" + path_ + "\" ends after " + std::to_string(cases_->Tell()) +
                    " of its " + std::to_string(announced_) + " cases. It may have been cut off.",
                SystemFileException::kEndsEarly};
}

const DORV_DataSource& DataFile::stored() const {
  return source_->GetParentSource() ? *source_->GetParentSource() : *source_;
}

bool DataFile::hasMissingValues(int variable) const {
  OBS unused;
  return stored().GetVariable(variable).GetMissingValues(unused, unused, unused) != 0;
}

bool DataFile::isMissingText(int variable) const {
  return stored().GetVariable(variable).IsMissing(cellOf(variable));
}

bool DataFile::isCutText(int variable) const {
  const auto* view = dynamic_cast<const UTF8DataSource*>(source_);
  if (!view) return false;
  const std::size_t width = stored().GetVariable(variable).GetType();
  const std::string_view text =
      withoutPadding({reinterpret_cast<const char*>(cellOf(variable)), width});
  const std::unique_ptr<void, decltype(&DORVMBConverterDelete_8)> converter(
      DORVMBConverterNew_8(view->CharacterEncoding().c_str()), DORVMBConverterDelete_8);
  int status = 0;
  return DORVMBCodePageto8Req(converter.get(), text.data(), static_cast<int>(text.size()),
                              &status) > view->GetVariable(variable).GetType();
}

}  // namespace datafiles
