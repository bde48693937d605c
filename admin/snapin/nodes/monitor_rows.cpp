// The identifier of a node's first attribute tells what kind of counter it is.
#include "admin/snapin/nodes/monitor_rows.h"

#include "admin/snapin/nodes/facts_page.h"
#include "svclayer/events/event.h"

namespace snapin {
namespace {

Text typeOfCounter(const BREM_Attr* first) {
  if (first && first->id == kBREM_MONATTRIB_COUNTER) return Text::kSimpleCounter;
  return first && first->id == kBREM_MONATTRIB_AVERAGE ? Text::kStatisticCounter : Text::kInfo;
}

Text typeOfValue(const BREM_Attr* value) {
  switch (value->type) {
    case kBREM_TYPE_INTEGER: return Text::kInteger;
    case kBREM_TYPE_DOUBLE: return Text::kDouble;
    case kBREM_TYPE_TIME: return Text::kTimestamp;
    default: return Text::kString;
  }
}

QString countOrNotAvailable(const QString& count) {
  return count.isEmpty() || count.startsWith('-') ? textOf(Text::kNotAvailableField) : count;
}

}  // namespace

CounterRow::CounterRow(const TREE_Info& node, const AttributeInformation& names)
    : ResultRow(fromUtf8(node.name), Image::kCounter,
                textOf(typeOfCounter(*node.attributes.begin())),
                attrValueToString(*node.attributes.begin())),
      names_(names),
      values_(node.attributes) {}

CounterRow::CounterRow(const BREM_Attr* value, const AttributeInformation& names)
    : ResultRow(names.getAttributeDisplayName(value->id), Image::kCounter,
                textOf(typeOfValue(value)), attrValueToString(value)),
      names_(names) {}

void CounterRow::onSelect(IConsoleVerb& verbs) {
  enableVerbs(verbs, {MMC_VERB_REFRESH});
  if (values_) offerProperties(verbs);
}

void CounterRow::createPropertyPages(IPropertySheetCallback& sheet) {
  if (!values_) return;
  AttributeList listed;
  for (const BREM_Attr* value : *values_)
    if (value->id != kBREM_MONATTRIB_INDEX && value->id != kBREM_MONATTRIB_OFFSET)
      listed.add(value);
  auto* page = new FactsPage(this, {{"&Name:", getDisplayName()}, {"&Type:", getTypeText()}});
  page->addValues("&Values:", names_, listed);
  sheet.AddPage(textOf(Text::kGeneral), page);
}

// ---- Statements ----

StatementRow::StatementRow(const TREE_Node& statement)
    : ResultRow(fromUtf8(statement.info.name), Image::kStatement) {
  for (const TREE_Node* child = statement.firstChild; child; child = child->nextSibling) {
    const QString value = attrValueToString(*child->info.attributes.begin());
    if (child->info.name == "sql (last)") sql_ = value;
    if (child->info.name == "affected rows (last)") secondColumn_ = value;
    if (child->info.name == "fetched rows (last)") fetchedRows_ = value;
  }
  firstColumn_ = sql_.simplified();
}

std::vector<Column> StatementRow::columns() {
  return {{textOf(Text::kStatementId), 100},
          {textOf(Text::kLastSqlString), 200},
          {textOf(Text::kAffectedRows), 100},
          {textOf(Text::kFetchedRows), 100}};
}

QString StatementRow::getColumnText(int column) {
  return column == 3 ? fetchedRows_ : ResultRow::getColumnText(column);
}

HRESULT StatementRow::compareResultItem(DataObject& other, int column, int& order) {
  order = compareResultTexts(getColumnText(column), other.getColumnText(column));
  return S_OK;
}

void StatementRow::onSelect(IConsoleVerb& verbs) {
  enableVerbs(verbs, {MMC_VERB_REFRESH});
  offerProperties(verbs);
}

void StatementRow::createPropertyPages(IPropertySheetCallback& sheet) {
  sheet.SetTitle(textOf(Text::kStatementProperties));
  sheet.AddPage(textOf(Text::kGeneral),
                new FactsPage(this, {{"Statement Id:", getDisplayName()},
                                     {"SQL String:", sql_, true},
                                     {"Affected Rows:", countOrNotAvailable(secondColumn_)},
                                     {"Fetched Rows:", countOrNotAvailable(fetchedRows_)}}));
}

}  // namespace snapin
