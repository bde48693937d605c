/* Everything that an interface provider needs: the entry points that it exports, and the engine's
 * functions that it calls back. Valid as C99 and as C++. Narrow text is UTF-8, wide text UTF-16. */
#ifndef SQLENGINE_PROVIDER_H
#define SQLENGINE_PROVIDER_H

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#define DAM_API __attribute__((visibility("default")))

#ifdef __cplusplus
typedef char16_t DAM_WCHAR;
extern "C" {
#else
typedef uint16_t DAM_WCHAR;
#endif

/* ---- Handles and results ------------------------------------------------------------------- */

/* ---- Data types ---------------------------------------------------------------------------- */

/* ---- Memory trees, tracing, strings, mutexes and errors ------------------------------------ */

/* ---- Schema objects ------------------------------------------------------------------------ */

/* ---- The provider's entry points ----------------------------------------------------------- */

/* ---- Callbacks ----------------------------------------------------------------------------- */

#ifdef __cplusplus
}
#endif

#endif /* SQLENGINE_PROVIDER_H */
