// The four exports of libmmcsnapin.so. This is the one place that knows both the shell and the
// nodes.
#include "admin/snapin/shell/module.h"
#include "platform/export.h"

using namespace snapin;

extern "C" {

EXPORTED HRESULT DllGetClassObject(const GUID& classId, const GUID& interfaceId, void** factory) {
  return getClassObject(makeConfigurationNode, classId, interfaceId, factory);
}
EXPORTED HRESULT DllCanUnloadNow() { return canUnloadNow(); }
EXPORTED HRESULT DllRegisterServer() { return updateRegistry(true); }
EXPORTED HRESULT DllUnregisterServer() { return updateRegistry(false); }
}
