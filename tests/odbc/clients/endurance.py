"""Through ODBC no acknowledged row is lost, to a kill or to other writers, and long use leaves
memory and descriptors flat."""

import concurrent.futures
import os
import random
import signal
import time

import pyodbc

pyodbc.pooling = False


def connect():
    return pyodbc.connect("DSN=test", autocommit=True)


def run(sql):
    with connect() as connection:
        cursor = connection.execute(sql)
        return [tuple(row) for row in cursor] if cursor.description else None


def in_child(work):
    child = os.fork()
    if child == 0:
        status = 1
        try:
            work()
            status = 0
        finally:
            os._exit(status)
    return child


def killed_writers_lose_nothing():
    run("CREATE TABLE kills (round INTEGER, step INTEGER, note VARCHAR(9))")
    acknowledged = set()
    for round_ in range(100):
        reading, writing = os.pipe()

        def write():
            cursor = connect().cursor()
            for step in range(10**6):
                cursor.execute("INSERT INTO kills VALUES (?, ?, 'new')", round_, step)
                os.write(writing, b".")
                if step % 10 == 9:
                    cursor.execute("UPDATE kills SET note = 'old' WHERE step = ?", step)

        child = in_child(write)
        os.close(writing)
        with open(reading, "rb") as pipe:
            steps = len(pipe.read(1))
            time.sleep(random.uniform(0, 0.02))
            os.kill(child, signal.SIGKILL)
            assert os.waitpid(child, 0)[1] == signal.SIGKILL
            steps += len(pipe.read())
        acknowledged |= {(round_, step) for step in range(steps)}
    rows = run("SELECT round, step FROM kills WHERE note IN ('new', 'old')")
    assert len(rows) == len(set(rows)) == run("SELECT COUNT(*) FROM kills")[0][0]
    assert acknowledged <= set(rows)


def writers_side_by_side_lose_nothing():
    run("CREATE TABLE shared (writer INTEGER, total INTEGER)")
    run("INSERT INTO shared VALUES (-1, 0)")

    def write(writer):
        cursor = connect().cursor()
        for _ in range(50):
            cursor.execute("INSERT INTO shared VALUES (?, 1)", writer)
            cursor.execute("UPDATE shared SET total = total + 1 WHERE writer = -1")

    children = [in_child(lambda: write(writer)) for writer in range(4)]
    with concurrent.futures.ThreadPoolExecutor(8) as threads:
        list(threads.map(write, range(4, 12)))
    assert all(os.waitpid(child, 0)[1] == 0 for child in children)
    assert run("SELECT writer, SUM(total) FROM shared GROUP BY writer") == (
        [(-1, 600)] + [(writer, 50) for writer in range(12)])


def stays_flat(work, times):
    def in_use():
        with open("/proc/self/statm") as sizes:
            kilobytes = int(sizes.read().split()[1]) * os.sysconf("SC_PAGESIZE") // 1024
        return kilobytes, len(os.listdir("/proc/self/fd"))

    for i in range(times // 10):
        work(i)
    before = in_use()
    for i in range(times):
        work(i)
    after = in_use()
    assert after[0] - before[0] < 1024 and after[1] == before[1], (times, before, after)


killed_writers_lose_nothing()
writers_side_by_side_lose_nothing()
run("CREATE TABLE small (id INTEGER, name VARCHAR(9))")
run("INSERT INTO small VALUES ((0, 'a'), (1, 'b'))")
stays_flat(lambda i: run("SELECT * FROM small"), 1000)
cursor = connect().cursor()
stays_flat(lambda i: cursor.execute("SELECT * FROM small WHERE id = ?", i % 2).fetchall(), 100_000)
stays_flat(lambda i: cursor.execute(f"SELECT * FROM small WHERE id = {i}").fetchall(), 20_000)
