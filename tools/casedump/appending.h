// Adds the cases of one data file to another, by the names of their variables.
#pragma once

#include <memory>
#include <string>

#include "casebook/casebook.h"

// Opens a file with the names that its variables have in its own encoding. Names that the active
// one can't have would else be replaced.
std::unique_ptr<SystemFileDataSource> openToExtend(const std::string& name,
                                                   const std::string& password);

// `shown` is the source of `file` or its view in UTF-8. Texts get the encoding of `out`. Error 1209
// names what would be lost, before anything is written, or be missing in only one of the files.
// Warnings name variables that only `out` has, which are missing in the new cases, and those whose
// values it labels otherwise.
void appendCases(const SystemFileDataSource& file, const DORV_DataSource& shown,
                 SystemFileDataSource& out);
