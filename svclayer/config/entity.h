// An entity is an attribute list with a type: a service, a data source, a mechanism. Entity lists
// carry the answers of administration requests.
#pragma once

#include <memory>

#include "svclayer/config/attribute_list.h"

struct BRADM_Entity {
  int32_t type;
  svclayer::AttributeList attributes;
};

struct BRADM_EntityList;

extern "C" {

EXPORTED BREM_AttrList* BRADM_Entity_GetAttrList(const BRADM_Entity* entity);
// Null when there is no such attribute; `n` counts from 0.
EXPORTED const BREM_Attr* BRADM_Entity_FindAttr(const BRADM_Entity* entity, uint32_t id,
                                                uint32_t n);
EXPORTED const BREM_Attr* BRADM_Entity_FirstAttr(const BRADM_Entity* entity);
EXPORTED const BREM_Attr* BRADM_Entity_NextAttr(const BRADM_Entity* entity,
                                                const BREM_Attr* attribute);
// Whether `wanted` is not empty and each of its attributes equals the entity's first of that
// identifier.
EXPORTED bool BRADM_Entity_Matches(const BRADM_Entity* entity, const BREM_AttrList* wanted);

// These three return 0, or 1 when memory runs out or the position holds no entity.
EXPORTED int BRADM_EntityList_Create(BRADM_EntityList** list);
// Takes `attributes` over when it succeeds.
EXPORTED int BRADM_EntityList_Add(BRADM_EntityList* list, int32_t type, BREM_AttrList* attributes);
// The other entities keep their positions.
EXPORTED int BRADM_EntityList_Delete(BRADM_EntityList* list, uint32_t position);

EXPORTED void BRADM_EntityList_Clear(BRADM_EntityList* list);
EXPORTED void BRADM_EntityList_Destroy(BRADM_EntityList* list);
// -1 for null.
EXPORTED int32_t BRADM_EntityList_GetCount(const BRADM_EntityList* list);
// Walk the entities in the order in which they were added; null at the end.
EXPORTED BRADM_Entity* BRADM_EntityList_GetFirst(const BRADM_EntityList* list, uint32_t* position);
EXPORTED BRADM_Entity* BRADM_EntityList_GetNext(const BRADM_EntityList* list, uint32_t* position);
}

namespace svclayer {

struct EntityListDeleter {
  void operator()(BRADM_EntityList* list) const { BRADM_EntityList_Destroy(list); }
};
using EntityListPointer = std::unique_ptr<BRADM_EntityList, EntityListDeleter>;

inline EntityListPointer makeEntityList() {
  BRADM_EntityList* list = nullptr;
  if (BRADM_EntityList_Create(&list) != 0) throw std::bad_alloc();
  return EntityListPointer(list);
}

}  // namespace svclayer
