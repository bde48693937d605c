// Reading and writing keyword=value lists.
#include "odbc/base/value_parser.h"

namespace odbc {
namespace {

template <class Char>
bool isKeyword(std::basic_string_view<Char> text, std::string_view keyword) {
  return std::equal(text.begin(), text.end(), keyword.begin(), keyword.end(),
                    [](Char unit, char letter) { return platform::asciiUpper(unit) == letter; });
}

}  // namespace

template <class Char>
KvBasicValueParser<Char>::KvBasicValueParser(View text, Char separator, View listName,
                                             bool allowDuplicates)
    : scanner_(text),
      separator_(separator),
      listName_(listName),
      allowDuplicates_(allowDuplicates) {}

template <class Char>
KvBasicValueParser<Char> KvBasicValueParser<Char>::forConnectString(View text,
                                                                    bool allowDuplicates) {
  KvBasicValueParser parser(text, ';', {}, allowDuplicates);
  parser.setQuoteChars(0, 0, 0);
  parser.addWordChars(String{'_', '.', '(', ')'});
  return parser;
}

template <class Char>
void KvBasicValueParser<Char>::addWordChars(View characters) {
  scanner_.wordStartExtras += characters;
  scanner_.wordExtras += characters;
}

template <class Char>
KvError& KvBasicValueParser<Char>::postSyntaxError(size_t position) const {
  const size_t offset = position - offsetOrigin_;
  if (listName_.empty()) return kvPostError(message::kConnectStringSyntax).addParam(offset);
  return kvPostError(message::kListSyntax).addParam(offset).addParam(View(listName_));
}

template <class Char>
bool KvBasicValueParser<Char>::parse() {
  const auto atSeparator = [this] { return token_.text == View(&separator_, 1); };
  do {
    token_ = scanner_.nextToken();
    if (token_.kind == token::kWord && !parseAttribute()) return false;
  } while (atSeparator());
  if (token_.kind == token::kEnd) return true;
  postSyntaxError(token_.position);
  return false;
}

// Starts at the keyword's first word, and leaves the token after the attribute in `token_`.
template <class Char>
bool KvBasicValueParser<Char>::parseAttribute() {
  const size_t start = token_.position;
  View keyword;
  for (; token_.kind == token::kWord; token_ = scanner_.nextToken()) {
    keyword = scanner_.text().substr(start, token_.end() - start);
  }
  const bool isDriver = isKeyword(keyword, "DRIVER");
  const bool isRepeated = contains(keyword);
  if (isRepeated && !allowDuplicates_ && !isDriver) {
    postSyntaxError(token_.position).appendMessage(message::kAttributeRepeated).addParam(keyword);
    return false;
  }
  // Some applications begin a connection string with "ODBC;", which has no value.
  if (isKeyword(keyword, "ODBC")) return true;
  if (!token_.text.starts_with('=')) {
    postSyntaxError(token_.position);
    return false;
  }
  // The scanner may have taken "=" and the value's first character for one operator, as in
  // "PWD=*x".
  scanner_.seek(token_.position + 1);
  if (token_.text.size() > 1) offsetOrigin_ = scanner_.position();

  Value value;
  if (!readValue(keyword, value)) return false;
  const auto has = [this](std::string_view name) {
    return contains(String(name.begin(), name.end()));
  };
  // Of DSN and DRIVER, and of a repeated keyword, the first counts.
  const bool isOverruled = isDriver ? has("DSN") : isKeyword(keyword, "DSN") && has("DRIVER");
  if (!isRepeated && !isOverruled) entries_.add(keyword, std::move(value));
  token_ = scanner_.nextToken();
  return true;
}

template <class Char>
bool KvBasicValueParser<Char>::readValue(View keyword, Value& value) {
  const KvBasicToken<Char> token = scanner_.nextValue(separator_);
  if (!usesBraces() || !token.text.starts_with('{')) {
    value.content = value.written = token.text;
    return true;
  }
  const View rest = scanner_.text().substr(token.position);
  const size_t length = kvReadBraced(rest, value.content);
  if (length == 0) {
    postSyntaxError(token.position);
    return false;
  }
  scanner_.seek(token.position + length);
  value.written = rest.substr(0, length);
  if (isKeyword(keyword, "DRIVER")) value.content = value.written;
  return true;
}

template <class Char>
auto KvBasicValueParser<Char>::find(View keyword) -> Found {
  Value* value = entries_.find(keyword);
  if (!value) return std::nullopt;
  value->used = true;
  return value->content;
}

template <class Char>
bool KvBasicValueParser<Char>::findEither(View longKeyword, View shortKeyword, Found& value) {
  const Found underLong = find(longKeyword);
  const Found underShort = find(shortKeyword);
  if (underLong && underShort && underLong->data() != underShort->data()) {
    postSyntaxError(token_.position)
        .appendMessage(message::kAttributeUnderTwoKeywords)
        .addParam(longKeyword)
        .addParam(shortKeyword);
    return false;
  }
  value = underLong ? underLong : underShort;
  return true;
}

template <class Char>
auto KvBasicValueParser<Char>::unmarked() const -> std::vector<View> {
  std::vector<View> keywords;
  for (const auto& entry : entries_) {
    if (!entry.value.used) keywords.push_back(entry.key);
  }
  return keywords;
}

template <class Char>
void KvBasicValueParser<Char>::resetUsed() {
  for (size_t i = 0; i < size(); ++i) entries_.valueAt(i).used = false;
}

template <class Char>
auto KvBasicValueParser<Char>::valueToWrite(View keyword, View content) const -> Value {
  Value value{String(content), String(content)};
  const auto holds = [content](Char unit) { return unit && content.find(unit) != View::npos; };
  const bool wouldChange = holds(separator_) || kvTrimLeft(kvTrimRight(content)) != content;
  if (!usesBraces()) {
    const auto& quotes = scanner_.quotes;
    if (wouldChange || std::any_of(quotes.begin(), quotes.end(), holds)) {
      const Char quote = *std::find_if(quotes.begin(), quotes.end(), std::identity());
      value.content = value.written = kvEnclose(content, quote, quote);
    }
    return value;
  }
  // The value of DRIVER has its braces already, where it has any.
  const bool isDriver = isKeyword(keyword, "DRIVER");
  const bool opensBrace = content.starts_with('{');
  if (String inner; isDriver && opensBrace && kvReadBraced(content, inner) == content.size()) {
    return value;
  }
  if (wouldChange || opensBrace) value.written = kvEnclose<Char>(content, '{', '}');
  if (isDriver) value.content = value.written;
  return value;
}

template <class Char>
void KvBasicValueParser<Char>::add(View keyword, View content, View alternative) {
  if (!contains(keyword) && !alternative.empty() && contains(alternative)) keyword = alternative;
  Value value = valueToWrite(keyword, content);
  if (Value* old = entries_.find(keyword)) {
    value.used = old->used;
    *old = std::move(value);
  } else {
    entries_.add(keyword, std::move(value));
  }
}

template <class Char>
auto KvBasicValueParser<Char>::toString() const -> String {
  String text;
  for (const auto& entry : entries_) {
    if (!text.empty()) text += separator_;
    text += entry.key + Char('=') + entry.value.written;
  }
  return text;
}

template class KvBasicValueParser<char16_t>;
template class KvBasicValueParser<char>;

}  // namespace odbc
