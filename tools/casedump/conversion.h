// What a file in a code page needs on its way into UTF-8 beyond the library's view: its documents
// converted, and every loss told.
#pragma once

#include <string>

#include "casebook/data_source.h"
#include "errtexts/error_monitor.h"

// Prints on standard error. But that a file has lost cases is an error here.
ErrorMonitor& warnings();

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

// A line that outgrows its 80 bytes goes on in the next.
void convertDocuments(DORV_DataSource& source, const std::string& codePage);
