// What calls into Java need beside JNIAccessor: frames for the local references through which
// native code sees objects, the characters of a string, and classes. A thread that was attached
// from outside never returns to Java to have its references freed.
#pragma once

#include <jni.h>

#include <algorithm>
#include <string>

namespace java {

// Frees the local references that are made while it lives.
class LocalFrame {
 public:
  explicit LocalFrame(JNIEnv* env)
      : env_(env->PushLocalFrame(kCapacity) == JNI_OK ? env : nullptr) {}
  LocalFrame(const LocalFrame&) = delete;
  LocalFrame& operator=(const LocalFrame&) = delete;
  ~LocalFrame() {
    if (env_) env_->PopLocalFrame(nullptr);
  }

 private:
  static constexpr jint kCapacity = 16;

  JNIEnv* const env_;
};

// The characters of a string that is not null.
inline std::u16string charactersOf(JNIEnv* env, jstring text) {
  std::u16string characters(env->GetStringLength(text), u'\0');
  env->GetStringRegion(text, 0, jsize(characters.size()),
                       reinterpret_cast<jchar*>(characters.data()));
  return characters;
}

// Null on failure, with an exception pending. FindClass asks the class loader of the Java method
// that has called us, if any, which needn't know the system's classes, where ours are.
inline jclass findClass(JNIEnv* env, const char* name) {
  constexpr jint kReferences = 8;
  jobject found = env->FindClass(name);
  if (found || env->PushLocalFrame(kReferences) != JNI_OK) return static_cast<jclass>(found);
  const jthrowable reason = env->ExceptionOccurred();
  env->ExceptionClear();
  std::string dotted = name;
  std::ranges::replace(dotted, '/', '.');
  // Without memory, any of these is null.
  const jclass type = env->FindClass("java/lang/ClassLoader");
  const jmethodID getLoader =
      type ? env->GetStaticMethodID(type, "getSystemClassLoader", "()Ljava/lang/ClassLoader;")
           : nullptr;
  const jobject loader = getLoader ? env->CallStaticObjectMethod(type, getLoader) : nullptr;
  const jmethodID load =
      loader ? env->GetMethodID(type, "loadClass", "(Ljava/lang/String;)Ljava/lang/Class;")
             : nullptr;
  if (const jstring text = load ? env->NewStringUTF(dotted.c_str()) : nullptr)
    found = env->CallObjectMethod(loader, load, text);
  if (!found) {
    env->ExceptionClear();
    env->Throw(reason);
  }
  return static_cast<jclass>(env->PopLocalFrame(found));
}

}  // namespace java
