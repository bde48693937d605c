// Both directions search one table.
#include "admin/net/aborts.h"

namespace net {
namespace {

constexpr struct Row {
  uint32_t diagnostic, source, reason;
  constexpr Abort abort() const { return {AbortSource{source}, AbortReason{reason}}; }
} kAborts[] = {
#include "admin/net/abort_table.inc"
};

}  // namespace

Diagnostic SESMGR_AbortToDiag(Abort abort) {
  for (const Row& row : kAborts)
    if (row.abort() == abort) return Diagnostic{row.diagnostic};
  switch (abort.source) {
    case AbortSource::kRemote:
    case AbortSource::kService: return Diagnostic::kProviderAbort;
    case AbortSource::kRefusal: return Diagnostic::kRefused;
    default: return Diagnostic::kNone;
  }
}

Abort SESMGR_DiagToAbort(Diagnostic diagnostic) {
  for (const Row& row : kAborts)
    if (Diagnostic{row.diagnostic} == diagnostic) return row.abort();
  return {};
}

}  // namespace net
