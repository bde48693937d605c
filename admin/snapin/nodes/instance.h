// One entity of the working copy, as its nodes, rows and pages share it. It keeps only the key and
// asks the engine for every value, so no two of them can disagree.
#pragma once

#include <memory>

#include "admin/snapin/nodes/node_tools.h"

namespace snapin {

// Which of the attributes that its type allows an instance shows, and offers to add.
struct InstanceFilter {
  std::vector<uint32_t> hidden = {};
  // Leaves out of the offer what is defined only for other types of service.
  std::optional<int32_t> serviceType = {};
};

// Edits answer false when the engine refuses them, and say nothing. An index counts the values of
// one attribute from 0.
class InstanceInterface {
 public:
  InstanceInterface(DataInterface& data, int32_t type, const AttributeList& attributes,
                    InstanceFilter filter = {}, bool isReadOnly = false);

  DataInterface& data() const { return data_; }
  int32_t getEntityType() const { return type_; }
  const AttributeList& getKeyList() const { return key_; }
  // They last until the next edit. Empty once the instance is gone.
  const AttributeList& getCurrentAttributes() const;
  // Nothing is protected in the raw view.
  bool isReadOnly() const;
  bool isKey(uint32_t id) const;
  bool isAllowed(uint32_t id) const;
  bool isAddable(uint32_t id) const;

  bool addAttribute(const BREM_Attr* value);
  bool changeAttribute(const BREM_Attr* value, int32_t index);
  // Changes the first value of each attribute of the list, or adds it.
  bool setAttributes(const AttributeList& values);
  bool deleteAttribute(uint32_t id, int32_t index);
  // This one tells the user of a refusal itself.
  bool removeInstance();

  // Tells the user that an edit of this attribute was refused, and why. Always false.
  bool reportRefusal(uint32_t id) const;

 private:
  // Of an edit of that attribute, or of the whole instance.
  const char* reasonForRefusal(std::optional<uint32_t> id = {}) const;

  DataInterface& data_;
  const int32_t type_;
  AttributeList key_;
  const InstanceFilter filter_;
  const bool isReadOnly_;
};
using Instance = std::shared_ptr<InstanceInterface>;

}  // namespace snapin
