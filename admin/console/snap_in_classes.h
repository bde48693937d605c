// From the identifier of a snap-in's class to its factory: through the registry store to a library,
// which stays loaded. A class that is not registered is asked of the library in the program's tree.
#pragma once

#include "admin/console/interfaces.h"

namespace console {

// The snap-in that the console's File menu adds.
inline constexpr char kManagerClass[] = "{7B1E5C52-3A94-4D6F-9C08-5E2F41A7D360}";

// These throw std::runtime_error with a text for the user.
Ref<IComponentData> createSnapIn(const std::string& classId);
void registerOwnSnapIn(bool isToRegister);

using SnapInMaker = std::function<Ref<IComponentData>(const std::string& classId)>;

}  // namespace console
