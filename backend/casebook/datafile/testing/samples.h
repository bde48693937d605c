// Data files for tests, benchmarks and the fuzzer. All are made here; none comes from elsewhere.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "backend/casebook/dictionary/testing/dictionaries.h"
#include "casebook/casebook.h"

namespace samples {

// Takes "UTF-8" for UTF-8 mode.
struct InEncoding : casebook::testing::ActiveEncoding {
  explicit InEncoding(const std::string& name)
      : ActiveEncoding(name == "UTF-8" ? nullptr : name.c_str()) {}
};

// A UTF-8 text in the active encoding.
std::string active(const std::string& text);

struct Form {
  int compression = 1;
  const char* password = nullptr;
};

// A file that is yet to get its variables.
std::unique_ptr<SystemFileDataSource> newFile(const std::string& path, Form form);
DORV_Variable& addVariable(DORV_DataSource& source, const std::string& name, int width = 0);

// A dictionary with every property and every kind of record, and its cases.
void describeSurvey(DORV_DataSource& source);
void fillSurveyCase(DORV_Case& row, std::int64_t number);
void writeSurvey(const std::string& path, Form form, std::int64_t cases);

// The file as a machine of the other byte order would have written it.
std::string reversed(const std::string& file);

}  // namespace samples
