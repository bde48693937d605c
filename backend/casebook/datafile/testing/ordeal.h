// What every file must survive, whatever its bytes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "casebook/data_source.h"

namespace samples {

// The bytes of each case, from the iterator's position on.
std::vector<std::string> casesOf(DORV_InputCaseIterator& cases);
std::vector<std::string> casesOf(const DORV_DataSource& source);

// Opens and reads the file, seeks in it, saves it as `copy`, extends that and reads it back. The
// result is "N cases", the number of the error that refused the file, or "wrong: " and what was.
std::string ordeal(const std::string& path, const std::string& copy);

}  // namespace samples
