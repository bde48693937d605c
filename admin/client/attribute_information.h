// What a configuration says about its attributes, read from its entities of type 0. A tool needs
// nothing else to name an attribute, offer its values and check one.
#pragma once

#include "admin/client/administration.h"

namespace admin {

struct BRADMCLT_AttrInfo {
  enum Cardinality : int32_t { kExactlyOne = 1, kZeroOrOne, kAnyNumber };

  uint32_t id = 0;
  uint32_t type = 0;  // a BREM_AttrType
  int32_t size = 0;   // the longest text, or the bytes of an integer
  int32_t validation = kBREM_VALIDATION_NONE;
  AttributeList validationValues;  // the allowed texts or integers; of a range, its two bounds
  AttributeList furtherValues;     // the service types to which it is restricted, if any
  Cardinality cardinality = kAnyNumber;
  std::string name;
  std::string displayGroup;
};

// In the order of the configuration.
using BRADMCLT_AttrInfoMap = std::vector<BRADMCLT_AttrInfo>;

// AttributeNotFound when a definition lacks its identifier or its type.
BRADMCLT_Result BRADMCLT_AttrInfoMap_Build(const Entities& definitions, BRADMCLT_AttrInfoMap& map);
// Null when there is none.
const BRADMCLT_AttrInfo* BRADMCLT_AttrInfo_Get(const BRADMCLT_AttrInfoMap& map, uint32_t id);

}  // namespace admin
