// Three implementations stand behind the handles: a byte map (which copies when it has no tables),
// ICU with UTF-16 as the pivot, and, for the pair that carries all traffic of a local connection,
// the platform's own conversion between UTF-8 and UTF-16LE. `Doors` turns the members of each into
// the handle's table of C functions.
#include "svclayer/runtime/transliteration.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <mutex>
#include <numeric>
#include <optional>
#include <vector>

#include "platform/code_page.h"
#include "svclayer/runtime/errors.h"

using namespace svclayer;
using platform::CodePage;

namespace {

enum Direction { kToRemote, kToLocal };

using Handle = TransliterationHandle;
using Target = std::span<char>;

template <typename Kind>
struct Doors {
  static Kind& of(Handle* handle) { return *static_cast<Kind*>(handle); }

  template <Direction direction>
  static int32_t block(Handle* handle, const void* source, int32_t length, void* target,
                       uint32_t capacity, ERRLIB_ErrorStack* stack) {
    if (length <= 0) return 0;
    const std::string_view text(static_cast<const char*>(source), length);
    const Target room(static_cast<char*>(target), std::min<uint32_t>(capacity, INT32_MAX));
    return reportingMemory(
        stack, [&] { return static_cast<int32_t>(of(handle).convert(direction, text, room)); }, -1);
  }

  template <Direction direction>
  static bool piece(Handle* handle, const char** source, const char* sourceEnd, char** target,
                    char* targetEnd, ERRLIB_ErrorStack* stack) {
    return reportingMemory(
        stack,
        [&] { return of(handle).convertPiece(direction, *source, sourceEnd, *target, targetEnd); },
        false);
  }

  template <Direction direction>
  static bool flush(Handle* handle, char** target, char* targetEnd, ERRLIB_ErrorStack*) {
    return of(handle).flush(direction, *target, targetEnd);
  }

  template <uint32_t TranslitCharSizes::*field>
  static uint32_t size(Handle* handle) {
    return of(handle).sizes.*field;
  }

  template <typename... Arguments>
  static Handle* make(const Arguments&... arguments) {
    Handle* made = new Kind(arguments...);
    *made = {
        .Release = [](Handle* handle, ERRLIB_ErrorStack*) { delete &of(handle); },
        .GetCharSizes = [](Handle* handle, TranslitCharSizes* sizes) { *sizes = of(handle).sizes; },
        .ToRemote = block<kToRemote>,
        .ToLocal = block<kToLocal>,
        .LocalMinCharSize = size<&TranslitCharSizes::localMin>,
        .LocalMaxCharSize = size<&TranslitCharSizes::localMax>,
        .RemoteMinCharSize = size<&TranslitCharSizes::remoteMin>,
        .RemoteMaxCharSize = size<&TranslitCharSizes::remoteMax>,
        .valid = 1,
        .ToRemoteStream = piece<kToRemote>,
        .ToLocalStream = piece<kToLocal>,
        .FlushToRemote = flush<kToRemote>,
        .FlushToLocal = flush<kToLocal>,
        .ResetToRemote = [](Handle* handle) { of(handle).reset(kToRemote); },
        .ResetToLocal = [](Handle* handle) { of(handle).reset(kToLocal); },
    };
    return made;
  }
};

// ---- Byte maps ----

using ByteTable = std::array<uint8_t, 256>;
using ByteTables = std::array<ByteTable, 2>;  // by direction

class ByteMap : public Handle {
 public:
  ByteMap(uint32_t min, uint32_t max) : sizes{min, max, min, max} {}
  explicit ByteMap(const ByteTables& tables) : tables_(tables) {}

  size_t convert(Direction direction, std::string_view text, Target target) const {
    target = target.first(std::min(text.size(), target.size()));
    std::char_traits<char>::move(target.data(), text.data(), target.size());
    if (tables_)
      for (char& byte : target) byte = (*tables_)[direction][static_cast<uint8_t>(byte)];
    return target.size();
  }

  bool convertPiece(Direction direction, const char*& source, const char* sourceEnd, char*& target,
                    char* targetEnd) const {
    const size_t count = convert(direction, {source, sourceEnd}, {target, targetEnd});
    target += count;
    source += count;
    return source != sourceEnd;
  }

  bool flush(Direction, char*&, char*) const { return false; }
  void reset(Direction) const {}

  const TranslitCharSizes sizes{1, 1, 1, 1};

 private:
  std::optional<ByteTables> tables_;
};

// Between two single-byte code pages; what has no counterpart becomes a question mark.
std::optional<ByteTable> tableBetween(CodePage& from, CodePage& to) {
  std::string bytes(ByteTable().size(), 0), question;
  std::iota(bytes.begin(), bytes.end(), 0);
  std::u16string sources, targets;
  if (!from.decode(bytes, sources) || !to.decode(bytes, targets) || !to.encode(u"?", question) ||
      sources.size() != bytes.size() || targets.size() != bytes.size() || question.size() != 1)
    return std::nullopt;
  ByteTable table;
  for (size_t byte = 0; byte < table.size(); ++byte) {
    const size_t counterpart = sources[byte] == u'?' ? targets.npos : targets.find(sources[byte]);
    table[byte] = counterpart == targets.npos ? question[0] : counterpart;
  }
  return table;
}

// ---- ICU ----

struct Substitution {
  char16_t from, to;
};
using Substitutions = std::span<const Substitution>;

// The two Japanese families map the same symbols to different Unicode characters.
constexpr Substitution kShiftJisToEuc[] = {
    {0x2225, 0x2016}, {0xFF5E, 0x301C}, {0xFF0D, 0x2212}, {0x2015, 0x2014}};
constexpr Substitution kEucToShiftJis[] = {{0x00AC, 0xFFE2}, {0x2016, 0x2225}, {0x301C, 0xFF5E},
                                           {0x2212, 0xFF0D}, {0x00A2, 0xFFE0}, {0x00A3, 0xFFE1},
                                           {0x2014, 0x2015}};

Substitutions substitutionsBetween(uint32_t from, uint32_t to) {
  if (from == kShiftJisFamily && to == kEucJpFamily) return kShiftJisToEuc;
  if (from == kEucJpFamily && to == kShiftJisFamily) return kEucToShiftJis;
  return {};
}

void substitute(Substitutions substitutions, std::span<char16_t> text) {
  if (substitutions.empty()) return;
  for (char16_t& unit : text) {
    const auto found = std::ranges::find(substitutions, unit, &Substitution::from);
    if (found != substitutions.end()) unit = found->to;
  }
}

// One direction of a handle.
struct Route {
  std::string from, to;
  Substitutions substitutions;
};
using Routes = std::array<Route, 2>;

// The converters and the pivot of one conversion along a route.
class Pipeline {
 public:
  explicit Pipeline(const Route& route)
      : from_(CodePage::open(route.from)),
        to_(CodePage::open(route.to)),
        substitutions_(route.substitutions) {
    if (!from_ || !to_) throw std::bad_alloc();  // the names were good when the handle was made
  }

  size_t convert(std::string_view text, Target target) {
    from_.decode(text, pivot_);
    substitute(substitutions_, pivot_);
    to_.encodeAtMost(pivot_, target.size(), bytes_);
    return bytes_.copy(target.data(), target.size());
  }

  bool convertPiece(const char*& source, const char* sourceEnd, char*& target, char* targetEnd) {
    constexpr size_t kPivotUnits = 1024;
    if (source == sourceEnd || target == targetEnd) return false;
    bool isPending = flush(target, targetEnd);
    while (!isPending && source != sourceEnd && target != targetEnd) {
      // The pivot has room for all that these bytes can give, so the decoder holds nothing back.
      const char* end = source + std::min<size_t>(sourceEnd - source, kPivotUnits);
      pivot_.resize(4 * kPivotUnits);
      char16_t* place = pivot_.data();
      UErrorCode status = U_ZERO_ERROR;
      ucnv_toUnicode(from_.converter(), &place, place + pivot_.size(), &source, end, nullptr, false,
                     &status);
      pivot_.resize(place - pivot_.data());
      substitute(substitutions_, pivot_);
      encoded_ = 0;
      isPending = flush(target, targetEnd);
    }
    return isPending;
  }

  bool flush(char*& target, char* targetEnd) {
    if (target == targetEnd) return encoderIsFull_ || encoded_ < pivot_.size();
    const char16_t* next = pivot_.data() + encoded_;
    UErrorCode status = U_ZERO_ERROR;
    ucnv_fromUnicode(to_.converter(), &target, targetEnd, &next, pivot_.data() + pivot_.size(),
                     nullptr, false, &status);
    encoded_ = next - pivot_.data();
    encoderIsFull_ = status == U_BUFFER_OVERFLOW_ERROR;
    return encoderIsFull_;
  }

  void reset() {
    ucnv_resetToUnicode(from_.converter());
    ucnv_resetFromUnicode(to_.converter());
    pivot_.clear();
    encoded_ = 0;
    encoderIsFull_ = false;
  }

 private:
  CodePage from_, to_;
  Substitutions substitutions_;
  std::u16string pivot_;
  size_t encoded_ = 0;  // of the pivot
  bool encoderIsFull_ = false;
  std::string bytes_;
};

class IcuPair : public Handle {
 public:
  IcuPair(const Routes& routes, const TranslitCharSizes& charSizes)
      : sizes(charSizes), routes_(routes) {}

  // Each thread borrows a pipeline of its own.
  size_t convert(Direction direction, std::string_view text, Target target) {
    auto& idle = idle_[direction];
    std::unique_lock lock(mutex_);
    if (idle.empty()) idle.emplace_back(routes_[direction]);
    Pipeline pipeline = std::move(idle.back());
    idle.pop_back();
    lock.unlock();
    const size_t written = pipeline.convert(text, target);
    lock.lock();
    idle.push_back(std::move(pipeline));
    return written;
  }

  bool convertPiece(Direction direction, const char*& source, const char* sourceEnd, char*& target,
                    char* targetEnd) {
    if (!incremental_[direction]) incremental_[direction].emplace(routes_[direction]);
    return incremental_[direction]->convertPiece(source, sourceEnd, target, targetEnd);
  }

  bool flush(Direction direction, char*& target, char* targetEnd) {
    return incremental_[direction] && incremental_[direction]->flush(target, targetEnd);
  }

  void reset(Direction direction) {
    if (incremental_[direction]) incremental_[direction]->reset();
  }

  const TranslitCharSizes sizes;

 private:
  const Routes routes_;
  std::mutex mutex_;
  std::vector<Pipeline> idle_[2];
  std::optional<Pipeline> incremental_[2];
};

// ---- UTF-8 and UTF-16LE ----

class UnicodePair : public IcuPair {
 public:
  using IcuPair::IcuPair;

  size_t convert(Direction direction, std::string_view text, Target target) {
    const bool widens = (direction == kToRemote) == (sizes.localMin == 1);
    if (!widens && text.size() % 2 != 0) return IcuPair::convert(direction, text, target);
    const auto run = widens ? platform::toUtf16Bytes : platform::fromUtf16Bytes;
    // Neither direction more than doubles the bytes. Cutting the target to that also gives a true
    // size to one that was passed without a limit, which the test for overlap needs.
    target = target.first(std::min(target.size(), 2 * text.size()));
    const auto from = reinterpret_cast<uintptr_t>(text.data()),
               to = reinterpret_cast<uintptr_t>(target.data());
    if (to + target.size() <= from || from + text.size() <= to) return run(text, target).written;

    // The text is being converted in place, so it is read from a copy.
    char small[512];
    if (text.size() > sizeof small) return run(std::string(text), target).written;
    return run({small, text.copy(small, sizeof small)}, target).written;
  }
};

// Chooses the cheapest implementation that is right for the pair.
Handle* handleBetween(const Routes& routes) {
  const Route& out = routes[kToRemote];
  CodePage local = CodePage::open(out.from), remote = CodePage::open(out.to);
  if (!local || !remote) return nullptr;
  const auto narrow = [](size_t size) { return static_cast<uint32_t>(size); };
  const TranslitCharSizes sizes{
      narrow(local.minCharacterBytes()), narrow(local.maxCharacterBytes()),
      narrow(remote.minCharacterBytes()), narrow(remote.maxCharacterBytes())};
  if (!out.substitutions.empty()) return Doors<IcuPair>::make(routes, sizes);
  if (out.from == out.to) return Doors<ByteMap>::make(sizes.localMin, sizes.localMax);
  if (sizes.localMax == 1 && sizes.remoteMax == 1) {
    const auto toRemote = tableBetween(local, remote), toLocal = tableBetween(remote, local);
    return toRemote && toLocal ? Doors<ByteMap>::make(ByteTables{*toRemote, *toLocal}) : nullptr;
  }
  const auto isUnicodePair = [](const CodePage& a, const CodePage& b) {
    return a.name() == "UTF-8" && b.name() == "UTF-16LE";
  };
  if (isUnicodePair(local, remote) || isUnicodePair(remote, local))
    return Doors<UnicodePair>::make(routes, sizes);
  return Doors<IcuPair>::make(routes, sizes);
}

template <typename Make>
Handle* allocate(ERRLIB_ErrorStack* stack, Make make, const char* caller = __builtin_FUNCTION()) {
  return reportingMemory(stack, make, static_cast<Handle*>(nullptr), caller);
}

}  // namespace

Handle* AllocTransliterationHandleIcu(const TranslitCodePages* names, ERRLIB_ErrorStack* stack) {
  return AllocTransliterationHandleIcuExtended(names, kNoFamily, kNoFamily, stack);
}

Handle* AllocTransliterationHandleIcuExtended(const TranslitCodePages* names, uint32_t localFamily,
                                              uint32_t remoteFamily, ERRLIB_ErrorStack* stack) {
  return allocate(stack, [&] {
    const std::string local(platform::viewOf(names->local)),
        remote(platform::viewOf(names->remote));
    return handleBetween({Route{local, remote, substitutionsBetween(localFamily, remoteFamily)},
                          Route{remote, local, substitutionsBetween(remoteFamily, localFamily)}});
  });
}

Handle* AllocTransliterationHandleXlat(const TranslitTables* tables, ERRLIB_ErrorStack* stack) {
  ByteTables copies;
  std::memcpy(copies[kToRemote].data(), tables->toRemote, sizeof(ByteTable));
  std::memcpy(copies[kToLocal].data(), tables->toLocal, sizeof(ByteTable));
  return allocate(stack, [&] { return Doors<ByteMap>::make(copies); });
}

Handle* AllocTransliterationHandleCopy(const TranslitCopySizes* sizes, ERRLIB_ErrorStack* stack) {
  return allocate(stack, [&] {
    return Doors<ByteMap>::make(std::max(sizes->min, 1u), std::max(sizes->max, 1u));
  });
}

Handle* AllocTransliterationHandlePassthrough(const void*, ERRLIB_ErrorStack* stack) {
  return allocate(stack, [] { return Doors<ByteMap>::make(1u, 1u); });
}
