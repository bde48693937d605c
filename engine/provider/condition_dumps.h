// What the verbose mode shows a provider's author of the conditions that the provider can get.
#pragma once

namespace engine {

struct SqlStmtNode;

// Asks on the terminal which of the table's conditions to show, until told to go on.
void dam_debug_conditions_prompt(SqlStmtNode& node);

}  // namespace engine
