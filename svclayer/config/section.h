// One section of a configuration file: the entity that it describes, and the lines that do. An edit
// changes both, and touches no other line, so that a saved file keeps its comments, order, spelling
// and line ends. Replacing the 16 of
//
//   [Service_0]
//   ; while we look for the fault
//   servicelogging = 0x10
//
// by 1 gives "servicelogging = 0x01". What goes wrong is thrown as an AdminError.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "svclayer/config/attribute_definitions.h"

namespace svclayer {

class Section {
 public:
  // Lines that describe no entity: the head of the file, or what is left of a deleted section.
  Section() = default;
  // `number` is the N of its header, which is among the lines that the caller adds.
  Section(const EntityDefinition& definition, int32_t number)
      : definition_(&definition), number_(number), entity_{definition.type, {}} {}

  // Build a section from a file's lines, each with its line end. `key` and `value` are the line's.
  void addOtherLine(std::string line);
  void addValueLine(std::string line, std::string_view key, std::string_view value);

  // The edits. `index` counts the values of one attribute from 0.
  void add(const BREM_Attr* value, std::string_view lineEnd);
  void replace(const BREM_Attr* value, int32_t index);
  void remove(uint32_t id, int32_t index);
  // What stays when the entity is deleted: its comments, and the blank lines after it.
  Section remains() const;

  // Null for lines that describe no entity.
  const EntityDefinition* definition() const { return definition_; }
  int32_t number() const { return number_; }
  const BRADM_Entity& entity() const { return entity_; }
  // The values of its keys, as one text. Throws when one is missing.
  std::string key() const;
  void appendTextTo(std::string& text) const;

 private:
  struct Line {
    std::string text;
    // The attribute whose value it gives. Such lines are in the order of the entity's attributes.
    std::optional<uint32_t> id = {};
  };

  const AttributeDefinition& held(const AttributeDefinition* attribute, std::string_view key) const;
  std::vector<Line>::iterator lineOf(uint32_t id, int32_t index);

  const EntityDefinition* definition_ = nullptr;
  int32_t number_ = 0;
  BRADM_Entity entity_{-1, {}};
  std::vector<Line> lines_;
};

// The integer that a file spells in decimal, or in hexadecimal after "0x".
std::optional<int32_t> parseInteger(std::string_view text);

}  // namespace svclayer
