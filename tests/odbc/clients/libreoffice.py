"""LibreOffice without a window, through its sdbc:odbc: address."""

import os
import subprocess
import time

import uno
from com.sun.star.beans import PropertyValue
from com.sun.star.connection import NoConnectException
from com.sun.star.sdbc import DataType, SQLException
from com.sun.star.util import Date, DateTime


def desktop_context(pipe):
    local = uno.getComponentContext()
    resolver = local.ServiceManager.createInstanceWithContext(
        "com.sun.star.bridge.UnoUrlResolver", local)
    for _ in range(600):
        try:
            return resolver.resolve(f"uno:{pipe};urp;StarOffice.ComponentContext")
        except NoConnectException:
            time.sleep(0.1)
    raise TimeoutError("LibreOffice did not start")


def expect(result, columns, expected):
    rows = []
    while result.next():
        texts = [(result.getString(column), result.wasNull()) for column in columns]
        rows.append([None if null else text for text, null in texts])
    assert rows == expected, rows


def work(db):
    # Its windows let nobody change the tables of a connection that they take for read-only.
    assert not db.getMetaData().isReadOnly()
    # Its query designer offers set functions only then, and else changes those that are typed.
    assert db.getMetaData().supportsCoreSQLGrammar()
    db.createStatement().executeUpdate("CREATE TABLE people (id INTEGER, score FLOAT, "
                                       "pay NUMERIC(9,2), born DATE, seen TIMESTAMP, name VARCHAR(40))")
    insert = db.prepareStatement("INSERT INTO people VALUES (?, ?, ?, ?, ?, ?)")
    insert.setInt(1, 1)
    insert.setDouble(2, 123456789.125)
    insert.setObjectWithInfo(3, "1234567.89", DataType.NUMERIC, 2)
    insert.setDate(4, Date(31, 12, 1899))
    insert.setTimestamp(5, DateTime(0, 9, 5, 13, 29, 2, 2024, False))
    insert.setString(6, "Søren 佐藤")
    insert.executeUpdate()
    insert.setInt(1, 2)
    for number, kind in enumerate(("DOUBLE", "NUMERIC", "DATE", "TIMESTAMP", "VARCHAR"), 2):
        insert.setNull(number, getattr(DataType, kind))
    insert.executeUpdate()

    expect(db.createStatement().executeQuery("SELECT * FROM people"), range(1, 7),
           [["1", "123456789.125", "1234567.89", "1899-12-31", "2024-02-29 13:05:09.000000000", "Søren 佐藤"],
            ["2"] + [None] * 5])
    expect(db.createStatement().executeQuery("SELECT id FROM people WHERE name = 'Søren 佐藤'"), [1],
           [["1"]])
    # A form would cut a text to as many UTF-16 units, also one that it has only read.
    statement = db.createStatement()
    names = statement.executeQuery("SELECT name FROM people")  # it ends with either variable
    assert names.getMetaData().getPrecision(1) == 0
    # A sum has more digits than its column.
    expect(db.createStatement().executeQuery(
        "SELECT SUM(p.pay) FROM people p, people a, people b, people c, people d"), [1], [["19753086.24"]])
    expect(db.createStatement().executeQuery(
        "SELECT IFNULL(pay, 0), ROUND(CAST(pay AS DECIMAL(9,2)) * 1.19, 2), ROUND(pay, -1) FROM people WHERE id = 1"),
           (1, 2, 3), [["1234567.89", "1469135.79", "1234570"]])
    expect(db.getMetaData().getTables(None, "%", "%", ("TABLE",)), [3], [["people"]])
    # A parameter is declared with the size of its text, which is 0 for an empty one.
    db.createStatement().executeUpdate("CREATE TABLE prices (price NUMERIC(8,2), note VARCHAR(20))")
    insert = db.prepareStatement("INSERT INTO prices VALUES (?, ?)")
    for price, note in ("12", ""), ("3.3333", "a"), ("123456", "abcdef"):
        insert.setObjectWithInfo(1, price, DataType.NUMERIC, 2)
        insert.setString(2, note)
        insert.executeUpdate()
    expect(db.createStatement().executeQuery("SELECT * FROM prices"), (1, 2),
           [["12.00", None], ["3.33", "a"], ["123456.00", "abcdef"]])
    db.createStatement().executeUpdate("DROP TABLE prices")
    expect(db.getMetaData().getColumns(None, "%", "people", "s%"), [4], [["score"], ["seen"]])
    try:
        db.createStatement().executeQuery("SELECT * FROM nowhere")
        raise AssertionError("no error")
    except SQLException as error:
        assert error.SQLState == "42S02" and "Base table:nowhere not found" in error.Message, error
    db.close()


pipe = f"pipe,name=tabulon{os.getpid()}"
office = subprocess.Popen(
    ["soffice", "--headless", "--norestore", f"--accept={pipe};urp",
     f"-env:UserInstallation=file://{os.environ['FOLDER']}/profile"],
    stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
try:
    context = desktop_context(pipe)
    manager = context.ServiceManager.createInstanceWithContext(
        "com.sun.star.sdbc.DriverManager", context)
    # Unless told otherwise, LibreOffice sends and reads text as Windows-1252.
    character_set = PropertyValue(Name="CharSet", Value="UTF-8")
    work(manager.getConnectionWithInfo("sdbc:odbc:test", (character_set,)))
finally:
    os.killpg(office.pid, 9)
    office.wait()
# Python's own end would sometimes crash in the bridge to the office that has gone.
os._exit(0)
