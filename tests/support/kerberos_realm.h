// An MIT KDC in a temporary folder. The process, and those that it starts from then on, belong to
// its realm.
#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <utility>

#include "platform/file.h"
#include "platform/paths.h"

namespace support {

inline constexpr char kRealm[] = "TABULON.TEST";

// It has the user "nobody" and the services "host" and "survey", whose keys are in the process's
// key table, and "keyless", whose key isn't. `completed` gives the principal of each.
class Realm {
 public:
  explicit Realm(const std::function<std::string(const char*)>& completed) {
    const std::string address = "127.0.0.1:" + reservePort(), realm = kRealm;
    const std::string settings =
        "[libdefaults]\ndefault_realm = " + realm +
        "\ndns_lookup_kdc = false\ndns_lookup_realm = false\nrdns = false\nforwardable = true\n"
        "udp_preference_limit = 1\n[kdcdefaults]\nkdc_listen = \"\"\nkdc_tcp_listen = " +
        address + "\n[logging]\nkdc = FILE:" + folder.pathOf("kdc.log") + "\n[realms]\n" + realm +
        " = {\nkdc = " + address + "\ndatabase_name = " + folder.pathOf("principals") +
        "\nkey_stash_file = " + folder.pathOf("stash") + "\n}\n";
    for (const char* name : {"KRB5_CONFIG", "KRB5_KDC_PROFILE"})
      setenv(name, folder.write("krb5.conf", settings).c_str(), 1);
    setenv("KRB5CCNAME", folder.pathOf("tickets").c_str(), 1);
    setenv("KRB5_KTNAME", folder.pathOf("service.keys").c_str(), 1);
    setenv("KRB5_CLIENT_KTNAME", folder.pathOf("none").c_str(), 1);
    setenv("KRB5RCACHEDIR", folder.path().c_str(), 1);

    EXPECT_TRUE(run("kdb5_util create -s -P master")) << "Is krb5-kdc installed? " << output();
    std::string requests = "addprinc -randkey nobody\nktadd -k user.keys nobody\n";
    for (const char* name : {"host", "survey", "keyless"})
      requests += "addprinc -randkey " + completed(name) + "\n";
    requests += "ktadd -k service.keys " + completed("host") + " " + completed("survey") + "\n";
    folder.write("requests", requests);
    EXPECT_TRUE(run("kadmin.local <requests")) << output();

    kdc_ = start("exec krb5kdc -n");
    for (int tries = 0; tries < 200 && !getTicket(); ++tries) usleep(50'000);
  }
  ~Realm() { stopKdc(); }

  bool getTicket() const { return run("kinit -k -t user.keys nobody"); }
  void stopKdc() {
    if (kdc_ > 0 && kill(kdc_, SIGKILL) == 0) waitpid(std::exchange(kdc_, 0), nullptr, 0);
  }
  std::string output() const { return platform::readFile(folder.pathOf("output")); }

  platform::TemporaryFolder folder;

 private:
  // Nobody else is given the port while this lives, but the KDC can ask for it by its number.
  std::string reservePort() const {
    const int holder = portHolder_.descriptor(), yes = 1;
    setsockopt(holder, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(holder, reinterpret_cast<sockaddr*>(&address), size), 0);
    getsockname(holder, reinterpret_cast<sockaddr*>(&address), &size);
    return std::to_string(ntohs(address.sin_port));
  }

  // The child doesn't outlive a test that crashes.
  pid_t start(const std::string& command) const {
    const std::string script =
        "cd \"$0\" && exec >>output 2>&1 && PATH=$PATH:/usr/sbin && " + command;
    const pid_t child = fork();
    if (child != 0) return child;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    _exit(execl("/bin/sh", "sh", "-c", script.c_str(), folder.path().c_str(), nullptr));
  }
  bool run(const std::string& command) const {
    int status = -1;
    waitpid(start(command), &status, 0);
    return status == 0;
  }

  const platform::File portHolder_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), "a socket"};
  pid_t kdc_ = 0;
};

}  // namespace support
