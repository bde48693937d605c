// The class factory, and the keys of the registration as a table.
#include "admin/snapin/shell/module.h"

#include <system_error>

#include "admin/console/registration.h"
#include "admin/snapin/shell/component_data.h"
#include "admin/snapin/shell/environment.h"
#include "platform/library.h"

namespace snapin {
namespace {

class ClassFactory : public IClassFactory {
 public:
  explicit ClassFactory(ConfigurationNodeMaker* makeNode) : makeNode_(makeNode) {}
  HRESULT CreateInstance(Ref<IComponentData>& instance) override {
    return guarded([&] {
      instance = makeRef<ComponentData>(makeNode_);
      return S_OK;
    });
  }

 private:
  ConfigurationNodeMaker* makeNode_;
};

struct Value {
  std::string subkey;
  std::string name;  // empty for the key's default value
  std::string text;
};
// The snap-in owns such a key with all that is under it.
struct OwnKey {
  std::string path;
  std::vector<Value> values;
};

std::vector<OwnKey> ownKeys() {
  const std::string id(kClassText), console = "Software\\Microsoft\\MMC\\";
  const std::string title = "Brightmoss Lumenforge SDK 6.0 Local";
  const std::string program = "Brightmoss.LumenforgeSDK60LocalSnapIn";
  std::string name = "Brightmoss Lumenforge SDK for x64 6.0 Manager Local";
  name.resize(90, ' ');
  const std::vector<Value> ofProgram = {{"", "", "ComponentData Class"}, {"\\CLSID", "", id}};
  return {{console + "Snapins\\" + id,
           {{"", "", title},
            {"", "NameString", name},
            {"", "About", id},
            {"\\NodeTypes\\" + id, "", title},
            {"\\StandAlone", "", ""}}},
          {console + "NodeTypes\\" + id, {{"", "", title}}},
          {kClassesKey + program + ".1", ofProgram},
          {kClassesKey + program, ofProgram},
          {classKey(id),
           {{"", "", title},
            {"\\ProgID", "", program + ".1"},
            {"\\VersionIndependentProgID", "", program},
            {"\\InprocServer32", "", platform::ownLibraryPath()},
            {"\\InprocServer32", "ThreadingModel", "Apartment"}}}};
}

bool updateRoot(platform::RegistryRoot root, bool isToRegister) try {
  for (const auto& [path, values] : ownKeys()) {
    if (const platform::RegistryKey key(root, path); key.exists()) key.removeTree();
    if (!isToRegister) continue;
    for (const auto& [subkey, name, text] : values) {
      const platform::RegistryKey key(root, path + subkey);
      text.empty() ? key.create() : key.setText(name, text);
    }
  }
  return true;
} catch (const std::system_error&) {
  return false;
}

}  // namespace

HRESULT getClassObject(ConfigurationNodeMaker* makeNode, const GUID& classId,
                       const GUID& interfaceId, void** factory) {
  if (!factory) return E_POINTER;
  *factory = nullptr;
  if (classId != CLSID_CvxComponentData) return CLASS_E_CLASSNOTAVAILABLE;
  if (interfaceId != IID_IClassFactory) return E_NOINTERFACE;
  return guarded([&] {
    static const Ref<IClassFactory> theFactory = makeRef<ClassFactory>(makeNode);
    *factory = theFactory.get();
    return S_OK;
  });
}

HRESULT canUnloadNow() { return ModuleLock::count == 0 ? S_OK : S_FALSE; }

// An older registration in the user's root would hide a new one in the machine's.
HRESULT updateRegistry(bool isToRegister) {
  return guarded([&] {
    const bool isInMachine = updateRoot(platform::RegistryRoot::kLocalMachine, isToRegister);
    const bool isUserDone =
        updateRoot(platform::RegistryRoot::kCurrentUser, isToRegister && !isInMachine);
    return (isToRegister ? isInMachine || isUserDone : isInMachine && isUserDone) ? S_OK : E_FAIL;
  });
}

}  // namespace snapin
