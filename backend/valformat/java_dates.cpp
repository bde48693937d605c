// customFormatter, the only code of this library that needs Java.
#include <cfenv>

#include "backend/java/host/own_classes.h"
#include "backend/java/references.h"
#include "hostlayer/conversions.h"
#include "jvmhost/host.h"
#include "valformat/texts.h"

namespace {

// Java expects the usual rounding and no traps, and may leave a state of its own behind.
class SavedFloatingPoint {
 public:
  SavedFloatingPoint() {
    std::fegetenv(&saved_);
    std::fesetenv(FE_DFL_ENV);
  }
  SavedFloatingPoint(const SavedFloatingPoint&) = delete;
  SavedFloatingPoint& operator=(const SavedFloatingPoint&) = delete;
  ~SavedFloatingPoint() { std::fesetenv(&saved_); }

 private:
  std::fenv_t saved_;
};

struct StaticMethod {
  jclass owner;
  jmethodID id;
};

// Looked up once, since a process never has a second machine.
const StaticMethod& dateMethod(JNIEnv* env) {
  static const StaticMethod method = [env] {
    JNIAccessor accessor(env);
    accessor.setClass(java::kFormatClass);
    accessor.setStaticMethod("toCustomDateString", "(DLjava/lang/String;)Ljava/lang/String;");
    return StaticMethod{static_cast<jclass>(env->NewGlobalRef(accessor.getClass())),
                        accessor.getMethodID()};
  }();
  return method;
}

}  // namespace

customFormatter::customFormatter() {
  const CriticalSection::Lock lock(JvmHost::CritSect());
  JvmHost& host = *JvmHost::GetInstance();
  if (!host.IsStarted()) {
    const SavedFloatingPoint saved;
    host.StartJVM();
  }
  env_ = host.GetEnv();
}

std::string customFormatter::convertDate(double value, std::string pattern) {
  const CriticalSection::Lock lock(JvmHost::CritSect());
  // Asked again, in case the machine has been stopped or the thread detached.
  if (!env_ || !(env_ = JvmHost::GetInstance()->GetEnv())) return {};
  const SavedFloatingPoint saved;
  const java::LocalFrame frame(env_);
  const StaticMethod& method = dateMethod(env_);
  JNIAccessor accessor(env_);

  std::u16string wide;
  DORVMBGenericToU16(wide, pattern);
  const jstring javaPattern =
      env_->NewString(reinterpret_cast<const jchar*>(wide.data()), jsize(wide.size()));
  accessor.exceptionCheck();
  const jobject result = env_->CallStaticObjectMethod(method.owner, method.id, value, javaPattern);
  accessor.exceptionCheck();
  std::string text;
  if (result) DORVMBU16ToGeneric(text, java::charactersOf(env_, static_cast<jstring>(result)));
  return text;
}
