// The details are a table view, whose cost doesn't grow with the rows of a virtual list.
#include "admin/console/result_pane.h"

#include <QAbstractTableModel>
#include <QBoxLayout>
#include <QCommandLinkButton>
#include <QContextMenuEvent>
#include <QHeaderView>
#include <QLabel>
#include <QListView>
#include <QScopedValueRollback>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTableView>
#include <QTextBrowser>
#include <QTimer>
#include <algorithm>

#include "admin/console/scope_tree.h"
#include "admin/console/snap_in.h"
#include "widgets/forms.h"
#include "widgets/icons.h"

namespace console {
namespace {

// The columns' widths are given for a font of this height.
constexpr int kNominalLineHeight = 14;

// `scale` multiplies the point size of the label's font: 1 only makes it bold.
QLabel* heading(const QString& text, const QString& name, double scale) {
  QLabel* label = widgets::plainLabel(text, name);
  QFont font = label->font();
  font.setBold(true);
  font.setPointSizeF(font.pointSizeF() * scale);
  label->setFont(font);
  return label;
}

}  // namespace

// A flat table in one of two forms: a list of rows, or, for a virtual list, a mere count whose row
// numbers serve as cookies. It keeps no texts or images; each is asked of the snap-in when a view
// needs it.
class ResultPane::Model : public QAbstractTableModel {
 public:
  explicit Model(ResultPane& pane) : QAbstractTableModel(&pane), pane_(pane) {}

  // Without arguments it empties the table. With no rows and a virtualCount of 1000 there are 1000
  // rows; with 3 rows and 0 there are 3. The reset also drops the view's selection, which
  // restorePlace() brings back.
  void reset(std::vector<Row> rows = {}, int virtualCount = 0, std::vector<Column> columns = {}) {
    beginResetModel();
    rows_ = std::move(rows);
    count_ = std::max<int>(rows_.size(), virtualCount);
    columns_ = std::move(columns);
    endResetModel();
  }

  Row rowAt(int row) const { return rows_.empty() ? Row{row} : rows_[row]; }
  // Needs item_, and a cookie that the snap-in still knows. That is why invalidate() empties the
  // table before either changes.
  RESULTDATAITEM cell(const Row& row, int column) const {
    RESULTDATAITEM cell{row.cookie, row.scopeItem != 0, column};
    pane_.item_->snapIn.component()->GetDisplayInfo(cell);
    return cell;
  }

  int rowCount(const QModelIndex& parent = {}) const override {
    return parent.isValid() ? 0 : count_;
  }
  int columnCount(const QModelIndex& = {}) const override { return columns_.size(); }

  QVariant data(const QModelIndex& index, int role) const override {
    if (!index.isValid() || index.row() >= count_) return {};
    const Row row = rowAt(index.row());
    if (role == Qt::DisplayRole) return cell(row, index.column()).text;
    if (role == Qt::ToolTipRole) {
      const QString text = cell(row, index.column()).text;
      // As rich text a long tooltip is wrapped; the escaping keeps a "<" in the text from being
      // read as markup.
      return text.isEmpty() ? QVariant() : "<p>" + text.toHtmlEscaped() + "</p>";
    }
    // Only the first column has an icon.
    if (role != Qt::DecorationRole || index.column() > 0) return {};
    return pane_.item_->snapIn.icon(cell(row, 0).image);
  }

  QVariant headerData(int column, Qt::Orientation orientation, int role) const override {
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole || column >= columnCount())
      return {};
    return columns_[column].title;
  }

 private:
  ResultPane& pane_;
  std::vector<Row> rows_;
  int count_ = 0;
  std::vector<Column> columns_;
};

// Builds all that can be in front except the HTML page, which showPage() makes when it is first
// needed. attachView() comes last because it works on both list views.
ResultPane::ResultPane()
    : model_(new Model(*this)),
      title_(heading({}, "title", 1)),
      descriptionBar_(widgets::plainLabel({}, "description")),
      stack_(new QStackedWidget),
      details_(new QTableView),
      icons_(new QListView),
      taskpad_(new QScrollArea) {
  const int line = fontMetrics().height();
  title_->setWordWrap(false);
  // The title asks for no width of its own, so a long name is cut off instead of widening the
  // pane.
  title_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  descriptionBar_->setWordWrap(false);
  descriptionBar_->setMinimumWidth(1);  // a long text must not push the tree aside
  auto* bar = new QHBoxLayout;
  bar->setContentsMargins(line / 3, line / 4, line / 3, line / 4);
  bar->addWidget(title_, 1);
  bar->addWidget(descriptionBar_);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->addLayout(bar);
  layout->addWidget(stack_);

  setUpView(*details_, "details");
  details_->setShowGrid(false);
  details_->setWordWrap(false);
  details_->setTabKeyNavigation(false);
  details_->setHorizontalScrollMode(QAbstractItemView::ScrollPerPixel);
  details_->setVerticalScrollMode(QAbstractItemView::ScrollPerItem);
  details_->verticalHeader()->hide();
  details_->verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
  details_->verticalHeader()->setDefaultSectionSize(line * 3 / 2);
  QHeaderView* header = details_->horizontalHeader();
  header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  header->setHighlightSections(false);
  header->setStretchLastSection(true);
  connect(header, &QHeaderView::sectionResized, this, [this](int column, int, int width) {
    // Records only what the user drags: arrangeColumns() resizes too, but under isBuilding_. The
    // last column is left out because it stretches with the window.
    if (!isBuilding_ && column + 1 < std::ssize(columns_)) arrangement().widths[column] = width;
  });
  connect(header, &QHeaderView::sectionClicked, this, [this](int column) {
    // The rows of a virtual list are known by index only, so there is nothing to sort.
    if (virtualCount_) return;
    Arrangement& chosen = arrangement();
    // A first click on a column sorts it ascending, a second descending, a third ascending again.
    const bool isReversed = chosen.sortColumn == column && chosen.order == Qt::AscendingOrder;
    chosen.sortColumn = column;
    chosen.order = isReversed ? Qt::DescendingOrder : Qt::AscendingOrder;
    invalidate();
  });

  setUpView(*icons_, "icons");
  icons_->setViewMode(QListView::IconMode);
  icons_->setMovement(QListView::Static);
  icons_->setResizeMode(QListView::Adjust);
  icons_->setWordWrap(true);
  icons_->setTextElideMode(Qt::ElideMiddle);
  icons_->setIconSize({2 * line, 2 * line});
  icons_->setGridSize({9 * line, 6 * line});

  taskpad_->setObjectName("taskpad");
  taskpad_->setWidgetResizable(true);
  taskpad_->setBackgroundRole(QPalette::Base);
  taskpad_->setFocusPolicy(Qt::NoFocus);
  stack_->addWidget(taskpad_);
  attachView();
}

// What the table and the icons have in common. Their selection is connected in attachView()
// instead, since it changes with the model.
void ResultPane::setUpView(QAbstractItemView& view, const QString& name) {
  view.setObjectName(name);
  view.setAccessibleName("Results");
  view.setSelectionMode(QAbstractItemView::SingleSelection);
  view.setSelectionBehavior(QAbstractItemView::SelectRows);
  view.installEventFilter(this);
  // Queued, so that no dialog opens in the middle of the view's own handling of the click.
  connect(
      &view, &QAbstractItemView::doubleClicked, this, [this] { onRowActivated(); },
      Qt::QueuedConnection);
  stack_->addWidget(&view);
}

// Sees the events of both list views before they do; returning true keeps an event from the view.
bool ResultPane::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::ContextMenu) {
    onContextMenu(static_cast<QContextMenuEvent*>(event)->globalPos());
    return true;
  }
  if (event->type() == QEvent::FocusIn) selectOnTab(static_cast<QFocusEvent*>(event)->reason());
  // 0 for anything but a key press, so that none of the tests below applies.
  const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
  // A table would go to the first or the last cell of the same row.
  if ((key == Qt::Key_Home || key == Qt::Key_End) && model_->rowCount() > 0) {
    view().setCurrentIndex(model_->index(key == Qt::Key_Home ? 0 : model_->rowCount() - 1, 0));
    return true;
  }
  // Both the main Enter key and that of the number pad do what a double click does.
  if (key != Qt::Key_Return && key != Qt::Key_Enter) return false;
  onRowActivated();
  return true;
}

// Otherwise a row would be framed, and commands still go to what is selected in the tree.
void ResultPane::selectOnTab(Qt::FocusReason reason) {
  const bool isByKey = reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason;
  // A stale table is empty until its rebuild, so there is no row to select yet.
  if (!isByKey || isStale_ || view().selectionModel()->hasSelection()) return;
  const QModelIndex current = view().currentIndex();
  view().setCurrentIndex(current.isValid() ? current : model_->index(0, 0));
}

// A virtual list is shown as details whatever the mode. The test is for the presence of a count,
// so one with 0 rows is still virtual.
QAbstractItemView& ResultPane::view() const {
  if (mode_ == MMCLV_VIEWSTYLE_ICON && !virtualCount_) return *icons_;
  return *details_;
}

// Only the view in use has the model: the icons would lay out every row, even while hidden.
void ResultPane::attachView() {
  if (view().model() == model_) return;
  for (QAbstractItemView* each : std::initializer_list<QAbstractItemView*>{details_, icons_}) {
    // setModel() gives the view a new selection model and leaves the old one to its owner; this
    // deletes it at the end of the turn.
    const std::unique_ptr<QItemSelectionModel> old(each->selectionModel());
    each->setModel(each == &view() ? model_ : nullptr);
  }
  // Made anew each time, because the connection went with the old selection model.
  connect(view().selectionModel(), &QItemSelectionModel::selectionChanged, this,
          [this] { noteSelection(); });
  // A taskpad or a page in front stays there; only a list gives way to the other one.
  if (qobject_cast<QAbstractItemView*>(stack_->currentWidget())) showList();
}

// ---- What is in front ----

void ResultPane::begin(const ScopeItem* item, bool isSameAsBefore) {
  // Must come first: it notes the scroll position and empties the table while item_ and the
  // cookies still belong together.
  invalidate();
  // The same item shown anew keeps its selected row and scroll position; another one starts at the
  // top.
  if (!isSameAsBefore) place_ = {};
  item_ = item;
  columns_.clear();
  cookies_.clear();
  virtualCount_.reset();
  description_.clear();
}

void ResultPane::showList() { stack_->setCurrentWidget(&view()); }

// Makes a new pad at each call; setWidget() deletes the former one with its buttons.
void ResultPane::showTaskpad(const Taskpad& taskpad) {
  const int line = fontMetrics().height();
  auto* pad = new QWidget;
  auto* layout = new QVBoxLayout(pad);
  layout->setContentsMargins(3 * line / 2, line, 3 * line / 2, line);
  layout->addWidget(heading(taskpad.title, "taskpad title", 1.6));
  layout->addWidget(widgets::plainLabel(taskpad.description, "taskpad description"));
  layout->addSpacing(line);
  for (const Task& task : taskpad.tasks) {
    // A single "&" would mark a shortcut key and vanish from the text. The object name keeps the
    // text as it is.
    auto* button = new QCommandLinkButton(QString(task.text).replace('&', "&&"), task.help);
    button->setObjectName(task.text);
    button->setStatusTip(task.help);
    button->setIcon(widgets::icon(task.icon));
    // Themes have every action's icon in this size, and only some in a larger one.
    const int side = style()->pixelMetric(QStyle::PM_ToolBarIconSize);
    button->setIconSize({side, side});
    button->setMaximumWidth(30 * line);
    // Outside a dialog, Enter presses a focused button only with this set.
    button->setAutoDefault(true);
    // Queued, since the task may replace the pad with this button.
    connect(
        button, &QAbstractButton::clicked, this,
        [this, command = task.command] { onTask(command); }, Qt::QueuedConnection);
    layout->addWidget(button);
  }
  layout->addStretch();
  // The keyboard goes on at the task that has taken the place of the one that had it.
  const auto place = taskpad_->findChildren<QCommandLinkButton*>().indexOf(
      qobject_cast<QCommandLinkButton*>(window()->focusWidget()));
  taskpad_->setWidget(pad);
  stack_->setCurrentWidget(taskpad_);
  const auto tasks = pad->findChildren<QCommandLinkButton*>();
  if (place >= 0 && !tasks.isEmpty()) tasks[std::min(place, tasks.size() - 1)]->setFocus();
}

void ResultPane::showPage(const QString& address) {
  if (!page_) {
    page_ = new QTextBrowser;
    page_->setObjectName("page");
    stack_->addWidget(page_);
  }
  loadPage(*page_, address);
  stack_->setCurrentWidget(page_);
}

void loadPage(QTextBrowser& browser, const QString& address) {
  const QString scheme = "res://";
  browser.document()->setDocumentMargin(browser.fontMetrics().height());
  browser.setSource(address.startsWith(scheme) ? QUrl("qrc:/" + address.mid(scheme.size()))
                                               : QUrl::fromLocalFile(address));
}

// A taskpad, a page and a virtual list offer no choice between icons and details.
bool ResultPane::hasViewModes() const {
  return item_ && !virtualCount_ && stack_->currentWidget() == &view();
}

// ---- Building the list ----

void ResultPane::invalidate() {
  if (std::exchange(isStale_, true)) return;
  const QScopedValueRollback building(isBuilding_, true);
  // Read before the reset, because an empty table sets the scroll bars back to 0.
  place_.scroll = {view().horizontalScrollBar()->value(), view().verticalScrollBar()->value()};
  model_->reset();
  // Runs once control is back in the event loop, and not at all if the pane is gone by then.
  QTimer::singleShot(0, this, [this] { bringUpToDate(); });
}

// Also called directly by those who need the rows at once. The timer that is still pending then
// finds nothing stale and returns.
void ResultPane::bringUpToDate() {
  if (!std::exchange(isStale_, false)) return;
  const QScopedValueRollback building(isBuilding_, true);
  std::vector<Row> rows;
  // A virtual list leaves `rows` empty; its count alone goes to the model.
  if (item_ && !virtualCount_) {
    for (int row = 0; row < item_->rowCount(); ++row)
      rows.push_back({item_->childItem(row)->cookie, item_->childItem(row)->id});
    for (const MMC_COOKIE cookie : cookies_) rows.push_back({cookie});
    sortRows(rows);
  }
  // Before the reset, since a change to or from a virtual list may have changed which view is in
  // use.
  attachView();
  model_->reset(std::move(rows), virtualCount_.value_or(0), columns_);
  if (&view() == details_) arrangeColumns();
  // After the columns have their widths, on which the range of the horizontal scroll bar depends.
  restorePlace();
  updateDescription();
}

// Scope items stay in front of the rows.
void ResultPane::sortRows(std::vector<Row>& rows) {
  const Arrangement& chosen = arrangement();
  auto* comparer = dynamic_cast<IResultDataCompare*>(item_->snapIn.component());
  if (chosen.sortColumn < 0) return;
  // Rows that compare equal stay in the order in which they were added, in descending order too,
  // because the comparison is turned round and not the result.
  std::ranges::stable_sort(rows, [&](const Row& first, const Row& second) {
    // Decided before the direction is looked at. Compare() thus gets two scope items or two rows,
    // never one of each.
    if (!first.scopeItem != !second.scopeItem) return first.scopeItem != 0;
    int order = 0;
    if (!comparer ||
        comparer->Compare(first.cookie, second.cookie, chosen.sortColumn, order) != S_OK)
      order = model_->cell(first, chosen.sortColumn)
                  .text.compare(model_->cell(second, chosen.sortColumn).text);
    return chosen.order == Qt::AscendingOrder ? order < 0 : order > 0;
  });
}

// Lists with the same column titles share widths and sorting, whichever item they belong to. The
// tab after each title keeps "ab", "c" apart from "a", "bc". An unknown set of titles gets a new
// entry.
ResultPane::Arrangement& ResultPane::arrangement() {
  QString titles;
  for (const Column& column : columns_) titles += column.title + '\t';
  return arrangements_[titles];
}

// A column that the user has left alone is widened for its texts, up to double.
void ResultPane::arrangeColumns() {
  // Bounds the questions to the snap-in, however long the list is.
  constexpr int kRowsLookedAt = 50;
  const Arrangement& chosen = arrangement();
  const int line = fontMetrics().height();
  QHeaderView* header = details_->horizontalHeader();
  for (int column = 0; column < std::ssize(columns_); ++column) {
    // With a line height of 16, a width of 140 becomes 160. Texts can then widen the column up to
    // 320, while a width the user has chosen is taken as it is.
    const int given = columns_[column].width * line / kNominalLineHeight;
    int width = given;
    for (int row = 0; row < std::min(model_->rowCount(), kRowsLookedAt); ++row)
      width = std::max(
          width, fontMetrics().horizontalAdvance(model_->cell(model_->rowAt(row), column).text) +
                     (column == 0 ? 3 * line : line));
    // The last column is stretched over what is left, so it asks for six line heights at most.
    const bool isLast = column + 1 == std::ssize(columns_);
    header->resizeSection(column, chosen.widths.contains(column) ? chosen.widths.at(column)
                                  : isLast                       ? std::min(given, 6 * line)
                                                                 : std::min(width, 2 * given));
  }
  header->setSortIndicatorShown(!virtualCount_ && chosen.sortColumn >= 0);
  header->setSortIndicator(chosen.sortColumn, chosen.order);
}

// The row with the same name that is nearest to where the selected one was, or else that place.
void ResultPane::restorePlace() {
  const int count = model_->rowCount();
  // The place is kept, for a later rebuild that has rows again.
  if (count == 0) return;
  if (place_.row >= 0) {
    int best = -1;
    // If row 5 was selected and rows 2 and 6 now bear its name, 6 wins, being 1 away and not 3. At
    // equal distance the upper row wins. A virtual list isn't searched, as SetItemCount() has
    // already moved the place.
    for (int row = 0; !virtualCount_ && row < count; ++row)
      if ((best < 0 || std::abs(row - place_.row) < std::abs(best - place_.row)) &&
          model_->cell(model_->rowAt(row), 0).text == place_.text)
        best = row;
    view().setCurrentIndex(model_->index(best < 0 ? std::min(place_.row, count - 1) : best, 0));
  }
  // Lays out at once, so that the scroll bars have their new ranges; otherwise the values set next
  // would be cut to the old ones. They are set last because selecting a row may scroll.
  view().doItemsLayout();
  view().horizontalScrollBar()->setValue(place_.scroll.x());
  view().verticalScrollBar()->setValue(place_.scroll.y());
}

void ResultPane::noteSelection() {
  // The selection that a rebuild drops and restores is no choice of the user's, and must not
  // overwrite the place it is restored from.
  if (isBuilding_) return;
  const QModelIndex selected = view().selectionModel()->selectedIndexes().value(0);
  // With nothing selected the index is invalid: the row becomes -1 and the text empty.
  place_.row = selected.row();
  place_.text = selected.siblingAtColumn(0).data().toString();
  onRowSelected();
}

void ResultPane::updateDescription() {
  title_->setText(item_ ? item_->display.name : QString());
  descriptionBar_->setText(description_);
}

// For readers that can't wait for the planned rebuild. Without it they would find an empty table.
QAbstractItemModel& ResultPane::table() {
  bringUpToDate();
  return *model_;
}

std::optional<ResultPane::Row> ResultPane::selectedRow() {
  bringUpToDate();
  const QModelIndex selected = view().selectionModel()->selectedIndexes().value(0);
  // A row may still be selected in a list that is behind a taskpad or a page; it doesn't count.
  if (!selected.isValid() || stack_->currentWidget() != &view()) return std::nullopt;
  return model_->rowAt(selected.row());
}

// ---- For the snap-in ----

void ResultPane::SetColumns(std::vector<Column> columns) {
  invalidate();
  columns_ = std::move(columns);
}

void ResultPane::InsertItem(MMC_COOKIE cookie) {
  invalidate();
  cookies_.push_back(cookie);
}

void ResultPane::DeleteItem(MMC_COOKIE cookie) {
  invalidate();
  // Removes every row with this cookie; an unknown one changes nothing.
  std::erase(cookies_, cookie);
}

void ResultPane::DeleteAllRsltItems() {
  invalidate();
  cookies_.clear();
  // The list stays virtual, with no rows, and so stays in the table view.
  if (virtualCount_) virtualCount_ = 0;
}

// Painting asks the snap-in for each text again, so a repaint is enough. Order and column widths
// stay as they are.
void ResultPane::UpdateItems() { view().viewport()->update(); }

// The selected row stays with what it shows, and so does the view, unless it is at the top: there
// one waits for what is new.
void ResultPane::SetItemCount(int count, int added) {
  // Comes first, since the scroll position moved below is noted there.
  invalidate();
  virtualCount_ = count;
  // Nothing of the former list is left, so there is no place to keep.
  if (added >= count) place_ = {};
  // With row 3 selected, the view scrolled to 10 and 5 rows added, the selection goes to 8 and the
  // view to 15. Scrolling counts in rows here because the table scrolls per item.
  if (place_.row >= 0) place_.row += added;
  // The row has been pushed off the end: row 98 of 100 would move to 103, so nothing is selected.
  if (place_.row >= count) place_.row = -1;
  if (place_.scroll.y() > 0) place_.scroll.ry() += added;
}

void ResultPane::SelectItem(MMC_COOKIE cookie) {
  // Rows inserted earlier in the same call aren't in the model before this.
  bringUpToDate();
  // In a virtual list the cookie is the index, so the search ends where it begins. An unknown
  // cookie runs past the last row and gives an invalid index.
  int row = virtualCount_ ? cookie : 0;
  while (row < model_->rowCount() && model_->rowAt(row).cookie != cookie) ++row;
  view().setCurrentIndex(model_->index(row, 0));
  view().scrollTo(view().currentIndex());
}

// paintingActive() would be false: a widget's painter works on the backing store of its window.
bool ResultPane::IsPainting() {
  return view().viewport()->testAttribute(Qt::WA_WState_InPaintEvent);
}

void ResultPane::SetDescBarText(const QString& text) {
  // Kept as well as shown, because each rebuild writes the bar again from description_. The list
  // itself needs no rebuild.
  description_ = text;
  updateDescription();
}

void ResultPane::SetViewMode(ViewMode mode) {
  // Before mode_ changes, as view() must still be the one whose scroll position is noted.
  invalidate();
  mode_ = mode;
  attachView();
}

}  // namespace console
