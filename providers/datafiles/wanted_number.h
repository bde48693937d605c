// SELECT * FROM t WHERE id = 7 AND ... wants only the cases with one number in a variable.
#pragma once

#include <optional>
#include <string>

#include "sqlengine_provider.h"

namespace datafiles {

struct WantedNumber {
  std::string column;
  double number;
};

// For a statement that names one table, once its markers have their values.
std::optional<WantedNumber> wantedNumberIn(DAM_HQUERY statement);

}  // namespace datafiles
