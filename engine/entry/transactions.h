// Local transactions. A connection is always inside one: ending it at nesting level 0 starts the
// next, except while the connection works for an XA branch. Failures throw.
#pragma once

#include <string_view>

#include "engine/base/connection.h"

namespace engine {

// `information` is one character and the isolation level, or empty.
void startTransaction(DamConn& connection, bool nested = false, std::string_view information = {});
void commit(DamConn& connection);
void rollback(DamConn& connection, bool startNext = true);
// `information` is "(GUID,length,data)". Returns whether nothing is left to commit.
bool prepareToCommit(DamConn& connection, std::string_view information);

// The bare call of the provider; returns its status.
int endTransaction(DamConn& connection, int kind, const char* step);  // `step` is for the trace

// The digits at the start of a text; 0 when there are none.
int leadingNumber(std::string_view text);
// Removes the text up to and with the next `separator`, or all of it, and returns what came before.
std::string_view takeField(std::string_view& text, char separator);
// A text without its first and last character.
std::string_view unwrapped(std::string_view text);

}  // namespace engine
