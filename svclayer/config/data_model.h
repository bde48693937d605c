// The configuration model: the entities of one configuration file, and the built-in ones that
// describe attributes (type 0) and entity types (type 1). It knows nothing of running services.
// docs/service.md describes the file, and administration.h has the edits.
//
// A section never changes: an edit puts a new one in its place. So a copy of a model is cheap, and
// threads may share a model that nobody edits.
#pragma once

#include <future>
#include <memory>
#include <string>
#include <vector>

#include "platform/accounts.h"
#include "svclayer/config/admin_error.h"
#include "svclayer/config/entity.h"

namespace svclayer {
class Section;
}

struct BREMDM_Handle {
  // The file, and the folder from which relative paths count.
  std::string path;
  std::string folder;
  int32_t version = kBREMDM_VERSION;
  // Made when somebody first asks for them, which only administrators do.
  std::shared_future<std::vector<BRADM_Entity>> definitions;
  // All the lines of the file, in order.
  std::vector<std::shared_ptr<const svclayer::Section>> sections;
  // What the file held when it was last read or saved, and whether there were edits since.
  std::shared_ptr<const std::string> fileText;
  bool hasUnsavedChanges = false;
  // Whether others than this user and root can have written the file, or only have chosen it, and
  // who could then. Asking for that again could tell of another file, put in its place meanwhile.
  bool isForeign = false, isOnlyChosen = false;
  std::vector<platform::Account> writers;
};

// A file that is being written under another name. Nothing shows in it before it is closed.
struct BREMDM_File;

// These return 0, or 1 after recording why.
SVCLAYER_API int BREMDM_INI_Open(BREMDM_Handle** model, const char* path,
                                 ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREMDM_Destroy(BREMDM_Handle* model, ERRLIB_ErrorStack* errors);
// The one entity of the type that matches `wanted`; it lives until the model is edited.
SVCLAYER_API int BREMDM_FindUniqueEntity(const BREMDM_Handle* model, int32_t type,
                                         const BREM_AttrList* wanted, const BRADM_Entity** entity,
                                         ERRLIB_ErrorStack* errors);
// Appends copies of the entities of the type that match `filter`, or of all when it is null or
// empty: with all their attributes, or only with their keys.
SVCLAYER_API int BRADM_Admin_FindEntities(const BREMDM_Handle* model, int32_t type,
                                          const BREM_AttrList* filter, BRADM_EntityList* result,
                                          bool allAttributes, ERRLIB_ErrorStack* errors);

// Saving under another name: open with `forWriting`, save, close. Closing frees the handle, also
// when it fails.
SVCLAYER_API int BREMDM_OpenHandle(const char* path, bool forWriting, BREMDM_File** file,
                                   ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREMDM_INI_SaveFromHandle(const BREMDM_Handle* model, BREMDM_File* file,
                                           ERRLIB_ErrorStack* errors);
SVCLAYER_API int BREMDM_CloseHandle(BREMDM_File* file, ERRLIB_ErrorStack* errors);

SVCLAYER_API int32_t BREMDM_GetDmVersion(const BREMDM_Handle* model);

// The rest is for libsvclayer.so itself, and throws AdminError.
namespace svclayer {

// With `known`, a file that still has its text isn't parsed again.
BREMDM_Handle loadDataModel(const std::string& path, const BREMDM_Handle* known = nullptr);
// Writes the model into its own file, unless someone else has changed that.
void saveDataModel(BREMDM_Handle& model);
// Writes it into any file, whatever that holds.
void saveDataModelAs(const BREMDM_Handle& model, const std::string& path);

// Throws AdminError if others than this user and root can have written the file, and it says more
// than what is harmless to whoever uses it (attributes.inc).
void requireHarmless(const BREMDM_Handle& model);

// What ends the lines of the model's file.
std::string_view lineEndOf(const BREMDM_Handle& model);
// To be called when the mechanisms have changed.
void renewDefinitions(BREMDM_Handle& model);

// The entities of the type that match `filter`, or all when it is null or empty, in file order.
std::vector<const BRADM_Entity*> findEntities(const BREMDM_Handle& model, int32_t type,
                                              const BREM_AttrList* filter = nullptr);
// The one that matches `keys`.
const BRADM_Entity& findUniqueEntity(const BREMDM_Handle& model, int32_t type,
                                     const BREM_AttrList* keys);
// Null when there is none.
const BRADM_Entity* findService(const BREMDM_Handle& model, const std::string& name);
const BRADM_Entity* findAgent(const BREMDM_Handle& model);
// As BRADM_Admin_FindEntities.
void listEntities(const BREMDM_Handle& model, int32_t type, const BREM_AttrList* filter,
                  bool allAttributes, BRADM_EntityList* result);

}  // namespace svclayer
