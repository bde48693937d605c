// Tells of losses that the library's own warnings leave out: on the way from a code page into
// UTF-8, in a saved dictionary, and in appended cases.
#pragma once

#include <string>

#include "casebook/data_source.h"
#include "casebook/system_file.h"
#include "errtexts/error_monitor.h"

// Prints on standard error. But that a file has lost cases is an error here.
ErrorMonitor& warnings();

// Fails if another program has written into the file meanwhile, as `cp` does. Whoever reads up to
// the end is told so by the iterator.
void requireUnchanged(const SystemFileDataSource& file);

// Names each variable that has fewer missing values in the view: its cases count as valid there.
void warnOfLostMissingValues(const DORV_DataSource& file, const DORV_DataSource& view);

// For a source that is to be saved.
void warnOfCutLabels(const DORV_DataSource& source);

// For a variable of which the appended cases have no value.
void warnOfMissingVariable(const std::string& name);
// For a variable whose values mean something else in the extended file, by their labels.
void warnOfOtherLabels(const std::string& name);
// The same, by their formats.
void warnOfOtherMeaning(const std::string& name);
