// The rows of the monitor: counters and statements. Each is a copy of what the tree held when it
// was made; a refresh makes new ones.
#pragma once

#include "admin/snapin/nodes/node_tools.h"
#include "svclayer/events/object_tree.h"

namespace snapin {

class CounterRow : public ResultRow {
 public:
  // A node of the tree, with its first value; its page lists them all.
  CounterRow(const TREE_Info& node, const AttributeInformation& names);
  // One attribute of a raw node. It has no page.
  CounterRow(const BREM_Attr* value, const AttributeInformation& names);

  void onSelect(IConsoleVerb& verbs) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;

 private:
  const AttributeInformation& names_;
  std::optional<AttributeList> values_;
};

class StatementRow : public ResultRow {
 public:
  explicit StatementRow(const TREE_Node& statement);
  static std::vector<Column> columns();

  QString getColumnText(int column) override;
  HRESULT compareResultItem(DataObject& other, int column, int& order) override;
  void onSelect(IConsoleVerb& verbs) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;

 private:
  QString sql_;
  QString fetchedRows_;
};

}  // namespace snapin
