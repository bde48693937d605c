// Stripe s of the data lies in file s % N, as its stripe s / N. With two files, the bytes from
// 0x10000 on start the second file, and those from 0x20000 on follow at 0x10000 in the first.
#include "casebook/temporary_file.h"

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "casebook/temporary_streams.h"
#include "errtexts/error_text.h"
#include "filestream/system_file_exception.h"
#include "hostlayer/contract.h"
#include "platform/text.h"
#include "stashroom/temporary_folders.h"

namespace {

constexpr int64_t kStripe = 0x10000;
constexpr long kCannotCreate = 100101;
constexpr long kCannotCreateForCases = 100102;

using Stripes = std::vector<std::unique_ptr<DORV_FileStream>>;

// Reaches every stripe, and leaves the errno of the first that has failed.
template <typename Operation>
int allSucceed(const Stripes& stripes, Operation operation) {
  int failure = stripes.empty() ? DorvUserStashrooms::UnusableCause() : 0;
  for (const auto& stripe : stripes)
    if (!operation(*stripe) && failure == 0) failure = errno != 0 ? errno : EIO;
  if (failure != 0) errno = failure;
  return failure == 0;
}

// Of any stripe: the data is one, and so is its failure.
int writeErrorOf(const Stripes& stripes) {
  for (const auto& stripe : stripes)
    if (const int error = stripe->WriteError()) return error;
  return 0;
}

template <typename Stream>
std::unique_ptr<DORV_FileStream> copyAs(const DORV_FileStream& stream) {
  return std::make_unique<Stream>(static_cast<const Stream&>(stream));
}

}  // namespace

DORV_TempFile::Kind DORV_TempFile::KindFor(const char* purpose) {
  const std::string_view name = platform::viewOf(purpose);
  if (!GETZCOMPRESSION() || name == "xfrm") return Kind::kPlain;
  return name == "sort" || name == "merge" ? Kind::kSort : Kind::kCompressed;
}

DORV_TempFile::DORV_TempFile(const char* purpose) : DORV_TempFile(purpose, false, kCannotCreate) {}

DORV_TempFile::DORV_TempFile(const char* purpose, bool encrypt)
    : DORV_TempFile(purpose, encrypt, kCannotCreateForCases) {}

DORV_TempFile::DORV_TempFile(const char* purpose, bool encrypt, long failureMessage)
    : kind_(KindFor(purpose)), size_(std::make_shared<std::atomic<int64_t>>()) {
  const int listed = DorvStashrooms::Instance().Size();
  const int folders = DorvStashrooms::Created() ? listed : 0;
  REPORT_AS(folders > 0, "n");
  for (int i = 0; i < folders; ++i) {
    switch (kind_) {
      case Kind::kPlain: stripes_.push_back(std::make_unique<DORV_FileStream>(encrypt)); break;
      case Kind::kSort: stripes_.push_back(std::make_unique<zcmpsSort_FileStream>(encrypt)); break;
      case Kind::kCompressed: stripes_.push_back(std::make_unique<ZCompressed_FileStream>(encrypt));
    }
    char buffer[1024];
    const char* name = FormTempName(purpose, buffer);
    if (!name) errno = ENAMETOOLONG;
    if (!name || !stripes_.back()->Open(name, "w+bTD"))
      ThrowError::StringSys(kCasebookCatalogue, failureMessage, name ? name : purpose);
  }
}

DORV_TempFile::DORV_TempFile(const DORV_TempFile& source)
    : DORV_FileStream(), kind_(source.kind_), size_(source.size_) {
  const auto copy = kind_ == Kind::kPlain  ? copyAs<DORV_FileStream>
                    : kind_ == Kind::kSort ? copyAs<zcmpsSort_FileStream>
                                           : copyAs<ZCompressed_FileStream>;
  for (const auto& stripe : source.stripes_) stripes_.push_back(copy(*stripe));
}

DORV_TempFile::~DORV_TempFile() {
  // The last user of a file without a name need not write what nobody can read.
  for (const auto& stripe : stripes_)
    if (size_.use_count() == 1) stripe->ClearAndReset();
}

// Calls `transfer(stream, done, piece)` for each piece, with the stream at its place, until one
// comes short. A negative position is for the first stream to refuse.
template <typename Transfer>
size_t DORV_TempFile::Walk(size_t count, Transfer transfer) {
  const auto files = static_cast<int64_t>(stripes_.size());
  size_t done = 0;
  while (files > 0 && done < count) {
    DORV_FileStream* stream = stripes_[0].get();
    int64_t offset = position_;
    size_t piece = count - done;
    if (files > 1 && position_ >= 0) {
      const int64_t stripe = position_ / kStripe;
      stream = stripes_[stripe % files].get();
      offset = stripe / files * kStripe + position_ % kStripe;
      piece = std::min<size_t>(piece, kStripe - position_ % kStripe);
    }
    stream->Seek(offset, SeekFromStart);
    const size_t moved = transfer(*stream, done, piece);
    position_ += moved;
    done += moved;
    if (moved < piece) break;
  }
  return done;
}

size_t DORV_TempFile::Read(void* target, size_t count) {
  // A plain file cannot tell which of its bytes a failed write has left out.
  if (const int error = kind_ == Kind::kPlain ? writeErrorOf(stripes_) : 0) {
    const char* name = Name();
    errno = error;
    ThrowError::StringSys(kCasebookCatalogue, kCannotReadFile, name);
  }
  const size_t done = Walk(count, [target](DORV_FileStream& stream, size_t at, size_t piece) {
    return stream.Read(static_cast<char*>(target) + at, piece);
  });
  atEnd_ = done < count;
  return done;
}

size_t DORV_TempFile::Write(const void* source, size_t count) {
  if (count == 0) return 0;
  if (stripes_.empty() || writeErrorOf(stripes_) != 0) {
    Flush();  // sets errno, or raises what a stripe's thread has met
    return 0;
  }
  if (kind_ != Kind::kPlain && position_ != *size_) {
    errno = EINVAL;
    return 0;
  }
  if (position_ > *size_ && !ExtendStripesTo(position_)) return 0;

  return Walk(count, [&](DORV_FileStream& stream, size_t at, size_t piece) {
    const size_t moved = stream.Write(static_cast<const char*>(source) + at, piece);
    const int64_t end = position_ + moved;
    if (moved > 0 && end > *size_) size_->store(end, std::memory_order_relaxed);
    return moved;
  });
}

// What a write beyond the end skips must read as zeros, also in the files that it doesn't touch.
bool DORV_TempFile::ExtendStripesTo(int64_t size) {
  const auto files = static_cast<int64_t>(stripes_.size());
  const int64_t rounds = size / (files * kStripe);
  for (int64_t file = 0; file < files; ++file) {
    const int64_t inLastRound = size % (files * kStripe) - file * kStripe;
    const int64_t length = rounds * kStripe + std::clamp<int64_t>(inLastRound, 0, kStripe);
    DORV_FileStream& stream = *stripes_[file];
    stream.Seek(0, SeekFromEnd);
    if (stream.Tell() >= length) continue;
    stream.Seek(length - 1, SeekFromStart);
    if (stream.Write("", 1) != 1) return false;
  }
  return true;
}

int DORV_TempFile::Seek(int64_t offset, SeekDirection direction) {
  return MoveTo(offset, direction, *size_);
}

void DORV_TempFile::Clear() {
  for (const auto& stripe : stripes_) stripe->Clear();
}

int DORV_TempFile::Good() const {
  return !stripes_.empty() &&
         std::ranges::all_of(stripes_, [](const auto& stripe) { return stripe->Good(); });
}

int DORV_TempFile::Close() const { return Flush(); }

int DORV_TempFile::Close() {
  return allSucceed(stripes_, [](DORV_FileStream& stream) { return stream.Close(); });
}

int DORV_TempFile::Flush() const {
  return allSucceed(stripes_, [](DORV_FileStream& stream) { return stream.Flush(); });
}

const char* DORV_TempFile::Name() const {
  if (stripes_.empty()) names_ = DorvUserStashrooms::Unusable();
  if (names_.empty()) {
    for (const auto& stripe : stripes_)
      names_.append(names_.empty() ? "" : ",").append(stripe->Name());
  }
  return names_.c_str();
}

unsigned DORV_TempFile::Footprint() const {
  return stripes_.empty() ? 0 : stripes_[0]->Footprint() * static_cast<unsigned>(stripes_.size());
}
