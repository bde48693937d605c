// Where the tables t1, t2 and t3 can be.
#pragma once

#include <memory>

#include "tests/engine/same_answers/statements.h"
#include "tests/support/engine_client.h"

namespace same_answers {

std::string nameOf(size_t table);
std::string insertion(size_t table, const std::vector<Row>& rows);

class Source {
 public:
  virtual ~Source() = default;
  virtual support::Connection& connection() = 0;
  virtual bool mayChange() const { return true; }
  // Gives the tables these rows in place of those that they have.
  virtual void fill(const Tables& tables);
};

std::unique_ptr<Source> openSource(const std::string& name);

}  // namespace same_answers
