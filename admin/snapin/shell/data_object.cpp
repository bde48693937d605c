// The clipboard formats, the defaults of rows, and their order.
#include "admin/snapin/shell/data_object.h"

#include <QRegularExpression>
#include <cstring>

#include "admin/snapin/shell/scope_node.h"
#include "admin/snapin/shell/texts.h"

namespace snapin {
namespace {

// The address of the item itself: by this the snap-in knows its own.
constexpr char kOwnFormat[] = "CCF_VORLEN_CVXMMC";

template <typename Value>
std::string bytesOf(const Value& value) {
  // Copies the object's memory as it lies, so this suits plain values such as a pointer or a class
  // id, and only a reader within the same layout.
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

std::string terminatedUtf16(const QString& text) {
  // The added one takes the terminating zero along: "ab" gives 6 bytes.
  return {reinterpret_cast<const char*>(text.utf16()), (text.size() + 1) * sizeof(char16_t)};
}

// What a text is sorted by: its class, then its numbers. Only the last class has none.
struct SortKey {
  // The order of the names is the order in the list: numbers, then addresses, then other texts.
  // The defaulted comparison looks at `kind` first and at `numbers` only between equals.
  enum Class { kNumber, kAddress, kText } kind;
  std::array<double, 4> numbers = {};
  auto operator<=>(const SortKey&) const = default;
};

SortKey sortKeyOf(const QString& text) {
  static const QRegularExpression number(R"(\A[ \t]*([+-]?\d+(?:\.\d*)?)(?:[dDeE]([+-]?\d+))?\z)");
  static const QRegularExpression address(
      R"(\A[ \t]*(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})\z)");
  // Digits, signs, blanks and tabs all lie at or below '9', so a text that begins above it can
  // match neither pattern and is spared both.
  if (text.isEmpty() || text.front() > '9') return {SortKey::kText};
  if (const auto match = number.match(text); match.hasMatch()) {
    const QString exponent = match.captured(2).isEmpty() ? "0" : match.captured(2);
    return {SortKey::kNumber, {(match.captured(1) + 'e' + exponent).toDouble()}};
  }
  const auto match = address.match(text);
  SortKey key{match.hasMatch() ? SortKey::kAddress : SortKey::kText};
  for (int group = 0; group < match.lastCapturedIndex(); ++group)
    key.numbers[group] = match.captured(group + 1).toInt();
  return key;
}

}  // namespace

DataObject* DataObject::getNodeFromDataObject(IDataObject* item) {
  std::string bytes;
  DataObject* node = nullptr;
  // GetDataHere answers S_OK even to a format it doesn't know and leaves the bytes empty, so the
  // size is checked as well. The address is good only in this process and while the node lives.
  if (item && item->GetDataHere(kOwnFormat, bytes) == S_OK && bytes.size() == sizeof node)
    std::memcpy(&node, bytes.data(), sizeof node);
  return node;
}

HRESULT DataObject::GetDataHere(std::string_view format, std::string& bytes) {
  // Here `this` is a DataObject pointer, the same type that getNodeFromDataObject copies the bytes
  // back into.
  if (format == kOwnFormat) bytes = bytesOf(this);
  if (format == "CCF_NODETYPE" || format == "CCF_SNAPIN_CLASSID")
    bytes = bytesOf(CLSID_CvxComponentData);
  if (format == "CCF_SZNODETYPE") bytes = terminatedUtf16(fromUtf8(kClassText));
  if (format == "CCF_DISPLAY_NAME") bytes = terminatedUtf16(displayName_);
  return S_OK;
}

QString DataObject::getColumnText(int column) {
  return column == 0 ? displayName_ : column == 1 ? getTypeText() : QString();
}

ResultRow::ResultRow(QString name, Image image, QString first, QString second)
    : DataObject(std::move(name)),
      image_(image),
      firstColumn_(std::move(first)),
      secondColumn_(std::move(second)) {}

QString ResultRow::getColumnText(int column) {
  return column == 2 ? secondColumn_ : DataObject::getColumnText(column);
}

HRESULT ResultRow::compareResultItem(DataObject& other, int column, int& order) {
  const bool isRow = dynamic_cast<ResultRow*>(&other);
  if (isRow && column > 2) return S_FALSE;
  // Anything that isn't a row, such as a scope node in the same list, yields 1, so rows come after
  // it whatever the column.
  order = isRow ? compareResultTexts(getColumnText(column), other.getColumnText(column)) : 1;
  return S_OK;
}

void ResultRow::addMenuItems(IContextMenuCallback& menu) {
  if (parent_) parent_->addMenuItems(menu);
}

HRESULT ResultRow::onMenuCommand(CommandId command) {
  // The temporary Ref keeps the parent alive until the command returns, even if the command takes
  // it out of the tree.
  return parent_ ? Ref(parent_)->onMenuCommand(command) : S_OK;
}

HRESULT ResultRow::onRefresh() { return parent_ ? Ref(parent_)->onRefresh() : S_OK; }

void ResultRow::onViewChange(Hint hint, DataObject*) {
  // A change has the parent update all its rows, while a removal concerns this one. Other hints
  // are ignored.
  if (parent_ && hint == Hint::kChanged) parent_->updateResultItems();
  if (parent_ && hint == Hint::kRemoved) parent_->deleteResultItem(*this);
}

int compareResultTexts(const QString& first, const QString& second) {
  const SortKey firstKey = sortKeyOf(first), secondKey = sortKeyOf(second);
  if (firstKey != secondKey) return firstKey < secondKey ? -1 : 1;
  // Equal numbers are equal rows, so "1" and "1.0" give 0. Only texts are compared by their
  // characters, and the result is cut to -1, 0 or 1.
  return firstKey.kind == SortKey::kText ? std::clamp(first.compare(second), -1, 1) : 0;
}

void addMenuItem(IContextMenuCallback& menu, int insertionPoint, CommandId command,
                 const QString& name, const QString& statusText, unsigned flags) {
  menu.AddItem({name, statusText, int(command), insertionPoint, flags});
}

void addMenuSeparator(IContextMenuCallback& menu, int insertionPoint) {
  addMenuItem(menu, insertionPoint, CommandId::kSeparator, {}, {}, MF_SEPARATOR);
}

// A menu takes a single '&' as the mark of a shortcut letter; doubled, it is shown as one. "A&B"
// becomes "A&&B".
QString menuText(QString text) { return text.replace('&', "&&"); }

}  // namespace snapin
