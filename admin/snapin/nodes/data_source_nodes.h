// The data sources of a service. Each service has one named "Default", which keeps its name and
// cannot be deleted; a new one starts as a copy of it.
#pragma once

#include "admin/snapin/nodes/entity_folder.h"

namespace snapin {

class DataSourcesFolder : public EntityFolder {
 public:
  DataSourcesFolder(DataInterface& data, AttributeList serviceKey, int32_t serviceType);

  void onExpand() override;
  void onShow() override;
  Images getImages() override { return {Image::kCategory}; }
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;

 private:
  AttributeList keyFor(const QString& name) const;
  void addDataSource();

  const AttributeList serviceKey_;
  const int32_t serviceType_;
};

}  // namespace snapin
