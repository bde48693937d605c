"""The tool at a terminal: prompts, the pager and the question for a password."""
import fcntl
import getpass
import os
import pty
import select
import struct
import subprocess
import termios
import unittest

from installation import PASSWORD, PATIENCE, Installation, library, numbers, tool

PROMPT = "lfcla> "


class Terminal(Installation):
    def start(self, *words, columns=80):
        self.terminal, theirs = pty.openpty()
        self.addCleanup(os.close, self.terminal)
        fcntl.ioctl(theirs, termios.TIOCSWINSZ, struct.pack("4H", 24, columns, 0, 0))
        self.tool = subprocess.Popen([self.program, "-nologo", *words], cwd=self.folder, env=self.environment,
                                     stdin=theirs, stdout=theirs, stderr=theirs, start_new_session=True,
                                     preexec_fn=lambda: fcntl.ioctl(0, termios.TIOCSCTTY, 0))
        os.close(theirs)
        self.addCleanup(self.tool.wait)
        self.addCleanup(self.tool.kill)
        self.type("")

    def type(self, keys, until=PROMPT):
        """Gives what the terminal shows, the echo of the keys included."""
        os.write(self.terminal, keys.encode())
        shown = b""
        while not shown.endswith(until.encode()):
            self.assertTrue(select.select([self.terminal], [], [], PATIENCE / 10)[0], shown)
            shown += os.read(self.terminal, 1 << 16)
        return shown.decode().replace("\r", "")

    def test_missing_arguments_are_asked_for(self):
        self.configure("More=on", "More=off")
        self.start("-d", self.file)
        self.type("sc\n", "Service name: ")
        self.assertIn("\nDataFiles ", self.type(" 'New One' \n", "Service template name: "))
        self.type("DataFiles\n", "Port: ")
        self.assertEqual(self.type("2000\n"), "2000\n" + PROMPT)
        self.assertIn("Attribute name       : DataSourceReadOnly\nAttribute id         : 39\n"
                      "Attribute group      : Security\nAttribute type       : String (max. 4096 characters)\n"
                      f"Allowed values       : No\n{' ' * 23}Select\n",
                      self.type("dsaa 'New One' Default 39\n", "Attribute value: "))
        # The end of the input takes no character with it.
        self.type("Select\x04\x04")
        self.assertIn("DataSourceReadOnly=Select\n", self.file.read_text())
        self.type("sc Other DataFiles\n", "Port: ")
        self.assertEqual(numbers(self.type("1234567890sd Local\n")), [tool(7)])
        self.type("si\n", "Service name: ")
        self.assertEqual(numbers(self.type("\n")), [tool(8)])
        os.write(self.terminal, b"\x04")
        self.assertEqual(self.tool.wait(PATIENCE), 0)

    def test_output_goes_through_the_pager_which_may_be_left_or_missing(self):
        self.start("-d", self.file, columns=30)
        self.assertEqual(self.type("e short\n"), f"e short\nshort\n{PROMPT}")
        self.type("set 'MoreExePath=sed  s/^/$HOME|/'\n")
        self.assertIn("\n$HOME|  Lists the data sources of \n$HOME|  all services.\n", self.type("? dsl\n"))
        self.type("set MoreExePath=true\n")
        self.assertEqual(self.type("petc Local\n") + self.type("peti Local\n"), f"petc Local\n{PROMPT}peti Local\n{PROMPT}")
        self.type("set MoreExePath=no-such-pager\n")
        self.assertEqual(numbers(self.type("sl\n")), [tool(26)])
        self.type("set More=off\n")
        self.assertIn("inactive", self.type("sl\n"))
        # Without a terminal there is no pager.
        self.assertEqual(self.lfcla(input="set MoreExePath=true\ne a\n").stdout, f"{PROMPT * 2}a\n{PROMPT}")

    def test_the_password_is_not_shown_and_the_echo_comes_back(self):
        self.start_agent_that_asks_for_passwords()
        self.start()
        self.type(f"arc {self.address}\n", "User id: ")
        self.type("anna\n", "Password: ")
        shown = self.type("secret\x03")
        self.assertEqual((numbers(shown), "secret" in shown), ([library(45)], False))
        self.assertTrue(termios.tcgetattr(self.terminal)[3] & termios.ECHO)
        self.type(f"arc {self.address} {getpass.getuser()}\n", "Password: ")
        self.assertEqual(self.type(PASSWORD + "\n"), "\n" + PROMPT)
        self.assertIn("Agent  localhost  active", self.type("sl\n"))


unittest.main()
