// What the verbose mode shows a provider's author of the conditions that the provider can get.
#pragma once

#include <string>
#include <string_view>

namespace engine {

struct Restriction;
struct SqlColNode;
struct SqlCondList;
struct SqlStmtNode;

// Write what the callback `entry` returns, below `heading`. A null list writes nothing.
void dumpSet(std::string_view entry, SqlStmtNode& node, std::string_view heading,
             const Restriction& result);
void dumpList(std::string_view entry, SqlStmtNode& node, std::string_view heading,
              const SqlCondList* list);
std::string columnHeading(const SqlColNode* column);

// Asks on the terminal which of the table's conditions to show, until told to go on.
void debugConditionsPrompt(SqlStmtNode& node);

}  // namespace engine
