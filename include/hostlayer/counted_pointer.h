// Objects that count their references, and the pointer that holds one.
#pragma once

#include <atomic>

#pragma GCC visibility push(default)

// Starts without a reference and deletes itself when the last one goes. Any thread may count.
class FWRefCount {
 public:
  FWRefCount() = default;
  FWRefCount& operator=(const FWRefCount&) = delete;

  virtual void AddRef();
  virtual void Release();
  virtual ~FWRefCount();

  int NumRefs() const { return references_; }

 protected:
  // Nobody refers to a copy yet.
  FWRefCount(const FWRefCount&) {}

 private:
  std::atomic<int> references_ = 0;
};

// What all `Pntr` have in common.
class PtrBase {
 protected:
  PtrBase(FWRefCount* object = nullptr);
  PtrBase(const PtrBase& other);
  PtrBase& operator=(const PtrBase& other);
  ~PtrBase();

  void Set(const PtrBase& other);
  FWRefCount* Object() const { return object_; }

 private:
  FWRefCount* object_;
};

#pragma GCC visibility pop

// One reference to a `T`, which derives from FWRefCount, or null.
template <typename T>
class Pntr : public PtrBase {
 public:
  Pntr(T* object = nullptr) : PtrBase(object) {}

  void Reset(T* object = nullptr) { Set(Pntr(object)); }

  T* Get() const { return static_cast<T*>(Object()); }
  T* operator->() const { return Get(); }
  T& operator*() const { return *Get(); }
  explicit operator bool() const { return Object() != nullptr; }
  bool operator==(const T* object) const { return Get() == object; }
  bool operator==(const Pntr& other) const { return Object() == other.Object(); }
};
