// The configuration model: the entities of one configuration file, after the built-in ones that
// describe attributes (type 0) and entity types (type 1). A loaded model never changes, so threads
// may share it. It knows nothing of running services. docs/service.md describes the file.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "svclayer/config/entity.h"

struct ERRLIB_ErrorStack;

struct BREMDM_Handle {
  // Relative paths count from here.
  std::string folder;
  int32_t version = kBREMDM_VERSION;
  std::vector<BRADM_Entity> entities;
};

// The model's module in error records, and its messages. Each has one text as its parameter.
constexpr int kBREMDM_MODULE = 21;
enum BREMDM_Message : int {
  kBREMDM_ERR_NO_MEMORY = 3,
  kBREMDM_ERR_INVALID_ARGUMENT = 4,
  kBREMDM_ERR_ENTITY_NOT_FOUND = 20,
  kBREMDM_ERR_UNKNOWN_ATTRIBUTE = 24,
  kBREMDM_ERR_CANNOT_READ = 27,
  kBREMDM_ERR_SYNTAX = 28,
  kBREMDM_ERR_DUPLICATE_ENTITY = 29,
  kBREMDM_ERR_MISSING_KEY = 30,
  kBREMDM_ERR_VERSION = 32,
};

extern "C" {

// These return 0, or 1 after recording why.
EXPORTED int BREMDM_INI_Open(BREMDM_Handle** model, const char* path, ERRLIB_ErrorStack* errors);
EXPORTED int BREMDM_Destroy(BREMDM_Handle* model, ERRLIB_ErrorStack* errors);
// The one entity of the type that matches `wanted`; it lives as long as the model.
EXPORTED int BREMDM_FindUniqueEntity(const BREMDM_Handle* model, int32_t type,
                                     const BREM_AttrList* wanted, const BRADM_Entity** entity,
                                     ERRLIB_ErrorStack* errors);
// Appends copies of the entities of the type that match `filter`, or of all when it is null or
// empty: with all their attributes, or only with their keys.
EXPORTED int BRADM_Admin_FindEntities(const BREMDM_Handle* model, int32_t type,
                                      const BREM_AttrList* filter, BRADM_EntityList* result,
                                      bool allAttributes, ERRLIB_ErrorStack* errors);

EXPORTED int32_t BREMDM_GetDmVersion(const BREMDM_Handle* model);
}

namespace svclayer {

// Its text names the file and, where there is one, the line.
struct ModelError : std::runtime_error {
  ModelError(BREMDM_Message number, const std::string& text)
      : runtime_error(text), number(number) {}
  BREMDM_Message number;
};

// Throws ModelError.
BREMDM_Handle loadDataModel(const std::string& path);

// The entities of the type that match `filter`, or all when it is null or empty, in file order.
std::vector<const BRADM_Entity*> findEntities(const BREMDM_Handle& model, int32_t type,
                                              const BREM_AttrList* filter = nullptr);

// The integer that a file spells in decimal, or in hexadecimal after "0x".
std::optional<int32_t> parseInteger(std::string_view text);

}  // namespace svclayer
