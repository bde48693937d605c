// The shapes in which the tool prints: headings, tables, attributes and trees. Columns count
// characters, not bytes.
#pragma once

#include "admin/cli/context.h"
#include "svclayer/events/object_tree.h"

namespace admin {

// With blanks behind it, or before it, up to the width. A longer text stays whole.
std::string leftAligned(std::string_view text, size_t width);
std::string rightAligned(std::string_view text, size_t width);

void printRule(Output& output);
// Between two rules, and underlined.
void printHeading(Output& output, std::string_view text);
void printSubheading(Output& output, std::string_view text);
void printBanner(ClaContext& context);

// A column is two wider than its longest cell, and a cell "-" fills it with dashes.
struct ClaTable {
  using Row = std::vector<std::string>;
  Row header;  // may be left out
  std::vector<Row> rows;
};
void printTable(Output& output, const ClaTable& table, int level = 0);
// One line for each entity, with its first value of each attribute.
void printEntityTable(ClaContext& context, const Entities& entities,
                      std::initializer_list<uint32_t> columns);

std::string timeText(int32_t seconds);
// Empty for null.
std::string renderValue(const BREM_Attr* attribute);
// One line each. An attribute that can have several values shows the index of each.
void printAttributes(ClaContext& context, const AttributeList& attributes, int level);
// The same under the headings of their groups.
void printAttributeGroups(ClaContext& context, const AttributeList& attributes);
// Its type, and which and how many values it may have.
void describeAttribute(ClaContext& context, uint32_t id);

// The node with its attributes and all below it.
void printTree(ClaContext& context, const TREE_Node& root);

// Prints each line, wrapped at white space if it doesn't fit, keeping its indent.
void printWrapped(Output& output, std::string_view text, size_t width);

}  // namespace admin
