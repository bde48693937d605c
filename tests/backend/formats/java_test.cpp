// The Java machine, its users and the format that needs it. A process gets one machine and keeps
// it, so each test runs in a process of its own.
#include <sys/mman.h>
#include <sys/resource.h>

#include <cfenv>
#include <clocale>
#include <csignal>
#include <filesystem>
#include <latch>
#include <thread>

#include "backend/valformat/testing/conversions.h"
#include "jvmhost/jvmhost.h"
#include "platform/java/java_machine.h"
#include "tests/service/service_fixture.h"
#include "tests/support/own_process.h"

// The machine lives, with all it has allocated, until the process ends.
extern "C" LFDS_API const char* __asan_default_options() { return "detect_leaks=0:handle_segv=0"; }

namespace support {
namespace {

using valformat::date;
using valformat::expectWritten;

// Passed to alarm(), whose signal ends a process that hangs, for instance on a lock nobody frees.
// A forked process does not inherit a pending alarm, so the nested ones set their own.
constexpr unsigned kSecondsUntilHung = 300;

// Runs `body` in a new process, and gives what it has printed.
std::string outputOf(const std::function<void()>& body) {
  // The capture redirects the descriptor itself, so what the new process prints is caught as well.
  testing::internal::CaptureStdout();
  inOwnProcess([&] {
    alarm(kSecondsUntilHung);
    body();
  });
  const std::string output = testing::internal::GetCapturedStdout();
  // The capture has swallowed the output, which may hold the reason of the failure, so it is
  // printed again.
  if (testing::Test::HasFailure()) std::cout << output;
  return output;
}

JvmHost& host() { return *JvmHost::GetInstance(); }
// Null when no machine runs, as after the host has destroyed its own. The search starts none.
JavaVM* runningMachine() { return platform::JavaStarter("").findRunning().machine; }

// GetEnv reports a thread that is not attached instead of attaching it, so asking changes nothing.
// A machine must be running.
bool isAttached() {
  void* env;
  return runningMachine()->GetEnv(&env, JNI_VERSION_1_6) == JNI_OK;
}

// A thread that ended without being detached would still count here, so comparing two calls shows
// whether an attachment was left behind.
int threadsOfJava() {
  JNIEnv* const env = host().GetEnv();
  JNIAccessor accessor(env);
  accessor.setClass("java/lang/Thread");
  return env->CallStaticIntMethod(accessor.getClass(),
                                  accessor.setStaticMethod("activeCount", "()I"));
}

// The shortest proof that the machine works, since this format needs it. 86400 seconds are one
// whole day, so day 0 is 1582-10-14 and day 1 the date expected here.
void expectFirstDay() { expectWritten({{"YMDHMS19", 86400, "1582-10-15 00:00:00"}}); }

// A service whose site file carries the given machine options. The constructor points the
// environment at the site's folder, so an object must exist before a session is opened.
struct JavaService {
  explicit JavaService(const std::string& options = "")
      : site(
            "\nServiceIdentification=LF6_LumenforgeSDKforJava\nServiceJVMClassPath="
            "x\nServiceJVMOptions=" +
            options + "\n") {
    setenv("TABULON_REGISTRY", site.folder.path().c_str(), true);
  }
  // Opens a new session at each call. An empty result means that it was accepted.
  std::string refusal() { return REFUSAL_OF(Session{site}); }

  Site site;
};

TEST(Java, WritesDatesAndLeavesTheProcessAsItWas) {
  EXPECT_EQ("", outputOf([] {
              // Neither variable may show in the results. Local time in Tokyo, for example, would
              // shift each value by nine hours.
              setenv("LC_ALL", "C.UTF-8", true);
              setenv("TZ", "Asia/Tokyo", true);
              std::signal(SIGTERM, SIG_DFL);
              // Set before the machine starts, so that the first conversion has to start it and
              // still hand back this unusual rounding mode.
              std::fesetround(FE_UPWARD);
              expectFirstDay();
              EXPECT_EQ(std::fegetround(), FE_UPWARD);
              std::fesetround(FE_TONEAREST);
              // signal() returns the previous handler, which reveals whether the machine has put
              // its own in place of the default.
              EXPECT_EQ(std::signal(SIGTERM, SIG_DFL), SIG_DFL);
              // A thread of Java's that took it would end the process.
              sigset_t kept;
              sigemptyset(&kept);
              sigaddset(&kept, SIGTERM);
              // A signal sent to the process goes to any thread that does not block it. It stays
              // pending for sigwaitinfo only if Java's threads block it as this one does.
              pthread_sigmask(SIG_BLOCK, &kept, nullptr);
              kill(getpid(), SIGTERM);
              EXPECT_EQ(sigwaitinfo(&kept, nullptr), SIGTERM);
              EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), "C");

              // 23:59:59.29 on the last day. Width 21 leaves room for the point and one digit
              // after the 19 characters, and the rest is cut. Width 20 would fit only the point,
              // so it is left out and a blank leads. One second more falls in the year 10000,
              // which gives stars.
              const double moment = date(9999, 12, 31, 86399.29);
              expectWritten({{"YMDHMS9", moment, "99991231 "},
                             {"YMDHMS12", moment, "9999-12-31  "},
                             {"YMDHMS13", moment, "9999-12-31 23"},
                             {"YMDHMS18", moment, "9999-12-31 23:59  "},
                             {"YMDHMS19.2", moment, "9999-12-31 23:59:59"},
                             {"YMDHMS20.2", moment, " 9999-12-31 23:59:59"},
                             {"YMDHMS22", moment, "   9999-12-31 23:59:59"},
                             {"YMDHMS21.3", moment, "9999-12-31 23:59:59.2"},
                             {"YMDHMS24.3", moment, " 9999-12-31 23:59:59.290"},
                             {"YMDHMS8", moment + 1, "********"}});
              // The day number also serves as the time of day: day 98 is tested at 98 seconds, or
              // 00:01:38. Later days wrap at 86400. The values are whole seconds, so nothing is
              // lost in the text and they must be read back exactly.
              for (long day = 1; day <= DayNumber(31, 12, 9999); day += 97) {
                const double value = double(day * kSecondsPerDay + day % kSecondsPerDay);
                ASSERT_EQ(
                    valformat::read(valformat::write(value, "YMDHMS20").value, "YMDHMS").value,
                    value);
              }
              // The text outside ASCII must come through although the C locale is in force.
              EXPECT_EQ(customFormatter().convertDate(86400, "yyyy'年'"), "1582年");
            }));
}

TEST(Java, TheServiceAndTheFormatsShareTheMachineWhoeverIsFirst) {
  enum First { kService, kFormats, kNeither };
  for (const First first : {kService, kFormats, kNeither})
    outputOf([first] {
      JavaService service;
      const auto connect = [&] { EXPECT_EQ(service.refusal(), ""); };
      if (first == kService) connect();
      if (first == kFormats) expectFirstDay();
      // Eight threads and this one. Waiting for all keeps the service alive while threads still
      // use it by reference.
      std::latch allDone(9);
      for (int i = 0; i < 8; ++i)
        std::thread([&, i] {
          // Every second thread connects first, so the service and the format compete for the
          // start when neither came before.
          if (i % 2) connect();
          for (int round = 0; round < 100; ++round) expectFirstDay();
          allDone.count_down();
          for (;;) pause();  // still attached when the process ends
        }).detach();
      allDone.arrive_and_wait();
    });
}

TEST(Java, WithoutItOnlyItsFormatFails) {
  EXPECT_EQ(
      outputOf([] {
        setenv("DISABLE_DORV_JVM", "YES", true);
        expectWritten({{"YMDHMS8", 86400, "        ", 1105}, {"SDATE10", 86400, "1582/10/15"}});
        EXPECT_FALSE(host().WaitForStartedJVM());
        // The refusal must not be remembered: once the variable is gone, the same process can
        // still start the machine.
        unsetenv("DISABLE_DORV_JVM");
        expectFirstDay();
      }),
      "*WARNING: JVM is disabled via DISABLE_DORV_JVM env variable\n");
}

TEST(Java, TheServicesFailedAttemptIsNotRepeated) {
  EXPECT_THAT(outputOf([] {
                // With "jdwp" in it, an option other than the agent is not tried beforehand.
                EXPECT_THAT(JavaService("-XX:VMOptionsFile=/no/jdwp").refusal(),
                            HasSubstr("JNI_CreateJavaVM"));
                // The service's attempt has failed, so the host must give up as well and say so in
                // the output.
                EXPECT_FALSE(host().StartJVM());
              }),
              HasSubstr("*ERROR: Failed to find or start JVM\n"));
}

TEST(Java, ALibraryWithoutItsInstallationIsRefused) {
  outputOf([] {
    const platform::TemporaryFolder folder;
    {
      const platform::JavaStarter search("");
      // Only the library is copied, so nothing of an installation surrounds it in the folder.
      std::filesystem::copy_file(platform::Library::load(platform::kJavaLibraryName).path(),
                                 folder.pathOf(platform::kJavaLibraryName));
    }
    EXPECT_THAT(platform::JavaStarter(folder.pathOf(platform::kJavaLibraryName)).create({}).refusal,
                HasSubstr("belongs to no installation of Java"));
  });
}

TEST(Java, WhatKeepsItFromStartingIsReportedOnceAndEndsNothing) {
  // Runs `prevent` in a new process, then tries the format twice and the service once. The reason
  // goes unescaped into the pattern, so it must hold no characters special to regular expressions.
  const auto expectReport = [](const std::function<void()>& prevent, const char* reason) {
    EXPECT_THAT(
        outputOf([&] {
          prevent();
          for (int round = 0; round < 2; ++round)
            expectWritten({{"YMDHMS8", 86400, "        ", 1105}});
          EXPECT_THAT(JavaService().refusal(), HasSubstr(reason));
        }),
        testing::ContainsRegex("^\\*ERROR: JNI_CreateJavaVM failed.  return code=-6\n .*" +
                               std::string(reason) +
                               ".*\n java option 1: .*\n\\*ERROR: Failed to find or start JVM\n$"));
  };
  // The machine reads this variable itself, so these options never pass through the site file or
  // the host.
  const auto setOptions = [](const char* options) {
    return [options] { setenv("JAVA_TOOL_OPTIONS", options, true); };
  };
  expectReport(setOptions("-agentlib:missing"), "Could not find agent library missing");
  // An initial heap of 2 MB cannot fit a maximum of 1 MB. The quotes are allowed in this variable.
  expectReport(setOptions("-agentlib:jdwp=transport=dt_socket,server=y '-Xmx1m' -Xms2m"),
               "Initial heap size set to a larger value than the maximum heap size");
  // The trial must leave room for what this process already has.
#ifndef __SANITIZE_ADDRESS__
  expectReport(
      [] {
        // Reserved without access, the 3 GiB use no memory but count towards the address space.
        // With the limit at 6 GiB, less than 3 remain here, while a process without the mapping
        // would have nearly all 6. The cast keeps the shift from overflowing an int.
        constexpr size_t kInUse = size_t(3) << 30;
        ASSERT_NE(mmap(nullptr, kInUse, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0), MAP_FAILED);
        constexpr rlimit kLimit = {2 * kInUse, 2 * kInUse};
        setrlimit(RLIMIT_AS, &kLimit);
      },
      "initialization of VM");
#endif
}

TEST(Java, AForkedChildGoesOnWithoutIt) {
  outputOf([] {
    JavaService service;
    Session session(service.site);
    expectFirstDay();
    // Whoever holds the host's lock at the fork is missing in the child.
    std::latch held(1), forked(1);
    const std::jthread other([&] {
      const CriticalSection::Lock lock(JvmHost::CritSect());
      held.count_down();
      forked.wait();
    });
    // The fork must not come before the other thread has the lock, or the child would inherit it
    // free.
    held.wait();
    inOwnProcess([&] {
      alarm(kSecondsUntilHung);
      expectWritten({{"YMDHMS8", 86400, "        ", 1105}, {"SDATE10", 86400, "1582/10/15"}});
      EXPECT_THAT(service.refusal(), HasSubstr("forked after Java had started"));
      // A session opened before the fork is refused too, not only a new one.
      EXPECT_THAT(REFUSAL_OF(session.execute("SELECT 1 FROM lf_types")),
                  HasSubstr("forked after Java had started"));
    });
    // The lock has to be released before the parent uses the machine again, and the other thread
    // has to end before its destructor can join it.
    forked.count_down();
    expectFirstDay();
  });
}

// Nobody here knew of the machine before the fork, and the child has threads, too. A thread of the
// machine's may hold a lock of the sanitizer's at the fork, which nobody then frees.
#ifndef __SANITIZE_ADDRESS__
TEST(Java, AForkedChildDoesNotTakeTheApplicationsMachineForItsOwn) {
  outputOf([] {
    platform::Library java;
    {
      const platform::JavaStarter search("");
      java = platform::Library::load(platform::kJavaLibraryName);
    }
    JavaVM* machine;
    void* env;
    JavaVMInitArgs options{JNI_VERSION_1_6, 0, nullptr, false};
    // Creates the machine by JNI directly, past the host and the starter.
    ASSERT_EQ(java.find<decltype(JNI_CreateJavaVM)>("JNI_CreateJavaVM")(&machine, &env, &options),
              JNI_OK);
    inOwnProcess([] {
      alarm(kSecondsUntilHung);
      // With a second thread in the child, a count of threads cannot tell whether the machine's
      // own survived the fork.
      std::thread([] {
        for (;;) pause();
      }).detach();
      expectWritten({{"YMDHMS8", 86400, "        ", 1105}});
      EXPECT_THAT(JavaService().refusal(), HasSubstr("forked after Java had started"));
    });
    // In the parent the application's machine is alive and has to be used, as a process cannot
    // have two.
    expectFirstDay();
  });
}
#endif

TEST(Java, WhatFailsForWantOfMemoryWorksOnceThereIsSome) {
  EXPECT_THAT(outputOf([] {
                setenv("JAVA_TOOL_OPTIONS", "-Xmx16m -XX:+UseSerialGC", true);
                JavaService service;
                ASSERT_EQ(service.refusal(), "");
                JNIEnv* env;
                runningMachine()->AttachCurrentThread(reinterpret_cast<void**>(&env), nullptr);
                // The frame's local references keep the arrays from being collected until it is
                // popped.
                env->PushLocalFrame(1);
                // Fills the heap: each failure halves the size, from 1 MiB down, until not even
                // one byte fits. The pending exception is cleared in each round because JNI allows
                // no allocation while one is pending.
                for (jsize size = 1 << 20; size > 0; env->ExceptionClear())
                  if (!env->NewByteArray(size)) size /= 2;
                expectWritten({{"YMDHMS8", 86400, "        ", 1105}});
                env->PopLocalFrame(nullptr);
                expectFirstDay();
              }),
              StartsWith("*ERROR: "));
}

TEST(Java, AttachingIsCountedAndEndsWithTheThread) {
  outputOf([] {
    ASSERT_TRUE(host().StartJVM());
    const int before = threadsOfJava();
    std::jthread([] {
      JNIEnv* env = nullptr;
      host().AttachCurrentThread(&env);
      // The second attachment only raises the count, so one detachment leaves the thread attached
      // and the next ends it. The conversion in between must leave the count as it was.
      host().AttachCurrentThread(&env);
      expectFirstDay();
      host().DetachCurrentThread();
      EXPECT_TRUE(isAttached());
      host().DetachCurrentThread();
      EXPECT_FALSE(isAttached());

      // Attached without the host, the thread is not the host's to detach, so the pair of calls
      // below must leave it attached.
      runningMachine()->AttachCurrentThread(reinterpret_cast<void**>(&env), nullptr);
      host().AttachCurrentThread(&env);
      host().DetachCurrentThread();
      EXPECT_TRUE(isAttached());
      // Detached behind the host's back, the thread must be attached anew by the conversion.
      // Nobody detaches it after that, so the count below shows whether its end did.
      runningMachine()->DetachCurrentThread();
      expectFirstDay();
    }).join();
    EXPECT_EQ(threadsOfJava(), before);
  });
}

TEST(Java, StoppingDestroysOnlyOurOwnMachineAndWaitsForNoThread) {
  outputOf([] {
    ASSERT_EQ(JavaService().refusal(), "");
    expectFirstDay();
    EXPECT_TRUE(host().StopJVM());
    // The service started this machine, so stopping succeeds but leaves it running and usable.
    EXPECT_TRUE(runningMachine());
    expectFirstDay();
  });
  EXPECT_THAT(
      outputOf([] {
        std::latch attached(1), stopped(1);
        const std::jthread other([&] {
          expectFirstDay();
          attached.count_down();
          stopped.wait();
        });
        attached.wait();
        // The other thread is still attached and goes on only after this call, so a stop that
        // waited for it would hang until the alarm.
        EXPECT_TRUE(host().StopJVM());
        stopped.count_down();
        EXPECT_FALSE(host().StopJVM());
        EXPECT_FALSE(runningMachine());
        // Java cannot be created again in a process that has destroyed it, hence the failure in
        // the expected output.
        expectWritten({{"YMDHMS8", 86400, "        ", 1105}});
      }),
      HasSubstr(
          "*ERROR: JNI_CreateJavaVM failed.  return code=-1\n java option 1: -Djava.class.path=/"));
}

TEST(Java, TheAccessorConvertsStringsAndReportsExceptions) {
  outputOf([] {
    const platform::TemporaryFolder folder;
    setenv("DumpJNIExceptions", folder.path().c_str(), true);
    JNIEnv* env = nullptr;
    ASSERT_TRUE(host().StartJVMAndAttachThread(&env));
    JNIAccessor accessor(env);
    // No class has been set yet, so there is nothing to look the method up in.
    EXPECT_EQ(accessor.setMethod("length", "()I"), nullptr);
    // The euro sign is 80 in windows-1252 and A4 in ISO-8859-15. Without a named encoding the
    // result is UTF-8.
    const jstring text = accessor.ToJString("\x80 5", "windows-1252");
    EXPECT_EQ(accessor.FromJString(text), "€ 5");
    EXPECT_EQ(accessor.FromJString(text, "ISO-8859-15"), "\xA4 5");
    EXPECT_EQ(accessor.FromJString(text, "no such"), "");
    EXPECT_THAT(accessor.getErrorMessage(), HasSubstr("Failed to open ucnv"));

    EXPECT_EQ(accessor.ToJString("x", "no-such"), nullptr);
    // The first check takes the exception away, so the second finds none, yet its message can
    // still be asked for.
    EXPECT_TRUE(accessor.exceptionCheck(false));
    EXPECT_FALSE(accessor.exceptionCheck());
    EXPECT_EQ(accessor.getErrorMessage(), "java.io.UnsupportedEncodingException: no-such");
    try {
      customFormatter().convertDate(86400, "bb");
      ADD_FAILURE();
    } catch (JNIException* thrown) {
      EXPECT_EQ(thrown->message, "Unknown pattern letter: b");
      EXPECT_THAT(thrown->stackTrace, HasSubstr("toCustomDateString"));
      // The exception is thrown as a pointer, so whoever catches it has to delete it.
      delete thrown;
    }
    // The pattern runs from the first exception's message to the second's, so both must stand in
    // one file, in order.
    EXPECT_THAT(platform::readFile(folder.pathOf("JNI_Exceptions.txt")),
                testing::ContainsRegex(
                    "\n time = [0-9:]{8}\\.[0-9]{3} Message : JNIAccessor::exceptionCheck"
                    "\\(\\)\n  message: no-such\n  type: .*letter: b"));
  });
}

}  // namespace
}  // namespace support
