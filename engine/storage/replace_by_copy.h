// Keeps from a file what others have yet to do to it, such as a machine that sleeps in the middle
// of a change: its name goes over to a copy. They may still write to the old file, which they have
// open, but it has no name any more, nor have the files that were to replace it.
#pragma once

#include <functional>
#include <string>

namespace engine {

// `name` is as seen from `folder`, which the caller has for himself. As a large file takes long to
// copy, `mayGoOn` is asked again and again; the result is false if that was. A file that can't be
// copied, as for want of room, stays as it is.
bool replaceByCopy(const std::string& folder, const std::string& name,
                   const std::function<bool()>& mayGoOn);

}  // namespace engine
