"""Qt 5 or 6, as the argument says, with its plug-in QODBC: a table model that lists, finds and
edits rows."""

import os
import sys

if sys.argv[1] == "5":
    from PyQt5.QtCore import QCoreApplication, QDateTime
    from PyQt5.QtSql import QSqlDatabase, QSqlQuery, QSqlTableModel
else:
    from PyQt6.QtCore import QCoreApplication, QDateTime
    from PyQt6.QtSql import QSqlDatabase, QSqlQuery, QSqlTableModel

application = QCoreApplication([])


def expect(got, expected, context=None):
    assert got == expected, (got, context and context.lastError().text())


db = QSqlDatabase.addDatabase("QODBC")
db.setDatabaseName("test")
expect(db.open(), True, db)
expect(QSqlQuery(db).exec("CREATE TABLE people (id INTEGER PRIMARY KEY, pay NUMERIC(9,2), "
                          "seen TIMESTAMP, name VARCHAR(40))"), True, db)
expect(db.tables(), ["people"])
expect(db.primaryIndex("people").fieldName(0), "id")
expect([db.record("people").fieldName(i) for i in range(4)], ["id", "pay", "seen", "name"])

seen = QDateTime.fromString("2024-02-29T13:05:09.250", "yyyy-MM-ddThh:mm:ss.zzz")
insert = QSqlQuery(db)
insert.prepare("INSERT INTO people VALUES (?, ?, ?, ?)")
people = [[1, 9999999.99, seen, "Søren 佐藤 😀"], [2, 9999999.99, QDateTime(), "Ulm"]]
for row in people:
    for position, value in enumerate(row):
        insert.bindValue(position, value)
    expect(insert.exec(), True, insert)

model = QSqlTableModel(None, db)
model.setTable("people")


def rows(condition):
    model.setFilter(condition)
    expect(model.select(), True, model)
    return [[model.record(row).value(column) for column in range(4)]
            for row in range(model.rowCount())]


expect(rows(""), people)
expect(rows("name = 'Ulm'")[0][0], 2)
expect(model.setData(model.index(0, 3), "Köln"), True, model)
expect(model.submitAll(), True, model)
expect(rows("name = 'Köln'")[0][0], 2)

expect(model.setData(model.index(0, 3), ""), True, model)  # as a form with an empty field does
expect(model.submitAll(), True, model)
expect(len(rows("name IS NULL")), 1)

total = QSqlQuery("SELECT SUM(pay) FROM people", db)
expect(total.next(), True, total)
expect(total.value(0), 19999999.98)
os._exit(0)  # Qt warns about a connection that is still in use
