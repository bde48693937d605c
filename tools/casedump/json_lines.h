// A data file's dictionary and cases as lines of JSON, in UTF-8, each with its line feed.
#pragma once

#include <string>

#include "casebook/casebook.h"

// `shown` is the file's source or a view of it.
std::string fileLine(const DORV_DataSource& shown, const SystemFileDataSource& file);
std::string variableLine(const DORV_Variable& variable);
std::string caseLine(const DORV_Case& row);
