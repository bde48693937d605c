"""Everyday calculations with money on our store, in PostgreSQL and in MariaDB, held against exact fractions. Each
formula is SQL and Python alike."""
import collections
import configparser
import itertools
import random
import re
import unittest
from decimal import Decimal
from fractions import Fraction

import pyodbc

FORMULAS = [
    "net * 1.19", "net / 1.19", "net - net / 1.19", "net * (1 + rate / 100)", "net / (1 + rate / 100)",  # VAT
    "net * (1 - rate / 100)", "net * (100 - rate) * 0.01", "net - net * rate / 100",                     # discounts
    "net * rate / 100 * days / 365", "net * (rate / 1200)",                                              # interest
    "net * (1 + rate / 100 / 12)", "net * (1 + 0.045 / 12)",
    "net / days", "net / total", "net / total * 100", "people / 100000", "net * people / 100000"]        # shares
WITH_PARAMETER = ["net * (1 + ? / 100)", "net * (100 - ?) * 0.01", "net * ? / 1200", "net + ? / 12", "net / ?",
                  "days / ?", "? / 100", "?"]
VALUES = ["20", "7", "12.5", "7.4", "118.9881", "19.995", "2.675"]
KINDS = {int: VALUES[:2], Decimal: VALUES, float: VALUES, str: VALUES}
COLUMNS = {"net": 2, "rate": 1, "total": 2, "people": 0, "days": None}  # the last is an INTEGER
# Where the columns lie: the data source, the tables' schema, and the type of the amounts.
SITES = {"store": ("notes", "", "NUMERIC"), "store, DECIMAL": ("notes", "", "DECIMAL"),
         "notes": ("all", "notes.", "NUMERIC"), "pg": ("all", "pg.", "NUMERIC"), "maria": ("all", "maria.", "NUMERIC")}


def rounded(number, places=2):
    """Half away from zero."""
    whole = int(abs(Fraction(number)) * 10 ** places + Fraction(1, 2))
    return Decimal(whole if number >= 0 else -whole).scaleb(-places)


def exact(formula, row, parameter=None):
    python = re.sub(r"[\d.]+", r"Fraction('\g<0>')", formula).replace("?", "parameter")
    return eval(python, {"Fraction": Fraction, "parameter": parameter, **row})


def made_rows():
    yield 100, Decimal("12.5"), 400, 99600, 30
    draw = random.Random(1)
    for _ in range(40):
        cents = draw.choice([draw.randint(1, 99999), draw.randint(-9999, 9999), draw.randint(10**7, 10**9)])
        yield (Decimal(cents) / 100, Decimal(draw.choice(["0", "1", "2.5", "4.1", "7.4", "12.5", "19"])),
               Decimal(draw.randint(100, 10**8)) / 100, draw.randint(1, 10**6), draw.randint(1, 365))


ROWS = {id: dict(zip(COLUMNS, map(Fraction, row))) for id, row in enumerate(made_rows(), 1)}


class Amounts(unittest.TestCase):
    def sites(self):
        """Each with a cursor, its table of bills, and the type of the amounts there."""
        databases = configparser.ConfigParser(interpolation=None)
        databases.read("databases.ini")
        for site, (source, schema, type) in SITES.items():
            columns = ", ".join(f"{name} " + ("INTEGER" if scale is None else f"{type}(12, {scale})")
                                for name, scale in COLUMNS.items())
            owner = pyodbc.connect(databases[f"Database {site if schema else source}"]["Connect"], autocommit=True)
            owner.execute(f"CREATE TABLE bills (id INTEGER, {columns}, result {type}(14, 2))")
            connection = pyodbc.connect("DSN=" + source, autocommit=True)
            cursor = connection.cursor()
            cursor.executemany(f"INSERT INTO {schema}bills (id, {', '.join(COLUMNS)}) VALUES (?, ?, ?, ?, ?, ?)",
                               [(id, *row) for id, row in enumerate(made_rows(), 1)])
            yield site, cursor, schema + "bills", type
            connection.close()
            owner.execute("DROP TABLE bills")
            owner.close()

    def check(self, what, cursor, sql, expected, *parameters):
        """Finds pairs of a key and a number, which must be right to the last place of their column."""
        with self.subTest(what):
            rows = cursor.execute(sql, *parameters).fetchall()
            places = cursor.description[1][5] or 0
            found = {key: rounded(number, places) for key, number in rows}
            expected = {key: rounded(number, places) for key, number in expected.items()}
            wrong = [f"{key}: {found.get(key)}, not {expected.get(key)}"
                     for key in {**found, **expected} if found.get(key) != expected.get(key)]
            self.assertFalse(wrong, f"{len(wrong)} of {len(expected)}")

    def test_columns(self):
        for site, cursor, table, type in self.sites():
            for formula in FORMULAS:
                amounts = {id: exact(formula, row) for id, row in ROWS.items()}
                groups = collections.defaultdict(list)
                for id, row in ROWS.items():
                    groups[row["rate"]].append(amounts[id])
                least = rounded(amounts[1])
                for way, sql, expected in (
                        ("selected", f"SELECT id, {formula} FROM {table}", amounts),
                        ("cast", f"SELECT id, CAST({formula} AS {type}(14, 2)) FROM {table}", amounts),
                        ("compared", f"SELECT id, 1 FROM {table} WHERE {formula} >= {least}",
                         {id: 1 for id, amount in amounts.items() if amount >= least}),
                        ("summed", f"SELECT rate, SUM({formula}) FROM {table} GROUP BY rate",
                         {rate: sum(group) for rate, group in groups.items()}),
                        ("averaged", f"SELECT rate, AVG({formula}) FROM {table} GROUP BY rate",
                         {rate: sum(group) / len(group) for rate, group in groups.items()})):
                    self.check(f"{site}: {formula} {way}", cursor, sql, expected)
                cursor.execute(f"INSERT INTO {table} (id, result) SELECT 0 - id, {formula} FROM {table}")
                self.check(f"{site}: {formula} stored", cursor, f"SELECT 0 - id, result FROM {table} WHERE id < 0", amounts)
                cursor.execute(f"DELETE FROM {table} WHERE id < 0")

    def test_parameters(self):
        for site, cursor, table, _ in self.sites():
            for formula, (kind, values) in itertools.product(WITH_PARAMETER, KINDS.items()):
                name = f"{site}: {formula} with {kind.__name__}"
                for value in values:
                    amounts = {id: exact(formula, row, Fraction(value)) for id, row in ROWS.items()}
                    least = rounded(amounts[1])
                    self.check(f"{name} {value}, compared", cursor, f"SELECT id, 1 FROM {table} WHERE {formula} >= {least}",
                               {id: 1 for id, amount in amounts.items() if amount >= least}, kind(value))

                if re.search(r"(net|days|\* \?) /", formula) and "." in table:
                    continue  # an UPDATE of another database can't divide a column
                sets = {id: values[id % len(values)] for id in ROWS}
                for cursor.fast_executemany in (False, True):
                    if (formula, kind, cursor.fast_executemany) == ("?", Decimal, True):
                        continue  # pyodbc refuses one with more places than its column
                    cursor.executemany(f"UPDATE {table} SET result = {formula} WHERE id = ?",
                                       [(kind(value), id) for id, value in sets.items()])
                    self.check(f"{name}, stored {'as an array' if cursor.fast_executemany else 'one by one'}", cursor,
                               f"SELECT id, result FROM {table}",
                               {id: exact(formula, ROWS[id], Fraction(value)) for id, value in sets.items()})


unittest.main()
