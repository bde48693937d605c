// Writes an XML record set: a schema that describes the columns, and a record for each row. The
// schema stands inside the document, or in a file beside it with the extension "xsd".
//
// The text goes, as it comes, into new files, which take the old ones' places only when all is
// written. A writer that is destroyed before that leaves nothing behind and has changed nothing.
// Its functions are called in the order in which they stand here.
#pragma once

#include <optional>
#include <set>
#include <span>
#include <vector>

#include "odbc/base/messages.h"
#include "odbc/framework/xml/markup.h"
#include "platform/successor.h"

namespace odbc {

inline constexpr SQLULEN SQL_XML_LAYOUT_INLINE = 1;
inline constexpr SQLULEN SQL_XML_LAYOUT_SEPARATE = 2;

class XPstPersist {
 public:
  [[nodiscard]] bool begin(const std::string& target, SQLULEN layout);
  [[nodiscard]] bool defineColumns(std::vector<XPstColumn> columns);
  // One value for each column, in the type that baseXmlCType names; nothing for NULL.
  [[nodiscard]] bool writeRecord(std::span<const std::optional<std::string>> values);
  [[nodiscard]] bool finish();
  // The numbers of the columns with text that XML cannot hold as it is.
  const std::set<int>& replacedColumns() const { return replacedColumns_; }

 private:
  // The next state of a file.
  class Draft {
   public:
    bool create(const std::string& path);
    bool flush();
    // After this only taking over is left, which needs no room on the disk.
    bool finish();
    bool takeOver();

    std::string text;  // not yet written

   private:
    std::string path_;
    std::optional<platform::Successor> successor_;
  };

  bool isInline() const { return schemaPath_.empty(); }
  void writeHeaders(std::string_view baseName);

  std::string target_;
  std::string schemaPath_;
  Draft data_;
  Draft schema_;
  std::vector<XPstColumn> columns_;
  std::vector<std::string> elementNames_;
  std::set<int> replacedColumns_;
};

}  // namespace odbc
