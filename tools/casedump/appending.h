// Adds the cases of one data file to another, by the names of their variables.
#pragma once

#include "casebook/casebook.h"

// `shown` is the source of `file` or its view in UTF-8. Texts get the encoding of `out`. Error 1209
// names what would be lost, before anything is written. Variables that only `out` has are missing
// in the new cases, and named in a warning.
void appendCases(const SystemFileDataSource& file, const DORV_DataSource& shown,
                 SystemFileDataSource& out);
