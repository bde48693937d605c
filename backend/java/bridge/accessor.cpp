// JNIAccessor. Describing an exception means calling Java, which can fail in turn, as when memory
// has run out. A part of the description that fails stays empty.
#include <fcntl.h>
#include <sys/stat.h>
#include <unicode/ucnv.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <ctime>

#include "backend/java/references.h"
#include "jnibridge/jnibridge.h"

namespace {

// Wraps JNI calls so that a failure in Java ends as a C++ exception or a null. The setters store
// what they find in the accessor, and the method lookups need the class stored by setClass before
// them. A failed lookup goes to exceptionCheck, which clears the Java exception, has Java describe
// it, keeps one part as the error message, hands the whole to dump and throws if asked to.
// FromJString and ToJString carry text between Java and bytes; the description passes through the
// former.
constexpr char kReturnsString[] = "()Ljava/lang/String;";
constexpr long kNanosecondsPerMillisecond = 1'000'000;

// One write for an entry, so that those of several threads and processes don't mix.
void dump(const std::string& report) {
  // The variable names the folder for the reports. Unset or empty, nothing is written.
  const char* const folder = std::getenv("DumpJNIExceptions");
  if (!folder || !*folder) return;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm clock;
  localtime_r(&now.tv_sec, &clock);
  char head[80];
  std::snprintf(head, sizeof head, " time = %02d:%02d:%02d.%03ld Message : ", clock.tm_hour,
                clock.tm_min, clock.tm_sec, now.tv_nsec / kNanosecondsPerMillisecond);
  const std::string entry = head + report + "\n";
  // O_APPEND puts each write at the end the file has at that moment. O_NOFOLLOW makes the opening
  // fail if the file is a symbolic link, and the entry is then dropped without a word.
  const int file = open((std::string(folder) + "/JNI_Exceptions.txt").c_str(),
                        O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, DEFFILEMODE);
  if (file < 0) return;
  [[maybe_unused]] const ssize_t written = write(file, entry.data(), entry.size());
  close(file);
}

// Null on failure, with an exception pending.
template <typename... Arguments>
jobject construct(JNIEnv* env, const char* className, const char* signature,
                  Arguments... arguments) {
  const jclass type = env->FindClass(className);
  if (!type) return nullptr;
  const jmethodID constructor = env->GetMethodID(type, "<init>", signature);
  const jobject object = constructor ? env->NewObject(type, constructor, arguments...) : nullptr;
  // JNI allows this call while an exception is pending, so the one of a failed lookup or
  // constructor still reaches the caller.
  env->DeleteLocalRef(type);
  return object;
}

// Calls a method that returns a string. Null on failure, with no exception pending.
jstring textOf(JNIEnv* env, jobject object, const char* name) {
  // The reference to the class isn't deleted here. The frame in exceptionCheck frees it, as it
  // does the returned text.
  const jmethodID method = env->GetMethodID(env->GetObjectClass(object), name, kReturnsString);
  const jobject text = method ? env->CallObjectMethod(object, method) : nullptr;
  env->ExceptionClear();
  return static_cast<jstring>(text);
}

// Lets Java print into a byte stream in memory and reads that back as text. Each step runs only if
// the one before gave something, so no JNI lookup is made with an exception pending.
jstring stackTraceOf(JNIEnv* env, jthrowable thrown) {
  const jobject bytes = construct(env, "java/io/ByteArrayOutputStream", "()V");
  const jobject stream =
      bytes ? construct(env, "java/io/PrintStream", "(Ljava/io/OutputStream;)V", bytes) : nullptr;
  const jmethodID print = stream ? env->GetMethodID(env->GetObjectClass(thrown), "printStackTrace",
                                                    "(Ljava/io/PrintStream;)V")
                                 : nullptr;
  if (print) env->CallVoidMethod(thrown, print, stream);
  env->ExceptionClear();
  return print ? textOf(env, bytes, "toString") : nullptr;
}

}  // namespace

// Both accessors hold the very same references, since no new ones are made. The error message
// isn't taken along.
JNIAccessor::JNIAccessor(const JNIAccessor& other)
    : env_(other.env_), class_(other.class_), method_(other.method_), object_(other.object_) {}

JNIAccessor::~JNIAccessor() = default;

jclass JNIAccessor::setClass(const char* name) {
  if (!(class_ = java::findClass(env_, name))) exceptionCheck();
  return class_;
}

jmethodID JNIAccessor::setMethod(const char* name, const char* signature) {
  // The test of class_ keeps the null that a failed setClass leaves from reaching JNI, which
  // doesn't accept it.
  if (class_ && !(method_ = env_->GetMethodID(class_, name, signature))) exceptionCheck();
  return method_;
}

jmethodID JNIAccessor::setStaticMethod(const char* name, const char* signature) {
  if (class_ && !(method_ = env_->GetStaticMethodID(class_, name, signature))) exceptionCheck();
  return method_;
}

std::string JNIAccessor::FromJString(jstring text, const char* codePage) {
  if (!text) return {};
  UErrorCode status = U_ZERO_ERROR;
  // A null name makes ICU open its default converter, so a null and an empty code page mean the
  // same.
  const icu::LocalUConverterPointer converter(
      ucnv_open(codePage && *codePage ? codePage : nullptr, &status));
  if (U_FAILURE(status)) {
    errorMessage_ = "Failed to open ucnv, error message was: " + std::to_string(status);
    dump(errorMessage_);
    return {};
  }
  const std::u16string characters = java::charactersOf(env_, text);
  const int length = int(characters.size());
  // ICU's macro gives the worst case, with room for ten characters more: 5 characters of at most 3
  // bytes get (5 + 10) * 3 = 45. So one conversion is enough, and its result cuts the string to
  // the true length.
  std::string bytes(
      UCNV_GET_MAX_BYTES_FOR_STRING(length, ucnv_getMaxCharSize(converter.getAlias())), '\0');
  bytes.resize(ucnv_fromUChars(converter.getAlias(), bytes.data(), int(bytes.size()),
                               characters.data(), length, &status));
  return bytes;
}

// Java does the decoding, through a constructor of String. A null result leaves an exception
// pending, as when memory runs out or the charset is unknown. The name of the charset is converted
// by a call without one, so the recursion ends after one level.
jstring JNIAccessor::ToJString(const char* bytes, const char* charset) {
  const jsize length = jsize(std::strlen(bytes));
  const jbyteArray array = env_->NewByteArray(length);
  if (!array) return nullptr;
  env_->SetByteArrayRegion(array, 0, length, reinterpret_cast<const jbyte*>(bytes));
  jobject text = nullptr;
  if (!charset) {
    text = construct(env_, "java/lang/String", "([B)V", array);
  } else if (const jstring name = ToJString(charset)) {
    text = construct(env_, "java/lang/String", "([BLjava/lang/String;)V", array, name);
    env_->DeleteLocalRef(name);
  }
  env_->DeleteLocalRef(array);
  return static_cast<jstring>(text);
}

bool JNIAccessor::exceptionCheck(bool throwIt) {
  if (!env_->ExceptionCheck()) return false;
  // The frame comes first so that it also frees the reference to the exception. JNI allows pushing
  // it while the exception is pending.
  const java::LocalFrame frame(env_);
  const jthrowable thrown = env_->ExceptionOccurred();
  // Describing the exception calls Java, which is not allowed while one is pending. The reference
  // must be taken before, because clearing forgets it.
  env_->ExceptionClear();
  const JNIException exception{FromJString(textOf(env_, thrown, "getMessage")),
                               FromJString(textOf(env_, thrown, "toString")),
                               FromJString(stackTraceOf(env_, thrown))};
  // Set only after the conversions, which may have left a message of their own here.
  errorMessage_ = exception.type;
  dump("JNIAccessor::exceptionCheck()\n  message: " + exception.message +
       "\n  type: " + exception.type + "\n  stack: " + exception.stackTrace);
  // The catcher owns the object and must delete it. It holds only C++ strings, so it outlives the
  // frame.
  if (throwIt) throw new JNIException(exception);
  return true;
}
