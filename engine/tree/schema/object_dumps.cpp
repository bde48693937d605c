// The two text forms of schema objects.
#include "engine/tree/schema/object_dumps.h"

#include "engine/base/trace.h"
#include "engine/tree/schema/object_fields.h"
#include "platform/text.h"

namespace engine {
namespace {

// A NULL number is 0, and a NULL text empty.
std::string shown(const DamObj& object, const ObjectField& field) {
  // A NULL value carries neither a number nor a text, so the field's description has to decide
  // between "0" and an empty string.
  const FieldValue value = getField(object, field);
  if (field.isNumber()) return std::to_string(value.number);
  return value.narrow ? value.narrow : platform::toUtf8(platform::viewOf(value.wide));
}

// The places of the fields, where the trace has another order than the record.
constexpr uint8_t kTableTraceOrder[] = {0, 1, 2, 5, 3, 4, 6, 7};
constexpr uint8_t kFkeyTraceOrder[] = {0, 1, 2, 3, 12, 4, 5, 6, 7, 11, 8, 9, 10};

// The column is looked up by name at run time, so it must be spelled as in the layout of the
// objects that are listed.
struct DumpLine {
  const char* label;
  const char* column;
};
// Path, user data, support and remarks are not shown.
constexpr DumpLine kTableLines[] = {{"Table qualifier:", "table_qualifier"},
                                    {"Table owner:", "table_owner"},
                                    {"Table name:", "table_name"},
                                    {"Table type:", "table_type"}};
// Follows the order of the record, without lf_radix and remarks.
constexpr DumpLine kColumnLines[] = {{"Table qualifier:", "table_qualifier"},
                                     {"Table owner:", "table_owner"},
                                     {"Table name:", "table_name"},
                                     {"Column name:", "column_name"},
                                     {"Data type:", "data_type"},
                                     {"Type name:", "type_name"},
                                     {"Max length:", "lf_length"},
                                     {"precision:", "lf_precision"},
                                     {"scale:", "lf_scale"},
                                     {"nullable:", "lf_nullable"},
                                     {"scope:", "lf_scope"},
                                     {"user data:", "lf_userdata"},
                                     {"support:", "lf_support"},
                                     {"psuedo column:", "pseudo_column"},
                                     {"column type:", "lf_columntype"}};
// The column's name is fourth here but ninth in the record. Cardinality, pages and the filter are
// not shown.
constexpr DumpLine kStatLines[] = {
    {"Table qualifier:", "table_qualifier"}, {"Table owner:", "table_owner"},
    {"Table name:", "table_name"},           {"Column name:", "column_name"},
    {"Non-unique:", "non_unique"},           {"Index qualifier:", "index_qualifier"},
    {"Index name:", "index_name"},           {"Type:", "lf_type"},
    {"Seq in index:", "seq_in_index"},       {"collation:", "lf_collation"}};
// Shows all thirteen fields, in the order of the record.
constexpr DumpLine kFkeyLines[] = {{"PK Table qualifier:", "pktable_qualifier"},
                                   {"PK Table owner:", "pktable_owner"},
                                   {"PK Table name:", "pktable_name"},
                                   {"PK Column name:", "pkcolumn_name"},
                                   {"FK Table qualifier:", "fktable_qualifier"},
                                   {"FK Table owner:", "fktable_owner"},
                                   {"FK Table name:", "fktable_name"},
                                   {"FK Column name:", "fkcolumn_name"},
                                   {"Key seq:", "key_seq"},
                                   {"Update rule:", "update_rule"},
                                   {"Delete rule:", "delete_rule"},
                                   {"FK Name:", "fk_name"},
                                   {"PK Name:", "pk_name"}};

// The values line up behind the first label, which is the longest.
std::string dumpList(const DamObjList& list, const char* title, const char* banner,
                     std::span<const DumpLine> lines) {
  // An empty list still gets this title, so the dump of a set has four titles whatever it holds.
  std::string text = formatted("%s info...\n", title);
  // The resize below would cut a label longer than this. "Table qualifier:" has 16 characters, so
  // the width is 17 and "Table type:", with 11, gets six spaces before its value.
  const size_t width = std::string_view(lines[0].label).size() + 1;
  for (const DamObj& object : objectsOf(list)) {
    text += banner;
    for (const DumpLine& line : lines) {
      std::string label = line.label;
      label.resize(width, ' ');
      // This is the layout of the wide form, so the lists must hold wide objects.
      std::string value = shown(object, layoutOf(object.kind)->field(line.column));
      // An empty collation is written as < >, while other empty texts are written as <>.
      if (value.empty() && std::string_view(line.column) == "lf_collation") value = " ";
      text += formatted("%s<%s>\n", label, value);
    }
  }
  return text;
}

}  // namespace

void dumpSchemaObject(const DamObj* object, bool isSearchObject) {
  // Leaves before any field is read or converted when the trace would not take it.
  if (!tracing(TM_DETAIL)) return;
  const char* header = isSearchObject ? "Schema Search Object" : "Schema Object";
  if (!object) {
    TRACE(TM_DETAIL, "%s is NULL.", header);
    return;
  }
  const ObjectLayout* layout = layoutOf(object->kind);
  // layoutOf gives kinds above 6 the record of a table or a foreign key, and then the two kinds
  // differ. A primary key, for example, gets the layout of a foreign key and is not traced.
  if (!layout || layout->kind != object->kind) return;
  TRACE(TM_DETAIL, "%s type:(%s)", header, getSchemaObjectTypeName(object->kind));
  for (size_t i = 0; i < layout->fields.size(); ++i) {
    // Here i counts the lines of the trace, and place is the index in the record.
    const size_t place = object->kind == DAMOBJ_TYPE_TABLE  ? kTableTraceOrder[i]
                         : object->kind == DAMOBJ_TYPE_FKEY ? kFkeyTraceOrder[i]
                                                            : i;
    const ObjectField& field = layout->fields[place];
    // A text that is present but empty is still traced, as ().
    if (!getField(*object, field).isNull())
      TRACE(TM_DETAIL, "%s:(%s)", field.label, shown(*object, field));
  }
}

// Each list needs the lines of its own kind, since their columns are looked up in the layout of
// the objects.
std::string dumpSchemaObjectSet(const DamObjListSet& set) {
  return dumpList(set.tables, "Table", "========= Table ===========\n", kTableLines) +
         dumpList(set.columns, "Column", "========= Column ===========\n", kColumnLines) +
         dumpList(set.stats, "Stat", "========= Stat ============\n", kStatLines) +
         dumpList(set.fkeys, "Fkey", "========= Fkey ===========\n", kFkeyLines);
}

}  // namespace engine
