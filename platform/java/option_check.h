// Whether Java takes a machine's options. JNI_CreateJavaVM ends the whole process for many a wrong
// one, such as an initial heap above the greatest, so they are tried in another process first.
#pragma once

#include <string>
#include <vector>

namespace platform {

// Java's own words if the installation that `library` (libjvm.so) belongs to refuses the options,
// else empty. Also empty if the installation has no program `java` to ask.
std::string javaRefusalOf(const std::string& library, const std::vector<std::string>& options);

}  // namespace platform
