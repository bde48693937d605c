// The search arguments of catalog functions: how the data source's rules for quotes, escapes and
// letter case turn an application's text into an identifier and a pattern, and what a pattern
// matches.
#pragma once

#include "odbc/framework/catalog/request.h"
#include "odbc/framework/string_arguments.h"

namespace odbc {

class BaseConnection;
class BaseStatement;

// What an argument names. The value is the SQLGetInfo type of its greatest length.
enum class NameLevel : SQLUSMALLINT {
  kCatalog = SQL_MAX_CATALOG_NAME_LEN,
  kSchema = SQL_MAX_SCHEMA_NAME_LEN,
  kTable = SQL_MAX_TABLE_NAME_LEN,
  kProcedure = SQL_MAX_PROCEDURE_NAME_LEN,
  kColumn = SQL_MAX_COLUMN_NAME_LEN,
};

enum class NameForm {
  kIdentifier,
  kPattern,
  kVerbatimPattern,  // its escape characters stay where they are
};

class SearchRules {
 public:
  using SearchName = CatalogRequest::SearchName;

  explicit SearchRules(BaseStatement& statement);
  // Asks the connection for its rules. Needed before any of the following.
  [[nodiscard]] bool load();

  // 0 when the data source has no limit, or no names of that level.
  std::optional<uint32_t> maximumLength(NameLevel level) const;
  [[nodiscard]] bool normalize(BaseInStringW argument, NameLevel level, NameForm form,
                               SearchName& name) const;
  // Gives a name the pattern that matches its identifier, as far as the data source can say so.
  void addLiteralPattern(SearchName& name) const;
  // `value` is null for NULL.
  bool matches(const std::u16string* value, const SearchName& name, NameLevel level) const;

  char16_t quote() const { return quote_; }  // 0 for none

 private:
  bool isQuoted(std::u16string_view text) const;
  std::u16string escaped(std::u16string_view text) const;
  void resolveEscapes(SearchName& name) const;
  bool checkLength(const std::u16string& identifier, NameLevel level) const;

  BaseConnection& connection_;
  bool metadataId_;
  char16_t quote_ = 0;
  char16_t escape_ = 0;
  bool foldsIdentifiers_ = false;
  bool matchesCase_ = false;
};

// The marks of the known types in a list such as 'TABLE', VIEW. An empty list has them all.
unsigned parseTableTypes(std::u16string_view list);

}  // namespace odbc
