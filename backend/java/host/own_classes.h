// Our Java classes (backend/java/classes), which travel inside libjvmhost.so.
#pragma once

#include <jni.h>

namespace java {

inline constexpr char kDriverClass[] = "com/dorv/java_client/core/common/Driver";
inline constexpr char kFormatClass[] =
    "com/dorv/java_client/core/documents/data/dictionary/DORV_Format";

// Defines in the system class loader those that the machine lacks. Throws JNIException*.
void defineOwnClasses(JNIEnv* env);

}  // namespace java
