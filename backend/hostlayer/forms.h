// How the four forms of a function come about. A file writes its functions once, in a macro that
// takes the form's suffix and its unit, and has FOR_EACH_FORM expand that.
#pragma once

#include <optional>
#include <string>

#include "backend/hostlayer/character.h"
#include "hostlayer/conversions.h"
#include "platform/text.h"

#define FOR_EACH_FORM(DEFINE) DEFINE(8, char) DEFINE(C, char) DEFINE(W, char16_t) DEFINE(A, char)

// IN_8(function, arguments...) calls `function` with the form's encoding (encodings.h) first.
#define IN_8(function, ...) function(hostlayer::Utf8Text(), __VA_ARGS__)
#define IN_C(function, ...) function(hostlayer::CodePageText(), __VA_ARGS__)
#define IN_W(function, ...) function(hostlayer::Utf16Text(), __VA_ARGS__)
#define IN_A(function, ...) \
  (hostlayer::isUtf8Mode() ? IN_8(function, __VA_ARGS__) : IN_C(function, __VA_ARGS__))

// Names of code pages and locales are ASCII, and the same in all narrow forms.
namespace hostlayer {

// A caller's name; nothing when it wouldn't fit into `capacity` units or isn't ASCII.
template <typename Unit>
std::optional<std::string> readName(const Unit* name, int capacity) {
  const auto text = textOf(name, lengthWithin(name, capacity));
  if (sizeOf(text) == capacity || platform::asciiLength(text) < text.size()) return std::nullopt;
  return std::string(text.begin(), text.end());
}

// Writes a name and its terminator, if the buffer isn't null, and returns its length. One that
// doesn't fit gives 0 and writes nothing.
template <typename Unit>
int writeName(const std::string& name, Unit* target, int capacity) {
  if (sizeOf(name) >= capacity) return 0;
  if (target) std::copy_n(name.c_str(), name.size() + 1, target);
  return sizeOf(name);
}

}  // namespace hostlayer
