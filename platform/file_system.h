// What kind of file system something lies on.
#pragma once

namespace platform {

// Whether other machines may use it at the same time, whom no flock(2) on a folder reaches. What a
// program of its own serves counts, too (FUSE).
bool isOnNetwork(int descriptor);

}  // namespace platform
