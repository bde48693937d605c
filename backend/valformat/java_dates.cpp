// customFormatter, the only code of this library that needs Java.
#include <cfenv>
#include <utility>

#include "backend/java/host/own_classes.h"
#include "backend/java/references.h"
#include "hostlayer/conversions.h"
#include "jvmhost/host.h"
#include "platform/no_cancellation.h"
#include "platform/text.h"
#include "valformat/texts.h"

namespace {

// Java expects the usual rounding and no traps, and may leave control modes of its own behind.
class SavedFloatingPoint {
 public:
  SavedFloatingPoint() {
    fegetmode(&saved_);
    fesetmode(FE_DFL_MODE);
  }
  SavedFloatingPoint(const SavedFloatingPoint&) = delete;
  SavedFloatingPoint& operator=(const SavedFloatingPoint&) = delete;
  ~SavedFloatingPoint() { fesetmode(&saved_); }

 private:
  femode_t saved_;
};

struct StaticMethod {
  jclass owner;
  jmethodID id;
};

// Looked up once, since a process never has a second machine.
const StaticMethod& dateMethod(JNIEnv* env) {
  static const StaticMethod method = [env] {
    const java::LocalFrame frame(env);
    JNIAccessor accessor(env);
    accessor.setClass(java::kFormatClass);
    accessor.setStaticMethod("toCustomDateString", "(DLjava/lang/String;)Ljava/lang/String;");
    return StaticMethod{static_cast<jclass>(env->NewGlobalRef(accessor.getClass())),
                        accessor.getMethodID()};
  }();
  return method;
}

// The last pattern is kept as a Java string, since a column of dates has the same one throughout.
// Needs the host's lock.
jstring javaPattern(JNIEnv* env, const std::string& pattern) {
  static std::string& last = *new std::string;  // threads may convert while the process ends
  static jobject kept = nullptr;
  // What other bytes mean may have changed with the encoding.
  if (!kept || pattern != last || platform::asciiLength(pattern) < pattern.size()) {
    std::u16string wide;
    DORVMBGenericToU16(wide, pattern);
    const java::LocalFrame frame(env);
    const jstring made =
        env->NewString(reinterpret_cast<const jchar*>(wide.data()), jsize(wide.size()));
    JNIAccessor(env).exceptionCheck();
    env->DeleteGlobalRef(std::exchange(kept, env->NewGlobalRef(made)));
    last = pattern;
  }
  return static_cast<jstring>(kept);
}

}  // namespace

customFormatter::customFormatter() {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(JvmHost::CritSect());
  const SavedFloatingPoint saved;
  JvmHost::GetInstance()->StartJVM();
  env_ = JvmHost::GetInstance()->GetEnv();
}

std::string customFormatter::convertDate(double value, std::string pattern) {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(JvmHost::CritSect());
  // Asked again, in case the machine has been stopped or the thread detached.
  if (!env_ || !(env_ = JvmHost::GetInstance()->GetEnv())) return {};
  const SavedFloatingPoint saved;
  const StaticMethod& method = dateMethod(env_);
  const jobject result =
      env_->CallStaticObjectMethod(method.owner, method.id, value, javaPattern(env_, pattern));
  JNIAccessor(env_).exceptionCheck();
  if (!result) return {};
  const std::u16string wide = java::charactersOf(env_, static_cast<jstring>(result));
  env_->DeleteLocalRef(result);
  if (platform::asciiLength(wide) == wide.size()) return {wide.begin(), wide.end()};
  std::string text;
  DORVMBU16ToGeneric(text, wide);
  return text;
}
