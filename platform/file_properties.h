// Who may do what with a file, and all else that belongs to it beside its content.
#pragma once

namespace platform {

// Gives a new file the owner, group, permissions, extended attributes and access control list of
// another, as far as this process may. Where it may not, nobody gets a right that he had not.
// Whether it could give them all. Both are descriptors.
bool adoptProperties(int made, int like);

}  // namespace platform
