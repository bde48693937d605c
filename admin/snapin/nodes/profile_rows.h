// The node "Profiles" of a service. Each profile that names the service is a row, whose page is the
// one for its kind.
#pragma once

#include "admin/snapin/nodes/node_tools.h"

namespace snapin {

class ServiceProfilesNode : public ScopeNode {
 public:
  ServiceProfilesNode(DataInterface& data, std::string service);

  Images getImages() override { return {Image::kCategory}; }
  void onShow() override;

 private:
  const std::string service_;
};

}  // namespace snapin
