// Making, matching, listing, converting and freeing schema objects, and the doors through which
// providers do so.
#include "engine/tree/schema/schema_objects.h"

#include <cstdlib>
#include <cstring>

#include "engine/base/errors.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/tree/like.h"
#include "engine/tree/schema/object_dumps.h"
#include "engine/tree/schema/object_fields.h"
#include "platform/text.h"

namespace engine {
namespace {

// Copies field by field between the two layouts of a kind, pairing them by position, so both
// layouts must list the same fields in the same order. A null source or a kind without a layout
// gives null.
DamObj* convertObject(XmTree& tree, const DamObj* source, TextForm from, TextForm to) {
  if (!source || !layoutOf(source->kind)) return nullptr;
  // Owned while it is being filled, so an exception on the way frees the half-made copy.
  OwnedObject copy(&newObject(tree, source->kind, to));
  const auto sourceFields = layoutOf(source->kind, from)->fields;
  const auto fields = layoutOf(source->kind, to)->fields;
  for (size_t i = 0; i < fields.size(); ++i)
    putField(*copy, fields[i], getField(*source, sourceFields[i]));
  // The pattern flag is not among the fields. Without this step a widened search object would have
  // its % and _ compared as plain characters in matchSchemaObject.
  if (isPatternObject(*source)) markAsPattern(*copy);
  return copy.release();
}

// The kind is tested first, because recordOf merely reinterprets the object and lf_type belongs to
// the stat record. A NULL type is read as 0.
bool isHiddenIndex(const DamObj& object) {
  return object.kind == DAMOBJ_TYPE_STAT && DAMOBJ_NUMBER_OF(recordOf<DamStatObjW>(object), lf_type,
                                                             0) == DAM_INDEX_QUERY_OPTIMIZATION;
}

}  // namespace

int DamObjList::size() const {
  int count = 0;
  for (const DamObj* object = head.next; object != &head; object = object->next) ++count;
  return count;
}

// The place just before the head is the end of the circle. The object must be in no other list,
// whose neighbours would go on pointing to it.
void DamObjList::append(DamObj& object) {
  object.next = &head;
  object.previous = head.previous;
  // Must run before head.previous is overwritten, since it reaches the old last object through it.
  // In an empty list that is the head itself, so this sets head.next.
  head.previous->next = &object;
  head.previous = &object;
}

// The head is linked to its own address, so the list is constructed directly in the tree's memory
// and can't be built elsewhere and copied in.
DamObjList& newObjectList(XmTree& tree, int kind) {
  auto* list = new (tree.allocateItem(sizeof(DamObjList))) DamObjList(kind);
  list->head.tree = &tree;  // tells it from a list that is a member or a variable
  return *list;
}

// The kind must have a layout, because the result of layoutOf is used unchecked.
DamObj& newObject(XmTree& tree, int kind, TextForm form) {
  const ObjectLayout& layout = *layoutOf(kind, form);
  auto& object =
      *static_cast<DamObj*>(std::memset(tree.allocateItem(layout.bytes), 0, layout.bytes));
  object.kind = kind;
  object.tree = &tree;
  clearFields(object, layout);
  return object;
}

// Leaves the object as a circle of one, so unlinking it twice does no harm. An iterator standing
// on it would never get away, which is why loops that unlink ask for first() again each time.
void unlinkObject(DamObj& object) {
  object.previous->next = object.next;
  object.next->previous = object.previous;
  object.next = object.previous = &object;
}

void releaseSchemaObject(DamObj* object) {
  if (!object) return;
  // The texts are reached through the object, so they must go before its memory does.
  freeTexts(*object);
  XmTree::freeItem(object);
}

int addObject(int kind, DamObjList& list, const DamObj* search, DamObj& object) {
  if (!layoutOf(kind)) return DAM_SUCCESS;
  // From here on the object is freed on each way out unless the list takes it: wrong kind, no
  // match, ignored index, exception, or a row handed to the sink.
  OwnedObject owned(&object);
  if (layoutOf(kind) != layoutOf(object.kind))
    failWithText(Message::General, formatted("Invalid Object Type:%d", object.kind));
  // Comes before the match, so objects that are then refused are dumped too.
  dumpSchemaObject(&object, false);
  if (search && !matchSchemaObject(kind, *search, object)) return DAM_SUCCESS;
  // Without a sink a query optimization index is appended like any other object; it is dropped in
  // row mode alone.
  if (!list.sink) {
    list.append(*owned.release());
  } else if (isHiddenIndex(object)) {
    TRACE(TM_INFORMATION,
          "dam_add_damobjW()Ignoring LF_STATISTICS record of type DAM_INDEX_QUERY_OPTIMIZATION.");
  } else {
    // The object is freed as soon as this returns, so a sink must copy what it wants to keep.
    return list.sink->take(object);
  }
  return DAM_SUCCESS;
}

int addObject(XmTree& tree, int kind, DamObjList& list, const DamObj* search,
              std::initializer_list<FieldValue> arguments) {
  OwnedObject object(&newObject(tree, kind));
  setFields(*object, arguments);
  // Ownership passes to the other addObject here. Until then an exception from setFields frees the
  // object.
  return addObject(kind, list, search, *object.release());
}

// Case and trailing blanks don't count. The pattern AB_C matches both "ab_c" and "ABXC", while
// AB\_C matches "ab_c" but not "ABXC".
bool matchesSearchPattern(std::u16string_view pattern, std::u16string_view name) {
  return matchesLikeWide(pattern, kSearchEscape, name, kLikeIgnoreCase | kLikeIgnoreTrailingBlanks);
}

bool matchSchemaObject(int kind, const DamObj& search, const DamObj& object) {
  const ObjectLayout* layout = layoutOf(kind);
  if (!layout || layout != layoutOf(search.kind)) return false;
  // The flag holds for the whole search object, but a field is matched as a pattern only if its
  // layout entry allows that too; otherwise sameName decides.
  const bool patterns = isPatternObject(search);
  for (const auto [place, takesPattern] : searchFieldsOf(*layout)) {
    const char16_t* wanted = getField(search, layout->fields[place]).wide;
    // A name that isn't set restricts nothing, so a search object without names matches all
    // objects of its kind.
    if (!wanted) continue;
    const char16_t* name = getField(object, layout->fields[place]).wide;
    // A NULL name meets no wanted name, not even the pattern %.
    if (!name) return false;
    if (!(patterns && takesPattern ? matchesSearchPattern(wanted, name) : sameName(wanted, name)))
      return false;
  }
  return true;
}

DamObj* toNarrowObject(XmTree& tree, const DamObj* wide) {
  return convertObject(tree, wide, TextForm::kWide, TextForm::kNarrow);
}

DamObj* toWideObject(XmTree& tree, const DamObj* narrow) {
  return convertObject(tree, narrow, TextForm::kNarrow, TextForm::kWide);
}

const char* getSchemaObjectTypeName(int kind) {
  static constexpr const char* kNames[] = {"DAMOBJ_TYPE_TABLE",     "DAMOBJ_TYPE_COLUMN",
                                           "DAMOBJ_TYPE_STAT",      "DAMOBJ_TYPE_FKEY",
                                           "DAMOBJ_TYPE_PROC",      "DAMOBJ_TYPE_PROC_COLUMN",
                                           "DAMOBJ_TYPE_CATALOG",   "DAMOBJ_TYPE_SCHEMA",
                                           "DAMOBJ_TYPE_TABLETYPE", "DAMOBJ_TYPE_PKEY"};
  // Kinds count from 1, so kind 3 gives kNames[2], "DAMOBJ_TYPE_STAT". The layout test guards the
  // index: a new kind with a layout needs its name in the table as well.
  return layoutOf(kind) ? kNames[kind - 1] : "Unknown";
}

// Base 0 lets the prefix choose: "0x1F" gives 31, "010" gives 8, "12" gives 12. Reading stops at
// the first character that doesn't fit.
int csv_wtoi(std::u16string_view text) {
  return static_cast<int>(std::strtoll(platform::toUtf8(text).c_str(), nullptr, 0));
}

namespace {

template <class Char>
int addFromProvider(XmTree* tree, int kind, DamObjList* list, const void* search,
                    std::initializer_list<FieldValue> arguments) {
  return guarded(DAM_FAILURE, [&] {
    const auto* wanted = static_cast<const DamObj*>(search);
    // Matching is done on wide records, so a narrow caller's search object is widened first and
    // the copy lives until the object has been added. A null search stays null and lets everything
    // in.
    const OwnedObject widened(sizeof(Char) == 1 ? toWideObject(*tree, wanted) : nullptr);
    return addObject(*tree, kind, *list, widened ? widened.get() : wanted, arguments);
  });
}

// Makes a new object in the tree of the original on each call. The original stays in its list, and
// the caller frees the copy.
void* narrowCopy(void* wide) {
  auto* object = static_cast<DamObj*>(wide);
  if (!object) return nullptr;
  return guarded(nullptr, [&] { return toNarrowObject(*object->tree, object); });
}

}  // namespace
}  // namespace engine

using namespace engine;

// KIND selects the type constant, the parameter list and the argument list together. Exceptions
// end here: a new object becomes null, and the other doors return DAM_FAILURE.
#define DEFINE_DOORS(name, Record, KIND)                                                           \
  Record* dam_new_damobj_##name##W(XM_TREE tree) {                                                 \
    return guarded(nullptr, [&] { return &newObject<Record>(*tree, DAMOBJ_TYPE_##KIND); });        \
  }                                                                                                \
  int dam_set_damobj_##name##W(Record* object, DAMOBJ_##KIND##_VALUES(char16_t)) {                 \
    return guarded(DAM_FAILURE, [&] {                                                              \
      setFields(object->header, {DAMOBJ_##KIND##_NAMES});                                          \
      return DAM_SUCCESS;                                                                          \
    });                                                                                            \
  }                                                                                                \
  int dam_add_damobj_##name##W(XM_TREE tree, DAM_OBJ_LIST list, const void* search,                \
                               DAMOBJ_##KIND##_VALUES(char16_t)) {                                 \
    return addFromProvider<char16_t>(tree, DAMOBJ_TYPE_##KIND, list, search,                       \
                                     {DAMOBJ_##KIND##_NAMES});                                     \
  }                                                                                                \
  int dam_add_damobj_##name(XM_TREE tree, DAM_OBJ_LIST list, const void* search,                   \
                            DAMOBJ_##KIND##_VALUES(char)) {                                        \
    return addFromProvider<char>(tree, DAMOBJ_TYPE_##KIND, list, search, {DAMOBJ_##KIND##_NAMES}); \
  }
// Defines dam_new_damobj_tableW, dam_set_damobj_tableW, dam_add_damobj_tableW and
// dam_add_damobj_table; a search for these full names won't lead here.
DEFINE_DOORS(table, DamTableObjW, TABLE)
DEFINE_DOORS(column, DamColumnObjW, COLUMN)
DEFINE_DOORS(stat, DamStatObjW, STAT)
DEFINE_DOORS(fkey, DamFkeyObjW, FKEY)
DEFINE_DOORS(proc, DamProcObjW, PROC)
DEFINE_DOORS(proc_column, DamProcColumnObjW, PROC_COLUMN)
#undef DEFINE_DOORS

int dam_add_damobjW(int kind, DAM_OBJ_LIST list, const void* search, void* object) {
  // On this return the object still belongs to the caller. Once addObject has accepted the kind,
  // the object is in the list or freed, even on failure.
  if (!list || !object) return DAM_FAILURE;
  return guarded(DAM_FAILURE, [&] {
    return addObject(kind, *list, static_cast<const DamObj*>(search),
                     *static_cast<DamObj*>(object));
  });
}

void* dam_getFirstSchemaObjectW(DAM_OBJ_LIST list) {
  // The head stands before the first object, so the step that follows lands on it, or on the head
  // again when the list is empty.
  if (list) list->cursor = &list->head;
  return dam_getNextSchemaObjectW(list);
}

void* dam_getNextSchemaObjectW(DAM_OBJ_LIST list) {
  if (!list) return nullptr;
  list->cursor = list->cursor->next;
  // At the end the cursor rests on the head, so the next call starts over with the first object.
  return list->cursor == &list->head ? nullptr : list->cursor;
}

// Shares the cursor with the wide walk, so a list can carry one walk at a time.
void* dam_getFirstSchemaObject(DAM_OBJ_LIST list) {
  return narrowCopy(dam_getFirstSchemaObjectW(list));
}

void* dam_getNextSchemaObject(DAM_OBJ_LIST list) {
  return narrowCopy(dam_getNextSchemaObjectW(list));
}

int dam_isSearchPatternObject(const void* search) {
  return search && isPatternObject(*static_cast<const DamObj*>(search));
}

int dam_isSearchPatternObjectW(const void* search) { return dam_isSearchPatternObject(search); }

void dam_free_damobj(void* object) { releaseSchemaObject(static_cast<DamObj*>(object)); }

void dam_free_damobj_list(DAM_OBJ_LIST list) {
  if (!list) return;
  while (DamObj* object = objectsOf(*list).first()) {
    // Unlinking before freeing keeps the circle whole for the next first().
    unlinkObject(*object);
    releaseSchemaObject(object);
  }
  // The cursor may point to a freed object. A list that is a member or a variable lives on and can
  // be filled and walked again.
  list->cursor = &list->head;
  if (list->head.tree) XmTree::freeItem(list);
}
