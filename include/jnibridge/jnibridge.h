// libjnibridge.so: finding Java's classes and methods, converting its strings, and turning its
// exceptions into ours.
//
// This header doesn't need <jni.h>, but whoever calls into Java does.
#pragma once

#include <string>

// As <jni.h> has them.
struct JNIEnv_;
struct _jmethodID;
class _jobject;
class _jclass;
class _jstring;
using JNIEnv = JNIEnv_;
using jmethodID = _jmethodID*;
using jobject = _jobject*;
using jclass = _jclass*;
using jstring = _jstring*;

#pragma GCC visibility push(default)

// A Java exception, in UTF-8. It is thrown as a pointer, and the catcher deletes it.
struct JNIException {
  std::string message;
  std::string type;  // the exception's toString()
  std::string stackTrace;
};

// Belongs to the thread whose environment it holds. The classes and strings that it returns are
// local references of the caller.
class JNIAccessor {
 public:
  explicit JNIAccessor(JNIEnv* env) : env_(env) {}
  // The copy has no error message.
  JNIAccessor(const JNIAccessor& other);
  JNIAccessor& operator=(const JNIAccessor&) = default;
  virtual ~JNIAccessor();

  void setEnv(JNIEnv* env) { env_ = env; }
  void setObject(jobject object) { object_ = object; }
  jobject getObject() const { return object_; }
  jclass getClass() const { return class_; }
  jmethodID getMethodID() const { return method_; }
  const std::string& getErrorMessage() const { return errorMessage_; }

  // What is found becomes the current class or method. A failure leaves that null and throws as
  // `exceptionCheck` does. Without a current class the method stays as it is.
  jclass setClass(const char* name);
  jmethodID setMethod(const char* name, const char* signature);
  jmethodID setStaticMethod(const char* name, const char* signature);

  // Null or an empty name is ICU's default code page, UTF-8. An unknown one gives the empty text
  // and an error message.
  std::string FromJString(jstring text, const char* codePage = nullptr);
  // Null is Java's default character set. Returns null on failure, with an exception pending.
  jstring ToJString(const char* bytes, const char* charset = nullptr);

  // False when no Java exception is pending. Else clears it, makes it the error message, appends it
  // to JNI_Exceptions.txt in the folder that the variable DumpJNIExceptions names, if any, and
  // throws JNIException* or returns true.
  bool exceptionCheck(bool throwIt = true);

 private:
  JNIEnv* env_;
  jclass class_ = nullptr;
  jmethodID method_ = nullptr;
  jobject object_ = nullptr;
  std::string errorMessage_;
};

#pragma GCC visibility pop
