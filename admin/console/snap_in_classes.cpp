// A library that has made widgets cannot be unloaded: Qt keeps pointers into it.
#include "admin/console/snap_in_classes.h"

#include <QUuid>
#include <stdexcept>

#include "admin/console/registration.h"
#include "platform/library.h"
#include "platform/paths.h"

namespace console {
namespace {

// Finds the library for a class id and creates the snap-in through its exported COM entry points.
// A registered path wins; otherwise a program in /opt/x/bin uses /opt/x/lib/libmmcsnapin.so.
// Failures are thrown as std::runtime_error, which SnapIn::start() catches.
std::string ownLibrary() {
  return platform::canonicalPath(
      platform::joinPath(platform::folderOf(platform::programPath()), "../lib/libmmcsnapin.so"));
}

template <typename Function>
Function& exportOf(const std::string& path, const char* name) {
  const auto library = platform::Library::load(path);
  if (!library) throw std::runtime_error("The snap-in cannot be loaded: " + library.reason());
  // Has to come before the return: the function handed back lies in the library and outlives this
  // local handle.
  library.pin();
  if (Function* function = library.find<Function>(name)) return *function;
  throw std::runtime_error(path + " is no snap-in.");
}

}  // namespace

Ref<IComponentData> createSnapIn(const std::string& classId) {
  const QUuid id(QString::fromStdString(classId));
  // Text that is no UUID becomes the all-zero GUID without an error, so refusing it is left to the
  // library.
  const GUID guid{id.data1, id.data2, id.data3, std::to_array(id.data4)};
  const std::string path =
      registeredText(classKey(classId) + "\\InprocServer32", "").value_or(ownLibrary());
  void* factory = nullptr;
  Ref<IComponentData> instance;
  // The order matters: factory is used only once the first call has succeeded in filling it.
  if (failed(
          exportOf<GetClassObject>(path, "DllGetClassObject")(guid, IID_IClassFactory, &factory)) ||
      failed(static_cast<IClassFactory*>(factory)->CreateInstance(instance)))
    throw std::runtime_error("There is no snap-in of the class \"" + classId + "\".");
  return instance;
}

void registerOwnSnapIn(bool isToRegister) {
  const char* name = isToRegister ? "DllRegisterServer" : "DllUnregisterServer";
  if (failed(exportOf<ModuleRequest>(ownLibrary(), name)()))
    throw std::runtime_error("The registry store cannot be written.");
}

}  // namespace console
