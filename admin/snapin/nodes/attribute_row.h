// One value of an instance as a row of the result pane, with the page on which it is edited.
#pragma once

#include "admin/snapin/nodes/instance.h"

namespace snapin {

class AttributeRow : public ResultRow {
 public:
  // `index` says which value of its attribute this is.
  AttributeRow(Instance instance, const BREM_Attr* value, int32_t index);

  InstanceInterface& instance() const { return *instance_; }
  const BREM_Attr* GetAttr() const { return *value_.begin(); }
  bool IsReadOnly() const;
  // Stores a new value. False when that is refused, and the user has been told why.
  bool Apply(const BREM_Attr* value);

  void OnSelect(IConsoleVerb& verbs) override;
  void CreatePropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT OnDelete() override;

 private:
  void SetAttribute(const BREM_Attr* value);

  Instance instance_;
  AttributeList value_;
  const int32_t index_;
};

}  // namespace snapin
