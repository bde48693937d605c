// The reasons for which an operation failed, and the dialog that shows them one at a time.
#pragma once

#include <QString>
#include <vector>

#include "admin/client/administration.h"

namespace snapin {

class Diagnostics {
 public:
  void AddMessage(const QString& text, bool atFront = false);
  // The client's result, with its number. Success adds nothing.
  void AddError(admin::BRADMCLT_Result result);
  // In their order, in front of what is there: the cause comes before its effect.
  void AddRecords(const admin::ErrorRecords& records);
  void AddConnectionErrors(admin::Connection connection);
  void AddAdminHandleErrors(const admin::BRADMCLT_Admin& handle);
  // Empties the stack; its newest record comes first.
  void AddErrorStack(ERRLIB_ErrorStack* stack);
  // True for Success. Else it adds the result and the handle's reasons.
  bool Check(admin::BRADMCLT_Result result, const admin::BRADMCLT_Admin& handle);

  bool IsEmpty() const { return texts_.empty(); }
  // Does nothing when there is nothing to show.
  void DoModal() const;

 private:
  std::vector<QString> texts_;
};

}  // namespace snapin
