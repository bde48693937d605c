// Adds the cases of one data file to another, by the names of their variables.
#pragma once

#include "casebook/casebook.h"

// `shown` is the source of `file` or its view in UTF-8. Texts get the encoding of `out`. Error 1209
// names what would be lost, before anything is written, or be missing in only one of the files.
// Warnings name variables that only `out` has, which are missing in the new cases, and those whose
// values it labels otherwise.
void appendCases(const SystemFileDataSource& file, const DORV_DataSource& shown,
                 SystemFileDataSource& out);
