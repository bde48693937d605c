// The one formatter for messages, traces and dumps. Its formats are printf's, but the arguments
// know their own types: %s and %ls both take narrow or wide text, %d, %ld and %I64d any integer,
// and %lx an address too. A missing or unfitting argument can't crash. Outside text is always an
// argument, never a format.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace engine {

struct FormatArgument {
  // A `Word` comes from a provider: only the format says whether it is a number or a text.
  enum class Kind { Integer, Integer32, Real, Narrow, Wide, Word };

  FormatArgument() : FormatArgument(std::string_view()) {}
  FormatArgument(Kind kind, int64_t integer) : kind(kind), integer(integer) {}
  template <class T>
  requires std::is_integral_v<T> || std::is_enum_v<T> FormatArgument(T value)
      : kind(sizeof(T) <= 4 ? Kind::Integer32 : Kind::Integer),
        integer(static_cast<int64_t>(value)) {}
  FormatArgument(double value) : kind(Kind::Real), real(value) {}
  FormatArgument(const void* address)
      : FormatArgument(Kind::Integer, reinterpret_cast<intptr_t>(address)) {}
  FormatArgument(std::string_view text) : kind(Kind::Narrow), narrow(text) {}
  FormatArgument(std::u16string_view text) : kind(Kind::Wide), wide(text) {}
  FormatArgument(const std::string& text) : FormatArgument(std::string_view(text)) {}
  FormatArgument(const std::u16string& text) : FormatArgument(std::u16string_view(text)) {}
  FormatArgument(const char* text) : FormatArgument(std::string_view(text ? text : "NULL")) {}
  FormatArgument(const char16_t* text)
      : FormatArgument(std::u16string_view(text ? text : u"NULL")) {}

  Kind kind;
  union {
    int64_t integer;
    double real;
    std::string_view narrow;
    std::u16string_view wide;
  };
};

using FormatArguments = std::span<const FormatArgument>;

template <class... Arguments>
std::array<FormatArgument, sizeof...(Arguments)> formatArguments(const Arguments&... arguments) {
  return {FormatArgument(arguments)...};
}

std::string formatText(std::string_view pattern, FormatArguments arguments);

template <class... Arguments>
std::string formatted(std::string_view pattern, const Arguments&... arguments) {
  return formatText(pattern, formatArguments(arguments...));
}

}  // namespace engine
