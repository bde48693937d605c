/* A host written in C on the public header alone. It loads the engine, runs two environments side
 * by side, and unloads it, twice over. */

#define _DEFAULT_SOURCE

#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "sqlengine.h"

/* Ends the program with status 1 at the first condition that does not hold. Unlike assert, it is
   not removed by NDEBUG, so the engine calls written inside the conditions are always made. */
#define CHECK(condition)                                            \
  if (!(condition)) {                                               \
    fprintf(stderr, "line %d: not so: %s\n", __LINE__, #condition); \
    exit(1);                                                        \
  }

static const char kLibrary[] = LIBRARY_FOLDER "/libsqlengine.so";
static const LFDS_WCHAR kNothing[] = {0};
static LfdsFunctionTable engine;

/* The configuration is a local variable, so its address is valid only until this function returns.
   The environment comes back initialized and belongs to the caller, who must free it. */
static LfdsEnv* start(void) {
  SqlEngineConfig config = SQL_ENGINE_CONFIG_DEFAULTS;
  LfdsEnv* env = NULL;
  CHECK(engine.LFDS_alloc_env(&env) == LFDS_SUCCESS);
  CHECK(engine.LFDS_set_env_info(env, LFDS_ENV_INFO_SQL_ENGINE_CONFIG, &config, 0, 0) == 0);
  CHECK(engine.LFDS_init(env, kNothing, kNothing, kNothing) == LFDS_SUCCESS);
  return env;
}

static void failToConnect(LfdsEnv* env) {
  static const LFDS_WCHAR kUnknownProvider[] = {'X', 0};
  static const LFDS_WCHAR kExpected[] = {'I', 'M', '0', '0', '3', 0};
  LFDS_WCHAR state[LFDS_SQLSTATE_SIZE], message[LFDS_MESSAGE_SIZE];
  int32_t native = 0;
  LfdsConn* conn = NULL;
  CHECK(engine.LFDS_alloc_connect(env, &conn) == LFDS_SUCCESS);
  CHECK(engine.LFDS_connect(conn, kNothing, kNothing, kNothing, kNothing, kUnknownProvider,
                            kNothing, kNothing, kNothing, kNothing, NULL) == LFDS_ERROR);
  CHECK(engine.LFDS_error(env, conn, NULL, state, &native, message) == LFDS_SUCCESS);
  /* Comparing the whole buffer includes the terminator. The check after it shows that reading the
     error has removed it. */
  CHECK(memcmp(state, kExpected, sizeof state) == 0 && native == 10102);
  CHECK(engine.LFDS_error(env, conn, NULL, state, &native, message) == LFDS_NO_DATA);
  CHECK(engine.LFDS_free_connect(conn) == LFDS_SUCCESS);
}

int main(void) {
  char folder[] = "/tmp/host_in_c.XXXXXX";
  /* The new folder becomes the current one, so that any file the engine creates by a relative path
     ends up there and makes the final rmdir fail. */
  CHECK(mkdtemp(folder) && chdir(folder) == 0);

  for (int round = 0; round < 2; ++round) {
    void* library = dlopen(kLibrary, RTLD_NOW);
    CHECK(library);
    LfdsGetFunctions getFunctions = (LfdsGetFunctions)dlsym(library, "LFDS_GetFunctions");
    /* The table is filled anew in each round, because the pointers of the previous round belonged
       to a library that has been unloaded. */
    CHECK(getFunctions && getFunctions(library, &engine) == 0);

    LfdsEnv* first = start();
    LfdsEnv* second = start();
    /* Ending the first environment must not disturb the second, which is used right after this. */
    CHECK(engine.LFDS_exit(first) == LFDS_SUCCESS && engine.LFDS_free_env(first) == LFDS_SUCCESS);
    failToConnect(second);
    CHECK(engine.LFDS_free_env(second) == LFDS_SUCCESS); /* while it still runs */

    CHECK(dlclose(library) == 0);
    /* RTLD_NOLOAD gives a handle only if the library is still in memory, so null shows that
       dlclose has really unloaded it. */
    CHECK(!dlopen(kLibrary, RTLD_NOW | RTLD_NOLOAD));
  }

  CHECK(rmdir(folder) == 0); /* so the engine has left no file */
  return 0;
}
