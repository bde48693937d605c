// A provider that is written in Java needs a virtual machine in the process. The bridge only makes
// sure that there is one; engine and provider find it through Java's invocation interface.
#pragma once

#include "svclayer/service/bridge/environment.h"

namespace svclayer {

// Takes the machine that is running, or starts one with the service's class path and options. It
// stays until the process ends. Throws ServiceError.
void startJavaVm(BREMIPENV& environment);

}  // namespace svclayer
