// Every edit goes to the engine first; only the key is kept in step here.
#include "admin/snapin/nodes/instance.h"

#include <algorithm>

namespace snapin {

InstanceInterface::InstanceInterface(DataInterface& data, int32_t type,
                                     const AttributeList& attributes, InstanceFilter filter,
                                     bool isReadOnly)
    : data_(data),
      type_(type),
      key_(data.getKey(type, attributes)),
      filter_(std::move(filter)),
      isReadOnly_(isReadOnly) {}

const AttributeList& InstanceInterface::getCurrentAttributes() const {
  static const AttributeList none;
  const AttributeList* attributes = data_.findInstance(type_, key_);
  return attributes ? *attributes : none;
}

bool InstanceInterface::isReadOnly() const { return isReadOnly_ && !kRawConfiguration.isOn(data_); }

bool InstanceInterface::isKey(uint32_t id) const { return data_.isKeyAttribute(type_, id); }

bool InstanceInterface::isAllowed(uint32_t id) const {
  return id != kBREM_ATTRIB_ENTITYID && std::ranges::count(filter_.hidden, id) == 0 &&
         data_.isAttributeAllowed(type_, id);
}

bool InstanceInterface::isAddable(uint32_t id) const {
  const BRADMCLT_AttrInfo* definition = data_.getAttributeDefinition(id);
  if (!definition || !isAllowed(id)) return false;
  bool suitsService = !filter_.serviceType || definition->furtherValues.empty();
  for (const BREM_Attr* serviceType : definition->furtherValues)
    suitsService |= BREM_Attr_GetInteger(serviceType) == filter_.serviceType;
  return suitsService && (definition->cardinality == BRADMCLT_AttrInfo::kAnyNumber ||
                          !getCurrentAttributes().find(id));
}

bool InstanceInterface::addAttribute(const BREM_Attr* value) {
  return data_.addKeyValue(type_, key_, value);
}

bool InstanceInterface::changeAttribute(const BREM_Attr* value, int32_t index) {
  if (!data_.replaceKeyValue(type_, key_, value, index)) return false;
  if (const BREM_Attr* part = BREM_AttrList_FindNth(key_.get(), value->id, index))
    if (!BREM_AttrList_Replace(key_.address(), part, value)) throw std::bad_alloc();
  return true;
}

bool InstanceInterface::setAttributes(const AttributeList& values) {
  for (const BREM_Attr* value : values)
    if (!(getCurrentAttributes().find(value->id) ? changeAttribute(value, 0) : addAttribute(value)))
      return false;
  return true;
}

bool InstanceInterface::deleteAttribute(uint32_t id, int32_t index) {
  if (!isKey(id)) return data_.deleteKeyValue(type_, key_, id, index);
  TraceStream(TraceStream::kError) << "Tried to delete primary key attribute";
  return false;
}

bool InstanceInterface::removeInstance() {
  if (data_.deleteInstance(type_, key_)) return true;
  showMessage(textOf(Text::kDeleteInstance),
              withInserts("Cannot delete this instance.\n%1", {reasonForRefusal()}), Sign::kStop);
  return false;
}

const char* InstanceInterface::reasonForRefusal(std::optional<uint32_t> id) const {
  if (getCurrentAttributes().empty()) return "The instance no longer exists.";
  if (!id) return "The configuration does not allow it.";
  return isKey(*id) ? "Another instance already has this key."
                    : "The configuration does not allow this value.";
}

bool InstanceInterface::reportRefusal(uint32_t id) const {
  showMessage(
      "Change Attribute",
      withInserts("Cannot change %1.\n%2", {data_.getAttributeLabel(id), reasonForRefusal(id)}),
      Sign::kStop);
  return false;
}

}  // namespace snapin
