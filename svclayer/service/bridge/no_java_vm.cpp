// Stands in for java_vm.cpp in a build without Java's headers.
#include "svclayer/service/bridge/java_vm.h"
#include "svclayer/service/messages.h"

namespace svclayer {

void startJavaVm(BREMIPENV&) {
  BREMERROR_Raise(message::kStepFailed,
                  "this driver was built without Java; \"./run build java\" adds it");
}

}  // namespace svclayer
