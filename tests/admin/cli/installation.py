"""What the tests of lfcla stand on: the tool in a folder of its own, with its own settings, beside a
configuration that has the agent and the service "Local". The environment's BUILD names the build."""
import getpass
import os
import pathlib
import re
import socket
import subprocess
import tempfile
import unittest

BUILD = pathlib.Path(os.environ["BUILD"])
SOURCES = pathlib.Path(__file__).resolve().parents[3]
PATIENCE = 300
PASSWORD = "open-sesame"
needs_clients = unittest.skipIf("thread" in os.environ.get("SANITIZE", ""), "no client can load this driver")

# Where the modules' error numbers begin.
BASES = {"model": 350, "client": 3100, "middleware": 5000, "tool": 5500, "library": 6850}


def tool(number):
    return BASES["tool"] + number


def library(number):
    return BASES["library"] + number


def client(number):
    return BASES["client"] + number


def middleware(number):
    return BASES["middleware"] + number


def model(number):
    return BASES["model"] + number


def numbers(text):
    return [int(number) for number in re.findall(r"\[Lumenforge error (\d+)\]", text)]


class Installation(unittest.TestCase):
    maxDiff = None

    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name).resolve()
        for name in ("bin", "data", "cache", "log", "cacerts"):
            (self.folder / name).mkdir()
        (self.folder / "lib").symlink_to(BUILD / "lib")
        self.program = self.folder / "bin/lfcla"
        self.program.symlink_to(BUILD / "bin/lfcla")
        for name in ("lfcla.ini", "lfcla.inh"):
            (self.folder / "bin" / name).write_text((BUILD / "bin" / name).read_text())
        # A sanitizer's report must not look like the tool's own status 1.
        self.environment = dict(os.environ, ASAN_OPTIONS="exitcode=99", UBSAN_OPTIONS="exitcode=99",
                                ODBCSYSINI=str(self.folder), ODBCINI=str(self.folder / "odbc.ini"),
                                TERM="xterm", TZ="UTC", LC_ALL="C.UTF-8")

        self.file = self.folder / "bremdm.ini"
        self.file.write_text((BUILD / "share/tabulon/bremdm.ini").read_text())
        self.port, self.local_port = self.reserve_port(), self.reserve_port()
        self.address = f"localhost:{self.port}"
        self.offline(f"""set dbg=on
                         dmi localhost "" log log
                         sc Agent Agent {self.port}
                         sc Local DataFiles {self.local_port}""")

    def reserve_port(self, port=0):
        """A port that the system gives to nobody else, and at which a service can still listen."""
        holder = socket.socket()
        self.addCleanup(holder.close)
        holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        holder.bind(("", port))
        return holder.getsockname()[1]

    def configure(self, old, new):
        """Changes the tool's settings."""
        settings = self.folder / "bin/lfcla.ini"
        self.assertIn(old, settings.read_text())
        settings.write_text(settings.read_text().replace(old, new, 1))

    def lfcla(self, *words, **options):
        """Runs the tool, without a terminal."""
        options = {"input": "", "stdout": subprocess.PIPE, **options}
        run = subprocess.run([self.program, "-nologo", *words], cwd=self.folder, env=self.environment,
                             stderr=subprocess.PIPE, text=True, errors="replace", timeout=PATIENCE,
                             start_new_session=True, **options)
        self.assertIn(run.returncode, (0, 1), run.stderr)
        return run

    def script(self, text, *words, **options):
        (self.folder / "script").write_bytes(text if isinstance(text, bytes) else text.encode())
        return self.lfcla(*words, "-i", "script", **options)

    def succeeds(self, text, *words):
        run = self.script(text, *words)
        self.assertEqual((run.returncode, run.stderr), (0, ""))
        return run.stdout

    def offline(self, text):
        return self.succeeds(text, "-d", self.file)

    def remote(self, text):
        return self.succeeds(text, "-r", self.address)

    def check_errors(self, cases, *words):
        """Runs the lines as one script. Each comes with the error numbers that it must give."""
        run = self.script("\n".join(line for line, *_ in cases), *words)
        for place, (line, *expected) in enumerate(cases, 1):
            found = "".join(re.findall(rf"^script: Line {place}:.*\n", run.stderr, re.M))
            self.assertEqual(numbers(found), expected, f"{line}\n{found}")
        return run

    def start_agent(self, **variables):
        """Whatever runs at the end of the test is stopped."""
        agent = subprocess.Popen([BUILD / "bin/lfservice", "-d", self.file], text=True,
                                 env=dict(self.environment, **variables), stdout=subprocess.PIPE)
        self.addCleanup(self.stop_all, agent)
        self.assertEqual(agent.stdout.readline(), f"listening on {self.port}\n")
        return agent

    def start_agent_that_asks_for_passwords(self):
        self.offline("sad Agent ServiceAdminAuthMethods[0]")
        return self.start_agent(LD_PRELOAD=os.environ.get("SANITIZER", "") + " libpam_wrapper.so", **self.know_password())

    def know_password(self):
        """PAM is the real one; pam_wrapper, which must be preloaded, makes it read a service file of the test's own."""
        for name in ("pam", "accounts"):
            (self.folder / name).mkdir()
        (self.folder / "accounts" / getpass.getuser()).write_text("good:" + PASSWORD)
        (self.folder / "pam/other").write_text("")
        (self.folder / "pam/authoslogon").write_text("".join(
            f"{kind} required {BUILD}/lib/libpam_test_accounts.so {self.folder}/accounts\n" for kind in ("auth", "account")))
        return {"PAM_WRAPPER": "1", "PAM_WRAPPER_SERVICE_DIR": str(self.folder / "pam"),
                "PAM_WRAPPER_DISABLE_DEEPBIND": "1", "UID_WRAPPER_DISABLE_DEEPBIND": "1"}

    def stop_all(self, agent):
        self.lfcla("-d", self.file, "sst", "all")
        agent.kill()
        agent.wait()
        agent.stdout.close()

    def make_certificate(self):
        """For "localhost", in cacerts/own.pem and key.pem. The tool trusts it."""
        subprocess.run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=test "
                       "-addext subjectAltName=DNS:localhost -keyout key.pem -out cacerts/own.pem".split(),
                       cwd=self.folder, check=True, capture_output=True)
        (self.folder / "cacerts/certs.ini").write_text("[Certificates]\nOwn=own.pem\n")

    def client_environment(self):
        """For an ODBC application, with the data source "test" on the service "Local"."""
        (self.folder / "odbc.ini").write_text(
            f"[test]\nDriver={BUILD}/lib/libodbcdriver.so\nHost={self.file}\nPort=Local\n")
        sanitizer = os.environ.get("SANITIZER")
        preload = {"LD_PRELOAD": f"{sanitizer} libstdc++.so.6", "ASAN_OPTIONS": "detect_leaks=0"}
        return dict(self.environment, **(preload if sanitizer else {}))
