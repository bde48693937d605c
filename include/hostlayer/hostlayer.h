// All of libhostlayer.so: locks, threads, file names, and text in every encoding.
#pragma once

#include "hostlayer/collation.h"
#include "hostlayer/contract.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"
#include "hostlayer/counted_pointer.h"
#include "hostlayer/dynamic_library.h"
#include "hostlayer/events.h"
#include "hostlayer/file_name.h"
#include "hostlayer/locales.h"
#include "hostlayer/locks.h"
#include "hostlayer/serialization.h"
#include "hostlayer/strings.h"
#include "hostlayer/thread_storage.h"
#include "hostlayer/threads.h"
#include "hostlayer/values.h"
