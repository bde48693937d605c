// The wrapper around an enciphered data file, and the steps from it to the working copy and back.
#include "casebook/encrypted_file.h"

#include <cerrno>
#include <utility>

#include "backend/casebook/datafile/file_header.h"
#include "backend/casebook/datafile/successor.h"
#include "backend/hostlayer/making_names.h"
#include "hostlayer/contract.h"
#include "stashroom/temporary_folders.h"

namespace {

// Gives access to an enciphered data file through a plain temporary working copy. Opening
// deciphers the old content into that copy, unless the mode starts it empty, and the stream's
// reads, writes and seeks then go to the copy alone. Closing a stream that may have changes
// enciphers the whole copy into a successor, which takes over the file's name. Until then the old
// file stays as it was. The destructors here don't call Finish, so changes reach the file through
// a Close that succeeds.
constexpr std::size_t kTemporaryNameBytes = 261;

// Gives fewer bytes than asked for when the stream is shorter. It leaves the stream behind what it
// read, so callers that go on must seek.
std::string readStart(DORV_FileStream& stream, std::size_t size) {
  std::string bytes(size, '\0');
  stream.Seek(0, SeekFromStart);
  bytes.resize(stream.Read(bytes.data(), size));
  return bytes;
}

bool isEmpty(DORV_FileStream& stream) { return readStart(stream, 1).empty(); }

}  // namespace

// `file` is the enciphered original, opened for reading even when the mode writes. `working` holds
// the plain content, and `lock` is taken just for modes that write.
struct CryptFile::CryptFileImpl {
  ExtNameStr name;
  ExtNameStr password;
  std::string mode;
  DORV_FileStream working;
  DORV_FileStream file;
  platform::WriteLock lock;
  bool hasNews = false;  // the working copy may differ from the file

  // "r+b" writes because of its plus, "rb" does not.
  bool writes() const { return mode.find_first_of("wa+") != mode.npos; }

  // Deciphering may run to its end with a wrong password, so the result must also begin like a
  // data file. A file without the wrapper ends in the same EBADMSG.
  bool decipher() {
    const std::string wrapper = casebook::encryptedWrapper();
    const bool isWrapped = readStart(file, wrapper.size()) == wrapper;
    if (isWrapped && !TabulonCrypt().decrypt(password.GetU8Z(), file, working)) return false;
    if (isWrapped && casebook::beginsLikeDataFile(readStart(working, casebook::kHeaderBytes)))
      return true;
    errno = EBADMSG;
    return false;
  }
};

CryptFile::CryptFile() : my_(std::make_unique<CryptFileImpl>()) {}
CryptFile::~CryptFile() = default;

bool CryptFile::ModeHas(char letter) const { return my_->mode.find(letter) != std::string::npos; }

bool CryptFile::Open(const ExtNameStr& name, const ExtNameStr& password, const ExtNameStr& mode) {
  my_->name = name;
  my_->password = password;
  my_->mode = mode.GetU8();
  // Set ahead of the mode check, which calls nothing that would leave a cause.
  errno = EINVAL;
  if (!ModeHas('r') && !ModeHas('w') && !ModeHas('a')) return false;
  // The old content stays, also with "w", until there is a whole new one.
  if (name.Access(ExtNameStr::AccessExists) == ExtNameStr::AccessFailed ||
      (my_->writes() && !my_->lock.take(name.GetU8(), !ModeHas('r'))))
    return false;
  if (!my_->file.Open(name, {}, "rb", ExtNameStr::ShareDenyNone)) return false;
  my_->file.DisablePreReading();
  // A writer has the lock by now. A reader takes none, so it asks whether somebody else is
  // changing the file.
  if (!my_->writes() && platform::isBeingChanged(casebook::fileOf(my_->file).Descriptor())) {
    errno = EWOULDBLOCK;
    return false;
  }

  char workingName[kTemporaryNameBytes];
  if (!FormTempName("decrypt", workingName)) {
    errno = DorvUserStashrooms::UnusableCause();
    return false;
  }
  if (!my_->working.Open(workingName, "w+bD")) return false;
  my_->working.DisablePreReading();
  // With "w" the old content isn't deciphered at all. An empty file opened with "a" must skip
  // deciphering too, because it has no wrapper and would be refused.
  const bool startsEmpty = ModeHas('w') || (ModeHas('a') && isEmpty(my_->file));
  if (!startsEmpty && !my_->decipher()) return false;
  my_->working.EnablePreReading();
  // Deciphering has left the position behind the header it checked, so it is set anew in every
  // mode.
  my_->working.Seek(0, ModeHas('a') ? SeekFromEnd : SeekFromStart);
  // True before the first write, so a file opened with "w" and closed at once is still replaced,
  // by an enciphered empty one.
  my_->hasNews = my_->writes();
  return true;
}

// Returns the size that the encryption reports, or 0 if any step fails. The working copy is
// flushed first, since the encryption reads it through another stream object.
std::uint64_t CryptFile::Finish() {
  if (!my_->writes() || !my_->working.Flush()) return 0;
  casebook::Successor successor(my_->lock, my_->name.GetU8());
  DORV_FileStream file;
  const std::string wrapper = casebook::encryptedWrapper();
  if (!successor.open(file) || file.Write(wrapper.data(), wrapper.size()) != wrapper.size())
    return 0;
  DORV_FileStream plain(my_->working);
  plain.DisablePreReading();
  const std::uint64_t size = TabulonCrypt().encrypt(my_->password.GetU8Z(), plain, file);
  if (size == 0 || !successor.takeOver()) return 0;
  // Released after the takeover, or another writer could start from the content about to be
  // replaced.
  my_->lock.release();
  // From here on writes() is false: a later Write fails with EBADF, and a second Finish returns 0.
  my_->mode = "rb";
  my_->hasNews = false;
  return size;
}

int CryptFile::CloseStreams() {
  // Kept in a variable so that a failure here doesn't stop the second stream from being closed.
  const int working = my_->working.Close();
  return my_->file.Close() && working;
}

CryptFileStream::CryptFileStream() = default;
CryptFileStream::CryptFileStream(const ExtNameStr& name, const ExtNameStr& password,
                                 const char* mode) {
  // A constructor has no result, so callers learn of a failure from Good().
  CryptFileStream::Open(name, password, mode, ExtNameStr::ShareDenyNone);
}
CryptFileStream::~CryptFileStream() = default;

int CryptFileStream::Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode,
                          int) {
  file_ = nullptr;
  RefCountPtr<CryptFile> file(new CryptFile);
  if (file->Open(name, password, hostlayer::utf8Name(mode))) {
    file_ = file;
    return 1;
  }
  // Destroying the half-opened file may change errno, so the cause is carried past it.
  const int cause = errno;
  file = nullptr;
  errno = cause;
  return 0;
}

// Refuses names given as plain bytes, and leaves a file that is already open as it is.
int CryptFileStream::Open(const char*, const char*, const char*, int) { return 0; }

// Needs an open file; the callers here check for one first.
DORV_FileStream& CryptFileStream::WorkingCopy() const {
  REQUIRE(file_.IsValid());
  return file_->my_->working;
}

void CryptFileStream::Clear() {
  if (file_.IsValid()) WorkingCopy().Clear();
}

int CryptFileStream::Good() const {
  return file_.IsValid() && WorkingCopy().Good() && file_->my_->file.Good();
}

size_t CryptFileStream::Read(void* target, size_t count) {
  return file_.IsValid() ? WorkingCopy().Read(target, count) : 0;
}

size_t CryptFileStream::Write(const void* source, size_t count) {
  if (!file_.IsValid() || !file_->my_->writes()) {
    errno = EBADF;
    return 0;
  }
  file_->my_->hasNews = true;
  return WorkingCopy().Write(source, count);
}

int CryptFileStream::Seek(int64_t offset, SeekDirection direction) {
  return file_.IsValid() ? WorkingCopy().Seek(offset, direction) : -1;
}

int64_t CryptFileStream::Tell() const { return file_.IsValid() ? WorkingCopy().Tell() : 0; }

// True as soon as the position is the end, without a read that has failed. It moves the working
// copy to its end and back to find out.
int CryptFileStream::EndOfFile() const {
  if (!file_.IsValid()) return 1;
  const int64_t position = Tell();
  WorkingCopy().Seek(0, SeekFromEnd);
  const int64_t end = Tell();
  WorkingCopy().Seek(position, SeekFromStart);
  return position == end;
}

void CryptFileStream::ClearAndReset() {
  if (file_.IsValid()) WorkingCopy().ClearAndReset();
}

const ExtNameStr& CryptFileStream::GetNameStr() const {
  return file_.IsValid() ? file_->my_->name : DORV_FileStream::GetNameStr();
}

// When Finish fails, the streams stay open and hasNews stays set, so Close can be tried again. A
// read-only file goes straight to closing.
int CryptFileStream::Close() const {
  return file_.IsValid() && (!file_->my_->hasNews || file_->Finish() > 0) && file_->CloseStreams();
}

// The const overload does the work; without as_const this one would call itself forever.
int CryptFileStream::Close() { return std::as_const(*this).Close(); }
// Reaches the working copy, not the enciphered file, which changes in Finish.
int CryptFileStream::Flush() const { return file_.IsValid() && WorkingCopy().Flush(); }
unsigned CryptFileStream::Footprint() const { return sizeof file_; }
