// The short ways in and out: opening a file in the process's encoding, and saving a whole source.
#include "backend/casebook/datafile/dictionary_records.h"
#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "backend/hostlayer/making_names.h"
#include "casebook/encoding_views.h"
#include "casebook/system_file.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"

using namespace casebook;

// Opens data files for a process whose encoding may differ from the file's, and saves a whole
// source to a file. Each way of opening makes a SystemFileDataSource and passes it to
// inActiveEncoding, which returns either the file itself or a converting view that has the file as
// its parent. The result is a raw pointer that the caller owns. Saving gets its iterator first,
// then commits a copy of the dictionary, and then adds the cases row by row until Close completes
// the file.
DORV_DataSource* SystemFileDataSource::GetSystemFile(const ExtNameStr& name,
                                                     const ExtNameStr& password,
                                                     bool passwordIsMangled,
                                                     ErrorMonitor* monitor) {
  return inActiveEncoding(std::make_unique<SystemFileDataSource>(name, password, passwordIsMangled),
                          monitor);
}

// Opens under UTF-8 first. If the file turns out to be in an old encoding, it is opened a second
// time with the thread set to `oldEncoding`, and is told that this is its encoding. The name and
// password are taken as UTF-8 both times.
DORV_DataSource* SystemFileDataSource::GetAnySystemFile(const std::string& name,
                                                        const std::string& password,
                                                        ErrorMonitor* monitor,
                                                        const std::string& oldEncoding) {
  const ThreadEncoding utf8("UTF-8");
  const auto open = [&] {
    return std::make_unique<SystemFileDataSource>(hostlayer::utf8Name(name),
                                                  hostlayer::utf8Name(password), false);
  };
  auto file = open();
  if (file->isInOldEncoding()) {
    // The first opening is given up before the second begins, so the file isn't held twice.
    file.reset();
    const ThreadEncoding ofFile(oldEncoding);
    file = open();
    file->CharacterEncoding(oldEncoding);
  }
  return inActiveEncoding(std::move(file), monitor);
}

// A compatible file is returned as it is. So is a foreign one when neither it nor the process uses
// UTF-8, but with a warning, as no view is made for that pair. Otherwise one side is UTF-8: a
// process in UTF-8 mode that opens a code-page file gets a UTF8DataSource, and a code-page process
// that opens a UTF-8 file gets a CodePageDataSource.
DORV_DataSource* SystemFileDataSource::inActiveEncoding(std::unique_ptr<SystemFileDataSource> file,
                                                        ErrorMonitor* monitor) {
  const ExtNameStr& name = file->GetFileSpecExt();
  const std::string encoding = file->CharacterEncoding();
  const bool isForeign = !file->IsCompatibleEncoding();
  if (!isForeign || (!qUTF8mode() && encoding != "UTF-8")) {
    if (isForeign) warn(monitor, kOtherEncoding, {name.GetGeneric(), encoding});
    file->warnOfRenames(monitor);
    return file.release();
  }

  file->warnOfRenames(monitor);
  // `file` keeps its ownership while the view is made, so it is freed if a constructor throws.
  std::unique_ptr<DORV_DataSource> view;
  if (qUTF8mode()) {
    view = std::make_unique<UTF8DataSource>(*file, encoding, monitor);
  } else {
    view = std::make_unique<CodePageDataSource>(*file, DORVMBDefaultCodePage(), monitor);
  }
  view->SetFileSpec(name);
  // Comes after the last setter, so that a source that was merely opened counts as unchanged.
  view->SetDirty(false);
  static_cast<void>(file.release());  // DeleteLine frees it, as the view's parent
  return view.release();
}

DORV_DataSource* SystemFileDataSource::GetSystemFile(const std::string& name,
                                                     const std::string& password,
                                                     bool passwordIsMangled,
                                                     ErrorMonitor* monitor) {
  return GetSystemFile(hostlayer::genericName(name), hostlayer::genericName(password),
                       passwordIsMangled, monitor);
}

// A null password leaves the password unset, while the flag for a mangled one is set in either
// case.
SaveFile::SaveFile(const char* name, const char* password, bool passwordIsMangled) {
  SetFileSpec(name);
  WholeDictionary::keepFileName(*this);
  if (password) SetPassword(hostlayer::genericName(password));
  SetPasswordMangled(passwordIsMangled);
}

SaveFile::~SaveFile() = default;

DORV_InputCaseIterator* SaveFile::MakeIterator(OBS*) const {
  REPORT(!"A SaveFile is only written");
  return nullptr;
}

namespace {

// A store that has a parent keeps only what is read of it. If `cases` are filling one, it gets the
// rest, too.
void fillStores(const DORV_DataSource& source, DORV_InputCaseIterator& cases) try {
  // Climbs from the source past each loaded one to the first that isn't. If all are loaded the
  // walk ends at null, and nothing is read.
  const DORV_DataSource* store = &source;
  while (store && store->IsLoaded()) store = store->GetParentSource();
  while (store && cases.NextCase()) continue;
} catch (...) {
  // The store has noted it.
}

}  // namespace

void SaveSystemFile(const char* name, const DORV_DataSource& source, int compress) {
  SaveSystemFile(name, source, compress, nullptr);
}

void SaveSystemFile(const char* name, const DORV_DataSource& source, int compress,
                    ErrorMonitor* monitor) {
  // A source that cannot be read must not cost the old file.
  const std::unique_ptr<DORV_InputCaseIterator> cases(source.MakeIterator(nullptr));
  // A source that gives no iterator, such as a SaveFile, cannot be saved.
  REQUIRE(cases != nullptr);
  if (monitor) cases->SetErrorMonitor(monitor);
  try {
    WholeDictionary::checkTexts(source);  // The copy doesn't know whether its encoding was chosen.
    SystemFileDataSource file;
    file.CopyDictionary(source);
    file.SetSortIndexInfo(*source.GetSortIndexInfo());  // These are the same cases.
    file.SetCompression(compress != 0);
    file.SetFileSpec(name);
    file.CommitDictionary();
    // Warns after the commit, so a dictionary that was refused doesn't also bring a warning about
    // its labels.
    if (monitor && cutsLabels(source)) warn(monitor, kLabelsCut, {name});
    // The row's address is fetched once, and each NextCase puts the next case there.
    for (const OBS* const row = cases->GetObsPointer(0); cases->NextCase();) {
      WholeDictionary::checkTexts(source, row);
      file.AddRow(row);
    }
    // Closed inside the try block, so an exception from completing the file is handled like one
    // from a row.
    file.Close();
  } catch (...) {
    // The failed save has used up part of the cases, and a store being filled by them still needs
    // the rest. fillStores swallows its own exceptions, so the first error is the one rethrown.
    fillStores(source, *cases);
    throw;
  }
}
