// SQLite puts a value of any type into any column. Where the declared type doesn't tell what a
// column holds, that is a loose column. These functions know what it means to a statement, and pass
// over any other column. engine/distributed has them.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

struct Validation;

// What the column holds, tells only the type that it seems to have. It takes a text and a number as
// they are given: 01234 must keep its zero, and SQLite finds no number that has become a text.
bool isLoose(const SqlColNode& column);
// Whether it is only another way to read a column of its table.
bool isReading(const SqlColNode& column);
// What SqlColNode::traits has of a result column of a query in FROM.
uint32_t traitsOfResult(const SqlStmtNode& query, int position);

// For a marker of a comparison. Beside numbers and texts, fails for a text that says a number: PHP
// gives all values as texts, and 95 is more than '100'.
void checkCompared(const SqlValNode& marker, const Value& given, XoType givenType);

// For an item of `query` that an INSERT or UPDATE puts into `target`: the values of one loose
// column go into another as they are stored.
void storeSelected(const Validation& v, SqlStmtNode& query, int place, const SqlColNode& target);
// A single text makes such a column one of texts. But x > 100 means its numbers, and as texts 95
// would be more. A group has only the columns that it was made by.
void compareAsNumbers(const Validation& v, SqlCond& cond, bool isOfGroup);
// Fails unless each other use of such a column is one of its texts, or of what the statement gives
// or stores as it is.
void requireClearMeaning(SqlStmtNode& root);
// Says so for a reference that is about to fail as it is a text, which it may only seem to be.
void refuseLooseText(const SqlValExp& exp);
// Such a column is a text until it has values, also if it will be numbers or pictures, as that of
// the other query of a UNION is.
void takeTypeBeside(const Validation& v, SqlValExp& item, const SqlTypeInfo& other);

}  // namespace engine
