// Translating equalities and LIKE patterns into the names of a search object.
#include "engine/catalog/search_object.h"

#include <vector>

#include "engine/base/trace.h"
#include "engine/tree/schema/object_fields.h"

namespace engine {
namespace {

struct Name {
  size_t field;
  bool takesPattern;
  std::u16string plain;    // without escapes
  std::u16string pattern;  // with the search object's escape
  bool hasWildcards = false;
};

bool isWildcard(char16_t unit) { return unit == '%' || unit == '_'; }

// Nothing if a search object can't say it, or if it restricts nothing. LIKE 'A!_%' ESCAPE '!' has
// the pattern A\_%, and = 'A_B' has A\_B, for the case that another of the names makes all of them
// patterns.
std::optional<Name> translate(const ObjectLayout& layout, const NameRestriction& restriction) {
  const auto fields = searchFieldsOf(layout);
  const auto field = std::ranges::find(fields, restriction.field, &SearchField::field);
  Name name{restriction.field, field != fields.end() && field->takesPattern};
  const std::u16string& value = restriction.value;
  for (size_t i = 0; i < value.size(); ++i) {
    const bool escaped = value[i] == restriction.likeEscape;
    if (escaped && ++i == value.size()) return std::nullopt;
    const bool wild = restriction.likeEscape && !escaped && isWildcard(value[i]);
    if (!wild && (isWildcard(value[i]) || value[i] == kSearchEscape)) name.pattern += kSearchEscape;
    name.pattern += value[i];
    name.plain += value[i];
    name.hasWildcards |= wild;
  }
  // A query may ignore trailing blanks where a search object doesn't.
  if (value.ends_with(' ') || (name.hasWildcards && (!name.takesPattern || value == u"%")))
    return std::nullopt;
  return name;
}

}  // namespace

OwnedObject makeSearchObject(XmTree& tree, int kind, std::span<const NameRestriction> restrictions,
                             bool sourceTakesPatterns) {
  const ObjectLayout& layout = *layoutOf(kind);
  std::vector<Name> names;
  for (const NameRestriction& restriction : restrictions) {
    const auto name = translate(layout, restriction);
    if (name && (sourceTakesPatterns || !name->hasWildcards)) names.push_back(*name);
  }
  const bool patterns = std::ranges::any_of(names, &Name::hasWildcards);

  OwnedObject search;
  for (const Name& name : names) {
    const std::u16string& text = patterns && name.takesPattern ? name.pattern : name.plain;
    if (text.size() > DAMOBJ_MAX_NAME) continue;
    if (!search) search.reset(&newObject(tree, layout.kind));
    putField(*search, layout.fields[name.field], text.c_str());
  }
  if (!search) return nullptr;
  if (patterns) markAsPattern(*search);
  constexpr const char* kNames[] = {"table", "column", "stat",
                                    "fkey",  "proc",   "proc_column"};  // by kind
  TRACE(TM_DETAIL, "dam_set_damobj_%s_pv() Initializing %s object", kNames[layout.kind - 1],
        patterns ? "SearchPattern" : "Non-SearchPattern");
  return search;
}

}  // namespace engine
