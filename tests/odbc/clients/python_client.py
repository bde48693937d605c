"""pyodbc and pandas with their default settings."""

import datetime
import decimal
import io
import os
import sys
import threading
import unittest
import warnings

import pandas
import pyodbc

ROWS = [
    (1, 0.1, decimal.Decimal("1234567.89"), datetime.date(1899, 12, 31),
     datetime.datetime(2024, 2, 29, 13, 5, 9, 123000), "a"),
    (-2147483648, -1.7976931348623157e308, decimal.Decimal("-0.05"), datetime.date(2024, 1, 1),
     datetime.datetime(1970, 1, 1), "Søren 佐藤 😀 'x' \"y\", z"),
    (3, None, None, None, None, None),
]
INSERT = "INSERT INTO people VALUES (?, ?, ?, ?, ?, ?)"
ENDLESS = "SELECT COUNT(*) FROM " + ", ".join(f"people p{i}" for i in range(24))


class Client(unittest.TestCase):
    def setUp(self):
        self.connection = pyodbc.connect("DSN=test")
        self.cursor = self.connection.cursor()
        self.cursor.execute("CREATE TABLE people (id INTEGER PRIMARY KEY, score DOUBLE, "
                            "pay NUMERIC(9,2), born DATE, seen TIMESTAMP, name VARCHAR(40))")

    def tearDown(self):
        self.connection.execute("DROP TABLE people")
        self.connection.commit()
        self.connection.close()

    def rows(self, sql="SELECT * FROM people", *parameters):
        return [tuple(row) for row in self.connection.execute(sql, *parameters)]

    def failure(self, action, *arguments):
        with self.assertRaises(pyodbc.Error) as caught:
            action(*arguments)
        return " ".join(caught.exception.args)

    def test_values_come_back_as_they_went_in(self):
        self.assertFalse(self.connection.autocommit)
        for row in ROWS:
            self.assertEqual(self.cursor.execute(INSERT, row).rowcount, 1)
        self.connection.commit()
        self.assertEqual(self.rows(), ROWS)
        for column, value in zip(("id", "score", "pay", "born", "seen", "name"), ROWS[1]):
            self.assertEqual(self.rows(f"SELECT * FROM people WHERE {column} = ?", value), [ROWS[1]])
        later = ROWS[0][4] + datetime.timedelta(microseconds=400)
        self.assertEqual(self.rows("SELECT * FROM people WHERE seen >= ?", later), [])
        self.cursor.execute("UPDATE people SET pay = 9999999.99")
        self.assertEqual(self.rows("SELECT SUM(pay) FROM people"), [(decimal.Decimal("29999999.97"),)])

    def test_a_whole_number_divides_as_any_other(self):
        self.cursor.execute(INSERT, (7,) + ROWS[0][1:])
        for divisor, quotient in ((decimal.Decimal("2.00"), 3.5), (decimal.Decimal("2.5"), 2.8), (2, 3.5)):
            self.cursor.execute("UPDATE people SET score = id / ?", divisor)
            self.assertEqual(self.rows("SELECT score FROM people"), [(quotient,)])
        self.cursor.fast_executemany = True
        self.cursor.execute("CREATE TABLE goods (price NUMERIC(8, 2))")
        for percentage in 10.0, decimal.Decimal("10.00"):
            self.cursor.execute("DELETE FROM goods")
            self.cursor.execute("INSERT INTO goods VALUES (100)")
            self.cursor.executemany("UPDATE goods SET price = price * (1 + ? / 100)", [(percentage,)])
            self.assertEqual(self.rows("SELECT price FROM goods"), [(110,)])
        self.cursor.execute("DROP TABLE goods")

    def test_money_keeps_its_places(self):
        self.cursor.execute("CREATE TABLE goods (price DECIMAL(8, 2), code CHAR(4))")
        self.cursor.execute("INSERT INTO goods VALUES (19.99, 'ab')")
        row = self.rows("SELECT IFNULL(price, 0), ROUND(price * 1.19, 2), ROUND(price, -1), LEFT(code, 1) FROM goods")[0]
        self.cursor.execute("DROP TABLE goods")
        self.assertEqual([str(value) for value in row], ["19.99", "23.79", "20", "a"])

    def test_executemany(self):
        for fast in (False, True):
            for rows in (ROWS, ROWS[::-1]):
                with self.subTest(fast=fast, first=rows[0]):
                    self.cursor.fast_executemany = fast
                    self.cursor.execute("DELETE FROM people")
                    self.cursor.executemany(INSERT, rows * 400)
                    self.assertEqual(self.rows(), rows * 400)

    def test_a_time_has_one_text(self):
        noon = datetime.datetime(2024, 2, 29, 12)
        for fast in (False, True):
            self.cursor.fast_executemany = fast
            self.cursor.executemany("INSERT INTO people (name) VALUES (?)", [(noon,)])
        self.assertEqual(self.rows("SELECT name FROM people"), [("2024-02-29 12:00:00",)] * 2)

    def test_a_text_is_ordered_as_the_number_beside_it(self):
        for fast in (False, True):
            self.cursor.fast_executemany = fast
            self.cursor.execute("DELETE FROM people")
            self.cursor.execute("INSERT INTO people (name) VALUES (('9'), ('10'), ('3'), ('12a'))")
            self.cursor.executemany("DELETE FROM people WHERE name > ?", [(5,)])
            self.assertEqual(self.rows("SELECT name FROM people"), [("3",)])

    def test_fast_executemany_sends_long_texts_while_it_executes(self):
        self.cursor.execute("CREATE TABLE notes (id INTEGER, a LONGVARCHAR, b WLONGVARCHAR)")
        rows = [(1, "one", "é" * 200), (2, None, "two"), (3, "three" * 300, None)]
        self.cursor.fast_executemany = True
        self.cursor.executemany("INSERT INTO notes VALUES (?, ?, ?)", rows)
        stored = self.rows("SELECT * FROM notes")
        self.cursor.execute("DROP TABLE notes")
        self.assertEqual(stored, rows)

    def test_rows_go_in_one_by_one_after_such_an_array_was_refused(self):
        self.cursor.execute("CREATE TABLE notes (id INTEGER, a LONGVARCHAR)")
        insert = "INSERT INTO notes VALUES (?, ?)"
        rows = [(1, "one"), (2, "a\nb"), (3, "three"), (4, "four")]
        self.cursor.fast_executemany = True
        with self.assertRaisesRegex(pyodbc.Error, "line feed"):
            self.cursor.executemany(insert, rows)
        self.cursor.execute("INSERT INTO notes (id) VALUES (9)")
        for number, text in rows[1:]:
            self.cursor.execute(insert, number, text.replace("\n", " "))
        stored = self.rows("SELECT * FROM notes")
        self.cursor.execute("DROP TABLE notes")
        self.assertEqual(stored, [(1, "one"), (9, None), (2, "a b"), *rows[2:]])

    def test_tables_columns_and_keys_are_listed(self):
        # By these, LibreOffice decides whether it offers to make a view.
        kinds = self.cursor.tables(table="", catalog="", schema="", tableType="%")
        self.assertEqual([row.table_type for row in kinds], ["SYSTEM TABLE", "TABLE", "VIEW"])
        self.assertEqual([row.table_name for row in self.cursor.tables(tableType="TABLE")],
                         ["people"])
        self.assertEqual([(row.column_name, row.type_name, row.ordinal_position)
                          for row in self.cursor.columns("people", column="s%")],
                         [("score", "DOUBLE", 2), ("seen", "TIMESTAMP", 5)])
        self.assertEqual({row.column_def for row in self.cursor.columns("people")}, {None})
        for catalog in (None, ""):
            self.assertEqual([row.column_name
                              for row in self.cursor.primaryKeys("people", catalog=catalog)], ["id"])
        self.assertIn("id", [row.column_name for row in self.cursor.statistics("people")])
        self.assertEqual(self.cursor.getTypeInfo(pyodbc.SQL_BIGINT).fetchone().type_name, "BIGINT")

    def test_two_cursors_are_open_at_once(self):
        self.cursor.executemany("INSERT INTO people (id) VALUES (?)", [(i,) for i in range(9000)])
        up = self.connection.execute("SELECT id FROM people")
        down = self.connection.execute("SELECT id FROM people ORDER BY id DESC")
        self.assertEqual([a.id + b.id for a, b in zip(up, down)], [8999] * 9000)

    def test_a_cancel_from_another_thread_ends_a_query(self):
        self.cursor.executemany(INSERT, ROWS)
        ended = threading.Event()

        def cancel():
            while not ended.wait(0.2):
                self.cursor.cancel()

        thread = threading.Thread(target=cancel)
        thread.start()
        try:
            self.assertIn("HY008", self.failure(self.cursor.execute, ENDLESS))
        finally:
            ended.set()
            thread.join()
        self.assertEqual(self.rows(), ROWS)

    def test_a_time_out_ends_a_query(self):
        self.cursor.executemany(INSERT, ROWS)
        self.connection.timeout = 1
        self.assertIn("HYT00", self.failure(self.connection.execute, ENDLESS))

    def test_pandas_reads_a_frame(self):
        self.cursor.executemany(INSERT, ROWS)
        with warnings.catch_warnings():
            warnings.simplefilter("ignore", UserWarning)  # it would rather have SQLAlchemy
            frame = pandas.read_sql("SELECT id, pay, name FROM people WHERE id > ?",
                                    self.connection, params=[0])
        self.assertEqual(frame.to_csv(index=False), "id,pay,name\n1,1234567.89,a\n3,,\n")

    def test_a_large_frame_comes_back_equal(self):
        numbers = pandas.Series(range(2000 if os.environ.get("SANITIZER") else 200000))
        frame = pandas.DataFrame({
            "id": (numbers * 1000.0).where(numbers % 7 > 0),
            "score": (numbers * 100000.0 / 3).where(numbers % 5 > 0),
            "seen": pandas.to_datetime(numbers * 1001, unit="ms").where(numbers % 3 > 0),
            "name": ("é" * 35 + (numbers % 1000).astype(str)).where(numbers % 2 > 0, None)})
        rows = frame.astype(object).where(frame.notna(), None).values.tolist()
        for fast in (False, True):
            self.cursor.fast_executemany = fast
            self.cursor.execute("DELETE FROM people")
            self.cursor.executemany("INSERT INTO people (id, score, seen, name) VALUES (?, ?, ?, ?)",
                                    rows)
            back = self.rows("SELECT id, score, seen, name FROM people")
            pandas.testing.assert_frame_equal(pandas.DataFrame(back, columns=frame.columns), frame,
                                              check_exact=True)

    def test_first_mistakes_are_named(self):
        for sql, parameters, expected in (
                ("SELECT * FROM pëople", (), "42S02.*Base table:pëople not found"),
                ("SELECT nmae FROM people", (), "42S22.*Column:nmae not found"),
                ("SELECT name FORM people WHERE", (), "42000.*<people>"),
                ("INSERT INTO people (id) VALUES (?)", (3000000000,), "22003.*Parameter:1"),
                ("INSERT INTO people (id, born) VALUES (1, ?)", ("soon",), "22018.*'soon' for Parameter:1")):
            self.assertRegex(self.failure(self.cursor.execute, sql, parameters), expected)

        driver = f"DRIVER={os.environ['LIBRARIES']}/libodbcdriver.so;Port=Local;Host="
        model = os.environ["FOLDER"] + "/bremdm.ini"
        for text, expected in (("DSN=unknown", "IM002"), (driver + "/no/where.ini", "/no/where.ini"),
                               (driver + model + ";ServerDataSource=sales", "sales")):
            self.assertIn(expected, self.failure(pyodbc.connect, text))


report = io.StringIO()
if not unittest.main(exit=False, testRunner=unittest.TextTestRunner(report)).result.wasSuccessful():
    sys.exit(report.getvalue())
