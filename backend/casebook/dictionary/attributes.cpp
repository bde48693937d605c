// Custom attributes and their text form.
#include "casebook/attributes.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "backend/casebook/dictionary/name_list.h"
#include "casebook/variable_names.h"
#include "hostlayer/contract.h"

// Keeps named lists of strings and turns them into text and back. A set holds its names and values
// in one list that copies share, and an empty set has no list at all. Writers go through Change()
// and Unshared() before they touch the list, and version_ rises with each change, which Merge uses
// to tell whether it did anything. MakeString writes the form name('value'\n'value'\n) and leaves
// out what AttributeReader couldn't read back; Parse fills a set of its own first and hands it
// over only on success.
const char* const DatasourceAttributes::RegisteredDatafileAttributeNames[] = {
    "$CreationDate",      "$ExtendedFileLabel", "$ModificationDate", "$VD.SRule",
    "$VD.CRule",          "$TR.Formula",        "$TR.Timestamp",     "$de.displayedattributes",
    "$@Vexbrim.MetaFile", "$VariableView",      "$VariableView2",    nullptr};

// The closing nullptr is needed: typeOfName gets no count and walks on until it meets it.
const char* const DatasourceAttributes::RegisteredVariableAttributeNames[] = {
    "$CreationDate",
    "$ExtendedVariableLabel",
    "$ModificationDate",
    "$VD.SRuleRef",
    "$VD.RuleOutcomeVar",
    "$TR.Formula",
    "$TR.Timestamp",
    "$ODBC.Name",
    "$ODBC.Table",
    "$ODBC.Schema",
    "$ODBC.Catalog",
    "$ODBC.Size",
    "$ODBC.Type",
    "$Py.Function",
    "$@Role",
    "$@MeasurementLevel",
    nullptr};

namespace {

constexpr std::size_t kNotFound = std::string_view::npos;

// The character check decides first, so the table is searched just for names that begin with a
// dollar. Such a name is usable whether registered or not; only the answer differs.
DatasourceAttributes::NameType typeOfName(const std::string& name, const char* const* registered) {
  const int check = ValidateDORVNameCheckLastChar(name.c_str());
  if (check == kNameValid) return DatasourceAttributes::kOrdinaryName;
  if (check != kNameBeginsWithDollar) return DatasourceAttributes::kInvalidName;
  for (; *registered; ++registered)
    if (casebook::sameName(name, *registered)) return DatasourceAttributes::kRegisteredName;
  return DatasourceAttributes::kUnregisteredName;
}

// Walks the text form. After a failure position() tells how far it came.
class AttributeReader {
 public:
  explicit AttributeReader(std::string_view text) : text_(text) {}

  std::size_t position() const { return position_; }

  // A slash where a name would begin ends the text successfully, and position() then points at it.
  // Inside a name a slash is an ordinary character.
  bool readAll(DatasourceAttributes& set) {
    while (position_ < text_.size() && text_[position_] != '/')
      if (!readAttribute(set)) return false;
    return true;
  }

 private:
  bool readAttribute(DatasourceAttributes& set) {
    const std::size_t open = next('(');
    // Refuses a missing parenthesis, an empty name and a text that ends right after the
    // parenthesis. The last test keeps text_[position_] in the loop below within the text, and
    // readValue keeps it so for the later rounds.
    if (open == kNotFound || open == position_ || open + 1 == text_.size()) return false;
    const std::string name(text_.substr(position_, open - position_));
    position_ = open + 1;
    std::vector<std::string> values;
    while (text_[position_] != ')')
      if (!readValue(values)) return false;
    ++position_;
    // An attribute without values or with an invalid name is skipped, and reading goes on. The
    // check for variables serves data files too, because the two differ only in which dollar names
    // are registered, never in what is invalid.
    if (!values.empty() &&
        DatasourceAttributes::ValidateVarAttrName(name) != DatasourceAttributes::kInvalidName)
      set.Define(name, values);
    return true;
  }

  // Succeeds only if another byte follows the value's line.
  bool readValue(std::vector<std::string>& values) {
    const std::size_t start = position_;
    const std::size_t lineFeed = next('\n');
    // The position moves past the line before its quotes are checked, so after a badly quoted
    // value position() is at the start of the next line. Without a line feed it is the end of the
    // text.
    position_ = lineFeed == kNotFound ? text_.size() : lineFeed + 1;
    if (position_ == text_.size()) return false;
    const std::string_view line = text_.substr(start, lineFeed - start);
    // The length test keeps a lone quote from counting as both the opening and the closing one.
    // Quotes between the outer two are plain text: 'it's' has 6 bytes and yields the 4 of it's.
    if (line.size() < 2 || line.front() != '\'' || line.back() != '\'') return false;
    values.emplace_back(line.substr(1, line.size() - 2));
    return true;
  }

  // A NUL ends the search.
  std::size_t next(char wanted) const {
    for (std::size_t at = position_; at < text_.size() && text_[at] != '\0'; ++at)
      if (text_[at] == wanted) return at;
    return kNotFound;
  }

  std::string_view text_;
  std::size_t position_ = 0;
};

// Other unusable names are only passed over. These would cost the attributes that follow too.
bool stopsReaders(const std::string& name) {
  // An empty name makes readAttribute fail, a leading slash ends readAll, and a NUL hides the
  // parenthesis from next(). With "a(b" the reader would take "a" as the name and fail on the rest
  // as an unquoted value.
  return name.empty() || name.starts_with('/') || name.find('(') != name.npos ||
         name.find('\0') != name.npos;
}

}  // namespace

struct DatasourceAttributes::List : DORV_RefCntObject {
  casebook::NameList names;
  std::vector<std::vector<std::string>> values;  // In the order of the names.
};

DatasourceAttributes::DatasourceAttributes() noexcept = default;

// The copy shares the list, but its version is one higher if there is a list to share.
DatasourceAttributes::DatasourceAttributes(const DatasourceAttributes& other) noexcept
    : list_(other.list_), version_(other.version_ + (list_.IsValid() ? 1 : 0)) {}

DatasourceAttributes& DatasourceAttributes::operator=(const DatasourceAttributes& other) noexcept {
  if (this != &other) {
    list_ = other.list_;
    // The set goes on from its own version and doesn't take the other's, so its count never falls
    // back to a number it had before.
    ++version_;
  }
  return *this;
}

DatasourceAttributes::~DatasourceAttributes() = default;

std::size_t DatasourceAttributes::Size() const {
  return list_.IsValid() ? list_->names.names().size() : 0;
}

int DatasourceAttributes::Index(const std::string& name) const {
  return list_.IsValid() ? list_->names.find(name) : -1;
}

std::string DatasourceAttributes::Name(std::size_t k) const {
  REQUIRE(k < Size());
  return list_->names.names()[k];
}

std::vector<std::string> DatasourceAttributes::Values(std::size_t k) const {
  REQUIRE(k < Size());
  return list_->values[k];
}

std::vector<std::string> DatasourceAttributes::Values(const std::string& name) const {
  const int k = Index(name);
  return k < 0 ? std::vector<std::string>() : Values(k);
}

void DatasourceAttributes::Change() {
  if (!list_.IsValid()) list_ = new List;
  ++version_;
}

void DatasourceAttributes::Define(const std::string& name, const std::vector<std::string>& values) {
  Change();
  List& list = *list_.Unshared();
  // A known attribute keeps its place, and the new values replace the old ones as a whole.
  if (const int k = Index(name); k >= 0) {
    list.names.respell(k, name);
    list.values[k] = values;
    return;
  }
  // Both vectors must stay equally long, since one index serves both. The values go in first and
  // are taken out again if the name can't be appended.
  list.values.push_back(values);
  try {
    list.names.append(name);
  } catch (...) {
    list.values.pop_back();
    throw;
  }
}

void DatasourceAttributes::Delete(std::size_t k) {
  REQUIRE(k < Size());
  ++version_;
  // The last attribute takes the list with it. operator== relies on this, as it finds a set
  // without a list unequal to one that has a list.
  if (Size() == 1) {
    list_ = nullptr;
    return;
  }
  List& list = *list_.Unshared();
  list.values.erase(list.values.begin() + static_cast<std::ptrdiff_t>(k));
  list.names.erase(static_cast<int>(k));
}

bool DatasourceAttributes::Delete(const std::string& name) {
  const int k = Index(name);
  if (k >= 0) Delete(k);
  return k >= 0;
}

bool DatasourceAttributes::Merge(const DatasourceAttributes& other, bool replace) {
  const std::uint64_t before = version_;
  for (std::size_t k = 0; k < other.Size(); ++k) {
    const std::string& name = other.list_->names.names()[k];
    const std::vector<std::string>& values = other.list_->values[k];
    const int own = Index(name);
    // Equal values aren't defined again, so they leave the version alone and the result false.
    // Without `replace`, only names that are new here are taken over.
    if (own < 0 || (replace && list_->values[own] != values)) Define(name, values);
  }
  return version_ != before;
}

std::string DatasourceAttributes::MakeString() const {
  std::string text;
  for (std::size_t k = 0; k < Size(); ++k) {
    const std::string& name = list_->names.names()[k];
    if (list_->values[k].empty() || stopsReaders(name)) continue;
    text += name;
    text += '(';
    for (const std::string& value : list_->values[k]) {
      text += '\'';
      // Values are read back line by line and a NUL stops the search, so neither byte may be
      // written. A value "a\nb" comes out as 'ab'.
      std::ranges::remove_copy_if(value, std::back_inserter(text),
                                  [](char byte) { return byte == '\n' || byte == '\0'; });
      text += "'\n";
    }
    text += ')';
  }
  return text;
}

bool DatasourceAttributes::Parse(const std::string& text, DatasourceAttributes& set,
                                 std::size_t* end) {
  return Parse(text.data(), text.size(), set, end);
}

bool DatasourceAttributes::Parse(const char* text, std::size_t length, DatasourceAttributes& set,
                                 std::size_t* end) {
  AttributeReader reader({text, length});
  DatasourceAttributes read;
  const bool wellFormed = reader.readAll(read);
  // After a failure `set` is as it was, though `end` is still told how far reading came. An empty
  // text is well formed and empties the set.
  if (wellFormed) set = read;
  if (end) *end = reader.position();
  return wellFormed;
}

DatasourceAttributes::NameType DatasourceAttributes::ValidateFileAttrName(const std::string& name) {
  return typeOfName(name, RegisteredDatafileAttributeNames);
}

DatasourceAttributes::NameType DatasourceAttributes::ValidateVarAttrName(const std::string& name) {
  return typeOfName(name, RegisteredVariableAttributeNames);
}

bool DatasourceAttributes::operator==(const DatasourceAttributes& other) const {
  // Sets that share a list need no comparison. Otherwise the order counts too: the same attributes
  // defined in another order are unequal. Versions play no part.
  if (list_ == other.list_) return true;
  return list_.IsValid() && other.list_.IsValid() &&
         list_->names.names() == other.list_->names.names() && list_->values == other.list_->values;
}
