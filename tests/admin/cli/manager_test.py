"""Against a real manager: logging on, running services and their sessions, and a manager that fails."""
import getpass
import os
import random
import re
import select
import shutil
import signal
import socket
import subprocess
import threading
import time
import unittest

from installation import PASSWORD, PATIENCE, Installation, library, middleware, needs_clients, numbers, tool

# Passes on what reaches a port of its own, and prints that.
RELAY = """
import socket, sys, threading
def copy(source, target):
    while data := source.recv(65536):
        target.sendall(data)
    target.shutdown(socket.SHUT_WR)
listener = socket.create_server(("127.0.0.1", 0))
print(listener.getsockname()[1], flush=True)
while True:
    ends = listener.accept()[0], socket.create_connection(("127.0.0.1", int(sys.argv[1])))
    for source, target in ends, ends[::-1]:
        threading.Thread(target=copy, args=(source, target), daemon=True).start()
"""

# Keeps a statement open until it reads a line, and then says whether its connection still works.
APPLICATION = """
import pyodbc
connection = pyodbc.connect("DSN=test", autocommit=True)
connection.execute("CREATE TABLE t (a INTEGER)")
connection.execute("INSERT INTO t VALUES (1)")
cursor = connection.execute("SELECT a FROM t")
print(len(cursor.fetchmany(1)), flush=True)
input()
try:
    connection.execute("SELECT a FROM t")
except pyodbc.Error as error:
    print(error.args[0])
"""


class Proxy:
    """Stands between the tool and the agent. `alter(data, is_reply)` gives what is passed on."""

    def __init__(self, test, alter):
        self.target, self.alter = test.port, alter
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.address = f"127.0.0.1:{self.listener.getsockname()[1]}"
        test.addCleanup(self.listener.close)
        threading.Thread(target=self.serve, daemon=True).start()

    def serve(self):
        while self.listener.fileno() >= 0:
            try:
                with self.listener.accept()[0] as near, socket.create_connection(("127.0.0.1", self.target)) as far:
                    self.relay(near, far)
            except OSError:
                pass

    def relay(self, near, far):
        # A damaged length can leave both sides waiting, which is ended after a while.
        while ready := select.select([near, far], [], [], 5)[0]:
            if not (data := ready[0].recv(1 << 20)):
                return
            (near if ready[0] is far else far).sendall(self.alter(data, ready[0] is far))


class Manager(Installation):
    def wait_for(self, run, text, pattern):
        """A service hears of an application's doings a moment later."""
        deadline = time.time() + PATIENCE / 10
        while not (found := re.search(pattern, output := run(text))):
            self.assertLess(time.time(), deadline, f"no {pattern} in\n{output}")
            time.sleep(0.05)
        return found

    def watch_a_service(self, run, agent, settings=""):
        run(f"sd Local\nsc Local DataFiles {self.local_port}\n{settings}\npmc Local\npetc Local\nss Local")
        application = subprocess.Popen(["/usr/bin/python3", "-c", APPLICATION], env=self.client_environment(),
                                       stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.addCleanup(application.communicate)
        self.addCleanup(application.kill)
        self.assertEqual(application.stdout.readline(), "1\n")

        session = self.wait_for(run, "sai Local", r"  affected rows: 1\n(?s:.*)\n  (\d+) +Database +localhost")[1]
        self.wait_for(run, f"sesi Local {session}", r"client API: ODBC(?s:.*)\n  \d+ +SELECT a FROM t +0 +1 +\n")
        self.wait_for(run, "set dbg=on\nml Local", r"^\+--root\n  \+--Services\n    \|  Reference count: 1\n    \+--Local\n")
        run(f"sadll Local warnings=on\nsesdll Local {session} info=on")
        self.wait_for(run, "sadll Local", "warnings +on +\ninformationals +off")
        run(f"sess Local {session}")
        self.assertEqual(application.communicate("\n")[0], "08S01\n")
        self.wait_for(run, "el Local stmt details", "Statement: SELECT a FROM t")
        self.wait_for(run, "el Local sess details", rf"SessionId: {session}\n.*\n    ServiceLogging: (9|13)\n")
        run("ee Local deltxt events.csv\nee Local rxml events.xml\nee Local vxml valid.xml")
        for name in ("events.csv", "events.xml", "valid.xml"):
            self.assertIn("SELECT a FROM t", (self.folder / name).read_text())

        self.assertNotIn("ServiceList", run("sst ALL\nhelp"))
        self.assertEqual(agent.wait(PATIENCE), 0)
        self.assertEqual(self.offline("sl").count("inactive"), 2)

    @needs_clients
    def test_a_service_is_made_started_and_watched_as_the_own_account(self):
        self.watch_a_service(self.remote, self.start_agent())

    @needs_clients
    def test_the_same_with_a_password_for_a_service_that_the_agent_watches(self):
        self.watch_a_service(lambda text: self.succeeds(f"arc {self.address} {getpass.getuser()} {PASSWORD}\n{text}"),
                             self.start_agent_that_asks_for_passwords(), "saa Local 53 Process/Connection")

    def test_running_services_refuse_with_a_reason(self):
        self.start_agent()
        self.check_errors([
            ("sai Local", library(27)), ("el Local", library(37)), ("petc Local",), ("ss Local",),
            ("ss Local", library(52)), ("sd Local", library(18)), ("sai Local", library(27)), ("pmc Local no",),
            ("pme Local session disable",), ("sst Local",), ("ss Local",), ("sesi Local 1", library(63)),
            ("pme Local enable",), ("sst Local",), ("ss Local",), ("sess Local 999", library(42)),
            # Somebody else starts it again.
            ("!bin/lfcla -d bremdm.ini sst Local && bin/lfcla -d bremdm.ini ss Local",), ("sai Local",),
            ("sesi Local x", tool(13)), ("sesi Local 9999999999", tool(22)),
            # Reading a trace of packets makes it grow.
            ("pete Local net enable",), ("sst Local",), ("ss Local",), ("el Local offset=begin",),
            ("sst Agent",), ("sl", tool(9))], "-r", self.address)

    def test_stopping_all_passes_over_no_service_and_ends_one_that_hangs(self):
        agent = self.start_agent()
        self.offline("sad Local ServiceType\nss Local")
        agent.send_signal(signal.SIGSTOP)
        self.offline("sst all")
        self.assertEqual(agent.wait(PATIENCE), -signal.SIGKILL)
        self.check_errors([("sst Local", library(53))], "-d", self.file)

    def test_a_service_with_the_name_of_a_word_is_meant_in_quotes(self):
        self.file.write_text(self.file.read_text().replace("=Local", "=all"))
        self.start_agent()
        self.remote("saa all ServiceUserACL anna\nss all\nsst 'all'")
        self.assertRegex(self.remote("sl"), "Agent .* active(.|\n)*all .* inactive")
        self.file.write_text(self.file.read_text().replace("=all", "=Error"))
        self.check_errors([("el 'Error'", library(37)), ("el Error", library(37)), ("el Error Absent", library(15)),
                           ("sst 'all'",)], "-r", self.address)
        self.assertEqual(self.offline("sl").count("inactive"), 2)

    def test_an_ipv6_address_reaches_the_services_too(self):
        try:
            socket.create_server(("::1", 0), family=socket.AF_INET6).close()
        except OSError:
            self.skipTest("this machine has no IPv6")
        self.offline(f"sar Agent 24 tcp://::1.{self.port}\nsar Local 24 tcp://::1.{self.local_port}\npmc Local no\nsr Local")
        self.start_agent()
        self.assertIn("Administration      ::1", self.succeeds("sai Local", "-r", f"::1:{self.port}"))

    def test_a_password_shows_nowhere(self):
        self.configure("Logging=0", "Logging=3")
        self.offline("pmc Local no\nsr Local")
        self.start_agent_that_asks_for_passwords()
        user, logon = getpass.getuser(), f"arc {self.address} {getpass.getuser()}"
        run = self.check_errors([
            ("set echo=on",), (f"arc {self.address} {PASSWORD}",), ("sai Local",), (f"{logon} '{PASSWORD}' # mine",),
            ("set echo=off",), (f"dsaa Local Default 290 PWD={PASSWORD}",), (f"{logon} {PASSWORD} more", tool(31), library(45)),
            (logon, tool(37), library(45)), (f"{logon} {PASSWORD * 30}", library(45))], "-uid", user)
        self.assertIn(f"arc {self.address} *****\n", run.stdout)
        self.assertIn(f"{logon} *****\n", run.stdout)
        started = time.time()
        wrong = self.lfcla(*logon.split(), PASSWORD + "!")
        self.assertEqual((wrong.returncode, numbers(wrong.stderr)[-1]), (1, library(3)))
        self.assertGreaterEqual(time.time() - started, 3)
        # The shell can see the tool's arguments, and has no connection of it.
        shell = self.script("!cat /proc/$PPID/cmdline; ls -l /proc/$$/fd", "-r", self.address, "-pwd", PASSWORD,
                            input=user)
        self.assertRegex(shell.stdout, "^User id: .*lfcla\0")
        self.assertNotIn("socket", shell.stdout)
        log = (self.folder / "bin/cvxxxxxx.log").read_text()
        self.assertIn("CCLA: CMD: dsaa\nCCLA: ARG: Local\nCCLA: ARG: Default\nCCLA: ARG: 290\nCCLA: ARG: *****\n", log)
        self.assertNotIn(PASSWORD, run.stdout + run.stderr + wrong.stderr + shell.stdout + shell.stderr + log)

    @unittest.skipIf(os.geteuid(), "only root can let another account listen")
    def test_who_has_taken_the_port_of_a_manager_gets_no_password(self):
        self.start_agent_that_asks_for_passwords()
        relay = subprocess.Popen(["/usr/bin/python3", "-c", RELAY, str(self.port)], cwd="/", user="nobody", text=True,
                                 stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(relay.communicate)
        self.addCleanup(relay.kill)
        logon = f"localhost:{relay.stdout.readline().strip()} {getpass.getuser()} {PASSWORD}"
        self.check_errors([(f"arc {logon}", middleware(351), library(3))])
        # Unless the settings say that the service runs as that account.
        shutil.chown(self.file, "nobody")
        self.configure(";BREMDM=/var/lib/tabulon/bremdm.ini", f"BREMDM={self.file}")
        self.check_errors([(f"arc {logon}",)])

    def test_a_password_for_tls_is_not_sent_without_it(self):
        self.make_certificate()
        self.offline("pmc Local no\nsr Local\nsaa Agent 207 yes\nsaa Agent 208 cacerts/own.pem\nsaa Agent 209 key.pem")
        self.start_agent_that_asks_for_passwords()
        self.check_errors([(f"asrc {self.address} {getpass.getuser()} {PASSWORD}",), ("sai Local", library(69), library(27)),
                           ("sst Local",), ("saa Local 207 yes",), ("saa Local 208 cacerts/own.pem",),
                           ("saa Local 209 key.pem",), ("ss Local",), ("sai Local",)])

    def test_a_manager_that_is_killed_fails_the_command_and_no_more(self):
        def kill_at(word):
            def alter(data, _):
                if word in data:
                    agent.kill()
                    agent.wait()
                return data
            return alter

        before = self.file.read_text()
        agent = self.start_agent()
        run = self.script(f"arc {Proxy(self, kill_at(b'CreateCounter')).address}\npmc Local\naoc bremdm.ini\npmi Local")
        self.assertRegex(run.stderr, rf"^(script: Line 2:.*\n)+script: Line 4:.*{library(54)}.*\n$")
        self.assertEqual(self.file.read_text(), before)

        agent = self.start_agent()
        run = self.lfcla("-r", Proxy(self, kill_at(b"BRADM_API")).address, "sst", "all")
        self.assertEqual((run.returncode, numbers(run.stderr).count(library(19))), (1, 2))

    def test_damaged_replies_give_errors(self):
        chance, header = random.Random(1), 40

        def damage(data, is_reply):
            data = bytearray(data)
            if is_reply and len(data) > header and chance.random() < 0.12:
                for _ in range(chance.randint(1, 3)):
                    data[chance.randrange(header, len(data))] = chance.choice([0, 1, 0x7F, 0xFF, chance.randrange(256)])
            return data

        self.offline("saa Local 53 Process/Connection\npmc Local no\npetc Local\nsr Local")
        self.start_agent()
        reading = f"arc {Proxy(self, damage).address}\nsl\nsi Local\npmi Local\npeti Local\nsai Local\nml Local\n" \
                  "sadll Local\nel Local details withbar\nai 76\ndmv\n"
        run = self.script(reading * 60 + "e survived", "-dbg")
        self.assertTrue(run.stdout.endswith("survived\n"))
        self.assertIn("Active Sessions", run.stdout)
        self.assertGreater(len(set(numbers(run.stderr))), 3)


unittest.main()
