// Entities and their lists. A deleted entity leaves an empty place, so positions stay valid.
#include "svclayer/config/entity.h"

#include <algorithm>
#include <vector>

// Stores entities in a list that owns them and gives out plain pointers, which last until the
// entity is deleted or the list is cleared or destroyed. A caller walks the list with a position
// that it keeps itself; both steps of the walk use `firstFrom`, which skips the emptied places.
struct BRADM_EntityList {
  std::vector<std::unique_ptr<BRADM_Entity>> places;
};

namespace {

// Leaves `position` alone when nothing is found, so asking for the next one again at the end gives
// null again.
BRADM_Entity* firstFrom(const BRADM_EntityList* list, uint32_t start, uint32_t* position) {
  for (uint32_t place = start; list && place < list->places.size(); ++place) {
    if (!list->places[place]) continue;
    *position = place;
    return list->places[place].get();
  }
  return nullptr;
}

}  // namespace

BREM_AttrList* BRADM_Entity_GetAttrList(const BRADM_Entity* entity) {
  return entity ? entity->attributes.get() : nullptr;
}

const BREM_Attr* BRADM_Entity_FindAttr(const BRADM_Entity* entity, uint32_t id, uint32_t n) {
  return BREM_AttrList_FindNth(BRADM_Entity_GetAttrList(entity), id, n);
}

const BREM_Attr* BRADM_Entity_FirstAttr(const BRADM_Entity* entity) {
  return BREM_AttrList_GetFirst(BRADM_Entity_GetAttrList(entity));
}

const BREM_Attr* BRADM_Entity_NextAttr(const BRADM_Entity* entity, const BREM_Attr* attribute) {
  return BREM_AttrList_GetNext(BRADM_Entity_GetAttrList(entity), attribute);
}

// Compares with the first value of each attribute, so a later one can't match. Empty `wanted`
// matches nothing; whoever wants that to mean all must handle it before.
bool BRADM_Entity_Matches(const BRADM_Entity* entity, const BREM_AttrList* wanted) {
  for (const BREM_Attr* each = BREM_AttrList_GetFirst(wanted); each;
       each = BREM_AttrList_GetNext(wanted, each))
    if (BREM_Attr_Compare(each, BRADM_Entity_FindAttr(entity, each->id, 0)) != 0) return false;
  return BREM_AttrList_GetCount(wanted) > 0;
}

int BRADM_EntityList_Create(BRADM_EntityList** list) try {
  *list = nullptr;
  *list = std::make_unique<BRADM_EntityList>().release();
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}

// On success the list owns `attributes`, and the empty list made with the entity is destroyed. The
// exchange comes after the allocations, so on failure the caller still owns them.
int BRADM_EntityList_Add(BRADM_EntityList* list, int32_t type, BREM_AttrList* attributes) try {
  list->places.push_back(std::make_unique<BRADM_Entity>(type, svclayer::AttributeList()));
  BREM_AttrList_Destroy(std::exchange(*list->places.back()->attributes.address(), attributes));
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}

int BRADM_EntityList_Delete(BRADM_EntityList* list, uint32_t position) {
  if (!list || position >= list->places.size() || !list->places[position]) return 1;
  list->places[position].reset();
  return 0;
}

void BRADM_EntityList_Clear(BRADM_EntityList* list) {
  if (list) list->places.clear();
}

void BRADM_EntityList_Destroy(BRADM_EntityList* list) {
  std::unique_ptr<BRADM_EntityList> owned(list);
}

// Counts entities, not places: after position 0 of three is deleted this gives 2, though the last
// is still at position 2.
int32_t BRADM_EntityList_GetCount(const BRADM_EntityList* list) {
  if (!list) return -1;
  return std::ranges::count_if(list->places, [](const auto& place) { return place != nullptr; });
}

BRADM_Entity* BRADM_EntityList_GetFirst(const BRADM_EntityList* list, uint32_t* position) {
  return firstFrom(list, 0, position);
}

BRADM_Entity* BRADM_EntityList_GetNext(const BRADM_EntityList* list, uint32_t* position) {
  return firstFrom(list, *position + 1, position);
}
