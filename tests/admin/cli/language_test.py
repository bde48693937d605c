"""The tool itself: options, input modes, words, settings, help, the shell and exit statuses."""
import os
import random
import re
import subprocess
import unittest

from installation import BUILD, Installation, client, library, model, numbers, tool


class Language(Installation):
    def test_options_that_cannot_be_used_end_the_start(self):
        for words, *expected in [
                (["-x"], tool(28)), (["-I", "a"], tool(28)), (["-i"], tool(28)),
                (["-l", "/r", "a:1"], tool(28)), (["-d", "a", "-d", "a"], tool(28)),
                (["-i", "missing"], tool(6)), (["-i", "bin"], tool(6)), (["-o", "no/where", "a"], tool(6)),
                (["-o", "out"], tool(27)), (["-m", "missing.so"], tool(2)), (["-l"], library(48)),
                (["-d", "missing", "a"], model(27), client(10), library(3)),
                (["-h", "missing", "? sl"], tool(6))]:
            run = self.lfcla(*words)
            self.assertEqual((run.returncode, numbers(run.stderr)), (1, expected), words)
        self.assertNotIn("secret", self.lfcla("-pwd=secret").stderr)
        self.assertEqual(self.lfcla("/m", BUILD / "lib/liblfclamsg.so", "e", "fine").stdout, "fine\n")
        (self.folder / "bin/lfcla.ini").write_text("[CLA Settings]\n")
        self.assertEqual(numbers(self.lfcla("e", "fine").stderr), [tool(2), library(66)])

    def test_the_status_is_that_of_the_last_command_unless_errors_are_ignored(self):
        for text, status, output in [("", 0, ""), ("bad\ne a\r\n\n # c\ne b", 0, "a\nb\n"),
                                     ("set IgnoreErrors=OFF\nbad\ne a", 1, ""),
                                     ("\ufeffexit now\ne a\nQUIT\ne b", 0, "a\n")]:
            run = self.script(text)
            self.assertEqual((run.returncode, run.stdout), (status, output), text)
        self.assertEqual(self.lfcla("bad").returncode, 1)
        self.assertEqual(self.lfcla("e", "'a", "b'").stdout, "a b\n")
        self.assertEqual(self.lfcla("-i", "script", "e", "ignored").stdout, "a\n")
        self.assertEqual(self.lfcla(input="e a\n").stdout, "lfcla> a\nlfcla> ")

    def test_words_and_arguments(self):
        run = self.check_errors([
            ("nothing", tool(4)), ("al", tool(4)), ("sl", tool(9)), ("aoc", tool(8)), ("cc", library(43)),
            ("e \"a 'b'\"c # comment",), ("e a b", tool(31)), ("e 'open", tool(24)), ("e a\0", tool(34)),
            ("e " + "é" * 256,), ("e " + "x" * 257, tool(7)), ("? nothing", tool(17)),
            ("set more", tool(15)), ("set echoes=on", tool(15)), ("set more=no", tool(16)),
            ("!exit 3", tool(25)), (" !kill -9 $$", tool(25)), ("!echo \"it's\"",), ("e !false",),
            ("ActivateOfflineConfig bremdm.ini",), ("sai Local", tool(9)), ("kgi", tool(9)),
            ("save", tool(23)), ("sad Local ServiceUserACL", tool(32)), ("sad Local ServiceHost[0]", tool(33)),
            ("sad Local ServiceUserACL[]", tool(18)), ("sad Local [1]", tool(18)), ("sad Local a1]", tool(18)),
            ("saa Local ServiceUserACL[0] a", library(46)), ("saa Local ServiceUserACL", tool(8)),
            ("sdll Local warn=on", tool(19)), ("sdll Local errors", tool(19)), ("sdll Local err=1", tool(20)),
            ("pmc Local maybe", tool(16)), ("pme Local srvc 0 of", tool(20)), ("pete Local err 0 no", tool(20)),
            ("el Local count=abc", tool(16)), ("el Local offset=3000000000", tool(22)), ("el", tool(8)),
            ("el Local more", tool(5)), ("ee Local csv a", tool(5)), ("ee Local rxml a b", tool(5)),
            ("ee Local rxml", tool(8)), ("set dbg=on",), ("al nothing", tool(36))])
        self.assertEqual(run.stdout, "a 'b'c\n" + "é" * 256 + "\nit's\n!false\n")
        self.assertEqual(re.findall(r"status (\d+)", run.stderr), ["3", "137"])

    def test_settings_come_from_the_tools_folder_and_texts_are_kept_whole(self):
        pager = "/Some/Long" * 10
        self.configure("Echo=off", "Echo=ON")
        self.assertEqual([line.split() for line in self.succeeds(f"s MoreExePath={pager}\ns").splitlines()], [
            ["s", f"MoreExePath={pager}"], ["s"], ["Name", "Type", "Value"], ["-" * 125],
            ["AutoSave", "boolean", "on"], ["Echo", "boolean", "on"], ["IgnoreErrors", "boolean", "on"],
            ["More", "boolean", "on"], ["MoreExePath", "string", pager], ["exit"]])
        self.assertRegex(self.lfcla("-dbg", "/kosadmin", "s").stdout, "Dbg +boolean  on(.|\n)*KOSAdmin +boolean  on")
        self.configure(";ABOUT=", "ABOUT=Ours")
        self.assertIn("Ours\n", self.lfcla("about").stdout)
        # Started through PATH, it has its own settings, and not those that lie around.
        through_path = subprocess.run(["lfcla", "e", "a"], cwd=self.folder / "bin", text=True,
                                      env={"PATH": f"{BUILD}/bin"}, capture_output=True).stdout
        self.assertRegex(through_path, "^\nLumenforge .*\n.*\n\na\n$")
        self.configure("More=on", "More=perhaps")
        self.assertEqual(numbers(self.lfcla("a").stderr), [tool(2), tool(16)])

    def test_a_local_installation_has_one_file_and_no_manager(self):
        self.configure("TYPE=Server", "TYPE=Local\nBREMDM=../bremdm.ini")
        self.check_errors([("sc New DataFiles",), ("alc", tool(9)), ("aoc", tool(9)), ("cc", tool(9)),
                           ("ss New", tool(9)), ("petc New", tool(9))])
        self.assertIn("tcp://localhost.1025", self.file.read_text())
        self.assertNotIn("ServiceStart", self.lfcla("help").stdout)

    def test_streams_go_to_files_and_a_write_error_is_a_failure(self):
        text = "e one\nbad\n!echo two\ne three"
        self.script(text, "-o", "both", "-e", "./both")
        self.assertRegex((self.folder / "both").read_text(), "^one\nscript: Line 2:.*5504] .*\ntwo\nthree\n$")
        self.script(text, "-e", "name", "-o", "NAME")
        self.assertEqual((self.folder / "NAME").read_text(), "one\ntwo\nthree\n")
        run = self.script(text, "-o", "/dev/full")
        self.assertEqual((run.returncode, numbers(run.stderr)), (1, [tool(35)]))
        reader, writer = os.pipe()
        os.close(reader)
        self.assertEqual(self.lfcla("help", stdout=writer).returncode, 1)
        os.close(writer)

    def test_help_follows_the_configuration_and_explains_every_command(self):
        titles = lambda text: re.findall(r"^(\S.*):$", text, re.M)
        self.assertEqual(titles(self.lfcla("?").stdout), ["Configuration", "Application"])
        self.start_agent()
        listing = self.lfcla("-kosadmin", "-r", self.address, "?").stdout
        commands = re.findall(r"^  (\w+)  : (\S+)$", listing, re.M)
        self.assertEqual(len(titles(listing)), 11)
        self.assertLessEqual({("ServiceList", "sl"), ("EventExport", "ee"), ("About", "a")}, set(commands))
        sections = self.succeeds("".join(f"? {short}\ne =====\n" for _, short in commands)).split("=====\n")
        for (name, short), section in zip(commands, sections):
            self.assertRegex(section, rf"(?s)^{name} .*Syntax:\n  {re.escape(short)}.*Example:\n  \S")

    def test_help_is_wrapped_at_the_width(self):
        fits, long = "x" * 79, "  " + "é" * 70 + " seven77 " + "y" * 100
        (self.folder / "help").write_text(f"[CLAHelp:Quit]\r\n{fits}\n{long}\n[CLAHelp:Exit]\nother\n")
        self.assertEqual(self.lfcla("-h", "help", "?", "q").stdout.split("\n"),
                         [fits, "  " + "é" * 70 + " ", "  seven77 ", "  " + "y" * 78, "  " + "y" * 22, "", "", ""])
        self.assertEqual(numbers(self.lfcla("-h", "help", "?", "sl").stderr), [tool(17)])

    def test_random_lines_give_errors_and_leave_the_file_readable(self):
        commands = """sl si sc sd sdll saa sad sar stl sti dsc dsd dsi dsaa dsad dsar kgi kgaa kric krid kriaa
                      kriad kuimc kuimd kuimar pmc pmd pme pmi petc petd pete peti el e ? al ai dmi dmv staa
                      stad star""".split()
        words = ["Local", "Local", "Local", "Default", "DataFiles", "ServiceHost", "ServiceUserACL", "30", "42",
                 "53", "ServiceUserACL[0]", "[", "]", "[99999999999]", "'", '"', '""', "=", "count=", "-1", "0",
                 "7", "offset=+", "query=(", "file=.", "on", "no", "enable", "disable", "sess", "err=on", "#",
                 "${EventId}", "%s%n", "\udcc3", "é", "\t", "x" * 300, "2000"]
        chance = random.Random(1)
        lines = [chance.choice(commands) + "".join(chance.choice(" " * 9 + "\t") * (chance.random() < 0.9) +
                                                   chance.choice(words) for _ in range(chance.randrange(6)))
                 for _ in range(4000)]
        text = "set autosave=off\n" + "\n".join(lines) + "\nsave\naoc bremdm.ini\ndmv\ne survived"
        run = self.script(text.encode(errors="surrogateescape"), "-dbg", "-kosadmin", "-d", self.file)
        self.assertTrue(run.stdout.endswith("survived\n"))
        self.assertNotRegex(run.stderr, "Line 400[2-4]:|Message \\d+ of")


unittest.main()
