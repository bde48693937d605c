// A source whose texts are in one encoding, shown in another. The dictionary is converted when the
// view is made, and each case as it is read. Of its extension blocks only the documents are, and a
// sort index is left out.
//
// Names are judged in the view's encoding, and a file that is saved from the view has it. To look
// for the label of a text, make that encoding the thread's (ThreadEncoding in
// hostlayer/converters.h).
//
// If the dictionary loses anything on the way, the monitor, which may be null, gets one warning,
// and another if variables had to be renamed. So does an iterator's own monitor, if it has been
// given one, at the first loss in a case. `source` becomes the parent, and must outlive the view. A
// code page that is not known raises error 1204.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "casebook/data_source.h"

namespace casebook {
struct CaseConversion;
}

#pragma GCC visibility push(default)

class ErrorMonitor;

// From a code page into UTF-8. Strings become three times as wide, up to 32767.
class UTF8DataSource : public DORV_DataSource {
 public:
  UTF8DataSource(const DORV_DataSource& source, const std::string& codePage, ErrorMonitor* monitor);

  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
  [[nodiscard]] std::int64_t RowCount() const override;
  // The parent's code page, not UTF-8.
  [[nodiscard]] std::string CharacterEncoding() const;

 private:
  std::shared_ptr<const casebook::CaseConversion> _my;
};

// Converts single texts of the cases of a view's parent, as the view does with all texts of each
// case. It is used by one thread at a time.
class UTF8Texts {
 public:
  explicit UTF8Texts(const UTF8DataSource& view);
  ~UTF8Texts();

  // From the variable's cells in the parent to as many as it has in the view.
  void Convert(int variable, const OBS* source, OBS* target);

 private:
  struct Impl;

  std::unique_ptr<Impl> _my;
};

// From UTF-8 into a code page. Strings keep their widths.
class CodePageDataSource : public DORV_DataSource {
 public:
  // `useBySave` chooses the warning's wording: for saving a file, not for opening one.
  CodePageDataSource(const DORV_DataSource& source, const std::string& codePage,
                     ErrorMonitor* monitor, bool useBySave = false);

  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
  [[nodiscard]] std::int64_t RowCount() const override;
  [[nodiscard]] std::string CharacterEncoding() const;
  // Too late for the warning, which the constructor has given.
  void SetUseBySaveCodepage(bool useBySave) { useBySave_ = useBySave; }

 private:
  bool useBySave_;
  std::shared_ptr<const casebook::CaseConversion> _my;
};

#pragma GCC visibility pop
