// The two layouts of a record set, and the files that they are written to.
// The schema stands in the same file as the records, or in an .xsd file beside it. A row (7, NULL)
// of the columns id and name is
//
//   <record>
//       <id>7</id>
//   </record>
#include "odbc/framework/xml/writer.h"

#include "odbc/base/errors.h"
#include "odbc/base/files.h"
#include "odbc/base/numbers.h"
#include "platform/file_status.h"
#include "platform/paths.h"

namespace odbc {
namespace {

// Their texts are in the message catalogue.
enum : MessageId {
  kDefinitionNotWritten = 1005,
  kValueNotWritten = 1012,
  kDataFileNotMoved = 1014,
  kSchemaFileNotMoved = 1015,
  kArgumentMissing = 1022,
  kTypeUnsupported = 1023,
  kNullNotAllowed = 1032,
  kInvalidLayout = 1034,
  kTargetIsSchemaFile = 1035,
  kNoTemporaryFile = 1036,
};

// writeRecord hands its text to the file once it holds at least this many bytes, 65536. So memory
// stays bounded however many rows come, and one write serves many small records.
constexpr size_t kFlushSize = 1 << 16;

// Macros, since the compiler joins adjacent string literals but can't join string_view constants
// in this way.
#define SCHEMA_NAMESPACE "http://www.w3.org/1999/XMLSchema"
#define INSTANCE_NAMESPACE "http://www.w3.org/1999/XMLSchema-instance"
#define RECORD_SET_NAMESPACE "urn:tabulon:recordset"

constexpr std::string_view kDeclaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n";
// Each of the two roots is followed by the base name.
constexpr std::string_view kInlineRoot = "<table xmlns=\"" SCHEMA_NAMESPACE
                                         "\"\r\n"
                                         "       xmlns:xsi=\"" INSTANCE_NAMESPACE
                                         "\"\r\n"
                                         "       xmlns:rs =\"" RECORD_SET_NAMESPACE
                                         "\"\r\n"
                                         "       targetNamespace=\"" RECORD_SET_NAMESPACE
                                         "\"\r\n"
                                         "       xsi:schemaLocation=\"" RECORD_SET_NAMESPACE " ";
// The default namespace here is the record set's, so the table and record elements belong to it
// without a prefix.
constexpr std::string_view kSeparateRoot = "<table xmlns =\"" RECORD_SET_NAMESPACE
                                           "\"\r\n"
                                           "xmlns:xsi=\"" INSTANCE_NAMESPACE
                                           "\"\r\n"
                                           "xsi:schemaLocation=\"" RECORD_SET_NAMESPACE " ";
constexpr std::string_view kInlineSchemaStart =
    "    <schema elementFormDefault=\"qualified\"\r\n"
    "            attributeFormDefault=\"qualified\">\r\n"
    "        <element name=\"table\" type=\"rs:tableType\"/>\r\n"
    "        <complexType name=\"tableType\">\r\n"
    "            <element ref=\"schema\"/>\r\n"
    "            <element name=\"data\" type=\"rs:dataType\"/>\r\n"
    "        </complexType>\r\n"
    "        <complexType name=\"dataType\">\r\n"
    "            <element name=\"record\" minOccurs=\"0\" maxOccurs=\"unbounded\" "
    "type=\"rs:recordType\"/>\r\n"
    "        </complexType>\r\n"
    "        <complexType name=\"recordType\">\r\n";
constexpr std::string_view kSeparateSchemaStart =
    "<schema targetNamespace=\"" RECORD_SET_NAMESPACE
    "\"\r\n"
    "xmlns=\"" SCHEMA_NAMESPACE
    "\"\r\n"
    "xmlns:rs=\"" RECORD_SET_NAMESPACE
    "\"\r\n"
    "elementFormDefault=\"qualified\"\r\n"
    "attributeFormDefault=\"qualified\">\r\n"
    "<element name=\"table\" type=\"rs:tableType\"/>\r\n"
    "<complexType name=\"tableType\">\r\n"
    "<element name=\"record\" minOccurs=\"0\" maxOccurs=\"unbounded\" type=\"rs:recordType\"/>\r\n"
    "</complexType>\r\n"
    "<complexType name=\"recordType\">\r\n";

// The pieces of one layout, in the order of writing: root, base name, rootEnd, schemaStart, a
// definition for each column, schemaEnd, the records, dataEnd. With kInline they all go into one
// text. With kSeparate schemaStart, the definitions and schemaEnd go into the other file. An
// element that one piece opens may be closed by a later one: kInline opens data in schemaEnd and
// closes it in dataEnd.
struct Layout {
  std::string_view root, rootEnd, schemaStart, schemaEnd, dataEnd;
  size_t recordIndent, columnIndent;  // the latter of definitions and of values
};
constexpr Layout kInline = {kInlineRoot,
                            ".xml\">\r\n",
                            kInlineSchemaStart,
                            "        </complexType>\r\n    </schema>\r\n    <data>\r\n",
                            "    </data>\r\n</table>\r\n",
                            8,
                            12};
constexpr Layout kSeparate = {kSeparateRoot,
                              ".xsd\">\r\n",
                              kSeparateSchemaStart,
                              "</complexType>\r\n</schema>\r\n",
                              "</table>\r\n",
                              4,
                              8};

// Posts the message with its parameters in the order given. The result is false whatever is
// passed, so that callers can return it directly or put it behind an "||".
template <class... Parameters>
bool fail(MessageId id, const Parameters&... parameters) {
  // Without parameters the fold below is empty and nothing uses the variable.
  [[maybe_unused]] KvError& error = kvPostError(id);
  (error.addParam(parameters), ...);
  return false;
}

}  // namespace

// Has to succeed before flush, finish or takeOver, which use successor_ unchecked. In the inline
// layout schema_ never gets here, which is why its calls stand behind isInline().
bool XPstPersist::Draft::create(const std::string& path) {
  path_ = path;
  try {
    successor_.emplace(path_);
    return true;
  } catch (const std::system_error& error) {
    // A link that somebody else has laid there, which could mislead.
    if (error.code() == std::errc::operation_not_permitted) return bosMapError(EPERM, path), false;
    const auto folder = platform::withTrailingSlash(platform::folderOf(path));
    return fail(kNoTemporaryFile, folder, error.code().value());
  }
}

// The text is cleared after the write, so if that throws, it is still there.
bool XPstPersist::Draft::flush() {
  return reportFailure(path_, [&] {
    successor_->file().write(text);
    text.clear();
  });
}

bool XPstPersist::Draft::finish() {
  return flush() && reportFailure(path_, [&] { successor_->prepare(); });
}

// Needs a finish() that succeeded, as that writes the rest of the text and prepares the successor.
bool XPstPersist::Draft::takeOver() {
  return reportFailure(path_, [&] { successor_->takeOver(); });
}

// Everything is checked before the first draft is created, so a refused target or layout costs no
// file.
bool XPstPersist::begin(const std::string& target, SQLULEN layout) {
  if (target.empty()) return fail(kArgumentMissing);
  if (layout != SQL_XML_LAYOUT_INLINE && layout != SQL_XML_LAYOUT_SEPARATE)
    return fail(kInvalidLayout);
  const auto parts = bosSplitPath(target);
  if (!parts) return false;
  target_ = target;
  // A target /data/orders.xml gives /data/orders.xsd. From here on an empty schemaPath_ means the
  // inline layout, so this has to come before the first isInline().
  if (layout == SQL_XML_LAYOUT_SEPARATE) schemaPath_ = parts->folder + parts->baseName + ".xsd";
  // The target /data/orders.xsd would itself be the schema's file, and one of the two would
  // replace the other. An inline target can't match, since it isn't empty and schemaPath_ is.
  if (schemaPath_ == target_) return fail(kTargetIsSchemaFile, target);
  for (const std::string& path : {target_, schemaPath_}) {
    const auto old = platform::FileStatus::of(path);
    if (old && !old.isRegular()) return fail(message::kNotARegularFile, path);
  }
  // This fills the texts in memory, which needs no open file yet.
  writeHeaders(parts->baseName);
  return data_.create(target_) && (isInline() || schema_.create(schemaPath_));
}

void XPstPersist::writeHeaders(std::string_view baseName) {
  const Layout& layout = isInline() ? kInline : kSeparate;
  // The base name completes the schema location. For orders and the separate layout it ends in
  // "orders.xsd". It comes from a path and may hold characters that are markup in an attribute, so
  // it is escaped.
  appendEscaped(data_.text.append(kDeclaration).append(layout.root), baseName);
  data_.text += layout.rootEnd;
  (isInline() ? data_ : schema_).text += layout.schemaStart;
}

// To be called once, after begin: columns_ is replaced but elementNames_ grows, and writeRecord
// needs the two to match by index.
bool XPstPersist::defineColumns(std::vector<XPstColumn> columns) {
  if (columns.empty()) return fail(kArgumentMissing);
  const Layout& layout = isInline() ? kInline : kSeparate;
  std::string& schema = (isInline() ? data_ : schema_).text;
  columns_ = std::move(columns);
  for (const XPstColumn& column : columns_) {
    // Asked before anything is added for the column. Two messages tell of a failure, first the
    // reason and then the column.
    if (!baseXmlCType(column.sqlType, column.isUnsigned)) {
      fail(kTypeUnsupported);
      return fail(kDefinitionNotWritten, column.name);
    }
    // The second argument is the column's number counted from 1, as the names so far are those of
    // the columns before it.
    elementNames_.push_back(xmlElementName(column.name, elementNames_.size() + 1));
    appendColumnDefinition(schema, layout.columnIndent, elementNames_.back(), column);
  }
  schema += layout.schemaEnd;
  return true;
}

// The values must be at least as many as the columns, which isn't checked. After a failure the
// begun record stays in the text, so the writer has to be given up.
bool XPstPersist::writeRecord(std::span<const std::optional<std::string>> values) {
  const Layout& layout = isInline() ? kInline : kSeparate;
  std::string& text = data_.text;
  appendLine(text, layout.recordIndent, "<record>");
  for (size_t i = 0; i < columns_.size(); ++i) {
    const XPstColumn& column = columns_[i];
    if (!values[i]) {
      // A NULL shows as a missing element.
      if (column.nullable) continue;
      return fail(kNullNotAllowed, column.name);
    }
    text.append(layout.columnIndent, ' ').append("<").append(elementNames_[i]).append(">");
    bool replaced = false;
    if (!appendValueText(text, column, *values[i], replaced))
      return fail(kValueNotWritten, column.name);
    // Numbers start at 1 here, while i starts at 0. A column that is affected in many rows is in
    // the set once.
    if (replaced) replacedColumns_.insert(i + 1);
    text.append("</").append(elementNames_[i]).append(">\r\n");
  }
  appendLine(text, layout.recordIndent, "</record>");
  // With 65535 bytes the text waits for the next record, with 65536 it is written.
  return text.size() < kFlushSize || data_.flush();
}

bool XPstPersist::finish() {
  data_.text += (isInline() ? kInline : kSeparate).dataEnd;
  // Both files are completed before either takes its place, so a full disk is noticed while the
  // old pair still stands.
  if (!data_.finish() || (!isInline() && !schema_.finish())) return false;
  if (!data_.takeOver()) return fail(kDataFileNotMoved);
  // By now the new data file is in place. The message of its own tells that the schema file alone
  // was left behind.
  return isInline() || schema_.takeOver() || fail(kSchemaFileNotMoved);
}

}  // namespace odbc
