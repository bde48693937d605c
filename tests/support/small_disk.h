// A disk of its own, which can be full, and whose power can be cut. It needs root and loop devices,
// and is seen by this process and its children alone.
#pragma once

#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "platform/file.h"

namespace support {

class SmallDisk {
 public:
  // `kind` is a file system, such as "ext4". The caller must not have started threads.
  explicit SmallDisk(const std::string& kind, uint64_t megabytes = 400)
      : image_(room_.pathOf("image")), folder_(room_.pathOf("disk/")) {
    mkdir(folder_.c_str(), 0700);
    platform::File::open(image_, O_RDWR | O_CREAT).resize(megabytes << 20);
    if (geteuid() != 0)
      reason_ = "only root can mount a disk";
    else if (unshare(CLONE_NEWNS) != 0 ||
             mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
      reason_ = "this machine allows no mounts";
    else if (!succeeds("mkfs." + kind + " -q " + image_) || !attach())
      reason_ = "this machine can't make or mount a disk with " + kind;
    else
      platform::writeFile(folder_ + kOther, ".");
  }
  SmallDisk(const SmallDisk&) = delete;
  ~SmallDisk() {
    if (reason_.empty()) umount(folder_.c_str());
  }

  // Why there is none; empty if there is one.
  const std::string& reason() const { return reason_; }
  // With a separator at its end.
  const std::string& folder() const { return folder_; }

  // From now on everything on it fails.
  bool turnOff() {
    constexpr uint32_t kWithoutItsLog = 2;
    const platform::File root = platform::File::open(folder_);
    return ioctl(root.descriptor(), _IOR('X', 125, uint32_t), &kWithoutItsLog) == 0;
  }

  // Whatever hasn't reached the disk is lost. No file on it may be open.
  void cutPower() {
    if (!turnOff() || umount(folder_.c_str()) != 0 || !attach())
      throw std::system_error(errno, std::generic_category(), "The disk didn't come back");
  }

  // The same after some seconds, when names and lengths are on the disk, but not yet what was
  // written.
  void cutPowerSoon() {
    platform::File other = platform::File::open(folder_ + kOther, O_WRONLY);
    other.write(".");
    other.sync();
    other.close();
    cutPower();
  }

  // Leaves no room for another block.
  void fill() {
    const platform::File ballast = platform::File::open(folder_ + "ballast", O_WRONLY | O_CREAT);
    off_t size = 0;
    for (off_t piece = off_t{1} << 30; piece >= 512; piece /= 2)
      while (fallocate(ballast.descriptor(), 0, size, piece) == 0) size += piece;
  }

 private:
  static constexpr char kOther[] = "written-by-others";

  static bool succeeds(const std::string& command) {
    return std::system((command + " >/dev/null 2>&1").c_str()) == 0;
  }
  bool attach() { return succeeds("mount -o loop " + image_ + " " + folder_); }

  platform::TemporaryFolder room_;
  std::string image_, folder_, reason_;
};

}  // namespace support
