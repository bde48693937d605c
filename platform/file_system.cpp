#include "platform/file_system.h"

#include <linux/magic.h>
#include <sys/statfs.h>

#include <algorithm>
#include <cstdint>

namespace platform {

bool isOnNetwork(int descriptor) {
  // The last ones, which linux/magic.h lacks, are GFS2, Lustre, GPFS and BeeGFS.
  static constexpr uint32_t kKinds[] = {
      NFS_SUPER_MAGIC,   SMB_SUPER_MAGIC,  CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC, AFS_SUPER_MAGIC,
      AFS_FS_MAGIC,      CODA_SUPER_MAGIC, CEPH_SUPER_MAGIC, V9FS_MAGIC,       FUSE_SUPER_MAGIC,
      OCFS2_SUPER_MAGIC, 0x01161970,       0x0BD00BD0,       0x47504653,       0x19830326};
  struct statfs facts;
  return fstatfs(descriptor, &facts) == 0 &&
         std::ranges::count(kKinds, static_cast<uint32_t>(facts.f_type)) > 0;
}

}  // namespace platform
