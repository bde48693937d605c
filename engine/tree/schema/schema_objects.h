// Schema objects and their lists, as the engine uses them. The records are those of the provider
// header; inside the engine they are always wide. Objects are filled with the exported setters
// (dam_set_damobj_tableW ...) and read directly; two macros help with the indicators.
// What is declared here throws where the exported functions return a status.
#pragma once

#include <initializer_list>
#include <memory>
#include <string_view>

#include "engine/base/memory_tree.h"
#include "sqlengine_provider.h"

namespace engine {

// Takes the objects that are added to a list in row mode.
class ObjectSink {
 public:
  // DAM_SUCCESS, or the status that tells the source to stop. Throws when the row fails.
  virtual int take(const DamObj& object) = 0;

 protected:
  ~ObjectSink() = default;
};

// The head of a circle of objects. It must stay where it was made.
struct DamObjList {
  explicit DamObjList(int kind = 0) : head{kind, nullptr, &head, &head, nullptr} {}
  DamObjList(const DamObjList&) = delete;
  DamObjList& operator=(const DamObjList&) = delete;

  bool empty() const { return head.next == &head; }
  int size() const;
  void append(DamObj& object);

  DamObj head;
  DamObj* cursor = &head;      // of the exported walks
  ObjectSink* sink = nullptr;  // set in row mode, where no object stays in the list
};

// Which of the two records of a kind an object is. The object itself doesn't tell.
enum class TextForm { kWide, kNarrow };

// The text of a field; empty when it is NULL.
inline std::u16string_view fieldText(int32_t indicator, const char16_t* text) {
  return indicator == DAMOBJ_NULL || !text ? std::u16string_view() : text;
}
inline int fieldNumber(int32_t indicator, int value, int whenNull = 0) {
  return indicator == DAMOBJ_NULL ? whenNull : value;
}
// DAMOBJ_TEXT_OF(table, table_owner) and DAMOBJ_NUMBER_OF(column, lf_scale, 0)
#define DAMOBJ_TEXT_OF(record, field) ::engine::fieldText((record).field##_ind, (record).field)
#define DAMOBJ_NUMBER_OF(record, field, whenNull) \
  ::engine::fieldNumber((record).field##_ind, (record).field, whenNull)

// The record that starts with `object`.
template <class Record>
Record& recordOf(DamObj& object) {
  return *reinterpret_cast<Record*>(&object);
}
template <class Record>
const Record& recordOf(const DamObj& object) {
  return *reinterpret_cast<const Record*>(&object);
}

// for (DamColumnObjW& column : objectsOf<DamColumnObjW>(list)) ...
template <class Record = DamObj>
class objectsOf {
 public:
  struct Iterator {
    DamObj* object;
    Record& operator*() const { return recordOf<Record>(*object); }
    void operator++() { object = object->next; }
    bool operator==(const Iterator&) const = default;
  };
  explicit objectsOf(const DamObjList& list) : head_(const_cast<DamObj*>(&list.head)) {}
  Iterator begin() const { return {head_->next}; }
  Iterator end() const { return {head_}; }
  // Null when the list is empty.
  Record* first() const { return begin() == end() ? nullptr : &*begin(); }

 private:
  DamObj* head_;
};

// An empty list; dam_free_damobj_list frees it before its tree does.
DamObjList& newObjectList(XmTree& tree, int kind = 0);

// An object of kind 1 to 10 whose fields are all NULL.
DamObj& newObject(XmTree& tree, int kind, TextForm form = TextForm::kWide);
template <class Record>
Record& newObject(XmTree& tree, int kind) {
  return recordOf<Record>(newObject(tree, kind));
}

// Takes an object out of its list.
void unlinkObject(DamObj& object);

// Frees a wide object that is in no list. Null is ignored.
void releaseSchemaObject(DamObj* object);

// dam_add_damobjW: the object goes into the list, becomes a row, or is freed because it doesn't
// match. Returns DAM_SUCCESS, or the status that tells a source to stop.
int addObject(int kind, DamObjList& list, const DamObj* search, DamObj& object);

// Frees an object when a scope is left before a list has taken it.
struct ObjectReleaser {
  void operator()(DamObj* object) const { releaseSchemaObject(object); }
};
using OwnedObject = std::unique_ptr<DamObj, ObjectReleaser>;

// Adds a new object that is set from the arguments of its kind's setter.
struct FieldValue;
int addObject(XmTree& tree, int kind, DamObjList& list, const DamObj* search,
              std::initializer_list<FieldValue> arguments);

// A name of a search object with the pattern flag: % and _, with the backslash as escape.
inline constexpr char16_t kSearchEscape = u'\\';
bool matchesSearchPattern(std::u16string_view pattern, std::u16string_view name);

// Whether every name that `search` sets is met by `object`; both are wide and of kind `kind`.
bool matchSchemaObject(int kind, const DamObj& search, const DamObj& object);

// A copy in the other form; null for null.
DamObj* toNarrowObject(XmTree& tree, const DamObj* wide);
DamObj* toWideObject(XmTree& tree, const DamObj* narrow);

const char* getSchemaObjectTypeName(int kind);

// The number in an `lf_support` text: decimal, octal or hexadecimal; 0 when there is none.
int csv_wtoi(std::u16string_view text);

}  // namespace engine
