// A provider that is written in Java needs a virtual machine in the process. The bridge only makes
// sure that there is one; engine and provider find it through Java's invocation interface.
#pragma once

#include "svclayer/config/settings.h"
#include "svclayer/service/trace.h"

namespace svclayer {

// Takes the machine that is running, or starts one with the service's class path and options. It
// stays until the process ends. Throws ServiceError.
void startJavaVm(const Settings& service, BREMTRACE& trace);

}  // namespace svclayer
