// Deleting stays out of line: inlined, it makes the compiler suspect every use of a second handle.
#include "filestream/reference_count.h"

#include "hostlayer/contract.h"

DORV_RefCntObject::~DORV_RefCntObject() = default;

void DORV_RefCntObject::RemoveReference() const {
  if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

void FailToCopyCountedObject() {
  DorvAbortOnFailedCheck("the object can be copied", __FILE__, __LINE__);
}
