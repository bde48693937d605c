// Saving results as XML through the statement's attributes.
#include <gmock/gmock.h>
#include <unistd.h>

#include "odbc/framework/catalog/testing/scripted_driver.h"
#include "odbc/framework/xml/writer.h"
#include "platform/paths.h"
#include "tests/support/full_disk.h"

namespace odbc {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Saves results of a scripted driver as XML by setting statement attributes, then checks the
// files, the diagnostics and what is left in the folder. The fixture opens a static cursor over
// scripted rows; setting the layout only stores it, while setting the file name does the saving at
// once. A saved file is run through xmllint before its text is compared, so that tool has to be
// installed. Expected documents are raw strings with plain line feeds, converted here to the CR LF
// line ends that the writer uses.
std::string withCrLf(std::string_view lines) {
  std::string text;
  // Skips the line break that follows the opening of the raw string; the text must therefore not
  // be empty.
  for (const char unit : lines.substr(1)) text += unit == '\n' ? "\r\n" : std::string(1, unit);
  return text;
}

class XmlSave : public testing::Test, public scripted::Session {
 protected:
  // Can be called again within a test: the old cursor is closed before the cursor type is set and
  // the new result is opened.
  void open(scripted::Query query) {
    connection.queries["SELECT"] = std::move(query);
    statement->freeStmt(SQL_CLOSE);
    statement->attributes.cursorType = SQL_CURSOR_STATIC;
    ASSERT_EQ(statement->execDirect(std::u16string_view(u"SELECT")), ReturnCode::kSuccess);
  }
  // 0, or the id of the error's message.
  int save(std::string_view name, SQLULEN layout = SQL_XML_LAYOUT_INLINE) {
    std::u16string path = platform::toUtf16(folder_.pathOf(name));
    // The layout has to be set before the file name, since the latter starts the saving.
    EXPECT_EQ(statement->setStmtAttr(SQL_ATTR_XML_SAVE_LAYOUT, attributePointer(layout), 0),
              ReturnCode::kSuccess);
    const ReturnCode result =
        statement->setStmtAttr(SQL_ATTR_XML_SAVE_FILE, path.data(), path.size());
    // Accepts plain success or an error. A save that is meant to succeed with a warning would fail
    // here, so the tests of warnings set the attribute themselves.
    EXPECT_EQ(result, statement->diagnostics.empty() ? ReturnCode::kSuccess : ReturnCode::kError);
    return result == ReturnCode::kSuccess ? 0 : statement->diagnostics.last()->messageId;
  }
  std::string saved(std::string_view name) {
    const std::string path = folder_.pathOf(name);
    // The quotes keep the shell from splitting a name such as a&b.x.dat. This checks that the
    // document is well-formed, not that it obeys its schema.
    EXPECT_EQ(std::system(("xmllint --noout \"" + path + "\"").c_str()), 0);
    return platform::readFile(path);
  }

  // Fields are separated by a bar, and a tilde stands for NULL. The first column does not allow
  // NULL, the second does.
  const scripted::Query people_{
      {{u"ID", SQL_INTEGER, 10, 0, SQL_NO_NULLS}, {u"NAME", SQL_VARCHAR, 20}}, {"1|A&B", "2|~"}};
  const platform::TemporaryFolder folder_;
};

TEST_F(XmlSave, TheSchemaStandsInsideTheDocument) {
  open(people_);
  // The name tests two things in schemaLocation: the ampersand must be escaped, and all from the
  // first dot on gives way to ".xml". The NULL in the second row shows as a missing element, not
  // an empty one.
  ASSERT_EQ(save("a&b.x.dat"), 0);
  EXPECT_EQ(saved("a&b.x.dat"), withCrLf(R"(
<?xml version="1.0" encoding="UTF-8"?>
<table xmlns="http://www.w3.org/1999/XMLSchema"
       xmlns:xsi="http://www.w3.org/1999/XMLSchema-instance"
       xmlns:rs ="urn:tabulon:recordset"
       targetNamespace="urn:tabulon:recordset"
       xsi:schemaLocation="urn:tabulon:recordset a&amp;b.xml">
    <schema elementFormDefault="qualified"
            attributeFormDefault="qualified">
        <element name="table" type="rs:tableType"/>
        <complexType name="tableType">
            <element ref="schema"/>
            <element name="data" type="rs:dataType"/>
        </complexType>
        <complexType name="dataType">
            <element name="record" minOccurs="0" maxOccurs="unbounded" type="rs:recordType"/>
        </complexType>
        <complexType name="recordType">
            <element name="ID" minOccurs="1" type="int"/>
            <element name="NAME" minOccurs="0">
                <simpleType base="string">
                    <maxLength value="20"/>
                </simpleType>
            </element>
        </complexType>
    </schema>
    <data>
        <record>
            <ID>1</ID>
            <NAME>A&amp;B</NAME>
        </record>
        <record>
            <ID>2</ID>
        </record>
    </data>
</table>
)"));
}

TEST_F(XmlSave, TheSchemaStandsBesideTheDocument) {
  // The first name has a digit, a plus sign and a colon that must be spelled by their codes, the
  // second column has no name and becomes C2, and a.1 may stay as it is. The values check the
  // scale (.5 becomes .50), the zeros that fill up a BINARY(4), and 200, which needs the unsigned
  // type.
  open({{{u"1+é:", SQL_DECIMAL, 5, 2},
         {u"", SQL_BINARY, 4},
         {u"a.1", SQL_TINYINT, 3, 0, SQL_NULLABLE, true}},
        {".5|\x0A\x0B|200"}});
  ASSERT_EQ(save("r.dat", SQL_XML_LAYOUT_SEPARATE), 0);
  EXPECT_EQ(saved("r.dat"), withCrLf(R"(
<?xml version="1.0" encoding="UTF-8"?>
<table xmlns ="urn:tabulon:recordset"
xmlns:xsi="http://www.w3.org/1999/XMLSchema-instance"
xsi:schemaLocation="urn:tabulon:recordset r.xsd">
    <record>
        <_x0031__x002B_é_x003A_>.50</_x0031__x002B_é_x003A_>
        <C2>0A0B0000</C2>
        <a.1>200</a.1>
    </record>
</table>
)"));
  // The schema takes the document's name with the extension .xsd and stands in the same folder.
  EXPECT_EQ(saved("r.xsd"), withCrLf(R"(
<schema targetNamespace="urn:tabulon:recordset"
xmlns="http://www.w3.org/1999/XMLSchema"
xmlns:rs="urn:tabulon:recordset"
elementFormDefault="qualified"
attributeFormDefault="qualified">
<element name="table" type="rs:tableType"/>
<complexType name="tableType">
<element name="record" minOccurs="0" maxOccurs="unbounded" type="rs:recordType"/>
</complexType>
<complexType name="recordType">
        <element name="_x0031__x002B_é_x003A_" minOccurs="0">
            <simpleType base="decimal">
                <precision value="5"/>
                <scale value="2"/>
            </simpleType>
        </element>
        <element name="C2" minOccurs="0">
            <simpleType base="binary">
                <encoding value="hex"/>
                <length value="4"/>
            </simpleType>
        </element>
        <element name="a.1" minOccurs="0" type="unsignedByte"/>
</complexType>
</schema>
)"));
  // Further saves of the result have the same layout, and those of the next one the usual layout.
  const auto savesSchema = [&](const std::string& name) {
    std::u16string path = platform::toUtf16(folder_.pathOf(name));
    EXPECT_EQ(statement->setStmtAttr(SQL_ATTR_XML_SAVE_FILE, path.data(), path.size()),
              ReturnCode::kSuccess);
    return platform::isFile(folder_.pathOf(name + ".xsd"));
  };
  EXPECT_TRUE(savesSchema("again"));
  open(people_);
  EXPECT_FALSE(savesSchema("next"));
}

TEST_F(XmlSave, EveryTypeHasItsText) {
  const std::string longText(100'000, 'x');
  // Each row holds the SQL type, the scripted value and the expected text. The fraction of the
  // time goes without a warning, as a time has no place for it in its C type, whereas a timestamp
  // has.
  for (const auto& [type, value, text] :
       std::initializer_list<std::tuple<SQLSMALLINT, std::string, std::string>>{
           {SQL_CHAR, "é<'\"", "é&lt;&apos;&quot; "},
           {SQL_VARCHAR, "", ""},
           {SQL_LONGVARCHAR, longText, longText},
           {SQL_BIT, "1", "true"},
           {SQL_BIGINT, "-9223372036854775808", "-9223372036854775808"},
           {SQL_DOUBLE, "-0.25", "-.25"},
           {SQL_DOUBLE, "1e16", "10000000000000000"},
           {SQL_DOUBLE, "-1e16", "-1E16"},
           {SQL_DOUBLE, "-inf", "-INF"},
           {SQL_DOUBLE, "nan", "NaN"},
           {SQL_REAL, "1234567890", "1.234568E9"},
           {SQL_TYPE_TIME, "03:04:05.5", "03:04:05"},
           {SQL_TYPE_TIMESTAMP, "2024-01-02 03:04:05", "2024-01-02T03:04:05"}}) {
    // Every column claims a size of 6. That pads the CHAR value of five UTF-8 bytes with one
    // space, but it does not cut the long text.
    open({{{u"v", type, 6}}, {value}});
    ASSERT_EQ(save("v.xml"), 0) << text;
    EXPECT_THAT(saved("v.xml"), HasSubstr("<v>" + text + "</v>"));
  }
}

TEST_F(XmlSave, ADroppedFractionIsAWarning) {
  // Half a second arrives as a fraction of 500000000 billionths. Since it is not zero, the column
  // counts as cut, although the row is still written.
  open({{{u"v", SQL_TYPE_TIMESTAMP, 23, 3}}, {"2024-01-02 03:04:05.5"}});
  std::u16string path = platform::toUtf16(folder_.pathOf("v.xml"));
  EXPECT_EQ(statement->setStmtAttr(SQL_ATTR_XML_SAVE_FILE, path.data(), path.size()),
            ReturnCode::kSuccessWithInfo);
  EXPECT_EQ(state(), "01004");
  EXPECT_THAT(saved("v.xml"), HasSubstr("<v>2024-01-02T03:04:05</v>"));
}

TEST_F(XmlSave, ACharacterThatXmlCannotHoldIsReplacedWithAWarning) {
  // The literal is split because "\x01b" would be read as the single character 0x1B. The control
  // character is replaced, the tab stays and the carriage return becomes a character reference.
  open({{{u"v", SQL_VARCHAR, 20}},
        {"a\x01"
         "b\tc\rd"}});
  std::u16string path = platform::toUtf16(folder_.pathOf("v.xml"));
  EXPECT_EQ(statement->setStmtAttr(SQL_ATTR_XML_SAVE_FILE, path.data(), path.size()),
            ReturnCode::kSuccessWithInfo);
  EXPECT_EQ(state(), "01000");
  EXPECT_THAT(saved("v.xml"), HasSubstr("<v>a\uFFFDb\tc&#13;d</v>"));
}

TEST_F(XmlSave, TheCursorAndItsBuffersStayAsTheyWere) {
  // The fourth row is reported as deleted, and the save has to pass over it and still reach the
  // fifth.
  open({people_.columns, {"1|a", "2|b", "3|c", "deleted", "5|e"}});
  int32_t id = 0;
  ASSERT_EQ(statement->bindCol(1, SQL_C_SLONG, &id, 0, nullptr), ReturnCode::kSuccess);
  ASSERT_EQ(statement->fetchScroll(SQL_FETCH_ABSOLUTE, 2), ReturnCode::kSuccess);
  // A marker in the bound buffer: any row that the save fetched into it would overwrite the -1.
  id = -1;
  ASSERT_EQ(save("p.xml"), 0);
  EXPECT_THAT(saved("p.xml"), HasSubstr("<ID>5</ID>"));
  EXPECT_EQ(id, -1);
  char name[4];
  SQLLEN length;
  // Still reads row 2, because the save ends by moving back to the current row. The fetch after it
  // then delivers row 3.
  ASSERT_EQ(statement->getDataEntry(2, SQL_C_CHAR, name, sizeof name, &length),
            ReturnCode::kSuccess);
  EXPECT_STREQ(name, "b");
  ASSERT_EQ(statement->fetch(), ReturnCode::kSuccess);
  EXPECT_EQ(id, 3);

  // Now the cursor stands behind the last row and there is no row to go back to. The save must
  // leave it there, so that the prior row is the fifth.
  ASSERT_EQ(statement->fetchScroll(SQL_FETCH_ABSOLUTE, 9), ReturnCode::kNoData);
  ASSERT_EQ(save("p.xml"), 0);
  ASSERT_EQ(statement->fetchScroll(SQL_FETCH_PRIOR, 0), ReturnCode::kSuccess);
  EXPECT_EQ(id, 5);
}

TEST_F(XmlSave, TheLengthCountsTheUnitsOfTheName) {
  open(people_);
  const std::string before = platform::currentFolder();
  // Relative names keep the lengths below simple; the old folder is restored before anything is
  // checked.
  ASSERT_EQ(chdir(folder_.path().c_str()), 0);
  char16_t name[] = u"abcdef";
  // Zero gives the file InternalError and 3 gives abc. Both -1 and 12, the length in bytes, give
  // abcdef, so four saves leave three files.
  for (const SQLINTEGER length : {0, 3, -1, 12})
    EXPECT_EQ(statement->setStmtAttr(SQL_ATTR_XML_SAVE_FILE, name, length), ReturnCode::kSuccess);
  ASSERT_EQ(chdir(before.c_str()), 0);
  EXPECT_THAT(platform::listFolder(folder_.path()),
              testing::UnorderedElementsAre("InternalError", "abc", "abcdef"));
}

TEST_F(XmlSave, AFailureKeepsTheOldFileAndLeavesNoOther) {
  // The file that has to survive every failure below. Its extension lets it be the target both as
  // a document and as a schema.
  folder_.write("old.xsd", "old");
  open(people_);
  // The unknown layout is accepted when it is set and refused only by the save.
  EXPECT_EQ(save("old.xsd", 3), 1034);
  // The schema would get the very name of the document.
  EXPECT_EQ(save("old.xsd", SQL_XML_LAYOUT_SEPARATE), 1035);
  EXPECT_EQ(save("missing/old.xsd"), 1036);
  // The name leads to a device, which must not be replaced by a file. The link is removed so that
  // it does not show in the final listing.
  ASSERT_EQ(symlink("/dev/null", folder_.pathOf("device").c_str()), 0);
  EXPECT_EQ(save("device"), message::kNotARegularFile);
  std::remove(folder_.pathOf("device").c_str());
  int result;
  {
    // The disk is full only within this block, and the result is checked after it has ended.
    const support::FullDisk disk(100);
    result = save("old.xsd");
  }
  EXPECT_EQ(result, message::kDiskFull);
  // The second row has NULL in a column that does not allow it, so the failure comes after one
  // good record. The schema of old.xml would be old.xsd, which must stay as it was too.
  open({people_.columns, {"1|a", "~|b"}});
  EXPECT_EQ(save("old.xml", SQL_XML_LAYOUT_SEPARATE), 1032);
  // SQL_GUID has no entry in the table of XML types.
  open({{{u"g", SQL_GUID}}});
  EXPECT_EQ(save("old.xsd"), 1023);
  // The second row is reported with an error status, which ends the save with HY109 after the
  // first record.
  open({people_.columns, {"1|a", "broken"}});
  save("old.xsd");
  EXPECT_EQ(state(), "HY109");
  // The listing also rules out unfinished files that a failed save might have left behind.
  EXPECT_THAT(platform::listFolder(folder_.path()), ElementsAre("old.xsd"));
  EXPECT_EQ(platform::readFile(folder_.pathOf("old.xsd")), "old");
}

}  // namespace
}  // namespace odbc
