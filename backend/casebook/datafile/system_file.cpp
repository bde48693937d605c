// The data source of one file: its three states, its iterators, and the list of open files. It is
// new until its dictionary is committed, then being written, and complete once it is closed or has
// been opened. A further row makes a complete one being written again.
#include "casebook/system_file.h"

#include <exception>
#include <limits>
#include <mutex>
#include <set>
#include <unordered_map>

#include "backend/casebook/datafile/case_writer.h"
#include "backend/casebook/datafile/dictionary_change.h"
#include "backend/casebook/datafile/dictionary_records.h"
#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/datafile/open_file.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "backend/hostlayer/making_names.h"
#include "casebook/variable_names.h"
#include "hostlayer/converters.h"
#include "stashroom/repository.h"

using namespace casebook;

namespace {

struct FileNames {
  std::mutex mutex;
  std::multiset<std::string> names;
};

// Never destroyed: a source may end in a static destructor.
FileNames& OpenSystemFiles() {
  static FileNames& list = *new FileNames;
  return list;
}

}  // namespace

struct SystemFileDataSource::SystemFileImpl {
  class Iterator;

  // Runs a step on the file, and gives its failure the file's name.
  template <typename Step>
  auto named(Step step) const try {
    return step();
  } catch (const SystemFileException& exception) {
    file.raise(exception);
  }

  // The same for a step that writes. Its failure is final, also for want of memory: it may have
  // left half a case.
  template <typename Step>
  void writing(Step step) try {
    named(step);
  } catch (...) {
    failure = std::current_exception();
    abandon();
    throw;
  }

  // Leaves the file as it was, as far as that can be had.
  void abandon() {
    if (writer) writer->takeBack(announcedCases);
    writer.reset();
    file.abandon();
  }

  void refuseUnless(bool allowed, DataFileMessage reason) const {
    if (!allowed) refuse(kNotAllowedNow, reason, {file.name.GetGeneric()});
  }

  // Others may write into the file, as cp does.
  void requireUnchanged() const { refuseUnless(!file.hasChanged(), kChangedSince); }

  // A source that has a file writes no other, whatever name it has been given since.
  void requireOwnName(const DORV_DataSource& source) const {
    const ExtNameStr& name = source.GetFileSpecExt();
    const auto isSame = [&](const std::string& other) {
      return other == file.name.GetU8() || platform::FileStatus::of(other).isSameFile(
                                               platform::FileStatus::of(file.name.GetU8()));
    };
    if (!isNew && !name.Empty() && !isSame(name.GetU8()))
      refuse(kNotAllowedNow, kOtherFileName, {file.name.GetGeneric(), name.GetGeneric()});
  }

  bool isNewWithoutCases() const { return writer && writer->caseCount() == 0 && file.isNew(); }

  // The cases in the file stay as they are, whatever encoding has been named or copied since.
  void requireOwnEncoding(const DORV_DataSource& source) const {
    const std::string named = WholeDictionary::encodingInUse(source);
    if (encodingInFile.empty() || named == encodingInFile) return;
    if (!DORVMBqSameCodePage(encodingInFile, named))
      refuse(kNotAllowedNow, kCasesInOtherEncoding, {encodingInFile, named});
  }

  void repeatFailure() const {
    if (failure) std::rethrow_exception(failure);
  }

  void StartAppend() {
    const CaseLayout& cases = header.cases;
    refuseUnless(!cases.reversed && (cases.compression == kUncompressed || cases.bias == kCodeBias),
                 kOtherCoding);
    try {
      file.openAgain("r+b");
      named([&] {
        const CaseReader::End end = CaseReader(file.plain(), cases, index).findEnd();
        // A kill would leave zlib blocks without their table, and other cases with half a last one.
        file.continueInCopy(cases.compression == kZlibBlocks);
        writer.emplace(file.plain(), cases, &end);
      });
    } catch (...) {
      file.drop();
      throw;
    }
  }

  // A dictionary's bytes, with the header that they have. They announce `cases`; the header's count
  // stays the caller's.
  struct NewDictionary {
    SystemFileHeader header;
    std::string bytes;
  };
  NewDictionary newDictionary(const DORV_DataSource& source, std::int64_t cases) const {
    NewDictionary made{header, {}};
    made.header.caseCount = cases;
    made.bytes = named([&] {
      const ThreadEncoding ofFile(header.encoding);  // in which names are cut
      return WriteDictionary(source, made.header);
    });
    made.header.caseCount = header.caseCount;
    return made;
  }

  // If it is no longer the one in the file.
  std::optional<NewDictionary> changedDictionary(const DORV_DataSource& source,
                                                 std::int64_t cases) const {
    if (!WholeDictionary::hasChanged(source, saved)) return {};
    // New texts would be in the active encoding.
    if (listEntry && WholeDictionary::isForeign(source))
      refuse(kNotAllowedNow, kDictionaryInOtherEncoding,
             {file.name.GetGeneric(), WholeDictionary::encodingInUse(source)});
    requireOwnEncoding(source);
    WholeDictionary::checkTexts(source);
    const bool hasOtherNames = listEntry && header.hadUnusableNames;
    if (hasOtherNames || header.cases.reversed || !WholeDictionary::hasSameTypes(source, saved))
      refuse(kNotAllowedNow, kDictionaryNotSaved, {file.name.GetGeneric()});
    WholeDictionary::checkCases(source);
    return newDictionary(source, cases);
  }

  // Ends the writing, with this dictionary if there is one. Until all is in the file, the source
  // goes by the old one, which is still there if that fails.
  void close(const DORV_DataSource& source, std::optional<NewDictionary> changed) {
    if (changed) replaceDictionary(file.plain(), header.cases, changed->bytes);
    file.close();
    if (!changed) return;
    header = std::move(changed->header);
    shortNames.clear();
    saved = WholeDictionary::present(source);
    WholeDictionary::fixCases(source);
  }

  // Completes the file. If the changes that the dictionary has seen since the first case cannot be
  // saved, the cases still are.
  void finish(const DORV_DataSource& source) {
    repeatFailure();
    if (!writer) return;
    std::optional<NewDictionary> changed;
    std::optional<ErrorText> refusal;
    try {
      changed = changedDictionary(source, writer->caseCount());
      if (changed && !file.isSafeToRewrite())
        refuse(kNotAllowedNow, kDictionaryNotSaved, {file.name.GetGeneric()});
    } catch (const ErrorText& error) {
      refusal = error;
      changed.reset();
      // Nobody should add them again.
      const std::string areSaved = DorvServerErrorText(kCasebookCatalogue, kDictionaryNotSaved)
                                       .Format({file.name.GetGeneric()});
      if (error._text != areSaved) refusal->_text += ' ' + areSaved;
    }
    writing([&] {
      writer->Finish();
      announcedCases = writer->caseCount();
      writer.reset();
      close(source, std::move(changed));
    });
    TestAndStoreToVlt(file.name.GetGenericZ(), 3, 0);
    if (refusal) throw *refusal;
  }

  // For a file to which no case was added.
  void saveDictionary(const DORV_DataSource& source) {
    std::optional<NewDictionary> changed = changedDictionary(source, announcedCases);
    if (!changed) return;
    refuseUnless(openIterators == 0, kIsBeingRead);
    try {
      file.openAgain("r+b");
      named([&] {
        file.continueInCopy(/*insist=*/true);
        close(source, std::move(changed));
      });
    } catch (...) {
      file.drop();
      throw;
    }
  }

  void copyShortName(const char* name, char* out) {
    if (shortNames.empty()) {
      for (const NamePair& pair : header.names) shortNames.emplace(pair.fullName, pair.shortName);
    }
    const auto found = shortNames.find(name);
    if (found == shortNames.end())
      ThrowError::String2(kCasebookCatalogue, kNoShortName, name, file.name.GetGenericZ());
    const std::string_view text = CutToCharacters(found->second, kMaxNameBytes);
    out[text.copy(out, text.size())] = '\0';
  }

  SystemFileHeader header;
  PastDictionary saved;        // the dictionary as the file has it
  std::string encodingInFile;  // of its texts; empty while there is no file
  // By the file itself. The header's count is what the caller sees; reading corrects that, and
  // writing leaves it alone.
  std::int64_t announcedCases = kUnknownCount;
  int compression = kUncompressed;  // as it was set; the header has the file's own
  OpenFile file;
  DORV_SparseFileIndex index;
  bool isNew = true;
  std::optional<CaseWriter> writer;
  std::exception_ptr failure;
  int openIterators = 0;
  const int exceptionsBefore = std::uncaught_exceptions();
  const Cursor* loading = nullptr;  // while the dictionary is being read
  std::optional<std::multiset<std::string>::iterator> listEntry;
  std::unordered_map<std::string, std::string> shortNames;  // made on first use
};

class SystemFileDataSource::SystemFileImpl::Iterator final : public DORV_InputCaseIterator {
 public:
  Iterator(const SystemFileDataSource& source, OBS* area)
      : DORV_InputCaseIterator(source, area),
        owner_(*source.my_),
        area_(GetObsPointer(0)),
        reader_(owner_.file.plain(), owner_.header.cases, owner_.index),
        appended_(WholeDictionary::appendedCells(source, owner_.header.cases.areaCells)) {
    ++owner_.openIterators;
  }
  ~Iterator() override { --owner_.openIterators; }

  int IsSeekOK() override { return 1; }
  int Seek(std::int64_t row) override {
    row_ = row;
    return 1;
  }
  std::int64_t Tell() const override { return row_; }

 private:
  int Next() override {
    if (owner_.named([&] { return reader_.read(row_, area_); })) {
      std::ranges::copy(appended_, area_ + owner_.header.cases.areaCells);
      ++row_;
      return 1;
    }
    owner_.requireUnchanged();
    const std::int64_t found = reader_.caseCount();
    if (found == kUnknownCount) return 0;
    std::int64_t& announced = owner_.announcedCases;
    std::int64_t& shown = owner_.header.caseCount;
    if (shown < 0 || shown > found) shown = found;
    if (announced < 0) announced = found;
    if (announced > found && !std::exchange(hasWarned_, true)) warnOfLostCases(announced, found);
    return 0;
  }

  // A file that was cut off between two cases reads like a shorter one.
  void warnOfLostCases(std::int64_t announced, std::int64_t found) const {
    if (!GetErrorMonitor()) return;
    const DorvServerErrorText text(kCasebookCatalogue, kCasesLost);
    GetErrorMonitor()->Report({text.Format({owner_.file.name.GetGeneric(), std::to_string(found),
                                            std::to_string(announced)}),
                               ErrorText::kWarning, SystemFileException::kEndsEarly});
  }

  SystemFileImpl& owner_;
  OBS* const area_;
  CaseReader reader_;
  const std::vector<OBS> appended_;  // of the variables that the file doesn't have
  std::int64_t row_ = 0;
  bool hasWarned_ = false;
};

// ---- Opening and reading

SystemFileDataSource::SystemFileDataSource() : my_(std::make_unique<SystemFileImpl>()) {
  my_->header.encoding = activeEncodingName();
  WholeDictionary::setEncoding(*this, my_->header.encoding);
}

SystemFileDataSource::SystemFileDataSource(const ExtNameStr& name, const ExtNameStr& password,
                                           bool passwordIsMangled)
    : my_(std::make_unique<SystemFileImpl>()) {
  OpenFile& file = my_->file;
  file.name = name;
  file.password = password;
  file.passwordIsMangled = passwordIsMangled;
  file.open();
  const auto load = [&] {
    SetFileSpec(name);
    Cursor in(file.plain(), 0, kMostDictionaryBytes);
    my_->loading = &in;
    ReadDictionary(in, *this, my_->header);
    my_->loading = nullptr;
  };
  my_->named([&] {
    load();
    // Names were compared and judged in the active encoding. The file's is only known now.
    if (!IsCompatibleEncoding()) {
      const ThreadEncoding ofFile(CharacterEncoding());
      CopyDictionary(DataFreeDataSource());
      my_->header = {};
      load();
    }
    my_->announcedCases = my_->header.caseCount;
    my_->compression = my_->header.cases.compression;
    if (my_->compression != kZlibBlocks) return;
    expect(!IsEncrypted(), "an enciphered file has no zlib blocks");
    zcmpsFilestr(file.plain()).readFilePosInfo(my_->header.cases.start, my_->header.cases.reversed);
  });
  my_->isNew = false;
  WholeDictionary::setEncoding(*this,
                               IsCompatibleEncoding() ? activeEncodingName() : CharacterEncoding());
  my_->encodingInFile = WholeDictionary::encodingInUse(*this);
  WholeDictionary::fixNames(*this);
  WholeDictionary::fixCases(*this);
  SetDirty(false);
  my_->saved = WholeDictionary::present(*this);
  const std::lock_guard lock(OpenSystemFiles().mutex);
  my_->listEntry = OpenSystemFiles().names.insert(name.GetU8());
}

SystemFileDataSource::SystemFileDataSource(std::string name, std::string password,
                                           bool passwordIsMangled)
    : SystemFileDataSource(hostlayer::genericName(name), hostlayer::utf8Name(password),
                           passwordIsMangled) {}

SystemFileDataSource::~SystemFileDataSource() {
  if (my_->listEntry) {
    const std::lock_guard lock(OpenSystemFiles().mutex);
    OpenSystemFiles().names.erase(*my_->listEntry);
  }
  try {
    // Cases that were cut short by somebody's exception must not pass for whole ones.
    if (std::uncaught_exceptions() > my_->exceptionsBefore ||
        (refusedCase_ && my_->isNewWithoutCases()))
      my_->abandon();
    else if (my_->writer)
      my_->finish(*this);
  } catch (...) {
    // Whoever wants to know calls Close.
  }
  if (!my_->isNew) RemoveFromVltCache(my_->file.name.GetGenericZ());
}

bool SystemFileDataSource::IsOpen(const char* name) {
  const std::lock_guard lock(OpenSystemFiles().mutex);
  return OpenSystemFiles().names.contains(hostlayer::genericName(name).GetU8());
}

void SystemFileDataSource::FixVarNames(DORV_DataSource& source, ErrorMonitor* monitor) {
  if (repairVariableNames(source)) warn(monitor, kVariablesRenamed, {});
}

bool SystemFileDataSource::isInOldEncoding() {
  if (!encodingNamedIn(my_->header).empty()) return false;
  constexpr std::size_t kMostCells = (1 << 20) / sizeof(OBS);
  TextsSeen texts = my_->header.texts;
  const std::int64_t count = RowCount();  // which the end may correct
  try {
    const QuietErrors quiet;
    const std::unique_ptr<DORV_InputCaseIterator> cases(MakeIterator(nullptr));
    const std::size_t width = GetObsAreaSize();
    for (std::size_t read = 0; read < kMostCells && cases->NextCase(); read += width)
      texts.add(*this, cases->GetObsPointer(0));
  } catch (const ErrorText&) {
    // Whoever reads the cases will hear of it.
  }
  RowCount(count);
  return !texts.areUtf8();
}

void SystemFileDataSource::warnOfRenames(ErrorMonitor* monitor) const {
  if (my_->header.hadUnusableNames) warn(monitor, kVariablesRenamed, {});
}

void SystemFileDataSource::NoteNCasesLoc() {
  if (my_->loading) my_->header.cases.countRecord = my_->loading->position();
}

DORV_InputCaseIterator* SystemFileDataSource::MakeIterator(OBS* area) const {
  my_->finish(*this);
  if (!my_->file.isOpen()) my_->file.openAgain("rb");
  my_->requireUnchanged();
  WholeDictionary::checkCases(*this);
  if (GetObsAreaSize() < my_->header.cases.areaCells)
    WholeDictionary::refuseCasesOf(*this, my_->saved.variables.size());
  return my_->named([&] { return new SystemFileImpl::Iterator(*this, area); });
}

void SystemFileDataSource::LetGo() const {
  if (!my_->writer && my_->openIterators == 0) my_->file.drop();
}

bool SystemFileDataSource::HasChanged() const { return my_->file.hasChanged(); }

// ---- Writing

void SystemFileDataSource::CommitDictionary() {
  my_->repeatFailure();
  my_->refuseUnless(my_->isNew, kHasDictionary);
  // A reader would take it for part of a string, and the cases would shift.
  forEachVariable(*this, [](const DORV_Variable& each) {
    if (each.GetType() < 0) refuse(kNotAllowedNow, kNoSuchWidth, {std::to_string(each.GetType())});
  });
  WholeDictionary::checkTexts(*this);
  SystemFileHeader& header = my_->header;
  header.encoding = WholeDictionary::encodingInUse(*this);
  const std::unique_ptr<void, decltype(&DORVMBConverterDelete_A)> known(
      DORVMBConverterNew_A(header.encoding.c_str()), DORVMBConverterDelete_A);
  if (!known) refuseContent(kUnknownCodePage, {header.encoding});
  if (int number = 0; DORVMBCpNameToNum_A(&number, header.encoding.c_str()))
    header.characterCode = number;
  header.cases.compression = my_->compression;
  OpenFile& file = my_->file;
  file.name = GetFileSpecExt();
  // Without a writer that ends it, the file has lost cases, be it whole ones.
  constexpr std::int64_t kMoreThanAnyFileHas = std::numeric_limits<std::int64_t>::max();
  auto [written, dictionary] = my_->newDictionary(*this, kMoreThanAnyFileHas);
  header = std::move(written);

  try {
    my_->named([&] { file.create(); });
  } catch (...) {
    file.drop();
    throw;
  }
  my_->isNew = false;
  my_->encodingInFile = header.encoding;
  my_->writing([&] {
    my_->saved = WholeDictionary::present(*this);
    WholeDictionary::fixCases(*this);
    writeAll(file.plain(), dictionary);
    expectWritten(file.plain().Flush());
    my_->writer.emplace(file.plain(), header.cases, nullptr);
  });
}

void SystemFileDataSource::AddRow(const OBS* row) try {
  if (!my_->writer) {
    my_->repeatFailure();
    my_->refuseUnless(my_->openIterators == 0, kIsBeingRead);
    my_->requireOwnName(*this);
    if (my_->isNew) CommitDictionary();
  }
  // Cases without cells would leave no trace in the file.
  const std::size_t cells = my_->header.cases.areaCells;
  my_->refuseUnless(cells > 0, kHasNoVariables);
  WholeDictionary::checkEachCase(*this);
  if (GetObsAreaSize() != cells) WholeDictionary::refuseCasesOf(*this, my_->saved.variables.size());
  if (!my_->writer) {
    my_->requireOwnEncoding(*this);
    my_->StartAppend();
  }
  my_->writing([&] { my_->writer->WriteCase(row); });
} catch (...) {
  refusedCase_ = std::current_exception();
  throw;
}

void SystemFileDataSource::Close() {
  // A result without cases must not leave an older one under its name. But one that has refused
  // them all is none.
  if (refusedCase_ && my_->isNew) std::rethrow_exception(refusedCase_);
  if (refusedCase_ && my_->isNewWithoutCases()) {
    my_->abandon();
    std::rethrow_exception(my_->failure = refusedCase_);
  }
  if (my_->isNew && ColumnCount() > 0 && !GetFileSpecExt().Empty()) CommitDictionary();
  const bool hasNewCases = my_->writer.has_value();
  my_->finish(*this);
  my_->requireOwnName(*this);
  if (!my_->isNew && !hasNewCases) my_->saveDictionary(*this);
}

// ---- Properties

std::int64_t SystemFileDataSource::RowCount() const { return my_->header.caseCount; }
void SystemFileDataSource::RowCount(std::int64_t count) { my_->header.caseCount = count; }

void SystemFileDataSource::SetCompression(bool compress) { SetCompressionLevel(compress); }
void SystemFileDataSource::SetCompressionLevel(int level) {
  my_->refuseUnless(!my_->writer, kIsBeingWritten);
  const bool zlib = level == kZlibBlocks && !IsEncrypted();
  my_->compression = zlib ? kZlibBlocks : level != 0 ? kByteCodes : kUncompressed;
}
bool SystemFileDataSource::GetCompression() const { return my_->compression != kUncompressed; }
int SystemFileDataSource::GetCompressionLevel() const { return my_->compression; }

void SystemFileDataSource::SetPassword(const ExtNameStr& password) {
  my_->refuseUnless(my_->isNew, kHasDictionary);  // the cases stay as they are enciphered
  my_->file.password = password;
  if (IsEncrypted()) my_->compression = std::min<int>(my_->compression, kByteCodes);
}
const ExtNameStr& SystemFileDataSource::GetPassword() const { return my_->file.password; }
void SystemFileDataSource::SetPasswordMangled(bool mangled) {
  my_->refuseUnless(my_->isNew, kHasDictionary);
  my_->file.passwordIsMangled = mangled;
}
bool SystemFileDataSource::GetPasswordMangled() const { return my_->file.passwordIsMangled; }
bool SystemFileDataSource::IsEncrypted() const { return !my_->file.password.Empty(); }

void SystemFileDataSource::CharacterEncoding(const std::string& name) {
  my_->refuseUnless(!my_->writer, kIsBeingWritten);
  my_->header.encoding = name;
  WholeDictionary::setEncoding(*this, name, /*isChosen=*/true);
}
std::string SystemFileDataSource::CharacterEncoding() const {
  const std::string named = encodingNamedIn(my_->header);
  return named.empty() ? DORVMBDefaultCodePage() : named;
}
bool SystemFileDataSource::IsCompatibleEncoding() const {
  return DORVMBqSameCodePage(CharacterEncoding(), activeEncodingName());
}

void SystemFileDataSource::EyeCatcher(std::string text) {
  my_->refuseUnless(!my_->writer, kIsBeingWritten);
  my_->header.eyeCatcher = std::move(text);
}
std::string SystemFileDataSource::EyeCatcher() const { return my_->header.eyeCatcher; }

bool SystemFileDataSource::bExtensionFound(int subtype) const {
  return static_cast<std::size_t>(subtype) < my_->header.found.size() && my_->header.found[subtype];
}
bool SystemFileDataSource::GetReleaseInfo(int* release) const {
  std::ranges::copy(my_->header.release, release);
  return my_->header.found[kReleaseSubtype];
}
bool SystemFileDataSource::bReversedByteOrder() const { return my_->header.cases.reversed; }
double SystemFileDataSource::GetFileSysMissing() const { return my_->header.systemMissing; }

void SystemFileDataSource::GetCompatName(const char* name, char* out) const {
  my_->copyShortName(name, out);
}
void SystemFileDataSource::GetInputFileCompatName(const char* name, char* out) const {
  my_->copyShortName(name, out);
}
