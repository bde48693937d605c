// The edits of a model, for libsvclayer.so itself; others reach them through administration.h. Each
// throws AdminError for what the loader would refuse, and may then have done a part of its work.
// References between entities aren't checked: the entries of a profile arrive before it does.
#pragma once

#include "svclayer/config/data_model.h"

namespace svclayer {

// `keys` must name one entity, here as in the edits.
const BRADM_Entity& entityWithKeys(const BREMDM_Handle& model, int32_t type,
                                   const AttributeList& keys);

void addEntity(BREMDM_Handle& model, int32_t type, const AttributeList& values);
void deleteEntity(BREMDM_Handle& model, int32_t type, const AttributeList& keys);
// An empty filter matches nothing.
void deleteEntities(BREMDM_Handle& model, int32_t type, const AttributeList& filter);

void addValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
               const AttributeList& values);
// Each of `places` has an attribute's identifier, and the index of one of its values.
void deleteValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
                  const AttributeList& places);
// `pairs` holds such places, each followed by its new value.
void replaceValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
                   const AttributeList& pairs);

// Replaces the first value of each attribute, or adds it.
void setValues(BREMDM_Handle& model, int32_t type, const AttributeList& keys,
               const AttributeList& values);

// Makes a service and, unless it is the agent, its data source "Default". `values` has its name,
// and overrides the template.
void createServiceFromTemplate(BREMDM_Handle& model, const AttributeList& keys,
                               const AttributeList& values);

}  // namespace svclayer
