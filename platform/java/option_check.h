// Whether Java starts. JNI_CreateJavaVM ends the whole process for many a reason, such as an
// initial heap above the greatest, too little memory or a port in use, so it is tried in another
// one first.
#pragma once

#include <string>
#include <vector>

namespace platform {

// Java's own words if the installation that `library` (libjvm.so) belongs to doesn't start with the
// options, or that there is no installation; else empty. Also empty if the installation has no
// program `java` to ask. A refusal is remembered, so that asking again costs nothing.
std::string javaRefusalOf(const std::string& library, const std::vector<std::string>& options);

}  // namespace platform
