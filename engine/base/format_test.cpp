/*
 * Compares whole output strings, so each blank, bracket and line end of the formatter and the
 * masking functions counts. No test keeps state for another. The masking cases pair inputs that
 * must lose a secret with close look-alikes that must come through unchanged.
 */
#include "engine/base/format.h"

#include <gtest/gtest.h>

#include "engine/base/masking.h"

namespace engine {
namespace {

TEST(Format, ArgumentsDecideTheirOwnType) {
  EXPECT_EQ(formatted("%ls|%s|%ls", u"größe", u"wide", "narrow"), "größe|wide|narrow");
  // The -1 is a four-byte int, so %lx prints eight digits, while the 64-bit value keeps all its
  // digits under a plain %d.
  EXPECT_EQ(formatted("%I64d %d %lx %X", INT64_MIN, int64_t{1} << 40, -1, 255),
            "-9223372036854775808 1099511627776 ffffffff FF");
  // The precision in %.3s counts UTF-8 bytes: "a" takes one and "ä" two, so "b" is cut off.
  EXPECT_EQ(formatted("[%5d|%-4s|%03d|%.3s|%c|%.2f|100%%]", 42, "ab", -7, "aäb", u'ä', 2.5),
            "[   42|ab  |-07|aä|ä|2.50|100%]");
}

TEST(Format, SurvivesPatternsThatDoNotFitTheArguments) {
  // %n writes nothing to memory: it prints the 1 like any argument. The second %s then has none
  // left and gives an empty text, hence the two blanks.
  EXPECT_EQ(formatted("%s %d %n %s %", 5, "text", 1), "5 text 1  %");
  EXPECT_EQ(formatted("%s", "%s%n"), "%s%n");
}

TEST(Masking, HidesPasswordsAndNothingElse) {
  EXPECT_EQ(maskProperties("User=a;PWD=x y;Host=h;dbPassword={a;b}}c};x=1"),
            "User=a;PWD=********;Host=h;dbPassword=********;x=1");
  // "PassThrough" holds "passt", which is not among the key words.
  EXPECT_EQ(maskProperties("ApiToken=t;PassThrough=1"), "ApiToken=********;PassThrough=1");
  EXPECT_EQ(maskProperties("pwd='unclosed;still secret"), "pwd=********");
  EXPECT_EQ(maskConfiguration("[A]\nPassword = a;b\nConnect=UID=u;Pwd=p;D=d"),
            "[A]\nPassword =********\nConnect=UID=u;Pwd=********;D=d\n");
  EXPECT_EQ(maskStatement(u"create user u identified /**/ by 'top secret'"),
            "create user u identified ********");
  EXPECT_EQ(maskStatement(u"CREATE USER u IDENTIFIED BY p"),
            "CREATE USER u IDENTIFIED BY ********");
  EXPECT_EQ(maskStatement(u"CREATE USER u IDENTIFIED abby"), "CREATE USER u IDENTIFIED ********");
  EXPECT_EQ(maskStatement(u"CREATE USER u IDENTIFED BY p"), "CREATE USER u ********");
  EXPECT_EQ(maskStatement(u"select 1; create user u identified\n by p"),
            "select 1; create user u identified\n by ********");
  EXPECT_EQ(maskStatement(u"CREATE USER u "), "CREATE USER u ");
  EXPECT_EQ(maskStatement(u"SELECT identified FROM t ORDER BY a"),
            "SELECT identified FROM t ORDER BY a");
}

}  // namespace
}  // namespace engine
