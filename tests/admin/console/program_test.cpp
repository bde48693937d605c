// lfconsole itself, with the built library and no display.
#include "tests/admin/console/fixture.h"

namespace snapin {
namespace {

// All its output, and then its exit code.
std::string lfconsole(std::vector<std::string> arguments) {
  // Program takes the whole command line, with the program's name as its first element.
  arguments.insert(arguments.begin(), "lfconsole");
  support::Program program(arguments);
  std::string output;
  // readLine's newline is put back here. The loop ends at the first empty string, so a run that
  // prints nothing yields just "exit 0".
  for (std::string line; !(line = program.readLine()).empty();) output += line + '\n';
  return output + "exit " + std::to_string(program.wait());
}

TEST_F(Shell, TheProgramSavesAndPrintsWithoutADisplay) {
  using ::testing::EndsWith;
  const std::string file = folder.pathOf("a.lfconsole");
  // The console file saved here is what the next two runs open.
  EXPECT_EQ(lfconsole({"--offline", model, "--save", file}), "exit 0");
  EXPECT_EQ(lfconsole({file, "--print", "Services", "Local", "Data Source"}),
            "Name\tType\nDefault\tData source\nSales\tData source\nexit 0");
  EXPECT_THAT(lfconsole({file, "--print", "", "Nothing"}),
              AllOf(HasSubstr("Nothing"), EndsWith("exit 1")));
  // No agent has been started yet, so nothing answers on the port and the connection fails.
  EXPECT_THAT(lfconsole({"--remote", address, "--print", ""}),
              AllOf(HasSubstr("Could not make a connection"), EndsWith("exit 1")));
  EXPECT_EQ(lfconsole({"--remote", "nowhere", "--print"}),
            "--remote needs HOST:PORT, not \"nowhere\".\nexit 1");
  EXPECT_EQ(lfconsole({"--offline", "nowhere.ini", "--print"}),
            "--offline needs an existing configuration file, not \"nowhere.ini\".\nexit 1");
  // Wrong usage ends with code 2, whereas the unusable values above end with 1.
  EXPECT_THAT(lfconsole({"--offline", model, "--tls"}),
              AllOf(HasSubstr("usage"), EndsWith("exit 2")));

  // The model is rewritten before the agent starts. Now something answers at the address, and the
  // run fails over the logon instead.
  writeModel("ServiceAdminAuthMethods=OSLogon(Uid,Pwd)");
  startAgent();
  EXPECT_THAT(lfconsole({"--remote", address, "--print", ""}),
              AllOf(HasSubstr("Logon"), EndsWith("exit 1")));

  // Saving is tried while the library is registered, and the last run takes the registration away
  // again.
  EXPECT_EQ(lfconsole({"--register"}), "exit 0");
  EXPECT_EQ(lfconsole({file, "--save", file}), "exit 0");
  EXPECT_EQ(lfconsole({"--unregister"}), "exit 0");
}

}  // namespace
}  // namespace snapin
