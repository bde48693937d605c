// Files in a folder of tables that only those can open who may write there. Whoever can open a file
// can also lock it, so a reader could otherwise hold up all changes.
#pragma once

#include "platform/file.h"

namespace engine {

// Makes one, and takes the flock of it before it can be seen. A closed one if the name is taken or
// the folder not ours.
platform::File makeWritersFile(const platform::File& folder, const char* name);

// Gives a file that we have made in the folder the rights of one.
void giveToWriters(const platform::File& file, const platform::File& folder);

}  // namespace engine
