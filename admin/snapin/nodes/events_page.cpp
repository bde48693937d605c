// The page "Events" of an event trace profile: which events are traced, and with which filter each.
// The filter field belongs to the selected rows. Only the button checks a filter's syntax.
#include <QFontDatabase>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSyntaxHighlighter>

#include "admin/management/profiles.h"
#include "admin/snapin/nodes/event_controls.h"
#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/nodes/generated_profile_page.h"
#include "admin/snapin/nodes/profile_pages.h"
#include "svclayer/events/filter.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

// Variables are italic and operators bold. The words are those that the parser would see.
class FilterHighlighter : public QSyntaxHighlighter {
 public:
  using QSyntaxHighlighter::QSyntaxHighlighter;

 private:
  void highlightBlock(const QString& line) override {
    const std::string text = line.toStdString();
    EventFilter_Token token{text.c_str()};
    while (EventFilter_NextToken(&token) != kEventFilter_End) {
      const QString word = fromUtf8(token.text);
      const auto isWord = [&](const char* each) {
        return !word.compare(each, Qt::CaseInsensitive);
      };
      QTextCharFormat format;
      if (std::ranges::any_of(kBREV_Variables, isWord, &BREV_Variable::name))
        format.setFontItalic(true);
      else if (std::ranges::any_of(kEventFilter_Comparisons, isWord,
                                   &EventFilter_Comparison::word) ||
               std::ranges::any_of(kEventFilter_Connectives, isWord, &EventFilter_Connective::word))
        format.setFontWeight(QFont::Bold);
      setFormat(fromUtf8({text.data(), token.text.data()}).size(), word.size(), format);
    }
  }
};

void checkSyntax(const std::string& text) {
  if (text.empty()) return;
  const auto errors = svclayer::makeErrorStack();
  EventFilter* filter = nullptr;
  const bool isSound = EventFilter_Create(text.c_str(), &filter, errors.get()) == 0;
  EventFilter_Destroy(filter);
  const admin::ErrorRecords reasons = admin::takeErrors(errors.get());
  showMessage(textOf(Text::kSyntaxCheck),
              isSound ? textOf(Text::kFilterIsSound)
              : reasons.empty()
                  ? textOf(Text::kFilterHasErrors)
                  : fromUtf8(ModuleEnvironment::get().messages.textOf(reasons.back())),
              isSound ? Sign::kInformation : Sign::kStop);
}

class TraceProfilePage final : public GeneratedProfilePage {
 public:
  TraceProfilePage(DataObject& row, ProfileNode& profile, const std::string& service)
      : GeneratedProfilePage(row, profile), serviceFilter_(admin::filterForService(service)) {
    if (!serviceFilter_) set_.reset();
    auto* column = new QVBoxLayout(this);
    if (!set_) {
      column->addWidget(widgets::plainLabel("This profile cannot be edited here."));
      return;
    }
    std::vector<int32_t> events;
    for (const admin::PROFGEN_Entry& entry : set_->entries) {
      events.push_back(entry.kindOrEvent);
      const AttributeList* action = profile.findAction(entry.kindOrEvent, admin::kServiceLevel);
      filters_.push_back(action ? action->text(kBREM_ATTRIB_PROFILEENTRYFILTER) : "");
    }
    events_ = new EventControls(events, EventControls::Marks::kTicks,
                                [this](size_t row) { return set_->entries[row].enabled; });
    events_->onChanged = [this] {
      setModified();
      updateFilterState();
    };
    connect(&events_->list(), &QListWidget::itemSelectionChanged, this,
            [this] { onSelectionChange(); });
    column->addWidget(
        widgets::plainLabel("Check which Events you want to write to the Event Trace."));
    column->addWidget(events_, 1);
    column->addWidget(widgets::plainLabel(
        "You may achieve additional filtering by selecting one or more events and specifying a "
        "filter string below."));
    column->addWidget(makeFilterGroup());
    column->addWidget(widgets::plainLabel(kProfileChangesNote));
    updateFilterState();
    rememberShownActions();
  }

 private:
  admin::PROFGEN_Generator generateActions() override {
    for (size_t row = 0; row < filters_.size(); ++row)
      set_->entries[row].enabled = events_->isItemMarked(row);
    admin::PROFGEN_Generator generator;
    PROFGEN_CounterSet_Apply(generator, *set_);
    for (size_t row = 0; row < filters_.size(); ++row)
      PROFGEN_SetActionParam(generator, set_->entries[row].kindOrEvent, admin::kServiceLevel,
                             filters_[row]);
    // The agent gets the events of many services, and runs these actions for this one.
    PROFGEN_SetActionParam(generator, kBREV_ANY_EVENT, admin::kAgentLevel, *serviceFilter_);
    return generator;
  }

  QGroupBox* makeFilterGroup() {
    auto* group = new QGroupBox("&Filter");
    auto* row = new QHBoxLayout(group);
    field_ = makeTextView("filter", {});
    field_->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    field_->setMaximumHeight(5 * field_->fontMetrics().height());
    field_->setMinimumWidth(52 * field_->fontMetrics().averageCharWidth());
    new FilterHighlighter(field_->document());
    connect(field_, &QPlainTextEdit::textChanged, this, [this] { onFilterChange(); });
    row->addWidget(field_, 1);
    row->setAlignment(addButton(*row, "Check S&yntax", [this] { checkSyntax(fieldText()); }),
                      Qt::AlignTop);
    return group;
  }

  // A filter is stored as one line of a file.
  std::string fieldText() const {
    return field_->toPlainText().replace('\n', ' ').trimmed().toStdString();
  }

  std::vector<size_t> selectedRows() const {
    std::vector<size_t> rows;
    for (const QModelIndex& index : events_->list().selectionModel()->selectedRows())
      rows.push_back(index.row());
    return rows;
  }

  // Highlighting also counts as a change of the field, so only a new text counts as an edit.
  void onFilterChange() {
    if (fieldText() == shownFilter_) return;
    shownFilter_ = fieldText();
    for (const size_t row : selectedRows()) filters_[row] = shownFilter_;
    setModified();
  }

  void onSelectionChange() {
    const std::vector<size_t> rows = selectedRows();
    const auto isLikeFirst = [&](size_t row) { return filters_[row] == filters_[rows[0]]; };
    const QSignalBlocker notAnEdit(field_);
    field_->setPlainText(!rows.empty() && std::ranges::all_of(rows, isLikeFirst)
                             ? fromUtf8(filters_[rows[0]])
                             : QString());
    shownFilter_ = fieldText();
    updateFilterState();
  }

  void updateFilterState() {
    const std::vector<size_t> rows = selectedRows();
    const bool isEditable = !rows.empty() && std::ranges::all_of(rows, [this](size_t row) {
      return events_->isItemMarked(row);
    });
    field_->setReadOnly(!isEditable);
    field_->viewport()->setBackgroundRole(isEditable ? QPalette::Base : QPalette::Window);
    field_->setPlaceholderText(isEditable ? "For example: ${SessionId} > 10"
                                          : "Select ticked events to give them a filter.");
  }

  const std::optional<std::string> serviceFilter_;
  std::vector<std::string> filters_;  // by row
  std::string shownFilter_;
  EventControls* events_ = nullptr;
  QPlainTextEdit* field_ = nullptr;
};

}  // namespace

void addEventsPage(IPropertySheetCallback& sheet, DataObject& row, ProfileNode& profile,
                   const std::string& service) {
  sheet.AddPage("Events", new TraceProfilePage(row, profile, service));
}

}  // namespace snapin
