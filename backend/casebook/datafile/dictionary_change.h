// Gives a file that has its cases another dictionary.
#pragma once

#include <string_view>

#include "backend/casebook/datafile/file_header.h"

namespace casebook {

// Puts `dictionary` in the place of the one before the cases of a whole file, and moves these.
// Until that is done, nobody takes the file for a data file. A failure is error 1202, and leaves it
// so.
void replaceDictionary(DORV_FileStream& file, const CaseLayout& cases, std::string_view dictionary);

}  // namespace casebook
