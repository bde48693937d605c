// Objects that count their handles, and the handle, which can copy on write. Handles to one object
// may be made and dropped on different threads; one handle belongs to one thread at a time.
#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

#pragma GCC visibility push(default)

class DORV_RefCntObject {
 public:
  virtual ~DORV_RefCntObject();

  void AddReference() const { count_.fetch_add(1, std::memory_order_relaxed); }
  // The last one deletes the object.
  void RemoveReference() const;
  int IsShared() const { return count_.load(std::memory_order_acquire) > 1; }

  // From now on every new handle gets a copy of its own.
  void MarkUnshareable() { shareable_ = false; }
  unsigned IsShareable() const { return shareable_; }

 protected:
  // The count and the mark belong to the object, not to its value: no copy takes them over.
  DORV_RefCntObject() = default;
  DORV_RefCntObject(const DORV_RefCntObject&) {}
  DORV_RefCntObject& operator=(const DORV_RefCntObject&) { return *this; }

 private:
  mutable std::atomic<int> count_ = 0;
  bool shareable_ = true;
};

// Stops the process: a handle had to copy an object that cannot be copied.
[[noreturn]] void FailToCopyCountedObject();

#pragma GCC visibility pop

// `T` has the public operations of `DORV_RefCntObject`, and was made with `new`.
template <typename T>
class RefCountPtr {
 public:
  RefCountPtr() = default;
  RefCountPtr(T* object) : object_(object) { Init(); }
  RefCountPtr(const RefCountPtr& other) : RefCountPtr(other.object_) {}
  RefCountPtr(RefCountPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~RefCountPtr() {
    if (object_) object_->RemoveReference();
  }

  RefCountPtr& operator=(const RefCountPtr& other) { return *this = other.object_; }
  RefCountPtr& operator=(RefCountPtr&& other) noexcept {
    RefCountPtr replacement(std::move(other));
    std::swap(object_, replacement.object_);
    return *this;
  }
  RefCountPtr& operator=(T* object) {
    if (object == object_) return *this;
    RefCountPtr replacement(object);  // first, since the old object may be what keeps it alive
    std::swap(object_, replacement.object_);
    return *this;
  }

  // The object for changing: if others hold it too, this handle moves to a copy.
  T* Unshared() {
    if (object_ && object_->IsShared()) *this = CopyOfObject();
    return object_;
  }

  int IsValid() const { return object_ != nullptr; }
  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  bool operator==(const RefCountPtr& other) const { return object_ == other.object_; }
  bool operator==(const T* object) const { return object_ == object; }

 protected:
  void Init() {
    if (!object_) return;
    if (!object_->IsShareable()) object_ = CopyOfObject();
    object_->AddReference();
  }

 private:
  T* CopyOfObject() const {
    if constexpr (requires { new T(std::as_const(*object_)); })
      return new T(std::as_const(*object_));
    else
      FailToCopyCountedObject();
  }

  T* object_ = nullptr;
};
