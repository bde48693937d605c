// Attribute lists and entities on the wire. Texts pass through the stream's transliterator.
// Failures show in the stream's error code; a reader then leaves what it had read so far.
#pragma once

#include <string>

#include "svclayer/config/entity.h"

struct STRM_Stream;

// The form in which an entity travels on its own, which is also that of an event.
struct BRADM_NamedEntity {
  int32_t id = 0;
  std::string name;
  int32_t number = 0;
  svclayer::AttributeList attributes;
};

extern "C" {

// A 4-byte count, then for each attribute its identifier, type and value. Null travels as an empty
// list. With `scramble` every text but the custom properties is scrambled.
EXPORTED void BRADM_Stream_PutAttrListEx(STRM_Stream* stream, const BREM_AttrList* list,
                                         bool scramble);
EXPORTED void BRADM_Stream_PutAttrList(STRM_Stream* stream, const BREM_AttrList* list);
// Append to `*list`; with a null `list` they only pass over the data.
EXPORTED void BRADM_Stream_GetAttrListEx(STRM_Stream* stream, BREM_AttrList** list, bool scramble);
EXPORTED void BRADM_Stream_GetAttrList(STRM_Stream* stream, BREM_AttrList** list);

// Identifier, name, number, attributes. Null is written as an empty entity, and passed over.
EXPORTED void BRADM_Stream_PutEntity(STRM_Stream* stream, const BRADM_NamedEntity* entity);
EXPORTED void BRADM_Stream_GetEntity(STRM_Stream* stream, BRADM_NamedEntity* entity);

// A 4-byte count, then for each entity its type and attributes. Null as above; the reader appends.
EXPORTED void BRADM_Stream_PutEntityList(STRM_Stream* stream, const BRADM_EntityList* list);
EXPORTED void BRADM_Stream_GetEntityList(STRM_Stream* stream, BRADM_EntityList* list);
}
