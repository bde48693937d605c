// The library as a module: what stands behind its four exports.
#pragma once

#include "admin/snapin/shell/configuration_node.h"

namespace snapin {

// The one factory of the process. Its managers get their nodes from `makeNode`.
HRESULT getClassObject(ConfigurationNodeMaker* makeNode, const GUID& classId,
                       const GUID& interfaceId, void** factory);
HRESULT canUnloadNow();
// Writes the keys of the class, or removes them. Either removes its settings.
HRESULT updateRegistry(bool isToRegister);

}  // namespace snapin
