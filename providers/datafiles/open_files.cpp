/*
 * Keeps, for each query handle, the files that its statement names, from the first table's begin
 * to the last table's end. The first begin looks up all the names and opens each file or notes its
 * version. Then fileOf hands out the file of one table, and the last end moves the open ones to
 * the resting files, where open looks before it builds a new DataFile. A begin must come before
 * fileOf, since at() throws for an unknown query.
 */
#include "providers/datafiles/open_files.h"

#include "providers/datafiles/named_tables.h"
#include "providers/datafiles/support.h"

namespace datafiles {
namespace {

// For the dictionaries of one execution, and again for those of past ones.
constexpr std::size_t kMostVariables = 20'000;
constexpr std::size_t kMostOpenFiles = 100;

}  // namespace

void OpenFiles::begin(DAM_HSTMT table) {
  const auto [entry, isNew] = executions_.try_emplace(damex_getQuery(table));
  Execution& execution = entry->second;
  try {
    if (isNew) {
      const std::vector<std::u16string> names = tablesNamedIn(entry->first);
      for (const std::u16string& name : names) find(execution, name);
      // Names may repeat, so a table joined to itself counts as two and gets no wanted number.
      if (names.size() == 1) execution.wanted = wantedNumberIn(entry->first);
    }
    ++execution.tablesUnderWay;
  } catch (...) {
    executions_.erase(entry);
    throw;
  }
}

void OpenFiles::end(DAM_HSTMT table) {
  const auto entry = executions_.find(damex_getQuery(table));
  if (entry == executions_.end() || --entry->second.tablesUnderWay > 0) return;
  for (auto& [name, file] : entry->second.files) {
    if (file.opened) keep(std::move(file.opened));
  }
  executions_.erase(entry);
}

std::shared_ptr<DataFile> OpenFiles::fileOf(DAM_HSTMT table) {
  char16_t name[DAM_NAME_SIZE];
  dam_describeTableW(table, nullptr, nullptr, name, nullptr, nullptr);
  const NamedFile* file = find(executions_.at(damex_getQuery(table)), name);
  if (!file) throw Refusal{"42S02", "The file of the table " + narrow(name) + " is gone."};
  if (file->opened) return file->opened;
  // This one isn't stored in the entry, so each later call opens the file and compares its version
  // again.
  std::shared_ptr<DataFile> opened = open(file->path);
  if (opened->version() == file->version) return opened;
  throw Refusal{"HY000", "The data file \"" + file->path +
                             "\" has changed since the statement began. Run the statement again."};
}

const OpenFiles::NamedFile* OpenFiles::find(Execution& execution, const std::u16string& name) {
  const auto known = execution.files.find(name);
  if (known != execution.files.end()) return &known->second;
  const std::optional<Table> table = folder_.find(name.c_str());
  if (!table) return nullptr;
  NamedFile file{folder_.pathOf(*table), {}, {}};
  // The limits are tested before opening, so one file may overstep them: at 19,999 variables a
  // file of 5,000 is still opened, and the next gets only its version.
  if (execution.files.size() < kMostOpenFiles && execution.variables < kMostVariables) {
    file.opened = open(file.path);
    execution.variables += file.opened->source().ColumnCount();
  } else {
    file.version = FileVersion(file.path);
  }
  return &execution.files.emplace(name, std::move(file)).first->second;
}

std::shared_ptr<DataFile> OpenFiles::open(const std::string& path) {
  // Taken out of the map, so that no two executions share a DataFile.
  const auto resting = resting_.extract(path);
  if (resting && resting.mapped()->wake()) return resting.mapped();
  return std::make_shared<DataFile>(path, folder_.oldEncoding());
}

// Only a dictionary that can still be told from later ones.
void OpenFiles::keep(std::shared_ptr<DataFile> file) {
  if (!file->rest()) return;
  std::size_t variables = file->source().ColumnCount();
  resting_.erase(file->path());
  for (const auto& [path, other] : resting_) variables += other->source().ColumnCount();
  // Files go in the order of their paths, not by age. If 12,000 variables join a file of 5,000 and
  // one of 6,000, the first goes and 18,000 remain.
  while (variables > kMostVariables && !resting_.empty())
    variables -= resting_.extract(resting_.begin()).mapped()->source().ColumnCount();
  if (variables <= kMostVariables) resting_[file->path()] = std::move(file);
}

}  // namespace datafiles
