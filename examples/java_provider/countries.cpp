// A provider whose rows come from Java: it serves the table COUNTRIES. The service has started
// Java; this finds the machine, attaches each thread to it, and detaches the thread when that ends.
// docs/providers.md walks through it. ../provider shows more of what a provider can do.
#include <dlfcn.h>
#include <jni.h>
#include <pthread.h>

#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "sqlengine_provider.h"

namespace {

constexpr const char* kColumns[] = {"CODE", "NAME"};
constexpr int kColumnCount = 2, kTextSize = 60;

JavaVM* findMachine() {
  void* const library = dlopen("libjvm.so", RTLD_NOW | RTLD_NOLOAD);
  if (!library) return nullptr;
  const auto getCreated =
      reinterpret_cast<decltype(&JNI_GetCreatedJavaVMs)>(dlsym(library, "JNI_GetCreatedJavaVMs"));
  JavaVM* machine = nullptr;
  jsize count = 0;
  getCreated(&machine, 1, &count);
  return machine;
}

JavaVM* machine() {
  static JavaVM* const found = findMachine();
  return found;
}

// The thread belongs to the application and may end at any time, so its end detaches it. Else it
// would stay in Java for ever. The library must not be unloaded before, which is what the linker's
// option "nodelete" is for. A thread of Java's own is left alone. Null after an error.
JNIEnv* attachedThread(DAM_HDBC hdbc) {
  static const pthread_key_t atThreadEnd = [] {
    pthread_key_t key;
    pthread_key_create(&key, [](void*) { machine()->DetachCurrentThread(); });
    return key;
  }();
  void* env = nullptr;
  if (machine() && machine()->GetEnv(&env, JNI_VERSION_1_6) == JNI_EDETACHED &&
      machine()->AttachCurrentThreadAsDaemon(&env, nullptr) == JNI_OK)
    pthread_setspecific(atThreadEnd, env);
  if (!env) dam_addErrorEx(hdbc, nullptr, "HY000", 0, "Java isn't running, or takes no thread");
  return static_cast<JNIEnv*>(env);
}

// Java frees the objects that a call has used only when native code returns to it, which an
// attached thread never does. So each call has a frame for them.
struct Frame {
  explicit Frame(JNIEnv* env) : env(env) { env->PushLocalFrame(16); }
  ~Frame() { env->PopLocalFrame(nullptr); }
  JNIEnv* const env;
};

// Makes Java's exception the error.
int fail(JNIEnv* env, DAM_HDBC hdbc, DAM_HSTMT hstmt) {
  const jthrowable thrown = env->ExceptionOccurred();
  env->ExceptionClear();
  const jmethodID toString =
      env->GetMethodID(env->GetObjectClass(thrown), "toString", "()Ljava/lang/String;");
  const auto text = static_cast<jstring>(env->CallObjectMethod(thrown, toString));
  env->ExceptionClear();
  std::u16string reason(text ? env->GetStringLength(text) : 0, u'\0');
  if (text)
    env->GetStringRegion(text, 0, jsize(reason.size()), reinterpret_cast<jchar*>(reason.data()));
  dam_addErrorExW(hdbc, hstmt, u"HY000", 0, text ? reason.c_str() : u"Java has failed");
  return DAM_FAILURE;
}

// The process's class path is that of whoever started Java first, maybe the application. A class
// loader of one's own doesn't depend on it. Null with an exception pending.
jclass load(JNIEnv* env, const std::string& address, const std::string& name) {
  const jclass urlClass = env->FindClass("java/net/URL");
  const jclass loaderClass = urlClass ? env->FindClass("java/net/URLClassLoader") : nullptr;
  if (!loaderClass) return nullptr;
  const jobject url =
      env->NewObject(urlClass, env->GetMethodID(urlClass, "<init>", "(Ljava/lang/String;)V"),
                     env->NewStringUTF(address.c_str()));
  const jobject urls = url ? env->NewObjectArray(1, urlClass, url) : nullptr;
  const jobject loader =
      urls ? env->NewObject(loaderClass,
                            env->GetMethodID(loaderClass, "<init>", "([Ljava/net/URL;)V"), urls)
           : nullptr;
  if (!loader) return nullptr;
  return static_cast<jclass>(env->CallObjectMethod(
      loader, env->GetMethodID(loaderClass, "loadClass", "(Ljava/lang/String;)Ljava/lang/Class;"),
      env->NewStringUTF(name.c_str())));
}

struct Source {
  jclass type;
  jmethodID row;
};

// The class of a data source is loaded by its first connection and then kept, for all of them. One
// for each connection would stay in memory until Java next collects classes, and share no fields.
const Source* sourceAt(JNIEnv* env, const std::string& address, const std::string& name) {
  static std::mutex loading;
  static auto& sources = *new std::map<std::pair<std::string, std::string>, Source>;
  const std::lock_guard<std::mutex> lock(loading);
  const auto known = sources.find({address, name});
  if (known != sources.end()) return &known->second;
  const jclass type = load(env, address, name);
  const jmethodID row = type ? env->GetStaticMethodID(type, "row", "(I)[[B") : nullptr;
  if (!row) return nullptr;
  const Source source{static_cast<jclass>(env->NewGlobalRef(type)), row};
  return &sources.insert({{address, name}, source}).first->second;
}

struct Connection {
  DAM_HDBC hdbc;
  const Source& source;
};

Connection& connectionOf(IP_HDBC self) { return *reinterpret_cast<Connection*>(self); }

// Builds a row, lets the engine test it, and hands it over or frees it.
int offer(JNIEnv* env, DAM_HSTMT hstmt, const DAM_HCOL* hcols, jobjectArray values) {
  const DAM_HROW row = dam_allocRow(hstmt);
  if (!row) return DAM_FAILURE;
  for (int i = 0; i < kColumnCount; ++i) {
    const auto value = static_cast<jbyteArray>(env->GetObjectArrayElement(values, i));
    std::string text(value ? env->GetArrayLength(value) : 0, '\0');
    if (value)
      env->GetByteArrayRegion(value, 0, jsize(text.size()), reinterpret_cast<jbyte*>(text.data()));
    if (dam_addValToRow(hstmt, row, hcols[i], SQL_VARCHAR, text.data(),
                        value ? int(text.size()) : XO_NULL_DATA))
      return DAM_FAILURE;
  }
  const int wanted = dam_isTargetRow(hstmt, row);
  if (wanted == DAM_TRUE) return dam_addRowToTable(hstmt, row);
  dam_freeRow(row);
  return wanted == DAM_FALSE ? DAM_SUCCESS : DAM_FAILURE;
}

}  // namespace

int LFIP_init(int, XM_TREE, IP_HENV*) { return DAM_SUCCESS; }
int LFIP_exit(IP_HENV) { return DAM_SUCCESS; }
int LFIP_startTransaction(DAM_HDBC, IP_HDBC) { return DAM_SUCCESS; }
int LFIP_endTransaction(DAM_HDBC, IP_HDBC, int) { return DAM_SUCCESS; }

// `properties` is DataSourceIPProperties: the address of the classes.
int LFIP_connect(DAM_HDBC hdbc, IP_HENV, XM_TREE, const char*, const char*, const char*,
                 const char*, const char* properties, const char*, IP_HDBC* self) {
  JNIEnv* const env = attachedThread(hdbc);
  char name[100];
  int length;
  if (!env || dam_getInfo(hdbc, nullptr, DAM_INFO_IP_CLASS, name, sizeof name, &length))
    return DAM_FAILURE;
  const Frame frame(env);
  const Source* const source = sourceAt(env, properties, name);
  if (!source) return fail(env, hdbc, nullptr);
  *self = new Connection{hdbc, *source};
  return DAM_SUCCESS;
}

int LFIP_disconnect(DAM_HDBC, IP_HDBC self) {
  delete &connectionOf(self);
  return DAM_SUCCESS;
}

// Who claims both of what is said on joins here, and no IP_SUPPORT_OP_*, is asked for a joined
// table once, and not for each row of the other.
int LFIP_getSupport(IP_HDBC, int question, int* answer) {
  *answer = question == IP_TABLE_SUPPORT_SELECT || question == IP_SUPPORT_DYNAMIC_SCHEMA ||
            question == IP_SUPPORT_BLOCK_JOIN;
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV, IP_HDBC, void*, int item, void* buffer, int, int*) {
  if (item != IP_INFO_ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND) return DAM_NOT_AVAILABLE;
  const int16_t yes = 1;
  std::memcpy(buffer, &yes, sizeof yes);
  return DAM_SUCCESS;
}

int LFIP_schema(DAM_HDBC, IP_HDBC, XM_TREE tree, int kind, DAM_OBJ_LIST list, DAM_OBJ search) {
  int status = DAM_SUCCESS;
  if (kind == DAMOBJ_TYPE_TABLE)
    status = dam_add_damobj_table(tree, list, search, "SCHEMA", "LFUSER", "COUNTRIES", "TABLE",
                                  nullptr, nullptr, nullptr, "The countries that Java knows");
  if (kind == DAMOBJ_TYPE_COLUMN)
    for (const char* column : kColumns)
      status |= dam_add_damobj_column(tree, list, search, "SCHEMA", "LFUSER", "COUNTRIES", column,
                                      SQL_VARCHAR, "VARCHAR", kTextSize, kTextSize, 10, 0, 0,
                                      DAMOBJ_NULL, nullptr, nullptr, 0, 0, nullptr);
  return status;
}

int LFIP_execute(IP_HDBC self, DAM_HSTMT hstmt, int, DAM_HCOL, int64_t*) {
  const Connection& connection = connectionOf(self);
  JNIEnv* const env = attachedThread(connection.hdbc);
  if (!env) return DAM_FAILURE;
  DAM_HCOL hcols[kColumnCount];
  for (int i = 0; i < kColumnCount; ++i) hcols[i] = dam_getCol(hstmt, kColumns[i]);
  for (int number = 0;; ++number) {
    const Frame frame(env);
    const auto values = static_cast<jobjectArray>(
        env->CallStaticObjectMethod(connection.source.type, connection.source.row, number));
    if (env->ExceptionCheck()) return fail(env, connection.hdbc, hstmt);
    if (!values) return DAM_SUCCESS;
    if (offer(env, hstmt, hcols, values) != DAM_SUCCESS) return DAM_FAILURE;
  }
}
