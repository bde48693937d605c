"""Reads the files of the test WideFilesReachPython. Prints nothing unless something is wrong."""
import datetime
import sys

import pyodbc

db = pyodbc.connect(sys.argv[1])
row = db.execute("SELECT name, age, interviewed FROM respondents WHERE id = ?", 6).fetchone()
assert tuple(row) == ("José Núñez", None, datetime.date(2024, 3, 7)), row
assert [c.remarks for c in db.cursor().columns("answers", column="transport")] == [
    "How do you get to work?"
]
assert db.execute("SELECT essay FROM wide").fetchval() == "語" * 10922 + "!"
row = db.execute("SELECT * FROM wide").fetchone()
assert len(row) == 5000 and row.q4999 == 4999
