// One catalog function at work: it asks the driver, reads all its rows, and asks further where they
// aren't enough. SQLColumns may have to list the tables and describe each; SQLSpecialColumns may
// have to work its answer out from the indexes and columns. Those are calls of this same class.
#pragma once

#include <memory>

#include "odbc/framework/catalog/layouts.h"
#include "odbc/framework/catalog/search.h"

namespace odbc {

class CatalogCall {
 public:
  CatalogCall(BaseStatement& statement, const SearchRules& rules, CatalogRequest request)
      : statement_(statement), rules_(rules), request_(std::move(request)) {}

  // Works until the rows are complete, or until a hook leaves the statement's `asyncPending` set.
  // It then answers true, and goes on from there when it is called again.
  [[nodiscard]] bool run();

  const CatalogRequest& request() const { return request_; }
  CatalogRows takeRows() { return std::move(rows_); }

  // For SQLColumns: the arguments spell one of the enumerations of SQLTables.
  bool spellsEnumeration = false;

 private:
  enum class Stage {
    kStart,
    kAsk,
    kRead,
    kListTables,
    kPrepare,
    kDescribe,
    kIndexes,
    kColumns,
    kDone
  };

  // Each does its stage and names the next one, unless it fails or is left pending.
  bool step();
  bool start();
  bool ask();
  bool read();
  bool listTables();
  bool prepareTable();
  bool describeTable();
  bool readIndexes();
  bool readColumns();

  bool makeNarrowRequest();
  bool readRow();
  bool afterDriverRows();
  std::optional<bool> areColumnsFinal() const;
  bool composeSelect(const CatalogRow& table);
  bool leaveTable();
  bool runNested(CatalogKind kind, CatalogRows& rows);
  bool startRowIdentifier();
  bool finish(bool filter = true);
  bool pending() const;

  BaseStatement& statement_;
  const SearchRules rules_;
  CatalogRequest request_;
  NarrowCatalogRequest narrowRequest_;
  Stage stage_ = Stage::kStart;
  CatalogRows rows_;

  std::unique_ptr<CatalogCall> nested_;
  CatalogRows nestedRows_;  // the tables to describe, or the indexes
  size_t tableIndex_ = 0;
  std::u16string select_;  // of that table
  size_t diagnosticsBefore_ = 0;
};

}  // namespace odbc
