// errno is noted at once, since unwinding closes files before anybody raises the message.
#include "filestream/system_file_exception.h"

#include <cerrno>

#include "errtexts/error_text.h"
#include "hostlayer/file_name.h"

// A failed opening gets the system's text even if the caller didn't ask for it.
SystemFileException::SystemFileException(int number, const char* condition, const char* unit,
                                         int line, bool withSystemText)
    : number_(number),
      condition_(condition),
      unit_(unit),
      line_(line),
      withSystemText_(withSystemText || number == kCannotOpen),
      systemError_(errno) {}

// Puts back the errno of the time of construction for the system text. The second call is reached
// only without that text, as the first one throws.
void SystemFileException::Raise(const char* fileName) const {
  errno = systemError_;
  if (withSystemText_) ThrowError::StringSys(kCasebookCatalogue, number_, fileName);
  ThrowError::String1(kCasebookCatalogue, number_, fileName);
}

void SystemFileException::Raise(const ExtNameStr& fileName) const { Raise(fileName.GetGenericZ()); }

// Only the pointer was kept, so the text must outlive the exception, as a literal does.
const char* SystemFileException::what() const noexcept { return condition_; }
