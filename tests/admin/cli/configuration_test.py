"""Changing a configuration: the same on every road, refused with a reason, and whole or not at all."""
import getpass
import os
import re
import resource
import signal
import subprocess
import time
import unittest

from installation import BUILD, PASSWORD, SOURCES, Installation, client, library, model, needs_clients, numbers, tool

MAINFRAME = "\n[KOSGlobal_0]\nKOSGlobalId=KOSGlobal\n"

# Every command that works on the configuration alone, with some that fail.
EVERYWHERE = """
sc Sales DataFiles 7440
saa Sales ServiceUserACL anna
saa Sales 143 ben
sar Sales serviceuseracl[1] "bén b"
sad Sales ServiceUserACL[0]
saa Sales ServiceSSLEnabled Y
sdll Sales enable disable debug=on
sr Sales
su Sales
dsc Sales Archive
dsaa Sales Archive DataSourceReadOnly Select
dsar Sales Archive DataSourceIPSchemaPath /archive
dsad Sales Archive DataSourceIPType
dsc Sales Copy Archive
dsd Sales Archive
staa DataFiles ServiceMaxThreads 8
star DataFiles ServiceDescription Files
stad DataFiles ServiceLogging
kric Rdx
kriaa Rdx ServiceDescription a
kriar Rdx RDXInterfaceSubsystemName b
kriad Rdx ServiceDescription
kuimc staff
kuimaa staff ServiceDescription a
kuimar staff UIDMapDefaultAccess PERMIT
kuimad staff ServiceDescription
pmc Sales {performance}
pme Sales session disable
petc Sales
pete Sales error enable '${{ErrorCode}} > 0'
sc Gone DataFiles 7441
petc Gone
petd Gone
petc Gone
pmc Gone {performance}
pmd Gone
sd Gone
saa Sales ServiceConnectionModel Wrong
sar Sales ServiceType 0
set autosave=off
dsc Sales Late
save
dsc Sales Dropped
sl
si Sales
sdll Sales
stl
sti DataFiles
dsl
dsi Sales Copy
kril
krii Rdx
kuiml
kuimi staff
pmi Sales
peti Sales
al Profile
ai ProfileEntryEventId
dmv
noop
cc
"""


def states(listing):
    """The "on" and "off" of a profile's display as 1 and 0, with a blank before each kind or category."""
    marks = [("" if line.startswith(" " * 5) else " ") + "".join(
        "01"[word == "on"] for word in line.split() if word in ("on", "off"))
             for line in listing.splitlines()[6:] if line.strip()]
    return "".join(marks).strip()


class Configuration(Installation):
    def test_one_script_does_the_same_on_every_road(self):
        self.make_certificate()
        self.configure(";BREMDM=/var/lib/tabulon/", "BREMDM=../")
        before = self.file.read_text()

        def outcome(activation, performance):
            self.file.write_text(before)
            run = self.script(activation + EVERYWHERE.format(performance=performance), "-dbg", "-kosadmin")
            return run.stdout, run.stderr, self.file.read_text()

        agent = self.start_agent()
        output, errors, file = expected = outcome("aoc", "no")
        self.assertEqual(numbers(errors), [library(9), model(29), client(34)])
        self.assertRegex(output, "Sales  localhost  inactive  A database(.|\n)*ServiceUserACL\\[0]: bén b\n"
                                 "    ServiceSSLEnabled: True\n(.|\n)*Sales +Copy +\nSales +Late +\nSales +Dropped")
        self.assertRegex(file, "ServiceLogging=23(.|\n)*DataSourceName=Late")
        self.assertNotRegex(file, "Gone|Dropped|=Archive|ProfileId=[23]")
        self.assertEqual(outcome("alc", "no"), expected)
        self.assertEqual(outcome(f"arc {self.address}", ""), expected)

        encrypt = "saa Agent 207 yes\nsaa Agent 208 cacerts/own.pem\nsaa Agent 209 key.pem"
        self.offline(encrypt)
        self.stop_all(agent)
        self.start_agent()
        self.assertEqual(outcome(f"asrc {self.address}", ""), expected)
        self.offline(encrypt)
        self.assertRegex(self.succeeds("alc\nsl"), "Agent +localhost +active")
        self.assertEqual(numbers(self.lfcla("asrc", f"127.0.0.1:{self.port}").stderr)[-1], library(3))

    @needs_clients
    def test_a_new_data_source_can_be_queried(self):
        environment, other = self.client_environment(), self.folder / "other"
        make = [SOURCES / "tools/make_data_source", BUILD / "lib/libodbcdriver.so", "made", other]
        # As on a full disk, which leaves nothing that the next run takes for a good file.
        full = subprocess.run(["bash", "-c", 'ulimit -f 0; exec "$@"', "-", *make], env=self.environment)
        self.assertNotEqual(full.returncode, 0)
        subprocess.run(make, env=self.environment, check=True, capture_output=True)
        # Root's is for all, who must be able to read which there are.
        settings = self.folder / "fresh.ini"
        subprocess.run(["bash", "-c", 'umask 077; exec "$@"', "-", *make], env=dict(self.environment, ODBCINI=str(settings)),
                       check=True, capture_output=True)
        self.assertEqual(settings.stat().st_mode & 0o777, 0o600 if os.geteuid() else 0o644)
        for command in ("dsc Local Two", f"dsar Local Two DataSourceIPSchemaPath {self.folder}/data"):
            self.assertEqual(self.lfcla("-d", other / "bremdm.ini", *command.split()).returncode, 0)
        answer = subprocess.run(["isql", "-b", "-d,", "-k", "DSN=made;SDSN=Two"], env=environment, text=True,
                                input="CREATE TABLE t (a INTEGER)\nINSERT INTO t VALUES (41)\nSELECT a + 1 FROM t\n",
                                capture_output=True).stdout
        self.assertIn("42\n", answer)
        self.assertTrue((self.folder / "data/t.csv").exists())
        # A folder that came by mail can load its sender's libraries.
        (other / "data/databases.ini").write_text("[Database a]\nConnect=PWD=secret;DRIVER=data/a.so;UID=b\n")
        warning = subprocess.run(make, env=self.environment, check=True, capture_output=True, text=True).stderr
        self.assertIn("runs code with your rights:\n", warning)
        self.assertTrue(warning.endswith("databases.ini:DRIVER=data/a.so\n"), warning)

    @needs_clients
    def test_a_service_that_is_to_ask_for_a_password_does(self):
        while True:
            try:
                port = self.reserve_port()
                self.reserve_port(port + 1)
                break
            except OSError:
                continue
        environment = dict(self.client_environment(), **self.know_password())
        environment["LD_PRELOAD"] = environment.get("LD_PRELOAD", "") + " libpam_wrapper.so"
        for name, *make in (("source", SOURCES / "tools/make_data_source", BUILD / "lib/libodbcdriver.so", "made"),
                            ("manager", BUILD / "bin/make_manager")):
            file = self.folder / name / "bremdm.ini"
            self.addCleanup(self.lfcla, "-d", file, "sst", "all")
            subprocess.run([*make, file.parent, *[str(port)] * (name == "manager")], env=self.environment, check=True,
                           capture_output=True)

            def state(password):
                logon = f"DRIVER={BUILD}/lib/libodbcdriver.so;Host={file};Port=Local;UID={getpass.getuser()};PWD={password}"
                run = subprocess.run(["isql", "-b", "-v", "-k", logon], env=environment, input="", text=True, capture_output=True)
                return re.findall(r"^\[(\w{5})]", run.stdout + run.stderr, re.M)[:1]

            self.assertEqual(state("wrong"), [])
            self.succeeds('saa Local ServiceAuthMethods "OSLogon(Uid,Pwd)"', "-d", file)
            self.assertEqual((state("wrong"), state(PASSWORD)), (["28000"], []))
            # Then nobody is asked any more, of which the tool warns.
            run = self.lfcla("-d", file, "saa", "Local", "ServiceAuthMethods", "integrated_os")
            self.assertEqual((run.returncode, state("wrong")), (0, []))
            self.assertRegex(run.stderr, r"^\[Warning] .* integrated_os beside OSLogon\(Uid,Pwd\)")

    def test_what_is_refused_says_why_and_changes_nothing(self):
        self.offline("""set kosadmin=on
                        kric Used
                        saa Local RDXInterfaceId Used
                        kuimc one
                        kuimc two
                        saa Local UIDMapId one
                        dsaa Local Default DataSourceUIDMap two
                        saa Local ServiceUserACL anna
                        petc Local""")
        before = self.file.read_text()
        run = self.check_errors([(line, library(number)) for line, number in [
            ("saa Local 4711 a", 5), ("saa Local 99999999999 a", 44), ("saa Local ServiceMinThreads 1x", 6),
            ("saa Local ServiceMinThreads 2147483648", 44), ("saa Local ServiceSSLEnabled on", 11),
            ("saa Local ServiceUserACL " + "a" * 65, 12), ("saa Local ProfileEntryDestination 3", 8),
            ("saa Local DataSourceIPType a", 20), ("saa Local ServiceHost a", 21), ("sar Local ServiceName a", 22),
            ("sad Local ServiceMinThreads", 23), ("sad Local ServiceUserACL[1]", 40), ("si local", 15),
            ("sc a.b DataFiles 2000", 51), ("sc ../a DataFiles 2000", 51), ("sc 'a\"' DataFiles 2000", 51),
            ("sc 'a\tb' DataFiles 2000", 51), ("sc LOCAL DataFiles 2000", 50), ("sc ' LOCAL' DataFiles 2000", 50),
            ("sc ALL DataFiles 2000", 67), ("sc Details DataFiles 2000", 67), ("sc -a DataFiles 2000", 67),
            ("sc a None 2000", 16), ("sc a Agent 2000", 17), ("sc a DataFiles x", 6), ("sc a DataFiles 1024", 8),
            ("sc a DataFiles 65536", 8), ("sst Local", 53), ("dsc Agent a", 29), ("dsc Local Default", 28),
            ("dsi Local None", 28), ("dsc Local a None", 62), ("dsd Local Default", 61), ("sti None", 31),
            ("std None", 31), ("stcp Agent bremdm.ini bremdm.ini", 33), ("kgi", 32), ("kric Used", 33),
            ("krid None", 31), ("krii None", 32), ("krid Used", 34), ("kriad None 121", 35), ("kuimc ONE", 33),
            ("kuimd one", 34), ("kuimd two", 65), ("kuimd none", 32), ("kuimaa none 30 a", 31), ("pmi Local", 54),
            ("petc Local", 57), ("petd Agent", 56), ("el remotefile=a", 37)]] + [
            ("pete Local nothing enable", tool(29)), ("pete Local net 2 on", tool(30)),
            ("pete Local enable '${EventId} ='", model(65))], "-dbg", "-kosadmin", "-d", self.file)
        self.assertIn("The value 1024 of TCP/IP Port is outside its range (1025 - 65534).", run.stderr)
        self.assertEqual(self.file.read_text(), before)

    def test_global_mainframe_settings_bring_their_commands_and_take_others(self):
        self.file.write_text(self.file.read_text() + MAINFRAME)
        run = self.check_errors([
            ("kgaa ServiceDescription a",), ("kgar 30 b",), ("kgi",), ("kgad 30",), ("kric a",), ("krid a",),
            ("kuimc a",), ("kuimd a",), ("sc a DataFiles 2000", library(25)), ("sd Local", library(25)),
            ("ss Local", library(25)), ("sst Local", library(25))], "-d", self.file)
        self.assertIn("    ServiceDescription: b\n", run.stdout)
        self.assertEqual(self.file.read_text().split("[KOSGlobal_0]")[1].strip(), "KOSGlobalId=KOSGlobal")

    def test_tables_count_characters_and_the_default_log_level_shows(self):
        self.offline("sc Éléphant DataFiles 2000\nsad Éléphant 30\nsad Éléphant 21\nsad Éléphant 42\nsd Agent\nsd Local")
        rule = "-" * 66 + "\n"
        self.assertEqual(self.offline("sl\ndsl"),
                         f"{'-' * 37}\nName      Host  Status    Description\n{'-' * 37}\nÉléphant        inactive  \n"
                         f"{rule}ServiceName  DataSourceName  \n{rule}Éléphant     Default         \n")
        self.assertIn(f"{rule}Level           State  \n{'-' * 23}\nfatalerror      on     \nerrors          off ",
                      self.offline("sdll Éléphant"))
        self.assertIn("ServiceLogging: 65\n", self.offline("sdll Éléphant CVPR=On\nsi Éléphant"))

    def test_items_are_switched_with_what_they_need(self):
        self.offline("pmc Local yes")
        for edit, expected in [("sess disable", "1111111111 000000000 000000"),
                               ("disable", "0000000000 000000000 000000"),
                               ("stmt 'Fetched Rows' on", "1000000000 100000000 100010"),
                               ("session 7 on", "1000000000 100000001 100010"),
                               ("srvc enable", "1111111111 100000001 100010"),
                               ("service 0 off", "1011111111 100000001 100010")]:
            self.assertEqual(states(self.offline(f"pme Local {edit}\npmi Local")), expected, edit)
        self.check_errors([("pme Local session 8 on", tool(30)), ("pmc Local no", library(55))], "-d", self.file)

    def test_filters_survive_later_edits_and_the_agent_gets_what_it_needs(self):
        listing = self.offline("""saa Local ServiceConnectionModel Process/Connection
                                  petc Local
                                  pete Local net 'NetPacket Read' on '${NumberOfBytes} > 9'
                                  pete Local trans enable '${SessionId} = 1'
                                  pete Local trans 1 off
                                  pete Local srvc disable
                                  peti Local""")
        self.assertEqual(states(listing), "000 111111 1111 101 10 111 00111")
        self.assertEqual(re.findall(r"\$\{.*\S", listing), ["${SessionId} = 1"] * 2 + ["${NumberOfBytes} > 9"])
        self.offline("pmc Local no\npme Local disable\npme Local srvc 2 on")
        file = self.file.read_text()
        self.assertIn('ProfileEntryDestination=2\nProfileEntryFilter=${ServiceName} = "Local"\n', file)
        self.assertIn("ProfileId=1\nProfileEntryEventId=13\nProfileEntryDestination=1\nProfileEntryAction=SendToAgent", file)

    def test_a_deleted_service_leaves_the_profiles_that_others_share(self):
        self.file.write_text(self.file.read_text() + "\n[Profile_0]\nProfileId=4\nProfileDescription=Mine\n" +
                             "".join(f"ProfileEnableList={name}\n" for name in ("Local", "Agent", "Local")))
        self.offline("petc Local\nsd Local")
        self.assertEqual(re.findall("ProfileEn.*|ProfileId.*", self.file.read_text()),
                         ["ProfileId=4", "ProfileEnableList=Agent"])

    def test_templates_are_filled_in_copied_and_deleted_with_their_servers(self):
        (self.folder / "other.ini").write_text("[DataModel]\nVersion=1536\n")
        output = self.offline("""set dbg=on
                                 star Agent 30 ${CVXHost}${CVXHost}|${CVXBinaryLocation}|${CVXIPLocation}|${Other}
                                 dmi ${CVXIPLocation} /bin
                                 stcp Agent bremdm.ini other.ini
                                 su all
                                 aoc other.ini
                                 stl
                                 std ALL""")
        self.assertIn("Agent                  ${CVXIPLocation}${CVXIPLocation}|/bin/||${Other}  \n", output)
        self.assertNotIn("Template", (self.folder / "other.ini").read_text())
        self.start_agent()
        before = self.file.read_text()
        self.check_errors([("srvd DataFiles", tool(39))], "-dbg", "-r", self.address)
        self.assertEqual(self.file.read_text(), before)
        run = self.script("ss Local\nsrvd DataFiles\nsrvd DataFiles", "-dbg", "-d", self.file)
        self.assertEqual(run.stderr.split("successful\n")[0],
                         "Deleting server(s) with template id DataFiles\n  Deleting service Local\n"
                         "    Service Local is active.\n    Stopping service Local.\n"
                         "    Stopping service Local was successful.\n    NT service Local stopped.\n"
                         "    Unregistering service Local...ok\n"
                         "    Removing service Local from server configuration file...ok\n"
                         "  Removing service template from server configuration file...ok\n"
                         "Deleting server(s) with template id DataFiles was ")
        self.assertRegex(run.stderr, r"file\.\.\.failed\nscript: Line 3:.*6881.*\n.* DataFiles failed\.\n$")
        self.assertNotIn("[Service", self.file.read_text())

    def test_what_waits_is_saved_with_the_next_copy_or_when_autosave_comes_on(self):
        (self.folder / "other.ini").write_text(self.file.read_text().replace("=DataFiles", "=Other"))
        self.offline("set dbg=on\nstcp Other other.ini bremdm.ini\nset autosave=off\ndsc Local Mine\nset autosave=on")
        self.assertRegex(self.file.read_text(), "=Other(.|\n)*DataSourceName=Mine")

    def test_a_service_that_others_start_before_its_delete_is_saved_must_be_stopped(self):
        self.start_agent()
        others = "!bin/lfcla -nologo -d bremdm.ini"
        for road in (["-d", self.file], ["-r", self.address]):
            self.check_errors([("set autosave=off",), ("sd Local",), (f"{others} ss Local",), ("save", library(18)),
                               (f"{others} sst Local",), ("save",), (f"sc Local DataFiles {self.local_port}",),
                               ("save",)], *road)

    def test_a_program_that_never_listens_is_ended(self):
        program, mark = self.folder / "sleeper", self.folder / "mark"
        program.write_text(f"#!/bin/sh\nwhile :; do touch {mark}; sleep 0.1; done")
        program.chmod(0o700)
        self.check_errors([("saa Local ServiceExecPath sleeper",), ("ss Local", client(13), library(64))], "-d", self.file)
        mark.unlink()
        time.sleep(1)
        self.assertFalse(mark.exists())

    def test_a_save_that_fails_leaves_the_file_and_the_model_as_they_were(self):
        def fill_disk():
            signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
            resource.setrlimit(resource.RLIMIT_FSIZE, (len(before) + 400,) * 2)

        before = self.file.read_text()
        run = self.script("pmc Local no\npmi Local\nsaa Local ServiceMinThreads 2", "-d", self.file, preexec_fn=fill_disk)
        self.assertEqual(numbers(run.stderr), [model(26), client(7), library(54)])
        self.assertEqual(self.file.read_text().replace("ServiceMinThreads=2\n", ""), before)

        self.start_agent()
        for road in (["-d", self.file], ["-r", self.address]):
            self.check_errors([("set autosave=off",), ("dsc Local Mine",), ("!echo '; theirs' >>bremdm.ini",),
                               ("save", model(33), client(49)), ("sl",)], *road)
        self.assertRegex(self.file.read_text(), "; theirs\n; theirs\n$")
        self.assertNotIn("Mine", self.file.read_text())


unittest.main()
