// The result of a catalog function, served from memory.
#pragma once

#include "odbc/framework/catalog/layouts.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {

// Describes the function's columns in the statement's IRD, with text in `encoding`.
void setCatalogColumns(BaseStatement& statement, CatalogKind kind, CodePage encoding);

class BaseCatalogInfo final : public FrameworkResult {
 public:
  // The statement's IRD describes the function's columns already.
  BaseCatalogInfo(BaseStatement& statement, CatalogKind kind, CatalogRows rows);

  bool nextRow() override { return positionRow(position_ + 1); }
  bool positionRow(SQLLEN row) override;
  bool getColumnData(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) override;

 private:
  bool isHidden(int column) const;
  bool wantsNarrowSortOrder(int column, SQLSMALLINT cType, const BaseOutString& output) const;

  BaseStatement& statement_;
  const CatalogKind kind_;
  const CatalogRows rows_;
  SQLLEN position_ = 0;  // from 1; 0 before the first row
};

}  // namespace odbc
