// Reads the definitions of attributes from their entities.
#include "admin/client/attribute_information.h"

#include <algorithm>

namespace admin {

BRADMCLT_Result BRADMCLT_AttrInfoMap_Build(const Entities& definitions, BRADMCLT_AttrInfoMap& map) {
  BRADMCLT_AttrInfoMap built;
  for (const auto& [type, attributes] : definitions) {
    if (!attributes.find(kBREM_ATTRIB_ATTRIBUTEID) || !attributes.find(kBREM_ATTRIB_ATTRIBUTETYPE))
      return BRADMCLT_Result::AttributeNotFound;
    BRADMCLT_AttrInfo& info = built.emplace_back();
    info.id = attributes.integer(kBREM_ATTRIB_ATTRIBUTEID);
    info.type = attributes.integer(kBREM_ATTRIB_ATTRIBUTETYPE);
    info.size = attributes.integer(kBREM_ATTRIB_ATTRIBUTESIZE);
    info.validation = attributes.integer(kBREM_ATTRIB_ATTRIBUTEVALIDATION);
    info.name = attributes.text(kBREM_ATTRIB_ATTRIBUTENAME);
    info.displayGroup = attributes.text(kBREM_ATTRIB_ATTRIBUTEGROUP);
    const std::string_view cardinality = attributes.text(kBREM_ATTRIB_ATTRIBUTECARDINALITY);
    if (cardinality == "1") info.cardinality = info.kExactlyOne;
    if (cardinality == "?") info.cardinality = info.kZeroOrOne;
    for (const BREM_Attr* value : attributes) {
      if (value->id == kBREM_ATTRIB_ATTRIBUTEALLOWEDTEXT ||
          value->id == kBREM_ATTRIB_ATTRIBUTEALLOWEDINTEGER)
        info.validationValues.add(value);
      if (value->id == kBREM_ATTRIB_ATTRIBUTESERVICETYPES) info.furtherValues.add(value);
    }
  }
  map = std::move(built);
  return BRADMCLT_Result::Success;
}

const BRADMCLT_AttrInfo* BRADMCLT_AttrInfo_Get(const BRADMCLT_AttrInfoMap& map, uint32_t id) {
  const auto found = std::ranges::find(map, id, &BRADMCLT_AttrInfo::id);
  return found == map.end() ? nullptr : &*found;
}

}  // namespace admin
