// watched_application FILE:SERVICE
//
// Logs on inside its process and answers each line of its input with one line: "done", or why not.
// A line is a statement; after "keep " its cursor stays open, with one row fetched. After "drive "
// it is opened and run by one packet, as the driver does it; so it is after "prepare ", which
// prepares it first, and "array ", which then runs it twice. At "fork" a child ends as if it had
// been the whole application; at "leave a child" one stays until the input is closed.
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <list>

#include "tests/service/session_client.h"

namespace {

bool isForked = false;

}  // namespace

// The leak checker would look for the parent's threads in the child, and complain.
extern "C" [[gnu::visibility("default")]] int __lsan_is_turned_off() { return isForked; }

int main(int, char** arguments) {
  using namespace support;
  SESMGR_Manager* manager;
  SESMGR_Create(nullptr, &manager, nullptr);
  {
    Session session(manager);
    session.connect(arguments[1]);
    session.logOn();
    std::list<Cursor> kept;
    for (std::string line; std::getline(std::cin, line);) {
      if (line == "fork") {
        isForked = fork() == 0;
        if (isForked) break;
        wait(nullptr);
        line = "SELECT id FROM t";
      }
      if (line == "leave a child") {
        if (fork() == 0) {
          for (char each; read(STDIN_FILENO, &each, 1) == 1;) continue;
          _exit(0);
        }
        line = "SELECT id FROM t";
      }
      const std::string refusal = refusalOf([&] {
        if (line.starts_with("keep ")) {
          Cursor& cursor = kept.emplace_back(session);
          cursor.executeDirect(line.substr(sizeof "keep"));
          cursor.defineDescribedColumns();
          cursor.fetch(1);
        } else if (line.starts_with("drive ")) {
          const std::string sql = line.substr(sizeof "drive");
          session.send({{Verb::Open, Body().handle(session.logon)},
                        {Verb::ExecDirect, Body().handle(kCursorOfChain).text(sql).text("")}});
        } else if (line.starts_with("prepare ") || line.starts_with("array ")) {
          const std::string sql = line.substr(line.find(' ') + 1);
          const SubRequest run = line[0] == 'a'
                                     ? SubRequest(Verb::ExecArray, Body().handle(0).numbers(2))
                                     : SubRequest(Verb::Exec, Body().handle(0).text(""));
          session.send({{Verb::Open, Body().handle(session.logon)},
                        {Verb::Associate, Body().handle(kCursorOfChain).text(sql)},
                        run});
        } else if (line.starts_with("SELECT")) {
          session.rows(line);
        } else {
          session.execute(line);
        }
      });
      std::cout << (refusal.empty() ? "done" : refusal.substr(0, refusal.find('\n'))) << std::endl;
    }
  }
  SESMGR_Destroy(manager, nullptr);
}
