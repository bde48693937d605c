// The custom attributes of the file and of its variables, in the text form of attributes.h. Three
// reserved names carry what the older records cannot. With \n for a line feed:
//
//     subtype 18     income:Source('survey'\n)$@Role('0'\n)/age:$@Role('1'\n)
#include <cstdlib>
#include <optional>

#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/dictionary/messages.h"
#include "errtexts/error_text.h"

namespace casebook {
namespace {

constexpr char kLevel[] = "$@MeasurementLevel";  // of the levels 4 and 5
constexpr char kRole[] = "$@Role";
constexpr char kExtendedRole[] = "$@ExtendRole";  // of the roles 6 and 7
constexpr int kRoleForExtended = 3;               // what older readers see in their place

// Readers would pass over an attribute with another name.
std::string storedForm(const DatasourceAttributes& attributes) {
  for (std::size_t k = 0; k < attributes.Size(); ++k) {
    const std::string name = attributes.Name(k);
    if (DatasourceAttributes::ValidateVarAttrName(name) == DatasourceAttributes::kInvalidName)
      refuse(kNameNotStorable, kAttributeNotStorable, {name});
  }
  return attributes.MakeString();
}

// ---- Subtype 17

void buildFileAttributes(Building& record) {
  record.contents = storedForm(record.source.GetAttributes());
}

void parseFileAttributes(const Parsing& record) {
  constexpr char kOldName[] = "$VariableView", kNewName[] = "$VariableView2";
  DatasourceAttributes attributes;
  if (!DatasourceAttributes::Parse(record.text().data(), record.units, attributes)) return;
  if (attributes.Index(kOldName) >= 0) {
    attributes.Delete(kNewName);
    attributes.Define(kNewName, attributes.Values(kOldName));
    attributes.Delete(kOldName);
  }
  record.source.SetAttributes(attributes);
}

// ---- Subtype 18

void buildVariableAttributes(Building& record) {
  forEachVariable(record.source, [&](DORV_Variable& variable) {
    DatasourceAttributes attributes = variable.GetAttributes();
    if (const int level = variable.GetMeasurementLevel(); level == 4 || level == 5) {
      attributes.Define(kLevel, {std::to_string(level)});
      variable.SetMeasurementLevel(DORV_Variable::kNominal);
    }
    int role = variable.GetRole();
    if (role == 6 || role == 7)
      attributes.Define(kExtendedRole, {std::to_string(std::exchange(role, kRoleForExtended))});
    if (!*variable.GetName()) {
      // An entry without a name would end the record for its readers.
      if (role == DORV_Variable::kDefaultRole && attributes.Size() == 0) return;
      ThrowError::String1(kCasebookCatalogue, kNameNotStorable, "");
    }
    attributes.Define(kRole, {std::to_string(role)});
    if (!record.contents.empty()) record.contents += '/';
    record.contents.append(variable.GetName()).append(":").append(storedForm(attributes));
  });
}

// The number in the attribute that is spelt exactly so.
std::optional<int> reservedNumber(const DatasourceAttributes& attributes, const char* name) {
  const int index = attributes.Index(name);
  if (index < 0 || attributes.Name(index) != name) return {};
  const std::vector<std::string> values = attributes.Values(index);
  return values.empty() ? 0 : static_cast<int>(std::strtol(values[0].c_str(), nullptr, 10));
}

// A program that doesn't know the reserved names keeps them while it changes level or role. Those
// that then contradict the variable are dropped.
void applyAttributes(DatasourceAttributes attributes, DORV_Variable& variable) {
  const DORV_Variable::MeasurementLevel level = variable.GetMeasurementLevel();
  if ((level == DORV_Variable::kOrdinal || level == DORV_Variable::kScale) &&
      reservedNumber(attributes, kLevel))
    attributes.Delete(kLevel);
  if (const std::optional<int> role = reservedNumber(attributes, kRole)) {
    variable.SetRole(DORV_Variable::Role{*role});
    attributes.Delete(kRole);
  }
  const int role = variable.GetRole();
  if (role != kRoleForExtended && reservedNumber(attributes, kExtendedRole).value_or(role) != role)
    attributes.Delete(kExtendedRole);
  variable.SetAttributes(attributes.Size() > 0 ? attributes : DatasourceAttributes());
}

// A malformed entry ends the record, and is no error.
void parseVariableAttributes(const Parsing& record) {
  int index = 0;
  for (std::string_view text = record.text(); !text.empty();) {
    const std::size_t colon = text.find(':');
    if (colon == 0 || colon == text.npos) return;
    const std::string name(text.substr(0, colon));
    index = record.source.FindVarIndex(name.c_str(), std::max(index, 0));
    text.remove_prefix(colon + 1);

    DatasourceAttributes attributes;
    std::size_t end = 0;
    if (!DatasourceAttributes::Parse(text.data(), text.size(), attributes, &end)) return;
    if (index >= 0) applyAttributes(attributes, record.source.GetVariable(index));
    text.remove_prefix(end);
    if (text.starts_with('/')) text.remove_prefix(1);
  }
}

}  // namespace

const SystemFileExtensionHandler SFExtensionDatasetAttributes{1, buildFileAttributes,
                                                              parseFileAttributes};
const SystemFileExtensionHandler SFExtensionVariableAttributes{1, buildVariableAttributes,
                                                               parseVariableAttributes};

}  // namespace casebook
