"""The example of a dialect for SQLAlchemy, with pandas and with SQLAlchemy's own classes."""

import datetime
import io
import os
import sys
import unittest

import pandas
import sqlalchemy
from sqlalchemy import orm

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


report = io.StringIO()
if not unittest.main(exit=False, testRunner=unittest.TextTestRunner(report)).result.wasSuccessful():
    sys.exit(report.getvalue())
