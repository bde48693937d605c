// Help with the local references through which native code sees Java's objects. A thread that was
// attached from outside never returns to Java to have them freed.
#pragma once

#include <jni.h>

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

}  // namespace java
