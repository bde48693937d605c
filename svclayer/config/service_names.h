// The names that a new service may not have. One of an older file, or that was written by hand,
// goes on working: lfcla finds it by its name in quotes.
#pragma once

#include <algorithm>
#include <string_view>

#include "platform/text.h"

namespace svclayer {

// What lfcla's commands take for something else where a service could be named, in any case.
inline constexpr std::string_view kWordsOfCommands[] = {
    "all",  // of ServiceStop: every service
    // Of EventList and EventExport: switches and formats.
    "details", "withbar", "delimited_txt", "deltxt", "raw_xml", "rxml", "validated_xml", "vxml"};

// Also what looks like an option, a comment or an assignment.
inline bool isWordOfCommands(std::string_view name) {
  return name.starts_with('-') || name.starts_with('#') || name.find('=') != name.npos ||
         std::ranges::any_of(kWordsOfCommands, [&](std::string_view word) {
           return platform::equalsIgnoreCase(word, name);
         });
}

// It becomes part of file names, paths of the monitor, lists and filters.
inline bool hasForbiddenCharacter(std::string_view name) {
  return std::ranges::any_of(name, [](unsigned char each) {
    return each < ' ' || each == '\x7F' ||
           std::string_view("/.,\"").find(each) != std::string_view::npos;
  });
}

}  // namespace svclayer
