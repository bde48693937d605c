// All of liberrtexts.so: message catalogues, raising errors, and monitors for warnings.
#pragma once

#include "errtexts/error_monitor.h"
#include "errtexts/error_text.h"
#include "errtexts/text_file.h"
