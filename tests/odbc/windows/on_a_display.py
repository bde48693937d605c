"""on_a_display.py BUILD_FOLDER [TEST...]

The setup sheet and the prompts, on an X server of the test's own with a window manager. The user
is xdotool; the applications are dsnsetup, isql, this Python process and a Qt program.
"""
import ctypes
import os
import signal
import subprocess
import sys
import tempfile
import time
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from unittest import mock

import pyodbc

BUILD = Path(sys.argv.pop(1)).resolve()
SOURCES = Path(__file__).resolve().parents[3]
DRIVER = BUILD / "lib/libodbcdriver.so"
PATIENCE = 90  # seconds, on a machine that may be very busy
SUCCESS, ERROR, NO_DATA = 0, -1, 100
NOPROMPT, COMPLETE = 0, 1
ENVIRONMENT, CONNECTION = 1, 2
SHEET = "Driver Setup"


def run(*command, **options):
    return subprocess.run(command, capture_output=True, text=True, timeout=PATIENCE, **options)


def start(*command, **options):
    process = subprocess.Popen(command, **{"stderr": subprocess.DEVNULL, **options})
    unittest.addModuleCleanup(lambda: (process.terminate(), process.communicate()))
    return process


def until(what, condition):
    deadline = time.monotonic() + PATIENCE
    while not (result := condition()):
        assert time.monotonic() < deadline, f"waited in vain for {what}"
        time.sleep(0.02)
    return result


def setUpModule():
    global folder, host, threads, manager
    folder = Path(unittest.enterModuleContext(tempfile.TemporaryDirectory()))
    host = folder / "bremdm.ini"
    threads = unittest.enterModuleContext(ThreadPoolExecutor())
    for name in "WAYLAND_DISPLAY", "XDG_CURRENT_DESKTOP", "DESKTOP_SESSION", "XDG_SESSION_TYPE":
        os.environ.pop(name, None)
    server = start("Xvfb", "-displayfd", "1", "-noreset", "-screen", "0", "1280x900x24",
                   stdout=subprocess.PIPE, text=True)
    os.environ.update(DISPLAY=":" + server.stdout.readline().strip(), LC_ALL="C.UTF-8",
                      HOME=str(folder), XDG_CONFIG_HOME=str(folder), ODBCSYSINI=str(folder),
                      ODBCINI=str(folder / "user.ini"), PATH=f"{folder}:{os.environ['PATH']}")
    start("openbox", "--startup", f"touch {folder}/managed", stdout=subprocess.DEVNULL)
    until("the window manager", (folder / "managed").exists)

    (folder / "odbcinst.ini").write_text(
        f"[Ours]\nDriver={DRIVER}\nThreading=0\nHelpRootDirectory={BUILD}/share/tabulon/help\n"
        "CaptionLogonDatabase=Who goes there\n")
    (folder / "user.ini").write_text(
        f"[guarded]\nDriver=Ours\nHost={host}\nPort=Local\nServerDataSource=Guarded\n")
    run(SOURCES / "tools/make_data_source", DRIVER, "made", folder, check=True)
    with host.open("a") as file:
        file.write("[DataSource_1]\nServiceName=Local\nDataSourceName=Guarded\n"
                   "DataSourceIPType=LFCSV\nDataSourceIPSchemaPath=data\n"
                   "DataSourceLogonMethod=DBMSLogon(UID,PWD)\n")
    (folder / "xdg-open").write_text(f'#!/bin/sh\necho "$1" >{folder}/new; mv {folder}/new {folder}/opened')
    (folder / "xdg-open").chmod(0o755)
    manager = ctypes.CDLL("libodbc.so.2")


def xdotool(*words):
    return run("xdotool", *map(str, words)).stdout.strip()


def windows(title):
    return xdotool("search", "--onlyvisible", "--name", title).split()


def front(title):
    """Waits until a window with that title has come to the front by itself."""
    return until(title, lambda: (active := xdotool("getactivewindow")) in windows(title)
                 and xdotool("getwindowfocus") == active and active)


def keys(title, *steps):
    """A step is a key, or a text to type when it begins with a quote."""
    front(title)
    for step in steps:
        xdotool(*(("type", "--delay", 1, step[1:]) if step[0] == "'" else ("key", step)))


def acknowledge(title):
    """Presses Return in a window that is a program of its own, and waits for that to end."""
    program = Path("/proc", xdotool("getwindowpid", front(title)))
    xdotool("key", "Return")
    until("the program's end", lambda: not program.exists())


def click(title, x, y, times=1):
    """A negative y counts from the bottom."""
    window = front(title)
    height = int(xdotool("getwindowgeometry", window).rpartition("x")[2])
    xdotool("mousemove", "--window", window, x, y % height, "click", "--repeat", times, 1)


def connect(text, completion=COMPLETE):
    """Gives the return code, and the completed string or else the first diagnostic."""
    environment, connection = ctypes.c_void_p(), ctypes.c_void_p()
    manager.SQLAllocHandle(ENVIRONMENT, None, ctypes.byref(environment))
    manager.SQLSetEnvAttr(environment, 200, ctypes.c_void_p(3), 0)  # the ODBC version
    manager.SQLAllocHandle(CONNECTION, environment, ctypes.byref(connection))
    answer, state = ctypes.create_string_buffer(2000), ctypes.create_string_buffer(6)
    code = ctypes.c_short(manager.SQLDriverConnect(
        connection, None, text.encode(), len(text), answer, len(answer), None, completion)).value
    if code == ERROR:
        manager.SQLGetDiagRec(CONNECTION, connection, 1, state, None, answer, len(answer), None)
    manager.SQLDisconnect(connection)
    manager.SQLFreeHandle(CONNECTION, connection)
    manager.SQLFreeHandle(ENVIRONMENT, environment)
    return code, (state.value + answer.value).decode()


def without_port():
    return f"DRIVER=Ours;Host={host}"


class Setup(unittest.TestCase):
    def test_a_data_source_is_picked_together_tested_saved_and_queried(self):
        setup = start(BUILD / "bin/dsnsetup", "add")
        keys(SHEET, "'picked", "F1")
        until("the help", (folder / "opened").exists)
        page = BUILD / "share/tabulon/help/wwhelp/wwhimpl/api.htm"
        self.assertTrue(page.exists())
        self.assertEqual((folder / "opened").read_text().strip(),
                         page.as_uri() + "?context=devref&topic=localodbcgen&single=true")
        keys(SHEET, "alt+f", "Tab", "space")
        keys("Configuration File", f"'{host}", "Return")
        keys(SHEET, "alt+n", "Tab", "space")
        click("^Services", 40, 20, times=2)
        keys(SHEET, "alt+s", "Tab", "space")
        keys("Service Data Sources", "space", "Return")
        sheet = front(SHEET)
        click(SHEET, 40, -22)  # Test Connect
        until("the result", lambda: front(SHEET) != sheet)
        keys(SHEET, "Return")
        until("the sheet", lambda: front(SHEET) == sheet)
        keys(SHEET, "alt+n", "Return")  # on the button, Return would test again
        self.assertEqual(setup.wait(PATIENCE), 0)
        self.assertIn(f"[picked]\nDriver=Ours\nDescription=\nHost={host}\nPort=Local\n"
                      "ServerDataSource=Default\n", (folder / "user.ini").read_text())
        query = "CREATE TABLE t (a INTEGER)\nINSERT INTO t VALUES (41)\nSELECT a + 1 FROM t\n"
        self.assertEqual(run("isql", "-3", "-b", "-d,", "picked", input=query).stdout, "42\n")

    def test_a_renamed_data_source_still_serves_pyodbc(self):
        setup = start(BUILD / "bin/dsnsetup", "configure", "made")
        keys(SHEET, "ctrl+a", "'renamed", "Return")
        self.assertEqual(setup.wait(PATIENCE), 0)
        self.assertIn("no data source", run(BUILD / "bin/dsnsetup", "configure", "--silent", "made").stderr)
        self.assertNotIn("[made]", (folder / "user.ini").read_text())
        cursor = pyodbc.connect("DSN=renamed", autocommit=True).cursor()
        cursor.execute("CREATE TABLE words (w VARCHAR(20))")
        # A parameter that grows needs the keyword WorkArounds, which the sheet doesn't know.
        cursor.executemany("INSERT INTO words VALUES (?)", [("a",), ("longer",)])
        self.assertEqual(cursor.execute("SELECT MAX(w) FROM words").fetchval(), "longer")

    def test_a_test_may_prompt_and_cancel_saves_nothing(self):
        setup = start(BUILD / "bin/dsnsetup", "add", "unsaved", f"HST={host}",
                      stderr=subprocess.PIPE, text=True)
        sheet = front(SHEET)
        click(SHEET, 40, -22)
        keys("Connect to Service", "Escape")
        until("the result", lambda: front(SHEET) != sheet)
        keys(SHEET, "Return")
        until("the sheet", lambda: front(SHEET) == sheet)
        keys(SHEET, "Escape")
        self.assertEqual((setup.wait(PATIENCE), setup.stderr.read()), (1, "Cancelled by the user.\n"))
        self.assertNotIn("unsaved", (folder / "user.ini").read_text())


class Prompts(unittest.TestCase):
    def test_a_wrong_port_is_told_and_asked_for_again(self):
        call = threads.submit(connect, without_port())
        keys("Connect to Service", "'Wrong", "Return")
        acknowledge("Error")
        acknowledge("Error")
        keys("Connect to Service", "alt+n", "'Local", "Return")
        code, completed = call.result(PATIENCE)
        self.assertEqual(code, SUCCESS, completed)
        self.assertEqual(connect(completed, NOPROMPT)[0], SUCCESS)

        call = threads.submit(connect, without_port() + ";Port=Wrong")
        keys("Error", "Escape")
        self.assertEqual(call.result(PATIENCE)[0], NO_DATA)

    def test_a_logon_is_asked_for(self):
        call = threads.submit(connect, "DSN=guarded")
        keys("Who goes there", "'joe", "Tab", "'se;same", "Return")
        self.assertIn("UID=joe;PWD={se;same}", call.result(PATIENCE)[1])

    def test_the_library_offers_a_prompt_for_a_directory(self):
        block = ctypes.create_string_buffer(142432)  # LogonDialogParams
        call = threads.submit(ctypes.CDLL(BUILD / "lib/liblogondlg.so").DoConnectLDAPDialog, None, block)
        keys("Connect through Directory", "'ldap.test", "Tab", "'389", "Tab", "'cn=survey", "Return")
        self.assertEqual(call.result(PATIENCE), SUCCESS)
        self.assertRegex(block.raw.decode("utf-16-le"), "ldap.test\0+389\0+cn=survey\0")

    def test_two_threads_prompt_at_once(self):
        calls = [threads.submit(connect, without_port()) for _ in range(2)]
        until("two dialogs", lambda: len(windows("Connect to Service")) == 2)
        for left in 1, 0:
            keys("Connect to Service", "'Local", "Return")
            until("one less", lambda: len(windows("Connect to Service")) == left)
        self.assertEqual([call.result(PATIENCE)[0] for call in calls], [SUCCESS, SUCCESS])

    def test_a_qt_program_prompts_and_takes_its_dialog_along_when_it_dies(self):
        theirs = {**os.environ, "QT_QPA_PLATFORM": "offscreen"}
        application = start(BUILD / "bin/qt_application", without_port(), env=theirs)
        keys("Connect to Service", "'Local", "Return")
        self.assertEqual(application.wait(PATIENCE), 0)

        application = start(BUILD / "bin/qt_application", without_port(), env=theirs)
        front("Connect to Service")
        application.kill()
        until("the dialog's end", lambda: not windows("Connect to Service"))

    def test_without_a_dialog_the_call_fails_and_the_application_goes_on(self):
        refusal = r"^HY000.*dialog cannot be created.*Give Host and Port"
        call = threads.submit(connect, without_port())
        os.kill(int(xdotool("getwindowpid", front("Connect to Service"))), signal.SIGKILL)
        self.assertRegex(call.result(PATIENCE)[1], refusal)
        for display in "", "unix:59999":
            with mock.patch.dict(os.environ, DISPLAY=display):
                self.assertRegex(connect(without_port())[1], refusal)
                self.assertRegex(connect("DSN=guarded")[1], "^HY000.*Give UID and PWD")
                self.assertRegex(connect(without_port() + ";Port=Wrong")[1], "Wrong")
                setup = run(BUILD / "bin/dsnsetup", "add")
                self.assertEqual(setup.returncode, 1)
                self.assertRegex(setup.stderr, r"\AThe dialog cannot be created.*\n\Z")
        self.assertEqual(connect(without_port() + ";Port=Local")[0], SUCCESS)


unittest.main()
