// Reads a configuration file into a model. Nothing in the file is passed over in silence: a setting
// with a typing error could otherwise leave a service open that was meant to be guarded.
#include "svclayer/config/data_model.h"

#include <algorithm>
#include <charconv>

#include "platform/file.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/runtime/errors.h"

namespace svclayer {
namespace {

using platform::equalsIgnoreCase;
using platform::IniFile;

constexpr int32_t kValidationByList = 2;

void addDefinitions(BREMDM_Handle& model) {
  for (const AttributeDefinition& attribute : attributeDefinitions()) {
    AttributeList list;
    list.add(kBREM_ATTRIB_ATTRIBUTEID, attribute.id);
    if (attribute.name) list.add(kBREM_ATTRIB_ATTRIBUTENAME, attribute.name);
    list.add(kBREM_ATTRIB_ATTRIBUTETYPE, attribute.type());
    list.add(kBREM_ATTRIB_ATTRIBUTECARDINALITY,
             attribute.kind == AttributeDefinition::kList ? "*" : "?");
    if (!attribute.choices.empty()) list.add(kBREM_ATTRIB_ATTRIBUTEVALIDATION, kValidationByList);
    for (const Choice& choice : attribute.choices)
      list.add(kBREM_ATTRIB_ATTRIBUTEALLOWEDTEXT, choice.text);
    model.entities.push_back({kBREM_ENTITY_ATTRIBUTEDEFINITION, std::move(list)});
  }
  for (const EntityDefinition& entity : entityDefinitions()) {
    AttributeList list;
    list.add(kBREM_ATTRIB_ENTITYTYPE, entity.type).add(kBREM_ATTRIB_ENTITYNAME, entity.name);
    for (const AttributeDefinition& attribute : attributeDefinitions())
      if (entity.holds(attribute)) list.add(kBREM_ATTRIB_ENTITYATTRIBUTES, attribute.id);
    for (uint32_t key : entity.keys) list.add(kBREM_ATTRIB_ENTITYPKATTRIBUTES, key);
    model.entities.push_back({kBREM_ENTITY_TYPEDEFINITION, std::move(list)});
  }
}

std::optional<bool> parseBoolean(std::string_view text) {
  for (const char* word : {"1", "true", "yes"})
    if (equalsIgnoreCase(text, word)) return true;
  for (const char* word : {"0", "false", "no"})
    if (equalsIgnoreCase(text, word)) return false;
  return std::nullopt;
}

bool isDecimal(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

std::string choicesOf(const AttributeDefinition& attribute) {
  std::string texts;
  for (const Choice& choice : attribute.choices)
    texts.append(texts.empty() ? "" : ", ").append(choice.text);
  return texts;
}

AttributeList keysOf(const BRADM_Entity& entity) {
  static constexpr uint32_t kDefinitionKeys[] = {kBREM_ATTRIB_ATTRIBUTEID, kBREM_ATTRIB_ENTITYTYPE};
  const EntityDefinition* definition = findEntityDefinition(entity.type);
  AttributeList keys;
  for (uint32_t id : definition ? definition->keys : kDefinitionKeys)
    if (const BREM_Attr* key = entity.attributes.find(id)) keys.add(key);
  return keys;
}

class ModelReader {
 public:
  explicit ModelReader(const std::string& path) : path_(path) {}

  BREMDM_Handle read() {
    const IniFile file = IniFile::parse(readText());
    if (file.firstSkippedLine())
      fail(kBREMDM_ERR_SYNTAX, file.firstSkippedLine(),
           "expected [Section], or Key=Value inside a section");
    model_.folder = platform::folderOf(platform::canonicalPath(path_));
    addDefinitions(model_);
    for (const IniFile::Section& section : file.sections()) {
      if (equalsIgnoreCase(section.name, "DataModel"))
        readVersion(section);
      else
        readEntity(section);
    }
    if (!hasVersion_)
      fail(kBREMDM_ERR_VERSION, 1, "the section [DataModel] with its Version is missing");
    return std::move(model_);
  }

 private:
  [[noreturn]] void fail(BREMDM_Message number, size_t line, const std::string& what) const {
    throw ModelError(number, path_ + ", line " + std::to_string(line) + ": " + what);
  }

  std::string readText() const {
    try {
      return platform::readFile(path_);
    } catch (const std::system_error& error) {
      throw ModelError(kBREMDM_ERR_CANNOT_READ, path_ + ": " + error.code().message());
    }
  }

  void readVersion(const IniFile::Section& section) {
    for (const IniFile::Entry& entry : section.entries) {
      if (!equalsIgnoreCase(entry.key, "Version"))
        fail(kBREMDM_ERR_UNKNOWN_ATTRIBUTE, entry.line, "[DataModel] has no key " + entry.key);
      if (parseInteger(entry.value) != kBREMDM_VERSION)
        fail(kBREMDM_ERR_VERSION, entry.line,
             "Version is " + entry.value + ", but must be " + std::to_string(kBREMDM_VERSION));
      hasVersion_ = true;
    }
  }

  void readEntity(const IniFile::Section& section) {
    const std::string_view name = section.name;
    const size_t separator = name.rfind('_');
    const EntityDefinition* definition = findEntityDefinition(name.substr(0, separator));
    if (!definition || separator == name.npos || !isDecimal(name.substr(separator + 1)))
      fail(kBREMDM_ERR_SYNTAX, section.line, "unknown section [" + section.name + "]");

    BRADM_Entity entity{definition->type, {}};
    for (const IniFile::Entry& entry : section.entries)
      readAttribute(*definition, entry, entity.attributes);
    for (uint32_t key : definition->keys)
      if (!*entity.attributes.text(key))
        fail(kBREMDM_ERR_MISSING_KEY, section.line,
             "[" + section.name + "] needs a " + findAttributeDefinition(key)->name);
    if (!findEntities(model_, entity.type, keysOf(entity).get()).empty())
      fail(kBREMDM_ERR_DUPLICATE_ENTITY, section.line,
           "[" + section.name + "] repeats the name " +
               entity.attributes.text(definition->keys.back()));
    model_.entities.push_back(std::move(entity));
  }

  void readAttribute(const EntityDefinition& owner, const IniFile::Entry& entry,
                     AttributeList& list) const {
    const AttributeDefinition* attribute =
        isDecimal(entry.key) ? findAttributeDefinition(parseInteger(entry.key).value_or(0))
                             : findAttributeDefinition(entry.key);
    if (!attribute || !owner.holds(*attribute))
      fail(kBREMDM_ERR_UNKNOWN_ATTRIBUTE, entry.line,
           std::string("a ") + owner.name + " has no attribute " + entry.key);

    if (attribute->kind == AttributeDefinition::kInteger) {
      const auto number = parseInteger(entry.value);
      if (!number) fail(kBREMDM_ERR_SYNTAX, entry.line, entry.key + " must be an integer");
      list.add(attribute->id, *number);
    } else if (attribute->kind == AttributeDefinition::kBoolean) {
      const auto flag = parseBoolean(entry.value);
      if (!flag) fail(kBREMDM_ERR_SYNTAX, entry.line, entry.key + " must be 1 or 0");
      if (!BREM_AttrList_AddBoolean(list.address(), attribute->id, *flag)) throw std::bad_alloc();
    } else {
      // Other choices fall back on their default, but this one's would allow everything.
      if (attribute->id == kBREM_ATTRIB_BREMDATASOURCE_READONLY && !attribute->choice(entry.value))
        fail(kBREMDM_ERR_SYNTAX, entry.line,
             entry.key + " must be one of " + choicesOf(*attribute));
      list.add(attribute->id, entry.value);
    }
  }

  const std::string& path_;
  BREMDM_Handle model_;
  bool hasVersion_ = false;
};

// Runs the body of an exported function and turns what it throws into a record.
template <typename Body>
int guarded(const char* function, ERRLIB_ErrorStack* errors, Body body) {
  try {
    body();
    return 0;
  } catch (const ModelError& error) {
    return pushError(errors, kBREMDM_MODULE, error.number, {.params = error.what()}, function);
  } catch (const std::bad_alloc&) {
    return pushError(errors, kBREMDM_MODULE, kBREMDM_ERR_NO_MEMORY, {}, function);
  }
}

void requireArguments(bool given) {
  if (!given) throw ModelError(kBREMDM_ERR_INVALID_ARGUMENT, "");
}

}  // namespace

BREMDM_Handle loadDataModel(const std::string& path) { return ModelReader(path).read(); }

std::vector<const BRADM_Entity*> findEntities(const BREMDM_Handle& model, int32_t type,
                                              const BREM_AttrList* filter) {
  std::vector<const BRADM_Entity*> found;
  for (const BRADM_Entity& entity : model.entities)
    if (entity.type == type &&
        (BREM_AttrList_GetCount(filter) <= 0 || BRADM_Entity_Matches(&entity, filter)))
      found.push_back(&entity);
  return found;
}

std::optional<int32_t> parseInteger(std::string_view text) {
  const bool hexadecimal = platform::startsWithIgnoreCase(text, "0x");
  if (hexadecimal) text.remove_prefix(2);
  int32_t number = 0;
  const auto [end, error] =
      std::from_chars(text.begin(), text.end(), number, hexadecimal ? 16 : 10);
  if (error != std::errc() || end != text.end()) return std::nullopt;
  return number;
}

}  // namespace svclayer

using namespace svclayer;

int BREMDM_INI_Open(BREMDM_Handle** model, const char* path, ERRLIB_ErrorStack* errors) {
  return guarded(__func__, errors, [&] {
    requireArguments(model && path);
    *model = nullptr;
    *model = std::make_unique<BREMDM_Handle>(loadDataModel(path)).release();
  });
}

int BREMDM_Destroy(BREMDM_Handle* model, ERRLIB_ErrorStack*) {
  std::unique_ptr<BREMDM_Handle> owned(model);
  return 0;
}

int32_t BREMDM_GetDmVersion(const BREMDM_Handle* model) { return model ? model->version : 0; }

int BREMDM_FindUniqueEntity(const BREMDM_Handle* model, int32_t type, const BREM_AttrList* wanted,
                            const BRADM_Entity** entity, ERRLIB_ErrorStack* errors) {
  return guarded(__func__, errors, [&] {
    requireArguments(model && entity);
    const auto found = findEntities(*model, type, wanted);
    *entity = found.size() == 1 ? found[0] : nullptr;
    if (!*entity)
      throw ModelError(found.empty() ? kBREMDM_ERR_ENTITY_NOT_FOUND : kBREMDM_ERR_DUPLICATE_ENTITY,
                       "entity type " + std::to_string(type));
  });
}

int BRADM_Admin_FindEntities(const BREMDM_Handle* model, int32_t type, const BREM_AttrList* filter,
                             BRADM_EntityList* result, bool allAttributes,
                             ERRLIB_ErrorStack* errors) {
  return guarded(__func__, errors, [&] {
    requireArguments(model && result);
    for (const BRADM_Entity* entity : findEntities(*model, type, filter)) {
      AttributeList copy = allAttributes ? entity->attributes : keysOf(*entity);
      if (BRADM_EntityList_Add(result, type, copy.get()) != 0) throw std::bad_alloc();
      copy.release();
    }
  });
}
