// Counting references.
#include "hostlayer/counted_pointer.h"

#include <utility>

FWRefCount::~FWRefCount() = default;

void FWRefCount::AddRef() { ++references_; }

void FWRefCount::Release() {
  if (--references_ == 0) delete this;
}

PtrBase::PtrBase(FWRefCount* object) : object_(object) {
  if (object_) object_->AddRef();
}

PtrBase::PtrBase(const PtrBase& other) : PtrBase(other.object_) {}

PtrBase& PtrBase::operator=(const PtrBase& other) {
  Set(other);
  return *this;
}

PtrBase::~PtrBase() {
  if (object_) object_->Release();
}

void PtrBase::Set(const PtrBase& other) {
  if (object_ == other.object_) return;
  PtrBase held(other);  // the old object, released last, may own `other` or even this pointer
  std::swap(object_, held.object_);
}
