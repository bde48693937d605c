// The build compiles the classes below CLASS_FOLDER, from where the assembler takes their bytes.
#include "backend/java/host/own_classes.h"

#include "backend/java/references.h"
#include "jnibridge/jnibridge.h"

// Carries compiled Java classes inside the library and defines in the system class loader those
// that can't be found. The macro has the assembler copy a class file between two labels, whose
// distance is its size. Each class is looked up first, so one from the class path takes precedence
// and a repeated call defines nothing new.
#define EMBED_CLASS(symbol, file)                                                 \
  asm(".pushsection .rodata\n" #symbol                                            \
      ":\n"                                                                       \
      ".incbin \"" CLASS_FOLDER "/com/dorv/java_client/core/" file "\"\n" #symbol \
      "End:\n.popsection");                                                       \
  extern "C" [[gnu::visibility("hidden")]] const jbyte symbol[], symbol##End[]

EMBED_CLASS(driverBytes, "common/Driver.class");
EMBED_CLASS(formatBytes, "documents/data/dictionary/DORV_Format.class");

namespace java {
namespace {

void defineIfMissing(JNIEnv* env, const char* name, const jbyte* begin, const jbyte* end) {
  if (findClass(env, name)) return;
  // The failed search left its exception pending, and the lookups below may not run with one.
  env->ExceptionClear();
  JNIAccessor accessor(env);
  accessor.setClass("java/lang/ClassLoader");
  accessor.setStaticMethod("getSystemClassLoader", "()Ljava/lang/ClassLoader;");
  const jobject loader = env->CallStaticObjectMethod(accessor.getClass(), accessor.getMethodID());
  // Throws before a loader that Java failed to give is used.
  accessor.exceptionCheck();
  // The reference to the new class isn't kept, because users find it by name.
  env->DefineClass(name, loader, begin, jsize(end - begin));
  accessor.exceptionCheck();
}

}  // namespace

void defineOwnClasses(JNIEnv* env) {
  defineIfMissing(env, kDriverClass, driverBytes, driverBytesEnd);
  defineIfMissing(env, kFormatClass, formatBytes, formatBytesEnd);
}

}  // namespace java
