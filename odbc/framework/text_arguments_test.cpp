// The narrow functions, in UTF-8 and in a code page of the application's own.
#include "odbc/framework/text_arguments.h"

#include "odbc/framework/conversion/transcoding.h"
#include "platform/text.h"
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// Each test runs once for every code page in the instantiation below. The connection is given the
// same code page that the helpers use to encode and decode.
class NarrowFunctions : public testing::TestWithParam<odbc::CodePage> {
 protected:
  // A text for the application, as ODBC wants it: terminated.
  static std::string encoded(const std::string& utf8) {
    // The result is dereferenced unchecked, so the texts used here must exist in each of the code
    // pages.
    return *odbc::baseWideToEncoding(platform::toUtf16(utf8), GetParam(), nullptr);
  }
  static std::string decoded(const SQLCHAR* text) {
    return platform::toUtf8(
        *odbc::baseEncodingToWide(GetParam(), reinterpret_cast<const char*>(text), nullptr));
  }
  static SQLCHAR* argument(std::string& text) { return reinterpret_cast<SQLCHAR*>(text.data()); }
  std::string run(const std::string& sql) {
    // A local copy, because ODBC takes the statement text through a pointer that isn't const. The
    // length passed is one more than the text has, so it includes the closing zero.
    std::string text = encoded(sql);
    return statement(SQLExecDirect(statement, argument(text), text.size() + 1));
  }

  // Declared before the statement, which is made from it and has to be destroyed first.
  Connection connection{"IACP=" + std::to_string(GetParam())};
  Statement statement{connection};
  SQLCHAR buffer[200];
  SQLSMALLINT length = 0;
};

TEST_P(NarrowFunctions, TakeAndGiveTextInTheApplicationsCodePage) {
  // Some applications count the closing zero.
  EXPECT_EQ(run("CREATE TABLE Größe (übel NVARCHAR(9))"), "ok");
  EXPECT_EQ(run("INSERT INTO Größe VALUES ('Süd')"), "ok");
  statement.close();
  ASSERT_EQ(run("SELECT übel FROM Größe"), "ok");
  EXPECT_EQ(statement.rows(), encoded("Süd"));

  // Its size depends on the code page: "übel" has five bytes in UTF-8 and four in Latin-1. The
  // lengths below are compared with it because they count bytes.
  const std::string name = encoded("übel");
  SQLULEN size;
  EXPECT_EQ(statement(SQLDescribeCol(statement, 1, buffer, 200, &length, nullptr, &size, nullptr,
                                     nullptr)),
            "ok");
  EXPECT_EQ(decoded(buffer), "übel");
  // Buffers are made by these sizes, and must hold nine characters of any kind.
  const SQLLEN longest = GetParam() == odbc::kCodePageUtf8 ? 9 * std::strlen("😀") : 9;
  // The emoji takes four bytes in UTF-8, so nine characters need 36. In the other code page a
  // character is one byte, which makes 9.
  EXPECT_EQ(size, longest);
  for (const int field : {SQL_DESC_DISPLAY_SIZE, SQL_DESC_OCTET_LENGTH, SQL_COLUMN_LENGTH}) {
    SQLLEN bytes;
    EXPECT_EQ(statement(SQLColAttribute(statement, 1, field, nullptr, 0, nullptr, &bytes)), "ok");
    EXPECT_EQ(bytes, longest) << field;
  }
  // Still the length from `SQLDescribeCol`, since the calls in the loop pass no variable for one.
  EXPECT_EQ(length, name.size());
  // A character that doesn't fit is left out whole.
  EXPECT_EQ(statement(SQLColAttribute(statement, 1, SQL_DESC_NAME, buffer, 2, &length, nullptr)),
            "info 01004");
  // Of the two bytes, one goes to the terminator. The "ü" needs two in UTF-8 and is dropped, but
  // fits in Latin-1. The length reported is that of the whole name all the same.
  EXPECT_EQ(decoded(buffer), GetParam() == odbc::kCodePageUtf8 ? "" : "ü");
  EXPECT_EQ(length, name.size());

  statement.close();
  // The name goes in as a search argument and has to come back in column 3, the table's name, in
  // the same bytes.
  std::string table = encoded("Größe");
  EXPECT_EQ(
      statement(SQLTables(statement, nullptr, 0, nullptr, 0, argument(table), SQL_NTS, nullptr, 0)),
      "ok");
  EXPECT_EQ(statement.fetch(), "ok");
  EXPECT_EQ(statement.text(3), table);
  statement.close();

  EXPECT_EQ(run("SELECT * FROM Höhe"), "error 42S02");
  // Five characters and the terminator.
  SQLCHAR state[6];
  EXPECT_EQ(SQLGetDiagRec(SQL_HANDLE_STMT, statement, 1, state, nullptr, buffer, 200, &length),
            SQL_SUCCESS);
  EXPECT_STREQ(reinterpret_cast<char*>(state), "42S02");
  // The message quotes the name from the statement, so it shows that the text survived both
  // directions.
  EXPECT_THAT(decoded(buffer), HasSubstr("No table Höhe."));
}

INSTANTIATE_TEST_SUITE_P(Utf8AndLatin1, NarrowFunctions, testing::Values(odbc::kCodePageUtf8, 4));

TEST(NarrowText, OfAnAttributeEndsAtItsLength) {
  odbc::TextArguments take(4);
  // The literal is split because a hexadecimal escape takes in every hex digit that follows, and
  // "d" is one.
  SQLCHAR text[] =
      "S\xFC"
      "den";
  // Three bytes are "Süd"; the "en" behind them must not be read, although the terminator comes
  // only after it.
  const auto* wide = static_cast<char16_t*>(take(odbc::TextSetting<SQLCHAR>{text, 3, true}));
  EXPECT_EQ(std::u16string(wide), u"Süd");
}

TEST(NarrowText, IsRefusedWhereItsCodePageDoesntKnowIt) {
  Connection connection;
  Statement statement(connection);
  SQLCHAR latin1[] =
      "SELECT 'S\xFC"
      "d'";
  EXPECT_EQ(statement(SQLPrepare(statement, latin1, SQL_NTS)), "error 22018");
  EXPECT_THAT(statement.message(), HasSubstr("IANAAppCodePage"));

  // A password would become another one.
  Connection other{Connection::Later()};
  // The statement text serves as the password here, the only argument that isn't null. The
  // connection has to be refused and not tried with replaced characters.
  EXPECT_EQ(other(SQLConnect(other, nullptr, 0, nullptr, 0, latin1, SQL_NTS)), "error 22018");
}

}  // namespace
}  // namespace testdriver
