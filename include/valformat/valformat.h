// All of libvalformat.so: values as text, and texts as values. C gets the routines only.
#pragma once

#include "valformat/routines.h"

#ifdef __cplusplus
#include "valformat/backend_settings.h"
#include "valformat/currencies.h"
#include "valformat/extension.h"
#include "valformat/formatters.h"
#include "valformat/texts.h"
#endif
