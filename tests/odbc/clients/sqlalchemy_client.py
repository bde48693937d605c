"""The example of a dialect for SQLAlchemy, with pandas and with SQLAlchemy's own classes."""

import datetime
import decimal
import io
import multiprocessing
import os
import pathlib
import sqlite3
import subprocess
import sys
import unittest

import pandas
import sqlalchemy
from sqlalchemy import case, func, literal, orm, select

sys.path.append(os.environ["SOURCES"] + "/examples/sqlalchemy")
import tabulon

ENGINE = sqlalchemy.create_engine("tabulon://test")
FRAME = pandas.DataFrame({
    "Straße": ["Kölner Straße", None, "Łódź 😀" * 100],
    "order": [1, 2, 3],
    "pay": [1234.5, None, -0.1],
    "seen": pandas.to_datetime(["2024-02-29 13:05:09.250", None, "1970-01-01 00:00:00.000"]),
    "born": [datetime.date(1980, 2, 29), None, datetime.date(1899, 12, 31)],
    "ok": [True, False, True]})
STAFF = sqlalchemy.table("staff", sqlalchemy.column("id", sqlalchemy.Integer),
                         sqlalchemy.column("name", sqlalchemy.String),
                         sqlalchemy.column("pay", sqlalchemy.Float))
ID, NAME, PAY = STAFF.c
# Each statement with several constants, and what it finds: no text may serve for another value.
CONSTANTS = [
    (lambda x: select(ID * x).where(ID * x > 2).order_by(ID * x), {2: [4], 3: [3, 6], -1: []}),
    (lambda x: select(ID).order_by(ID * x), {1: [1, 2], -1: [2, 1]}),
    (lambda x: select((ID * x).label("twice") + x).where(ID == 1), {2: [4], 3: [6]}),
    (lambda x: select(NAME + x).where(ID == 1), {"'?--": ["O'Hara'?--"], "' + name": ["O'Hara' + name"]}),
    (lambda x: select(case((NAME.contains(x), "yes"), else_="no")).order_by(ID),
     {"'h": ["yes", "no"], "n": ["no", "yes"]}),
    (lambda x: select(func.left(NAME, x)).group_by(func.left(NAME, x)), {1: ["5", "O"], 2: ["50", "O'"]}),
    (lambda x: select(ID).where(NAME.contains(x, autoescape=True)), {"'h": [1], "%": [2], "_": []}),
    (lambda x: select(ID).where(NAME.startswith(x)), {"o": [1], "5": [2], "h": []}),
    (lambda x: select(ID).where(~NAME.endswith(x)), {"A": [2], "n": [1]}),
    (lambda x: select(literal(x)).select_from(STAFF).where(ID == 1),
     {x: [x] for x in (None, True, 1e-5, decimal.Decimal("-1.5"), datetime.date(99, 1, 2), datetime.time(1, 2, 3),
                       datetime.datetime(2024, 2, 29, 13, 5, 9, 250000))}),
]


class Person(orm.declarative_base()):
    __tablename__ = "people"
    id = sqlalchemy.Column(sqlalchemy.Integer, primary_key=True)
    name = sqlalchemy.Column(sqlalchemy.String(20))


class Client(unittest.TestCase):
    def test_a_frame_comes_back_equal(self):
        for _ in range(2):
            FRAME.to_sql("a_b", ENGINE, if_exists="replace")
        pandas.DataFrame({"other": [1]}).to_sql("axb", ENGINE)
        FRAME.to_sql("a_b", ENGINE, if_exists="append")
        for source in ("a_b", 'SELECT * FROM a_b WHERE "order" > 0'):
            back = pandas.read_sql(source, ENGINE, index_col="index")
            pandas.testing.assert_frame_equal(back, pandas.concat([FRAME, FRAME]), check_names=False)
        with self.assertRaisesRegex(ValueError, "exists"):
            FRAME.to_sql("a_b", ENGINE)

    def test_objects_are_stored_and_found(self):
        Person.metadata.create_all(ENGINE)
        with orm.Session(ENGINE) as session:
            session.add_all(Person(id=id, name=f"Jürgen {id}") for id in range(1, 5))
            session.commit()
            found = session.query(Person).filter(Person.name.like("j%"))
            last = found.order_by(Person.id.desc())
            for count in (1, 2):
                self.assertEqual([person.id for person in last.limit(count)], [4, 3][:count])
            with self.assertRaisesRegex(sqlalchemy.exc.CompileError, "no OFFSET"):
                last.offset(1).all()
            session.delete(last.first())
            session.commit()
            self.assertEqual(found.count(), 3)

    def test_constants_are_taken_everywhere(self):
        frame = pandas.DataFrame({"id": [1, 2], "name": ["O'Hara", "50% Ann"], "pay": [1.5, 2.5]})
        frame.to_sql("staff", ENGINE, index=False)
        with ENGINE.connect() as connection:
            for number, (statement, results) in enumerate(CONSTANTS):
                for constant, rows in results.items():
                    with self.subTest(statement=number, constant=constant):
                        self.assertEqual(connection.execute(statement(constant)).scalars().all(), rows)
            with self.assertRaisesRegex(sqlalchemy.exc.DBAPIError, "can't be converted"):
                connection.execute(select(PAY * literal("0, name", sqlalchemy.Float)))

    def test_amounts_without_a_declared_size_keep_their_places(self):
        amounts = [decimal.Decimal(text) for text in ("0.45", "19.99", "250000", "0.0000012")]
        for kind in sqlalchemy.Numeric, sqlalchemy.DECIMAL:
            table = sqlalchemy.Table("amounts", sqlalchemy.MetaData(), sqlalchemy.Column("amount", kind))
            table.create(ENGINE)
            with ENGINE.begin() as connection:
                connection.execute(table.insert(), [{"amount": amount} for amount in amounts])
                self.assertEqual(connection.execute(select(table.c.amount)).scalars().all(), amounts)
            table.drop(ENGINE)

    def test_functions_get_the_names_that_they_have_here(self):
        day = literal(datetime.datetime(2024, 2, 29, 13, 5, 9))
        parts = [sqlalchemy.extract(part, day) for part in ("year", "quarter", "month", "day", "doy", "hour")]
        with ENGINE.connect() as connection:
            row = connection.execute(select(*parts, literal(17) % 5, func.coalesce(None, None, 3))).one()
        self.assertEqual(tuple(row), (2024, 1, 2, 29, 60, 13, 2, 3))

    def test_a_lost_connection_is_replaced(self):
        folder = pathlib.Path(os.environ["FOLDER"], "listed")
        subprocess.run([os.environ["SOURCES"] + "/tools/make_data_source",
                        os.environ["LIBRARIES"] + "/libodbcdriver.so", "listed", folder],
                       check=True, stdout=subprocess.DEVNULL)
        configuration = folder / "bremdm.ini"
        configuration.write_text(configuration.read_text().replace("=LFCSV", "=LFDQP"))
        (folder / "data/databases.ini").write_text(
            f"[Database lite]\nConnect=Driver=libsqlite3odbc.so;Database={folder}/lite.db\n")
        sqlite3.connect(folder / "lite.db").execute("CREATE TABLE t (a INTEGER)").connection.close()
        engine = sqlalchemy.create_engine("tabulon://listed")

        def count():
            with engine.connect() as connection:
                return connection.execute(sqlalchemy.text("SELECT COUNT(*) FROM t")).scalar()

        def use_what_the_parent_has():
            with self.assertRaisesRegex(sqlalchemy.exc.DBAPIError, "after the fork"):
                count()
            self.assertEqual(count(), 0)

        self.assertEqual(count(), 0)
        child = multiprocessing.get_context("fork").Process(target=use_what_the_parent_has)
        child.start()
        child.join()
        self.assertEqual(child.exitcode, 0)


report = io.StringIO()
if not unittest.main(exit=False, testRunner=unittest.TextTestRunner(report)).result.wasSuccessful():
    sys.exit(report.getvalue())
