// One value of an instance as a row of the result pane, with the page on which it is edited.
#pragma once

#include "admin/snapin/nodes/instance.h"

namespace snapin {

class AttributeRow : public ResultRow {
 public:
  // `index` says which value of its attribute this is.
  AttributeRow(Instance instance, const BREM_Attr* value, int32_t index);

  InstanceInterface& instance() const { return *instance_; }
  const BREM_Attr* getAttr() const { return *value_.begin(); }
  bool isReadOnly() const;
  // Stores a new value. False when that is refused, and the user has been told why.
  bool apply(const BREM_Attr* value);

  void onSelect(IConsoleVerb& verbs) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT onDelete() override;

 private:
  void setAttribute(const BREM_Attr* value);

  Instance instance_;
  AttributeList value_;
  const int32_t index_;
};

}  // namespace snapin
