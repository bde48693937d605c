// The data editor's settings for a data set: one text, which the library only keeps.
#pragma once

#include <string>

#pragma GCC visibility push(default)

class DataEditorFormattingInfo {
 public:
  [[nodiscard]] std::string GetInfo() const { return text_; }
  void SetInfo(const std::string& text) { text_ = text; }

  [[nodiscard]] bool operator==(const DataEditorFormattingInfo&) const = default;

 private:
  std::string text_;
};

#pragma GCC visibility pop
