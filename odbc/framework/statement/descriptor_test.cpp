// Descriptor fields, explicit descriptors, copying, and the description of results.
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// The value travels inside the pointer argument, so this suits number and pointer fields. A name
// needs a direct call with a real string.
std::string set(Handle descriptor, int record, int field, SQLLEN value) {
  return descriptor(SQLSetDescFieldW(descriptor, record, field, number(value), 0));
}

// The field as text, or the outcome when it has none.
std::string get(Handle descriptor, int record, int field) {
  // Zeroed because a short field fills just the first two bytes. On a little-endian machine the
  // whole element then still reads as that number, as long as it is not negative.
  SQLLEN buffer[16] = {};
  // Stays at -1 unless a text field stores its size, which is how the last line tells text from
  // numbers.
  SQLINTEGER textBytes = -1;
  const SQLRETURN result =
      SQLGetDescFieldW(descriptor, record, field, buffer, sizeof buffer, &textBytes);
  if (result != SQL_SUCCESS) return descriptor(result);
  return textBytes < 0 ? std::to_string(buffer[0]) : narrow(reinterpret_cast<SQLWCHAR*>(buffer));
}

TEST(Descriptors, ShowWhatWasBoundAndBindByTheirFields) {
  Connection connection;
  Statement query(connection);
  const Handle apd = query.descriptor(SQL_ATTR_APP_PARAM_DESC),
               ipd = query.descriptor(SQL_ATTR_IMP_PARAM_DESC),
               ard = query.descriptor(SQL_ATTR_APP_ROW_DESC);
  const auto address = [](const void* pointer) { return reinterpret_cast<SQLLEN>(pointer); };
  char given[] = "12.5", fetched[8] = {};
  SQLLEN givenLength = SQL_NTS, fetchedLength = 0;
  SQLBindParameter(query, 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_DECIMAL, 7, 1, given, sizeof given,
                   &givenLength);
  // One SQLBindParameter call fills two descriptors: the C type and the addresses go to the APD,
  // the SQL type, precision and scale to the IPD. Its single length pointer shows up as both the
  // indicator and the octet length pointer.
  const std::tuple<Handle, int, SQLLEN> shown[] = {
      {apd, SQL_DESC_CONCISE_TYPE, SQL_C_CHAR},
      {apd, SQL_DESC_DATA_PTR, address(given)},
      {apd, SQL_DESC_OCTET_LENGTH, sizeof given},
      {apd, SQL_DESC_INDICATOR_PTR, address(&givenLength)},
      {apd, SQL_DESC_OCTET_LENGTH_PTR, address(&givenLength)},
      {ipd, SQL_DESC_TYPE, SQL_DECIMAL},
      {ipd, SQL_DESC_PRECISION, 7},
      {ipd, SQL_DESC_SCALE, 1},
      {ipd, SQL_DESC_PARAMETER_TYPE, SQL_PARAM_INPUT},
      {ipd, SQL_DESC_UNNAMED, SQL_UNNAMED}};
  for (const auto& [descriptor, field, expected] : shown)
    EXPECT_EQ(get(descriptor, 1, field), std::to_string(expected)) << field;
  EXPECT_EQ(ipd(SQLSetDescFieldW(ipd, 1, SQL_DESC_NAME, Wide("price"), SQL_NTS)), "ok");
  EXPECT_EQ(get(ipd, 1, SQL_DESC_NAME), "price");

  // These five writes do the work of SQLBindCol. The first one also makes record 1, which the ARD
  // does not have yet.
  const std::pair<int, SQLLEN> binding[] = {{SQL_DESC_TYPE, SQL_C_CHAR},
                                            {SQL_DESC_OCTET_LENGTH, sizeof fetched},
                                            {SQL_DESC_OCTET_LENGTH_PTR, address(&fetchedLength)},
                                            {SQL_DESC_INDICATOR_PTR, address(&fetchedLength)},
                                            {SQL_DESC_DATA_PTR, address(fetched)}};
  for (const auto& [field, value] : binding) EXPECT_EQ(set(ard, 1, field, value), "ok") << field;
  ASSERT_EQ(query.run("SELECT ?"), "ok");
  EXPECT_EQ(query.fetch(), "ok");
  EXPECT_EQ(std::string(fetched, fetchedLength), "12.5");
}

TEST(Descriptors, TypesAndCodesFollowEachOther) {
  Connection connection;
  OwnedHandle own(SQL_HANDLE_DESC, connection);
  // Three answers in a row: 2 for a descriptor allocated by the application, 0 records and an
  // array size of 1.
  EXPECT_EQ(get(own, 0, SQL_DESC_ALLOC_TYPE) + get(own, 0, SQL_DESC_COUNT) +
                get(own, 0, SQL_DESC_ARRAY_SIZE),
            "201");
  set(own, 5, SQL_DESC_TYPE, SQL_INTERVAL);
  set(own, 5, SQL_DESC_DATETIME_INTERVAL_CODE, SQL_CODE_DAY_TO_MINUTE);
  // The type was set while the code was still missing, so the concise type has to be worked out
  // again when the code arrives: 101 + 9 - 1 = 109.
  EXPECT_EQ(get(own, 5, SQL_DESC_CONCISE_TYPE), "109");
  EXPECT_EQ(get(own, 5, SQL_DESC_LENGTH), "8");
  // Record 4 was never written. It came into being with record 5 and holds the default C type, 99.
  EXPECT_EQ(get(own, 4, SQL_DESC_CONCISE_TYPE), "99");
  set(own, 1, SQL_DESC_CONCISE_TYPE, SQL_TYPE_TIMESTAMP);
  // Two answers, not the concise type 93: SQL_DATETIME is 9 and SQL_CODE_TIMESTAMP is 3.
  EXPECT_EQ(get(own, 1, SQL_DESC_TYPE) + get(own, 1, SQL_DESC_DATETIME_INTERVAL_CODE), "93");
  set(own, 0, SQL_DESC_COUNT, 2);
  // Lowering the count to 2 puts records 3 to 5 out of reach.
  EXPECT_EQ(get(own, 3, SQL_DESC_TYPE), "no data");
}

TEST(Descriptors, RefuseWhatTheirKindLacks) {
  Connection connection;
  Statement statement(connection);
  const Handle apd = statement.descriptor(SQL_ATTR_APP_PARAM_DESC),
               ipd = statement.descriptor(SQL_ATTR_IMP_PARAM_DESC),
               ird = statement.descriptor(SQL_ATTR_IMP_ROW_DESC);
  EXPECT_EQ(get(ird, 0, SQL_DESC_COUNT), "error HY007");
  statement.run("SELECT 1");
  // The kind is refused before the record number matters, so record 9 of a one-column result gives
  // HY016 and not "no data".
  EXPECT_EQ(set(ird, 9, SQL_DESC_TYPE, SQL_CHAR), "error HY016");
  EXPECT_EQ(set(ird, 0, SQL_DESC_ARRAY_STATUS_PTR, 0), "ok");
  EXPECT_EQ(get(ird, 0, SQL_DESC_COUNT), "1");
  EXPECT_EQ(get(ird, 1, SQL_DESC_COUNT), "error 07009");
  EXPECT_EQ(get(ird, -1, SQL_DESC_NAME), "error 07009");
  EXPECT_EQ(get(ird, 1, SQL_DESC_DATA_PTR), "error HY091");
  EXPECT_EQ(get(ird, 1, 4242), "error HY091");
  // Only an IPD's name can be written, so the field is refused before the null value is looked at.
  EXPECT_EQ(set(apd, 1, SQL_DESC_NAME, 0), "error HY091");
  EXPECT_EQ(set(apd, 0, SQL_DESC_COUNT, -1), "error HY024");
  // Writing the data pointer of an IPD asks for a check, which fails because the new record has no
  // type.
  EXPECT_EQ(set(ipd, 1, SQL_DESC_DATA_PTR, 0), "error HY021");
  EXPECT_EQ(apd(SQLSetDescRec(apd, 0, SQL_C_LONG, 0, 4, 0, 0, nullptr, nullptr, nullptr)),
            "error 07009");
  EXPECT_EQ(ird(SQLCopyDesc(apd, ird)), "error HY016");
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, apd), SQL_ERROR);
}

TEST(Descriptors, OneExplicitDescriptorCarriesRowsFromAQueryToAnInsert) {
  Connection connection;
  connection.run(
      "CREATE TABLE t (a INTEGER, b VARCHAR(5)); CREATE TABLE u (a INTEGER, b VARCHAR(5)); INSERT "
      "INTO t VALUES (1, 'x'); INSERT INTO t VALUES (NULL, 'yz')");
  Statement query(connection), insert(connection);
  SQLINTEGER a;
  char b[6];
  SQLLEN aLength, aIndicator, bLength;
  query.bindColumn(2, SQL_C_CHAR, b, sizeof b, &bLength);
  OwnedHandle shared(SQL_HANDLE_DESC, connection);
  // The copy brings along the binding of column 2 made just above. Record 1 is still unbound and
  // is filled by the next call.
  EXPECT_EQ(SQLCopyDesc(query.descriptor(SQL_ATTR_APP_ROW_DESC), shared), SQL_SUCCESS);
  EXPECT_EQ(SQLSetDescRec(shared, 1, SQL_C_LONG, 0, 0, 0, 0, &a, &aLength, &aIndicator),
            SQL_SUCCESS);
  // The same descriptor receives the fetched row and supplies the parameters, so the buffers a and
  // b carry each row across without a copy.
  query.point(SQL_ATTR_APP_ROW_DESC, shared);
  insert.point(SQL_ATTR_APP_PARAM_DESC, shared);
  query.run("SELECT * FROM t");
  // Gives the parameters the types of the columns, in place of calls to SQLBindParameter.
  EXPECT_EQ(SQLCopyDesc(query.descriptor(SQL_ATTR_IMP_ROW_DESC),
                        insert.descriptor(SQL_ATTR_IMP_PARAM_DESC)),
            SQL_SUCCESS);
  insert.prepare("INSERT INTO u VALUES (?, ?)");
  while (query.fetch() == "ok") EXPECT_EQ(insert.execute(), "ok");
  EXPECT_EQ(aIndicator, SQL_NULL_DATA);
  EXPECT_EQ(connection.rows("SELECT * FROM u"), "1,x;NULL,yz");

  // Its statements fall back on their own.
  shared.free();
  // The insert never had bindings in its own APD, so its parameters are now missing.
  EXPECT_EQ(insert.execute(), "error 07001");
  query.close();
  query.run("SELECT * FROM t");
  a = 0;
  EXPECT_EQ(query.fetch(), "ok");
  // The query's own ARD binds column 2 alone. The first row is 1 and 'x', so a stays 0 and b has
  // one character; had a been written too, the sum would be 2.
  EXPECT_EQ(a + std::string(b).size(), 1u);
}

TEST(Descriptors, GiveNumericStructuresTheirScale) {
  Connection connection;
  connection.run(
      "CREATE TABLE t (m DECIMAL(9,2)); INSERT INTO t VALUES (1.25); INSERT INTO t VALUES (1.25)");
  Statement query(connection);
  query.run("SELECT m FROM t");
  const Handle ard = query.descriptor(SQL_ATTR_APP_ROW_DESC);
  set(ard, 1, SQL_DESC_TYPE, SQL_C_NUMERIC);
  set(ard, 1, SQL_DESC_PRECISION, 9);
  // Each pass reads a fresh row with the same 1.25. Scale 2 gives 125, and scale 3 gives 1250,
  // which takes two bytes of val: 226 + 256 * 4.
  for (const auto& [scale, digits] : {std::pair{2, 125}, {3, 1250}}) {
    query.fetch();
    set(ard, 1, SQL_DESC_SCALE, scale);
    SQL_NUMERIC_STRUCT value;
    // SQL_ARD_TYPE makes SQLGetData take the type, precision and scale from the ARD record set
    // above.
    EXPECT_EQ(query(SQLGetData(query, 1, SQL_ARD_TYPE, &value, sizeof value, nullptr)), "ok");
    EXPECT_EQ(value.val[0] + 256 * value.val[1], digits);
  }
}

TEST(Results, AreDescribedAlikeByEveryFunction) {
  Connection connection("DescribeLate=1");
  connection.run(
      "CREATE TABLE t (i BIGINT UNSIGNED, m DECIMAL(10,2), s VARCHAR(20), w TIMESTAMP, b "
      "VARBINARY(4), d DOUBLE)");
  Statement query(connection);
  query.prepare("SELECT * FROM t");
  const Handle ird = query.descriptor(SQL_ATTR_IMP_ROW_DESC);
  // Each string lists the answers for the six columns in order, with a space after each one.
  for (const auto& [field, expected] : std::map<int, std::string>{
           {SQL_DESC_DISPLAY_SIZE, "20 12 20 26 8 22 "},
           {SQL_DESC_LENGTH, "0 0 20 26 4 0 "},
           {SQL_DESC_PRECISION, "20 10 0 26 0 53 "},
           {SQL_DESC_UNSIGNED, "1 0 1 1 1 0 "},
           {SQL_DESC_NUM_PREC_RADIX, "10 10 0 0 0 2 "},
           {odbc::SQL_DESC_ROW_IDENTIFYING, "1 1 1 1 1 0 "},
           {SQL_DESC_LABEL, "i m s w b d "},
           {SQL_DESC_LITERAL_PREFIX, "  '    "},
           {SQL_DESC_LOCAL_TYPE_NAME, "BIGINT DECIMAL VARCHAR TIMESTAMP VARBINARY DOUBLE "}}) {
    std::string fromDescriptor, fromAttribute;
    for (int column = 1; column <= 6; ++column) {
      SQLWCHAR text[32] = {};
      SQLLEN value = -1;
      EXPECT_EQ(SQLColAttributeW(query, column, field, text, sizeof text, nullptr, &value),
                SQL_SUCCESS);
      fromAttribute += (value < 0 ? narrow(text) : std::to_string(value)) + ' ';
      fromDescriptor += get(ird, column, field) + ' ';
    }
    EXPECT_EQ(fromAttribute, expected) << field;
    EXPECT_EQ(fromDescriptor, expected) << field;
  }
  // Nine fields of six columns were read in two ways, 108 reads in all, and the driver described
  // the statement once.
  EXPECT_EQ(connection.control.take("describe").size(), 1u);
  // The length of ODBC 2 is that of the default C type.
  std::vector<SQLLEN> lengths(6);
  for (int column = 1; column <= 6; ++column)
    SQLColAttributeW(query, column, SQL_COLUMN_LENGTH, nullptr, 0, nullptr, &lengths[column - 1]);
  // This differs from SQL_DESC_LENGTH above: the timestamp counts as the 16 bytes of its C
  // structure instead of 26 characters, and the double as 8 instead of 0.
  EXPECT_THAT(lengths, testing::ElementsAre(20, 12, 20, 16, 4, 8));

  SQLWCHAR name[2];
  SQLSMALLINT type, subtype, digits;
  SQLULEN size;
  EXPECT_EQ(SQLDescribeColW(query, 2, name, 2, nullptr, &type, &size, &digits, nullptr),
            SQL_SUCCESS);
  EXPECT_EQ(std::tuple(narrow(name), type, size, digits), std::tuple("m", SQL_DECIMAL, 10u, 2));
  EXPECT_EQ(
      SQLGetDescRecW(ird, 4, name, 2, nullptr, &type, &subtype, nullptr, nullptr, &digits, nullptr),
      SQL_SUCCESS);
  EXPECT_EQ(std::tuple(narrow(name), type, subtype, digits),
            std::tuple("w", SQL_DATETIME, SQL_CODE_TIMESTAMP, 6));
  // A buffer of one character has room for the terminator alone, so column 1 succeeds with a
  // truncation warning. Column 7 is past the last one.
  const auto describe = [&](int column) {
    return query(
        SQLDescribeColW(query, column, name, 1, nullptr, nullptr, nullptr, nullptr, nullptr));
  };
  EXPECT_EQ(describe(1), "info 01004");
  EXPECT_EQ(describe(7), "error 07009");
  query.prepare("DELETE FROM t");
  EXPECT_EQ(describe(1), "error 07005");
}

TEST(Results, UnnamedColumnsGetANameOnRequest) {
  for (const auto& [keywords, expected] : {std::pair{"", ""}, {"WA=64", "C2"}}) {
    Connection connection(keywords);
    Statement query(connection);
    query.run("SELECT 1, 2");
    SQLWCHAR name[8];
    SQLDescribeColW(query, 2, name, 8, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(narrow(name), expected);
    // The made-up name C2 does not make the column a named one, so the answer is 1 in both passes.
    EXPECT_EQ(get(query.descriptor(SQL_ATTR_IMP_ROW_DESC), 2, SQL_DESC_UNNAMED), "1");
  }
}

}  // namespace
}  // namespace testdriver
