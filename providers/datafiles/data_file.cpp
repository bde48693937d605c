// Opening and describing a file, under the provider's one lock.
#include "providers/datafiles/data_file.h"

#include <mutex>

#include "providers/datafiles/support.h"

namespace datafiles {
namespace {

std::mutex encodingLock;

std::optional<std::u16string> remarkOf(const char* label) {
  return label && *label ? std::optional(wide(label)) : std::nullopt;
}

}  // namespace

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

DataFile::DataFile(const std::string& path) {
  const std::lock_guard lock(encodingLock);
  ExtNameStr name;
  name.SetU8(path);
  source_ = SystemFileDataSource::GetSystemFile(name, ExtNameStr(), false, nullptr);
}

DataFile::~DataFile() {
  const std::lock_guard lock(encodingLock);
  cases_.reset();
  DeleteLine(source_);
}

Description DataFile::describe() const {
  const std::lock_guard lock(encodingLock);
  Description description{remarkOf(source().GetLabel()), {}};
  for (int index = 0; index < static_cast<int>(source().ColumnCount()); ++index) {
    const DORV_Variable& variable = source().GetVariable(index);
    description.columns.push_back(
        {wide(variable.GetName()), remarkOf(variable.GetLabel()), columnTypeOf(variable)});
  }
  return description;
}

int DataFile::find(const std::string& name) const {
  const std::lock_guard lock(encodingLock);
  return source_->FindVarIndex(name.c_str());
}

DORV_InputCaseIterator& DataFile::cases() {
  if (!cases_) {
    const std::lock_guard lock(encodingLock);
    cases_.reset(source_->MakeIterator(nullptr));
  }
  return *cases_;
}

}  // namespace datafiles
