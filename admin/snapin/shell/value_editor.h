// The editor of one attribute's value, for a dialog or a page. It shows the type with its limits,
// and the one field that fits: two buttons for a boolean, a choice, a list of flags, or an edit for
// an integer or a text. Their names are "type", "false", "true", "choices", "flags", "number" and
// "text".
#pragma once

#include <QWidget>
#include <functional>
#include <optional>

#include "admin/client/attribute_information.h"

class QComboBox;
class QLineEdit;
class QListWidget;
class QRadioButton;
class QStackedWidget;

namespace snapin {

// False when the text is too long for the attribute; the user has then been told. An edit with a
// limit of its own would drop the end of a pasted text without a word.
bool checkLength(const admin::BRADMCLT_AttrInfo& definition, const QString& text);

class AttributeControls : public QWidget {
 public:
  AttributeControls();

  // `current` may be null. Neither need outlive the call.
  void setup(const admin::BRADMCLT_AttrInfo& definition, const BREM_Attr* current,
             bool isReadOnly = false);
  // What stands in for the definition of an attribute that has none: a text of 1024 characters.
  static admin::BRADMCLT_AttrInfo unknownDefinition(uint32_t id);
  // A list of the one new value; a text has no blanks around it. Nothing when it is refused, and
  // the user has been told why.
  std::optional<svclayer::AttributeList> getValue();
  void focusValue();

  bool isModified() const { return isModified_; }
  // Called at each change that the user makes.
  std::function<void()> onModified;

  // Of a text's edit.
  QString text() const;
  void setText(const QString& text);

 private:
  enum class Field { kBoolean, kChoices, kFlags, kNumber, kText, kNone };
  void setUpChoices(const BREM_Attr* current);
  void setUpFlags(const BREM_Attr* current);
  void setUpNumber(const BREM_Attr* current);
  void setUpText(const BREM_Attr* current);
  void noteChange();

  admin::BRADMCLT_AttrInfo definition_;
  Field field_ = Field::kNone;
  int32_t minimum_ = INT32_MIN;
  int32_t maximum_ = INT32_MAX;
  uint32_t unnamedBits_ = 0;
  QString storedText_;
  bool isModified_ = false;
  bool isSettingUp_ = false;

  QLineEdit* type_;
  QStackedWidget* fields_;
  QRadioButton* false_;
  QRadioButton* true_;
  QComboBox* choices_;
  QListWidget* flags_;
  QLineEdit* number_;
  QLineEdit* text_;
};

}  // namespace snapin
