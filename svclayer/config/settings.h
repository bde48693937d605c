// One entity of a model, read as settings: what the file doesn't say has its default, a choice is
// its number and a path is absolute.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "svclayer/config/data_model.h"

namespace svclayer {

// Keeps its model alive, and is cheap to copy. Every identifier asked for must have a definition.
class Settings {
 public:
  // Throws AdminError for a file that could harm its user, so nothing of such a file counts.
  Settings(std::shared_ptr<const BREMDM_Handle> model, const BRADM_Entity& entity)
      : model_(std::move(model)), entity_(&entity) {
    requireHarmless(*model_);
  }

  std::string text(uint32_t id) const;
  // Of an integer, a boolean or a choice. A text that is none of the choices counts as not set.
  int32_t number(uint32_t id) const;
  std::vector<std::string> list(uint32_t id) const;

  // Of a service.
  std::string name() const { return attributes().text(kBREM_ATTRIB_BREMSERVICE_NAME); }
  bool isAgent() const { return number(kBREM_ATTRIB_BREMSERVICE_TYPE) == kBREM_SERVICETYPE_AGENT; }

  // Another entity of the same model.
  Settings of(const BRADM_Entity& entity) const {
    Settings other = *this;
    other.entity_ = &entity;
    return other;
  }
  // Only what the file says.
  const AttributeList& attributes() const { return entity_->attributes; }
  const BREMDM_Handle& model() const { return *model_; }
  // The absolute form of a path that the file gives; empty stays empty.
  std::string absolutePath(const std::string& path) const;

 private:
  std::shared_ptr<const BREMDM_Handle> model_;
  const BRADM_Entity* entity_;
};

}  // namespace svclayer
