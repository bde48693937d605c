// Services for providers that are written in Java, with a real virtual machine.
#include <jni.h>
#include <unistd.h>

#include "platform/library.h"
#include "platform/registry.h"
#include "tests/service/service_fixture.h"

// The machine lives, with all it has allocated, until the process ends.
extern "C" LFDS_API const char* __asan_default_options() { return "detect_leaks=0:handle_segv=0"; }

namespace support {
namespace {

// Starts and ends with a newline, so that it can follow one setting and be followed by the next.
const std::string kJava = "\nServiceIdentification=LF6_LumenforgeSDKforJava\n";

platform::RegistryKey registryKey() {
  return {platform::RegistryRoot::kCurrentConfig,
          "Software\\Brightmoss\\Lumenforge\\" + platform::programPath()};
}

std::string javaProperty(const char* name) {
  // The library is only asked for machines that exist, which starts none. If it can't be loaded,
  // count stays 0 and the answer is "no machine".
  const auto java = platform::Library::load("libjvm.so");
  JavaVM* machine = nullptr;
  jsize count = 0;
  if (java)
    java.find<decltype(JNI_GetCreatedJavaVMs)>("JNI_GetCreatedJavaVMs")(&machine, 1, &count);
  if (count == 0) return "no machine";
  JNIEnv* environment;
  // A JNI environment belongs to one thread, so the calling thread must be attached before it can
  // look up a class.
  machine->AttachCurrentThread(reinterpret_cast<void**>(&environment), nullptr);
  const jclass system = environment->FindClass("java/lang/System");
  const jmethodID getProperty = environment->GetStaticMethodID(
      system, "getProperty", "(Ljava/lang/String;)Ljava/lang/String;");
  const auto value = static_cast<jstring>(
      environment->CallStaticObjectMethod(system, getProperty, environment->NewStringUTF(name)));
  return value ? environment->GetStringUTFChars(value, nullptr) : "not set";
}

// In a process of its own, which has no machine afterwards and can get none.
TEST(JavaVmDeathTest, AFailedStartIsAnErrorEveryTimeWhateverTheRegistrySays) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "Java doesn't run under the thread sanitizer";
#endif
  // With "jdwp" in it, an option other than the agent is not tried beforehand.
  Site site(kJava + "ServiceJVMClassPath=x\nServiceJVMOptions=-XX:VMOptionsFile=/no/jdwp\n");
  setenv("TABULON_REGISTRY", site.folder.path().c_str(), true);
  const auto countFailures = [&] {
    // This runs in the child, so the entry stands under the child's own process id, where a
    // successful start also leaves one. Creating the machine must be tried and refused all the
    // same, in the second round as in the first.
    registryKey().setNumber(std::to_string(getpid()), 4711);
    int failures = 0;
    for (int round = 0; round < 2; ++round)
      failures += REFUSAL_OF(Session(site, false)).find("JNI_CreateJavaVM") != std::string::npos;
    return failures;
  };
  // The exit status carries the count out of the child: 2 means that both rounds failed in
  // JNI_CreateJavaVM.
  EXPECT_EXIT(_exit(countFailures()), testing::ExitedWithCode(2), "");
}

TEST(JavaVm, TheFirstServiceStartsItAndTheSecondFindsIt) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "Java doesn't run under the thread sanitizer";
#endif
  // The first class path has empty entries, which are dropped, and a relative one, which is
  // resolved against the site's folder. The surplus blanks between and around the options must do
  // no harm.
  Site site(
      kJava +
          "ServiceJVMClassPath=provider.jar::/opt/more:\nServiceJVMOptions= -Xmx64m  -CP "
          "-Dcolour=blue ",
      "",
      "[Service_1]\nServiceName=Second" + kJava +
          "ServiceJVMClassPath=/other\n[Service_2]\nServiceName=NoClassPath" + kJava +
          "[Service_3]\nServiceName=Elsewhere" + kJava +
          "ServiceJVMClassPath=x\nServiceJVMLocation=/nowhere\n[Service_4]\nServiceName=Greedy" +
          kJava +
          "ServiceJVMClassPath=x\nServiceJVMOptions=-Xmx64m -Xms128m "
          "-Dpassword=x\n[Service_5]\nServiceName=Guarded" +
          kJava +
          "ServiceJVMClassPath=x\nServiceJVMOptions=-Djava.security.manager=no.Such\n"
          "[Service_6]\nServiceName=Debugged" +
          kJava +
          "ServiceJVMClassPath=x\nServiceJVMOptions=-agentlib:jdwp=wrong\n"
          "[Service_7]\nServiceName=Modular" +
          kJava + "ServiceJVMClassPath=x\nServiceJVMOptions=--add-modules  no.such -Xmx64m\n");
  setenv("TABULON_REGISTRY", site.folder.path().c_str(), true);
  unsetenv("CLASSPATH");
  const auto connect = [&](const char* service) {
    return REFUSAL_OF(Session(site.manager).connect(site.address(service)));
  };

  // The refusals must come before the first success. A process gets one machine, and once it runs,
  // later services share it, so the options of these would no longer be put to the test.
  EXPECT_THAT(connect("NoClassPath"), HasSubstr("NoClassPath has no class path"));
  EXPECT_THAT(connect("Elsewhere"), HasSubstr("/nowhere/libjvm.so"));
  // Asked for such machines, Java would end the process.
  EXPECT_THAT(connect("Greedy"), AllOf(HasSubstr("larger value than the maximum heap size"),
                                       Not(HasSubstr("password"))));
  EXPECT_THAT(connect("Guarded"), HasSubstr("ClassNotFoundException: no.Such.\n"));
  EXPECT_THAT(connect("Debugged"), HasSubstr("option syntax error: -agentlib:jdwp=wrong.\n"));
  EXPECT_THAT(connect("Modular"), HasSubstr("Module no.such not found"));
  // None of the refused starts may leave a machine behind, or the settings of Local would come too
  // late.
  EXPECT_EQ(javaProperty("colour"), "no machine");

  ASSERT_EQ(connect("Local"), "");
  // Second names /other as its class path, but the running machine keeps the path it was started
  // with, as the comparison below shows.
  ASSERT_EQ(connect("Second"), "");
  EXPECT_EQ(javaProperty("colour"), "blue");
  EXPECT_EQ(javaProperty("java.class.path"), site.folder.pathOf("provider.jar") + ":/opt/more");
  EXPECT_TRUE(registryKey().number(std::to_string(getpid())));
}

}  // namespace
}  // namespace support
