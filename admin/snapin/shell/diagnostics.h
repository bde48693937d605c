// The reasons for which an operation failed, and the dialog that shows them one at a time.
#pragma once

#include <QString>
#include <vector>

#include "admin/client/administration.h"

namespace snapin {

class Diagnostics {
 public:
  void addMessage(const QString& text, bool atFront = false);
  // The client's result, with its number. Success adds nothing.
  void addError(admin::BRADMCLT_Result result);
  // In their order, in front of what is there: the cause comes before its effect.
  void addRecords(const admin::ErrorRecords& records);
  void addConnectionErrors(admin::Connection connection);
  void addAdminHandleErrors(const admin::BRADMCLT_Admin& handle);
  // Empties the stack; its newest record comes first.
  void addErrorStack(ERRLIB_ErrorStack* stack);
  // True for Success. Else it adds the result and the handle's reasons.
  bool check(admin::BRADMCLT_Result result, const admin::BRADMCLT_Admin& handle);

  bool isEmpty() const { return texts_.empty(); }
  // Does nothing when there is nothing to show.
  void doModal() const;

 private:
  std::vector<QString> texts_;
};

}  // namespace snapin
