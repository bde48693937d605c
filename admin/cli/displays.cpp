// Everything here only prints; the commands decide what.
#include "admin/cli/displays.h"

#include <algorithm>

#include "admin/management/attributes.h"
#include "platform/text.h"
#include "svclayer/runtime/strings.h"

namespace admin {
namespace {

constexpr size_t kRuleWidth = 66, kColumnGap = 2;
constexpr char kNoGroup[] = "Others";

std::string blanksToFill(std::string_view text, size_t width) {
  return std::string(width - std::min(width, countCharacters(text)), ' ');
}

std::vector<size_t> columnWidths(const ClaTable& table) {
  std::vector<size_t> widths;
  const auto measure = [&](const ClaTable::Row& row) {
    widths.resize(std::max(widths.size(), row.size()));
    for (size_t i = 0; i < row.size(); ++i)
      widths[i] = std::max(widths[i], countCharacters(row[i]) + kColumnGap);
  };
  measure(table.header);
  std::ranges::for_each(table.rows, measure);
  return widths;
}

std::string lineOf(const ClaTable::Row& row, const std::vector<size_t>& widths, bool drawsDashes) {
  std::string line;
  for (size_t i = 0; i < row.size(); ++i)
    line +=
        drawsDashes && row[i] == "-" ? std::string(widths[i], '-') : leftAligned(row[i], widths[i]);
  return line;
}

std::string groupOf(const ClaContext& context, uint32_t id) {
  const std::string group = MAM_Attribute_GetDisplayGroup(context.mam, id);
  return group.empty() ? kNoGroup : group;
}

std::string typeOf(const BRADMCLT_AttrInfo& info) {
  switch (info.type) {
    case kBREM_TYPE_INTEGER: return "Integer";
    case kBREM_TYPE_STRING: return "String (max. " + std::to_string(info.size) + " characters)";
    case kBREM_TYPE_BINARY: return "Binary";
    case kBREM_TYPE_DOUBLE: return "Float";
    case kBREM_TYPE_BOOLEAN: return "Boolean";
    case kBREM_TYPE_TIME: return "Timestamp";
    default: return "Unknown";
  }
}

// `between` parts the values of a list.
std::string allowedValuesOf(const BRADMCLT_AttrInfo& info, const std::string& between) {
  constexpr int32_t kInternalValidation = 5;
  std::vector<std::string> values;
  std::string list;
  for (const BREM_Attr* value : info.validationValues) {
    list += (values.empty() ? "" : between) + renderValue(value);
    values.push_back(renderValue(value));
  }
  switch (info.validation) {
    case kBREM_VALIDATION_NONE:
      return info.type == kBREM_TYPE_BOOLEAN ? "0, 1, false, true" : "Any";
    case kBREM_VALIDATION_RANGE:
      return values.size() < 2 ? "Range" : withInserts("Range (%d - %d)", values);
    case kBREM_VALIDATION_LIST: return list;
    case kBREM_VALIDATION_BITS: return "Bitmask";
    case kBREM_VALIDATION_UPPERCASE: return "Any uppercase string";
    case kInternalValidation: return "Internal";
    default: return "Unknown";
  }
}

// `columns` are those of the node's ancestors, with the indent of its own.
void printNode(ClaContext& context, const TREE_Node& node, const std::string& columns) {
  context.output.line(columns + "+--" + platform::escapeControls(node.info.name));
  const std::string below = columns + (node.nextSibling ? "| " : "  ");
  for (const BREM_Attr* attribute : node.info.attributes)
    context.output.line(below + (node.firstChild ? "|  " : "   ") +
                        MAM_Attribute_GetName(context.mam, attribute->id) + ": " +
                        renderValue(attribute));
  for (const TREE_Node* child = node.firstChild; child; child = child->nextSibling)
    printNode(context, *child, below);
}

// The bytes of the first `count` characters.
size_t bytesOf(std::string_view text, size_t count) {
  size_t end = 0;
  for (; count > 0 && end < text.size(); --count) platform::nextCharacter(text, end);
  return end;
}

void wrapLine(Output& output, std::string_view line, size_t width) {
  constexpr size_t kLeastRoom = 2;
  const size_t indent = std::min(line.find_first_not_of(' '), line.size());
  const size_t room = std::max(width - std::min(width, indent), kLeastRoom);
  for (std::string_view rest = line.substr(indent); !rest.empty();) {
    std::string_view piece = rest;
    if (countCharacters(rest) >= room - 1) {
      piece = rest.substr(0, bytesOf(rest, room));
      if (const size_t blank = piece.find_last_of(" \t"); blank != piece.npos)
        piece = piece.substr(0, blank + 1);
    }
    rest.remove_prefix(piece.size());
    piece.remove_prefix(std::min(piece.find_first_not_of(" \t"), piece.size()));
    output.line(std::string(indent, ' ').append(piece));
  }
  output.line();
}

}  // namespace

std::string leftAligned(std::string_view text, size_t width) {
  return std::string(text) + blanksToFill(text, width);
}

std::string rightAligned(std::string_view text, size_t width) {
  return blanksToFill(text, width).append(text);
}

void printRule(Output& output) { output.line(std::string(kRuleWidth, '-')); }

void printHeading(Output& output, std::string_view text) {
  printRule(output);
  output.line(text, 1);
  printRule(output);
}

void printSubheading(Output& output, std::string_view text) {
  output.line(text, 1);
  output.line(std::string(countCharacters(text), '-'), 1);
}

void printBanner(ClaContext& context) {
  context.output.line(context.about.empty() ? context.text(Message::kTitle, {TOOL_VERSION})
                                            : context.about);
  context.output.line(context.text(Message::kNotice));
}

void printTable(Output& output, const ClaTable& table, int level) {
  const std::vector<size_t> widths = columnWidths(table);
  if (!table.header.empty()) output.line(lineOf(table.header, widths, true), level);
  for (const ClaTable::Row& row : table.rows) output.line(lineOf(row, widths, true), level);
}

void printEntityTable(ClaContext& context, const Entities& entities,
                      std::initializer_list<uint32_t> columns) {
  ClaTable table{{}, std::vector<ClaTable::Row>(entities.size())};
  for (const uint32_t id : columns) {
    table.header.push_back(MAM_Attribute_GetName(context.mam, id));
    for (size_t i = 0; i < entities.size(); ++i)
      table.rows[i].push_back(renderValue(entities[i].attributes.find(id)));
  }
  const std::vector<size_t> widths = columnWidths(table);
  printRule(context.output);
  context.output.line(lineOf(table.header, widths, false));
  printRule(context.output);
  for (const ClaTable::Row& row : table.rows) context.output.line(lineOf(row, widths, false));
}

std::string timeText(int32_t seconds) {
  char text[32];
  return std::string(platform::viewOf(GLIB_ctime(seconds, text, sizeof text)));
}

std::string renderValue(const BREM_Attr* attribute) {
  if (!attribute) return {};
  char number[32];
  switch (attribute->type) {
    case kBREM_TYPE_INTEGER: return std::to_string(BREM_Attr_GetInteger(attribute));
    case kBREM_TYPE_STRING: return platform::escapeControls(BREM_Attr_GetString(attribute));
    case kBREM_TYPE_BINARY: return "<<binary data>>";
    case kBREM_TYPE_DOUBLE:
      std::snprintf(number, sizeof number, "%e", BREM_Attr_GetDouble(attribute));
      return number;
    case kBREM_TYPE_BOOLEAN: return BREM_Attr_GetBoolean(attribute) ? "True" : "False";
    case kBREM_TYPE_TIME: return timeText(BREM_Attr_GetInteger(attribute));
    default: return "<<xxx>>";
  }
}

void printAttributes(ClaContext& context, const AttributeList& attributes, int level) {
  std::map<uint32_t, int> seen;
  for (const BREM_Attr* attribute : attributes) {
    std::string name = MAM_Attribute_GetName(context.mam, attribute->id);
    if (MAM_Attribute_IsMultiValued(context.mam, attribute->id))
      name += '[' + std::to_string(seen[attribute->id]++) + ']';
    context.output.line(name + ": " + renderValue(attribute), level);
  }
}

void printAttributeGroups(ClaContext& context, const AttributeList& attributes) {
  std::map<std::string, AttributeList> groups;
  for (const BREM_Attr* attribute : attributes)
    groups[groupOf(context, attribute->id)].add(attribute);
  for (const auto& [name, members] : groups) {
    printSubheading(context.output, name);
    printAttributes(context, members, 2);
  }
}

void describeAttribute(ClaContext& context, uint32_t id) {
  constexpr size_t kLabelWidth = 21;
  constexpr const char* kCounts[] = {"Unknown", "One", "Zero or one", "Any"};
  const BRADMCLT_AttrInfo& info = MAM_Attribute_GetInfo(context.mam, id);
  const std::pair<const char*, std::string> lines[] = {
      {"Attribute name", info.name},
      {"Attribute id", std::to_string(id)},
      {"Attribute group", groupOf(context, id)},
      {"Attribute type", typeOf(info)},
      {"Allowed values", allowedValuesOf(info, '\n' + std::string(kLabelWidth + 2, ' '))},
      {"Nr of entries allowed", kCounts[info.cardinality]}};
  printHeading(context.output, context.text(Message::kDescriptionHeading));
  for (const auto& [label, text] : lines)
    context.output.line(leftAligned(label, kLabelWidth) + ": " + text);
  printRule(context.output);
}

void printTree(ClaContext& context, const TREE_Node& root) { printNode(context, root, ""); }

void printWrapped(Output& output, std::string_view text, size_t width) {
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (countCharacters(line) < width)
      output.line(line);
    else
      wrapLine(output, line, width);
  }
}

}  // namespace admin
