// The table of custom currencies, and its doors for C.
#include "valformat/currencies.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "platform/text.h"
#include "valformat/routines.h"

namespace {

// Keeps one process-wide table of custom currencies, which C++ and C callers set, read, save and
// restore. A definition is a single text of four sections with a separator between them:
// customCurrency::Set takes it apart, and joined puts it together again, with escapes where the
// text must survive another Set. The methods of currencyFormat work on the shared table, so a
// change made through one object shows through the others. The C doors turn numbers from 1 into
// indexes from 0 and pass the work on to currencyFormat.
constexpr int kCount = 5;  // of currencies, and of slots
constexpr int64_t kLongestCopy = 256;
// The order of the sections within a definition. Set and joined both walk this array, so
// reordering it changes how definitions are read as well as how they are written.
constexpr std::array kSections = {&customCurrency::negativePrefix, &customCurrency::prefix,
                                  &customCurrency::suffix, &customCurrency::negativeSuffix};

struct Table {
  std::mutex changing;
  std::array<customCurrency, kCount> current;
  std::array<customCurrency, kCount> saved[kCount];
};

// Never destroyed, since threads may convert while the process ends.
Table& table() {
  static Table* const ofTheProcess = new Table;
  return *ofTheProcess;
}

// Numbers that indexOf can't place arrive as -1 or 5, and both fail here. It clamps before
// narrowing to int, since 4294967297 would otherwise turn into 1, a number that exists.
constexpr bool exists(int index) { return index >= 0 && index < kCount; }
constexpr bool isQuote(char byte) { return byte == '\'' || byte == '"'; }
constexpr bool isMark(char byte) { return byte == '.' || byte == ','; }

// Of a number from 1; one that doesn't exist stays so.
int indexOf(const int64_t* number) { return int(std::clamp<int64_t>(*number, 0, kCount + 1)) - 1; }
int64_t truth(bool holds) { return holds ? IOCV_TRUE : IOCV_FALSE; }

// Copies at most kLongestCopy bytes, without a terminating null, so the caller has to go by
// *length. An empty text gives length 0 and IOCV_FALSE.
int64_t copyOut(const std::string& text, char* buffer, int64_t size, int64_t* length) {
  *length = int64_t(text.copy(buffer, std::clamp<int64_t>(size, 0, kLongestCopy)));
  return truth(*length > 0);
}

std::string joined(const customCurrency& currency, bool isEscaped) {
  std::string text;
  for (const auto section : kSections) {
    const bool isFirst = section == kSections[0];
    if (!isFirst) text += currency.separator;
    for (const char byte : currency.*section) {
      // In the first section, either mark would be taken for the separator.
      const bool separates = isFirst ? isMark(byte) : currency.separator.starts_with(byte);
      // With "," as separator, a suffix "a,b" becomes "a',b", while a "." in it stays bare. Set
      // drops the quote and keeps the byte after it.
      if (isEscaped && (isQuote(byte) || separates)) text += '\'';
      text += byte;
    }
  }
  return text;
}

}  // namespace

int customCurrency::Set(const std::string& definition) {
  // This has to be found before *this is replaced. The comparison is with the unescaped text, and
  // an empty definition counts as a change even if nothing was set.
  const bool isChanged = definition.empty() || definition != Get();
  customCurrency parsed;
  size_t section = 0;
  // A fourth separator ends the loop, and what follows it is ignored. "-,$,," gives the negative
  // prefix "-", the prefix "$" and two empty suffixes.
  for (size_t at = 0; at < definition.size() && section < kSections.size(); ++at) {
    if (parsed.separator.empty() && isMark(definition[at])) parsed.separator = definition[at];
    // The first bare mark becomes the separator and ends its section in the same pass. While there
    // is no separator, starts_with is false and the first section goes on growing.
    if (parsed.separator.starts_with(definition[at])) {
      ++section;
      continue;
    }
    // A quote covers just the next byte, not a run up to a closing quote. As the last byte it has
    // nothing to cover and stands for itself.
    if (isQuote(definition[at]) && at + 1 < definition.size()) ++at;
    parsed.*kSections[section] += definition[at];
  }
  if (!definition.empty()) parsed.decimalCharacter = parsed.separator == "." ? ',' : '.';
  *this = std::move(parsed);
  return isChanged;
}

std::string customCurrency::Get() const { return joined(*this, false); }
std::string customCurrency::GetEscaped() const { return joined(*this, true); }

currencyFormat::~currencyFormat() = default;

int currencyFormat::Set(int index, const std::string& definition) {
  // The mutex isn't recursive, so customCurrency::Set, which runs under it, must not call a method
  // that locks.
  const std::lock_guard lock(table().changing);
  return exists(index) ? table().current[index].Set(definition) : 0;
}

std::string currencyFormat::Get(int index) const {
  // The check comes first because GetCCX would answer a bad index with currency 0.
  return exists(index) ? GetCCX(index).Get() : "";
}

std::string currencyFormat::GetEscaped(int index) const {
  return exists(index) ? GetCCX(index).GetEscaped() : "";
}

void currencyFormat::GetLengths(int index, int& prefix, int& suffix, int& negativePrefix,
                                int& negativeSuffix) const {
  const customCurrency none;
  const customCurrency& currency = exists(index) ? GetCCX(index) : none;
  prefix = int(currency.prefix.size());
  suffix = int(currency.suffix.size());
  negativePrefix = int(currency.negativePrefix.size());
  negativeSuffix = int(currency.negativeSuffix.size());
}

bool currencyFormat::Save(int slot) {
  const std::lock_guard lock(table().changing);
  if (exists(slot)) table().saved[slot] = table().current;
  return exists(slot);
}

bool currencyFormat::Restore(int slot) {
  const std::lock_guard lock(table().changing);
  // This replaces the five currencies together. A slot that was never saved holds newly made ones,
  // so restoring it discards the current definitions.
  if (exists(slot)) table().current = table().saved[slot];
  return exists(slot);
}

// The reference points into the table itself, so a later Set or Restore changes what its holder
// sees.
const customCurrency& currencyFormat::GetCCX(int index) {
  return table().current[exists(index) ? index : 0];
}

int currencyFormat::getMaxCustomCurrencies() { return kCount; }

int64_t GETCUSTOMCURRENCY(const int64_t* number, char* buffer, int64_t* length,
                          const int64_t* bufferSize) {
  return copyOut(currencyFormat().Get(indexOf(number)), buffer, *bufferSize, length);
}

int64_t GETCUSTOMCURRENCYESCAPED(const int64_t* number, char* buffer, int64_t* length) {
  // No size is passed, so the caller's buffer needs room for kLongestCopy bytes.
  return copyOut(currencyFormat().GetEscaped(indexOf(number)), buffer, kLongestCopy, length);
}

int64_t GETCUSTOMCURRENCYLENGTHS(const int64_t* number, int64_t* prefix, int64_t* suffix,
                                 int64_t* negativePrefix, int64_t* negativeSuffix) {
  const int index = indexOf(number);
  int lengths[kSections.size()];
  currencyFormat().GetLengths(index, lengths[0], lengths[1], lengths[2], lengths[3]);
  *prefix = lengths[0];
  *suffix = lengths[1];
  *negativePrefix = lengths[2];
  *negativeSuffix = lengths[3];
  // The answer is about the decimal character, not about success: a currency with a decimal comma
  // gives IOCV_FALSE, and so does a number that doesn't exist.
  return truth(exists(index) && currencyFormat::GetCCX(index).decimalCharacter == ".");
}

int64_t SETCUSTOMCURRENCY(const int64_t* number, const char* text, const int64_t* textLength) {
  // A negative length counts as 0, which makes the definition empty and resets the currency.
  return currencyFormat().Set(indexOf(number), {text, size_t(std::max<int64_t>(*textLength, 0))});
}

// Unlike the doors above, this one takes an index from 0.
int IocvSetCCFormat(int index, const char* text) {
  return currencyFormat().Set(index, std::string(platform::viewOf(text)));
}

int64_t SAVECUSTOMCURRENCY(const int64_t* slot) {
  return truth(currencyFormat().Save(indexOf(slot)));
}

int64_t RESTORECUSTOMCURRENCY(const int64_t* slot) {
  return truth(currencyFormat().Restore(indexOf(slot)));
}
