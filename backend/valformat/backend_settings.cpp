// The blob is the number 1 in 16 bits, which shows the writer's byte order, the version in 32 bits,
// and then the items that `forEachItem` lists. A text is its length in 32 bits and its bytes, a
// list its count and its texts, a switch one byte. Default settings begin
//
//   01 00  05 00 00 00  00 00 00 00  00 00 00 00  02 00 00 00 'e' 'n' ...
#include "valformat/backend_settings.h"

#include <algorithm>
#include <ctime>
#include <string_view>

#include "hostlayer/conversions.h"

namespace {

constexpr int16_t kByteOrderMark = 1;
constexpr int32_t kVersion = 5;
constexpr int kYearsOfEpochGone = 69;
constexpr int kFirstYearOfTm = 1900;
constexpr char kNoBreakSpace = '\xA0';

struct BlobWriter {
  template <typename Number>
  void operator()(Number number) {
    blob.append(reinterpret_cast<const char*>(&number), sizeof number);
  }
  void operator()(const std::string& text) {
    (*this)(uint32_t(text.size()));
    blob += text;
  }
  void operator()(const std::vector<std::string>& texts) {
    (*this)(uint32_t(texts.size()));
    for (const std::string& text : texts) (*this)(text);
  }

  std::string blob;
};

// An item that isn't whole, and all behind it, stay as they were.
class BlobReader {
 public:
  explicit BlobReader(std::string_view blob) : rest_(blob) {
    int16_t mark = 0;
    (*this)(mark);
    isReversed_ = mark != kByteOrderMark;
  }

  template <typename Number>
  bool operator()(Number& number) {
    std::string_view bytes;
    if (!take(sizeof number, bytes)) return false;
    char* const target = reinterpret_cast<char*>(&number);
    std::ranges::copy(bytes, target);
    if (isReversed_) std::reverse(target, target + sizeof number);
    return true;
  }
  void operator()(bool& on) {
    if (char byte; (*this)(byte)) on = byte != 0;
  }
  bool operator()(std::string& text) {
    uint32_t length = 0;
    std::string_view bytes;
    if (!(*this)(length) || !take(length, bytes)) return false;
    text = bytes;
    return true;
  }
  void operator()(std::vector<std::string>& texts) {
    uint32_t count = 0;
    (*this)(count);
    for (std::string text; count > 0 && (*this)(text); --count) texts.push_back(text);
  }

 private:
  bool take(size_t count, std::string_view& bytes) {
    bytes = rest_.substr(0, count);
    rest_.remove_prefix(bytes.size());
    return bytes.size() == count;
  }

  std::string_view rest_;
  bool isReversed_ = false;
};

}  // namespace

template <typename Settings, typename Transfer>
void BackendSettings::forEachItem(Settings& all, int version, Transfer&& transfer) {
  const auto items = [&](auto&... each) { (transfer(each), ...); };
  items(all.procedureName_, all.translatedProcedureName_, all.outputLanguage_, all.codePage_,
        all.locale_, all.digitGrouping_, all.leadingZero_, all.unicode_, all.epochBeginYear_,
        all.decimalPoint_, all.separator_);
  if (version >= 3) items(all.small_, all.fastTables_);
  if (version >= 4) items(all.datasetName_, all.datasetFileName_, all.tableSummary_, all.time_);
  items(all.customCurrencies_, all.systemMissingChar_, all.bootstrapped_);
  if (version == 5) items(all.maxCells_);
}

BackendSettings::BackendSettings() : time_(std::time(nullptr)) {
  const time_t now = time_;
  tm local{};
  localtime_r(&now, &local);
  epochBeginYear_ = kFirstYearOfTm + local.tm_year - kYearsOfEpochGone;
}

BackendSettings::~BackendSettings() = default;

std::string BackendSettings::getSettings() const {
  BlobWriter write;
  write(kByteOrderMark);
  write(kVersion);
  forEachItem(*this, kVersion, write);
  return write.blob;
}

std::string BackendSettings::getSettingsWithU8CCs() const {
  BackendSettings converted;
  converted = *this;
  for (size_t i = 0; i < customCurrencies_.size(); ++i)
    DORVMBGenericToU8(converted.customCurrencies_[i], customCurrencies_[i]);
  return converted.getSettings();
}

void BackendSettings::setSettings(const std::string& blob) {
  BlobReader read(blob);
  int32_t version = 0;
  if (!read(version)) return;
  maxCells_ = kDefaultMaxCells;
  forEachItem(*this, version, read);
}

void BackendSettings::setProcedureName(const std::string& name, const std::string& translatedName) {
  std::string translated = translatedName;  // which may be the name that is about to change
  procedureName_ = name;
  translatedProcedureName_ = std::move(translated);
}

void BackendSettings::setSeparator(char character) {
  separator_ = character == kNoBreakSpace ? ' ' : character;
}
