// The locale by which texts are sorted. Like a CodePage it never changes and lives as long as the
// process, and all threads compare with its collators at once.
#pragma once

#include <unicode/ucol.h>

#include <memory>
#include <string>

namespace hostlayer {

struct CollatorCloser {
  void operator()(UCollator* collator) const { ucol_close(collator); }
};
using OwnedCollator = std::unique_ptr<UCollator, CollatorCloser>;

// Null when ICU fails.
OwnedCollator openCollator(const std::string& locale, UCollationStrength strength = UCOL_DEFAULT);

struct SortingLocale {
  std::string name;
  OwnedCollator exact;
  OwnedCollator caseless;
  OwnedCollator forCallers;  // the library itself doesn't use it
};

const SortingLocale& defaultLocale();

}  // namespace hostlayer
