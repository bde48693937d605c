// A library of the user's that recodes character data between the data source and the driver. It
// works in place, so a translation must keep the length.
#pragma once

#include <memory>
#include <span>

#include "odbc/framework/odbc_api.h"
#include "platform/library.h"

namespace odbc {

class TranslationLibrary {
 public:
  enum Direction { kToDriver, kToDataSource };

  // Null, with IM009, when it doesn't load or lacks one of its two functions.
  static std::unique_ptr<TranslationLibrary> load(const std::string& name);

  [[nodiscard]] bool translate(Direction direction, SQLUINTEGER option, SQLSMALLINT sqlType,
                               std::span<char> bytes) const;
  std::string path() const { return library_.path(); }

 private:
  using Function = int(SQLUINTEGER option, SQLSMALLINT sqlType, void* input, SQLINTEGER length,
                       void* output, SQLINTEGER capacity, SQLINTEGER* outputLength, char* error,
                       SQLSMALLINT errorCapacity, SQLSMALLINT* errorLength);

  platform::Library library_;
  Function* functions_[2] = {};  // by direction
};

}  // namespace odbc
