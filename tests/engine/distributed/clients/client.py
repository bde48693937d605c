"""pyodbc and isql on the data source "all" that clients_test.cpp has made."""
import os
import shutil
import subprocess
import threading
import time
import unittest
from decimal import Decimal
from pathlib import Path

import pyodbc

JOIN = """SELECT c.name, l.region, k.topic FROM large l JOIN customers c ON c.id = l.customer
          LEFT JOIN lite.calls k ON k.customer = c.id
          WHERE l.id IN (SELECT id FROM pg.orders WHERE region <> {}) ORDER BY l.id"""


class Clients(unittest.TestCase):
    def setUp(self):
        self.connection = pyodbc.connect("DSN=all")
        self.addCleanup(self.connection.close)
        self.cursor = self.connection.cursor()

    def rows(self, *statement):
        return [tuple(row) for row in self.cursor.execute(*statement)]

    def test_join(self):
        self.assertEqual(self.rows(JOIN.format("?"), "East"),
                         [("Søren", "North", None), ("佐藤", "South", "größer 佐")])
        self.assertEqual(self.rows(JOIN.format("?"), "North"), [("佐藤", "South", "größer 佐")])

    def test_a_pooled_connection_ends(self):
        """Newer versions of unixODBC end it within the next connect."""
        for _ in range(2):
            connection = pyodbc.connect("DSN=all")
            self.assertTrue(connection.execute("SELECT id FROM orders").fetchall())
            connection.close()
            time.sleep(1.1)

    def test_a_pooled_connection_is_in_its_own_schema(self):
        for table, rows in (("other_pg.orders", 0), ("pg.orders", 3), ("other_maria.customers", 0), ("maria.customers", 2)):
            connection = pyodbc.connect("DSN=schemas")
            self.assertEqual(connection.execute(f"SELECT COUNT(*) FROM {table}").fetchval(), rows, table)
            connection.close()
            time.sleep(2.1)

    def test_isql(self):
        sql = " ".join(JOIN.format("'South'").split())
        done = subprocess.run(["isql", "-v", "-b", "-d|", "all"], input=sql, text=True, capture_output=True)
        self.assertIn("Søren|North|", done.stdout, done.stderr)
        log = "".join(path.read_text() for path in Path().rglob("*sqlverbose*"))
        self.assertIn('to database:lite:\nSELECT "k"."customer", "k"."topic" FROM "calls" "k" WHERE', log)

    def test_values(self):
        self.assertEqual(self.rows("SELECT total FROM orders WHERE total > ? + 1", Decimal("249.4")),
                         [(Decimal("250.50"),)])
        self.assertTrue(self.rows("SELECT note FROM orders WHERE id = 2") == [("é" * 60000,)])
        self.assertRaisesRegex(pyodbc.Error, "22001", self.rows, "SELECT note FROM orders")
        self.assertTrue(self.rows("SELECT CAST(note AS WLONGVARCHAR) FROM orders WHERE id = 1") == [("é" * 70000,)])
        self.assertEqual(self.rows("{CALL pg.twice(?)}", 21), [(42,)])

    def test_a_value_finds_its_own_row(self):
        for table in ("events", "visits", "marks"):
            with self.subTest(table):
                [(key, at)] = self.rows(f"SELECT id, at FROM {table}")
                self.assertEqual(at.microsecond, 123456)
                self.assertEqual(self.cursor.execute(f"UPDATE {table} SET at = ?", at).rowcount, 1)
                self.assertEqual(self.rows(f"SELECT at FROM {table} WHERE at = ? AND id = ?", at, key), [(at,)])
        self.assertEqual(self.rows("SELECT COUNT(*) FROM events e, visits v, marks m WHERE e.id = m.id AND v.id = m.id"),
                         [(1,)])
        self.assertEqual([c.decimal_digits for c in self.cursor.columns(table="visits")], [None, 6, 0])

    def test_a_rollback_undoes_nothing(self):
        self.cursor.executemany("INSERT INTO calls VALUES (?, ?)", [(7, "a"), (7, None)])
        self.assertRaisesRegex(pyodbc.Error, "HYC00.*undone nothing", self.connection.rollback)
        self.assertEqual(self.cursor.execute("DELETE FROM calls WHERE customer = ?", 7).rowcount, 2)

    def test_our_own_store_joins_in(self):
        with pyodbc.connect("DSN=notes", autocommit=True) as notes:
            notes.execute("CREATE TABLE answers (id INTEGER, answer VARCHAR(900), at TIMESTAMP)")
        long = "größer " * 100
        self.cursor.execute("INSERT INTO notes.answers (id, answer) VALUES ((1, ?), (2, 'x'))", long)
        self.assertEqual(self.rows("SELECT name, answer FROM customers c, answers a WHERE a.id = c.id ORDER BY c.id"),
                         [("Søren", long), ("佐藤", "x")])
        self.assertEqual(self.rows(f"SELECT 'größer', CASE id WHEN 1 THEN '{2 * long}' END FROM answers ORDER BY id"),
                         [("größer", 2 * long), ("größer", None)])
        # A row that is too long takes the others back.
        self.assertRaisesRegex(pyodbc.Error, "900 characters", self.rows,
                               "INSERT INTO notes.answers (id, answer) VALUES ((3, 'y'), (4, ?))", 2 * long)
        self.assertEqual(self.rows("SELECT COUNT(*) FROM answers"), [(2,)])
        # A change leaves alone what is still being read.
        self.cursor.execute("INSERT INTO notes.answers (id, answer) VALUES (" + ", ".join(["(9, ?)"] * 100) + ")", [long] * 100)
        for _ in range(3):
            self.cursor.execute("INSERT INTO notes.answers (id, answer) SELECT id, answer FROM notes.answers WHERE id = 9")
        reader = self.connection.cursor().execute("SELECT answer FROM notes.answers WHERE id = 9")
        reader.fetchone()
        self.cursor.execute("UPDATE notes.answers SET answer = 'read' WHERE id = 1")
        self.assertEqual(len(reader.fetchall()), 799)
        reader.execute("INSERT INTO notes.answers (id, at) VALUES (10, {ts '2024-02-29 13:05:09.25'})")
        self.assertEqual(reader.execute("UPDATE notes.answers SET id = id / 3 WHERE id = 10").rowcount, 1)
        self.assertEqual(reader.execute("DELETE FROM notes.answers WHERE at = {ts '2024-02-29 13:05:09.25'}").rowcount, 1)
        # It makes a change by itself if it has all the tables, and so does what others can't.
        self.assertEqual(reader.execute("DELETE FROM notes.answers WHERE id NOT IN (SELECT MIN(id) FROM notes.answers"
                                        " WHERE answer LIKE ? GROUP BY UCASE(answer))", "%x%").rowcount, 801)
        self.assertEqual(reader.execute("UPDATE notes.answers SET answer = CONCAT(?, id / 3) WHERE answer LIKE 'x%'", "ä").rowcount, 1)
        self.assertEqual(self.rows("SELECT answer FROM answers"), [("ä0",)])
        self.assertEqual(reader.execute("UPDATE notes.answers SET id = 3 WHERE ? IN (id, id + 1) AND id > ?", 3, 0).rowcount, 1)
        # It ignores the blanks at a text's end, and so does who compares its texts in its place.
        reader.execute("UPDATE notes.answers SET answer = 'Ann '")
        for condition in "answer = 'Ann'", "answer = 'Ann' OR ABS(id) > 99", "answer LIKE 'ann'":
            self.assertEqual(self.rows("SELECT id FROM answers WHERE " + condition), [(3,)], condition)
        # Only its own blanks don't count beside another database's texts.
        self.cursor.execute("INSERT INTO lite.calls SELECT id + 4, 'Ann' FROM answers")
        self.cursor.execute("INSERT INTO lite.calls SELECT id + 5, 'Ann ' FROM answers")
        for rows in ("calls c, answers a WHERE a.answer = c.topic", "answers a, calls c WHERE a.answer = c.topic",
                     "calls c WHERE topic IN (SELECT answer FROM answers)",
                     "calls c WHERE EXISTS (SELECT * FROM answers a WHERE a.answer = c.topic)",
                     "calls c, answers a WHERE a.answer = c.topic OR c.customer < 0",
                     "calls c, answers a WHERE c.topic BETWEEN a.answer AND a.answer",
                     "calls WHERE topic IN (SELECT answer FROM answers) OR ABS(customer) < 0"):
            self.assertEqual(self.rows("SELECT customer FROM " + rows), [(7,)], rows)
        self.cursor.execute("DELETE FROM lite.calls WHERE customer > 6")
        # ODBC's text of 0.50 is .50, and its record of a time has no day.
        with pyodbc.connect("DSN=notes", autocommit=True) as notes:
            notes.execute("CREATE TABLE prices (price NUMERIC(9, 2), since TIME)")
            notes.execute("INSERT INTO prices VALUES (-0.5, {t '10:00:00'})")
        self.assertEqual(self.rows("SELECT CAST(price AS VARCHAR), YEAR(CAST(since AS TIMESTAMP)) - YEAR(NOW()) FROM prices"),
                         [("-0.50", 0)])

    def test_a_data_source_that_lists_itself(self):
        with pyodbc.connect("DSN=loop") as connection:
            self.assertRaisesRegex(pyodbc.Error, "missing not found|list each other", connection.execute,
                                   "SELECT * FROM missing")

    def test_catalog(self):
        cursor = self.cursor
        self.assertEqual({(t.table_schem, t.table_name, t.table_type) for t in cursor.tables(tableType="TABLE,VIEW")},
                         {("pg", "orders", "TABLE"), ("pg", "regions", "TABLE"), ("pg", "slow", "TABLE"),
                          ("pg", "events", "TABLE"), ("maria", "visits", "TABLE"), ("lite", "marks", "TABLE"),
                          ("maria", "customers", "TABLE"), ("lite", "calls", "TABLE"), ("LFUSER", "large", "VIEW"),
                          ("lite", "佐", "TABLE"), ("lite", "broken", "TABLE"), ("lite", "settings", "TABLE"),
                          ("lite", "kinds", "TABLE")})
        self.assertEqual([c.column_name for c in cursor.columns(table="larg%")], ["id", "customer", "region"])
        self.assertEqual([(c.column_name, c.column_size) for c in cursor.columns(schema="maria", column="na%")],
                         [("name", 20)])
        # A view whose table is gone hides no others.
        self.assertEqual([c.column_name for c in cursor.columns(schema="lite")],
                         ["customer", "topic", "kind", "id", "at", "value", "k"])
        self.assertEqual(cursor.primaryKeys("broken").fetchall(), [])
        self.assertRaisesRegex(pyodbc.Error, "no such table: main.gone", self.rows, "SELECT * FROM broken")
        # RODBC looks up there whether a value needs quotes, and else stores 12-14 as -2.
        prefixes = {t.type_name: t.literal_prefix for t in cursor.getTypeInfo()}
        self.assertEqual([prefixes.get(c.type_name) for c in cursor.columns(table="orders")],
                         [None, None, None, "'", "'"])
        self.assertEqual([prefixes.get(c.type_name) for c in cursor.columns(table="regions")], ["'"] * 4)
        self.assertEqual([k.column_name for k in cursor.primaryKeys("customers")], ["id"])
        for side in ({"table": "regions"}, {"foreignTable": "orders"}):
            self.assertEqual([(k.pktable_name, k.fkcolumn_name) for k in cursor.foreignKeys(**side)],
                             [("regions", "region")])
        self.assertEqual([i.index_name for i in cursor.statistics("orders")], ["orders_pkey"])
        self.assertEqual([p.procedure_name for p in cursor.procedures(schema="pg")], ["twice", "upto"])
        self.assertEqual([t.table_schem for t in cursor.tables(catalog="", schema="%", table="")],
                         ["LFUSER", "lite", "maria", "notes", "pg"])
        self.assertEqual([t.table_type for t in cursor.tables(catalog="", schema="", table="", tableType="%")],
                         ["TABLE", "VIEW"])

    # PHP's ADOdb goes by the name of a result's column, and would store 0 in a WVARCHAR.
    @unittest.skipUnless(shutil.which("php"), "needs PHP, which is among the packages for the clients")
    def test_a_text_has_a_type_that_php_knows(self):
        code = 'echo odbc_field_type(odbc_exec(odbc_connect("all", "", ""), "SELECT name FROM customers"), 1);'
        php = subprocess.run(["php", "-r", code], capture_output=True, text=True)
        self.assertEqual(php.stdout, "VARCHAR", php.stderr)

    def test_a_procedures_long_result_is_read_or_skipped(self):
        self.connection.timeout = 60
        self.assertEqual([row[0] for row in self.connection.cursor().execute("{CALL pg.upto(50000)}")],
                         list(range(1, 50001)))
        self.assertEqual(self.cursor.execute("{CALL pg.upto(50000)}").fetchval(), 1)
        self.assertFalse(self.cursor.nextset())
        self.assertEqual(self.rows("{CALL pg.upto(2)}"), [(1,), (2,)])

    def test_sqlite_keeps_what_a_column_without_a_type_is_given(self):
        for is_fast in False, True:
            self.cursor.execute("DELETE FROM lite.settings")
            self.cursor.fast_executemany = is_fast
            for value in 1975, 0.25, "01234", True, b"\xff":
                self.cursor.executemany("INSERT INTO lite.settings VALUES (?)", [(value,), (value,)])
            self.assertEqual(self.rows("SELECT DISTINCT kind FROM lite.kinds ORDER BY kind"),
                             [("'01234'",), ("0.25",), ("1",), ("1975",), ("X'FF'",)])

    def test_cancel(self):
        ended = threading.Event()

        def cancel():
            while not ended.wait(0.5):
                self.cursor.cancel()

        thread = threading.Thread(target=cancel)
        thread.start()
        try:
            self.assertRaisesRegex(pyodbc.Error, "(?i)cancel", self.rows, "SELECT a FROM slow")
        finally:
            ended.set()
            thread.join()

    def test_a_daemon_goes_on_with_the_connection(self):
        self.rows("SELECT id FROM orders")
        daemon = os.fork()
        if daemon == 0:
            status = 1
            try:
                self.connection.timeout = 1
                self.cursor = self.connection.cursor()
                self.assertRaisesRegex(pyodbc.Error, "HYT00", self.rows, "SELECT a FROM slow")
                self.connection.close()
                status = 0
            finally:
                os._exit(status)
        self.assertEqual(os.waitpid(daemon, 0)[1], 0)


unittest.main()
