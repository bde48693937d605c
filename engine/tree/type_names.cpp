/*
 * Keeps, for each thread, the function asked first for a type's name; scopes install and restore
 * it, so they must end in reverse order.
 */
#include "engine/tree/type_names.h"

#include <utility>

namespace engine {
namespace {

constinit thread_local TypeNameScope::Naming* currentNaming = nullptr;

}  // namespace

TypeNameScope::TypeNameScope(Naming* naming) : outer_(std::exchange(currentNaming, naming)) {}

TypeNameScope::~TypeNameScope() { currentNaming = outer_; }

const char* defaultTypeName(XoType code) {
  const char* name = currentNaming ? currentNaming(code) : nullptr;
  return name ? name : getSqlTypeName(code);
}

}  // namespace engine
