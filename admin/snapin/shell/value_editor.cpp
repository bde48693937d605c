// The fields lie on a stack in the order of Field.
#include "admin/snapin/shell/value_editor.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QRadioButton>
#include <QShortcut>
#include <QStackedWidget>
#include <QToolButton>

#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/pages.h"
#include "admin/snapin/shell/texts.h"
#include "widgets/forms.h"

namespace snapin {

using svclayer::AttributeList;

namespace {

constexpr int kBits = 32;
constexpr int kUnlimited = INT32_MAX;

template <typename Widget, typename... Arguments>
Widget* named(const char* name, Arguments... arguments) {
  auto* widget = new Widget(arguments...);
  widget->setObjectName(name);
  return widget;
}

// A page of the stack with the widgets in a row at its top.
QWidget* pageOf(std::initializer_list<QWidget*> row) {
  auto* page = new QWidget;
  auto* layout = new QHBoxLayout(page);
  layout->setContentsMargins({});
  for (QWidget* widget : row) layout->addWidget(widget, 0, Qt::AlignTop);
  return page;
}

}  // namespace

bool checkLength(const admin::BRADMCLT_AttrInfo& definition, const QString& text) {
  const qsizetype length = text.toUcs4().size();
  if (definition.size <= 0 || length <= definition.size) return true;
  showMessage("Text Too Long",
              withInserts("This text has %1 characters, but at most %2 are allowed.",
                          {length, definition.size}),
              Sign::kStop);
  return false;
}

AttributeControls::AttributeControls()
    : fields_(new QStackedWidget),
      false_(named<QRadioButton>("false", textOf(Text::kFalse))),
      true_(named<QRadioButton>("true", textOf(Text::kTrue))),
      choices_(named<QComboBox>("choices")),
      flags_(named<QListWidget>("flags")),
      number_(named<QLineEdit>("number")),
      text_(named<QLineEdit>("text")) {
  text_->setMaxLength(kUnlimited);
  auto* form = new QFormLayout(this);
  form->setContentsMargins({});
  type_ = addReadOnly(*form, "Type:", "type", {});
  type_->setFocusPolicy(Qt::NoFocus);
  widgets::addRow(*form, "&Value:", "value", fields_);

  const auto stepper = [this](const char* name, Qt::ArrowType arrow, Qt::Key key, int by) {
    auto* button = named<QToolButton>(name);
    button->setArrowType(arrow);
    button->setAutoRepeat(true);
    button->setFocusPolicy(Qt::NoFocus);
    connect(button, &QToolButton::clicked, this, [this, by] {
      const int64_t next = parseInteger(number_->text()).value_or(minimum_) + int64_t{by};
      number_->setText(
          QString::number(std::max<int64_t>(std::min<int64_t>(next, maximum_), minimum_)));
    });
    new QShortcut(key, number_, button, &QToolButton::click, Qt::WidgetShortcut);
    return button;
  };
  QWidget* booleans = pageOf({false_, true_});
  static_cast<QBoxLayout*>(booleans->layout())->addStretch();
  for (QWidget* page : {booleans, pageOf({choices_}), static_cast<QWidget*>(flags_),
                        pageOf({number_, stepper("up", Qt::UpArrow, Qt::Key_Up, 1),
                                stepper("down", Qt::DownArrow, Qt::Key_Down, -1)}),
                        pageOf({text_}), pageOf({})})
    fields_->addWidget(page);
  fields_->setCurrentIndex(int(Field::kNone));
  flags_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);

  const auto changed = [this] { noteChange(); };
  connect(true_, &QRadioButton::toggled, this, changed);
  connect(choices_, &QComboBox::currentIndexChanged, this, changed);
  connect(flags_, &QListWidget::itemChanged, this, changed);
  connect(number_, &QLineEdit::textChanged, this, changed);
  connect(text_, &QLineEdit::textChanged, this, changed);
  connect(text_, &QLineEdit::textEdited, this, [this](const QString& typed) {
    if (definition_.validation != kBREM_VALIDATION_UPPERCASE) return;
    const int cursor = text_->cursorPosition();
    text_->setText(typed.toUpper());
    text_->setCursorPosition(cursor);
  });
}

admin::BRADMCLT_AttrInfo AttributeControls::unknownDefinition(uint32_t id) {
  admin::BRADMCLT_AttrInfo definition;
  definition.id = id;
  definition.type = kBREM_TYPE_STRING;
  definition.size = 1024;
  return definition;
}

void AttributeControls::setup(const admin::BRADMCLT_AttrInfo& definition, const BREM_Attr* current,
                              bool isReadOnly) {
  isSettingUp_ = true;
  definition_ = definition;
  type_->setText(attrTypeName(definition.type));
  field_ = Field::kNone;
  if (definition.type == kBREM_TYPE_BOOLEAN) {
    field_ = Field::kBoolean;
    (BREM_Attr_GetInteger(current) ? true_ : false_)->setChecked(true);
  } else if (definition.validation == kBREM_VALIDATION_LIST) {
    setUpChoices(current);
  } else if (definition.validation == kBREM_VALIDATION_BITS) {
    setUpFlags(current);
  } else if (definition.type == kBREM_TYPE_INTEGER) {
    setUpNumber(current);
  } else if (definition.type == kBREM_TYPE_STRING) {
    setUpText(current);
  }
  fields_->setCurrentIndex(int(field_));
  fields_->setMinimumHeight(field_ == Field::kFlags ? 10 * fontMetrics().height() : 0);
  QWidget* const focused[] = {
      true_->isChecked() ? true_ : false_, choices_, flags_, number_, text_, nullptr};
  findChild<QLabel*>("value label")->setBuddy(focused[int(field_)]);

  // What can be edited can still be selected and copied.
  number_->setReadOnly(isReadOnly);
  text_->setReadOnly(isReadOnly);
  for (QAbstractButton* button : findChildren<QAbstractButton*>()) button->setEnabled(!isReadOnly);
  choices_->setEnabled(!isReadOnly);
  flags_->setEnabled(!isReadOnly);
  isModified_ = isSettingUp_ = false;
}

// A value that is no choice, from a file written by hand, is offered too rather than lost.
void AttributeControls::setUpChoices(const BREM_Attr* current) {
  field_ = Field::kChoices;
  choices_->clear();
  for (const BREM_Attr* value : definition_.validationValues)
    if (value->type == kBREM_TYPE_INTEGER || value->type == kBREM_TYPE_STRING)
      choices_->addItem(attrValueToString(value));
  if (!current) return;
  const QString text = attrValueToString(current);
  if (choices_->findText(text) < 0) choices_->addItem(text);
  choices_->setCurrentIndex(choices_->findText(text));
}

void AttributeControls::setUpFlags(const BREM_Attr* current) {
  field_ = Field::kFlags;
  flags_->clear();
  unnamedBits_ = BREM_Attr_GetInteger(current);
  for (const BREM_Attr* name : definition_.validationValues) {
    if (flags_->count() == kBits) break;
    const uint32_t bit = 1U << flags_->count();
    addCheckItem(*flags_, attrValueToString(name), unnamedBits_ & bit);
    unnamedBits_ &= ~bit;
  }
  flags_->setCurrentRow(0);
}

void AttributeControls::setUpNumber(const BREM_Attr* current) {
  field_ = Field::kNumber;
  minimum_ = INT32_MIN;
  maximum_ = INT32_MAX;
  const BREM_AttrList* bounds = definition_.validationValues.get();
  const BREM_Attr* lower = BREM_AttrList_GetFirst(bounds);
  const BREM_Attr* upper = lower ? BREM_AttrList_GetNext(bounds, lower) : nullptr;
  const bool hasRange = definition_.validation == kBREM_VALIDATION_RANGE && upper;
  if (hasRange) {
    minimum_ = BREM_Attr_GetInteger(lower);
    maximum_ = BREM_Attr_GetInteger(upper);
    type_->setText(textOf(Text::kTypeWithRange, {type_->text(), minimum_, maximum_}).trimmed());
  }
  const QString shown = QString::number(current    ? BREM_Attr_GetInteger(current)
                                        : hasRange ? minimum_
                                                   : 0);
  limitEditText(*number_, minimum_, maximum_);
  // One more than the bounds have, so that a longer number is refused and not cut to another.
  number_->setMaxLength(std::max<int>(number_->maxLength() + 1, shown.size()));
  number_->setText(shown);
}

void AttributeControls::setUpText(const BREM_Attr* current) {
  field_ = Field::kText;
  const bool isUpperCase = definition_.validation == kBREM_VALIDATION_UPPERCASE;
  type_->setText(textOf(isUpperCase ? Text::kUpperCaseTypeWithLength : Text::kTypeWithLength,
                        {definition_.size})
                     .trimmed());
  storedText_ = BREM_Attr_GetString(current);
  text_->setText(storedText_);
}

std::optional<AttributeList> AttributeControls::getValue() {
  const uint32_t id = definition_.id;
  AttributeList value;
  switch (field_) {
    case Field::kBoolean: return value.addBoolean(id, true_->isChecked());
    case Field::kChoices:
      if (choices_->count() == 0) break;
      if (definition_.type == kBREM_TYPE_INTEGER)
        return value.add(id, choices_->currentText().toInt());
      return value.add(id, choices_->currentText().toStdString());
    case Field::kFlags: {
      uint32_t bits = unnamedBits_;
      for (int row = 0; row < flags_->count(); ++row)
        if (flags_->item(row)->checkState() == Qt::Checked) bits |= 1U << row;
      return value.add(id, int32_t(bits));
    }
    case Field::kNumber:
      if (const auto number = parseInteger(number_->text());
          number && *number >= minimum_ && *number <= maximum_)
        return value.add(id, *number);
      showMessage(textOf(Text::kNewAttribute), textOf(Text::kOutOfRange, {minimum_, maximum_}),
                  Sign::kStop);
      focusValue();
      return std::nullopt;
    case Field::kText:
      if (const QString typed = text_->text().trimmed();
          typed == storedText_ || checkLength(definition_, typed))
        return value.add(id, typed.toStdString());
      focusValue();
      return std::nullopt;
    case Field::kNone: break;
  }
  showMessage(textOf(Text::kNewAttribute), "This attribute has no value that can be chosen here.",
              Sign::kStop);
  return std::nullopt;
}

void AttributeControls::focusValue() {
  if (QWidget* field = findChild<QLabel*>("value label")->buddy())
    field->setFocus(Qt::TabFocusReason);
}

QString AttributeControls::text() const { return text_->text(); }
void AttributeControls::setText(const QString& text) { text_->setText(text); }

void AttributeControls::noteChange() {
  if (isSettingUp_) return;
  isModified_ = true;
  if (onModified) onModified();
}

}  // namespace snapin
