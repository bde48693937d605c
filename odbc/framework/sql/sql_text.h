// The text of a statement and what a walk over its tokens reveals without parsing it: the kind of
// statement, its parameter markers and the clauses that change how it must be run.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace odbc {

// kSelect includes WITH; kNone has no first word, like "{call p}".
enum class StatementType {
  kUnknown,
  kAlter,
  kCreate,
  kDelete,
  kDrop,
  kGrant,
  kInsert,
  kRevoke,
  kSelect,
  kUpdate,
  kOther,
  kNone
};
// By the second word.
enum class ObjectType { kUnknown, kTable, kIndex, kView, kSynonym, kOther, kNone };

// The characters that open strings and quoted names; 0 for none.
using QuoteCharacters = std::array<char16_t, 3>;

// Offsets and lengths count the units of the text; a position of 0 means that the clause is absent.
struct SqlScan {
  StatementType statementType = StatementType::kUnknown;
  ObjectType objectType = ObjectType::kUnknown;
  std::vector<size_t> markers;
  size_t forUpdatePosition = 0;
  size_t currentOfPosition = 0;  // from CURRENT to the end of the cursor's name
  size_t currentOfLength = 0;
  size_t cursorNamePosition = 0;
  bool hasGroupBy = false;
  bool hasUnion = false;
  bool hasIntersect = false;
  bool hasHaving = false;
  bool hasSeveralTables = false;
  bool hasWith = false;

  // A row of the result may stand for several rows of its table.
  bool combinesRows() const { return hasGroupBy || hasUnion || hasIntersect || hasHaving; }
};

// A scanned text in the application's narrow encoding, for drivers without wide hooks.
struct BaseSqlString : SqlScan {
  std::string text;
};

struct BaseSqlStringW : SqlScan {
  BaseSqlStringW() = default;
  explicit BaseSqlStringW(std::u16string_view sql) : text(sql) {}

  // Classifies the text and finds its markers and clauses. Fails with 42000 when WHERE CURRENT OF
  // has no name after it.
  [[nodiscard]] bool scanClauses();
  // Moves the expressions of a query's ORDER BY to the end of its select list and sorts by their
  // positions. Answers the number of columns added; a query that cannot take them stays as it is.
  int rewriteOrderBy();

  // These edit a scanned text and keep the scan's positions right.
  void replaceRange(size_t position, size_t length, std::u16string_view replacement);
  void appendForUpdate();
  void removeForUpdate();
  void removeBackquotes();

  std::u16string_view cursorName() const;
  // The first table of the statement's own FROM clause, or that of an UPDATE, as written; empty
  // when
  // it has none.
  std::u16string_view tableText() const;
  // Whether all rows of the scanned query come from that table.
  bool readsOneTable() const;
  // Whether the `tableText` of both has the same parts, case and quotes aside.
  bool namesSameTable(const BaseSqlStringW& other) const;

  std::u16string text;
  QuoteCharacters quotes{u'\'', u'"', u'`'};
};

}  // namespace odbc
