// All of libjvmhost.so: the process's Java machine and its configuration file.
#pragma once

#include "jvmhost/configuration.h"
#include "jvmhost/host.h"
