// What a test can set and see of the repository service that it has loaded.
#pragma once

#include <string>

// The library has one, under the name "repositoryState".
struct RepositoryState {
  bool connected = false;
  std::string calls;  // those that change something
};
